#include "texture/compressed/zqvs_compressed_region.h"

#include "platform/system/work_queue.h"

namespace ZQV {
namespace {

using VantorCompressionGen2::Compressor;
using VantorCompressionGen2::kMaxMacroblockBytes;

/// The columns or the rows of a macroblock that lie in the region that the CPU reads or writes.
struct MacroblockCut {
    MacroblockCut(uint32_t index, uint32_t size, uint32_t regionStart, uint32_t regionLength, uint32_t levelLength) {
        const uint32_t start = index * size;
        const uint32_t firstCovered = std::max(start, regionStart);
        inMacroblock = firstCovered - start;
        inRegion = firstCovered - regionStart;
        covered = std::min(size - inMacroblock, regionLength - inRegion);
        valid = std::min(size, levelLength - start);
    }

    uint32_t inMacroblock;  ///< The macroblock's first column or row that the CPU accesses.
    uint32_t inRegion;      ///< How many columns or rows the CPU accesses before those of this macroblock.
    uint32_t covered;       ///< How many of the macroblock's columns or rows the CPU accesses.
    uint32_t valid;         ///< How many of the macroblock's columns or rows lie inside the level.
};

struct StoredMacroblock {
    StoredMacroblock(const CompressedLevel& level, CompressedImage image, const MacroblockAddressing::Place& place)
        : headers(image.metadata + place.headerOffset(), level.codec.headerBytes()),
          slot(image.data + place.dataSlotOffset(), level.codec.slotBytes()) {}

    std::span<uint8_t> headers;
    std::span<uint8_t> slot;
};

/// The rows of pixels in the caller's memory. `Byte` is const if they are written to the texture.
template <class Byte>
struct ClientRows {
    Byte* pixels;
    size_t bytesPerRow;
};

using SourceRows = ClientRows<const uint8_t>;
using TargetRows = ClientRows<uint8_t>;

/// The part of a macroblock that the CPU reads or writes.
struct MacroblockPart {
    bool isCutByRegion() const { return columns.covered != columns.valid || rows.covered != rows.valid; }

    MacroblockCut columns;
    MacroblockCut rows;
};

void copyRows(uint8_t* to, size_t toPitch, const uint8_t* from, size_t fromPitch, size_t bytes, uint32_t rows) {
    for (uint32_t row = 0; row < rows; ++row) {
        std::memcpy(to + row * toPitch, from + row * fromPitch, bytes);
    }
}

/// A macroblock decoded on the stack.
class ScratchMacroblock {
public:
    ScratchMacroblock(const Compressor& codec, const MacroblockPart& part, std::span<const uint8_t> headers,
                      std::span<const uint8_t> slot)
        : pitch(codec.macroblockWidth() * codec.bytesPerPixel()),
          coveredBytes(part.columns.covered * codec.bytesPerPixel()),
          firstCovered(pixels + part.rows.inMacroblock * pitch + part.columns.inMacroblock * codec.bytesPerPixel()) {
        codec.decompressMacroblock(pixels, pitch, headers, slot);
    }
    ScratchMacroblock(const ScratchMacroblock&) = delete;

    uint8_t pixels[kMaxMacroblockBytes];
    const size_t pitch;
    const size_t coveredBytes;  ///< How many bytes of each pixel row the CPU reads or writes.
    uint8_t* const firstCovered;
};

/// Gives the codec a macroblock's data slot, or a copy of it if the memory is slow to access in small pieces.
class SlotStaging {
public:
    /// Clears the copy, since all of it is written back, and the stack's old contents must not leak into the texture.
    explicit SlotStaging(const CompressedLevel& level) : isOn_(level.stagesDataSlots) {
        if (isOn_) {
            std::memset(copy_, 0, level.codec.slotBytes());
        }
    }

    std::span<uint8_t> toOverwrite(std::span<uint8_t> slot) { return isOn_ ? std::span(copy_, slot.size()) : slot; }

    std::span<uint8_t> copyIn(std::span<uint8_t> slot) {
        if (isOn_) {
            std::memcpy(copy_, slot.data(), slot.size());
        }
        return toOverwrite(slot);
    }

