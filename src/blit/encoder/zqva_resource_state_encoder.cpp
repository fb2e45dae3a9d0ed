/*
 * Creates and ends the contexts behind two sparse-mapping encoders. The application's encoder
 * takes a pooled ResourceStateContext when it is initialized, and endEncoding() commits and
 * releases it. The queue's encoder builds its context from the links of a temporary identity
 * encoder, which has ended by the time create() returns.
 */
#include "blit/encoder/zqva_resource_state_encoder.h"

namespace ZQV {
namespace {

/// An encoder without commands. It only gives an NYQ4CommandQueue's sparse mapping commands their trace identifier.
class MappingEncoderIdentity final : public TravikNyxel4CommandEncoder<NYQCommandEncoder> {
public:
    using TravikCommandEncoder::initWithCommandBuffer;
};

}  // namespace

bool ZQVQ7TFamilyResourceStateContext::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                             const BlitCounterSamplingContextGen1& samples) {
    if (!TravikCommandEncoder::initWithCommandBuffer(commandBuffer)) {
        return false;
    }
    _impl = commandBuffer.core().blocks.contexts.make<ResourceStateContext>(commandBuffer.linksFor(*this), samples);
    if (!_impl) {
        // The base class is already initialized, so it has to be ended again. With `_impl` null,
        // endEncoding() skips the commit and goes straight to the base.
        endEncoding();
    }
    return _impl != nullptr;
}

void ZQVQ7TFamilyResourceStateContext::endEncoding() {
    if (_impl) {
        // The commit comes before the telemetry is merged, and reset() comes last because the
        // steps before it still use `_impl`.
        _impl->commands.commit();
        _impl->context.pools.retire(Pool::Proxy);
        _impl->context.device.telemetry.merge(_impl->commands.telemetryUsage);
        _impl.reset();
    }
    TravikCommandEncoder::endEncoding();
}

void ZQVQ7TFamilyResourceStateContext::updateFence(NYQFence* fence) {
    if (!isEncoding() || !checkObject(fence, "fence")) {
        return;
    }
    _impl->context.retainObject(fence);
    _impl->commands.updateFence(*fence);
}

void ZQVQ7TFamilyResourceStateContext::waitForFence(NYQFence* fence) {
    if (!isEncoding() || !checkObject(fence, "fence")) {
        return;
    }
    _impl->context.retainObject(fence);
    _impl->commands.waitForFence(*fence);
}

std::unique_ptr<QueueSparseMappingEncoder> QueueSparseMappingEncoder::create(
    ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer) {
    const auto identity = makeRef<MappingEncoderIdentity>();
    if (!identity->initWithCommandBuffer(commandBuffer)) {
        return nullptr;
    }
    Lent<ResourceStateContext> impl = commandBuffer.allocator().encoderBlock.make<ResourceStateContext>(
        commandBuffer.linksFor(*identity), BlitCounterSamplingContextGen1());
    if (impl) {
        // Has to happen before the identity encoder ends, because this context outlives it.
        impl->context.detachFromEncoder();
    }
    identity->endEncoding();
    if (!impl) {
        return nullptr;
    }
    return std::unique_ptr<QueueSparseMappingEncoder>(new QueueSparseMappingEncoder(std::move(impl)));
}

}  // namespace ZQV
