// The draws that prepare indirect commands before the control stream calls them. All executions between two barriers
// form a batch. Where its first one stands, the stream makes one detour: through the draws that resolve ranges in
// buffers, a barrier, the draws that patch the commands up, and another barrier.
#pragma once

#include "hardware/indirect/zqvs_indirect_render_execution.h"
#include "indirect/zqvs_command_execution.h"
#include "programs/driver/zqvs_driver_shaders.h"
#include "submission/zqvs_data_buffer_allocator.h"

namespace ZQV {

class RenderPassContext;
class RenderUSCStateLoader;
struct HardwarePass;

/// What render commands are patched up for.
struct InheritedRenderState {
    const RenderPipeline* pipeline = nullptr;
    std::array<uint32_t, 5> isp{};
    RenderTargetIndexMap colorAttachmentMap{};
    std::array<float, 4> blendColor{};

    bool operator==(const InheritedRenderState&) const = default;
};
using PreparedRenderCommands = PreparedCommands<InheritedRenderState>;

class RenderIndirectExecutionContextGen4 {
public:
    /// Compiles the two programs, if this is the device's first encoder of its generation.
    RenderIndirectExecutionContextGen4(RenderPassContext& context, HardwarePass& pass, RenderUSCStateLoader& loader);

    /// Makes room in the main stream for the detour's link, unless a batch is open. Until an execution is appended,
    /// the link leads straight on.
    [[nodiscard]] bool placeLinkSlot();
    /// Lists the programs and reserves for one execution, and for the batch's end. In the pools of geometry programs
    /// that is on top of what is reserved already.
    [[nodiscard]] bool reserve(bool rangeIsInBuffer);
    /// The process ends if the pool of range records cannot be set up.
    void setUpRangeRecords();

    /// Whether a barrier must close the batch before the commands can be patched up for that.
    bool excludes(const PreparedRenderCommands& next) const { return prepared_.excludes(next); }
    void add(const PreparedRenderCommands& prepared) { prepared_.add(prepared); }

    void appendDirectRange(GpuAddress commands, GpuAddress parameters, uint32_t commandCount);
    /// Returns the slot that the main stream must call.
    GpuAddress appendRangeInBuffer(GpuAddress commands, GpuAddress parameters, GpuAddress range);

    /// Closes the batch, if one is open. It needs no room.
    void patchVDMControlStreamAndReset();

private:
    bool reserveDriverDraw(const RenderPipeline& pipeline, Pool stream);
    void emitDriverDraw(const RenderPipeline& pipeline, std::array<GpuAddress, 2> arguments, Pool stream);
    void emitPatchUpProgram(GpuAddress commands, GpuAddress parameters);
    void endStream(Pool stream, uint32_t barrier, GpuAddress next);
    /// A range draw reads one run of records.
    bool needsRangeDraw() const;

    struct Batch {
        void* linkSlot = nullptr;
        GpuAddress returnAddress = 0;
        GpuAddress patchUpStreamStart = 0;  ///< 0 while the batch is closed.
        GpuAddress rangeStreamStart = 0;    ///< 0 without a range in a buffer.
        uint32_t* rangeCount = nullptr;     ///< In the last range draw.
        GpuAddress nextRangeRecord = 0;     ///< Behind those that it reads.
    };

    RenderPassContext& context_;
    HardwarePass& pass_;
    RenderUSCStateLoader& loader_;
    const RenderPipeline& patchUpPipeline_;
    const RenderPipeline& rangePipeline_;
    Batch batch_;
    PreparedExecutions<InheritedRenderState> prepared_;  ///< By the batch.
};

}  // namespace ZQV
