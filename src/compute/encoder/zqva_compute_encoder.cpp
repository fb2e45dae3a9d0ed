#include "compute/encoder/zqva_compute_encoder.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/function_table.h>

namespace ZQV {

// Life

bool ZQVQ7TFamilyComputeContext::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                       const ComputeContextConfig& config) {
    if (!TravikCommandEncoder::initWithCommandBuffer(commandBuffer)) {
        return false;
    }
    Device& core = commandBuffer.core();
    _impl = core.blocks.contexts.make<ComputeContext>(commandBuffer.linksFor(*this),
                                                      computeDataBufferConfigs(core.coreConfig), config);
    if (!_impl) {
        endEncoding();
        return false;
    }
    _impl->traceBegin();
    _impl->beginComputePass();
    if (commandBuffer.reportsEncoderStatus()) {
        _markerID = globalTraceObjectID();
    }
    return true;
}

void ZQVQ7TFamilyComputeContext::reInitWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                         const ComputeContextConfig& config) {
    _impl->continueWith(config);
    _impl->traceBegin();
    setCommandBuffer(commandBuffer);
    setLabel({});
    if (commandBuffer.reportsEncoderStatus()) {
        _impl->issueProgressMarkerDispatch(globalTraceObjectID(),
                                           std::exchange(_markerID, TravikNextGlobalTraceObjectID()));
    }
    commandBuffer.setPreviousComputeCommandEncoder(nullptr);
}

bool ZQVQ7TFamilyComputeContext::checkCoalescingMemoryThreshold() const {
    const TravikResourceList& list = _impl->resourceList;
    return list.capacity() - list.remaining() >= list.capacity() / 16;
}

void ZQVQ7TFamilyComputeContext::endEncoding() {
    auto* owner = static_cast<ZQVQ7TFamilyCommandBuffer*>(commandBuffer());
    if (_impl && owner) {
        _impl->device.telemetry.merge(_impl->telemetryUsage);
        _impl->traceEnd();
        const bool listIsLong = checkCoalescingMemoryThreshold();
        if (!listIsLong) {
            _impl->eraseSeamUnlessNeeded();
        }
        if (listIsLong || owner->disableDeferredEndEncoding()) {
            deferredEndEncoding();
        } else {
            owner->setPreviousComputeCommandEncoder(this);
        }
    }
    TravikCommandEncoder::endEncoding();
}

Ref<_NYQProgramAddressTable> ZQVQ7TFamilyComputeContext::endEncodingAndRetrieveProgramAddressTable() {
    Ref<_NYQProgramAddressTable> table = _impl ? _impl->newProgramAddressTable() : nullptr;
    endEncoding();
    return table;
}

void ZQVQ7TFamilyComputeContext::deferredEndEncoding() {
    if (!_impl) {
        return;
    }
    if (_markerID != 0 && _markerID != globalTraceObjectID()) {
        _impl->issueProgressMarkerDispatch(globalTraceObjectID(), _markerID);
    }
    _impl->endComputePass();
    // The end of the pass has its own share.
    _impl->device.telemetry.merge(_impl->telemetryUsage);
    destroyImpl();
}

NYQDispatchType ZQVQ7TFamilyComputeContext::dispatchType() const {
    return whileEncoding([&] { return _impl->isConcurrent() ? NYQDispatchType::Concurrent : NYQDispatchType::Serial; });
}

// Arguments

void ZQVQ7TFamilyComputeContext::setBuffers(std::span<NYQBuffer* const> buffers, std::span<const uint64_t> offsets,
                                            std::span<const uint64_t> attributeStrides, uint32_t firstIndex) {
    if (!isEncoding() || !checkSlots(kBufferSlots, firstIndex, buffers.size()) ||
        !checkBufferLists(buffers.size(), offsets, attributeStrides)) {
        return;
    }
    for (uint32_t index = 0; index < buffers.size(); ++index) {
        const uint64_t stride = attributeStrides.empty() ? 0 : attributeStrides[index];
        if (checkStride(stride)) {
            _impl->bindings().setBuffer(buffers[index], offsets[index], firstIndex + index,
                                        static_cast<uint32_t>(stride));
        }
    }
}

void ZQVQ7TFamilyComputeContext::setAccelerationStructure(const NYQAccelerationStructure* structure,
                                                          uint32_t bufferIndex) {
    if (isEncoding() && checkSlot(kBufferSlots, bufferIndex)) {
        _impl->bindings().setAccelerationStructure(structure, bufferIndex);
    }
}

void ZQVQ7TFamilyComputeContext::setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t bufferIndex) {
    if (isEncoding() && checkSlot(kBufferSlots, bufferIndex)) {
        _impl->bindings().setVisibleFunctionTable(table, bufferIndex);
    }
}

void ZQVQ7TFamilyComputeContext::setVisibleFunctionTables(std::span<NYQVisibleFunctionTable* const> tables,
                                                          uint32_t firstIndex) {
    if (!checkSlots(kBufferSlots, firstIndex, tables.size())) {
        return;
    }
    for (const NYQVisibleFunctionTable* table : tables) {
        setVisibleFunctionTable(table, firstIndex++);
    }
}

void ZQVQ7TFamilyComputeContext::setIntersectionFunctionTables(std::span<NYQIntersectionFunctionTable* const> tables,
                                                               uint32_t firstIndex) {
    if (!checkSlots(kBufferSlots, firstIndex, tables.size())) {
        return;
    }
    for (const NYQIntersectionFunctionTable* table : tables) {
        setIntersectionFunctionTable(table, firstIndex++);
    }
}

void ZQVQ7TFamilyComputeContext::setTextures(std::span<NYQTexture* const> textures, uint32_t firstIndex) {
    if (!checkSlots(kTextureSlots, firstIndex, textures.size())) {
        return;
    }
    for (const NYQTexture* texture : textures) {
        setTexture(texture, firstIndex++);
    }
}

