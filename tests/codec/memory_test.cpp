/*
 * Codes random macroblocks with rows, headers and slot each held between inaccessible pages, so
 * that an access beyond the guarded edge of a buffer faults at once. codeBetweenGuards does one
 * round trip and compares the pixels, then decodes a shortened slot and damaged headers, where
 * only staying inside the buffers counts. The test runs it over all configurations with one seeded
 * generator, so a failure repeats.
 */
#include "tests/codec/every_target.h"
#include "tests/support/process.h"

#include <sys/mman.h>

namespace ZQV::VantorCompressionGen2 {
namespace {

ON_EVERY_TARGET(CodecMemory);

/// Up to a macroblock's bytes, between two pages that no one may touch.
class GuardedBytes {
public:
    GuardedBytes()
        : pages_(static_cast<uint8_t*>(
              mmap(nullptr, 3 * kMaxMacroblockBytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0))) {
        // mprotect takes only a page-aligned start, so kMaxMacroblockBytes has to be a multiple of
        // the page size.
        EXPECT_EQ(mprotect(pages_ + kMaxMacroblockBytes, kMaxMacroblockBytes, PROT_READ | PROT_WRITE), 0);
    }
    ~GuardedBytes() { munmap(pages_, 3 * kMaxMacroblockBytes); }
    GuardedBytes(const GuardedBytes&) = delete;

    /// Right behind the first page, or right before the last.
    std::span<uint8_t> place(std::span<const uint8_t> content, bool atEnd) const {
        // Just one edge is guarded exactly: at the start an access before the content faults, at
        // the end one behind it. Content larger than kMaxMacroblockBytes would make the
        // subtraction wrap.
        uint8_t* start = pages_ + kMaxMacroblockBytes + (atEnd ? kMaxMacroblockBytes - content.size() : 0);
        std::ranges::copy(content, start);
        return {start, content.size()};
    }

private:
    uint8_t* pages_;
};

struct GuardedMacroblock {
    GuardedBytes rows, headers, slot;
};

void codeBetweenGuards(const GuardedMacroblock& memory, const CompressorConfig& config, bool isWhole, bool atEnd,
                       std::mt19937& random) {
    const auto type = static_cast<ComponentType>(random() % 7);
    const Compressor codec = *Compressor::find(withType(config, type));
    const unsigned width = codec.macroblockWidth(), height = codec.macroblockHeight();
    const Extent valid =
        isWhole ? Extent{width, height} : Extent{unsigned(random() % width + 1), unsigned(random() % height + 1)};
    // Where most subblocks have the raw form, the last stream just fits the slot.
    const uint32_t rawRows = random() % 3 == 0 ? codec.macroblockHeight() * 3 / 4 : 0;
    const auto almostRaw = [&](unsigned, unsigned y, unsigned) {
        Components noise;
        std::ranges::generate(noise, [&] { return uint32_t(random()) & (y < rawRows ? ~0u : 0x7F); });
        return noise;
    };
    const Pixels pixels(config, valid, rawRows ? almostRaw : randomContent(config.pixelClass, random));
    const auto headers = memory.headers.place(Bytes(codec.headerBytes()), atEnd);
    constexpr uint8_t kUntouched = 0xCD;
    const auto slot = memory.slot.place(Bytes(codec.slotBytes(), kUntouched), atEnd);
    // An extent that reaches the macroblock's edge may be passed larger: a full 16 becomes 16 to
    // 215, while a partial 5 stays 5.
    const auto orMore = [&](unsigned size, unsigned all) { return size < all ? size : all + unsigned(random() % 200); };
    const size_t used =
        codec.compressMacroblock(memory.rows.place(pixels.bytes, atEnd).data(), pixels.stride,
                                 orMore(valid.width, width), orMore(valid.height, height), headers, slot);
    // Others see the whole slot, so nothing of the coder's own may stay there.
    EXPECT_TRUE(std::ranges::all_of(slot.subspan(used), [](uint8_t byte) { return byte == 0 || byte == kUntouched; }))
        << describe(config);

    // A slot may end with its last subblock, or have lost that end.
    const Bytes stored(slot.begin(), slot.begin() + used);
    const Pixels expected = decompress(config, {headers.begin(), headers.end()}, stored, type);
    const auto rows = memory.rows.place(Bytes(expected.bytes.size()), atEnd);
    const auto decode = [&](size_t bytes) {
        // The slot is placed anew each time, so that with atEnd even a shortened one ends right at
        // the guard.
        codec.decompressMacroblock(rows.data(), expected.stride, headers,
                                   memory.slot.place(std::span(stored).first(bytes), atEnd));
    };
    decode(used);
    EXPECT_TRUE(std::ranges::equal(rows, expected.bytes)) << describe(config);
    // Up to 63 bytes are cut off, and min keeps the length from going below zero. Results are no
    // longer compared from here on.
    decode(used - std::min<size_t>(used, random() % 64));
    for (uint8_t& header : headers) {
        header ^= random() % 4 == 0 ? random() : 0;
    }
    decode(used);
}

TEST_P(CodecMemory, NothingBesideTheCallersBuffersIsTouched) {
    std::mt19937 random(7);
    const GuardedMacroblock memory;
    test::captureStandardError([&] {  // damaged quarters are reported there
        for (const CompressorConfig& config : allConfigs()) {
            for (unsigned round = 0; round < 12; ++round) {
                // Rounds 0, 3, 6 and 9 use a partial extent and odd rounds the end of the pages,
                // so all four pairings occur.
                codeBetweenGuards(memory, config, round % 3 != 0, round % 2 != 0, random);
            }
        }
    });
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2
