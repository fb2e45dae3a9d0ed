// The newer compute encoder: how it begins and ends, its dispatches, barriers, fences and timestamps.
#include "newer_compute/zqva_newer_compute_encoder.h"

#include "bindings/zqva_argument_table.h"

namespace ZQV {
namespace {

// Runs one compute pass from begin to end and keeps its work in order. initWithCommandBuffer ends
// the command buffer's current encoder, makes `_impl` and opens the pass; finish closes it and
// frees the helpers. Dispatches go through beginOperation, which first encodes deferred
// acceleration-structure builds if the new work must wait for them. Barriers and fences therefore
// leave notes about such builds in `_bvh`, which beginOperation and prepareForSplit consume later.
// `hasWork_` decides whether a timestamp belongs to the start or the end of the pass.
constexpr uint32_t kAliasBarrierWord = CDM::BarrierWord::make(/*needsFlush=*/false, /*aliasVisibility=*/true);

constexpr eZQVBarrierVisibility visibilityOf(bool alias) {
    return alias ? eZQVBarrierVisibility::ResourceAlias : eZQVBarrierVisibility::Device;
}

}  // namespace

// The base class is initialised before `_impl` is made, so a failed allocation can still end the
// encoder: endEncoding finds `_impl` null and closes just the base. The dispatch type is
// concurrent, so dispatches may overlap unless a barrier separates them.
bool ZQVQ7TFamilyComputeContext_nyqnext::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer,
                                                               bool captureProgramAddressTable) {
    commandBuffer.commitEncoder();
    if (!TravikCommandEncoder::initWithCommandBuffer(commandBuffer)) {
        return false;
    }
    commandBuffer.impl().computeEncoderCreated = true;
    const ComputeContextConfig config{.encoding = CommandEncoding::Newer,
                                      .dispatchType = NYQDispatchType::Concurrent,
                                      .captureProgramAddressTable = captureProgramAddressTable};
    _impl = commandBuffer.allocator().encoderBlock.make<ComputeContext>(
        commandBuffer.linksFor(*this), unifiedComputeDataBufferConfigs(commandBuffer.core().coreConfig), config);
    if (!_impl) {
        endEncoding();
        return false;
    }
    _impl->beginComputePass();
    _impl->traceBegin();
    return true;
}

void ZQVQ7TFamilyComputeContext_nyqnext::endEncoding() {
    finish(/*retrievesTable=*/false);
}

Ref<_NYQProgramAddressTable> ZQVQ7TFamilyComputeContext_nyqnext::endEncodingAndRetrieveProgramAddressTable() {
    return finish(/*retrievesTable=*/true);
}

// Both ways of ending come here. The table and the owed barrier are read from `_impl` after the
// pass has ended but before destroyImpl frees it. `owner` holds the command buffer, because the
// encoder of the empty pass is made from it at the very end.
Ref<_NYQProgramAddressTable> ZQVQ7TFamilyComputeContext_nyqnext::finish(bool retrievesTable) {
    if (!_impl) {
        TravikCommandEncoder::endEncoding();
        return nullptr;
    }
    const Ref owner(static_cast<ZQVQ7TFamilyCommandBuffer_nyqnext*>(commandBuffer()));
    performEndEncoding();
    Ref<_NYQProgramAddressTable> table = retrievesTable ? _impl->newProgramAddressTable() : nullptr;

    // The application can set a barrier for later work that uses the same memory through other resources. If it has, an
    // empty pass must invalidate the caches before that work.
    const StageBarrier owed = _impl->barriers.aliasFrontFacing;
    destroyImpl();
    if (!owed.empty()) {
        encodeSyncCompute(*owner, owed, owed);
    }
    return table;
}

void ZQVQ7TFamilyComputeContext_nyqnext::performEndEncoding() {
    // Deferred builds still belong in this pass, so they are encoded before endComputePass closes
    // it.
    if (_bvh_builder) {
        _bvh_builder->flush();
    }
    _impl->endComputePass();
    _impl->traceEnd();
    _impl->pools.retire(Pool::Proxy);
    _impl->device.telemetry.merge(_impl->telemetryUsage);
    TravikCommandEncoder::endEncoding();
}

void ZQVQ7TFamilyComputeContext_nyqnext::destroyImpl() {
    _blit_context.reset();
    _legacy_blit_context.reset();
    _bvh_builder.reset();
    _impl.reset();
}

