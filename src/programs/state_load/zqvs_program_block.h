// A block of a driver heap that belongs to a program. A copy is a new block of the same heap with the same bytes; a
// program that only reads another's block borrows it.
#pragma once

#include "memory/zqvs_heap.h"

#include <algorithm>
#include <span>

namespace ZQV {

class ProgramBlock {
public:
    ProgramBlock() = default;

    /// A size of 0 gives no block. The bytes are whatever the block's last owner left.
    ProgramBlock(HeapSet& heaps, Heap& heap, size_t size)
        : apertureOffset_(size != 0 && &heap == &heaps.indirectCode ? HeapSet::kApertureOffset : 0) {
        if (size != 0) {
            allocation_ = heap.allocateImpl(size);
        }
    }
    ProgramBlock(HeapSet& heaps, Heap& heap, std::span<const uint8_t> contents)
        : ProgramBlock(heaps, heap, contents.size()) {
        std::ranges::copy(contents, data());
    }

    ProgramBlock(const ProgramBlock& other) : apertureOffset_(other.apertureOffset_) {
        if (other) {
            allocation_ = other.allocation_.heap()->allocateImpl(other.size());
        }
        std::ranges::copy(other.bytes(), data());
    }
    ProgramBlock(ProgramBlock&&) = default;

    /// The same block. This one must outlive the borrower.
    ProgramBlock borrow() const {
        ProgramBlock borrower;
        borrower.allocation_ = allocation_.borrow();
        borrower.apertureOffset_ = apertureOffset_;
        return borrower;
    }

    ProgramBlock& operator=(ProgramBlock&&) = default;

    explicit operator bool() const { return static_cast<bool>(allocation_); }
    /// As programs see it: in the indirect code heap, through the aperture. 0 without a block.
    GpuAddress address() const { return allocation_.gpuAddress() + apertureOffset_; }
    /// As the control stream sees it.
    GpuAddress heapAddress() const { return allocation_.gpuAddress(); }
    uint8_t* data() const { return allocation_.cpuAddress<uint8_t>(); }
    uint32_t size() const { return narrow<uint32_t>(allocation_.size()); }
    std::span<uint8_t> bytes() const { return {data(), size()}; }
    TravikNyxelResource* resource() const { return allocation_.resource(); }

    void clear() { std::ranges::fill(bytes(), 0); }

private:
    HeapAllocation allocation_;
    GpuAddress apertureOffset_ = 0;
};

}  // namespace ZQV
