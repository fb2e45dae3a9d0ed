/*
 * Looks up where the value of a driver bind point is kept, by searching small constant tables in
 * order. For an indirectly executed program, the rows that render stages share are searched first,
 * then those of the program's own type, and a bind point without a row falls back to the inherited
 * record. Intersection programs have a separate table of constant space slots with no fallback. No
 * state is kept between calls.
 */
#include "compiler/remap/zqvs_bind_points.h"

#include <algorithm>
#include <span>
#include <utility>

namespace ZQV {
namespace {

using enum ZQVBindPointUpdateFrequency;

struct Row {
    uint32_t bindPoint;
    BindPointSlot place;
};

constexpr Row kEveryRenderStage[] = {
    {kRenderSlotGlobalOffsetTable, {0, PerPipeline}}, {kRenderSlotConstructorTable, {1, PerPipeline}},
    {kRenderSlotGlobalBindings, {0, GlobalBindings}}, {kRenderSlotToolsRecord, {7, PerCommand}},
    {kRenderSlotScsConfigTable, {2, PerPipeline}},    {kRenderSlotToolsDispatch, {0, PerCommand}},
};
// The plain numbers are bind points that only indirect commands use. They have no named constants.
constexpr Row kObject[] = {
    {kRenderSlotMeshGrid, {9, PerCommand}},
    {kRenderSlotMeshGridScale, {10, PerCommand}},
    {37, {13, PerCommand}},
    {38, {14, PerCommand}},
    {39, {4, PerPipeline}},
    {40, {3, PerPipeline}},
    {41, {12, PerCommand}},
};
// The same number can have a different place in each stage: 37 is slot 4 here but slot 13 for an
// object program, so a lookup needs the program type.
constexpr Row kMesh[] = {{36, {5, PerCommand}}, {37, {4, PerCommand}}, {38, {3, PerPipeline}}};
constexpr Row kOtherRenderStages[] = {
    {kRenderSlotPatchIndices, {4, PerCommand}},      {kRenderSlotControlPointIndices, {5, PerCommand}},
    {kRenderSlotBaseVertex, {1, PerCommand}},        {kRenderSlotBaseInstance, {2, PerCommand}},
    {kRenderSlotBaseInstanceValue, {3, PerCommand}},
};
constexpr Row kCompute[] = {
    {kComputeSlotGrid, {1, PerCommand}},
    {kComputeSlotThreadgroupSize, {2, PerCommand}},
    {kComputeSlotStageInRegion, {3, PerCommand}},
    {kComputeSlotGlobalOffsetTable, {0, PerPipeline}},
    {kComputeSlotConstructorTable, {1, PerPipeline}},
    {kComputeSlotScsConfigTable, {2, PerPipeline}},
    {kComputeSlotGlobalBindings, {0, GlobalBindings}},
    {kComputeSlotDispatchInformation, {4, PerCommand}},
    {kComputeSlotIndirectCommand, {0, PerCommand}},
};

std::span<const Row> rowsOf(ProgramType type) {
    switch (type) {
        case ProgramType::Compute: return kCompute;
        case ProgramType::Object: return kObject;
        case ProgramType::Mesh: return kMesh;
        default: return kOtherRenderStages;
    }
}

}  // namespace

BindPointSlot ArgumentTable::remapBindPoint(uint32_t bindPoint, ProgramType type) {
    // Compute programs skip the shared rows, because `kCompute` has its own rows for the offset
    // table, constructor table and global bindings.
    const std::span<const Row> shared = type == ProgramType::Compute ? std::span<const Row>() : kEveryRenderStage;
    for (const std::span<const Row> rows : {shared, rowsOf(type)}) {
        const auto row = std::ranges::find(rows, bindPoint, &Row::bindPoint);
        if (row != rows.end()) {
            return row->place;
        }
    }
    // The subtraction is unsigned, so a bind point without a row must be at least
    // `kFirstDriverBindPoint`. `indirectBufferWord` handles lower ones before it calls this.
    return {bindPoint - kFirstDriverBindPoint, Inherited};
}

std::optional<uint32_t> IntersectionArgumentTable::remapIntersectionBindPointToScs(uint32_t bindPoint) {
    constexpr std::pair<uint32_t, uint32_t> kSlots[] = {{36, 2}, {37, 3}, {40, 4},  {41, 5},
                                                        {43, 6}, {45, 7}, {47, 13}, {48, 14}};
    for (const auto& [point, slot] : kSlots) {
        if (point == bindPoint) {
            return slot;
        }
    }
    return std::nullopt;
}

}  // namespace ZQV
