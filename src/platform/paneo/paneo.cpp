/*
 * Keeps each surface in one zeroed block of ordinary memory and answers questions about its
 * layout. PaneoCreate refuses unusable descriptors, then the PaneoImage constructor fills in
 * missing sizes, places the planes and allocates. The functions that take a surface cast it to
 * PaneoImage without a check, so it must be one. They read the completed descriptor or derive
 * addresses from the stored offsets. After construction, only the lock counts and the recorded
 * lock events change in the object itself, both under lockState_.
 */
#include "platform/paneo/paneo.h"

#include "platform/system/host.h"
#include "platform/system/log.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace nyxel {
namespace {

using ZQV::CheckedSize;

// Allocation and release must name the same alignment, so both use this constant. It also turns
// the page-aligned plane offsets into page-aligned addresses.
constexpr std::align_val_t kMemoryAlignment{sys::kPageSize};

/// The least width and height of a tile. The driver divides them by up to 4 for multisampling.
constexpr uint32_t kSmallestTileExtent = 4;
constexpr uint32_t kLargestTileExtent = UINT8_MAX;  ///< The driver stores a tile's width and height in a byte each.

// The size of a plane's data if the descriptor gives none. A plane of 100 x 50 pixels in 16 x 16
// tiles has 7 x 4 = 28 tiles, as partial tiles count in full. The tiles are counted even for a
// plane stored in rows, so no plane may have a tile side of 0.
CheckedSize naturalDataBytes(const PaneoPlaneDescriptor& plane) {
    const uint64_t tiles = uint64_t{ZQV::divideRoundingUp(plane.width, plane.tileWidth)} *
                           ZQV::divideRoundingUp(plane.height, plane.tileHeight);
    return plane.bytesPerTileData != 0 ? CheckedSize(tiles) * plane.bytesPerTileData
                                       : CheckedSize(plane.height) * plane.bytesPerRow;
}

}  // namespace

PaneoImage::PaneoImage(PaneoDescriptor descriptor) : descriptor_(std::move(descriptor)) {
    const auto asked = descriptor_.properties.find(kPaneoAllocSize);
    const uint64_t leastSize = asked != descriptor_.properties.end() ? asked->second : 0;
    // A surface without planes gets one row that spans the requested size. The planes are thus
    // never empty, and checkedPlane can fall back to plane 0.
    if (descriptor_.planes.empty()) {
        descriptor_.planes.push_back({.height = 1, .bytesPerRow = leastSize});
    }
    CheckedSize end;
    CheckedSize sliceBytes;
    // Here sliceBytes is the offset of the next plane, and `end` is where the current one stops
    // before padding. A plane holds its data, then the gap, then the headers. With pages of 4096
    // bytes, planes of 5000 and 100 bytes get offsets 0 and 8192, `end` becomes 8292 and
    // sliceBytes 12288.
    for (PaneoPlaneDescriptor& plane : descriptor_.planes) {
        const CheckedSize dataBytes = plane.dataBytes != 0 ? plane.dataBytes : naturalDataBytes(plane);
        // Stored because the header address is computed from it later. The 0 for an overflow is
        // not used, as the total then has no value either.
        plane.dataBytes = dataBytes.value().value_or(0);
        planeOffsets_.push_back(sliceBytes.value().value_or(0));
        end = sliceBytes + dataBytes + plane.headerGap + plane.headerBytes;
        sliceBytes = end.alignedUp(PaneoAlignProperty(kPaneoOffset, 1));
    }
    // The last slice is not padded. In the example above, two slices take 12288 + 8292 = 20580
    // bytes.
    const std::optional<uint64_t> size = (sliceBytes * (descriptor_.sliceCount - 1) + end).value();
    if (!size) {
        // Leaves memory_ null and lockCounts_ empty, so the surface must not be used. PaneoCreate
        // tests hasMemory() for this.
        return;
    }
    sliceBytes_ = sliceBytes.value().value_or(0);
    allocSize_ = std::max(leastSize, *size);
    // With std::nothrow, a failed allocation gives null rather than an exception. A size of 0
    // still gives a pointer, so it does not count as a failure.
    memory_.reset(static_cast<std::byte*>(::operator new(allocSize_, kMemoryAlignment, std::nothrow)));
    if (memory_) {
        std::memset(memory_.get(), 0, allocSize_);
    }
    // The extra element counts the locks on the whole surface.
    lockCounts_.resize(descriptor_.planes.size() + 1);
}

