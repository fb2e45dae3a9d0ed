#include "platform/travik/memory/mapped_memory.h"

#include "platform/system/delayed_action.h"
#include "platform/system/fork.h"
#include "platform/system/per_thread.h"
#include "platform/travik/memory/host_memory.h"
#include "platform/travik/memory/touched_pages.h"
#include "support/zqvs_math.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif
#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <optional>
#include <ranges>

namespace nyxel {
namespace {

/// Mappings that are larger than this use huge pages if the host has them, which saves TLB misses.
constexpr uint64_t kLargeMemorySize = 8 * ZQV::MiB;
/// Smaller freed mappings are cleared whole before their next use, as finding the written pages would take longer.
constexpr uint64_t kSmallMemorySize = 512 * ZQV::KiB;
constexpr uint64_t kMappedAtOnce = 16 * ZQV::MiB;
/// A thread may keep this much freed memory in mappings below kSmallMemorySize, and as much again in larger ones.
constexpr uint64_t kMostKeptPerThread = 64 * ZQV::MiB;
constexpr std::chrono::milliseconds kSurplusLasts{500};
constexpr uint64_t kSmallestStep = 16 * ZQV::KiB;
constexpr uint64_t kLargestStep = 16 * ZQV::MiB;

/// Rounds sizes up, so that freed memory fits more requests. This costs only addresses. Small sizes become an odd
/// number of pages, since pieces that begin at multiples of a power of two would compete for cache lines.
uint64_t mappedSize(uint64_t size) {
    const uint64_t mapped =
        ZQV::alignUp(std::max(size, kSmallestStep), std::clamp(std::bit_floor(size) / 4, kSmallestStep, kLargestStep));
    return mapped < kSmallMemorySize ? mapped | kSmallestStep : mapped;
}

/// What it costs to keep a freed mapping, in bytes. Addresses count too, as a process may be limited in them.
uint64_t costOf(uint64_t size, uint64_t touchedBytes) {
    return touchedBytes + size / 8;
}

/// Makes the address sanitizer report any use of freed memory that is kept for reuse.
void setInUse([[maybe_unused]] std::span<uint8_t> memory, [[maybe_unused]] bool isInUse) {
#ifdef __SANITIZE_ADDRESS__
    (isInUse ? __asan_unpoison_memory_region : __asan_poison_memory_region)(memory.data(), memory.size());
#endif
}

/// Freed mappings of one size. The one that was freed last is at the end.
struct Mappings {
    struct Each {
        uint8_t* memory;
        uint64_t cost;
    };

    std::vector<Each> all;
    uint64_t cost = 0;
    size_t unused = 0;  ///< How many mappings, from the start of `all`, were not reused since the last takeUnused().
};
using MappingsBySize = std::map<uint64_t, Mappings>;

/// The freed memory that a thread keeps for reuse.
class Kept {
public:
    uint8_t* take(uint64_t size) {
        const auto found = bySize_.find(size);
        if (found == bySize_.end() || found->second.all.empty()) {
            return nullptr;
        }
        // Take the mapping that was freed last, so that the oldest stay unused and can return to the host.
        Mappings& mappings = found->second;
        const Mappings::Each last = mappings.all.back();
        mappings.all.pop_back();
        mappings.unused = std::min(mappings.unused, mappings.all.size());
        mappings.cost -= last.cost;
        costOfAll(size) -= last.cost;
        return last.memory;
    }

    void keep(uint64_t size, Mappings::Each mapping) {
        Mappings& mappings = bySize_[size];
        mappings.all.push_back(mapping);
        mappings.cost += mapping.cost;
        costOfAll(size) += mapping.cost;
    }

    bool hasTooMuchSmallMemory() const { return costOfSmall_ > kMostKeptPerThread; }
    /// Moves mappings of at least kSmallMemorySize to `surplus`, until the rest of them costs at most
    /// kMostKeptPerThread.
    void takeSurplus(MappingsBySize& surplus) {
        while (costOfOther_ > kMostKeptPerThread) {
            const auto most = std::max_element(
                bySize_.lower_bound(kSmallMemorySize), bySize_.end(),
                [](const auto& one, const auto& other) { return one.second.cost < other.second.cost; });
            moveOldest(*most, (most->second.all.size() + 1) / 2, surplus);
        }
    }

    /// Moves to `unused` the mappings smaller than `endOfSizes` that were not reused since the last takeUnused().
    void takeUnused(MappingsBySize& unused, uint64_t endOfSizes = UINT64_MAX) {
        for (auto& each : std::ranges::subrange(bySize_.begin(), bySize_.lower_bound(endOfSizes))) {
            moveOldest(each, each.second.unused, unused);
            each.second.unused = each.second.all.size();
        }
    }

    void takeAll(MappingsBySize& all) {
        costOfSmall_ = costOfOther_ = 0;
        all.swap(bySize_);
    }

private:
    uint64_t& costOfAll(uint64_t size) { return size < kSmallMemorySize ? costOfSmall_ : costOfOther_; }

