// The tables through which intersection function buffers are emulated. All entries of one start the driver's emulation
// programs of one set, which call the application's functions.
#pragma once

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_dispatch_entry.h"
#include "hardware/shader/zqvs_driver_intersection_functions.h"
#include "hardware/shader/zqvs_spill_info.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"

#include <list>

namespace ZQV {

/// A table as commands use it. It never changes, since a command may run long after it was encoded: when functions need
/// more, there is a new one.
struct EmulationTable {
    IntersectionEslData programs;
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

    /// For code that calls functions of these groups, which is what `ray_ifb_payload_variants` tells. The table allows
    /// for all functions that there are now, and lives as long as the device. Null when there is no memory for it.
    const EmulationTable* tableFor(uint32_t groups);
    /// The programs of `group` call the application's functions with the sizes of these pipelines.
    void allowFor(uint8_t group, std::span<const IntersectionPipeline> callers);

    const std::shared_ptr<const LinkedProgramVariant>& variant(uint32_t set, size_t index) const {
        return sets_[set].programs[index].variant.shared();
    }

private:
    struct ProgramSet {
        /// With the largest sizes that any function has asked for.
        std::vector<IntersectionPipeline> programs;
        /// Null until a command needs one that allows for those sizes.
        const EmulationTable* table = nullptr;
    };

    const EmulationTable* newTable(std::span<const IntersectionPipeline> programs);

    Device& device_;
    sys::UnfairLock lock_;
    std::array<ProgramSet, RaytracingConstantsCommon::kEmulationSets> sets_;
    std::list<EmulationTable> tables_;
};

/// The first call compiles the programs, for which later callers wait.
IntersectionFunctionBuffersEmulationTableGen1& getOrCreateIFBEmulationIFTable(Device& device);

}  // namespace ZQV