void PaneoImage::FreeMemory::operator()(std::byte* memory) const {
    ::operator delete(memory, kMemoryAlignment);
}

uint32_t PaneoImage::checkedPlane(uint32_t index) const {
    if (index >= descriptor_.planes.size()) {
        sys::reportFailure("Paneo: the surface has no plane %u", index);
        return 0;
    }
    return index;
}

std::byte* PaneoImage::dataRegion(uint32_t slice, uint32_t plane) const {
    if (slice >= descriptor_.sliceCount) {
        sys::reportFailure("Paneo: the surface has no slice %u", slice);
        slice = 0;
    }
    return memory_.get() + slice * sliceBytes_ + planeOffsets_[checkedPlane(plane)];
}

// Only counts locks, and never waits for another holder. An unlock must match its lock in both
// plane and options: PaneoUnlock does not undo PaneoLockPlane. It is const, with mutable state, as
// callers lock const surfaces.
void PaneoImage::changeLock(const PaneoLockEvent& event) const {
    const std::lock_guard guard(lockState_);
    auto& counts = event.plane ? lockCounts_[checkedPlane(*event.plane)] : lockCounts_.back();
    uint32_t& count = counts[ZQV::toUnderlying(event.options)];
    if (event.kind == PaneoLockEvent::kLock) {
        ++count;
    } else if (count != 0) {
        --count;
    } else {
        sys::reportFailure("Paneo: an unlock matches no lock");
    }
    // Unmatched unlocks are recorded too, and an invalid plane index is kept as given, although it
    // is counted under plane 0.
    if (lockEvents_) {
        lockEvents_->push_back(event);
    }
}

void PaneoImage::recordLocks() {
    const std::lock_guard guard(lockState_);
    // A repeated call discards the events not yet taken.
    lockEvents_.emplace();
}

std::vector<PaneoLockEvent> PaneoImage::takeLockEvents() {
    const std::lock_guard guard(lockState_);
    // Leaves an empty list in place, so recording goes on. Without recordLocks() the result is
    // empty.
    return lockEvents_ ? std::exchange(*lockEvents_, {}) : std::vector<PaneoLockEvent>();
}

// Returns null if there are no slices, if a tile side of any plane is outside 4 to 255, or if the
// memory cannot be had. These checks must precede the constructor, which divides by the tile sides
// and subtracts 1 from the slice count.
Ref<PaneoSurface> PaneoCreate(PaneoDescriptor descriptor) {
    const auto lacksTile = [](const PaneoPlaneDescriptor& plane) {
        return std::min(plane.tileWidth, plane.tileHeight) < kSmallestTileExtent ||
               std::max(plane.tileWidth, plane.tileHeight) > kLargestTileExtent;
    };
    if (descriptor.sliceCount == 0 || std::ranges::any_of(descriptor.planes, lacksTile)) {
        return nullptr;
    }
    auto image = makeRef<PaneoImage>(std::move(descriptor));
    return image->hasMemory() ? image : nullptr;
}

uint64_t PaneoAlignProperty(std::string_view property, uint64_t value) {
    return property == kPaneoOffset ? ZQV::alignUp(value, sys::kPageSize) : value;
}

// The constructor leaves the properties alone, so kPaneoAllocSize is the size requested here,
// while PaneoGetAllocSize may return more.
PaneoProperties PaneoCopyCreationProperties(const PaneoSurface& surface) {
    return PaneoImage::of(surface).descriptor().properties;
}

uint64_t PaneoGetAllocSize(const PaneoSurface& surface) {
    return PaneoImage::of(surface).allocSize();
}

// At least 1, even if the descriptor listed no planes.
uint32_t PaneoGetPlaneCount(const PaneoSurface& surface) {
    return static_cast<uint32_t>(PaneoImage::of(surface).descriptor().planes.size());
}

uint32_t PaneoGetSliceCount(const PaneoSurface& surface) {
    return PaneoImage::of(surface).descriptor().sliceCount;
}

