// Maps the kernel's resource identifiers to GPU addresses. Lookups are lock-free.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>

namespace nyxel {

/// The low bits of an identifier are an index into the table. The high bits count the earlier resources at this index,
/// so that a released resource's identifier stays invalid for long. Calls of set() and clear() for one index must not
/// overlap.
class TravikResourceTable {
public:
    struct Range {
        uint64_t gpuAddress;
        uint64_t size;
    };

    static constexpr uint32_t kPlaces = 1u << 24;
    /// The next identifier with the same index.
    static constexpr uint32_t successorOf(uint32_t resourceID) { return resourceID + kPlaces; }

    TravikResourceTable() = default;
    TravikResourceTable(const TravikResourceTable&) = delete;
    ~TravikResourceTable() {
        for (const std::atomic<Page*>& page : pages_) {
            delete page.load(std::memory_order_relaxed);
        }
    }

    void set(uint32_t resourceID, Range range) {
        Entry& entry = entryFor(resourceID % kPlaces);
        entry.gpuAddress.store(range.gpuAddress, std::memory_order_release);
        entry.size.store(range.size, std::memory_order_release);
        entry.resourceID.store(resourceID, std::memory_order_release);
    }
    void clear(uint32_t resourceID) {
        const uint32_t place = resourceID % kPlaces;
        if (Page* const page = pages_[place / kPageSize].load(std::memory_order_acquire)) {
            (*page)[place % kPageSize].resourceID.store(0, std::memory_order_release);
        }
    }

    std::optional<Range> find(uint32_t resourceID) const {
        const uint32_t place = resourceID % kPlaces;
        const Page* const page = pages_[place / kPageSize].load(std::memory_order_acquire);
        const Entry* const entry = page ? &(*page)[place % kPageSize] : nullptr;
        if (!entry || resourceID == 0 || entry->resourceID.load(std::memory_order_acquire) != resourceID) {
            return std::nullopt;
        }
        const Range range{entry->gpuAddress.load(std::memory_order_acquire),
                          entry->size.load(std::memory_order_acquire)};
        // The identifier is cleared before the range changes, so the range is valid if the identifier still matches.
        return entry->resourceID.load(std::memory_order_relaxed) == resourceID ? std::optional(range) : std::nullopt;
    }

private:
    static constexpr uint32_t kPageSize = 2048;

    struct Entry {
        std::atomic<uint32_t> resourceID{0};
        std::atomic<uint64_t> gpuAddress{0};
        std::atomic<uint64_t> size{0};
    };
    using Page = std::array<Entry, kPageSize>;

    Entry& entryFor(uint32_t place) {
        std::atomic<Page*>& slot = pages_[place / kPageSize];
        Page* page = slot.load(std::memory_order_acquire);
        if (!page) [[unlikely]] {
            auto* fresh = new Page{};
            if (slot.compare_exchange_strong(page, fresh, std::memory_order_acq_rel)) {
                page = fresh;
            } else {
                delete fresh;
            }
        }
        return (*page)[place % kPageSize];
    }

    std::array<std::atomic<Page*>, kPlaces / kPageSize> pages_{};
};

}  // namespace nyxel
