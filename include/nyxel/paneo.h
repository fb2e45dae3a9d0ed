// Shared surfaces: images in memory that the GPU, the CPU and other hardware blocks use together. A device makes
// textures and buffers over them.
#pragma once

#include <nyxel/ref.h>

#include <array>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include <nyxel/macros_aside.inc>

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
    std::vector<PaneoPlaneDescriptor> planes{};
    uint32_t sliceCount = 1;
    uint32_t pixelFormat = 0;  ///< Four characters, the first in the high byte.
    PaneoCacheMode cacheMode = PaneoCacheMode::Default;
    PaneoYCbCrMatrix matrix = PaneoYCbCrMatrix::Unspecified;
    std::optional<PaneoBulkAttachments> attachments{};
    bool displayTiled = false;  ///< Cut into the display's tiles, which the GPU cannot address.
    PaneoProperties properties{};
};

/// Only PaneoCreate() makes one.
class PaneoSurface : public NYQObject {
protected:
    PaneoSurface() = default;
};

/// A surface takes its whole geometry from its creator. Empty without a slice, for a tile of fewer than 4 or more than
/// 255 pixels either way, and when there is not enough memory.
Ref<PaneoSurface> PaneoCreate(PaneoDescriptor descriptor);

uint64_t PaneoGetAllocSize(const PaneoSurface& surface);
/// In the surface's first slice.
std::byte* PaneoGetBaseAddressOfPlane(const PaneoSurface& surface, uint32_t plane);

// The CPU uses the memory only between a lock and its unlock. Locks are counted, and do not exclude each other.
void PaneoLock(const PaneoSurface& surface, PaneoLockOptions options);
void PaneoUnlock(const PaneoSurface& surface, PaneoLockOptions options);

}  // namespace nyxel

#include <nyxel/macros_back.inc>
