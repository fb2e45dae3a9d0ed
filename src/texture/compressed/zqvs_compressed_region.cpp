#include "texture/compressed/zqvs_compressed_region.h"

#include "platform/system/work_queue.h"

namespace ZQV {
namespace {

using VantorCompressionGen2::kMaxMacroblockBytes;

/// One axis of a macroblock, in pixels.
struct MacroblockCut {
    MacroblockCut(uint32_t index, uint32_t size, uint32_t regionStart, uint32_t regionLength, uint32_t levelLength) {
        const uint32_t start = index * size;
        const uint32_t firstCovered = std::max(start, regionStart);
        inMacroblock = firstCovered - start;
        inRegion = firstCovered - regionStart;
        covered = std::min(size - inMacroblock, regionLength - inRegion);
        valid = std::min(size, levelLength - start);
    }

    uint32_t inMacroblock;  ///< Of the first covered pixel.
    uint32_t inRegion;
    uint32_t covered;  ///< By the region.
    uint32_t valid;    ///< Inside the level.
};

/// `Byte` is that of the client's rows: constant for a write.
template <class Byte>
struct MacroblockJob {
    bool isCutByRegion() const { return columns.covered != columns.valid || rows.covered != rows.valid; }
    bool isWhole(const VantorCompressionGen2::Compressor& codec) const {
        return columns.covered == codec.macroblockWidth() && rows.covered == codec.macroblockHeight();
    }

    MacroblockCut columns;
    MacroblockCut rows;
    std::span<uint8_t> headerBytes;
    std::span<uint8_t> dataSlot;
    uintptr_t dataSlotAhead;  ///< That of a macroblock soon to come.
    Byte* clientPixels;       ///< The first covered pixel.
    size_t clientBytesPerRow;
};

using WriteJob = MacroblockJob<const uint8_t>;
using ReadJob = MacroblockJob<uint8_t>;

void copyRows(uint8_t* to, size_t toPitch, const uint8_t* from, size_t fromPitch, size_t bytes, uint32_t rows) {
    for (uint32_t row = 0; row < rows; ++row) {
        std::memcpy(to + row * toPitch, from + row * fromPitch, bytes);
    }
}

/// A macroblock decoded on the stack.
class ScratchMacroblock {
public:
    template <class Byte>
    ScratchMacroblock(const CompressedLevel& level, const MacroblockJob<Byte>& job, std::span<const uint8_t> slot)
        : pitch(level.codec.macroblockWidth() * level.codec.bytesPerPixel()),
          coveredBytes(job.columns.covered * level.codec.bytesPerPixel()),
          firstCovered(pixels + job.rows.inMacroblock * pitch +
                       job.columns.inMacroblock * level.codec.bytesPerPixel()) {
        level.codec.decompressMacroblock(pixels, pitch, job.headerBytes, slot, job.dataSlotAhead);
    }
    ScratchMacroblock(const ScratchMacroblock&) = delete;

    uint8_t pixels[kMaxMacroblockBytes];
    const size_t pitch;
    const size_t coveredBytes;  ///< Of a row.
    uint8_t* const firstCovered;
};

/// Gives the codec either a slot itself or a copy of it.
class SlotStaging {
public:
    /// The whole copy goes out to memory that others may see, so it never holds what the stack did.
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

void processMacroblock(const CompressedLevel& level, const WriteJob& job, SlotStaging& staging) {
    const std::span<uint8_t> slot =
        job.isWhole(level.codec) ? staging.toOverwrite(job.dataSlot) : staging.copyIn(job.dataSlot);
    const auto encode = [&](const uint8_t* pixels, size_t pitch) {
        level.codec.compressMacroblock(pixels, pitch, job.columns.valid, job.rows.valid, job.headerBytes, slot,
                                       job.dataSlotAhead);
    };
    if (job.isCutByRegion()) {
        ScratchMacroblock scratch(level, job, slot);
        copyRows(scratch.firstCovered, scratch.pitch, job.clientPixels, job.clientBytesPerRow, scratch.coveredBytes,
                 job.rows.covered);
        encode(scratch.pixels, scratch.pitch);
    } else {
        encode(job.clientPixels, job.clientBytesPerRow);
    }
    staging.copyBack(job.dataSlot);
}

void processMacroblock(const CompressedLevel& level, const ReadJob& job, SlotStaging& staging) {
    const std::span<const uint8_t> slot = staging.copyIn(job.dataSlot);
    if (job.isWhole(level.codec)) {
        level.codec.decompressMacroblock(job.clientPixels, job.clientBytesPerRow, job.headerBytes, slot,
                                         job.dataSlotAhead);
        return;
    }
    const ScratchMacroblock scratch(level, job, slot);
    copyRows(job.clientPixels, job.clientBytesPerRow, scratch.firstCovered, scratch.pitch, scratch.coveredBytes,
             job.rows.covered);
}

template <class Byte>
void processCompressedRegion2D(const CompressedLevel& level, CompressedImage image, Rect region, Byte* pixels,
                               size_t bytesPerRow) {
    if (region.width == 0 || region.height == 0) {
        return;
    }
    const VantorCompressionGen2::Compressor& codec = level.codec;
    const uint32_t width = codec.macroblockWidth();
    const uint32_t height = codec.macroblockHeight();
    const uint32_t endColumn = divideRoundingUp(region.x + region.width, width);
    const uint32_t endRow = divideRoundingUp(region.y + region.height, height);
    SlotStaging staging(level);

    const uint32_t firstColumn = region.x / width;
    for (uint32_t row = region.y / height; row < endRow; ++row) {
        const MacroblockCut rows(row, height, region.y, region.height, level.height);
        // So far ahead that a slot has arrived when its turn comes.
        MacroblockAddressing::Place place = level.addressing.at(firstColumn, row), ahead = place;
        ahead.moveRight();
        ahead.moveRight();
        for (uint32_t column = firstColumn; column < endColumn; ++column, place.moveRight(), ahead.moveRight()) {
            const MacroblockCut columns(column, width, region.x, region.width, level.width);
            const MacroblockJob<Byte> job{
                .columns = columns,
                .rows = rows,
                .headerBytes = {image.metadata + place.headerOffset(), codec.headerBytes()},
                .dataSlot = {image.data + place.dataSlotOffset(), codec.slotBytes()},
                .dataSlotAhead = reinterpret_cast<uintptr_t>(image.data) + ahead.dataSlotOffset(),
                .clientPixels = pixels + rows.inRegion * bytesPerRow + columns.inRegion * codec.bytesPerPixel(),
                .clientBytesPerRow = bytesPerRow,
            };
            // The staging copies belong to the turn too: headers and slot must change, and be read, together.
            if (job.isCutByRegion()) {
                level.partialMacroblockAccessQueue->sync([&] { processMacroblock(level, job, staging); });
            } else {
                processMacroblock(level, job, staging);
            }
        }
    }
}

}  // namespace

void writeCompressedRegion2D(const CompressedLevel& level, CompressedImage image, Rect region, const uint8_t* pixels,
                             size_t bytesPerRow) {
    processCompressedRegion2D(level, image, region, pixels, bytesPerRow);
}

void readCompressedRegion2D(const CompressedLevel& level, CompressedImage image, Rect region, uint8_t* pixels,
                            size_t bytesPerRow) {
    processCompressedRegion2D(level, image, region, pixels, bytesPerRow);
}

}  // namespace ZQV
