// The free indices of an index pool, as runs. A request takes the low end of the smallest run that fits.
#pragma once

#include <cstdint>
#include <set>
#include <tuple>

namespace ZQV {

class FreeIntervalList {
public:
    struct Interval {
        uint32_t first;
        uint32_t count;

        uint32_t end() const { return first + count; }
        bool operator==(const Interval&) const = default;
    };

    struct IntervalIndexComparator {
        bool operator()(Interval a, Interval b) const { return a.first < b.first; }
    };

    struct IntervalRangeComparator {
        bool operator()(Interval a, Interval b) const {
            return std::tie(a.count, a.first) < std::tie(b.count, b.first);
        }
    };

    using IndexOrder = std::set<Interval, IntervalIndexComparator>;

    /// Frees the indices first..last inclusive, none of which may be free already. Nothing happens when last < first.
    void push(uint32_t first, uint32_t last);
    /// Takes `count` consecutive free indices. Returns the first, or 0 when no run is long enough.
    uint32_t pop(uint32_t count);
    void clear();

    const IndexOrder& intervals() const { return byIndex_; }

private:
    using RangeOrder = std::set<Interval, IntervalRangeComparator>;

    void insert(Interval interval);
    void remove(Interval interval);

    IndexOrder byIndex_;
    RangeOrder byRange_;
    /// The node of the last removed run. The next inserted run reuses it, so that changing a run allocates nothing.
    IndexOrder::node_type spareIndexNode_;
    RangeOrder::node_type spareRangeNode_;
};

}  // namespace ZQV
