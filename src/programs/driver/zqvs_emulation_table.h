// The tables through which intersection function buffers are emulated. All entries of a table start the same set of the
// driver's emulation programs, which call the application's functions.
#pragma once

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_dispatch_entry.h"
#include "hardware/shader/zqvs_driver_intersection_functions.h"
#include "hardware/shader/zqvs_spill_info.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"

#include <list>

namespace ZQV {

/// Never changes, since encoded commands use it: when an application's functions need more stack, a new table is made.
struct EmulationTable {
    IntersectionEslData programs;
    /// The table's entries. Programs refer to the table by intersectionTableHandle() of this buffer's GPU address.
    Ref<ZQVBuffer> buffer;
    /// The spill memory that a command needs when it binds the table.
    SpillConfig spill{};
};

class IntersectionFunctionBuffersEmulationTableGen1 {
public:
    static constexpr auto kSlot = DeviceSlot::IntersectionEmulationTable;
    static constexpr size_t kEntryCount = 1024;

    /// Compiles every set of emulation programs. A failed compile ends the process.
    explicit IntersectionFunctionBuffersEmulationTableGen1(Device& device);

    /// The table for programs that call the groups of intersection functions in the mask `groups`. It has stack for all
    /// functions that exist now, and lives as long as the device. Null if there is no memory for it.
    const EmulationTable* tableFor(uint32_t groups);
    /// Gives the group's emulation programs enough stack to call an application's function. `callers[i]` has the
    /// group's program i as its `variant`, and the function as its `library`.
    void allowFor(uint8_t group, std::span<const IntersectionPipeline> callers);

    const std::shared_ptr<const LinkedProgramVariant>& variant(uint32_t set, size_t index) const {
        return sets_[set].programs[index].variant.shared();
    }

private:
    struct ProgramSet {
        /// The emulation programs of one group of intersection functions, or of all groups. Each has enough stack to
        /// call any of the application's functions that exist so far in these groups.
        std::vector<IntersectionPipeline> programs;
        /// Null until a command needs a table with the current stack sizes.
        const EmulationTable* table = nullptr;
    };

    const EmulationTable* newTable(std::span<const IntersectionPipeline> programs);

    Device& device_;
    sys::UnfairLock lock_;
    std::array<ProgramSet, RaytracingConstantsCommon::kEmulationSets> sets_;
    std::list<EmulationTable> tables_;
};

/// The first call compiles the emulation programs.
IntersectionFunctionBuffersEmulationTableGen1& getOrCreateIFBEmulationIFTable(Device& device);

}  // namespace ZQV
