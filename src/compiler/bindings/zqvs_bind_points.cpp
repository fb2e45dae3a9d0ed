/*
 * Translates fixed bind point numbers into places in the argument tables, by searching short
 * constant lists. Render stages look in a common list and then in one for their stage, compute in
 * its own alone. Intersection tables have a separate mapping, which reports a missing entry
 * instead of falling back.
 */
#include "compiler/bindings/zqvs_bind_points.h"

#include <algorithm>
#include <span>
#include <utility>

namespace ZQV {
namespace {

using enum ZQVBindPointUpdateFrequency;

// A place is a number together with a frequency, so 59, 61 and 67 can all have number 0 in render
// stages. Among the rows that one stage searches, no place occurs twice.
struct Row {
    uint32_t bindPoint;
    BindPointSlot place;
};

constexpr Row kEveryRenderStage[] = {{59, {0, PerPipeline}}, {60, {1, PerPipeline}}, {61, {0, GlobalBindings}},
                                     {62, {7, PerCommand}},  {65, {2, PerPipeline}}, {67, {0, PerCommand}}};
constexpr Row kObject[] = {{35, {9, PerCommand}},  {36, {10, PerCommand}}, {37, {13, PerCommand}},
                           {38, {14, PerCommand}}, {39, {4, PerPipeline}}, {40, {3, PerPipeline}},
                           {41, {12, PerCommand}}};
constexpr Row kMesh[] = {{36, {5, PerCommand}}, {37, {4, PerCommand}}, {38, {3, PerPipeline}}};
constexpr Row kOtherRenderStages[] = {
    {39, {4, PerCommand}}, {41, {5, PerCommand}}, {44, {1, PerCommand}}, {45, {2, PerCommand}}, {46, {3, PerCommand}}};
constexpr Row kCompute[] = {{35, {1, PerCommand}},     {36, {2, PerCommand}},  {40, {3, PerCommand}},
                            {56, {0, PerPipeline}},    {58, {1, PerPipeline}}, {62, {2, PerPipeline}},
                            {63, {0, GlobalBindings}}, {67, {4, PerCommand}},  {68, {0, PerCommand}}};

// The same bind point differs by stage: 36 is number 10 for object, 5 for mesh and 2 for compute
// programs.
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
    // Compute must skip the common list, which would win for 62 and 67 and give them the render
    // stages' places.
    const std::span<const Row> shared = type == ProgramType::Compute ? std::span<const Row>() : kEveryRenderStage;
    for (const std::span<const Row> rows : {shared, rowsOf(type)}) {
        const auto row = std::ranges::find(rows, bindPoint, &Row::bindPoint);
        if (row != rows.end()) {
            return row->place;
        }
    }
    // Unlisted bind points are numbered from the first driver bind point. One below that would
    // wrap around in unsigned arithmetic.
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
