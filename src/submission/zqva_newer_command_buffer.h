// The newer interface's command buffer. A subclass in src/bundle creates its encoders.
#pragma once

#include "submission/zqva_command_allocator.h"
#include "submission/zqva_command_buffer_base.h"

namespace ZQV {

/// Writes the kernel commands with which the GPU carries out a queue's changes of sparse mappings.
class SparseMappingEncoder {
public:
    virtual ~SparseMappingEncoder() = default;

    virtual void updateTextureMappings(NYQTexture& texture, NYQHeap* heap,
                                       std::span<const NYQ4UpdateSparseTextureMappingOperation> operations) = 0;
    virtual void copyTextureMappings(NYQTexture& source, NYQTexture& destination,
                                     std::span<const NYQ4CopySparseTextureMappingOperation> operations) = 0;
    /// Closes the open command. Fences that no command has taken yet get a command of their own, with only a barrier.
    virtual void endPendingCommand() = 0;
};

class ZQVQ7TFamilyCommandBuffer_nyqnext : public CommandBufferBase<TravikNyxel4CommandBuffer> {
public:
    bool initWithDevice(Device& device);

    void beginCommandBufferWithAllocator(NYQ4CommandAllocator* allocator,
                                         const NYQ4CommandBufferOptions& options = {}) final;
    void endCommandBuffer() final;
    void commitEncoder() final;

    ZQVQ7TFamilyCommandAllocator_nyqnext& allocator() const {
        return *static_cast<ZQVQ7TFamilyCommandAllocator_nyqnext*>(commandAllocator());
    }

    /// Registers a command that was written into space from reserveKernelCommandBufferSpace().
    void closeKernelCommands(size_t size, const uint8_t* kernelCommand);

    // Parts of a pass that runs through several command buffers. Encoders leave them here, and the commit joins them.

    void keepMergeableRender(Lent<void> context, Lent<void> framebuffer);
    void releaseMergeableRender();
    void* mergeableRender() const { return _mergeable_render.get(); }
    /// Moves a render pass that is still open into a command buffer of its own. Returns false if there is no memory.
    bool setOpenPartAside();
    bool hasPartsSetAside() const { return !partsSetAside_.empty(); }
    /// The command buffers that setOpenPartAside() has made. They must be committed before this one.
    std::vector<Ref<NYQ4CommandBuffer>> takePartsSetAside() { return std::exchange(partsSetAside_, {}); }

    /// Encodes a barrier as an empty pass: later work waits for earlier work, and sees the results of earlier work even
    /// in aliased memory.
    virtual void encodeSyncCompute(StageBarrier backFacing, StageBarrier frontFacing) = 0;

    /// Reports a failure if a profiling tool passes a buffer, which this interface does not support.
    static void checkNoProgramInfoBuffer(const void* buffer, uint64_t capacity);

protected:
    ~ZQVQ7TFamilyCommandBuffer_nyqnext() override;

    /// Created when a queue first needs it.
    std::unique_ptr<SparseMappingEncoder> sparseMappingEncoder_;

private:
    Lent<void> _mergeable_render;
    Lent<void> _mergeable_framebuffer;
    std::vector<Ref<NYQ4CommandBuffer>> partsSetAside_;
};

}  // namespace ZQV
