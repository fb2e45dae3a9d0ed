// The GPU addresses of a device's memory. They agree with CPU addresses only in the offset within a page.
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
/// Memory in the aperture is below 2^32. It has a second address, which is this much higher.
inline constexpr uint64_t kTravikApertureAlias = uint64_t{1} << 36;

/// Marks a thread of the driver while it calls the application's deallocators.
class TravikDeallocating {
public:
    TravikDeallocating() { onThisThread_ = true; }
    ~TravikDeallocating() { onThisThread_ = false; }
    TravikDeallocating(const TravikDeallocating&) = delete;

    static bool onThisThread() { return onThisThread_; }

private:
    [[gnu::tls_model("initial-exec")]] static constinit thread_local bool onThisThread_;
};

/// While such an object exists, its thread leaves the application's deallocators to the driver's threads. Code that
/// completes work must create one, as the application may hold a lock that its deallocator takes.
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
    /// Makes one of the driver's threads call the deallocators that were put off so far, and then `last`.
    void submit(std::function<void()> last);

private:
    friend class TravikMemory;

    [[gnu::tls_model("initial-exec")]] static constinit thread_local TravikDeallocatorsLater* innermost_;
    TravikDeallocatorsLater* const outer_;
    std::vector<std::function<void()>> calls_;
};

class TravikMemory final : public NYQObject {
public:
    /// Returns zeroed, page-aligned memory, or an empty Ref if there is none.
    static Ref<TravikMemory> allocate(uint64_t size);

    TravikMemory(void* bytes, uint64_t size, NYQDeallocator deallocator);
    ~TravikMemory() override;

    uint8_t* bytes() const { return bytes_; }
    uint64_t size() const { return size_; }
    void setApplicationsDeallocator(NYQDeallocator deallocator) { applicationsDeallocator_ = std::move(deallocator); }

private:
    uint8_t* bytes_;
    uint64_t size_;
    NYQDeallocator deallocator_;  ///< Frees memory that the driver allocated. Null for other memory.
    NYQDeallocator applicationsDeallocator_;
};

/// A range of GPU addresses with contiguous memory, which it keeps alive.
struct TravikMappedRange {
    uint64_t gpuAddress = 0;
    uint64_t size = 0;
    uint8_t* bytes = nullptr;
    uint32_t resourceID = 0;
    Ref<TravikMemory> memory;

    bool contains(uint64_t address) const { return address - gpuAddress < size; }
    /// The part that begins at `address`.
    TravikMappedRange from(uint64_t address) const {
        const uint64_t skipped = address - gpuAddress;
        return {address, size - skipped, bytes + skipped, resourceID, memory};
    }
};

class TravikAddressSpace;

/// A range of GPU addresses with a resource identifier. Its memory can be one block or separate pieces.
class TravikAllocation final : public NYQObject {
public:
    uint32_t resourceID() const { return resourceID_; }
    uint64_t gpuAddress() const { return gpuAddress_; }
    uint64_t size() const { return size_; }
    /// Null if the memory consists of pieces.
    const Ref<TravikMemory>& memory() const { return memory_; }

    /// Maps the memory of `source` at `offset`, in place of what was there.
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
    size_t share_;  ///< Which thread's Share of the address space lists this allocation.
    uint32_t resourceID_ = 0;
    uint64_t gpuAddress_ = 0;
    uint64_t size_ = 0;
    uint64_t reservedStart_ = 0;
    uint64_t reservedSize_ = 0;
    Ref<TravikMemory> memory_;
    Pieces pieces_;  ///< Keyed by GPU address. Guarded by the lock of the Share at `share_`.
};

/// Thread-safe. Each thread has a share of its own: reserved addresses and identifiers, and a list of its allocations.
class TravikAddressSpace final : public NYQObject {
public:
    struct Placement {
        uint64_t alignment = 1;
        uint64_t pinnedAddress = 0;  ///< 0 for any address.
        bool inAperture = false;
    };

    TravikAddressSpace();

    /// Only reserves addresses if `memory` is null. Returns an empty Ref if there is no room at the requested place.
    Ref<TravikAllocation> allocate(uint64_t size, Ref<TravikMemory> memory, const Placement& placement);

    /// The memory from an address to the end of its contiguous range.
    std::optional<TravikMappedRange> resolve(uint64_t gpuAddress) const;
    /// Appends all memory of an allocation. Memory in the aperture appears twice, at both of its GPU addresses.
    void appendMappedRanges(uint32_t resourceID, std::vector<TravikMappedRange>& ranges) const;

    // Lock-free.
    bool isAlive(uint32_t resourceID) const { return resources_.find(resourceID).has_value(); }
    /// Memory in the aperture has two GPU addresses, and this is true for both.
    bool contains(uint32_t resourceID, uint64_t gpuAddress) const;

    /// Remembers a resource's label, for reports about work that uses it after its release.
    void rememberLabel(uint32_t resourceID, std::string label);
    /// Describes a released resource in a report, by its label or its size.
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
        /// The address of the next small allocation. The thread has reserved all addresses up to `endOfAddresses`.
        uint64_t nextAddress = 0;
        uint64_t endOfAddresses = 0;
        /// Start and size of freed address ranges that are not yet available to other threads.
        std::vector<std::pair<uint64_t, uint64_t>> freedAddresses;
        uint32_t nextResourceID = 0;
        uint32_t endOfResourceIDs = 0;
        std::deque<uint32_t> freedResourceIDs;
        std::map<uint64_t, TravikAllocation*> byAddress;
        uint64_t allocatedBytes = 0;
        /// The last released resources, indexed by the low bits of their identifiers.
        std::array<Departed, 256> departed;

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
    /// In address order. Pinned allocations can be anywhere. Others come from `ordinary_` or, on request, `aperture_`.
    RangeAllocator aperture_, belowOrdinary_, ordinary_, aboveOrdinary_;
};

}  // namespace nyxel
