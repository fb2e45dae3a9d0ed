/*
 * Encodes an application's blits through two back ends, a shader one and a legacy one, which share
 * a single compute context. A call is checked, the back end that it needs is made current, and the
 * work is then handed to it. `encodingLegacyBlit` tells which one is current, and switching ends
 * the pass of one before the other goes on, with a proxy resource to keep their commands in order.
 * Ending the encoder may leave its pass open with the command buffer, so that later blits can
 * continue it. In that case deferredEndEncoding() must run in the end to close the pass and free
 * the state.
 */
#include "blit/encoder/zqva_blit_encoder.h"

#include "platform/system/host.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

/// Whether this access is faster on compressed contents. Empty if compression makes no difference.
std::optional<bool> readsFasterCompressed(NYQReadAccessPattern pattern, NYQReadAccessor accessor) {
    // For example, coherent reads by the CPU give false and by any other accessor true, while
    // scattered reads give false whoever makes them. An empty result makes the callers change
    // nothing in the texture.
    switch (pattern) {
        case NYQReadAccessPattern::Scattered: return false;
        case NYQReadAccessPattern::Coherent: return accessor != NYQReadAccessor::CPU;
        default: return std::nullopt;
    }
}

}  // namespace

ZQVQ7TFamilyBlitContext::State::State(const EncoderLinks& links, const BlitCounterSamplingContextGen1& samples)
    : context(
          links, blitDataBufferConfigs(links.device.coreConfig),
          {.dispatchType = links.device.options.has(DeviceOption::concurrentDispatch) ? NYQDispatchType::Serial
                                                                                      : NYQDispatchType::Concurrent}),
      legacy(context, samples) {}

bool ZQVQ7TFamilyBlitContext::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                    const BlitCounterSamplingContextGen1& samples) {
    if (!TravikCommandEncoder::initWithCommandBuffer(commandBuffer)) {
        return false;
    }
    _impl = commandBuffer.core().blocks.contexts.make<State>(commandBuffer.linksFor(*this), samples);
    // With `_impl` null, endEncoding() skips the telemetry and the hand-over to the command
    // buffer, and only ends the encoding of the base class.
    if (!_impl) {
        endEncoding();
        return false;
    }
    // If legacy blits are required whatever the call, no shader pass is begun here, as it would
    // only have to be ended again.
    if (!BlitUtil::requireLegacyBlit(CommandEncoding::Classic)) {
        beginShaderPass();
    }
    return true;
}

// `_impl` must still exist, which canBeContinued() checks. The back ends, the open pass and the
// tracked state carry on as they were. The command buffer must let go of the encoder here, or it
// would still count as ended and waiting.
void ZQVQ7TFamilyBlitContext::reInitWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer) {
    setCommandBuffer(commandBuffer);
    commandBuffer.setPreviousBlitCommandEncoder(nullptr);
    // The buffer for counter samples may be new, and so missing from the open command's resource list.
    if (counterSampling().storage && _impl->context.isCommandOpen()) {
        _impl->context.addResource(*counterSampling().storage, kUsageCounterSamples);
    }
}

void ZQVQ7TFamilyBlitContext::endEncoding() {
    if (auto* owner = static_cast<ZQVQ7TFamilyCommandBuffer*>(commandBuffer()); owner && _impl) {
        _impl->context.device.telemetry.merge(_impl->legacy.commands.telemetryUsage);
        // Without deferral, the pass is closed and `_impl` freed at once. Otherwise both stay as
        // they are until the encoder is continued or deferredEndEncoding() is called.
        if (owner->disableDeferredEndEncoding()) {
            deferredEndEncoding();
        } else {
            owner->setPreviousBlitCommandEncoder(this);
        }
    }
    TravikCommandEncoder::endEncoding();
}

void ZQVQ7TFamilyBlitContext::deferredEndEncoding() {
    // A second call, or one after a failed initialisation, finds no state and does nothing.
    if (!_impl) {
        return;
    }
    encodingLegacyBlit ? _impl->legacy.commands.commit() : _impl->context.endComputePass();
    // This must come after the pass has ended and before `_impl` is reset, since the pools belong
    // to the context that the reset destroys.
    _impl->context.pools.retire(Pool::Proxy);
    // endEncoding() has already merged this telemetry. Merge it again, since ending the last command has added to it.
    _impl->context.device.telemetry.merge(_impl->legacy.commands.telemetryUsage);
    _impl.reset();
}

