#include "platform/travik/memory/address_space.h"

#include "platform/system/log.h"
#include "platform/system/work_queue.h"
#include "platform/travik/control.h"
#include "platform/travik/memory/mapped_memory.h"
#include "support/zqvs_math.h"

#include <algorithm>
#include <cinttypes>
#include <cstring>
#include <span>

namespace nyxel {
namespace {

constexpr uint64_t kApertureStart = 16 * ZQV::MiB;
constexpr uint64_t kApertureEnd = 0xE0000000;
constexpr uint64_t kOrdinaryStart = uint64_t{1} << 37;
constexpr uint64_t kOrdinaryEnd = uint64_t{1} << 40;
constexpr uint64_t kAddressLimit = uint64_t{1} << 48;

/// Addresses that are kept for large resources, since small resources may fragment all other addresses over days.
constexpr uint64_t kSpareAddresses = 256 * ZQV::GiB;

/// A thread reserves up to this many bytes of addresses in advance, for allocations of up to a 16th of that size.
constexpr uint64_t kAddressesInAdvance = 256 * ZQV::MiB;
constexpr uint64_t kLeastInAdvance = kAddressesInAdvance / 16;
constexpr uint32_t kResourceIDsInAdvance = 64;
/// A thread leaves this many identifiers of released resources unused if it can, so that commands which still use these
/// resources are noticed.
constexpr size_t kLeastFreedResourceIDs = 128;
/// How many freed address ranges a thread collects before it makes them available to others.
constexpr size_t kMostFreedAddresses = 64;

/// The size of the guard area behind new memory, which reveals overruns. Only tests have one.
uint64_t guardSizeOfFreshMemory() {
    return travikControl().fillFreshMemory ? 256 : 0;
}

/// If the deallocator throws, the process ends and prints the exception's text. This function must not be inlined, as
/// compilers might then call std::terminate() without catching the exception, and the text would be lost.
[[gnu::noinline]] void callOrEnd(const NYQDeallocator& deallocator, void* bytes, uint64_t size) noexcept {
    deallocator(bytes, size);
}

void checkGuard(const void* memory, uint64_t size, uint64_t guardSize) {
    const std::span guard(static_cast<const uint8_t*>(memory) + size, guardSize);
    if (std::ranges::any_of(guard, [](uint8_t byte) { return byte != kTravikFreshMemoryPattern; })) {
        travikControl().reportViolation("the CPU has written behind the end of %" PRIu64 " bytes of GPU memory", size);
    }
}

}  // namespace

Ref<TravikMemory> TravikMemory::allocate(uint64_t size) {
    if (size > kOrdinaryEnd) {
        return nullptr;
    }
    const uint64_t guardSize = guardSizeOfFreshMemory();
    const TravikMapping mapping = TravikMapMemory(size + guardSize);
    if (!mapping.memory) {
        return nullptr;
    }
    std::memset(static_cast<uint8_t*>(mapping.memory) + size, kTravikFreshMemoryPattern, guardSize);
    return makeRef<TravikMemory>(mapping.memory, size,
                                 [guardSize, place = mapping.place](void* bytes, uint64_t length) {
                                     checkGuard(bytes, length, guardSize);
                                     TravikUnmapMemory({bytes, length + guardSize, place});
                                 });
}

TravikMemory::TravikMemory(void* bytes, uint64_t size, NYQDeallocator deallocator)
    : bytes_(static_cast<uint8_t*>(bytes)), size_(size), deallocator_(std::move(deallocator)) {}

TravikMemory::~TravikMemory() {
    if (deallocator_) {
        deallocator_(bytes_, size_);
    }
    if (applicationsDeallocator_) {
        std::function<void()> call = [deallocator = std::move(applicationsDeallocator_), bytes = bytes_, size = size_] {
            callOrEnd(deallocator, bytes, size);
        };
        TravikDeallocatorsLater* const later = TravikDeallocatorsLater::innermost_;
        later ? later->calls_.push_back(std::move(call)) : call();
    }
}

constinit thread_local TravikDeallocatorsLater* TravikDeallocatorsLater::innermost_ = nullptr;
constinit thread_local bool TravikDeallocating::onThisThread_ = false;

void TravikDeallocatorsLater::submit(std::function<void()> last) {
    sys::WorkQueue::global(sys::WorkKind::QueueHandlers)
        .async([calls = std::exchange(calls_, {}), last = std::move(last)]() mutable {
            {
                const TravikDeallocating deallocating;
                for (std::function<void()>& call : calls) {
                    std::exchange(call, nullptr)();
                }
            }
            last();
        });
}

template <class F>
void TravikAllocation::withShare(F&& use) {
    space_->shares_.with(share_, std::forward<F>(use));
}

TravikAllocation::TravikAllocation(TravikAddressSpace& space)
    : heldSpace_(&space), space_(&space), share_(space.shares_.ownIndex()) {}

void TravikAllocation::destroy() {
    const Hold space = std::move(heldSpace_);
    // Released without the Share's lock, as the application's deallocators may run.
    Ref<TravikMemory> memory;
    Pieces pieces;
    space_->resources_.clear(resourceID_);
    withShare([&](TravikAddressSpace::Share& share) {
        share.byAddress.erase(gpuAddress_);
        share.allocatedBytes -= memory_ ? size_ : 0;
        share.departedAt(resourceID_).size = size_;
        memory.swap(memory_);
        pieces.swap(pieces_);
        if (resourceID_ != 0) {
            share.freedResourceIDs.push_back(TravikResourceTable::successorOf(resourceID_));
        }
        if (reservedSize_ != 0) {
            share.freedAddresses.emplace_back(reservedStart_, reservedSize_);
        }
        if (reservedStart_ < kOrdinaryStart || share.freedAddresses.size() >= kMostFreedAddresses) {
            space_->giveBackAddresses(share);
        }
    });
    delete this;
}

void TravikAllocation::map(uint64_t offset, const TravikMappedRange& source) {
    const uint64_t start = gpuAddress_ + offset;
    Pieces replaced;  // Released without the Share's lock, as the application's deallocators may run.
    withShare([&](auto&) {
        replaced = takePieces(start, start + source.size);
        pieces_[start] = {start, source.size, source.bytes, resourceID_, source.memory};
    });
}

void TravikAllocation::unmap(uint64_t offset, uint64_t size) {
    const uint64_t start = gpuAddress_ + offset;
    Pieces removed;  // Released without the Share's lock, as the application's deallocators may run.
    withShare([&](auto&) { removed = takePieces(start, start + size); });
}

TravikAllocation::Pieces TravikAllocation::takePieces(uint64_t start, uint64_t end) {
    for (const uint64_t cut : {start, end}) {
        auto piece = pieces_.lower_bound(cut);
        if (piece != pieces_.begin() && (--piece)->second.contains(cut)) {
            pieces_[cut] = piece->second.from(cut);
            piece->second.size = cut - piece->first;
        }
    }
    Pieces taken;
    for (auto piece = pieces_.lower_bound(start); piece != pieces_.end() && piece->first < end;) {
        taken.insert(taken.end(), pieces_.extract(piece++));
    }
    return taken;
}

TravikAddressSpace::TravikAddressSpace()
    : aperture_(kApertureStart, kApertureEnd, RangeAllocator::Packing::Tight),
      belowOrdinary_(kApertureEnd, kOrdinaryStart),
      ordinary_(kOrdinaryStart, kOrdinaryEnd, RangeAllocator::Packing::Loose, kSpareAddresses),
      aboveOrdinary_(kOrdinaryEnd, kAddressLimit) {
    belowOrdinary_.allocateAt(kTravikApertureAlias + kApertureStart, kApertureEnd - kApertureStart);
}

RangeAllocator& TravikAddressSpace::zoneOf(uint64_t address) {
    if (address < kOrdinaryStart) {
        return address < kApertureEnd ? aperture_ : belowOrdinary_;
    }
    return address < kOrdinaryEnd ? ordinary_ : aboveOrdinary_;
}

bool TravikAddressSpace::reserveInAdvance(Share& share, uint64_t size) {
    const std::lock_guard guard(lock_);
    if (share.nextAddress != share.endOfAddresses) {
        ordinary_.free(share.nextAddress, share.endOfAddresses - share.nextAddress);
        share.nextAddress = share.endOfAddresses;
    }
    auto piece = ordinary_.allocateSome(kLeastInAdvance, kAddressesInAdvance, kTravikPageSize);
    if (!piece) {
        piece = ordinary_.allocateSome(size, kAddressesInAdvance, kTravikPageSize);
    }
    if (piece) {
        share.nextAddress = piece->start;
        share.endOfAddresses = piece->end;
    }
    return piece.has_value();
}

std::optional<uint64_t> TravikAddressSpace::reserveInCommon(uint64_t size, const Placement& placement) {
    const std::lock_guard guard(lock_);
    if (placement.pinnedAddress != 0) {
        const uint64_t start = ZQV::alignDown(placement.pinnedAddress, kTravikPageSize);
        return zoneOf(start).allocateAt(start, size) ? std::optional(start) : std::nullopt;
    }
    return (placement.inAperture ? aperture_ : ordinary_)
        .allocate(size, std::max(placement.alignment, kTravikPageSize));
}

std::optional<uint64_t> TravikAddressSpace::reserve(Share& share, uint64_t size, const Placement& placement) {
    if (placement.pinnedAddress != 0 || placement.inAperture || placement.alignment > kTravikPageSize ||
        size > kLeastInAdvance || (share.endOfAddresses - share.nextAddress < size && !reserveInAdvance(share, size))) {
        return reserveInCommon(size, placement);
    }
    return std::exchange(share.nextAddress, share.nextAddress + size);
}

void TravikAddressSpace::giveBackAddresses(Share& share) {
    const std::lock_guard guard(lock_);
    for (const auto& [start, size] : share.freedAddresses) {
        zoneOf(start).free(start, size);
    }
    share.freedAddresses.clear();
}

/// Takes back the addresses that threads have freed, or reserved in advance but not used.
void TravikAddressSpace::collectAddresses() {
    shares_.forEach([this](Share& share) {
        if (share.nextAddress != share.endOfAddresses) {
            share.freedAddresses.emplace_back(share.nextAddress, share.endOfAddresses - share.nextAddress);
        }
        share.nextAddress = share.endOfAddresses = 0;
        giveBackAddresses(share);
    });
}

/// Returns 0 if there is none left.
uint32_t TravikAddressSpace::newResourceID(Share& share) {
    if (share.freedResourceIDs.size() < kLeastFreedResourceIDs) {
        if (share.nextResourceID == share.endOfResourceIDs) {
            uint32_t first = nextResourceID_.load(std::memory_order_relaxed);
            while (first < TravikResourceTable::kPlaces &&
                   !nextResourceID_.compare_exchange_weak(first, first + kResourceIDsInAdvance)) {
            }
            share.nextResourceID = std::min(first, TravikResourceTable::kPlaces);
            share.endOfResourceIDs = std::min(first + kResourceIDsInAdvance, TravikResourceTable::kPlaces);
        }
        if (share.nextResourceID != share.endOfResourceIDs) {
            return share.nextResourceID++;
        }
    }
    if (share.freedResourceIDs.empty()) {
        return 0;
    }
    const uint32_t resourceID = share.freedResourceIDs.front();
    share.freedResourceIDs.pop_front();
    return resourceID;
}

Ref<TravikAllocation> TravikAddressSpace::allocate(uint64_t size, Ref<TravikMemory> memory,
                                                   const Placement& placement) {
    if (size >= kAddressLimit) {
        return nullptr;
    }
    const bool pinned = placement.pinnedAddress != 0;
    const uint64_t pageOffset =
        (pinned || !memory ? placement.pinnedAddress : reinterpret_cast<uintptr_t>(memory->bytes())) % kTravikPageSize;
    // An empty page follows each unpinned allocation, so that an overrun doesn't hit another one.
    const uint64_t reservedSize =
        ZQV::alignUp(pageOffset + std::max<uint64_t>(size, 1), kTravikPageSize) + (pinned ? 0 : kTravikPageSize);

    auto allocation = Ref<TravikAllocation>::adopt(new TravikAllocation(*this));
    const auto tryAllocate = [&](Share& share) {
        if (allocation->resourceID_ == 0 && (allocation->resourceID_ = newResourceID(share)) == 0) {
            return false;
        }
        const std::optional<uint64_t> start = reserve(share, reservedSize, placement);
        if (!start) {
            return false;
        }
        allocation->gpuAddress_ = *start + pageOffset;
        allocation->reservedStart_ = *start;
        allocation->reservedSize_ = reservedSize;
        share.byAddress.emplace(allocation->gpuAddress_, allocation.get());
        resources_.set(allocation->resourceID_, {allocation->gpuAddress_, size});
        share.allocatedBytes += memory ? size : 0;
        allocation->size_ = size;
        allocation->memory_ = std::move(memory);
        return true;
    };
    if (!shares_.withOwn(tryAllocate)) {
        collectAddresses();
        if (!shares_.withOwn(tryAllocate)) {
            return nullptr;
        }
    }
    return allocation;
}

std::optional<TravikMappedRange> TravikAddressSpace::resolve(uint64_t gpuAddress) const {
    const uint64_t address =
        gpuAddress - kTravikApertureAlias < kApertureEnd ? gpuAddress - kTravikApertureAlias : gpuAddress;
    std::optional<TravikMappedRange> found;
    shares_.forEach([&](const Share& share) {
        const auto after = share.byAddress.upper_bound(address);
        if (found || after == share.byAddress.begin()) {
            return;
        }
        const TravikAllocation& allocation = *std::prev(after)->second;
        TravikMappedRange range;
        if (allocation.memory_) {
            range = allocation.whole();
        } else if (const auto next = allocation.pieces_.upper_bound(address); next != allocation.pieces_.begin()) {
            range = std::prev(next)->second;
        }
        if (range.contains(address)) {
            found = range.from(address);
        }
    });
    return found;
}

void TravikAddressSpace::appendMappedRanges(uint32_t resourceID, std::vector<TravikMappedRange>& ranges) const {
    const std::optional<TravikResourceTable::Range> named = resources_.find(resourceID);
    if (!named) {
        return;
    }
    shares_.forEach([&](const Share& share) {
        const auto found = share.byAddress.find(named->gpuAddress);
        if (found == share.byAddress.end() || found->second->resourceID_ != resourceID) {
            return;
        }
        const TravikAllocation& allocation = *found->second;
        for (const auto& [address, piece] : allocation.pieces_) {
            ranges.push_back(piece);
        }
        if (allocation.memory_) {
            ranges.push_back(allocation.whole());
            if (allocation.gpuAddress_ < kApertureEnd) {
                ranges.emplace_back(allocation.whole()).gpuAddress += kTravikApertureAlias;
            }
        }
    });
}

bool TravikAddressSpace::contains(uint32_t resourceID, uint64_t gpuAddress) const {
    const std::optional<TravikResourceTable::Range> range = resources_.find(resourceID);
    return range &&
           (gpuAddress - range->gpuAddress < range->size ||
            (range->gpuAddress < kApertureEnd && gpuAddress - kTravikApertureAlias - range->gpuAddress < range->size));
}

void TravikAddressSpace::rememberLabel(uint32_t resourceID, std::string label) {
    shares_.withOwn([&](Share& share) { share.departedAt(resourceID).label = std::move(label); });
}

std::string TravikAddressSpace::nameOfDeparted(uint32_t resourceID) const {
    // Searches the records of all threads: the thread that released the resource has its label, but the thread that
    // made it has its size.
    Departed departed;
    shares_.forEach([&](const Share& share) {
        if (const Departed& entry = share.departed[resourceID % share.departed.size()];
            entry.resourceID == resourceID) {
            departed = {resourceID, std::max(departed.size, entry.size),
                        departed.label.empty() ? entry.label : departed.label};
        }
    });
    if (departed.resourceID == 0) {
        return "one that went long ago";
    }
    return departed.label.empty() ? sys::format("one of %" PRIu64 " bytes, without a label", departed.size)
                                  : '"' + departed.label + '"';
}

TravikAddressSpace::Departed& TravikAddressSpace::Share::departedAt(uint32_t resourceID) {
    Departed& entry = departed[resourceID % departed.size()];
    if (entry.resourceID != resourceID) {
        entry = {resourceID, 0, {}};
    }
    return entry;
}

size_t TravikAddressSpace::allocationCount() const {
    size_t count = 0;
    shares_.forEach([&](const Share& share) { count += share.byAddress.size(); });
    return count;
}

uint64_t TravikAddressSpace::allocatedBytes() const {
    uint64_t bytes = 0;
    shares_.forEach([&](const Share& share) { bytes += share.allocatedBytes; });
    return bytes;
}

}  // namespace nyxel
