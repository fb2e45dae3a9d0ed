// Draws or dispatches that are recorded once, by the CPU or by a kernel, and that encoders then run any number of
// times.
#pragma once

#include <nyxel/indirect_command_descriptor.h>
#include <nyxel/resource.h>

namespace nyxel {

/// A buffer with this resource option keeps its plain GPU address, and is not seen through the aperture.
inline constexpr NYQResourceOptions NYQResourceOutsideAperture = 0x800000;

/// The commands to run, when an encoder reads them from a buffer.
struct NYQIndirectCommandBufferExecutionRange {
    uint32_t location = 0;
    uint32_t length = 0;
};

class NYQIndirectCommandBuffer : public NYQResource {
public:
    /// In bytes.
    virtual uint64_t size() const = 0;
    /// How argument buffers name this one.
    virtual uint64_t resourceIndex() const = 0;
    uint64_t gpuResourceID() const { return resourceIndex(); }

    // Null, with a report, unless the command is of the buffer's kind and its index below the buffer's count.
    virtual Ref<NYQIndirectComputeCommand> indirectComputeCommandAtIndex(uint32_t index) = 0;
    virtual Ref<NYQIndirectRenderCommand> indirectRenderCommandAtIndex(uint32_t index) = 0;
    virtual void resetWithRange(NYQRange range) = 0;

    // For tools.
    virtual uint64_t uniqueIdentifier() const = 0;
};

/// Another way to the render commands of a buffer.
class NYQIndirectRenderCommandEncoder : public NYQObject {
public:
    virtual Ref<NYQIndirectRenderCommand> objectAtIndexedSubscript(uint32_t index) = 0;
    Ref<NYQIndirectRenderCommand> objectAtIndexSubscript(uint32_t index) { return objectAtIndexedSubscript(index); }
};

}  // namespace nyxel
