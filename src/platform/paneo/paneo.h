// The shared-surface service: images in memory that the GPU, the CPU and other hardware blocks use together. A
// surface takes its whole geometry from its creator. Asking about a plane or slice that it lacks is reported as a
// failure and answered as for the first one.
#pragma once

#include <nyxel/ref.h>

#include <array>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace nyxel {

using PaneoProperties = std::map<std::string, uint64_t>;

/// The least size of the surface's memory.
inline constexpr char kPaneoAllocSize[] = "PaneoAllocSize";
inline constexpr char kPaneoOffset[] = "PaneoOffset";

enum class PaneoAddressFormat : uint32_t { Linear = 0, Twiddled = 2, Tiled = 3, Interchange = 5 };

/// The GPU cannot read the display's own compression.
enum class PaneoCompressionType : uint32_t { None, Display, GPU, Interchange, InterchangeLossy };

enum class PaneoCacheMode : uint32_t {
    Default = 0,
    Inhibit = 0x100,
    WriteThrough = 0x200,
    Copyback = 0x300,
    WriteCombine = 0x400,
};

enum class PaneoYCbCrMatrix : uint8_t {
    Unspecified = 0,
    HighDefinition = 1,
    Standard = 6,
    HighDefinitionLegacy = 7,
    WideGamut = 9,
    Difference = 11,
    DerivedFromPrimaries = 12,
    Identity = 250,
};

enum class PaneoLockOptions : uint32_t { ReadWrite, ReadOnly };

struct PaneoPlaneDescriptor {
    uint32_t width = 0;
    uint32_t height = 0;
    uint64_t bytesPerRow = 0;
    PaneoAddressFormat addressFormat = PaneoAddressFormat::Linear;
    PaneoCompressionType compressionType = PaneoCompressionType::None;
    uint32_t compressionFootprint = 0;
    uint32_t tileWidth = 16;
    uint32_t tileHeight = 16;
    uint64_t bytesPerTileData = 0;
    /// 0 stands for all rows, or for all tiles where a tile has a size.
    uint64_t dataBytes = 0;
    /// The tile headers start so many bytes after the data.
    uint64_t headerGap = 0;
    uint64_t headerBytes = 0;
};

/// Properties of the image, read as one block.
struct PaneoBulkAttachments {
    std::array<uint8_t, 61> geometry{};
    uint8_t chromaLocation = 0;
    std::array<uint8_t, 70> color{};
};
static_assert(sizeof(PaneoBulkAttachments) == 132);

struct PaneoDescriptor {
    /// None stands for one linear plane of a single row, kPaneoAllocSize bytes long.
    std::vector<PaneoPlaneDescriptor> planes;
    uint32_t sliceCount = 1;
    uint32_t pixelFormat = 0;  ///< Four characters, the first in the high byte.
    PaneoCacheMode cacheMode = PaneoCacheMode::Default;
    PaneoYCbCrMatrix matrix = PaneoYCbCrMatrix::Unspecified;
    std::optional<PaneoBulkAttachments> attachments;
    bool displayTiled = false;  ///< Cut into the display's tiles, which the GPU cannot address.
    PaneoProperties properties;
};

struct PaneoLockEvent {
    enum Kind { kLock, kUnlock } kind;
    std::optional<uint32_t> plane;  ///< Nothing for the whole surface.
    PaneoLockOptions options;
    bool operator==(const PaneoLockEvent&) const = default;
};

/// Each slice holds all planes in turn, and each plane starts at a multiple of the offset alignment.
class PaneoSurface final : public NYQObject {
public:
    explicit PaneoSurface(PaneoDescriptor descriptor);

    const PaneoDescriptor& descriptor() const { return descriptor_; }
    const PaneoPlaneDescriptor& plane(uint32_t index) const { return descriptor_.planes[checkedPlane(index)]; }
    uint64_t allocSize() const { return allocSize_; }
    std::byte* dataRegion(uint32_t slice, uint32_t plane) const;

    /// Locks are counted, and do not exclude each other.
    void changeLock(const PaneoLockEvent& event) const;
    /// Keeps every later lock and unlock for takeLockEvents().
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
    mutable std::vector<std::array<uint32_t, 2>> lockCounts_;  ///< By plane, then the whole surface; by options.
    mutable std::optional<std::vector<PaneoLockEvent>> lockEvents_;
};

/// Empty without a slice, and for a tile of fewer than 4 or more than 255 pixels either way.
Ref<PaneoSurface> PaneoCreate(PaneoDescriptor descriptor);

/// The value rounded up to what the property requires.
uint64_t PaneoAlignProperty(std::string_view property, uint64_t value);

PaneoProperties PaneoCopyCreationProperties(const PaneoSurface& surface);
uint64_t PaneoGetAllocSize(const PaneoSurface& surface);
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

std::byte* PaneoGetBaseAddressOfPlane(const PaneoSurface& surface, uint32_t plane);
std::byte* PaneoGetBaseAddressOfCompressedTileHeaderRegionOfPlane(const PaneoSurface& surface, uint32_t plane);
std::byte* PaneoGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(const PaneoSurface& surface, uint32_t slice,
                                                                        uint32_t plane);
std::byte* PaneoGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(const PaneoSurface& surface, uint32_t slice,
                                                                          uint32_t plane);

void PaneoLock(const PaneoSurface& surface, PaneoLockOptions options);
void PaneoUnlock(const PaneoSurface& surface, PaneoLockOptions options);
void PaneoLockPlane(const PaneoSurface& surface, uint32_t plane, PaneoLockOptions options);
void PaneoUnlockPlane(const PaneoSurface& surface, uint32_t plane, PaneoLockOptions options);

}  // namespace nyxel
