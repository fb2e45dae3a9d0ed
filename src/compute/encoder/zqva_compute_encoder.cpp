/*
 * Starts, ends and hands over compute passes, and holds the encoder calls that need more than
 * plain forwarding. The work goes to _impl, which exists from a successful init until
 * deferredEndEncoding() destroys it. endEncoding() either closes the pass at once or leaves it
 * open and registers the encoder with its command buffer. From there reInitWithCommandBuffer()
 * continues the same pass, or deferredEndEncoding() closes it. A pass can therefore outlive the
 * encoding that opened it.
 */
#include "compute/encoder/zqva_compute_encoder.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/function_table.h>

namespace ZQV {

// Start and end

bool ZQVQ7TFamilyComputeContext::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                       const ComputeContextConfig& config) {
    if (!TravikCommandEncoder::initWithCommandBuffer(commandBuffer)) {
        return false;
    }
    Device& core = commandBuffer.core();
    _impl = core.blocks.contexts.make<ComputeContext>(commandBuffer.linksFor(*this),
                                                      computeDataBufferConfigs(core.coreConfig), config);
    if (!_impl) {
        // The base class has been initialized by now and must be ended too. With _impl null,
        // endEncoding() skips all work on the pass and runs just the base's end.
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
    // The pass is still open, so none is begun here. The label and command buffer of the previous
    // encoding are replaced below.
    _impl->continueWith(config);
    _impl->traceBegin();
    setCommandBuffer(commandBuffer);
    setLabel({});
    if (commandBuffer.reportsEncoderStatus()) {
        _impl->issueProgressMarkerDispatch(globalTraceObjectID(),
                                           std::exchange(_markerID, TravikNextGlobalTraceObjectID()));
    }
    // The encoder is in use again, so the command buffer must no longer hold it as the one to
    // continue.
    commandBuffer.setPreviousComputeCommandEncoder(nullptr);
}

bool ZQVQ7TFamilyComputeContext::checkCoalescingMemoryThreshold() const {
    const TravikResourceList& list = _impl->resourceList;
    // A sixteenth of the list in use is enough: with a capacity of 4096, 256 used entries give
    // true and 255 give false.
    return list.capacity() - list.remaining() >= list.capacity() / 16;
}

void ZQVQ7TFamilyComputeContext::endEncoding() {
    auto* owner = static_cast<ZQVQ7TFamilyCommandBuffer*>(commandBuffer());
    if (_impl && owner) {
        _impl->device.telemetry.merge(_impl->telemetryUsage);
        _impl->traceEnd();
        // A long list closes the pass now, so that no further encoder adds to it.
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
    // Must come before endEncoding(), which may destroy _impl.
    Ref<_NYQProgramAddressTable> table = _impl ? _impl->newProgramAddressTable() : nullptr;
    endEncoding();
    return table;
}

void ZQVQ7TFamilyComputeContext::deferredEndEncoding() {
    if (!_impl) {
        return;
    }
    // An encoder that was never continued still has the ID that init gave it and needs no marker
    // here. A continuation stores a newer ID, whose marker is issued now.
    if (_markerID != 0 && _markerID != globalTraceObjectID()) {
        _impl->issueProgressMarkerDispatch(globalTraceObjectID(), _markerID);
    }
    _impl->endComputePass();
    // endEncoding() has merged the usage already, but the end of the pass may have added to it.
    _impl->device.telemetry.merge(_impl->telemetryUsage);
    destroyImpl();
}

NYQDispatchType ZQVQ7TFamilyComputeContext::dispatchType() const {
    return whileEncoding([&] { return _impl->isConcurrent() ? NYQDispatchType::Concurrent : NYQDispatchType::Serial; });
}

// Arguments

void ZQVQ7TFamilyComputeContext::setThreadgroupDistributionMode(NYQThreadgroupDistributionMode mode) {
    if (!isEncoding()) {
        return;
    }
    const bool known = mode == NYQThreadgroupDistributionMode::First || mode == NYQThreadgroupDistributionMode::Second;
    // A mode other than the two known ones is encoded as 0.
    _impl->distribution = CDM::LaunchDistributionWord::make(known ? toUnderlying(mode) : 0);
}

void ZQVQ7TFamilyComputeContext::setThreadgroupDistributionModeWithClusterGroupIndex(uint32_t clusterGroupIndex) {
    constexpr uint32_t kClusterGroupMode = 3;
    // The limit of 256 keeps the index within one byte, so narrow() leaves even 255 unchanged.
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

void ZQVQ7TFamilyComputeContext::memoryBarrierWithScope(NYQBarrierScope scope) {
    if (!isEncoding()) {
        return;
    }
    // A serial pass gets no barrier, but the notification below is sent for both dispatch types.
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
        // The barrier is the same whatever the list contains. The resources matter just to the
        // notification.
        _impl->encodeMemoryBarrier();
    }
    memoryBarrierNotificationWithResources(resources);
}

// For debuggers and profilers

NYQData ZQVQ7TFamilyComputeContext::newKernelDebugInfo() const {
    return whileEncoding([&] {
        const auto* pipeline = _impl->pipeline();
        // Without a pipeline, or with one whose variant has an empty debug image, the result is
        // null.
        const bool hasDebugInfo = pipeline && !pipeline->variant().debug_image.empty();
        return hasDebugInfo ? binaryOf(pipeline->variant()).binary : nullptr;
    });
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
    // Relies on setLocation() having succeeded, as storage is dereferenced without a check.
    _impl->addResource(*samples.storage, kUsageCounterSamples);
    return true;
}

}  // namespace ZQV
