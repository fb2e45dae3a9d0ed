// The table through which intersection function buffers are emulated. All of its entries start the driver's emulation
// programs of one set, which call the application's functions.
#pragma once

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_dispatch_entry.h"
#include "hardware/shader/zqvs_spill_info.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"

#include <list>

namespace ZQV {

/// The table as commands use it. It never changes, since a command may run long after it was encoded: when linked code
/// needs more, there is a new one.
struct EmulationTable {
    /// None while no linked code needs the table, whose entries are then zeros.
    std::optional<IntersectionEslData> programs{};
    /// Programs name the table by intersectionTableHandle() of its address.
    Ref<ZQVBuffer> buffer;
    /// What a command that binds the table must allow for.
    SpillConfig spill{};
};

class IntersectionFunctionBuffersEmulationTableGen1 {
public:
    static constexpr auto kSlot = DeviceSlot::IntersectionEmulationTable;
    static constexpr size_t kEntryCount = 1024;

    /// Compiles every set. A failed compile ends the process.
    explicit IntersectionFunctionBuffersEmulationTableGen1(Device& device);

    /// The newest table, which allows for all functions that have been linked. Null when there is no memory for it. It
    /// lives as long as the device.
    const EmulationTable* current();
    /// Linked code needs that set. Once two different ones are needed, the table has the set that serves all.
    void select(uint8_t set);
    /// The programs of `group` call the application's functions with the sizes of these pipelines.
    void allowFor(uint8_t group, std::span<const IntersectionPipeline> callers);

    const std::shared_ptr<const IntersectionProgramVariant>& variant(uint8_t set, size_t index) const {
        return sets_[set][index].variant;
    }

private:
    EmulationTable newTable() const;

    Device& device_;
    sys::UnfairLock lock_;
    /// The programs of each set, with the largest sizes that any function has asked for.
    std::vector<std::vector<IntersectionPipeline>> sets_;
    std::optional<uint8_t> selected_;
    std::list<EmulationTable> tables_;
    bool isCurrent_ = false;
};

IntersectionFunctionBuffersEmulationTableGen1& getOrCreateIFBEmulationIFTable(Device& device);

/// A step of the device's start-up: lets the loader and the pipeline sets reach the table, which their first use
/// builds.
void installEmulationTableSelector(Device& device);

}  // namespace ZQV