bool ZQVQ7TFamilyBlitContext::canBeContinued() const {
    // Both back ends are asked about fences, whichever is current, since updateFence() tells only
    // the one that was current at the time. A counter filter also rules out continuing, because
    // reInitWithCommandBuffer() does not remove it and it would carry over to the next blits.
    return _impl && !_impl->legacy.commands.hasUpdatedFence() && !_impl->context.hasUpdatedFence() &&
           !_impl->context.filtersCounters() && _impl->context.hasCurrentProtection();
}

// Each back end has its own copy of the sampling state, and only the current one's is up to date.
// The copies are passed on when the back end changes, so use this function instead of picking one
// directly.
EncoderCounterSamplingContext& ZQVQ7TFamilyBlitContext::counterSampling() {
    return encodingLegacyBlit ? _impl->legacy.commands.counterSampling : _impl->context.counterSampling;
}

void ZQVQ7TFamilyBlitContext::route(const BlitCall& call, BlitWork work) {
    if (!isEncoding("A blit")) {
        return;
    }
    const bool isLegacy = call.operation == BlitOperation::FillBufferWithWords ||
                          BlitUtil::requireLegacyBlit(CommandEncoding::Classic, call);
    // The switch comes before the command tokens begin, so that ending one pass and starting
    // another is not counted as part of the application's command.
    BlitBackEnd& backEnd = isLegacy ? static_cast<BlitBackEnd&>(switchToLegacy()) : switchToShader();
    // This relies on the order of the enumeration: Compress and all operations after it get no
    // command tokens. Place a new operation accordingly.
    if (call.operation >= BlitOperation::Compress) {
        return work(backEnd);
    }
    _impl->context.commandTokens.beginUserCommand();
    work(backEnd);
    _impl->context.commandTokens.endUserCommand();
}

// For work that needs the shader back end itself and not just the interface common to both. It
// therefore never asks whether a legacy blit is required.
void ZQVQ7TFamilyBlitContext::routeToShader(sys::FunctionRef<void(BlitContext&)> work) {
    if (!isEncoding("A blit")) {
        return;
    }
    BlitContext& shader = switchToShader();
    _impl->context.commandTokens.beginUserCommand();
    work(shader);
    _impl->context.commandTokens.endUserCommand();
}

void ZQVQ7TFamilyBlitContext::map(sys::FunctionRef<void(SparseMapper&)> work) {
    if (!isEncoding("A sparse mapping")) {
        return;
    }
    // The sparse mapper belongs to the legacy commands, so mapping leaves the shader back end even
    // if the blits around it use shaders.
    SparseMapper& mapper = switchToLegacy().commands.sparse;
    _impl->context.commandTokens.beginUserCommand();
    work(mapper);
    _impl->context.commandTokens.endUserCommand();
}

LegacyBlitContext& ZQVQ7TFamilyBlitContext::switchToLegacy() {
    if (!encodingLegacyBlit) [[unlikely]] {
        // The proxy must be listed while the shader pass is still open, since it goes into the
        // resource list of that pass's command.
        listProxy();
        _impl->context.endComputePass();
        _impl->shader.tracker.clear();
        _impl->legacy.commands.proxyOfEarlierWork = &_impl->context.getProxyResourceForRestart();
        // Take over the sampling state before the flag changes, as counterSampling() reads the
        // legacy copy from then on.
        _impl->legacy.commands.counterSampling = _impl->context.counterSampling;
        encodingLegacyBlit = true;
    }
    return _impl->legacy;
}

BlitContext& ZQVQ7TFamilyBlitContext::switchToShader() {
    if (encodingLegacyBlit) [[unlikely]] {
        // The proxy can only be listed in an open command. If the legacy back end has none, begin
        // an empty one to carry it.
        if (!_impl->context.isCommandOpen()) {
            _impl->legacy.commands.beginComputePass();
        }
        listProxy();
        _impl->legacy.commands.commit();
        beginShaderPass();
        // This second listing is for the new shader pass, the first was for the legacy command.
        // Since both declare a write of the same resource, the shader work waits for the legacy
        // work.
        listProxy();
    }
    return _impl->shader;
}

