// What visible and intersection function tables share: 31 buffer slots, an index in one of the device's tables, and
// their entry in the set of the pipeline that made them.
#pragma once

#include "memory/zqva_mempool.h"
#include "platform/travik/resources/resource.h"
#include "programs/function_tables/zqvs_function_table_set.h"
#include "support/zqvs_misuse.h"

#include <nyxel/function_table.h>

namespace ZQV {

/// The value of a buffer slot to which nothing is bound.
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

    /// Takes an index in `pool`, whose entry then names this table. 0 lets the pool choose. False without memory.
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
    Ref<NYQObject> _pipelineState;  ///< Empty in a clone.
    FunctionTableSet<Table>* set_ = nullptr;
    Mempool::RangeAllocation index_;
};

}  // namespace ZQV
