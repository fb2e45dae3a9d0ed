// The driver's draws that prepare indirect commands. All executions between two barriers form a batch. At the first
// one, the control stream makes a detour: through draws that read ranges from buffers, a barrier, draws that patch the
// commands, and another barrier.
#pragma once

#include "hardware/indirect/zqvs_indirect_render_execution.h"
#include "indirect/zqvs_command_execution.h"
#include "programs/driver/zqvs_driver_shaders.h"
#include "submission/zqvs_data_buffer_allocator.h"

namespace ZQV {

class RenderPassContext;
class RenderUSCStateLoader;
struct HardwarePass;

/// The encoder's state that is patched into commands.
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
    /// For the device's first encoder of this generation, compiles the range and patch-up programs.
    RenderIndirectExecutionContextGen4(RenderPassContext& context, HardwarePass& pass, RenderUSCStateLoader& loader);

    /// Unless a batch is open, writes a link into the control stream that jumps to the next word. The first execution
    /// of a batch makes it jump to the draws that prepare the commands.
    [[nodiscard]] bool placeLinkSlot();
    /// Makes the driver's programs resident, and reserves room for one execution and the end of the batch. In the pools
    /// of geometry programs, this adds to earlier reservations.
    [[nodiscard]] bool reserve(bool rangeIsInBuffer);
    /// Ends the process if the pool of range records cannot be set up.
    void setUpRangeRecords();

    /// Whether a barrier must close the batch first: it may have patched the same commands for other state.
    bool excludes(const PreparedRenderCommands& next) const { return prepared_.excludes(next); }
    void add(const PreparedRenderCommands& prepared) { prepared_.add(prepared); }

    void appendDirectRange(GpuAddress commands, GpuAddress parameters, uint32_t commandCount);
    /// Returns the address that the main control stream must call to run the commands.
    GpuAddress appendRangeInBuffer(GpuAddress commands, GpuAddress parameters, GpuAddress range);

    /// Closes the batch, if one is open. Needs no reservation in the pools.
    void patchVDMControlStreamAndReset();

private:
    bool reserveDriverDraw(const RenderPipeline& pipeline, Pool stream);
    void emitDriverDraw(const RenderPipeline& pipeline, std::array<GpuAddress, 2> arguments, Pool stream);
    void emitPatchUpProgram(GpuAddress commands, GpuAddress parameters);
    void endStream(Pool stream, uint32_t barrier, GpuAddress next);
    /// Whether the next range record does not follow the ones that the last range draw reads.
    bool needsRangeDraw() const;

    struct Batch {
        void* linkSlot = nullptr;
        GpuAddress returnAddress = 0;
        GpuAddress patchUpStreamStart = 0;  ///< 0 while the batch is closed.
        GpuAddress rangeStreamStart = 0;    ///< 0 if no range is read from a buffer.
        uint32_t* rangeCount = nullptr;     ///< The vertex count of the last range draw.
        GpuAddress nextRangeRecord = 0;     ///< The address behind the records that the last range draw reads.
    };

    RenderPassContext& context_;
    HardwarePass& pass_;
    RenderUSCStateLoader& loader_;
    const RenderPipeline& patchUpPipeline_;
    const RenderPipeline& rangePipeline_;
    Batch batch_;
    PreparedExecutions<InheritedRenderState> prepared_;  ///< The commands that the batch prepares.
};

}  // namespace ZQV
