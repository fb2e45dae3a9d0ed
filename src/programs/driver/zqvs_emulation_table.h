// The table through which intersection function buffers are emulated. All of its entries start the driver's emulation
// programs of one set, which call the application's functions.
#pragma once

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_dispatch_entry.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"

namespace ZQV {

class IntersectionFunctionBuffersEmulationTableGen1 {
public:
    static constexpr auto kSlot = DeviceSlot::IntersectionEmulationTable;
    static constexpr size_t kEntryCount = 1024;

    /// Compiles every set. A failed compile ends the process.
    explicit IntersectionFunctionBuffersEmulationTableGen1(Device& device);

    /// The first call makes the buffer, which holds zeros until a set is selected. Null when it had no memory.
    /// Programs name the table by intersectionTableHandle() of its address.
    ZQVBuffer* allocateBuffer();
    /// Linked code needs that set. Once two different ones are needed, the table keeps the set that serves all.
    void select(uint8_t set);

    const std::shared_ptr<IntersectionProgramVariant>& variant(uint8_t set, size_t index) const {
        return variants_[set].variants[index];
    }
    void withPrograms(sys::FunctionRef<void(std::span<IntersectionEslData>, std::optional<uint8_t>)> visit);

private:
    void writeTableEntries();

    Device& device_;
    std::vector<IntersectionProgramVariantSet> variants_;
    std::once_flag bufferOnce_;

    sys::UnfairLock lock_;
    std::vector<IntersectionEslData> programs_;
    Ref<ZQVBuffer> buffer_;
    std::optional<uint8_t> selected_;
};

IntersectionFunctionBuffersEmulationTableGen1& getOrCreateIFBEmulationIFTable(Device& device);

/// A step of the device's start-up: lets the loader and the pipeline sets reach the table, which their first use
/// builds.
void installEmulationTableSelector(Device& device);

}  // namespace ZQV