void ZQVQ7TFamilyBlitContext::beginShaderPass() {
    // Copy this before the pass begins, so that the pass starts with the current sampling state.
    // The constructor gives `samples` only to the legacy back end, so even the first shader pass
    // gets them from there.
    _impl->context.counterSampling = _impl->legacy.commands.counterSampling;
    _impl->context.beginComputePass();
    encodingLegacyBlit = false;
}

/// Declares that the open command writes a buffer that both back ends share, so that their commands run in order.
void ZQVQ7TFamilyBlitContext::listProxy() {
    _impl->context.listWithoutHolding(_impl->context.getProxyResourceForRestart(), kUsageOrdersAll);
}

void ZQVQ7TFamilyBlitContext::optimizeContentsForTexture(NYQTexture* texture, NYQReadAccessPattern pattern,
                                                         NYQReadAccessor accessor) {
    if (const std::optional<bool> compress = readsFasterCompressed(pattern, accessor)) {
        *compress ? optimizeContentsForGPUAccess(texture) : optimizeContentsForCPUAccess(texture);
    } else {
        // The empty work changes no contents, but the call still goes through route(), which
        // checks that the encoder is encoding and may switch the back end.
        route({BlitOperation::Compress, texture}, [](BlitBackEnd&) {});
    }
}

void ZQVQ7TFamilyBlitContext::optimizeContentsForTexture(NYQTexture* texture, NYQReadAccessPattern pattern,
                                                         NYQReadAccessor accessor, uint64_t slice, uint64_t level) {
    if (const std::optional<bool> compress = readsFasterCompressed(pattern, accessor)) {
        *compress ? optimizeContentsForGPUAccess(texture, slice, level)
                  : optimizeContentsForCPUAccess(texture, slice, level);
    } else {
        route({BlitOperation::Compress, texture}, [](BlitBackEnd&) {});
    }
}

void ZQVQ7TFamilyBlitContext::invalidateCompressedTexture(NYQTexture* texture) {
    changeStorage(BlitOperation::Invalidate, &BlitBackEnd::invalidateCompressedTexture, texture);
}

void ZQVQ7TFamilyBlitContext::invalidateCompressedTexture(NYQTexture* texture, uint64_t slice, uint64_t level) {
    changeStorage(BlitOperation::Invalidate, &BlitBackEnd::invalidateCompressedTexture, texture, slice, level);
}

void ZQVQ7TFamilyBlitContext::getTextureAccessCounters(NYQTexture* texture, const NYQRegion& region, uint64_t mipLevel,
                                                       uint64_t slice, bool resetCounters, NYQBuffer* countersBuffer,
                                                       uint64_t countersBufferOffset) {
    // One 32-bit counter per element of the region: 8 by 4 by 1 needs 8 * 4 * 1 * 4 = 128 bytes.
    // If the product overflows, UINT64_MAX stands in for it, which no buffer can hold, so the
    // request is refused.
    const CheckedSize countersBytes =
        CheckedSize(region.size.width) * region.size.height * region.size.depth * sizeof(uint32_t);
    if (countersBuffer && !accepts(checkBlitBuffer("counters buffer", countersBuffer, countersBufferOffset,
                                                   countersBytes.value().value_or(UINT64_MAX)))) {
        return;
    }
    // A request that neither reads nor resets counters is taken for a request to map pages. So submit none.
    if ((countersBuffer || resetCounters) && checkObject(texture, "texture")) {
        submit({.source = {texture, region.origin, mipLevel, slice},
                .size = region.size,
                .resetCounters = resetCounters,
                .counters =
                    countersBuffer ? BufferPosition::in(*countersBuffer, countersBufferOffset) : BufferPosition{}});
    }
}

void ZQVQ7TFamilyBlitContext::updateFence(NYQFence* fence) {
    if (!isEncoding() || !checkObject(fence, "fence")) {
        return;
    }
    // The GPU may use the fence after the application has released it, so the context keeps it
    // alive.
    _impl->context.retainObject(fence);
    encodingLegacyBlit ? _impl->legacy.commands.updateFence(*fence) : _impl->context.updateFence(*fence);
}

void ZQVQ7TFamilyBlitContext::waitForFence(NYQFence* fence) {
    if (!isEncoding() || !checkObject(fence, "fence")) {
        return;
    }
    _impl->context.retainObject(fence);
    encodingLegacyBlit ? _impl->legacy.commands.waitForFence(*fence) : _impl->context.waitForFence(*fence);
}

