// Draws or dispatches that are recorded once, by the CPU or by a kernel, and that encoders then run any number of
// times.
#pragma once

#include <nyxel/indirect_command_descriptor.h>
#include <nyxel/resource.h>

namespace nyxel {

/// Option for an indirect command buffer that the GPU reaches at its plain address, not through the driver's aperture.
inline constexpr NYQResourceOptions NYQResourceOutsideAperture = 0x800000;

/// The commands to run, for an encoder that reads this range from a buffer.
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

    // For tools.
    virtual uint64_t uniqueIdentifier() const = 0;
};

/// An older way to access the render commands of a buffer.
class NYQIndirectRenderCommandEncoder : public NYQObject {
public:
    virtual Ref<NYQIndirectRenderCommand> objectAtIndexedSubscript(uint32_t index) = 0;
    Ref<NYQIndirectRenderCommand> objectAtIndexSubscript(uint32_t index) { return objectAtIndexedSubscript(index); }
};

}  // namespace nyxel