uint32_t PaneoGetPixelFormat(const PaneoSurface& surface) {
    return PaneoImage::of(surface).descriptor().pixelFormat;
}

PaneoCacheMode PaneoGetCacheMode(const PaneoSurface& surface) {
    return PaneoImage::of(surface).descriptor().cacheMode;
}

PaneoYCbCrMatrix PaneoGetYCbCrMatrix(const PaneoSurface& surface) {
    return PaneoImage::of(surface).descriptor().matrix;
}

std::optional<PaneoBulkAttachments> PaneoGetBulkAttachments(const PaneoSurface& surface) {
    return PaneoImage::of(surface).descriptor().attachments;
}

bool PaneoIsTiled(const PaneoSurface& surface) {
    return PaneoImage::of(surface).descriptor().displayTiled;
}

uint32_t PaneoGetHeightOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return PaneoImage::of(surface).plane(plane).height;
}

uint64_t PaneoGetBytesPerRowOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return PaneoImage::of(surface).plane(plane).bytesPerRow;
}

PaneoAddressFormat PaneoGetAddressFormatOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return PaneoImage::of(surface).plane(plane).addressFormat;
}

PaneoCompressionType PaneoGetCompressionTypeOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return PaneoImage::of(surface).plane(plane).compressionType;
}

uint32_t PaneoGetCompressionFootprintOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return PaneoImage::of(surface).plane(plane).compressionFootprint;
}

uint32_t PaneoGetCompressedTileWidthOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return PaneoImage::of(surface).plane(plane).tileWidth;
}

uint32_t PaneoGetCompressedTileHeightOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return PaneoImage::of(surface).plane(plane).tileHeight;
}

uint64_t PaneoGetBytesPerTileDataOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return PaneoImage::of(surface).plane(plane).bytesPerTileData;
}

uint32_t PaneoGetWidthInCompressedTilesOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return ZQV::divideRoundingUp(PaneoImage::of(surface).plane(plane).width,
                                 PaneoImage::of(surface).plane(plane).tileWidth);
}

uint32_t PaneoGetHeightInCompressedTilesOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return ZQV::divideRoundingUp(PaneoImage::of(surface).plane(plane).height,
                                 PaneoImage::of(surface).plane(plane).tileHeight);
}

// For a tiled plane this is the tile data, not the headers, which come after it.
std::byte* PaneoGetBaseAddressOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return PaneoImage::of(surface).dataRegion(0, plane);
}

std::byte* PaneoGetBaseAddressOfCompressedTileHeaderRegionOfPlane(const PaneoSurface& surface, uint32_t plane) {
    return PaneoGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(surface, 0, plane);
}

std::byte* PaneoGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(const PaneoSurface& surface, uint32_t slice,
                                                                        uint32_t plane) {
    return PaneoImage::of(surface).dataRegion(slice, plane);
}

std::byte* PaneoGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(const PaneoSurface& surface, uint32_t slice,
                                                                          uint32_t plane) {
    // With 5000 bytes of data and a gap of 24, the headers begin 5024 bytes into the plane. All
    // three lookups replace an invalid plane by 0, so the parts of the sum agree.
    return PaneoImage::of(surface).dataRegion(slice, plane) + PaneoImage::of(surface).plane(plane).dataBytes +
           PaneoImage::of(surface).plane(plane).headerGap;
}

void PaneoLock(const PaneoSurface& surface, PaneoLockOptions options) {
    PaneoImage::of(surface).changeLock({PaneoLockEvent::kLock, std::nullopt, options});
}

void PaneoLockPlane(const PaneoSurface& surface, uint32_t plane, PaneoLockOptions options) {
    PaneoImage::of(surface).changeLock({PaneoLockEvent::kLock, plane, options});
}

void PaneoUnlock(const PaneoSurface& surface, PaneoLockOptions options) {
    PaneoImage::of(surface).changeLock({PaneoLockEvent::kUnlock, std::nullopt, options});
}

void PaneoUnlockPlane(const PaneoSurface& surface, uint32_t plane, PaneoLockOptions options) {
    PaneoImage::of(surface).changeLock({PaneoLockEvent::kUnlock, plane, options});
}

}  // namespace nyxel
