// The newer interface's command buffer, without its encoder factories, which lie in the bundle.
#pragma once

#include "submission/zqva_command_allocator.h"
#include "submission/zqva_command_buffer_base.h"

namespace ZQV {

/// The encoder through which a queue writes the sparse mappings that the GPU carries out itself.
class SparseMappingEncoder {
public:
    virtual ~SparseMappingEncoder() = default;

    virtual void updateTextureMappings(NYQTexture& texture, NYQHeap* heap,
                                       std::span<const NYQ4UpdateSparseTextureMappingOperation> operations) = 0;
    virtual void copyTextureMappings(NYQTexture& source, NYQTexture& destination,
                                     std::span<const NYQ4CopySparseTextureMappingOperation> operations) = 0;
    /// Closes the command that it is writing. Fences that are left over get a command with one barrier.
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

    /// Brackets a command that was written into space from reserveKernelCommandBufferSpace().
    void closeKernelCommands(size_t size, const uint8_t* kernelCommand);

    // A render encoder that is one part of a pass leaves its state here. Its kernel command stays open until the
    // commit, when the parts are joined.

    void keepMergeableRender(Lent<void> context, Lent<void> framebuffer);
    void releaseMergeableRender();
    void* mergeableRender() const { return _mergeable_render.get(); }
    /// Before other work, which goes on in a storage of its own. False when there is no memory.
    bool setOpenPartAside();
    bool hasPartsSetAside() const { return !partsSetAside_.empty(); }
    /// Command buffers of the driver's own, to be committed in front of this one.
    std::vector<Ref<NYQ4CommandBuffer>> takePartsSetAside() { return std::exchange(partsSetAside_, {}); }

    /// A pass of its own that orders the work before it against the work after it, through aliases too.
    virtual void encodeSyncCompute(StageBarrier backFacing, StageBarrier frontFacing) = 0;

    /// What the sampled encoders' factories do with a program-information buffer.
    static void checkNoProgramInfoBuffer(const void* buffer, uint64_t capacity);

protected:
    ~ZQVQ7TFamilyCommandBuffer_nyqnext() override;

    /// Set by the factory when a queue first needs it.
    std::unique_ptr<SparseMappingEncoder> sparseMappingEncoder_;

private:
    Lent<void> _mergeable_render;
    Lent<void> _mergeable_framebuffer;
    std::vector<Ref<NYQ4CommandBuffer>> partsSetAside_;
};

}  // namespace ZQV
