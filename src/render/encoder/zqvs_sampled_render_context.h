// Tells a profiling tool which programs a pass and each of its draws run, so that samples of the program counter can
// be attributed to them: through the tool's ring, and in the context's capture if it has one.
#pragma once

#include "programs/function_tables/zqvs_function_table_set.h"
#include "programs/profiling/zqvs_program_info_ring.h"
#include "render/context/zqvs_render_context.h"

namespace ZQV {

class SampledRenderContext {
public:
    /// Records the programs that load and store the pass's tiles.
    SampledRenderContext(RenderContext& context, ProgramInfoRing ring, bool clonesIntersectionTables);

    // Around every draw and tile dispatch.
    void beforeInvocation();
    void afterInvocation();

    /// Records what the end of the pass has added. The context may go afterwards.
    void finish();
    /// Complete once the pass has ended, which for a sub-encoder is after its own end. Empty without a capture.
    const Ref<_NYQProgramAddressTable>& programAddressTable() const { return table_; }

    /// The one that was set last, for tiles or not.
    const RenderPipeline* pipeline = nullptr;

private:
    using Tag = ProgramInfoRecord::Tag;

    void duplicateShaderAddresses();
    void recordPassProgram(Tag tag, const ProgramVariant& program, std::string_view type);
    void writeRecord(Tag tag, const ProgramVariant& program, uint32_t invocation);

    RenderContext& context_;
    ProgramInfoRing ring_;
    const bool clonesIntersectionTables_;
    uint32_t invocation_ = 0;
    Ref<ClonedFunctionTables> clones_;  ///< Of the invocation that is being encoded.
    const Ref<_NYQProgramAddressTable> table_;
};

}  // namespace ZQV
