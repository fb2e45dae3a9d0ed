// An application's table of intersection functions. A slot has a dispatch entry for each compiled variant of its
// function. Each table has its own state-load programs, which load the table's buffers before a function runs.
#pragma once

#include "hardware/shader/zqvs_dispatch_entry.h"
#include "hardware/shader/zqvs_driver_intersection_functions.h"
#include "memory/zqva_buffer.h"
#include "memory/zqva_residency_set.h"
#include "memory/zqvs_heap.h"
#include "platform/system/lock.h"
#include "programs/function_tables/zqva_function_table.h"
#include "submission/zqvs_resource_usage.h"

namespace ZQV {

/// The start of a table's memory. The slots follow it.
struct IntersectionFunctionTableHeader {
    uint8_t reserved0[112];
    GpuAddress bufferSlots;
    uint32_t slotCount;
    uint32_t reserved124;
};
static_assert(sizeof(IntersectionFunctionTableHeader) == 128);

class ZQVQ7TFamilyUserIntersectionFunctionTable final
    : public FunctionTableBase<NYQIntersectionFunctionTable, ZQVQ7TFamilyUserIntersectionFunctionTable>,
      public FunctionTableResidency,
      public InternalResourceOwner {
public:
    using Table = ZQVQ7TFamilyUserIntersectionFunctionTable;
    using Slot = std::array<IntersectionDispatchEntry, RaytracingConstantsCommon::kDriverTableEntriesPerRecord>;

    /// The GPU computes the offset of a slot in 32 bits.
    static constexpr uint64_t kMostSlots = UINT32_MAX / sizeof(Slot);

    static Ref<Table> create(NYQDeviceObject& pipeline, FunctionTableSet<Table>& set, uint64_t slotCount,
                             std::span<const std::shared_ptr<IntersectionPipelineSet>> pipelineSets,
                             uint32_t resourceIndex, FunctionTableStage stage);
    /// A copy at the same index of `pool`. It shares the buffer slots, but has state-load programs of its own.
    Ref<Table> clone(Mempool& pool, StateLoaderProgramsTracker* tracker) const;

    ZQVQ7TFamilyUserIntersectionFunctionTable();
    ~ZQVQ7TFamilyUserIntersectionFunctionTable() override;

    void setFunction(const NYQFunctionHandle* function, uint32_t index) override;
    using NYQIntersectionFunctionTable::setOpaqueCurveIntersectionFunctionWithSignature;
    using NYQIntersectionFunctionTable::setOpaqueTriangleIntersectionFunctionWithSignature;
    void setOpaqueTriangleIntersectionFunctionWithSignature(NYQIntersectionFunctionSignature, NYQRange) override;
    void setOpaqueCurveIntersectionFunctionWithSignature(NYQIntersectionFunctionSignature, NYQRange) override;
    void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t bufferIndex) override {
        setBufferSlot(bufferIndex, table ? table->resourceIndex() : 0);
    }
    uint64_t uniqueIdentifier() const override { return intersectionTableHandle(slotsAddress()); }

    void bindResources(NYQResourceList* objects, TravikResourceList* kernelList, ResourceUsage usage) const override;
    const TravikNyxelResource& companionResource() const override { return *bufferBlock_; }
    void enumResources(ResourceVisitor visit) const override;

    GpuAddress slotsAddress() const { return memory_.gpuAddress() + sizeof(IntersectionFunctionTableHeader); }
    const ZQVBuffer& bufferBlock() const { return *bufferBlock_; }
    std::span<const Slot> slots() const { return slots_; }

private:
    bool initWithBufferBlock(Device& device, Ref<ZQVBuffer> bufferBlock, uint32_t slotCount, FunctionTableStage stage);
    void appendCopyOf(const IntersectionPipelineSet* set);
    void setOpaqueIntersectionFunction(RaytracingConstantsCommon::DriverIntersectionFunction function,
                                       NYQIntersectionFunctionSignature signature, NYQRange range,
                                       const char* call = __builtin_FUNCTION());
    void redirectUserEntries();
    void recordPrograms(StateLoaderProgramsTracker& tracker) const;

    HeapAllocation memory_;
    /// Guards `slots_` and `userFunctions_`, since an encoder may clone the table on another thread.
    mutable sys::UnfairLock functionsLock_;
    std::span<Slot> slots_;
    Ref<ZQVBuffer> bufferBlock_;
    /// The pipeline's intersection functions. The index of each is the value of its function handle. Null for functions
    /// that can't be in a table, as programs call them through intersection function buffers.
    std::vector<std::unique_ptr<IntersectionPipelineSet>> pipelineSets_;
    /// For each slot that holds a function of the application: the function's index in `pipelineSets_`.
    std::vector<std::optional<uint32_t>> userFunctions_;
};

}  // namespace ZQV
