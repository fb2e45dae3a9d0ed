#include "programs/driver/zqvs_emulation_table.h"

#include "compiler/keys/zqvs_driver_keys.h"
#include "programs/driver/zqvs_driver_intersection_table.h"

namespace ZQV {
namespace {

class LazyEmulationPrograms final : public IntersectionEmulationPrograms {
public:
    explicit LazyEmulationPrograms(Device& device) : device_(device) {}

    void select(uint8_t set) override { table().select(set); }
    std::shared_ptr<IntersectionProgramVariant> variant(uint8_t set, size_t index) override {
        return table().variant(set, index);
    }
    void withPrograms(sys::FunctionRef<void(std::span<IntersectionEslData>, std::optional<uint8_t>)> visit) override {
        table().withPrograms(visit);
    }

private:
    IntersectionFunctionBuffersEmulationTableGen1& table() { return getOrCreateIFBEmulationIFTable(device_); }

    Device& device_;
};

}  // namespace

IntersectionFunctionBuffersEmulationTableGen1::IntersectionFunctionBuffersEmulationTableGen1(Device& device)
    : device_(device), variants_(RaytracingConstantsCommon::kEmulationSets) {
    using namespace RaytracingConstantsCommon;
    programs_.reserve(kEmulationSets);
    for (uint32_t set = 0; set < kEmulationSets; ++set) {
        std::vector<IntersectionPipeline> pipelines;
        for (uint32_t program = 0; program < kEmulationProgramsPerSet; ++program) {
            const DriverIFBEmulationProgramKey key(emulationKeyWord(set, program));
            pipelines.emplace_back(variants_[set].variants.emplace_back(compileDriverIntersectionProgram(device, key)),
                                   nullptr, /*maxCallStackDepth=*/0);
        }
        programs_.emplace_back(device.heaps, pipelines, /*useIndirectCodeHeap=*/true, BufferView{}, /*bindsGot=*/false);
    }
}

ZQVBuffer* IntersectionFunctionBuffersEmulationTableGen1::allocateBuffer() {
    std::call_once(bufferOnce_, [this] {
        Ref<ZQVBuffer> buffer = ZQVBuffer::newTableBuffer(
            device_.deviceRef, intersectionTableArgs(kEntryCount * sizeof(IntersectionDispatchEntry)));
        const std::lock_guard guard(lock_);
        buffer_ = std::move(buffer);
        writeTableEntries();
    });
    return buffer_.get();
}

void IntersectionFunctionBuffersEmulationTableGen1::select(uint8_t set) {
    const std::lock_guard guard(lock_);
    const uint8_t needed = selected_.value_or(set) == set ? set : IntersectionEmulationPrograms::kAllVariants;
    if (std::exchange(selected_, needed) != needed) {
        writeTableEntries();
    }
}

void IntersectionFunctionBuffersEmulationTableGen1::withPrograms(
    sys::FunctionRef<void(std::span<IntersectionEslData>, std::optional<uint8_t>)> visit) {
    const std::lock_guard guard(lock_);
    visit(programs_, selected_);
}

void IntersectionFunctionBuffersEmulationTableGen1::writeTableEntries() {
    if (!buffer_) {
        return;
    }
    std::array<IntersectionDispatchEntry, RaytracingConstantsCommon::kEmulationProgramsPerSet> record{};
    for (size_t program = 0; selected_ && program < record.size(); ++program) {
        record[program] = IntersectionDispatchEntry::make(programs_[*selected_].program(program).gpuAddress,
                                                          variant(*selected_, program)->esl_state.invariantSizes(), {});
    }
    std::fill_n(static_cast<decltype(record)*>(buffer_->contents()), kEntryCount / record.size(), record);
}

IntersectionFunctionBuffersEmulationTableGen1& getOrCreateIFBEmulationIFTable(Device& device) {
    return device.slots.getOrCreate<IntersectionFunctionBuffersEmulationTableGen1>(device);
}

void installEmulationTableSelector(Device& device) {
    device.slots.install<DynamicLoader::EmulationTableSelector>(std::make_unique<LazyEmulationPrograms>(device));
}

}  // namespace ZQV
