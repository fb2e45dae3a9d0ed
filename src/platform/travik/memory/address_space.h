// The kernel's view of one device's memory: allocations, the GPU addresses they lie at, and the bytes behind them.
// A GPU address agrees with the CPU address of the same byte only within a page.
#pragma once

#include "platform/system/per_thread.h"
#include "platform/system/work_queue.h"
#include "platform/travik/memory/range_allocator.h"
#include "platform/travik/memory/resource_table.h"

#include <nyxel/resource.h>

#include <array>
#include <deque>
#include <map>
#include <string>
#include <vector>

namespace nyxel {

inline constexpr uint64_t kTravikPageSize = 16384;
/// Memory in the aperture lies below 2^32, and is seen a second time this much higher.
inline constexpr uint64_t kTravikApertureAlias = uint64_t{1} << 36;

/// Lives on a thread of the driver's while that calls deallocators of the application's.
class TravikDeallocating {
public:
    TravikDeallocating() { onThisThread_ = true; }
    ~TravikDeallocating() { onThisThread_ = false; }
    TravikDeallocating(const TravikDeallocating&) = delete;

    static bool onThisThread() { return onThisThread_; }

private:
    [[gnu::tls_model("initial-exec")]] static constinit thread_local bool onThisThread_;
};

/// While it lives, deallocators of the application's that the calling thread sets off are put off. They then run on the
/// driver's threads. So whoever completes work has one from the beginning to the end of the call: the application may
/// hold a lock there that its deallocator takes.
class TravikDeallocatorsLater {
public:
    TravikDeallocatorsLater() : outer_(std::exchange(innermost_, this)) {}
    ~TravikDeallocatorsLater() {
        innermost_ = outer_;
        if (hasAny()) [[unlikely]] {
            submit([] {});
        }
    }
    TravikDeallocatorsLater(const TravikDeallocatorsLater&) = delete;

    bool hasAny() const { return !calls_.empty(); }
    /// Those so far, and then `last`.
    void submit(std::function<void()> last);

private:
    friend class TravikMemory;

    [[gnu::tls_model("initial-exec")]] static constinit thread_local TravikDeallocatorsLater* innermost_;
    TravikDeallocatorsLater* const outer_;
    std::vector<std::function<void()>> calls_;
};

class TravikMemory final : public NYQObject {
public:
    /// Page-aligned, zeroed and exactly as long as asked. Empty when the host has no such memory.
    static Ref<TravikMemory> allocate(uint64_t size);

    TravikMemory(void* bytes, uint64_t size, NYQDeallocator deallocator);
    ~TravikMemory() override;

    uint8_t* bytes() const { return bytes_; }
    uint64_t size() const { return size_; }
    void setApplicationsDeallocator(NYQDeallocator deallocator) { applicationsDeallocator_ = std::move(deallocator); }

private:
    uint8_t* bytes_;
    uint64_t size_;
    NYQDeallocator deallocator_;  ///< The driver's, for memory that it has allocated.
    NYQDeallocator applicationsDeallocator_;
};

/// GPU addresses with contiguous memory behind them. The range keeps that memory readable.
struct TravikMappedRange {
    uint64_t gpuAddress = 0;
    uint64_t size = 0;
    uint8_t* bytes = nullptr;
    uint32_t resourceID = 0;
    Ref<TravikMemory> memory;

    bool contains(uint64_t address) const { return address - gpuAddress < size; }
    /// The part from `address` on.
    TravikMappedRange from(uint64_t address) const {
        const uint64_t skipped = address - gpuAddress;
        return {address, size - skipped, bytes + skipped, resourceID, memory};
    }
};

class TravikAddressSpace;

/// What a resource identifier names: a run of GPU addresses, backed whole or piece by piece.
class TravikAllocation final : public NYQObject {
public:
    uint32_t resourceID() const { return resourceID_; }
    uint64_t gpuAddress() const { return gpuAddress_; }
    uint64_t size() const { return size_; }
    /// Null for an allocation that is backed piece by piece.
    const Ref<TravikMemory>& memory() const { return memory_; }

