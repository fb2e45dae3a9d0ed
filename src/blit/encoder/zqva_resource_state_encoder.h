// Two encoders that only change sparse mappings: one for applications, and one that belongs to an NYQ4CommandQueue.
#pragma once

#include "blit/encoder/zqva_blit_selectors.h"
#include "platform/travik/commands/command_encoder.h"
#include "submission/zqva_command_buffer.h"
#include "submission/zqva_newer_command_buffer.h"

namespace ZQV {

// Joins a context with the command encoder that writes into it, so that both sparse-mapping
// encoders can allocate and release them as one object.
struct ResourceStateContext {
    ResourceStateContext(const EncoderLinks& links, const BlitCounterSamplingContextGen1& samples)
        : context(links, blitDataBufferConfigs(links.device.coreConfig)),
          commands(context, samples, kStageResourceState) {}

    // Declared before `commands`, which is constructed from a reference to it and must be
    // destroyed first.
    ContextCommon context;
    BlitDispatchContext commands;
};

using TravikNyxelResourceStateCommandEncoder = TravikNyxelCommandEncoder<NYQResourceStateCommandEncoder>;

class ZQVQ7TFamilyResourceStateContext final : public SparseMappingSelectors<TravikNyxelResourceStateCommandEncoder> {
public:
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const BlitCounterSamplingContextGen1& samples);
    void endEncoding() override;

    using SparseMappingSelectors::updateTextureMapping;
    // Adds a heap and an offset to the inherited update. Declaring this overload hides the base
    // class's methods of the same name, so the using-declaration above is needed to keep them
    // callable.
    void updateTextureMapping(NYQTexture* texture, NYQSparseTextureMappingMode mode, const NYQRegion& region,
                              uint64_t mipLevel, uint64_t slice, NYQHeap* heap, uint64_t rangeOffset) override {
        if (checkObject(texture, "texture")) {
            submit(SparseRequest::update(*texture, mode, region, mipLevel, slice).placedIn(heap, rangeOffset));
        }
    }

    void updateFence(NYQFence* fence) override;
    void waitForFence(NYQFence* fence) override;
    void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) override {
        // `_impl` is null after endEncoding(), so it is dereferenced only inside the work given to
        // whileEncoding().
        whileEncoding([&] {
            _impl->context.barriers.addBackFacingBarrier(afterQueueStages, beforeStages, NYQ4VisibilityOptionDevice);
        });
    }

private:
    void map(sys::FunctionRef<void(SparseMapper&)> work) override {
        whileEncoding([&] { work(_impl->commands.sparse); }, "A sparse mapping");
    }

    Pooled<ResourceStateContext> _impl;  ///< Null once encoding has ended.
};

/// Changes sparse mappings for an NYQ4CommandQueue. Call endPendingCommand() after the last change.
class QueueSparseMappingEncoder final : public SparseMappingEncoder {
public:
    /// Null if there is no memory for it.
    static std::unique_ptr<QueueSparseMappingEncoder> create(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer);

    // Goes straight to the mapper without a check for active encoding. create() returns null when
    // it has no context, so an existing encoder holds one.
    void updateTextureMappings(NYQTexture& texture, NYQHeap* heap, SparseMapper::Updates operations) override {
        _impl->commands.sparse.updatePlaced(texture, heap, operations);
    }
    void copyTextureMappings(NYQTexture& source, NYQTexture& destination, SparseMapper::Copies operations) override {
        _impl->commands.sparse.copyPlaced(source, destination, operations);
    }
    // Commits what has been recorded but keeps the context, which is released only with this
    // object.
    void endPendingCommand() override { _impl->commands.commit(); }

private:
    // Private, so that create() is the way to get an encoder. That is also why create() uses
    // `new`: std::make_unique could not call this constructor.
    explicit QueueSparseMappingEncoder(Lent<ResourceStateContext> impl) : _impl(std::move(impl)) {}

    const Lent<ResourceStateContext> _impl;
};

}  // namespace ZQV