void ZQVQ7TFamilyComputeContext_nyqnext::encodeSyncCompute(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer,
                                                           StageBarrier backFacing, StageBarrier frontFacing) {
    const auto encoder = makeRef<ZQVQ7TFamilyComputeContext_nyqnext>();
    if (!encoder->initWithCommandBuffer(commandBuffer)) {
        return;
    }
    encoder->_impl->writeStreamWord(kAliasBarrierWord);
    BarrierTracker& barriers = encoder->_impl->barriers;
    // Set directly, not through addFrontFacingBarrier, so this function leaves `aliasFrontFacing`
    // alone. A value there would make finish encode yet another empty pass when this encoder ends.
    barriers.backFacing = backFacing;
    barriers.frontFacing = frontFacing;
    // The pass dispatches nothing, so the stages that it stands for are named by hand.
    barriers.stages.work |= backFacing.source | backFacing.destination | frontFacing.source | frontFacing.destination;
    encoder->endEncoding();
}

UserCommandScope ZQVQ7TFamilyComputeContext_nyqnext::beginOperation(NYQStages stage, std::string_view label) {
    hasWork_ = true;
    // barrierAfterEncoderStages sets this mask only while `_bvh_builder` exists, so the builder
    // needs no null test here. If deferred builds must precede dispatches and blits, the next
    // dispatch flushes them and encodes one barrier; a blit after it finds the mask 0 and adds
    // none.
    if (_bvh.barrierBeforeStages & stage) [[unlikely]] {
        _bvh.barrierBeforeStages = 0;
        _bvh_builder->flush();
        _impl->encodeMemoryBarrier(visibilityOf(std::exchange(_bvh.flushNeedsReasourceAliasCFI, false)));
        clearOverlapTrackers();
    }
    return UserCommandScope(_impl->capture(), label);
}

void ZQVQ7TFamilyComputeContext_nyqnext::prepareForSplit() {
    if (_bvh_builder && std::exchange(_bvh.flushOnSplit, false)) {
        _bvh_builder->flush();
    }
    clearOverlapTrackers();
}

void ZQVQ7TFamilyComputeContext_nyqnext::clearOverlapTrackers() {
    if (_blit_context) {
        _blit_context->tracker.clear();
    }
}

// The default argument is evaluated at the call site, so `call` names the public method, such as
// dispatchThreads, and not this helper.
void ZQVQ7TFamilyComputeContext_nyqnext::dispatch(sys::FunctionRef<void()> work, const char* call) {
    if (isEncoding(call)) {
        const UserCommandScope scope = beginOperation(NYQStageDispatch);
        work();
    }
}

void ZQVQ7TFamilyComputeContext_nyqnext::setArgumentTable(NYQ4ArgumentTable* table) {
    if (!isEncoding()) {
        return;
    }
    _impl->bindings().setArgumentTable(table);
}

void ZQVQ7TFamilyComputeContext_nyqnext::setToolsDispatchBufferSPI(uint64_t gpuAddress, int32_t index) {
    if (!isEncoding()) {
        return;
    }
    const uint32_t slot = toolsDispatchSlot(index);
    // A slot below kUserTableBuffers is written into the application's current argument table.
    // Nothing happens if no table is set or the slot is past its binding count.
    if (slot >= kUserTableBuffers) {
        _impl->setToolsDispatchBuffer(gpuAddress, index);
    } else if (NYQ4ArgumentTable* table = _impl->bindings().argumentTable();
               table && slot < table->bufferBindingCount()) {
        table->setAddress(gpuAddress, slot);
    }
}

