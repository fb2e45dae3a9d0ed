// The kernel commands of a compute encoder: what opens and closes one, and what orders the work in it. It knows nothing
// of what the application has bound. A ComputeContext does, which dispatches in between.
#pragma once

#include "bindings/zqvs_device_pool_bindings.h"
#include "compute/pass/zqvs_indirect_batch.h"
#include "compute/pass/zqvs_virtual_substreams.h"
#include "hardware/commands/zqvs_compute_command.h"
#include "programs/profiling/zqvs_program_address_capture.h"
#include "submission/zqva_context.h"
#include "submission/zqva_nyq_counters.h"

#include <nyxel/compute_pass.h>

namespace ZQV {

struct ComputeContextConfig {
    CommandEncoding encoding = CommandEncoding::Classic;
    NYQDispatchType dispatchType = NYQDispatchType::Serial;
    uint32_t substreamCount = 0;
    ComputeCounterSamplingContextGen1 counterSampling{};
    /// Every pass counts as acceleration-structure work.
    bool usedForRaytracingEmulation = false;
    bool captureProgramAddressTable = false;
    /// With capture only.
    bool cloneIntersectionFunctionTables = false;
};

class ComputePassContext : public ContextCommon {
public:
    /// The record of the open pass.
    ZQVComputeCommandRec& record() const { return *pass_.record; }
    bool isConcurrent() const { return dispatchType_ == NYQDispatchType::Concurrent; }
    CommandEncoding encoding() const { return encoding_; }
    uint32_t substreamCount() const { return substreamCount_; }
    bool usesSubstreams() const { return substreamCount_ != 0; }
    /// Whether the open command will be skipped, because it lacks resources or its control flow is broken.
    bool isPassDropped() const { return pass_.listOverflowed || pass_.hasBrokenControlFlow; }

    /// 16-byte aligned memory for records. What kernels write goes into Pool::ComputeState, which is protected when the
    /// command buffer is.
    template <class T = uint8_t>
    PoolRecord<T> allocateDataBuffer(size_t size = sizeof(T), Pool pool = Pool::Arguments) {
        return pools.allocate<T>(pool, alignUp(size, 16), 16);
    }
    /// The buffer that the pool's latest record lies in.
    const TravikNyxelResource* dataBufferResource(Pool pool = Pool::Arguments) const { return pools[pool].resource; }
    /// A resource that stands for the work of a suspended pass: commands that write it run one after the other.
    const TravikNyxelResource& getProxyResourceForRestart();

    void updateFence(const NYQFence& fence);
    void waitForFence(const NYQFence& fence);
    bool hasUpdatedFence() const { return !updateFences_.empty(); }

    // For tools.

    /// Null unless the encoder captures.
    ProgramAddressCapture* capture() const { return capture_.get(); }
    Ref<_NYQProgramAddressTable> newProgramAddressTable() const;
    /// The trace events of an encoder's or a pass's two ends.
    void traceBegin() const;
    void traceEnd() const;

    ComputeCounterSamplingContextGen1 counterSampling;
    /// For the start and the end of the open pass.
    std::vector<ZQVTimestampEntry> startTimestamps, endTimestamps;
    /// The encoder adds them to the device's when it ends.
    UsageWords telemetryUsage;
    // Copied into the record of each pass.
    bool hasBuilderWork = false;
    bool isBuilderPass = false;

protected:
    /// All that belongs to the open kernel command. A new one begins with a new struct.
    struct Pass {
        /// Implicit, so that a pass begins as `= {device.spillFigures}`.
        Pass(const SpillCoreFigures& cores) : spill(cores) {}

        ZQVComputeCommandRec* record = nullptr;
        bool isEmpty = true;
        // Each costs the pass its command.
        bool listOverflowed = false;
        bool hasBrokenControlFlow = false;
        bool listsDevicePools = false;  ///< Some kernel may read them without saying so.
        uint32_t dispatchesSinceBarrier = 0;
        uint32_t longestRun = 0;
        const ComputePipeline* enqueuedPipeline = nullptr;  ///< The last that the command was given.
        ScsPerKickParameters* scsParameters = nullptr;
        PassDeviceTables* deviceTables = nullptr;
        SpillInfoGen3 spill;
    };

    ComputePassContext(const EncoderLinks& links, const DataBufferConfigs& poolConfigs,
                       const ComputeContextConfig& config);

    /// Begins a new command.
    void setupCommandRecord();
    void listCounterSampleBuffer();
    /// Tells the command of the spill memory that its kernels need. Due when `pass_.spill` has grown.
    void bindComputeUSCSpillBuffer();
    void encodeSideRecords();

    Pass pass_;
    NYQDispatchType dispatchType_;
    RayPayloadSizeAlignImpl rayPayload_;
    SubstreamProgress substreams_;
    FenceList waitFences_, updateFences_;

private:
    const CommandEncoding encoding_;
    const uint32_t substreamCount_;
    const TravikNyxelResource* proxy_ = nullptr;
    const std::unique_ptr<ProgramAddressCapture> capture_;
};

}  // namespace ZQV
