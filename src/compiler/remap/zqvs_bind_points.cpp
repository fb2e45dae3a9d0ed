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

// A bind point without a name is one that only an indirect command fills.
constexpr Row kEveryRenderStage[] = {
    {kBufferGlobalOffsetTable, {0, PerPipeline}}, {kBufferConstructorTable, {1, PerPipeline}},
    {kBufferGlobalBindings, {0, GlobalBindings}}, {kBufferToolsRecord, {7, PerCommand}},
    {kBufferScsConfigTable, {2, PerPipeline}},    {kBufferToolsDispatch, {0, PerCommand}},
};
constexpr Row kObject[] = {
    {kBufferMeshGrid, {9, PerCommand}},
    {kBufferMeshGridScale, {10, PerCommand}},
    {37, {13, PerCommand}},
    {38, {14, PerCommand}},
    {39, {4, PerPipeline}},
    {40, {3, PerPipeline}},
    {41, {12, PerCommand}},
};
constexpr Row kMesh[] = {{36, {5, PerCommand}}, {37, {4, PerCommand}}, {38, {3, PerPipeline}}};
constexpr Row kOtherRenderStages[] = {
    {kBufferPatchIndices, {4, PerCommand}},      {kBufferControlPointIndices, {5, PerCommand}},
    {kBufferBaseVertex, {1, PerCommand}},        {kBufferBaseInstance, {2, PerCommand}},
    {kBufferBaseInstanceValue, {3, PerCommand}},
};
constexpr Row kCompute[] = {
    {kSlotGrid, {1, PerCommand}},
    {kSlotThreadgroupSize, {2, PerCommand}},
    {kSlotStageInRegion, {3, PerCommand}},
    {kSlotGlobalOffsetTable, {0, PerPipeline}},
    {kSlotConstructorTable, {1, PerPipeline}},
    {kSlotScsConfigTable, {2, PerPipeline}},
    {kSlotGlobalBindings, {0, GlobalBindings}},
    {kSlotDispatchInformation, {4, PerCommand}},
    {kSlotIndirectCommand, {0, PerCommand}},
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
    const std::span<const Row> shared = type == ProgramType::Compute ? std::span<const Row>() : kEveryRenderStage;
    for (const std::span<const Row> rows : {shared, rowsOf(type)}) {
        const auto row = std::ranges::find(rows, bindPoint, &Row::bindPoint);
        if (row != rows.end()) {
            return row->place;
        }
    }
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
