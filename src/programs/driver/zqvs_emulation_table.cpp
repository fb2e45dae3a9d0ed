#include "programs/driver/zqvs_emulation_table.h"

#include "compiler/keys/zqvs_driver_keys.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "programs/driver/zqvs_driver_intersection_table.h"

namespace ZQV {
namespace {

/// Raises a stack size to `needed`, or by a quarter if that is more, since each change needs a new emulation table.
/// Does nothing if `needed` exceeds the limit, as pipelines that need so much stack are refused.
bool growTo(uint32_t& size, uint32_t needed, uint32_t limit) {
    return needed <= limit && needed > size && raiseTo(size, std::clamp(size + size / 4, needed, limit));
}

}  // namespace

IntersectionFunctionBuffersEmulationTableGen1::IntersectionFunctionBuffersEmulationTableGen1(Device& device)
    : device_(device) {
    using namespace RaytracingConstantsCommon;
    for (uint32_t set = 0; set < kEmulationSets; ++set) {
        for (uint32_t program = 0; program < kEmulationProgramsPerSet; ++program) {
            const DriverIFBEmulationProgramKey key(emulationKeyWord(set, program));
            sets_[set].programs.emplace_back(compileDriverIntersectionProgram(device, key), nullptr,
                                             /*maxCallStackDepth=*/0);
        }
    }
}

const EmulationTable* IntersectionFunctionBuffersEmulationTableGen1::tableFor(uint32_t groups) {
    const std::lock_guard guard(lock_);
    ProgramSet& set = sets_[RaytracingConstantsCommon::emulationSetFor(groups)];
    if (!set.table) {
        set.table = newTable(set.programs);
    }
    return set.table;
}

void IntersectionFunctionBuffersEmulationTableGen1::allowFor(uint8_t group,
                                                             std::span<const IntersectionPipeline> callers) {
    const std::lock_guard guard(lock_);
    for (const uint32_t index : {uint32_t{group}, RaytracingConstantsCommon::kEmulationSetOfAll}) {
        ProgramSet& set = sets_[index];
        bool grew = false;
        for (size_t program = 0; program < std::min(callers.size(), set.programs.size()); ++program) {
            const SpillBytes needed = callers[program].spillBytes();
            DynamicLoader::RuntimeState& state = set.programs[program].runtimeState;
            grew |= growTo(state.total_spill_buffer_bytes, needed.linked,
                           maxStackBytes(set.programs[program].variant->allowsLargeStack));
            grew |= growTo(state.total_ipr_buffer_bytes, needed.ipr, DynamicLoader::RuntimeState::kMaxIprBytes);
        }
        if (grew) {
            set.table = nullptr;
        }
    }
}

const EmulationTable* IntersectionFunctionBuffersEmulationTableGen1::newTable(
    std::span<const IntersectionPipeline> programs) {
    using Record = std::array<IntersectionDispatchEntry, RaytracingConstantsCommon::kEmulationProgramsPerSet>;
    Ref<ZQVBuffer> buffer = ZQVBuffer::newTableBuffer(
        device_.deviceRef, intersectionTableArgs(kEntryCount * sizeof(IntersectionDispatchEntry)));
    if (!buffer) {
        return nullptr;
    }
    EmulationTable& table = tables_.emplace_back(
        IntersectionEslData(device_.heaps, programs, BufferView{}, /*bindsGot=*/false), std::move(buffer));
    SpillInfoGen3 spill(device_.spillFigures);
    Record record{};
    for (size_t program = 0; program < record.size(); ++program) {
        const ProgramVariant& variant = *programs[program].variant;
        spill.checkSpillParamsForIntersection(programs[program].spillBytes(), variant.invariantIprBytes);
        record[program] = IntersectionDispatchEntry::make(table.programs.program(program).gpuAddress,
                                                          variant.esl_state.invariantSizes(), {});
    }
    table.spill = spill.config;
    std::fill_n(static_cast<Record*>(table.buffer->contents()), kEntryCount / record.size(), record);
    return &table;
}

IntersectionFunctionBuffersEmulationTableGen1& getOrCreateIFBEmulationIFTable(Device& device) {
    return device.slots.getOrCreate<IntersectionFunctionBuffersEmulationTableGen1>(device);
}

}  // namespace ZQV
