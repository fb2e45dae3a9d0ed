// Tells a profiling tool which programs a pass and each of its draws run, so that it can attribute samples of the
// program counter. The programs go into the tool's ring buffer, and into a program address table if one is captured.
#pragma once

#include "programs/function_tables/zqvs_function_table_set.h"
#include "programs/profiling/zqvs_program_info_ring.h"
#include "render/context/zqvs_render_context.h"

namespace ZQV {

class SampledRenderContext {
public:
    /// Records the programs that load and store the pass's tiles.
    SampledRenderContext(RenderContext& context, ProgramInfoRing ring, bool clonesIntersectionTables);

    // Call these around every draw and tile dispatch, with the pipeline that it runs, if any.
    void beforeInvocation(const RenderPipeline* pipeline);
    void afterInvocation(const RenderPipeline* pipeline);

    /// Records the programs that the end of the pass has added. The context may be destroyed afterwards.
    void finish();
    /// Complete only once the whole pass has ended. Empty unless the encoder captures program addresses.
    const Ref<_NYQProgramAddressTable>& programAddressTable() const { return table_; }

private:
    using Tag = ProgramInfoRecord::Tag;

    void duplicateShaderAddresses(const RenderPipeline& pipeline);
    void recordPassProgram(Tag tag, const ProgramVariant& program, std::string_view type);
    void writeRecord(Tag tag, const ProgramVariant& program, uint32_t invocation);

    RenderContext& context_;
    ProgramInfoRing ring_;
    const bool clonesIntersectionTables_;
    uint32_t invocation_ = 0;
    Ref<ClonedFunctionTables> clones_;  ///< Copies of function tables, made for the current draw.
    const Ref<_NYQProgramAddressTable> table_;
};

}  // namespace ZQV