    void copyBack(std::span<uint8_t> slot) const {
        if (isOn_) {
            std::memcpy(slot.data(), copy_, slot.size());
        }
    }

private:
    bool isOn_;
    uint8_t copy_[kMaxMacroblockBytes];
};

void processPart(const Compressor& codec, const StoredMacroblock& stored, const MacroblockPart& part, SourceRows client,
                 SlotStaging& staging) {
    const std::span<uint8_t> slot = staging.copyIn(stored.slot);
    const auto encode = [&](const uint8_t* pixels, size_t pitch) {
        codec.compressMacroblock(pixels, pitch, part.columns.valid, part.rows.valid, stored.headers, slot);
    };
    if (part.isCutByRegion()) {
        ScratchMacroblock scratch(codec, part, stored.headers, slot);
        copyRows(scratch.firstCovered, scratch.pitch, client.pixels, client.bytesPerRow, scratch.coveredBytes,
                 part.rows.covered);
        encode(scratch.pixels, scratch.pitch);
    } else {
        encode(client.pixels, client.bytesPerRow);
    }
    staging.copyBack(stored.slot);
}

void processPart(const Compressor& codec, const StoredMacroblock& stored, const MacroblockPart& part, TargetRows client,
                 SlotStaging& staging) {
    const ScratchMacroblock scratch(codec, part, stored.headers, staging.copyIn(stored.slot));
    copyRows(client.pixels, client.bytesPerRow, scratch.firstCovered, scratch.pitch, scratch.coveredBytes,
             part.rows.covered);
}

void processWhole(const Compressor& codec, const StoredMacroblock& stored, uintptr_t slotAhead, SourceRows client,
                  SlotStaging& staging) {
    codec.compressMacroblock(client.pixels, client.bytesPerRow, codec.macroblockWidth(), codec.macroblockHeight(),
                             stored.headers, staging.toOverwrite(stored.slot), slotAhead);
    staging.copyBack(stored.slot);
}

void processWhole(const Compressor& codec, const StoredMacroblock& stored, uintptr_t slotAhead, TargetRows client,
                  SlotStaging& staging) {
    codec.decompressMacroblock(client.pixels, client.bytesPerRow, stored.headers, staging.copyIn(stored.slot),
                               slotAhead);
}

/// `client` begins at the region's first pixel.
template <class Byte>
[[gnu::noinline]] void processCutMacroblock(const CompressedLevel& level, CompressedImage image, Rect region,
                                            uint32_t column, uint32_t row, ClientRows<Byte> client,
                                            SlotStaging& staging) {
    const Compressor& codec = level.codec;
    const StoredMacroblock stored(level, image, level.addressing.at(column, row));
    const MacroblockPart part{{column, codec.macroblockWidth(), region.x, region.width, level.width},
                              {row, codec.macroblockHeight(), region.y, region.height, level.height}};
    client.pixels += part.rows.inRegion * client.bytesPerRow + part.columns.inRegion * codec.bytesPerPixel();
    // Another thread may write to the rest of the macroblock, so accesses to a part take turns in a serial queue.
    // That includes the copies that `staging` makes, since headers and data must be read and changed together.
    if (part.isCutByRegion()) {
        level.partialMacroblockAccessQueue->sync([&] { processPart(codec, stored, part, client, staging); });
    } else {
        processPart(codec, stored, part, client, staging);
    }
}

template <class Byte>
void processCompressedRegion2D(const CompressedLevel& level, CompressedImage image, Rect region,
                               ClientRows<Byte> client) {
    if (region.width == 0 || region.height == 0) {
        return;
    }
    const Compressor& codec = level.codec;
    const uint32_t width = codec.macroblockWidth(), height = codec.macroblockHeight();
    const uint32_t endX = region.x + region.width, endY = region.y + region.height;
    SlotStaging staging(level);
    for (uint32_t y = alignDown(region.y, height); y < endY; y += height) {
        // A macroblock's data is prefetched two macroblocks ahead, to be in the cache when it is coded.
        MacroblockAddressing::Place place = level.addressing.at(region.x / width, y / height), ahead = place;
        ahead.moveRight();
        ahead.moveRight();
        for (uint32_t x = alignDown(region.x, width); x < endX; x += width, place.moveRight(), ahead.moveRight()) {
            // Nearly all macroblocks lie wholly in the region. Without a path of their own, they take 10 % longer.
            if (x >= region.x && x + width <= endX && y >= region.y && y + height <= endY) [[likely]] {
                Byte* pixels =
                    client.pixels + (y - region.y) * client.bytesPerRow + (x - region.x) * codec.bytesPerPixel();
                processWhole(codec, StoredMacroblock(level, image, place),
                             reinterpret_cast<uintptr_t>(image.data) + ahead.dataSlotOffset(),
                             ClientRows<Byte>{pixels, client.bytesPerRow}, staging);
            } else {
                processCutMacroblock(level, image, region, x / width, y / height, client, staging);
            }
        }
    }
}

}  // namespace

void writeCompressedRegion2D(const CompressedLevel& level, CompressedImage image, Rect region, const uint8_t* pixels,
                             size_t bytesPerRow) {
    processCompressedRegion2D(level, image, region, SourceRows{pixels, bytesPerRow});
}

void readCompressedRegion2D(const CompressedLevel& level, CompressedImage image, Rect region, uint8_t* pixels,
                            size_t bytesPerRow) {
    processCompressedRegion2D(level, image, region, TargetRows{pixels, bytesPerRow});
}

}  // namespace ZQV
