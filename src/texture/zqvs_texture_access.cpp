/*
 * Copies boxes of pixels between a texture's memory and the caller's. writeRegion() and
 * readRegion() differ in the direction they pass to accessRegion(), which validates the region and
 * the caller's memory, checks that the CPU can reach the texture, and picks a copy routine for a
 * compressed, linear or twiddled level. Each routine makes its own further checks, then holds a
 * SurfaceLock while it copies. A failed check is reported and ends the call with false before the
 * lock is taken.
 */
#include "texture/zqvs_texture_access.h"

#include "device/zqvs_device.h"
#include "platform/system/host.h"
#include "support/zqvs_diagnostics.h"
#include "texture/compressed/zqvs_compressed_level.h"

#include <cinttypes>

namespace ZQV {
namespace {

/// The caller's memory that a texture region is copied to or from.
struct ClientImages {
    std::byte* first = nullptr;
    // May be 0 if the region has a single row of blocks, or for PVRTC; validateRegion() enforces
    // this.
    uint64_t bytesPerRow = 0;
    uint64_t bytesPerImage = 0;

    // With bytesPerImage 0 every index gives the same address, which is why validateRegion()
    // accepts 0 only for a depth of 1.
    LinearRows image(uint32_t index) const { return {first + index * bytesPerImage, bytesPerRow}; }
};

/// Whether a row of the region fits into the caller's row pitch. Reports both sizes if not.
bool checkRowPitch(ClientImages client, uint64_t usedBytesPerRow) {
    // A pitch of 0 passes here, since validateRegion() decides when it is allowed. A row of 100
    // pixels of 4 bytes needs 400 bytes, so a pitch of 256 is refused.
    const bool suffices = checkAccess(client.bytesPerRow == 0 || client.bytesPerRow >= usedBytesPerRow,
                                      "bytes_per_row >= used_bytes_per_row");
    if (!suffices) {
        printNotice("ZQV: A row of the region takes %" PRIu64 " bytes, and bytesPerRow is %" PRIu64 "\n",
                    usedBytesPerRow, client.bytesPerRow);
    }
    return suffices;
}

/// Checks the row pitch, then touches each page of the caller's rows, so that none faults while a surface is locked.
bool zqvaAssertBufferIsValid(ClientImages client, uint64_t usedBytesPerRow, uint32_t rows, uint32_t images) {
    // The null check must come before the loops below, which read through the pointer.
    if (!checkRowPitch(client, usedBytesPerRow) || !checkAccess(client.first, "bytes != nullptr")) {
        return false;
    }
    // With a row pitch of 0, all rows have the same address.
    rows = client.bytesPerRow != 0 ? rows : 1;
    for (uint32_t image = 0; image < images; ++image) {
        for (uint32_t row = 0; row < rows; ++row) {
            // Without volatile the compiler could drop these reads, as nothing uses their result.
            const volatile std::byte* first = client.image(image).first + row * client.bytesPerRow;
            for (uint64_t offset = 0; offset < usedBytesPerRow; offset += sys::kPageSize) {
                [[maybe_unused]] const std::byte touched = first[offset];
            }
        }
    }
    return true;
}

/// Whether the region lies inside the texture. If not, reports the sizes of the region and its level.
bool checkRegionInside(const Texture& texture, const TextureRegion& r) {
    // The region's level counts from the view's first level, but levelWidth() and its siblings
    // count from the first level in memory.
    const uint32_t level = texture.viewBaseLevel + r.level;
    const NYQSize size{texture.levelWidth(level), texture.levelHeight(level), texture.levelDepth(level)};
    // The chain stops at the first failure, so one refusal reports one condition. Width and height
    // are rounded up to whole blocks, because the last block of a level may stick out: with 4 x 4
    // blocks and a level 10 pixels wide, the limit is 12, and x = 8 with width = 4 fits. Depth is
    // not rounded.
    const bool inside =
        checkAccess(r.width > 0, "width > 0") && checkAccess(r.height > 0, "height > 0") &&
        checkAccess(r.depth > 0, "depth > 0") &&
        checkAccess(rangeFits(r.x, r.width, roundUp(size.width, texture.block.width)),
                    "(xoffset + width) <= ALIGNGRAN_NPOT(getViewLevelWidth(mipmapLevel), block_width) && \"Region "
                    "width OOB\"") &&
        checkAccess(rangeFits(r.y, r.height, roundUp(size.height, texture.block.height)),
                    "(yoffset + height) <= ALIGNGRAN_NPOT(getViewLevelHeight(mipmapLevel), block_height) && "
                    "\"Region height OOB\"") &&
        checkAccess(rangeFits(r.z, r.depth, size.depth),
                    "(zoffset + depth) <= getViewLevelDepth(mipmapLevel) && \"Region depth OOB\"") &&
        checkAccess(r.slice < texture.sliceCount(), "slice < getNumSlices() && \"Specified slice OOB\"") &&
        checkAccess(r.level < texture.viewLevelCount,
                    "mipmapLevel < getBaseNumMipmapLevels() && \"Specified mipmap level OOB\"");
    if (!inside) {
        printNotice(
            "ZQV: The region is %u x %u x %u at (%u, %u, %u) in level %u of slice %u. Such a level is %u x %u x %u, "
            "and "
            "the texture has %u levels and %u slices\n",
            r.width, r.height, r.depth, r.x, r.y, r.z, r.level, r.slice, texture.levelWidth(level),
            texture.levelHeight(level), texture.levelDepth(level), texture.viewLevelCount, texture.sliceCount());
    }
    return inside;
}

/// The region in blocks, including blocks that it covers only in part.
Rect inBlocks(const TextureRegion& region, BlockSize block) {
    // The origin is rounded down and the size up. With blocks 4 pixels wide, x = 8 and width = 10
    // give block 2 and 3 blocks.
    return {region.x / block.width, region.y / block.height, divideRoundingUp(region.width, block.width),
            divideRoundingUp(region.height, block.height)};
}

// Picks the function that copies the elements, or null if there is none for this layout.
// copyTwiddledRegion() turns null into a refusal, so a new caller must test for it too.
TwiddleFunc chooseKernel(const Texture& texture, CopyDirection direction) {
    if (texture.format->has(TextureFormat::kPVRTC)) {
        return getPVRTCFunc(direction);
    }
    const uint32_t bytes = texture.elementBytes();
    // An interchange tile must hold elements of the same size as the format's: an element of 4
    // bytes needs a tile with 32 bits per element.
    if (texture.hardware.isInterchange() && texture.interchangeTile().bitsPerElement != 8 * bytes) {
        return nullptr;
    }
    return direction == CopyDirection::Write ? getTwiddleFunc(bytes) : getDetwiddleFunc(bytes);
}

constexpr char kNoCodec[] =
    "codec && \"The CPU cannot read or write a texture of this format, shape and compression footprint: "
    "NYQTextureCompressionFootprint lists those that it can\"";
constexpr char kNoKernel[] = "kernel && \"The CPU cannot copy elements of this size\"";

// Runs the checks that all three copy routines rely on. The order matters: the bounds come first
// because they limit how many rows and images are touched at the end, and the rules for zero
// pitches come before the addresses are formed from them. Rows are counted in blocks: with 4 x 4
// blocks of 8 bytes, a region of 10 x 10 pixels has 3 rows of 24 bytes.
bool validateRegion(const Texture& texture, const TextureRegion& r, ClientImages client) {
    if (!checkRegionInside(texture, r)) {
        return false;
    }
    const Rect blocks = inBlocks(r, texture.block);
    // In PVRTC, the caller's blocks lie one behind the other, whatever the pitch.
    return checkAccess(texture.planeCount() != 0, "plane < getNumPlanes() && \"Specified plane OOB\"") &&
           checkAccess(client.bytesPerRow != 0 || blocks.height == 1 || texture.format->has(TextureFormat::kPVRTC),
                       "bytes_per_row != 0 && \"Only a single row can do without\"") &&
           checkAccess(client.bytesPerImage != 0 || r.depth == 1,
                       "bytes_per_image != 0 && \"Only a single image can do without\"") &&
           zqvaAssertBufferIsValid(client, uint64_t{blocks.width} * texture.elementBytes(), blocks.height, r.depth);
}

bool copyLinearRegion(const Texture& texture, CopyDirection direction, const TextureRegion& region,
                      ClientImages client) {
    // With an element size of 0 each row would copy nothing, and the call would still report
    // success.
    if (!checkAccess(texture.elementBytes() != 0, kNoKernel)) {
        return false;
    }
    const uint64_t stride = texture.getStride(0, Texture::View::CPU);
    const uint64_t rowBytes = uint64_t{region.width} * texture.elementBytes();
    // For example, with a stride of 1024 and elements of 4 bytes, the pixel at x = 3, y = 2 lies 2
    // * 1024 + 3 * 4 = 2060 bytes into the slice.
    std::byte* first =
        texture.getCPUPtr(region.slice) + region.y * stride + uint64_t{region.x} * texture.elementBytes();
    const SurfaceLock lock(texture, direction);
    for (uint32_t row = 0; row < region.height; ++row) {
        std::byte* stored = first + row * stride;
        std::byte* linear = client.first + row * client.bytesPerRow;
        direction == CopyDirection::Write ? std::memcpy(stored, linear, rowBytes)
                                          : std::memcpy(linear, stored, rowBytes);
    }
    return true;
}

bool copyCompressedRegion(const Texture& texture, CopyDirection direction, const TextureRegion& region,
                          ClientImages client) {
    const uint32_t level = texture.viewBaseLevel + region.level;
    const std::optional<CompressedLevel> stored =
        describeCompressedLevel(texture, level, *texture.device().partialMacroblockAccessQueue);
    std::byte* headers = texture.getMetadataCPUPtr(region.slice, level);
    // Both results are tested before either is used: the row check below reads the codec, and the
    // loop adds to the header pointer.
    if (!checkAccess(stored.has_value(), kNoCodec) ||
        !checkAccess(headers, "metadata && \"The texture's headers have no CPU mapping\"")) {
        return false;
    }
    // Take the codec's pixel size, since that of the texture's format may not be a whole number of bytes.
    if (!checkRowPitch(client, uint64_t{region.width} * stored->codec.bytesPerPixel())) {
        return false;
    }
    std::byte* data = texture.getCPUPtr(region.slice, level);
    const Rect rect{region.x, region.y, region.width, region.height};
    const SurfaceLock lock(texture, direction);
    for (uint32_t image = 0; image < region.depth; ++image) {
        const uint32_t z = region.z + image;
        // Pixels and headers have different distances between depth slices, so each pointer steps
        // by its own size, but with the same z. Otherwise the pixels would be paired with the
        // headers of another depth slice.
        const CompressedImage planes{
            reinterpret_cast<uint8_t*>(data + z * texture.getMipmapSize(0, Texture::View::CPU)),
            reinterpret_cast<uint8_t*>(headers + z * texture.metadata->plane().getMipmapSize())};
        auto* pixels = reinterpret_cast<uint8_t*>(client.image(image).first);
        direction == CopyDirection::Write ? writeCompressedRegion2D(*stored, planes, rect, pixels, client.bytesPerRow)
                                          : readCompressedRegion2D(*stored, planes, rect, pixels, client.bytesPerRow);
    }
    return true;
}

bool copyTwiddledRegion(const Texture& texture, CopyDirection direction, const TextureRegion& region,
                        ClientImages client) {
    const uint32_t level = texture.viewBaseLevel + region.level;
    const TwiddleFunc kernel = chooseKernel(texture, direction);
    // A null kernel leaves this empty, so the one check below covers both a missing kernel and
    // missing addressing.
    const std::optional<TwiddledAddressing> addressing = kernel ? texture.levelAddressing(level) : std::nullopt;
    // The comparison is >= because a region may be rounded up to whole blocks: a level 2 pixels
    // wide with blocks of 4 is also covered by a width of 4.
    const bool coversLevel = region.x == 0 && region.y == 0 && region.width >= texture.levelWidth(level) &&
                             region.height >= texture.levelHeight(level);
    if (!checkAccess(addressing.has_value(), kNoKernel) ||
        !checkAccess(coversLevel || !texture.format->has(TextureFormat::kPVRTC),
                     "coversLevel && \"A PVRTC level is copied whole\"")) {
        return false;
    }
    std::byte* first = texture.getCPUPtr(region.slice, level);
    const SurfaceLock lock(texture, direction);
    for (uint32_t image = 0; image < region.depth; ++image) {
        // The kernel works in blocks, not pixels, hence the converted region. The depth slice is
        // already part of the address.
        kernel(first + (region.z + image) * texture.getMipmapSize(0, Texture::View::CPU), *addressing,
               client.image(image), inBlocks(region, texture.block));
    }
    return true;
}

bool accessRegion(const Texture& texture, CopyDirection direction, const TextureRegion& region, ClientImages client) {
    if (!validateRegion(texture, region, client) || !checkCPUAccessible(texture)) {
        return false;
    }
    // Asked for the level, not the texture, because initCompression() can count fewer compressed
    // levels than the texture has. It must precede the choice below, whose routines ignore the
    // macroblock headers.
    if (texture.isLevelCompressed(texture.viewBaseLevel + region.level)) {
        return copyCompressedRegion(texture, direction, region, client);
    }
    return texture.hardware.isLinear() ? copyLinearRegion(texture, direction, region, client)
                                       : copyTwiddledRegion(texture, direction, region, client);
}

}  // namespace

void reportAccessAssertion(const char* text) {
    const std::string message = sys::format("ZQV: Texture read/write assertion failed: %s\n", text);
    // The message is passed as an argument, so a percent sign in it is not taken for a format.
    logMessage("%s", message.c_str());
    sys::log(sys::LogLevel::Error, message);
    sys::log(sys::LogLevel::Info, message);
}

// The options are stored because the destructor passes the same ones to the unlock calls. A
// texture can have either surface, both or neither; with neither, the lock does nothing. The
// texture is held by reference and must outlive the lock.
SurfaceLock::SurfaceLock(const Texture& texture, CopyDirection direction)
    : texture_(texture),
      options_(direction == CopyDirection::Read ? PaneoLockOptions::ReadOnly : PaneoLockOptions::ReadWrite) {
    if (texture.surface) {
        PaneoLockPlane(*texture.surface, texture.surfacePlane, options_);
    }
    if (texture.bufferSurface) {
        PaneoLock(*texture.bufferSurface, options_);
    }
}

SurfaceLock::~SurfaceLock() {
    if (texture_.surface) {
        PaneoUnlockPlane(*texture_.surface, texture_.surfacePlane, options_);
    }
    if (texture_.bufferSurface) {
        PaneoUnlock(*texture_.bufferSurface, options_);
    }
}

TextureRegion TextureRegion::from(const NYQRegion& region, uint64_t slice, uint64_t level) {
    // Cutting off the upper bits instead would turn a width of 2^32 + 16 into 16, which could pass
    // the bounds check.
    const auto bounded = [](uint64_t value) { return saturate<uint32_t>(value); };
    const auto& [origin, size] = region;
    return {bounded(origin.x),    bounded(origin.y),   bounded(origin.z), bounded(size.width),
            bounded(size.height), bounded(size.depth), bounded(slice),    bounded(level)};
}

bool Texture::writeRegion(const TextureRegion& region, const void* bytes, uint64_t bytesPerRow,
                          uint64_t bytesPerImage) const {
    return accessRegion(*this, CopyDirection::Write, region,
                        {static_cast<std::byte*>(const_cast<void*>(bytes)), bytesPerRow, bytesPerImage});
}

bool Texture::readRegion(const TextureRegion& region, void* bytes, uint64_t bytesPerRow, uint64_t bytesPerImage) const {
    return accessRegion(*this, CopyDirection::Read, region,
                        {static_cast<std::byte*>(bytes), bytesPerRow, bytesPerImage});
}

std::optional<TwiddledAddressing> Texture::levelAddressing(uint32_t level) const {
    if (hardware.isInterchange()) {
        const InterchangeTiledMemory::MacroblockInfo tile = interchangeTile();
        // The stride is a number of tiles. In a shared surface, it can be more than the texture's width needs.
        return TwiddledAddressing::interchange(tile,
                                               tile.width * narrow<uint32_t>(getStride(0, View::CPU, Units::Hardware)));
    }
    // Without a tile grid, the whole level is addressed as one shape. With one, the shape passed
    // along is the grid's tile, unless the texture is packedNPOT, which takes the level's own
    // addressing shape.
    const std::optional<TileGrid> grid = levelGrid(level);
    if (!grid) {
        return TwiddledAddressing::plain(addressingShape(level));
    }
    return TwiddledAddressing::tiled(*grid, packedNPOT ? addressingShape(level) : grid->tile, elementBytes());
}

}  // namespace ZQV
