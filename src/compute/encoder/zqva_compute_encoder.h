// The compute encoder for applications that bind objects to slots. An encoder may leave its pass open when it ends. The
// command buffer then hands out the same encoder again as the next compute encoder.
#pragma once

#include "compute/encoder/zqva_compute_commands.h"
#include "platform/travik/commands/compute_encoder.h"
#include "submission/zqva_command_buffer.h"

namespace ZQV {

// Checks calls and forwards them to _impl, the pass context. Most methods first test isEncoding(),
// then a slot index or object, and do nothing if a test fails. whileEncoding() serves calls that
// have no argument to check. The order matters: _impl may be null once encoding has ended, so it
// must not be touched before the test.
class ZQVQ7TFamilyComputeContext : public ComputeCommandsBase<TravikNyxelComputeCommandEncoder, Pooled>,
                                   public CoalescingEncoder {
public:
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const ComputeContextConfig& config);
    /// Reuses this encoder, which has ended without closing its pass, as the command buffer's next one.
    void reInitWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const ComputeContextConfig& config);

    // Ends the encoding, but not necessarily the pass. A short resource list lets the pass stay
    // open for the next encoder, unless the command buffer disables that.
    void endEncoding() final;
    Ref<_NYQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable() final;
    // Closes a pass that endEncoding() left open and frees the context. A second call finds _impl
    // null and returns.
    void deferredEndEncoding() final;
    // False once the pass has been closed, because closing it destroys _impl.
    bool canBeContinued() const final { return _impl && _impl->canBeContinued(); }
    // Has no null check, so it may be called just while the context exists, from a successful init
    // to deferredEndEncoding().
    EncoderCounterSamplingContext& counterSampling() final { return _impl->counterSampling; }
    uint64_t getDriverUniqueID() const final { return _markerID; }
    NYQDispatchType dispatchType() const final;

    void setBytes(const void* bytes, uint64_t length, uint32_t index) final { setBytes(bytes, length, 0, index); }
    // The span merely pairs pointer and length. No byte is read before the checks have passed.
    void setBytes(const void* bytes, uint64_t length, uint32_t attributeStride, uint32_t index) final {
        const std::span source(static_cast<const std::byte*>(bytes), length);
        if (isEncoding() && checkSlotBytes(index, source)) {
            _impl->setBytes(source, index, attributeStride);
        }
    }
    void setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) final {
        if (isEncoding() && checkSlot(kBufferSlots, index)) {
            _impl->bindings().setBuffer(buffer, offset, index);
        }
    }
    // The stride comes before the index here but after it in the bindings' call. Both are
    // integers, so the compiler would accept them swapped.
    void setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t attributeStride, uint32_t index) final {
        if (isEncoding() && checkSlot(kBufferSlots, index)) {
            _impl->bindings().setBuffer(buffer, offset, index, attributeStride);
        }
    }
    // Replaces the offset without naming a buffer, unlike setBuffer(), which passes both.
    void setBufferOffset(uint64_t offset, uint32_t index) final {
        if (isEncoding() && checkSlot(kBufferSlots, index)) {
            _impl->bindings().setBufferOffset(offset, index);
        }
    }
    void setBufferOffset(uint64_t offset, uint32_t attributeStride, uint32_t index) final {
        if (isEncoding() && checkSlot(kBufferSlots, index)) {
            _impl->bindings().setBufferOffset(offset, index, attributeStride);
        }
    }
    // Passes an empty span of strides, which stands for buffers that have none.
    void setBuffers(std::span<NYQBuffer* const> buffers, std::span<const uint64_t> offsets, uint32_t firstIndex) final {
        setBuffers(buffers, offsets, {}, firstIndex);
    }
    // No slot is checked here, because the call covers a range. The bindings receive the spans and
    // the first index as they are.
    void setBuffers(std::span<NYQBuffer* const> buffers, std::span<const uint64_t> offsets,
                    std::span<const uint64_t> attributeStrides, uint32_t firstIndex) final {
        if (isEncoding()) {
            _impl->bindings().setBuffers(buffers, offsets, attributeStrides, firstIndex);
        }
    }
    void setToolsDispatchBufferSPI(uint64_t gpuAddress, int32_t index) final {
        whileEncoding([&] { _impl->setToolsDispatchBuffer(gpuAddress, index); });
    }
    void enableNullBufferBinds(bool) final {
        isEncoding();  // Only reports calls after the encoder's end, since null buffers can always be bound.
    }
    void setAccelerationStructure(const NYQAccelerationStructure* structure, uint32_t bufferIndex) final {
        if (isEncoding() && checkSlot(kBufferSlots, bufferIndex)) {
            _impl->bindings().setAccelerationStructure(structure, bufferIndex);
        }
    }
    void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t bufferIndex) final {
        if (isEncoding() && checkSlot(kBufferSlots, bufferIndex)) {
            _impl->bindings().setVisibleFunctionTable(table, bufferIndex);
        }
    }
    // setEach() takes the slot kind and the setter for a single table, so the single and the
    // plural call end in the same StageBindings method.
    void setVisibleFunctionTables(std::span<NYQVisibleFunctionTable* const> tables, uint32_t firstIndex) final {
        if (isEncoding()) {
            _impl->bindings().setEach(kBufferSlots, &StageBindings::setVisibleFunctionTable, tables, firstIndex);
        }
    }
    void setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t bufferIndex) final {
        if (isEncoding() && checkSlot(kBufferSlots, bufferIndex)) {
            _impl->bindings().setIntersectionFunctionTable(table, bufferIndex);
        }
    }
    void setIntersectionFunctionTables(std::span<NYQIntersectionFunctionTable* const> tables,
                                       uint32_t firstIndex) final {
        if (isEncoding()) {
            _impl->bindings().setEach(kBufferSlots, &StageBindings::setIntersectionFunctionTable, tables, firstIndex);
        }
    }

    void setTexture(const NYQTexture* texture, uint32_t index) final {
        if (isEncoding() && checkSlot(kTextureSlots, index)) {
            _impl->bindings().setTexture(texture, index);
        }
    }
    void setTextures(std::span<NYQTexture* const> textures, uint32_t firstIndex) final {
        if (isEncoding()) {
            _impl->bindings().setEach(kTextureSlots, &StageBindings::setTexture, textures, firstIndex);
        }
    }
    void setSamplerState(const NYQSamplerState* sampler, uint32_t index) final {
        if (isEncoding() && checkSlot(kSamplerSlots, index)) {
            _impl->bindings().setSampler(sampler, index);
        }
    }
    // The clamps travel with this binding and leave the sampler object, which is const here, as it
    // is.
    void setSamplerState(const NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp, uint32_t index) final {
        if (isEncoding() && checkSlot(kSamplerSlots, index)) {
            _impl->bindings().setClampedSampler(sampler, lodMinClamp, lodMaxClamp, index);
        }
    }
    void setSamplerStates(std::span<NYQSamplerState* const> samplers, uint32_t firstIndex) final {
        if (isEncoding()) {
            _impl->bindings().setEach(kSamplerSlots, &StageBindings::setSampler, samplers, firstIndex);
        }
    }
    // The two clamp spans run parallel to the samplers, which is why setEach() with its single
    // span does not serve here.
    void setSamplerStates(std::span<NYQSamplerState* const> samplers, std::span<const float> lodMinClamps,
                          std::span<const float> lodMaxClamps, uint32_t firstIndex) final {
        if (isEncoding()) {
            _impl->bindings().setClampedSamplers(samplers, lodMinClamps, lodMaxClamps, firstIndex);
        }
    }

    void setStageInRegion(const NYQRegion& region) final {
        const auto& [origin, size] = region;
        // A bit set in any of the six numbers is also set in their OR, so one call can find a
        // number with high bits. A width of 2^32 beside an x of 5 still shows bit 32. This suits
        // limits at a power of two, but not others: 3 | 4 is 7, which is more than either.
        if (isEncoding() && checkNumbers(origin.x | origin.y | origin.z | size.width | size.height | size.depth)) {
            _impl->setStageInRegion(region);
        }
    }
    // The region lies in a buffer, so its numbers cannot be checked here as setStageInRegion()
    // does.
    void setStageInRegionWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset) final {
        if (isEncoding() && checkObject(buffer, "buffer")) {
            _impl->encodeIndirectComputeParameters(*buffer, offset, kComputeSlotStageInRegion);
        }
    }
    void setThreadgroupDistributionMode(NYQThreadgroupDistributionMode mode) final;
    void setThreadgroupDistributionModeWithClusterGroupIndex(uint32_t clusterGroupIndex) final;

    // The lambda returns whether a dispatch was encoded. Just the sampled path uses that result.
    void dispatchThreadgroups(NYQSize threadgroupsPerGrid, NYQSize threadsPerThreadgroup) final {
        dispatch(threadsPerThreadgroup,
                 [&] { return _impl->dispatchThreadgroups(threadgroupsPerGrid, threadsPerThreadgroup); });
    }
    void dispatchThreads(NYQSize threadsPerGrid, NYQSize threadsPerThreadgroup) final {
        dispatch(threadsPerThreadgroup, [&] { return _impl->dispatchThreads(threadsPerGrid, threadsPerThreadgroup); });
    }
    void dispatchThreadgroupsWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset,
                                                NYQSize threadsPerThreadgroup) final {
        // The checks come before dispatch() because the lambda dereferences the buffer. dispatch()
        // then tests isEncoding() once more.
        if (isEncoding() && checkObject(buffer, "buffer")) {
            dispatch(threadsPerThreadgroup, [&] {
                return _impl->dispatchThreadgroupsIndirect(BufferPosition::in(*buffer, offset), threadsPerThreadgroup);
            });
        }
    }
    void dispatchThreadsWithIndirectBuffer(const NYQBuffer* buffer, uint64_t offset) final {
        if (isEncoding() && checkObject(buffer, "buffer")) {
            // The caller gives no threadgroup size. The size of 1 by 1 by 1 reaches sample() alone
            // and is not passed to the context.
            dispatch({1, 1, 1}, [&] { return _impl->dispatchThreadsIndirect(BufferPosition::in(*buffer, offset)); });
        }
    }
    // Does not go through dispatch(), so a sampled encoder writes no record for these commands.
    void executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands, NYQRange range) final {
        if (isEncoding() && checkCommands(commands, range)) {
            _impl->executeCommandsInBuffer(*commands, IndirectExecutionRange::of(range));
        }
    }
    // The range itself is read from rangeBuffer at the offset, so checkCommands(), which needs a
    // range, is not used.
    void executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands, const NYQBuffer* rangeBuffer,
                                 uint64_t offset) final {
        if (isEncoding() && checkObject(commands, "command buffer") && checkObject(rangeBuffer, "buffer")) {
            _impl->executeCommandsInBuffer(*commands, {.inBuffer = BufferPosition::in(*rangeBuffer, offset)});
        }
    }

    // Makes a span of one from the parameter's address, which stays valid for the call. A null
    // resource is skipped by the loop in useResources().
    void useResource(const NYQResource* resource, NYQResourceUsage usage) final { useResources({&resource, 1}, usage); }
    void useResources(std::span<const NYQResource* const> resources, NYQResourceUsage usage) final;
    void useHeap(const NYQHeap* heap) final { useHeaps({&heap, 1}); }
    void useHeaps(std::span<const NYQHeap* const> heaps) final;
    void useResidencySet(NYQResidencySet* set) final { useResidencySets({&set, 1}); }
    void useResidencySets(std::span<NYQResidencySet* const> sets) final {
        whileEncoding([&] { _impl->useResidencySets(sets); });
    }

    void memoryBarrierWithScope(NYQBarrierScope scope) final;
    void memoryBarrierWithResources(std::span<const NYQResource* const> resources) final;
    // The barrier is collected in the context instead of being written as a stream word here. A
    // pass with no dispatches but with such a barrier is not dropped as empty.
    void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) final {
        whileEncoding(
            [&] { _impl->barriers.addBackFacingBarrier(afterQueueStages, beforeStages, NYQ4VisibilityOptionDevice); });
    }
    // Fences are gathered for the whole pass and encoded when its command finishes. The position
    // of the call among the dispatches therefore makes no difference.
    void updateFence(const NYQFence* fence) final {
        if (isEncoding() && checkObject(fence, "fence")) {
            _impl->updateFence(*fence);
        }
    }
    void waitForFence(const NYQFence* fence) final {
        if (isEncoding() && checkObject(fence, "fence")) {
            _impl->waitForFence(*fence);
        }
    }

    // The result of tryRestart() is dropped, so the caller does not learn whether the pass was
    // split.
    void insertSplit() final {
        whileEncoding([&] { _impl->tryRestart(); });
    }
    void insertCompressedTextureReinterpretationFlush() final {
        whileEncoding([&] { _impl->writeWordInPlace(CDM::BarrierWord::kTextureReinterpretation); });
    }
    void dispatchWaitFlush() final {
        whileEncoding([&] { _impl->writeWordInPlace(CDM::BarrierWord::kWaitFlushOnly); });
    }
    // Unlike its neighbours, this does not write its word directly: on a hardware substream the
    // flush is also a signal and must be counted.
    void dispatchFlushInvalidate() final {
        whileEncoding([&] { _impl->flushAndInvalidate(); });
    }
    void dispatchFlushOnly() final {
        whileEncoding([&] { _impl->writeWordInPlace(CDM::BarrierWord::kFlushOnly); });
    }
    void dispatchInvalidateOnly() final {
        whileEncoding([&] { _impl->writeWordInPlace(CDM::BarrierWord::kInvalidateOnly); });
    }
    void dispatchFenceOnly() final {
        whileEncoding([&] { _impl->writeWordInPlace(CDM::BarrierWord::kFenceOnly); });
    }

    // The condition compares the value in the buffer with referenceValue. Blocks that are not
    // properly started and ended make the whole pass have no effect, which is reported when its
    // command finishes.
    void encodeStartIf(const NYQBuffer* buffer, uint64_t offset, NYQCompareFunction comparison,
                       uint32_t referenceValue) final {
        whileEncoding([&] { _impl->controlFlow.encodeStartIf({buffer, offset, comparison, referenceValue}); });
    }
    void encodeStartElse() final {
        whileEncoding([&] { _impl->controlFlow.encodeStartElse(); });
    }
    bool encodeEndIf() final {
        return whileEncoding([&] { return _impl->controlFlow.encodeEndIf(); });
    }
    void encodeStartWhile(const NYQBuffer* buffer, uint64_t offset, NYQCompareFunction comparison,
                          uint32_t referenceValue) final {
        whileEncoding([&] { _impl->controlFlow.encodeStartWhile({buffer, offset, comparison, referenceValue}); });
    }
    bool encodeEndWhile() final {
        return whileEncoding([&] { return _impl->controlFlow.encodeEndWhile(); });
    }
    // Takes no condition, since a do-while block tests it at its end. encodeEndDoWhile() supplies
    // it.
    void encodeStartDoWhile() final {
        whileEncoding([&] { _impl->controlFlow.encodeStartDoWhile(); });
    }
    bool encodeEndDoWhile(const NYQBuffer* buffer, uint64_t offset, NYQCompareFunction comparison,
                          uint32_t referenceValue) final {
        return whileEncoding(
            [&] { return _impl->controlFlow.encodeEndDoWhile({buffer, offset, comparison, referenceValue}); });
    }

    void setSubstream(uint32_t substream) final {
        // The deselecting value is compared first, so that it does not reach checkIndex(), which
        // would refuse it as out of range.
        if (isEncoding() && (substream == CDM::kDeselectSubstream ||
                             checkIndex(substream, SubstreamProgress::kSubstreams, "substreams"))) {
            _impl->setSubstream(substream);
        }
    }
    void signalProgress(uint32_t value) final {
        whileEncoding([&] { _impl->signalProgress(value); });
    }
    // Waits for the point that signalProgress() recorded under the same value. If the signal
    // belongs to a command that has already ended, no wait is encoded.
    void waitForProgress(uint32_t value) final {
        whileEncoding([&] { _impl->waitForProgress(value); });
    }
    void beginVirtualSubstream() final {
        whileEncoding([&] { _impl->beginVirtualSubstream(); });
    }
    // Returns the index of the lane that has just begun, for a later waitForVirtualSubstream().
    // Without a section the result is 0.
    uint32_t nextVirtualSubstream() final {
        return whileEncoding([&] { return _impl->nextVirtualSubstream(); });
    }
    void waitForVirtualSubstream(uint32_t index) final {
        whileEncoding([&] { _impl->waitForVirtualSubstream(index); });
    }
    void endVirtualSubstream() final {
        whileEncoding([&] { _impl->endVirtualSubstream(); });
    }

    NYQData newKernelDebugInfo() const final;
    // Samples in the middle of a pass are refused, so the arguments are ignored.
    // setNYQCounterSampleLocationWithBuffer() sets the sample locations of a pass instead.
    void sampleCountersInBuffer(const NYQCounterSampleBuffer*, uint64_t, bool) final {
        whileEncoding([&] { _impl->refuseCounterSample("Compute"); });
    }
    bool setNYQCounterSampleLocationWithBuffer(const NYQCounterSampleBuffer* buffer, uint32_t startIndex,
                                               uint32_t endIndex) final;

