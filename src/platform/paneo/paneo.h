// The service for surfaces that processes share. Reports an invalid plane or slice index, and uses 0 instead.
#pragma once

#include <nyxel/paneo.h>

#include <memory>
#include <mutex>

namespace nyxel {

struct PaneoLockEvent {
    enum Kind { kLock, kUnlock } kind;
    std::optional<uint32_t> plane;  ///< Empty for the whole surface.
    PaneoLockOptions options;
    bool operator==(const PaneoLockEvent&) const = default;
};

/// A surface in memory. Each slice holds all planes, which begin at multiples of the page size.
class PaneoImage final : public PaneoSurface {
public:
    static PaneoImage& of(PaneoSurface& surface) { return static_cast<PaneoImage&>(surface); }
    static const PaneoImage& of(const PaneoSurface& surface) { return static_cast<const PaneoImage&>(surface); }

    explicit PaneoImage(PaneoDescriptor descriptor);

    /// False if the size overflows or there is not enough memory. The surface is then unusable.
    bool hasMemory() const { return memory_ != nullptr; }
    const PaneoDescriptor& descriptor() const { return descriptor_; }
    const PaneoPlaneDescriptor& plane(uint32_t index) const { return descriptor_.planes[checkedPlane(index)]; }
    uint64_t allocSize() const { return allocSize_; }
    std::byte* dataRegion(uint32_t slice, uint32_t plane) const;

    void changeLock(const PaneoLockEvent& event) const;
    /// Records all locks and unlocks from now on, for takeLockEvents().
    void recordLocks();
    std::vector<PaneoLockEvent> takeLockEvents();

private:
    struct FreeMemory {
        void operator()(std::byte* memory) const;
    };

    uint32_t checkedPlane(uint32_t index) const;

    PaneoDescriptor descriptor_;
    std::vector<uint64_t> planeOffsets_;
    uint64_t sliceBytes_ = 0;
    uint64_t allocSize_ = 0;
    std::unique_ptr<std::byte, FreeMemory> memory_;

    mutable std::mutex lockState_;
    /// How many read-write and read-only locks are held on each plane and, in the last element, on the whole surface.
    mutable std::vector<std::array<uint32_t, 2>> lockCounts_;
    mutable std::optional<std::vector<PaneoLockEvent>> lockEvents_;
};

/// Rounds `value` up to whole pages if `property` is kPaneoOffset. Returns the value of any other property unchanged.
uint64_t PaneoAlignProperty(std::string_view property, uint64_t value);

PaneoProperties PaneoCopyCreationProperties(const PaneoSurface& surface);
uint32_t PaneoGetPlaneCount(const PaneoSurface& surface);
uint32_t PaneoGetSliceCount(const PaneoSurface& surface);
uint32_t PaneoGetPixelFormat(const PaneoSurface& surface);
PaneoCacheMode PaneoGetCacheMode(const PaneoSurface& surface);
PaneoYCbCrMatrix PaneoGetYCbCrMatrix(const PaneoSurface& surface);
std::optional<PaneoBulkAttachments> PaneoGetBulkAttachments(const PaneoSurface& surface);
bool PaneoIsTiled(const PaneoSurface& surface);

uint32_t PaneoGetHeightOfPlane(const PaneoSurface& surface, uint32_t plane);
uint64_t PaneoGetBytesPerRowOfPlane(const PaneoSurface& surface, uint32_t plane);
PaneoAddressFormat PaneoGetAddressFormatOfPlane(const PaneoSurface& surface, uint32_t plane);
PaneoCompressionType PaneoGetCompressionTypeOfPlane(const PaneoSurface& surface, uint32_t plane);
uint32_t PaneoGetCompressionFootprintOfPlane(const PaneoSurface& surface, uint32_t plane);
uint32_t PaneoGetCompressedTileWidthOfPlane(const PaneoSurface& surface, uint32_t plane);
uint32_t PaneoGetCompressedTileHeightOfPlane(const PaneoSurface& surface, uint32_t plane);
uint32_t PaneoGetWidthInCompressedTilesOfPlane(const PaneoSurface& surface, uint32_t plane);
uint32_t PaneoGetHeightInCompressedTilesOfPlane(const PaneoSurface& surface, uint32_t plane);
uint64_t PaneoGetBytesPerTileDataOfPlane(const PaneoSurface& surface, uint32_t plane);

std::byte* PaneoGetBaseAddressOfCompressedTileHeaderRegionOfPlane(const PaneoSurface& surface, uint32_t plane);
std::byte* PaneoGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(const PaneoSurface& surface, uint32_t slice,
                                                                        uint32_t plane);
std::byte* PaneoGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(const PaneoSurface& surface, uint32_t slice,
                                                                          uint32_t plane);

void PaneoLockPlane(const PaneoSurface& surface, uint32_t plane, PaneoLockOptions options);
void PaneoUnlockPlane(const PaneoSurface& surface, uint32_t plane, PaneoLockOptions options);

}  // namespace nyxel