    /// Puts the bytes of `source` behind this allocation's from `offset` on, in place of what was there.
    void map(uint64_t offset, const TravikMappedRange& source);
    void unmap(uint64_t offset, uint64_t size);

private:
    friend class TravikAddressSpace;
    explicit TravikAllocation(TravikAddressSpace& space);
    void destroy() override;

    using Pieces = std::map<uint64_t, TravikMappedRange>;

    template <class F>
    void withShare(F&& use);
    Pieces takePieces(uint64_t start, uint64_t end);
    TravikMappedRange whole() const { return {gpuAddress_, size_, memory_->bytes(), resourceID_, memory_}; }

    Hold heldSpace_;
    TravikAddressSpace* space_;
    size_t share_;  ///< Of the thread that allocated.
    uint32_t resourceID_ = 0;
    uint64_t gpuAddress_ = 0;
    uint64_t size_ = 0;
    uint64_t reservedStart_ = 0;
    uint64_t reservedSize_ = 0;
    Ref<TravikMemory> memory_;
    Pieces pieces_;  ///< By GPU address; guarded by the share's lock.
};

/// Thread-safe. Each thread has a share of its own: addresses and identifiers that it took in advance, and the list of
/// what it has allocated.
class TravikAddressSpace final : public NYQObject {
public:
    struct Placement {
        uint64_t alignment = 1;
        uint64_t pinnedAddress = 0;  ///< 0 lets the kernel choose, between 2^37 and 2^40.
        bool inAperture = false;
    };

    TravikAddressSpace();

    /// Without memory, only the addresses are reserved. Empty when there is no room at the place asked for.
    Ref<TravikAllocation> allocate(uint64_t size, Ref<TravikMemory> memory, const Placement& placement);

    /// What lies at an address and behind it, to the end of its contiguous memory.
    std::optional<TravikMappedRange> resolve(uint64_t gpuAddress) const;
    /// Appends everything that is backed of one allocation, the aperture's second view included.
    void appendMappedRanges(uint32_t resourceID, std::vector<TravikMappedRange>& ranges) const;

    // Neither takes a lock.
    bool isAlive(uint32_t resourceID) const { return resources_.find(resourceID).has_value(); }
    /// The aperture's second view counts, too.
    bool contains(uint32_t resourceID, uint64_t gpuAddress) const;

    /// Notes what the resource at an allocation was called, for the report of work that still names it.
    void rememberLabel(uint32_t resourceID, std::string label);
    /// In words, for a report: the resource's label, or else its size.
    std::string nameOfDeparted(uint32_t resourceID) const;
    size_t allocationCount() const;
    uint64_t allocatedBytes() const;

private:
    friend class TravikAllocation;

    struct Departed {
        uint32_t resourceID = 0;
        uint64_t size = 0;
        std::string label;
    };

    struct Share {
        /// For small allocations, one after the other.
        uint64_t nextAddress = 0;
        uint64_t endOfAddresses = 0;
        /// Addresses to be given back together: where each piece starts, and its size.
        std::vector<std::pair<uint64_t, uint64_t>> freedAddresses;
        uint32_t nextResourceID = 0;
        uint32_t endOfResourceIDs = 0;
        std::deque<uint32_t> freedResourceIDs;
        std::map<uint64_t, TravikAllocation*> byAddress;
        uint64_t allocatedBytes = 0;
        std::array<Departed, 256> departed;  ///< Those that went last, by the low bits of the ID.

        Departed& departedAt(uint32_t resourceID);
    };

    std::optional<uint64_t> reserve(Share& share, uint64_t size, const Placement& placement);
    bool reserveInAdvance(Share& share, uint64_t size);
    std::optional<uint64_t> reserveInCommon(uint64_t size, const Placement& placement);
    uint32_t newResourceID(Share& share);
    void giveBackAddresses(Share& share);
    void collectAddresses();
    RangeAllocator& zoneOf(uint64_t address);

    TravikResourceTable resources_;
    std::atomic<uint32_t> nextResourceID_ = 1;
    mutable sys::PerThread<Share> shares_;

    sys::UnfairLock lock_;
    /// The aperture, which is small and must not be scattered; the addresses between the two others, the ordinary
    /// addresses, and those above them.
    RangeAllocator aperture_, belowOrdinary_, ordinary_, aboveOrdinary_;
};

}  // namespace nyxel