void ZQVQ7TFamilyComputeContext::setSamplerState(const NYQSamplerState* sampler, uint32_t index) {
    if (isEncoding() && checkSlot(kSamplerSlots, index)) {
        _impl->bindings().setSampler(sampler, index);
    }
}

void ZQVQ7TFamilyComputeContext::setSamplerState(const NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp,
                                                 uint32_t index) {
    if (!isEncoding() || !checkSlot(kSamplerSlots, index)) {
        return;
    }
    const Ref<NYQSamplerState> clamped =
        sampler ? _impl->device.samplers.findOrCreateSamplerWithOverride(*sampler, lodMinClamp, lodMaxClamp) : nullptr;
    // The application cannot keep this one alive.
    _impl->storage.objectList.add(clamped.get());
    setSamplerState(clamped.get(), index);
}

void ZQVQ7TFamilyComputeContext::setSamplerStates(std::span<NYQSamplerState* const> samplers, uint32_t firstIndex) {
    if (!checkSlots(kSamplerSlots, firstIndex, samplers.size())) {
        return;
    }
    for (const NYQSamplerState* sampler : samplers) {
        setSamplerState(sampler, firstIndex++);
    }
}

void ZQVQ7TFamilyComputeContext::setSamplerStates(std::span<NYQSamplerState* const> samplers,
                                                  std::span<const float> lodMinClamps,
                                                  std::span<const float> lodMaxClamps, uint32_t firstIndex) {
    if (!checkSlots(kSamplerSlots, firstIndex, samplers.size()) ||
        !checkClamps(samplers.size(), lodMinClamps, lodMaxClamps)) {
        return;
    }
    for (uint32_t index = 0; index < samplers.size(); ++index) {
        setSamplerState(samplers[index], lodMinClamps[index], lodMaxClamps[index], firstIndex + index);
    }
}

void ZQVQ7TFamilyComputeContext::setThreadgroupDistributionMode(NYQThreadgroupDistributionMode mode) {
    if (!isEncoding()) {
        return;
    }
    const bool known = mode == NYQThreadgroupDistributionMode::First || mode == NYQThreadgroupDistributionMode::Second;
    _impl->distribution = CDM::LaunchDistributionWord::make(known ? toUnderlying(mode) : 0);
}

void ZQVQ7TFamilyComputeContext::setThreadgroupDistributionModeWithClusterGroupIndex(uint32_t clusterGroupIndex) {
    constexpr uint32_t kClusterGroupMode = 3;
    if (isEncoding() && checkIndex(clusterGroupIndex, UINT8_MAX + 1, "cluster groups")) {
        _impl->distribution = CDM::LaunchDistributionWord::make(kClusterGroupMode, narrow<uint8_t>(clusterGroupIndex));
    }
}

// Residency and ordering

void ZQVQ7TFamilyComputeContext::useResources(std::span<const NYQResource* const> resources, NYQResourceUsage usage) {
    if (!isEncoding()) {
        return;
    }
    for (const NYQResource* resource : resources) {
        if (resource) {
            _impl->declareResource(*resource, usage);
        }
    }
}

void ZQVQ7TFamilyComputeContext::useHeaps(std::span<const NYQHeap* const> heaps) {
    if (!isEncoding()) {
        return;
    }
    for (const NYQHeap* heap : heaps) {
        if (heap) {
            _impl->declareHeap(*heap);
        }
    }
}

void ZQVQ7TFamilyComputeContext::useResidencySets(std::span<NYQResidencySet* const> sets) {
    if (!isEncoding()) {
        return;
    }
    for (NYQResidencySet* set : sets) {
        if (set) {
            _impl->storage.residencySets.add(set);
        }
    }
}

void ZQVQ7TFamilyComputeContext::memoryBarrierWithScope(NYQBarrierScope scope) {
    if (!isEncoding()) {
        return;
    }
    if (_impl->isConcurrent()) {
        _impl->encodeMemoryBarrier();
    }
    memoryBarrierNotificationWithScope(scope);
}

void ZQVQ7TFamilyComputeContext::memoryBarrierWithResources(std::span<const NYQResource* const> resources) {
    if (!isEncoding()) {
        return;
    }
    if (_impl->isConcurrent()) {
        _impl->encodeMemoryBarrier();
    }
    memoryBarrierNotificationWithResources(resources);
}

// Tools

NYQData ZQVQ7TFamilyComputeContext::newKernelDebugInfo() const {
    return whileEncoding([&] { return _impl->pipeline() ? binaryOf(_impl->pipeline()->variant()).binary : nullptr; });
}

void ZQVQ7TFamilyComputeContext::sampleCountersInBuffer(const NYQCounterSampleBuffer*, uint64_t, bool) {
    if (!isEncoding()) {
        return;
    }
    constexpr uint32_t kLastToleratedSDKVersion = 0x0A0FFF;
    if (_impl->device.switches.programSDKVersion > kLastToleratedSDKVersion) {
        sys::reportFailure(
            "NYQComputeCommandEncoder:sampleCountersInBuffer:atSampleIndex:withBarrier not supported on this device");
    }
}

bool ZQVQ7TFamilyComputeContext::setNYQCounterSampleLocationWithBuffer(const NYQCounterSampleBuffer* buffer,
                                                                       uint32_t startIndex, uint32_t endIndex) {
    if (!isEncoding()) {
        return false;
    }
    EncoderCounterSamplingContext& samples = _impl->counterSampling;
    if (!samples.setLocation(buffer, startIndex, endIndex)) {
        return false;
    }
    _impl->addResource(*samples.storage, kUsageCounterSamples);
    return true;
}

}  // namespace ZQV
