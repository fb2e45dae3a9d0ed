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

/// A table that commands bind. It never changes, since a command may run long after it was encoded. When functions need
/// more stack, a new table is made.
struct EmulationTable {
    IntersectionEslData programs;
    /// Programs name the table by intersectionTableHandle() of its address.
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

    /// The table for programs that call functions of these groups, a mask like `ray_ifb_payload_variants`. It allows
    /// for the stack of all functions that exist now, and lives as long as the device. Null without memory for it.
    const EmulationTable* tableFor(uint32_t groups);
    /// Makes the group's programs allow for the stack of these functions of the application, which they call.
    void allowFor(uint8_t group, std::span<const IntersectionPipeline> callers);

    const std::shared_ptr<const LinkedProgramVariant>& variant(uint32_t set, size_t index) const {
        return sets_[set].programs[index].variant.shared();
    }

private:
    struct ProgramSet {
        /// The emulation programs, with the largest stack sizes that any function has needed.
        std::vector<IntersectionPipeline> programs;
        /// Null until a command needs a table that allows for the stack sizes of `programs`.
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
