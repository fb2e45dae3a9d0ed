// Tracks which resources are read and written by the encoders that share a concurrent pass. If the latest encoder's
// uses don't conflict with those of earlier encoders, the barrier before its work can be removed.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"
#include "platform/nyxel/key_index.h"
#include "submission/zqvs_resource_usage.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace ZQV {

class ComputeCoalescingResourceTracker {
public:
    void addResource(uint32_t resourceID, ResourceUsage usage) {
        uint32_t position = index_.find(resourceID);
        if (position == KeyIndex::kAbsent) {
            position = narrow<uint32_t>(usages_.size());
            index_.insert(resourceID, position);
            usages_.emplace_back();
        }
        usages_[position].pending |= usage;
    }

    /// Adds the latest encoder's uses of resources to those of earlier encoders.
    void merge() {
        for (Usages& usage : usages_) {
            usage.merged |= std::exchange(usage.pending, 0);
        }
    }

    void eraseSeamUnlessNeeded() {
        const auto conflicts = [](const Usages& usage) {
            return usage.pending != 0 && usage.merged != 0 && ((usage.pending | usage.merged) & kUsageWrite) != 0;
        };
        if (seamBarrier && std::ranges::none_of(usages_, conflicts)) {
            *seamBarrier = CDM::BarrierWord::kEmpty;
        }
    }

    /// The barrier before the latest encoder's work. Null if it can't be removed.
    uint32_t* seamBarrier = nullptr;

private:
    struct Usages {
        ResourceUsage pending = 0;
        ResourceUsage merged = 0;
    };

    KeyIndex index_;
    std::vector<Usages> usages_;
};

}  // namespace ZQV
