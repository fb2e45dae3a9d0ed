// The older interface's command buffer. It writes resource-group commands, and commits. When an encoder ends, its pass
// can stay open, so that the next encoder continues it. A subclass in src/bundle creates the encoders.
#pragma once

#include "platform/travik/commands/command_buffer.h"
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
    /// Whether encoders must write progress markers.
    bool reportsEncoderStatus() const {
        return getSupportedAndEnabledErrorOptions() & NYQCommandBufferErrorOptionEncoderExecutionStatus;
    }
    bool capturesProgramAddressTable() const { return _captureProgramAddressTable; }
    bool clonesIntersectionFunctionTablesPerDispatch() const { return _cloneIntersectionFunctionTablesPerDispatch; }
    /// Adds to the telemetry that is reported at commit.
    void markUsage(Usage usage) { usage_.set(usage); }

    bool disableDeferredEndEncoding() const { return _disableDeferredEndEncoding; }
    void setDisableDeferredEndEncoding(bool disable) final { _disableDeferredEndEncoding = disable; }
    void setPreviousBlitCommandEncoder(Parked<CoalescingEncoder> encoder) { previousBlit_ = std::move(encoder); }
    void setPreviousComputeCommandEncoder(Parked<CoalescingEncoder> encoder) { previousCompute_ = std::move(encoder); }
    void setPreviousRenderCommandEncoder(Parked<DeferringRenderEncoder> encoder) {
        previousRender_ = std::move(encoder);
    }

    /// Ends the passes that ended encoders have left open.
    void commitEncoder() final;
    void endPreviousRenderCommandEncoder(const NYQRenderPassDescriptor* nextPass);

    // If the previous encoder's pass can go on, these return that encoder, and the caller reuses it as the next one.

    Ref<NYQCommandEncoder> tryCoalescingPreviousComputeCommandEncoder(const std::type_info& nextEncoderClass,
                                                                      const EncoderCounterSamplingContext& nextSamples,
                                                                      bool nextAllowsCoalescing);
    Ref<NYQCommandEncoder> tryCoalescingPreviousBlitCommandEncoder(const EncoderCounterSamplingContext& nextSamples);

    static bool isComputeEncoderCoalescingDisabled();
    static bool isBlitEncoderCoalescingDisabled();
    static bool isEncoderCoalescingDisabled();

    /// Whether a sampled encoder, which is for profiling tools, can begin. `encoderKind` is "Render" or "Compute".
    bool checkCanBeginSampledEncoder(const char* encoderKind) const;

    /// Copies a sub-encoder's kernel commands, and keeps the memory that they use until they have run.
    void appendCommandsOf(TravikNyxelCommandBuffer& subCommandBuffer);
    /// Gives the sub-encoders of a joined pass the status that the GPU reports for `kernelEncoderID`. The parallel
    /// encoder gets the worst status of its sub-encoders.
    void reportEncodersOf(std::span<const Ref<TravikNyxelCommandBuffer>> subCommandBuffers, uint64_t kernelEncoderID,
                          uint64_t parallelEncoderID);

    Ref<NYQDebugCommandEncoder> debugCommandEncoder() final;

    /// For the command buffer of a sub-encoder: copies the resource groups from the parallel encoder's command buffer.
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
