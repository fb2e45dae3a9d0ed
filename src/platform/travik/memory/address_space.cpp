#include "platform/travik/memory/address_space.h"

#include "platform/system/log.h"
#include "platform/travik/control.h"
#include "support/zqvs_math.h"

#include <sys/mman.h>

#include <algorithm>
#include <cinttypes>
#include <cstdlib>
#include <cstring>
#include <span>

namespace nyxel {
namespace {

constexpr uint64_t kApertureStart = 16 * ZQV::MiB;
constexpr uint64_t kApertureEnd = 0xE0000000;
constexpr uint64_t kOrdinaryStart = uint64_t{1} << 37;
constexpr uint64_t kOrdinaryEnd = uint64_t{1} << 40;
constexpr uint64_t kAddressLimit = uint64_t{1} << 48;

/// From this size on memory is mapped, so that pages which nobody touches cost nothing.
constexpr uint64_t kLazyMemorySize = 2 * ZQV::MiB;

/// And from here on in large pages if the host has them, because textures are accessed all over the place.
constexpr uint64_t kLargeMemorySize = 8 * ZQV::MiB;

/// In tests, some bytes lie behind any memory, and must not change. Others pay nothing for them.
uint64_t guardSizeOfFreshMemory() {
    return travikControl().fillFreshMemory ? 256 : 0;
}

void checkGuard(const void* memory, uint64_t size, uint64_t guardSize) {
    const std::span guard(static_cast<const uint8_t*>(memory) + size, guardSize);
    if (std::ranges::any_of(guard, [](uint8_t byte) { return byte != kTravikFreshMemoryPattern; })) {
        travikControl().reportViolation("the CPU has written behind the end of %" PRIu64 " bytes of GPU memory", size);
    }
}

}  // namespace

Ref<TravikMemory> TravikMemory::allocate(uint64_t size) {
    const uint64_t guardSize = guardSizeOfFreshMemory();
    if (size < kLazyMemorySize) {
        void* bytes = nullptr;
        if (posix_memalign(&bytes, kTravikPageSize, std::max<uint64_t>(size + guardSize, 1)) != 0) {
            return nullptr;
        }
        std::memset(bytes, 0, size);
        std::memset(static_cast<uint8_t*>(bytes) + size, kTravikFreshMemoryPattern, guardSize);
        return makeRef<TravikMemory>(bytes, size, [guardSize](void* block, uint64_t length) {
            checkGuard(block, length, guardSize);
            std::free(block);
        });
    }
    if (size > kOrdinaryEnd) {
        return nullptr;
    }
    const uint64_t mappedSize = size + guardSize + kTravikPageSize;
    void* mapping =
        mmap(nullptr, mappedSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapping == MAP_FAILED) {
        return nullptr;
    }
    if (size >= kLargeMemorySize) {
        madvise(mapping, mappedSize, MADV_HUGEPAGE);
    }
    auto* bytes = static_cast<uint8_t*>(mapping) + -reinterpret_cast<uintptr_t>(mapping) % kTravikPageSize;
    std::memset(bytes + size, kTravikFreshMemoryPattern, guardSize);
    return makeRef<TravikMemory>(bytes, size, [=](void* block, uint64_t length) {
        checkGuard(block, length, guardSize);
        munmap(mapping, mappedSize);
    });
}

TravikMemory::TravikMemory(void* bytes, uint64_t size, NYQDeallocator deallocator)
    : bytes_(static_cast<uint8_t*>(bytes)), size_(size), deallocator_(std::move(deallocator)) {}

TravikMemory::~TravikMemory() {
    if (deallocator_) {
        deallocator_(bytes_, size_);
    }
}

TravikAllocation::~TravikAllocation() {
    const std::lock_guard guard(space_->lock_);
    space_->zoneOf(reservedStart_).free(reservedStart_, reservedSize_);
    space_->byAddress_.erase(gpuAddress_);
    space_->byID_.erase(resourceID_);
    space_->allocatedBytes_ -= memory_ ? size_ : 0;
    space_->departedAt(resourceID_).size = size_;
}

void TravikAllocation::map(uint64_t offset, const TravikMappedRange& source) {
    const std::lock_guard guard(space_->lock_);
    const uint64_t start = gpuAddress_ + offset;
    removePieces(start, start + source.size);
    pieces_[start] = {start, source.size, source.bytes, resourceID_, source.memory};
}

void TravikAllocation::unmap(uint64_t offset, uint64_t size) {
    const std::lock_guard guard(space_->lock_);
    removePieces(gpuAddress_ + offset, gpuAddress_ + offset + size);
}

void TravikAllocation::removePieces(uint64_t start, uint64_t end) {
    for (const uint64_t cut : {start, end}) {
        auto piece = pieces_.lower_bound(cut);
        if (piece != pieces_.begin() && (--piece)->second.contains(cut)) {
            pieces_[cut] = piece->second.from(cut);
            piece->second.size = cut - piece->first;
        }
    }
    pieces_.erase(pieces_.lower_bound(start), pieces_.lower_bound(end));
}

TravikAddressSpace::TravikAddressSpace()
    : aperture_(kApertureStart, kApertureEnd),
      belowOrdinary_(kApertureEnd, kOrdinaryStart),
      ordinary_(kOrdinaryStart, kOrdinaryEnd),
      aboveOrdinary_(kOrdinaryEnd, kAddressLimit) {
    belowOrdinary_.allocateAt(kTravikApertureAlias + kApertureStart, kApertureEnd - kApertureStart);
}

RangeAllocator& TravikAddressSpace::zoneOf(uint64_t address) {
    if (address < kOrdinaryStart) {
        return address < kApertureEnd ? aperture_ : belowOrdinary_;
    }
    return address < kOrdinaryEnd ? ordinary_ : aboveOrdinary_;
}

std::optional<uint64_t> TravikAddressSpace::reserve(uint64_t size, const Placement& placement) {
    if (placement.pinnedAddress != 0) {
        const uint64_t start = ZQV::alignDown(placement.pinnedAddress, kTravikPageSize);
        return zoneOf(start).allocateAt(start, size) ? std::optional(start) : std::nullopt;
    }
    return (placement.inAperture ? aperture_ : ordinary_)
        .allocate(size, std::max(placement.alignment, kTravikPageSize));
}

Ref<TravikAllocation> TravikAddressSpace::allocate(uint64_t size, Ref<TravikMemory> memory,
                                                   const Placement& placement) {
    if (size >= kAddressLimit) {
        return nullptr;
    }
    const bool pinned = placement.pinnedAddress != 0;
    const uint64_t pageOffset =
        (pinned || !memory ? placement.pinnedAddress : reinterpret_cast<uintptr_t>(memory->bytes())) % kTravikPageSize;
    // An unpinned allocation is followed by an empty page, so that an overrun reaches nothing.
    const uint64_t reservedSize =
        ZQV::alignUp(pageOffset + std::max<uint64_t>(size, 1), kTravikPageSize) + (pinned ? 0 : kTravikPageSize);

    const std::lock_guard guard(lock_);
    const std::optional<uint64_t> start = reserve(reservedSize, placement);
    if (!start) {
        return nullptr;
    }
    auto allocation = Ref<TravikAllocation>::adopt(new TravikAllocation);
    allocation->space_ = this;
    allocation->resourceID_ = nextResourceID_++;
    allocation->gpuAddress_ = *start + pageOffset;
    allocation->size_ = size;
    allocation->reservedStart_ = *start;
    allocation->reservedSize_ = reservedSize;
    allocatedBytes_ += memory ? size : 0;
    allocation->memory_ = std::move(memory);
    byAddress_[allocation->gpuAddress_] = byID_[allocation->resourceID_] = allocation.get();
    return allocation;
}

std::optional<TravikMappedRange> TravikAddressSpace::resolve(uint64_t gpuAddress) const {
    const uint64_t address =
        gpuAddress - kTravikApertureAlias < kApertureEnd ? gpuAddress - kTravikApertureAlias : gpuAddress;
    const std::lock_guard guard(lock_);
    const auto after = byAddress_.upper_bound(address);
    if (after == byAddress_.begin()) {
        return std::nullopt;
    }
    const TravikAllocation& allocation = *std::prev(after)->second;
    TravikMappedRange range;
    if (allocation.memory_) {
        range = allocation.whole();
    } else if (const auto next = allocation.pieces_.upper_bound(address); next != allocation.pieces_.begin()) {
        range = std::prev(next)->second;
    }
    return range.contains(address) ? std::optional(range.from(address)) : std::nullopt;
}

void TravikAddressSpace::appendMappedRanges(uint32_t resourceID, std::vector<TravikMappedRange>& ranges) const {
    const std::lock_guard guard(lock_);
    const auto found = byID_.find(resourceID);
    if (found == byID_.end()) {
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
}

bool TravikAddressSpace::isAlive(uint32_t resourceID) const {
    const std::lock_guard guard(lock_);
    return byID_.contains(resourceID);
}

void TravikAddressSpace::rememberLabel(uint32_t resourceID, std::string label) {
    const std::lock_guard guard(lock_);
    departedAt(resourceID).label = std::move(label);
}

std::string TravikAddressSpace::nameOfDeparted(uint32_t resourceID) const {
    const std::lock_guard guard(lock_);
    const Departed& entry = departed_[resourceID % departed_.size()];
    if (entry.resourceID != resourceID) {
        return "one that went long ago";
    }
    return entry.label.empty() ? sys::format("one of %" PRIu64 " bytes, without a label", entry.size)
                               : '"' + entry.label + '"';
}

TravikAddressSpace::Departed& TravikAddressSpace::departedAt(uint32_t resourceID) {
    Departed& entry = departed_[resourceID % departed_.size()];
    if (entry.resourceID != resourceID) {
        entry = {resourceID, 0, {}};
    }
    return entry;
}

size_t TravikAddressSpace::allocationCount() const {
    const std::lock_guard guard(lock_);
    return byID_.size();
}

uint64_t TravikAddressSpace::allocatedBytes() const {
    const std::lock_guard guard(lock_);
    return allocatedBytes_;
}

}  // namespace nyxel
