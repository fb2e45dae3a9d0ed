// The free indices of an index pool, as runs. Neighbouring runs merge, and a request takes the low end of the smallest
// run that fits. Every operation is logarithmic in the number of runs.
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

    /// Frees first..last inclusive, none of which may be free already. Nothing happens when last < first.
    void push(uint32_t first, uint32_t last);
    /// The first index of `count` consecutive ones, or 0 when no run is long enough.
    uint32_t pop(uint32_t count);
    void clear();

    const IndexOrder& intervals() const { return byIndex_; }

private:
    using RangeOrder = std::set<Interval, IntervalRangeComparator>;

    void insert(Interval interval);
    void remove(Interval interval);

    IndexOrder byIndex_;
    RangeOrder byRange_;
    /// The nodes of the run removed last serve the next one inserted, so shortening or extending allocates nothing.
    IndexOrder::node_type spareIndexNode_;
    RangeOrder::node_type spareRangeNode_;
};

}  // namespace ZQV
