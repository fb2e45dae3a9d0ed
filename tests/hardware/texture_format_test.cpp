/*
 * Checks the table that maps pixel format values to hardware format records, and the functions
 * that build on those records. Whole-table tests walk the values 1 to 645 and compare ranges,
 * totals and rules that hold across records, while chosen records are compared field by field. The
 * interchange tests then use the same records to see which formats can take that layout and how
 * large the macroblocks of a plane are. Records are returned by reference, so some tests compare
 * addresses to tell whether two lookups reach the same entry.
 */
#include "hardware/texture/zqvs_texture_format.h"

#include "codec/format/zqvs_pixel_format_info.h"
#include "hardware/texture/zqvs_interchange.h"
#include "hardware/texture/zqvs_texture_words.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>

namespace ZQV {
namespace {

using F = NYQPixelFormat;
using InterchangeTiledMemory::getPlaneInfo;

// Takes plain numbers so that loops can also visit values that have no enumerator.
const TextureFormat& record(uint32_t value) {
    return formatForPixelFormat(F(value));
}

TEST(TextureFormat, YUVFormatsLieInTheirRanges) {
    const std::pair<uint32_t, uint32_t> ranges[] = {{240, 241}, {500, 510}, {520, 530}, {540, 548}, {560, 560},
                                                    {562, 575}, {580, 585}, {588, 602}, {607, 613}, {615, 620}};
    // The walk runs one past each end of the table, so 0 and 646 also have to come back without
    // the trait.
    for (uint32_t value = 0; value <= 646; ++value) {
        const auto holds = [&](auto range) { return value >= range.first && value <= range.second; };
        // The check goes both ways: a value inside a range must have the trait and a value outside
        // must not. The ranges hold 82 values in all, the total that the next test counts by
        // trait.
        EXPECT_EQ(record(value).has(TextureFormat::kYUV), std::ranges::any_of(ranges, holds)) << value;
    }
}

TEST(TextureFormat, TableHasItsCountsAndInvariants) {
    std::set<const TextureFormat*> records;
    std::map<uint32_t, int> traits;
    int unsupported = 0;
    // One pass gathers the totals and checks the rules for each value, and the trace adds the
    // value to any failure message.
    for (uint32_t value = 1; value <= 645; ++value) {
        SCOPED_TRACE(value);
        const TextureFormat& format = record(value);
        // Stores addresses, so values that share a record count once. 645 - 367 = 278 values are
        // supported, but only 276 addresses appear, which means some of them share.
        records.insert(&format);
        unsupported += !format.isSupported();
        EXPECT_EQ(format.isDepthOrStencil(), format.storageClass == 5);
        // Support is part of the rule because the range 130 to 236 may contain values without a
        // supported record, and those must not count as compressed.
        EXPECT_EQ(format.isBlockCompressed(), format.isSupported() && value >= 130 && value <= 236);
        EXPECT_EQ(format.isPacked16(), value >= 40 && value <= 44);
        // SetBits yields bit numbers, so each is shifted back into a mask to match the trait
        // constants used as keys below.
        for (const unsigned trait : SetBits(format.traits)) {
            ++traits[1u << trait];
        }
    }
    EXPECT_EQ(records.size(), 276u);
    EXPECT_EQ(unsupported, 367);
    EXPECT_EQ(traits[TextureFormat::kYUV], 82);
    EXPECT_EQ(traits[TextureFormat::kASTC], 48);
    EXPECT_EQ(traits[TextureFormat::kCodecLossy50], 60);
    EXPECT_EQ(traits[TextureFormat::kCodecSmallTile], 51);
    EXPECT_EQ(traits[TextureFormat::kCodecLargeTile], 18);
    // The values just outside the table must give an unsupported record, not read past its ends.
    EXPECT_FALSE(record(0).isSupported());
    EXPECT_FALSE(record(646).isSupported());
    // Even the unsupported record has one plane, so a loop over planes still runs once.
    EXPECT_EQ(texFormatUnsupported.planeCount, 1);
}

TEST(TextureFormat, TellingRecords) {
    // Code, type, planes, channels, draw buffer, bytes, block, usage, read and write swizzle, YUV, gamma, plane-1
    // bytes.
    const std::map<uint32_t, std::array<uint32_t, 13>> expected{
        {1, {0, 0, 1, 1, 3, 1, 0, 3, 0x10000, 0x12540, 0, 0, 0}},
        {25, {9, 4, 1, 1, 12, 2, 0, 3, 0x8080, 0x12480, 0, 0, 0}},
        {71, {0x28, 0, 1, 4, 3, 4, 0, 3, 0x2c680, 0x2c680, 0, 3, 0}},
        {80, {0x28, 0, 1, 4, 3, 4, 0, 3, 0x2a700, 0x2a700, 0, 0, 0}},
        {85, {0x28, 0, 1, 4, 3, 4, 0, 3, 0x158c0, 0x23540, 0, 4, 0}},
        {90, {0x26, 0, 1, 4, 0x13, 4, 0, 3, 0x2c680, 0x2c680, 0, 0, 0}},
        {130, {0x74, 0, 1, 4, 0, 8, 2, 3, 0x2c680, 0x2c680, 0, 0, 0}},
        {167, {0x51, 0, 1, 4, 0, 8, 2, 0, 0x2c680, 0x158c0, 0, 4, 0}},
        {192, {0x65, 0, 1, 4, 0, 16, 8, 0, 0x2c680, 0x2c680, 0, 3, 0}},
        {250, {9, 0, 1, 1, 7, 2, 0, 4, 0xa480, 0x12480, 0, 0, 0}},
        {255, {0x21, 4, 2, 1, 0x11, 4, 0, 12, 0xa480, 0x2c680, 0, 0, 1}},
        {262, {0, 2, 1, 1, 5, 1, 0, 8, 0x8080, 0x12480, 0, 0, 0}},
        {500, {0x42, 0, 2, 3, 14, 1, 0, 3, 0xc680, 0x2c680, 3, 0, 0}},
        {501, {0x40, 0, 1, 3, 14, 2, 0, 3, 0xc680, 0x2c680, 2, 0, 0}},
        {508, {0x49, 0, 2, 3, 12, 0, 0, 3, 0xc680, 0x2c680, 3, 0, 0}},
        {624, {0x4c, 0, 2, 4, 12, 4, 0, 3, 0x2a700, 0x2a700, 0, 0, 1}},
    };
    for (const auto& [value, fields] : expected) {
        const TextureFormat& f = record(value);
        // Every field becomes the same integer type, so the compiler can't notice a swap; the
        // order here must stay that of the expected rows. For 130, 167 and 192, which lie in the
        // compressed range, the byte count is that of a block.
        const std::array<uint32_t, 13> actual{uint32_t(f.readFormat),
                                              uint32_t(f.readComponentType),
                                              f.planeCount,
                                              f.componentCount,
                                              uint32_t(f.drawBufferFormat),
                                              f.bytesPerPixel,
                                              f.blockSizeIndex,
                                              f.usageFlags,
                                              f.readSwizzle,
                                              f.writeSwizzle,
                                              uint32_t(f.yuvType),
                                              uint32_t(f.gammaEncoding),
                                              f.bytesPerBlock[1]};
        EXPECT_EQ(actual, fields) << value;
    }
}

TEST(TextureFormat, TenBitFormatsHaveTheirCodes) {
    // Looked up by number, as the codes follow no order of the format values: 643 has 32, but 630
    // has 52.
    const std::map<uint32_t, uint32_t> codes{{643, 32}, {645, 48}, {637, 51}, {630, 52}};
    for (const auto& [value, code] : codes) {
        EXPECT_EQ(uint32_t(record(value).readFormat), code) << value;
    }
}

TEST(TextureFormat, RawHeaderAndSizeAgreeWithTheCodecClass) {
    for (uint32_t value = 1; value <= 645; ++value) {
        const TextureFormat& format = record(value);
        // Records without a codec class have nothing to compare. A size of zero, such as format
        // 508 has, would make the formula below negative.
        if (format.codecClass != CodecClass::None && format.bytesPerPixel != 0) {
            EXPECT_EQ(format.bytesPerPixel, VantorCompressionGen2::pixelFormatInfo(format.codecClass).sampleBytes)
                << value;
            // The header is the size of 32 samples less one, capped to fit a byte: 4 bytes give
            // 127, 8 give 255, and 16 would give 511 but stay at 255.
            EXPECT_EQ(rawSubblockHeader(format, 0), std::min(32 * format.bytesPerPixel - 1, 255)) << value;
        }
    }
    // 0x27 is 39, which no whole number of bytes gives by the formula above, so this format needs
    // its own check.
    EXPECT_EQ(rawSubblockHeader(record(643), 0), 0x27);
    // Plane 1 follows its own sample size: 0x1F is 32 * 1 - 1, and 0x5F in the next check is 32 *
    // 3 - 1.
    EXPECT_EQ(rawSubblockHeader(record(260), 1), 0x1F);
    EXPECT_EQ(rawSubblockHeader(record(582), 1), 0x5F);
    EXPECT_EQ(rawSubblockHeader(record(130), 0), 0);
}

TEST(Interchange, FormatChoice) {
    const auto choose = TextureFormatTable::chooseInterchangeFormat;
    // Of the formats tried here, only R8 has a separate narrow record; the others return their
    // usual one even when narrow is asked for.
    EXPECT_EQ(choose(F::R8, true).readFormat, HardwareFormat::R8Narrow);
    for (const auto& [format, narrow] : {std::pair{F::R8, false}, {F::R8_SNORM, true}, {F::RGBA8, true}}) {
        // Compares addresses, so an equal copy of the record would not pass.
        EXPECT_EQ(&choose(format, narrow), &formatForPixelFormat(format));
    }
    for (const F format : {F::R32F, F::RGB565, F::YUY2_RGB, F::BC1_RGBA_UNORM, F::D32FS8_2PLANE, F::Invalid}) {
        EXPECT_FALSE(choose(format, true).isSupported());
    }
}

TEST(Interchange, PlaneGeometry) {
    // The first tile size is the extent squared times the bits over 8: 32 * 32 * 10 / 8 = 1280 for
    // format 613. The other three never grow along the row, and format 633 ends in 0. Equal
    // geometry doesn't mean equal sizes: 70 and 623 both have extent 16 and 32 bits, but their
    // second sizes are 768 and 896.
    const struct {
        uint32_t plane, format, extent, bits;
        std::array<uint64_t, 4> tileBytes;
    } cases[] = {
        {1, 10, 32, 8, {1024, 768, 640, 512}},     {2, 500, 16, 16, {512, 384, 384, 256}},
        {0, 70, 16, 32, {1024, 768, 640, 512}},    {0, 623, 16, 32, {1024, 896, 640, 512}},
        {0, 613, 32, 10, {1280, 1024, 768, 640}},  {1, 570, 16, 32, {1024, 640, 512, 384}},
        {1, 650, 16, 8, {256, 256, 256, 128}},     {0, 633, 16, 40, {1280, 1024, 768, 0}},
        {0, 647, 32, 12, {1536, 1152, 1024, 768}}, {0, 26, 16, 16, {512, 384, 320, 256}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.format);
        // The bytes per pixel come from the format record, while the plane and the format pick the
        // geometry. The values 647 and 650 lie above those walked in the table tests.
        const auto info = getPlaneInfo(c.plane, F(c.format), record(c.format).bytesPerPixel);
        EXPECT_EQ(info.macroblock.width, c.extent);
        EXPECT_EQ(info.macroblock.bitsPerElement, c.bits);
        EXPECT_EQ(info.macroblockBytes, c.tileBytes);
    }
}

}  // namespace
}  // namespace ZQV
