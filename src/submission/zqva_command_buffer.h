// The classic interface's command buffer, without its encoder factories, which name every encoder class and so lie in
// the bundle. It parks and continues encoders, writes the resource-group commands, and commits.
#pragma once

#include "submission/zqva_command_buffer_base.h"
#include "submission/zqva_command_queue.h"
#include "submission/zqvs_parked_encoder.h"

#include <typeinfo>

namespace ZQV {

class ZQVQ7TFamilyCommandBuffer : public CommandBufferBase<TravikNyxelCommandBuffer> {
public:
    bool initWithQueue(ZQVQ7TFamilyCommandQueue& queue, bool retainedReferences);
    void configure(const NYQCommandBufferDescriptor& descriptor);

    NYQCommandBufferErrorOptions getSupportedAndEnabledErrorOptions() const;
    /// Whether encoders must leave progress markers.
    bool reportsEncoderStatus() const {
        return getSupportedAndEnabledErrorOptions() & NYQCommandBufferErrorOptionEncoderExecutionStatus;
    }
    bool capturesProgramAddressTable() const { return _captureProgramAddressTable; }
    bool clonesIntersectionFunctionTablesPerDispatch() const { return _cloneIntersectionFunctionTablesPerDispatch; }
    /// Reported to the device's telemetry at commit.
    void markUsage(Usage usage) { usage_.set(usage); }

    // Parking.

    bool disableDeferredEndEncoding() const { return _disableDeferredEndEncoding; }
    void setDisableDeferredEndEncoding(bool disable) final { _disableDeferredEndEncoding = disable; }
    void setPreviousBlitCommandEncoder(Parked<CoalescingEncoder> encoder) { previousBlit_ = std::move(encoder); }
    void setPreviousComputeCommandEncoder(Parked<CoalescingEncoder> encoder) { previousCompute_ = std::move(encoder); }
    void setPreviousRenderCommandEncoder(Parked<DeferringRenderEncoder> encoder) {
        previousRender_ = std::move(encoder);
    }

    /// Ends the pass of every parked encoder.
    void commitEncoder() final;
    void endPreviousRenderCommandEncoder(const NYQRenderPassDescriptor* nextPass);

    // Coalescing. Each gives the parked encoder, with the next pass's samples taken over, when that pass may continue
    // it; the caller then makes it the current encoder again.

    Ref<NYQCommandEncoder> tryCoalescingPreviousComputeCommandEncoder(const std::type_info& nextEncoderClass,
                                                                      const EncoderCounterSamplingContext& nextSamples,
                                                                      bool nextAllowsCoalescing);
    Ref<NYQCommandEncoder> tryCoalescingPreviousBlitCommandEncoder(const EncoderCounterSamplingContext& nextSamples);

    // The preferences as they are now. The two rules above read them once in a process.
    static bool isComputeEncoderCoalescingDisabled();
    static bool isBlitEncoderCoalescingDisabled();
    static bool isEncoderCoalescingDisabled();

    /// What the factories of sampled encoders begin with. `encoderKind` is "Render" or "Compute".
    bool checkCanBeginSampledEncoder(const char* encoderKind) const;

    /// Copies the segments of one of a parallel encoder's command buffers, and keeps its memory until they have run.
    void appendCommandsOf(TravikNyxelCommandBuffer& subCommandBuffer);
    /// Reports on the encoders of those command buffers that the GPU runs as the encoder `kernelEncoderID`. The
    /// parallel encoder gets the worst of its passes' states.
    void reportEncodersOf(std::span<const Ref<TravikNyxelCommandBuffer>> subCommandBuffers, uint64_t kernelEncoderID,
                          uint64_t parallelEncoderID);

    Ref<NYQDebugCommandEncoder> debugCommandEncoder() final;

    // Resource groups.

    /// For one of a parallel encoder's command buffers.
    void takeResourceGroupsOf(const ZQVQ7TFamilyCommandBuffer& parent) {
        _impl->resourceGroupUsage.takeGroupsOf(parent._impl->resourceGroupUsage);
    }
    void setResourceGroups(ResourceGroups groups) final;
    void dropResourceGroups(ResourceGroups groups) final;
    void encodeCacheHintTag(NYQCacheHint hint, ResourceGroups groups) final;
    void encodeCacheHintFinalize(NYQCacheHint hint, ResourceGroups groups) final;
    void encodeDashboardTagForResourceGroup(NYQResourceGroup* group) final;
    void encodeDashboardFinalizeForResourceGroup(NYQResourceGroup* group, uint64_t dashboard, uint64_t value,
                                                 uint64_t index) final;
    void encodeDashboardFinalizeForResourceGroup(NYQResourceGroup* group, uint64_t dashboard,
                                                 std::span<const uint64_t> values,
                                                 std::span<const uint64_t> indices) final;

    // Committing.

    uint64_t deadline = 0;
    uint32_t deadline_namespace_id = 0;

    void commit() final;
    void commitWithDeadline(uint64_t newDeadline) final;
    void fillCommandBufferArgs(TravikCommandBufferArgs& args) const final;
    void getDriverEncoderInfoData(std::span<NYQCommandBufferEncoderInfo> infos) final;

protected:
    ~ZQVQ7TFamilyCommandBuffer() override;

    NYQCommandBufferDescriptor descriptor() const final;

private:
    ZQVQ7TFamilyCommandQueue& queue() const { return *static_cast<ZQVQ7TFamilyCommandQueue*>(commandQueue()); }
    void warnOfChangedPriority() const;
    void prepareDebugBuffer();

    Parked<CoalescingEncoder> previousBlit_;
    Parked<CoalescingEncoder> previousCompute_;
    Parked<DeferringRenderEncoder> previousRender_;
    Ref<NYQDeadlineProfile> deadlineProfile_;
    UsageWords usage_;
    bool _disableDeferredEndEncoding = false;
    bool _captureProgramAddressTable = false;
    bool _cloneIntersectionFunctionTablesPerDispatch = false;
};

}  // namespace ZQV
