// The base of visible and intersection function tables: their buffer slots, their resource index and their pipeline.
#pragma once

#include "memory/zqva_mempool.h"
#include "platform/travik/resources/resource.h"
#include "programs/function_tables/zqvs_function_table_set.h"
#include "support/zqvs_misuse.h"

#include <nyxel/function_table.h>

namespace ZQV {

/// Not an address, but a marker for the buffer slots of a function table to which nothing is bound.
inline constexpr GpuAddress kUnboundTableBuffer = 0x1166BB00;

using TableBufferSlots = std::array<GpuAddress, NYQFunctionTable::kBufferSlots>;

template <class Interface, class Table>
class FunctionTableBase : public TravikResource<Interface> {
public:
    uint64_t resourceIndex() const final { return index_.first(); }

    void setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) final {
        setBufferSlot(index, buffer ? buffer->res().programAddress + offset : kUnboundTableBuffer);
    }
    uint64_t bufferAddressAtIndex(uint32_t index) const final {
        const GpuAddress address = index < bufferSlots_->size() ? (*bufferSlots_)[index] : 0;
        return address != kUnboundTableBuffer ? address : 0;
    }

    FunctionTableStage stage() const { return stage_; }

protected:
    ~FunctionTableBase() override {
        if (set_) {
            set_->remove(index_.first());
        }
    }

    void setBufferSlot(uint32_t index, uint64_t value, const char* call = __builtin_FUNCTION()) {
        if (checkIndex(index, bufferSlots_->size(), "buffer slots", call)) {
            (*bufferSlots_)[index] = value;
        }
    }

    /// Writes uniqueIdentifier() to entry `index` of `pool`. For 0, the pool chooses the entry. False without memory.
    bool publishIn(Mempool& pool, uint32_t index) {
        index_ = Mempool::RangeAllocation(pool, 1, index);
        if (index_) {
            index_.write(this->uniqueIdentifier());
        }
        return static_cast<bool>(index_);
    }

    /// Adds the table to `set`, and holds `pipeline`, which keeps the set alive.
    void registerWith(Ref<NYQObject> pipeline, FunctionTableSet<Table>& set) {
        _pipelineState = std::move(pipeline);
        set_ = &set;
        set.insert(index_.first(), static_cast<Table&>(*this));
    }

    TableBufferSlots* bufferSlots_ = nullptr;
    FunctionTableStage stage_ = FunctionTableStage::Compute;

private:
    Ref<NYQObject> _pipelineState;  ///< Keeps `set_` alive. Both are null in a table that clone() made.
    FunctionTableSet<Table>* set_ = nullptr;
    Mempool::RangeAllocation index_;
};

}  // namespace ZQV
