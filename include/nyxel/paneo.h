// Shared surfaces: images in memory that the GPU, the CPU and other hardware blocks use together.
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

/// A key of `PaneoDescriptor::properties`: the minimum size of the surface's memory in bytes.
inline constexpr char kPaneoAllocSize[] = "PaneoAllocSize";
inline constexpr char kPaneoOffset[] = "PaneoOffset";

enum class PaneoAddressFormat : uint32_t { Linear = 0, Twiddled = 2, Tiled = 3, Interchange = 5 };

/// The GPU cannot read surfaces with `Display` compression, which is the display hardware's own format.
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
    uint64_t bytesPerRow = 0;  ///< A texture over a linear plane needs a multiple of 16.
    PaneoAddressFormat addressFormat = PaneoAddressFormat::Linear;
    PaneoCompressionType compressionType = PaneoCompressionType::None;
    uint32_t compressionFootprint = 0;
    uint32_t tileWidth = 16;
    uint32_t tileHeight = 16;
    uint64_t bytesPerTileData = 0;
    /// The size of the plane's pixel data. 0: computed from the rows or, if `bytesPerTileData` is set, from the tiles.
    uint64_t dataBytes = 0;
    /// The number of bytes between the pixel data and the compression headers of its tiles.
    uint64_t headerGap = 0;
    uint64_t headerBytes = 0;
};

/// Metadata of a shared surface's image. The driver only uses `chromaLocation`.
struct PaneoBulkAttachments {
    std::array<uint8_t, 61> geometry{};
    uint8_t chromaLocation = 0;
    std::array<uint8_t, 70> color{};
};
static_assert(sizeof(PaneoBulkAttachments) == 132);

struct PaneoDescriptor {
    /// If empty, the surface has one linear plane with a single row, whose size is the property kPaneoAllocSize.
    std::vector<PaneoPlaneDescriptor> planes{};
    uint32_t sliceCount = 1;
    uint32_t pixelFormat = 0;  ///< A four-character code, with the first character in the high byte.
    PaneoCacheMode cacheMode = PaneoCacheMode::Default;
    PaneoYCbCrMatrix matrix = PaneoYCbCrMatrix::Unspecified;
    std::optional<PaneoBulkAttachments> attachments{};
    bool displayTiled = false;  ///< Stored in a tile layout of the display hardware, which the GPU cannot address.
    PaneoProperties properties{};
};

class PaneoSurface : public NYQObject {
protected:
    PaneoSurface() = default;
};

/// Returns an empty Ref if `sliceCount` is 0, if a tile's side is not 4 to 255 pixels long, or if memory runs out.
Ref<PaneoSurface> PaneoCreate(PaneoDescriptor descriptor);

uint64_t PaneoGetAllocSize(const PaneoSurface& surface);
/// The plane's address in the first slice.
std::byte* PaneoGetBaseAddressOfPlane(const PaneoSurface& surface, uint32_t plane);

// The CPU may access a surface only between PaneoLock() and PaneoUnlock(). Locks are counted, and not exclusive.
void PaneoLock(const PaneoSurface& surface, PaneoLockOptions options);
void PaneoUnlock(const PaneoSurface& surface, PaneoLockOptions options);

}  // namespace nyxel

#include <nyxel/macros_back.inc>