void ZQVQ7TFamilyComputeContext_nyqnext::dispatchThreadgroups(NYQSize threadgroupsPerGrid,
                                                              NYQSize threadsPerThreadgroup) {
    dispatch([&] { _impl->dispatchThreadgroups(threadgroupsPerGrid, threadsPerThreadgroup); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::dispatchThreads(NYQSize threadsPerGrid, NYQSize threadsPerThreadgroup) {
    dispatch([&] { _impl->dispatchThreads(threadsPerGrid, threadsPerThreadgroup); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::dispatchThreadgroupsWithIndirectBuffer(uint64_t gpuAddress,
                                                                                NYQSize threadsPerThreadgroup) {
    dispatch([&] { _impl->dispatchThreadgroupsIndirect({gpuAddress}, threadsPerThreadgroup); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::dispatchThreadsWithIndirectBuffer(uint64_t gpuAddress) {
    dispatch([&] { _impl->dispatchThreadsIndirect({gpuAddress}); });
}

void ZQVQ7TFamilyComputeContext_nyqnext::executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands,
                                                                 NYQRange range) {
    if (checkCommands(commands, range)) {
        dispatch([&] { _impl->executeCommandsInBuffer(*commands, IndirectExecutionRange::of(range)); });
    }
}

// The range lies in GPU memory, so unlike the overload above, this one has no range to check.
void ZQVQ7TFamilyComputeContext_nyqnext::executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands,
                                                                 uint64_t rangeAddress) {
    if (checkObject(commands, "command buffer")) {
        dispatch([&] { _impl->executeCommandsInBuffer(*commands, {.inBuffer = BufferPosition{rangeAddress}}); });
    }
}

void ZQVQ7TFamilyComputeContext_nyqnext::barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages,
                                                                 NYQ4VisibilityOptions options) {
    if (!isEncoding()) {
        return;
    }
    if (_impl->barriers.addBackFacingBarrier(afterQueueStages, beforeStages, options)) {
        _impl->writeWordInPlace(kAliasBarrierWord);
    }
}

void ZQVQ7TFamilyComputeContext_nyqnext::barrierAfterStages(NYQStages afterStages, NYQStages beforeQueueStages,
                                                            NYQ4VisibilityOptions options) {
    if (!isEncoding()) {
        return;
    }
    // A later pass can wait only for builds that are already encoded, so deferred ones must be
    // flushed before this pass splits.
    _bvh.flushOnSplit |= (afterStages & NYQStageAccelerationStructure) != 0;
    _impl->barriers.addFrontFacingBarrier(afterStages, beforeQueueStages, options);
}

// Stages other than acceleration structures get a barrier at once. Builds may still be deferred,
// and a barrier encoded now would come before them, so their wait is noted for beginOperation
// instead. With dispatch and acceleration-structure stages before blits, one barrier is encoded
// now and the next blit encodes a second one after the flush.
void ZQVQ7TFamilyComputeContext_nyqnext::barrierAfterEncoderStages(NYQStages afterEncoderStages,
                                                                   NYQStages beforeEncoderStages,
                                                                   NYQ4VisibilityOptions options) {
    if (!isEncoding()) {
        return;
    }
    const bool alias = (options & NYQ4VisibilityOptionResourceAlias) != 0;
    if (afterEncoderStages & ~NYQStageAccelerationStructure) {
        _impl->encodeMemoryBarrier(visibilityOf(alias));
        clearOverlapTrackers();
    }
    if ((afterEncoderStages & NYQStageAccelerationStructure) && _bvh_builder) {
        _bvh.barrierBeforeStages |= beforeEncoderStages;
        _bvh.flushNeedsReasourceAliasCFI |= alias;
    }
}

void ZQVQ7TFamilyComputeContext_nyqnext::updateFence(NYQFence* fence, NYQStages afterEncoderStages) {
    if (!isEncoding() || !checkObject(fence, "fence")) {
        return;
    }
    _bvh.flushOnSplit |= (afterEncoderStages & NYQStageAccelerationStructure) != 0;
    _impl->updateFence(*fence);
}

void ZQVQ7TFamilyComputeContext_nyqnext::waitForFence(NYQFence* fence, NYQStages) {
    if (isEncoding() && checkObject(fence, "fence")) {
        _impl->waitForFence(*fence);
    }
}

NYQStages ZQVQ7TFamilyComputeContext_nyqnext::stages() {
    if (!isEncoding()) {
        return 0;
    }
    stagesUsed_ |= _impl->barriers.stages.work;
    // StageMask has these three stages in its lowest bits. NYQStages has them in the same order, but from the bit
    // NYQStageDispatch up, so the multiplication shifts them there.
    return (stagesUsed_ & (kStageDispatch | kStageBlit | kStageAccelerationStructure)) * NYQStageDispatch;
}

// Before any work, the timestamp joins the start of the pass, whatever the granularity. After work
// it joins the end, and Precise also splits the pass so that this end comes now. Otherwise the
// timestamp waits for the pass to end or split, behind work that is encoded in the meantime.
void ZQVQ7TFamilyComputeContext_nyqnext::writeTimestampWithGranularity(NYQ4TimestampGranularity granularity,
                                                                       const NYQ4CounterHeap* heap, uint64_t index) {
    if (!isEncoding() || !checkObject(heap, "heap") || !checkIndex(index, heap->count(), "timestamps in the heap")) {
        return;
    }
    const bool splits = hasWork_ && granularity == NYQ4TimestampGranularity::Precise;
    if (splits && _bvh_builder) {
        _bvh_builder->flush();  // Deferred BVH builds would otherwise run after the timestamp.
    }
    _impl->retainObject(heap);
    (hasWork_ ? _impl->endTimestamps : _impl->startTimestamps).push_back(ZQVTimestampEntry::in(*heap, index));
    if (splits) {
        // The entry has to be listed before the suspension, which closes the half that it belongs
        // to. `hasWork_` stays true, so another precise timestamp splits the pass again.
        _impl->suspendComputePass();
        _impl->resumeComputePass();
    }
}

// The caller must make sure that the pass is open and that `index` lies within the heap.
void ZQVQ7TFamilyComputeContext_nyqnext::encodeCommandBufferTimestamp(const NYQ4CounterHeap& heap, uint32_t index) {
    // Without a dispatch, the pass would be skipped, and its timestamp with it.
    _impl->issueProgressMarkerDispatch(globalTraceObjectID(), globalTraceObjectID());
    _impl->endTimestamps.push_back(ZQVTimestampEntry::in(heap, index));
    _impl->record().hasTimestamps = 1;
}

}  // namespace ZQV
