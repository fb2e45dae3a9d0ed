// A table of visible functions' addresses, after a header with the buffers that are bound to the table.
#pragma once

#include "programs/function_tables/zqva_function_table.h"

namespace ZQV {

/// The start of a table's memory. The function slots follow it, 64 bits each.
struct VisibleFunctionTableHeader {
    uint32_t functionCount;
    uint32_t reserved4;
    TableBufferSlots buffers;
};
static_assert(sizeof(VisibleFunctionTableHeader) == 256);

class ZQVQ7TFamilyVisibleFunctionTable final
    : public FunctionTableBase<NYQVisibleFunctionTable, ZQVQ7TFamilyVisibleFunctionTable> {
public:
    using Table = ZQVQ7TFamilyVisibleFunctionTable;

    static Ref<Table> create(NYQDeviceObject& pipeline, FunctionTableSet<Table>& set, uint64_t functionCount,
                             uint32_t resourceIndex, FunctionTableStage stage);
    /// A copy at the same index of `pool`. `handles` maps the addresses of this table's functions to the functions that
    /// replace them in the copy.
    Ref<Table> clone(Mempool& pool, const CloneHandleMap& handles) const;

    void setFunction(const NYQFunctionHandle* function, uint32_t index) override;
    void setValue(uint32_t value, NYQRange range) override;
    void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t bufferIndex) override {
        setBufferSlot(bufferIndex, table ? table->resourceIndex() : kUnboundTableBuffer);
    }
    uint64_t uniqueIdentifier() const override { return _res.programAddress; }

private:
    bool initWithDevice(Device& device, uint64_t functionCount, FunctionTableStage stage);
    bool allocateMemory(Device& device, uint64_t length);

    std::span<uint64_t> functions_;
};

}  // namespace ZQV
