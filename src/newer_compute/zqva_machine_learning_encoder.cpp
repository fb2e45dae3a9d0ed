/*
 * Records a machine-learning pass as one command, ordered by fences, barriers and two event
 * values. Initialisation makes the context, whose constructor opens the command; ending the
 * encoder passes the events to endMLPass(), which closes the command, and then releases the
 * context.
 */
#include "newer_compute/zqva_machine_learning_encoder.h"

namespace ZQV {
namespace {

constexpr DataBufferConfigs kNoPools{};

uint32_t eventPortOf(const NYQEvent& event) {
    return static_cast<const TravikNyxelEvent&>(event)._eventName;
}

}  // namespace

MLContext::MLContext(const EncoderLinks& links)
    : ContextCommon(links, kNoPools), waitFences(device.fenceGroups), updateFences(device.fenceGroups) {
    newCommand<ZQVMachineLearningCommandRec>(SegmentKind::MachineLearning);
    barriers.stages.work |= kStageMachineLearning;
}

void MLContext::endMLPass(const ZQVMachineLearningCommandRec& events) {
    // The record follows the segment's head, where its 64-bit fields need not be aligned.
    storeUnaligned(command().record<ZQVMachineLearningCommandRec>(), events);
    barriers.frontFacing |= barriers.foldAliasBarriers();
    FenceEncoder::encode(sideband, FenceEncoder::AfterEncoding::Keep, command(), &waitFences, &updateFences);
    endCommand();
    resourceGroupUsage.reset();
}

bool ZQVQ7TFamilyMLContext::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer) {
    commandBuffer.commitEncoder();
    if (!TravikNyxel4MachineLearningCommandEncoder::initWithCommandBuffer(commandBuffer)) {
        return false;
    }
    _impl = commandBuffer.allocator().auxiliaryBlock.make<MLContext>(commandBuffer.linksFor(*this));
    // The platform's encoder has already begun, so it must be ended before the failure is
    // reported. With _impl null, endEncoding() skips the driver's part.
    if (!_impl) {
        endEncoding();
    }
    return _impl != nullptr;
}

void ZQVQ7TFamilyMLContext::endEncodingWithSignalEvent(const NYQEvent* signalEvent, const NYQEvent* waitEvent,
                                                       uint64_t signalValue, uint64_t waitValue) {
    if (!checkObject(signalEvent, "signal event") || !checkObject(waitEvent, "wait event")) {
        return;
    }
    if (_impl) {
        _impl->retainObject(signalEvent);
        _impl->retainObject(waitEvent);
        // The order matters: the signal event fills the record's first fields, the wait event its
        // second.
        _impl->endMLPass({signalValue, waitValue, eventPortOf(*signalEvent), eventPortOf(*waitEvent)});
        _impl.reset();
    }
    TravikCommandEncoder::endEncoding();
}

}  // namespace ZQV
