// GPU memory that a program owns, in one of the driver's heaps. Copying the object copies the memory within that heap.
#pragma once

#include "memory/zqvs_heap.h"

#include <algorithm>
#include <span>

namespace ZQV {

class ProgramBlock {
public:
    ProgramBlock() = default;

    /// The bytes are not initialised. A size of 0 allocates nothing.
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

    /// A reference to the same memory. This object must outlive the reference.
    ProgramBlock borrow() const {
        ProgramBlock borrower;
        borrower.allocation_ = allocation_.borrow();
        borrower.apertureOffset_ = apertureOffset_;
        return borrower;
    }

    ProgramBlock& operator=(ProgramBlock&&) = default;

    explicit operator bool() const { return static_cast<bool>(allocation_); }
    /// The address for programs, which see the indirect code heap through an aperture. 0 without memory.
    GpuAddress address() const { return allocation_.gpuAddress() + apertureOffset_; }
    /// The address for the control stream, which uses no aperture.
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
