// Prepares indirect commands with draws of the driver's own. If the range of commands to execute is given in a buffer,
// a first draw reads the range. After a barrier, other draws patch the commands. One batch prepares all indirect
// commands that the pass executes between two of its barriers.
#pragma once

#include "hardware/indirect/zqvs_indirect_render_execution.h"
#include "indirect/zqvs_command_execution.h"
#include "programs/driver/zqvs_driver_shaders.h"
#include "submission/zqvs_data_buffer_allocator.h"

namespace ZQV {

class RenderPassContext;
class RenderUSCStateLoader;
struct HardwarePass;

/// The encoder's state that indirect commands inherit.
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
    /// Compiles the driver's programs that prepare indirect commands, unless the device already has them.
    RenderIndirectExecutionContextGen4(RenderPassContext& context, HardwarePass& pass, RenderUSCStateLoader& loader);

    /// Unless a batch is open, writes the link that will jump to the draws which prepare the next batch's commands.
    [[nodiscard]] bool placeLinkSlot();
    /// Reserves room to prepare one more execution of indirect commands, and to close the batch. What the caller has
    /// reserved for render state and geometry programs stays reserved.
    [[nodiscard]] bool reserve(bool rangeIsInBuffer);
    /// Ends the process if there is no memory.
    void setUpRangeRecords();

    /// Whether `next` needs a different patch for commands that the open batch already prepares. A barrier must then
    /// close the batch first.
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
    /// Whether a new draw must read the next range of commands. Each draw can only read adjacent RenderRangeRecords.
    bool needsRangeDraw() const;

    struct Batch {
        void* linkSlot = nullptr;
        GpuAddress returnAddress = 0;
        GpuAddress patchUpStreamStart = 0;  ///< 0 while the batch is closed.
        GpuAddress rangeStreamStart = 0;    ///< 0 if no range of commands is read from a buffer.
        uint32_t* rangeCount = nullptr;     ///< The vertex count of the last draw that reads ranges of commands.
        GpuAddress nextRangeRecord = 0;     ///< The end of the RenderRangeRecords that the last draw reads.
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
