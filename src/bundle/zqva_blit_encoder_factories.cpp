// Creates blit and resource-state encoders, and resolves counters for an NYQ4CommandBuffer.
#include "blit/encoder/zqva_blit_encoder.h"
#include "blit/encoder/zqva_resource_state_encoder.h"
#include "bundle/zqva_command_buffers.h"
#include "newer_compute/zqva_newer_compute_encoder.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_math.h"

#include <nyxel/buffer_range.h>

namespace ZQV {
namespace {

/// The size of the samples in bytes. Returns UINT64_MAX if it overflows: no buffer is so long, so callers refuse it.
uint64_t resolvedBytes(NYQRange samples) {
    return (CheckedSize(samples.length) * kCounterSampleBytes).value().value_or(UINT64_MAX);
}

}  // namespace

Ref<NYQBlitCommandEncoder> ZQVQ7TCommandBuffer::blitCommandEncoder() {
    return blitCommandEncoderWithDescriptor({});
}

// Prefers to continue a parked blit encoder, and creates a new one only if none can take these
// samples.
Ref<NYQBlitCommandEncoder> ZQVQ7TCommandBuffer::blitCommandEncoderWithDescriptor(
    const NYQBlitPassDescriptor& descriptor) {
    if (!checkCanBeginEncoder()) {
        return nullptr;
    }
    // Built before the reuse test because both paths need it: it decides whether the parked
    // encoder fits, and otherwise configures the new one.
    const BlitCounterSamplingContextGen1 samples(descriptor.sampleBufferAttachments);
    if (const Ref<NYQCommandEncoder> parked = tryCoalescingPreviousBlitCommandEncoder(samples)) {
        // The cast is unchecked, so tryCoalescingPreviousBlitCommandEncoder must return nothing
        // but a ZQVQ7TFamilyBlitContext.
        Ref encoder(static_cast<ZQVQ7TFamilyBlitContext*>(parked.get()));
        // The parked encoder has to be initialised again before the caller uses it. This path
        // skips commitEncoder, since the earlier encoder is being continued.
        encoder->reInitWithCommandBuffer(*this);
        return encoder;
    }
    commitEncoder();
    return newEncoder<ZQVQ7TFamilyBlitContext>(*this, samples);
}

Ref<NYQResourceStateCommandEncoder> ZQVQ7TCommandBuffer::resourceStateCommandEncoder() {
    return resourceStateCommandEncoderWithDescriptor({});
}

// Unlike blit encoders, these are not coalesced: each successful call commits the current encoder
// and makes another.
Ref<NYQResourceStateCommandEncoder> ZQVQ7TCommandBuffer::resourceStateCommandEncoderWithDescriptor(
    const NYQResourceStatePassDescriptor& descriptor) {
    if (!checkCanBeginEncoder()) {
        return nullptr;
    }
    commitEncoder();
    return newEncoder<ZQVQ7TFamilyResourceStateContext>(
        *this, BlitCounterSamplingContextGen1(descriptor.sampleBufferAttachments));
}

SparseMappingEncoder* ZQVQ7TCommandBuffer_nyqnext::allocateInternalSparseMappingEncoder() {
    // Created on the first call and kept, so later calls return the same encoder. The command
    // buffer keeps its own hold on it, and callers get a plain pointer.
    if (!sparseMappingEncoder_) {
        impl().computeEncoderCreated = true;
        sparseMappingEncoder_ = QueueSparseMappingEncoder::create(*this);
    }
    return sparseMappingEncoder_.get();
}

void ZQVQ7TCommandBuffer_nyqnext::resolveCounterHeap(const NYQ4CounterHeap* heap, NYQRange range,
                                                     const NYQ4BufferRange& destination, NYQFence* waitFence,
                                                     NYQFence* updateFence) {
    // The order of the tests matters: the heap is dereferenced only after checkCanUseHeap accepts
    // it. A byte count that overflowed arrives as UINT64_MAX and fails the length check.
    if (checkCanUseHeap(heap) && checkByteCount(resolvedBytes(range), destination.length)) {
        // The destination is known only by its address here, so the position names no resource.
        // The overload that takes an NYQBuffer does name one.
        encodeCounterResolve(*heap, range, {destination.bufferAddress}, waitFence, updateFence);
    }
}

void ZQVQ7TCommandBuffer_nyqnext::resolveCounterHeap(const NYQ4CounterHeap* heap, NYQRange range,
                                                     NYQBuffer* destination, uint64_t offset, NYQFence* waitFence,
                                                     NYQFence* updateFence) {
    if (checkCanUseHeap(heap) && checkBlitBuffer("destination", destination, offset, resolvedBytes(range))) {
        encodeCounterResolve(*heap, range, BufferPosition::in(*destination, offset), waitFence, updateFence);
    }
}

// Callers have already checked the heap and the destination's size. The range within the heap is
// checked only here.
void ZQVQ7TCommandBuffer_nyqnext::encodeCounterResolve(const NYQ4CounterHeap& heap, NYQRange range,
                                                       const BufferPosition& destination, NYQFence* waitFence,
                                                       NYQFence* updateFence) {
    const auto encoder = newOnlyEncoder<ZQVQ7TFamilyComputeContext_nyqnext>();
    if (!encoder) {
        return;
    }
    encoder->setLabel("TimestampCounterResolve");
    if (waitFence) {
        encoder->waitForFence(waitFence, NYQStageBlit);
    }
    // Tested between the two fence operations, so a bad range skips only the resolve and work that
    // waits for updateFence is still released. In a heap of 8 entries, location 6 with length 4
    // would end at 10 and is refused.
    if (rangeFits(range.location, range.length, heap.count())) {
        // The range counts samples while the encoder takes bytes, so both the location and the
        // length are scaled.
        encoder->internalResolveCounterHeap(heap, range.location * kCounterSampleBytes,
                                            range.length * kCounterSampleBytes, destination);
    } else {
        ZQV_ERROR("Cannot resolve NYQCounter data: out of bounds access");
    }
    if (updateFence) {
        encoder->updateFence(updateFence, NYQStageBlit);
    }
    // Reached for good and bad ranges alike, so the encoder never stays open.
    encoder->endEncoding();
}

}  // namespace ZQV