protected:
    /// Only called if `isSampled_` is set. An override must call `encode`, which encodes a dispatch, and tell a
    /// profiler which code the dispatch runs.
    virtual void sample(const NYQSize& /*threadsPerThreadgroup*/, sys::FunctionRef<bool()> /*encode*/) {}
    // Tested before the virtual call, so that an ordinary encoder pays for one branch per
    // dispatch. The sampled subclass sets it in its constructor.
    bool isSampled_ = false;

private:
    // Common path of the direct and indirect dispatches. The default argument is evaluated where
    // dispatch() is called, so isEncoding() receives the name of the public method, such as
    // dispatchThreads, and not of this helper.
    template <class Encode>
    void dispatch(const NYQSize& threadsPerThreadgroup, Encode encode, const char* call = __builtin_FUNCTION()) {
        if (!isEncoding(call)) {
            return;
        }
        if (isSampled_) [[unlikely]] {
            const Encode copy = encode;  // Only the copy's address is taken, so `encode` can stay in registers.
            // sample() receives a reference to the copy, which lives until this statement is done.
            // An override must not keep it.
            return sample(threadsPerThreadgroup, copy);
        }
        encode();
    }
    // True if the resource list is full enough for endEncoding() to close the pass instead of
    // leaving it open.
    bool checkCoalescingMemoryThreshold() const;
    void destroyImpl() { _impl.reset(); }

    /// Identifies this encoder in the GPU's progress markers. 0 unless the command buffer reports its encoders' status.
    uint64_t _markerID = 0;
};

}  // namespace ZQV
