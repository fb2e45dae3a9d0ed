// Finds out whether GPU work touches the same memory as earlier work, and so needs a barrier.
#pragma once

#include "support/zqvs_base.h"

#include <algorithm>
#include <array>

namespace ZQV {

struct GPUVirtualAddressRange {
    GpuAddress start = 0;
    uint64_t length = 0;

    GpuAddress end() const { return start + length; }
    bool empty() const { return length == 0; }
};

/// An unbalanced binary search tree of address ranges, in a fixed array.
template <uint16_t Capacity>
class RangeTree {
public:
    bool empty() const { return count_ == 0; }
    void clear() { count_ = 0; }

    bool overlaps(GPUVirtualAddressRange range) const { return !empty() && nodes_[descend(range)].overlaps(range); }

    /// Adds a range. Returns false, with nothing changed, if it overlaps one in the tree or the tree is full.
    bool insert(GPUVirtualAddressRange range) { return add(range, false); }
    /// Adds a range. If it overlaps a range in the tree, widens that one instead. Returns false if the tree is full.
    bool merge(GPUVirtualAddressRange range) { return add(range, true); }

private:
    /// Child index 0 means no child, as node 0 is the root.
    struct Node {
        GpuAddress start;
        GpuAddress end;
        std::array<uint16_t, 2> children;

        bool overlaps(GPUVirtualAddressRange range) const { return start < range.end() && end > range.start; }
        size_t sideOf(GPUVirtualAddressRange range) const { return range.start >= start; }
    };

    /// The first node that overlaps the range, or else the node that would become its parent.
    uint16_t descend(GPUVirtualAddressRange range) const {
        for (uint16_t index = 0;;) {
            const Node& node = nodes_[index];
            if (node.overlaps(range) || node.children[node.sideOf(range)] == 0) {
                return index;
            }
            index = node.children[node.sideOf(range)];
        }
    }

    bool add(GPUVirtualAddressRange range, bool mayOverlap) {
        if (!empty()) {
            Node& node = nodes_[descend(range)];
            if (node.overlaps(range) && !mayOverlap) {
                return false;
            }
            if (node.start <= range.end() && range.start <= node.end) {
                node.start = std::min(node.start, range.start);
                node.end = std::max(node.end, range.end());
                return true;
            }
            if (count_ == Capacity) {
                return false;
            }
            node.children[node.sideOf(range)] = count_;
        }
        nodes_[count_++] = {range.start, range.end(), {}};
        return true;
    }

    uint16_t count_ = 0;
    std::array<Node, Capacity> nodes_;
};

namespace BlitUtil {

/// The memory that blits have read and written since the last barrier.
class ResourceOverlappingTracker {
public:
    using Range = GPUVirtualAddressRange;

    /// Records a blit. Returns true if it needs a barrier before it. The earlier blits are then forgotten.
    bool checkDependentBlits(Range read, Range write, Range secondRead = {}, Range secondWrite = {}) {
        if (addWrite(write) && addRead(read) && addWrite(secondWrite) && addRead(secondRead)) [[likely]] {
            return false;
        }
        clear();
        restart(writes_, write, secondWrite);
        restart(reads_, read, secondRead);
        return true;
    }

    bool hasWrites() const { return !writes_.empty(); }
    void clear() {
        reads_.clear();
        writes_.clear();
    }

private:
    using Ranges = RangeTree<96>;

    bool addWrite(Range range) { return range.empty() || (writes_.insert(range) && !reads_.overlaps(range)); }
    bool addRead(Range range) { return range.empty() || (reads_.merge(range) && !writes_.overlaps(range)); }

    static void restart(Ranges& ranges, Range first, Range second) {
        for (const Range range : {first, second}) {
            if (!range.empty()) {
                ranges.merge(range);
            }
        }
    }

    Ranges reads_;
    Ranges writes_;
};

}  // namespace BlitUtil
}  // namespace ZQV
