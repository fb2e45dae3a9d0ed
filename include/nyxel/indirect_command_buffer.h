// Draws or dispatches that the CPU or a kernel records once, and that encoders run any number of times.
#pragma once

#include <nyxel/indirect_command_descriptor.h>
#include <nyxel/resource.h>

namespace nyxel {

/// Keeps an indirect command buffer out of the scarce first 4 GiB of GPU addresses. Encoders can copy the commands of
/// such a buffer, but not run them.
inline constexpr NYQResourceOptions NYQResourceOutsideAperture = 0x800000;

/// A range of commands, in the layout in which encoders can read it from a GPU buffer.
struct NYQIndirectCommandBufferExecutionRange {
    uint32_t location = 0;
    uint32_t length = 0;
};

class NYQIndirectCommandBuffer : public NYQResource {
public:
    /// In bytes.
    virtual uint64_t size() const = 0;
    /// Identifies this buffer in argument buffers.
    virtual uint64_t resourceIndex() const = 0;
    uint64_t gpuResourceID() const { return resourceIndex(); }

    // An index that the buffer lacks, or the wrong kind of command, is reported and gives an empty Ref.
    virtual Ref<NYQIndirectComputeCommand> indirectComputeCommandAtIndex(uint32_t index) = 0;
    virtual Ref<NYQIndirectRenderCommand> indirectRenderCommandAtIndex(uint32_t index) = 0;
    virtual void resetWithRange(NYQRange range) = 0;

    // For debuggers and profilers.
    virtual uint64_t uniqueIdentifier() const = 0;
};

/// Obsolete: NYQIndirectCommandBuffer gives the same commands.
class NYQIndirectRenderCommandEncoder : public NYQObject {
public:
    virtual Ref<NYQIndirectRenderCommand> objectAtIndexedSubscript(uint32_t index) = 0;
    Ref<NYQIndirectRenderCommand> objectAtIndexSubscript(uint32_t index) { return objectAtIndexedSubscript(index); }
};

}  // namespace nyxel
