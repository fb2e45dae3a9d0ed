// A render encoder's passes as a whole: their creation, and what is recorded for all of them.
#include "render/pass/zqvs_render_pass_context.h"

#include "platform/travik/commands/sync.h"

namespace ZQV {

RenderPassContext::RenderPassContext(const EncoderLinks& links, const RenderContextConfig& config)
    : ContextCommon(links, renderDataBufferConfigs(links.device.coreConfig)),
      encoding(config.encoding),
      framebuffer(config.framebuffer),
      role(config.role),
      visibilityResetAtPassStart_(config.descriptor.visibilityResultType == NYQVisibilityResultType::Reset),
      tileSpillParams_(framebuffer.tileSpillParams(pass_.fragment.spill)),
      capture_(config.captureProgramAddressTable ? std::make_unique<ProgramAddressCapture>(device) : nullptr),
      loader_(framebuffer, pools, resourceList, capture_ ? &capture_->tracker : nullptr),
      forceStallZStoreWA_(device.options.has(DeviceOption::enableZLSStall)) {
    if (encoding == CommandEncoding::Classic) {
        counterSampling_ = RenderCounterSamplingContextGen1(config.descriptor.sampleBufferAttachments);
        if (!role.passLoads()) {
            counterSampling_.forgetStart();
        }
    }
    if (!device.options.has(DeviceOption::depthSnapshot)) {
        totals_.depthBounce.state = DepthReadWriteWAState::NotApplicable;
    }
    framebuffer.updateResourceGroupUsage(resourceGroupUsage);
    drawTokens.running = 1;
}

template <class Visit>
void RenderPassContext::forEachSideOf(NYQRenderStages stages, Visit visit) {
    if (stages & kGeometrySideStages) {
        visit(totals_.geometry);
    }
    if (stages & kFragmentSideStages) {
        visit(totals_.fragment);
    }
}

void RenderPassContext::addFence(const NYQFence& fence, NYQRenderStages stages, FenceList PassTotals::Side::* list) {
    forEachSideOf(stages, [&](PassTotals::Side& side) {
        retainObject(&fence);
        (side.*list).insertFence(TravikFenceIndex(fence));
    });
}

void RenderPassContext::writeTimestamp(NYQRenderStages after, ZQVTimestampEntry entry) {
    retainObject(entry.buffer);
    forEachSideOf(after, [&](PassTotals::Side& side) {
        (totals_.hasWork ? side.endTimestamps : side.startTimestamps).push_back(entry);
    });
}

bool RenderPassContext::setCounterSampleLocation(const NYQCounterSampleBuffer* buffer,
                                                 const std::array<uint64_t, 4>& indices) {
    if (!counterSampling_.setLocation(buffer, indices)) {
        return false;
    }
    addResource(*counterSampling_.storage, kUsageCounterSamples);
    return true;
}

}  // namespace ZQV
