#include "programs/driver/zqvs_emulation_table.h"

#include "compiler/keys/zqvs_driver_keys.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "programs/driver/zqvs_driver_intersection_table.h"

namespace ZQV {
namespace {

class LazyEmulationPrograms final : public IntersectionEmulationPrograms {
public:
    explicit LazyEmulationPrograms(Device& device) : device_(device) {}

    void select(uint8_t set) override { table().select(set); }
    std::shared_ptr<const IntersectionProgramVariant> variant(uint8_t set, size_t index) override {
        return table().variant(set, index);
    }
    void allowFor(uint8_t group, std::span<const IntersectionPipeline> callers) override {
        table().allowFor(group, callers);
    }

private:
    IntersectionFunctionBuffersEmulationTableGen1& table() { return getOrCreateIFBEmulationIFTable(device_); }

    Device& device_;
};

/// The first size is exact. After that a table is replaced only for a good part more, so that there are few. A pipeline
/// that needs more than the limit is refused, and must not change what the others launch with.
bool growTo(uint32_t& size, uint32_t needed, uint32_t limit) {
    return needed <= limit && needed > size && raiseTo(size, std::clamp(size + size / 4, needed, limit));
}

}  // namespace

IntersectionFunctionBuffersEmulationTableGen1::IntersectionFunctionBuffersEmulationTableGen1(Device& device)
    : device_(device), sets_(RaytracingConstantsCommon::kEmulationSets) {
    using namespace RaytracingConstantsCommon;
    for (uint32_t set = 0; set < kEmulationSets; ++set) {
        for (uint32_t program = 0; program < kEmulationProgramsPerSet; ++program) {
            const DriverIFBEmulationProgramKey key(emulationKeyWord(set, program));
            sets_[set].emplace_back(compileDriverIntersectionProgram(device, key), nullptr, /*maxCallStackDepth=*/0);
        }
    }
}

const EmulationTable* IntersectionFunctionBuffersEmulationTableGen1::current() {
    const std::lock_guard guard(lock_);
    if (!isCurrent_) {
        EmulationTable table = newTable();
        if (!table.buffer) {
            return nullptr;
        }
        tables_.push_back(std::move(table));
        isCurrent_ = true;
    }
    return &tables_.back();
}

void IntersectionFunctionBuffersEmulationTableGen1::select(uint8_t set) {
    const std::lock_guard guard(lock_);
    const uint8_t needed = selected_.value_or(set) == set ? set : IntersectionEmulationPrograms::kAllVariants;
    isCurrent_ &= std::exchange(selected_, needed) == needed;
}

void IntersectionFunctionBuffersEmulationTableGen1::allowFor(uint8_t group,
                                                             std::span<const IntersectionPipeline> callers) {
    const std::lock_guard guard(lock_);
    for (const uint8_t set : {group, IntersectionEmulationPrograms::kAllVariants}) {
        bool grew = false;
        for (size_t program = 0; program < std::min(callers.size(), sets_[set].size()); ++program) {
            const SpillBytes needed = callers[program].spillBytes();
            DynamicLoader::RuntimeState& state = sets_[set][program].runtimeState;
            grew |= growTo(state.total_spill_buffer_bytes, needed.linked,
                           maxStackBytes(sets_[set][program].variant->allowsLargeStack));
            grew |= growTo(state.total_ipr_buffer_bytes, needed.ipr, DynamicLoader::RuntimeState::kMaxIprBytes);
        }
        isCurrent_ &= !grew || selected_ != set;
    }
}

EmulationTable IntersectionFunctionBuffersEmulationTableGen1::newTable() const {
    using Record = std::array<IntersectionDispatchEntry, RaytracingConstantsCommon::kEmulationProgramsPerSet>;
    EmulationTable table{
        .buffer = ZQVBuffer::newTableBuffer(device_.deviceRef,
                                            intersectionTableArgs(kEntryCount * sizeof(IntersectionDispatchEntry)))};
    if (!table.buffer || !selected_) {
        return table;
    }
    const std::vector<IntersectionPipeline>& programs = sets_[*selected_];
    table.programs.emplace(device_.heaps, programs, BufferView{}, /*bindsGot=*/false);
    SpillInfoGen3 spill(device_.spillFigures);
    Record record{};
    for (size_t program = 0; program < record.size(); ++program) {
        const IntersectionProgramVariant& variant = *programs[program].variant;
        spill.checkSpillParamsForIntersection(programs[program].spillBytes(), variant.invariantIprBytes);
        record[program] = IntersectionDispatchEntry::make(table.programs->program(program).gpuAddress,
                                                          variant.esl_state.invariantSizes(), {});
    }
    table.spill = spill.config;
    std::fill_n(static_cast<Record*>(table.buffer->contents()), kEntryCount / record.size(), record);
    return table;
}

IntersectionFunctionBuffersEmulationTableGen1& getOrCreateIFBEmulationIFTable(Device& device) {
    return device.slots.getOrCreate<IntersectionFunctionBuffersEmulationTableGen1>(device);
}

void installEmulationTableSelector(Device& device) {
    device.slots.install<DynamicLoader::EmulationTableSelector>(std::make_unique<LazyEmulationPrograms>(device));
}

}  // namespace ZQV
