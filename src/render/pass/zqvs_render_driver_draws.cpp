// The driver's draws at the start of a pass. One clears the visibility results that the application's draws count into,
// and one maps viewports, scissors and tile dispatches through a mutable rate map. Each is skipped if nothing needs it.
#include "device/objects/zqva_rasterization_rate_map.h"
#include "programs/driver/zqvs_driver_shaders.h"
#include "render/pass/zqvs_render_pass_context.h"

namespace ZQV {

void RenderPassContext::skipIfUnused(SpeculativeDraw& draw) {
    linkPatchCount_ += draw.skipIfUnused();
    draw = {};
}

// Visibility results

bool RenderPassContext::emitVisibilityClear() {
    constexpr size_t kStreamBytes = sizeof(VertexShaderWords) + DriverDrawRecords::kPointerBytes +
                                    sizeof(VDM::IndexState) + sizeof(VDM::IndexedDraw);
    const auto& program = *device.slots.get<DriverRenderObjects>().clearVisibilityVertex;
    listProgram(program);
    if (!reserveDrawStream(pools, Pool::DrawStream, kStreamBytes) ||
        !loader_.reserveProgram(program.view(), kGeometryProgramPools) ||
        !pools.tryReserve(Pool::RenderState, sizeof(DriverDrawRecords))) {
        return false;
    }

    void* const start = stream().cursor;
    GpuAddress results = framebuffer.visibilityBuffer->gpuAddress();
    loader_.emitVertexProgramVariantAndArguments(program, ArgumentSections::driverOnly(&results));
    emitDriverDrawState(pools, DriverDrawRecords::forVisibilityClear(program.output_state));

    const DataBuffer& slots = pools[Pool::Visibility];
    const VDM::Indices indices{NYQIndexType::UInt16, slots.gpuAddressOf(slots.base),
                               VDM::Indices::boundOfLength(narrow<uint32_t>(slots.resource->length())), true};
    stream().put(VDM::IndexState{});
    const auto draw = stream().take<VDM::IndexedDraw>();
    *draw.cpu = VDM::IndexedDraw::make(VDM::Primitive::LineStrip, indices, 0);
    pass_.visibilityClear = {{start, stream().gpuAddress(), &draw->indexCount},
                             reinterpret_cast<uint16_t*>(slots.base)};
    countDraw(VDM::primitiveCount(NYQPrimitiveType::LineStrip, 0));
    dirty.renderStateBits |= RenderStateBit::kAfterDriverDraw;
    return true;
}

bool RenderPassContext::reserveVisibilityClear() {
    if (!pass_.isSetUp || !pass_.visibilityClear.start) {
        return false;
    }
    if (pools[Pool::Visibility].fits(sizeof(uint16_t))) {
        return true;
    }
    finalizeVisibilityClear();
    return pools.grow(Pool::Visibility) && emitVisibilityClear();
}

void RenderPassContext::clearVisibility(uint32_t result) {
    std::vector<bool>& cleared = totals_.visibility.cleared;
    appendVisibilitySlot(narrow<uint16_t>(2 * result));
    cleared.resize(std::max<size_t>(cleared.size(), result + 1));
    cleared[result] = true;
}

void RenderPassContext::appendVisibilitySlot(uint16_t slot) {
    pools[Pool::Visibility].put(slot);
    ++*pass_.visibilityClear.count;
}

void RenderPassContext::finalizeVisibilityClear() {
    // The draw that clears visibility results is a line strip with a vertex for each result. A strip needs two
    // vertices, so a single result is repeated. The index buffer always keeps room for the second index.
    if (pass_.visibilityClear.start && *pass_.visibilityClear.count == 1) {
        appendVisibilitySlot(pass_.visibilityClear.slots[0]);
    }
    if (pass_.visibilityClear.start && *pass_.visibilityClear.count != 0 && role.isParallelSubEncoder) {
        totals_.visibility.clears.push_back(pass_.visibilityClear);
    }
    skipIfUnused(pass_.visibilityClear);
}

// Rate maps

bool RenderPassContext::emitVRRPatchDraw() {
    const VertexProgramVariant& program =
        *device.slots.get<DriverRenderObjects>().rateMapPatchPipeline->vertex_variant();
    const ProgramView& view = program.view();
    if (!loader_.reserveBatchingDrawDataBufferSpace(view)) {
        return false;
    }

    void* const start = stream().cursor;
    const GpuAddress parameters = framebuffer.rateMap->gpuParametersAddress();
    loader_.emitPatchingProgram(program, view, {pools[Pool::TileDispatch].gpuAddress(), parameters}, Pool::DrawStream);
    ++commandTokens.running;
    const auto draw = stream().take<VDM::Draw>();
    *draw.cpu = VDM::Draw::make(VDM::Primitive::Point, 0);
    stream().put(VDM::BarrierWord::kAfterRatePatches);
    ++pass_.barrierCount;
    pass_.ratePatchDraw = {start, stream().gpuAddress(), &draw->vertexCount};
    dirty.renderStateBits |= RenderStateBit::kAfterDriverDraw;
    return true;
}

bool RenderPassContext::reserveRatePatches(uint32_t count) {
    const size_t size = count * sizeof(VRRPatchRecord);
    if (pass_.ratePatchDraw.start && pools[Pool::TileDispatch].fits(size)) {
        return true;
    }
    // A draw can read VRRPatchRecords from only one buffer, so a new buffer needs a new draw.
    skipIfUnused(pass_.ratePatchDraw);
    return pools.tryReserve(Pool::TileDispatch, size) && emitVRRPatchDraw();
}

VRRPatchRecord& RenderPassContext::addRatePatch(const VRRPatchRecord& patch) {
    ++*pass_.ratePatchDraw.count;
    ++pass_.workEstimate;
    return *pools[Pool::TileDispatch].take<VRRPatchRecord>().cpu = patch;
}

}  // namespace ZQV