    void moveOldest(MappingsBySize::value_type& from, size_t count, MappingsBySize& to) {
        if (count == 0) {
            return;
        }
        auto& [size, mappings] = from;
        const auto end = mappings.all.begin() + static_cast<ptrdiff_t>(count);
        std::vector<Mappings::Each>& others = to[size].all;
        others.insert(others.end(), mappings.all.begin(), end);
        std::for_each(mappings.all.begin(), end, [&](const Mappings::Each& each) {
            mappings.cost -= each.cost;
            costOfAll(size) -= each.cost;
        });
        mappings.all.erase(mappings.all.begin(), end);
        mappings.unused -= std::min(mappings.unused, count);
    }

    MappingsBySize bySize_;
    uint64_t costOfSmall_ = 0;
    uint64_t costOfOther_ = 0;
};

using KeptByThreads = sys::PerThread<Kept, sys::ProcessLock<sys::UnfairLock>>;

KeptByThreads& keptMemory() {
    return sys::onlyOne<KeptByThreads>();
}

struct HostMemory {
    TravikHostMemory small{kMappedAtOnce, 0};
    TravikHostMemory large{0, MADV_HUGEPAGE};

    static HostMemory& shared() { return sys::onlyOne<HostMemory>(); }
    static TravikHostMemory& of(uint64_t size) { return size > kLargeMemorySize ? shared().large : shared().small; }
};

void returnToHost(MappingsBySize mappings) {
    for (auto& [size, each] : mappings) {
        // Sort by address, to return adjacent mappings to the host in one call.
        std::ranges::sort(each.all, {}, &Mappings::Each::memory);
        for (auto first = each.all.begin(); first != each.all.end();) {
            uint8_t* const memory = first->memory;
            uint8_t* end = memory;
            for (; first != each.all.end() && first->memory == end; ++first) {
                end += size;
            }
            setInUse({memory, end}, true);
            HostMemory::of(size).giveBack(memory, end - memory);
        }
    }
}

/// Clears the written pages and returns their size. If `memory` is smaller than kSmallMemorySize, only returns its
/// size, as such memory is cleared when it is reused. Returns nothing if the memory costs too much to keep, or the host
/// can't tell what was written.
std::optional<uint64_t> clearTouchedPages(std::span<uint8_t> memory) {
    if (memory.size() < kSmallMemorySize) {
        return memory.size();
    }
    std::vector<std::span<uint8_t>> runs;
    uint64_t touched = 0;
    const bool isWorthKeeping =
        costOf(memory.size(), 0) <= kMostKeptPerThread && TravikForEachTouchedRun(memory, [&](std::span<uint8_t> run) {
            runs.push_back(run);
            touched += run.size();
            return costOf(memory.size(), touched) <= kMostKeptPerThread;
        });
    if (!isWorthKeeping) {
        return std::nullopt;
    }
    std::ranges::for_each(runs, [](std::span<uint8_t> run) { std::memset(run.data(), 0, run.size()); });
    return touched;
}

template <class Take>
void returnFromAll(Take take) {
    for (size_t place = 0; place < KeptByThreads::kPlaces; ++place) {
        MappingsBySize mappings;
        keptMemory().with(place, [&](Kept& kept) { take(kept, mappings); });
        returnToHost(std::move(mappings));
    }
}

/// After a while, returns to the host the small mappings that were not reused. Large ones stay, as mapping is slow.
void trimSoon() {
    const auto make = [] {
        return sys::DelayedAction(kSurplusLasts, [] {
            returnFromAll([](Kept& kept, MappingsBySize& unused) { kept.takeUnused(unused, kSmallMemorySize); });
            bool isTooMuch = false;
            keptMemory().forEach([&](const Kept& kept) { isTooMuch |= kept.hasTooMuchSmallMemory(); });
            if (isTooMuch) {
                trimSoon();
            }
        });
    };
    sys::onlyOne(make).request();
}

}  // namespace

TravikMapping TravikMapMemory(uint64_t size) {
    const uint64_t mapped = mappedSize(size);
    const auto takeKept = [&](Kept& kept) { return kept.take(mapped); };
    uint8_t* const kept = keptMemory().withOwn(takeKept);
    TravikMapping mapping{kept, size, keptMemory().ownIndex()};
    if (kept) {
        setInUse({kept, mapped}, true);
        std::memset(kept, 0, mapped < kSmallMemorySize ? size : 0);
    } else {
        mapping.memory = HostMemory::of(mapped).take(mapped);
    }
    return mapping;
}

void TravikUnmapMemory(const TravikMapping& mapping) {
    const std::span memory(static_cast<uint8_t*>(mapping.memory), mappedSize(mapping.size));
    const std::optional<uint64_t> touched = clearTouchedPages(memory);
    if (!touched) {
        return HostMemory::of(memory.size()).giveBack(memory.data(), memory.size());
    }
    MappingsBySize surplus;
    bool hasTooMuch = false;
    keptMemory().with(mapping.place, [&](Kept& kept) {
        kept.keep(memory.size(), {memory.data(), costOf(memory.size(), *touched)});
        setInUse(memory, false);
        hasTooMuch = kept.hasTooMuchSmallMemory();
        kept.takeSurplus(surplus);
    });
    if (hasTooMuch) {
        trimSoon();
    }
    returnToHost(std::move(surplus));
}

void TravikTrimMappedMemory(bool all) {
    returnFromAll(
        [=](Kept& kept, MappingsBySize& mappings) { all ? kept.takeAll(mappings) : kept.takeUnused(mappings); });
}

}  // namespace nyxel
