#include "platform/travik/memory/mapped_memory.h"

#include "platform/system/fork.h"
#include "platform/system/per_thread.h"
#include "platform/travik/memory/touched_pages.h"
#include "support/zqvs_math.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <thread>

namespace nyxel {
namespace {

/// Above this, memory is mapped in large pages if the host has them, because textures are accessed all over the place.
constexpr uint64_t kLargeMemorySize = 8 * ZQV::MiB;
constexpr uint64_t kMostKeptPerThread = 64 * ZQV::MiB;
constexpr uint64_t kSmallestStep = 64 * ZQV::KiB;
constexpr uint64_t kLargestStep = 16 * ZQV::MiB;

/// Addresses are worth something, too, where a process may have only so many.
uint64_t costOf(uint64_t size, uint64_t touchedBytes) {
    return touchedBytes + size / 8;
}

struct KeptMapping : TravikMapping {
    uint64_t cost() const { return costOf(size, touchedBytes); }

    uint64_t touchedBytes = 0;
    bool isUnused = false;  ///< Since the last trim.
};

struct Kept {
    std::vector<KeptMapping> mappings;  ///< The last that came back is at the end.
    uint64_t cost = 0;
};

using KeptByThreads = sys::PerThread<Kept, sys::ProcessLock<sys::UnfairLock>>;

KeptByThreads& keptMemory() {
    return sys::onlyOne<KeptByThreads>();
}

std::atomic<bool> isAskedFor = false;  ///< By somebody to whom the host has given none.

/// Lives while a thread returns memory that is no longer kept, and not the host's yet.
class Return {
public:
    Return() { ++underWay_; }
    ~Return() { --underWay_; }
    Return(const Return&) = delete;

    static void awaitAll() {
        while (underWay_ != 0) {
            std::this_thread::sleep_for(std::chrono::microseconds(20));  // So that they go on, whatever their priority.
        }
    }

private:
    static inline std::atomic<int> underWay_ = 0;
    static inline const sys::InForkedProcess inForkedProcess_{[] { underWay_ = 0; }};
};

void unmap(const std::vector<KeptMapping>& mappings) {
    for (const TravikMapping& mapping : mappings) {
        munmap(mapping.memory, mapping.size);
    }
}

/// Sizes that hardly differ are one, so that what is kept serves more of them. The rest costs addresses only.
uint64_t mappedSize(uint64_t size) {
    return ZQV::alignUp(size, std::clamp(std::bit_floor(size) / 4, kSmallestStep, kLargestStep));
}

/// Makes the memory as good as new, and returns what that holds of the host's. Nothing when that is too much to keep,
/// or when nobody can tell; then nothing has been cleared in vain.
std::optional<uint64_t> clearTouchedPages(const TravikMapping& mapping) {
    const std::span memory(static_cast<uint8_t*>(mapping.memory), mapping.size);
    std::vector<std::span<uint8_t>> runs;
    uint64_t touched = 0;
    const bool isWorthKeeping =
        costOf(mapping.size, 0) <= kMostKeptPerThread && TravikForEachTouchedRun(memory, [&](std::span<uint8_t> run) {
            runs.push_back(run);
            touched += run.size();
            return costOf(mapping.size, touched) <= kMostKeptPerThread;
        });
    if (!isWorthKeeping) {
        return std::nullopt;
    }
    std::ranges::for_each(runs, [](std::span<uint8_t> run) { std::memset(run.data(), 0, run.size()); });
    return touched;
}

}  // namespace

TravikMapping TravikMapMemory(uint64_t size) {
    TravikMapping mapping{.size = mappedSize(size), .place = keptMemory().ownIndex()};
    keptMemory().withOwn([&](Kept& kept) {
        // The last that came back, so that what nobody needs any more stays unused.
        const auto found = std::find_if(kept.mappings.rbegin(), kept.mappings.rend(),
                                        [&](const KeptMapping& each) { return each.size == mapping.size; });
        if (found != kept.mappings.rend()) {
            mapping.memory = found->memory;
            kept.cost -= found->cost();
            kept.mappings.erase(std::next(found).base());
        }
    });
    const auto mapAnew = [&] {
        void* memory =
            mmap(nullptr, mapping.size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        mapping.memory = memory == MAP_FAILED ? nullptr : memory;
        if (mapping.memory && mapping.size > kLargeMemorySize) {
            madvise(memory, mapping.size, MADV_HUGEPAGE);
        }
    };
    if (!mapping.memory) {
        mapAnew();
    }
    if (!mapping.memory) {
        TravikAskAgainForMemory(mapAnew);
    }
    return mapping;
}

void TravikUnmapMemory(const TravikMapping& mapping) {
    std::vector<KeptMapping> surplus{{mapping}};
    std::optional<Return> others;
    if (const std::optional<uint64_t> touched = clearTouchedPages(mapping)) {
        surplus.back().touchedBytes = *touched;
        keptMemory().with(mapping.place, [&](Kept& kept) {
            if (isAskedFor) {
                return;
            }
            kept.mappings.push_back(surplus.back());
            kept.cost += surplus.back().cost();
            surplus.clear();
            if (kept.cost > kMostKeptPerThread) {
                others.emplace();
            }
            while (kept.cost > kMostKeptPerThread) {
                surplus.push_back(kept.mappings.front());
                kept.cost -= kept.mappings.front().cost();
                kept.mappings.erase(kept.mappings.begin());
            }
        });
    }
    unmap(surplus);
}

void TravikTrimMappedMemory(bool all) {
    const Return unneeded;
    for (size_t place = 0; place < KeptByThreads::kPlaces; ++place) {
        std::vector<KeptMapping> unused;
        keptMemory().with(place, [&](Kept& kept) {
            if (all) {
                kept.cost = 0;
                return unused.swap(kept.mappings);  // Without an allocation, as the host may have nothing to give.
            }
            std::erase_if(kept.mappings, [&](KeptMapping& mapping) {
                if (!std::exchange(mapping.isUnused, true)) {
                    return false;
                }
                unused.push_back(mapping);
                kept.cost -= mapping.cost();
                return true;
            });
        });
        unmap(unused);
    }
}

void TravikAskAgainForMemory(sys::FunctionRef<void()> ask) {
    struct OneAtATime : sys::ProcessLock<std::mutex> {
    };  // Or the first that is done would let others keep memory again.
    const std::lock_guard guard(sys::onlyOne<OneAtATime>());
    isAskedFor = true;
    TravikTrimMappedMemory(true);
    Return::awaitAll();
    ask();
    isAskedFor = false;
}

}  // namespace nyxel