void ZQVQ7TFamilyBlitContext::barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) {
    if (!isEncoding()) {
        return;
    }
    ComputeContext& context = _impl->context;
    const bool needsWord =
        context.barriers.addBackFacingBarrier(afterQueueStages, beforeStages, NYQ4VisibilityOptionDevice);
    // The shared context records the barrier in either case. The extra word belongs in the stream
    // of a shader pass, so it is left out while the legacy back end is current.
    if (needsWord && !encodingLegacyBlit) {
        context.writeStreamWord(CDM::BarrierWord::make(false, /*aliasVisibility=*/true));
    }
}

void ZQVQ7TFamilyBlitContext::sampleCountersInBuffer(NYQCounterSampleBuffer*, uint64_t, bool) {
    whileEncoding([&] { _impl->context.refuseCounterSample("Blit"); });
}

void ZQVQ7TFamilyBlitContext::resolveCounters(NYQCounterSampleBuffer* sampleBuffer, NYQRange range,
                                              NYQBuffer* destination, uint64_t destinationOffset) {
    if (!isEncoding() ||
        !accepts(checkObject(sampleBuffer, "sample buffer") && checkObject(destination, "destination"))) {
        return;
    }
    LegacyBlitContext& legacy = switchToLegacy();
    if (range.length == 0) {
        return;
    }
    // Check this before the multiplications below, since it limits `range.length` to the number of
    // samples.
    if (!accepts(rangeFits(range.location, range.length, sampleBuffer->sampleCount()))) {
        return ZQV_ERROR("Cannot resolve NYQCounter data: out of bounds access");
    }
    if (!accepts(checkBlitBuffer("destination", destination, destinationOffset, range.length * kCounterSampleBytes))) {
        return;
    }
    const ZQVBuffer& samples = *static_cast<ZQVNYQCounterSampleBuffer*>(sampleBuffer)->buffer();
    const EncoderCounterSamplingContext& own = legacy.commands.counterSampling;
    // The unsigned subtraction tests both ends of the range at once. For location 4 and length 4,
    // a start index of 6 gives 2, which is inside. A start index of 2 wraps round to a huge
    // number, which is outside.
    if (own.storage.get() == &samples && own.startIndex - range.location < range.length) {
        // The GPU writes this encoder's own counter samples when a command ends, and the copy below reads them. So end
        // the open command by beginning another. If no command is open, first begin an empty one.
        if (!_impl->context.isCommandOpen()) {
            legacy.commands.beginComputePass();
        }
        legacy.commands.beginComputePass();
    }
    // The flag must cover only this copy, or later blits would be encoded as resolves too.
    legacy.commands.isResolvingCounters = true;
    legacy.copyBufferToBuffer(BufferPosition::in(*destination, destinationOffset),
                              BufferPosition::in(samples, range.location * kCounterSampleBytes),
                              range.length * kCounterSampleBytes);
    legacy.commands.isResolvingCounters = false;
}

bool ZQVQ7TFamilyBlitContext::setNYQCounterSampleLocationWithBuffer(NYQCounterSampleBuffer* sampleBuffer,
                                                                    uint32_t startIndex, uint32_t endIndex) {
    if (!isEncoding()) {
        return false;
    }
    // The location is stored in the legacy copy, so that back end must be current first. A later
    // switch to the shader back end copies it over.
    EncoderCounterSamplingContext& samples = switchToLegacy().commands.counterSampling;
    if (!samples.setLocation(sampleBuffer, startIndex, endIndex)) {
        return false;
    }
    // A command that is already open made its resource list before this storage was set, so add it
    // now.
    if (_impl->context.isCommandOpen()) {
        _impl->context.addResource(*samples.storage, kUsageCounterSamples);
    }
    return true;
}

void ZQVQ7TFamilyBlitContext::filterCounterRangeWithFirstBatch(uint32_t firstBatch, uint32_t lastBatch, uint32_t) {
    if (!isEncoding()) {
        return;
    }
    switchToLegacy();
    // The filter lives in the shared context, so it also applies after a switch back to the shader
    // back end.
    _impl->context.filterCounters(firstBatch, lastBatch);
}

bool ZQVQ7TFamilyBlitContext::commandBatchIdRangeMin(uint32_t* min, uint32_t* max) {
    if (!isEncoding()) {
        return false;
    }
    // Although this is a query, it ends an open shader pass.
    switchToLegacy();
    return _impl->context.userDrawTokenIndex(min, max);
}

}  // namespace ZQV
