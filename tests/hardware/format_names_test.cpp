// The interface's names say what its pixel formats hold, so each record can be held against its name.
#include "hardware/texture/zqvs_sampler_descriptor.h"
#include "hardware/texture/zqvs_texture_format.h"
#include "platform/nyxel/report_names.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <utility>

namespace ZQV {
namespace {

using F = NYQPixelFormat;
using Type = eZQVTextureFormatComponentType;

// Depth and stencil formats have names of other kinds.
constexpr uint32_t kLastPlain = 125, kLastInBlocks = 236, kFirstPadded = 300, kLastPadded = 325, kFirstOfPictures = 500,
                   kLast = uint32_t(kNYQLastPixelFormat);

/// Names without a record: this GPU has no such format.
const std::set<std::string_view> kNamesAlone{
    "RGBX16", "R12X4UI", "R12UI_1PLANE_PACKED", "RG12X8UI", "RG12UI_1PLANE_PACKED", "RGB10UI_PLANE_A8_PLANE"};

/// Empty where there is no such format.
const auto kNames = [] {
    // A value without a name is reported as its own decimal number, which is turned into an empty
    // string here so that later tests can simply ask whether a name exists.
    std::array<std::string, kLast + 1> names;
    for (uint32_t value = 0; value <= kLast; ++value) {
        const std::string name = reportNameOf(F(value));
        names[value] = name == std::to_string(value) ? "" : name;
    }
    return names;
}();

/// What a name like sBGRA8, RGB565, R11FG11FB10F or RG16_SNORM says.
struct PlainName {
    explicit PlainName(std::string_view name) {
        constexpr std::string_view kDigits = "0123456789";
        // Each pass takes the letters before a run of digits, gives them their sizes and cuts both
        // off. What remains after the last digits is the type suffix. R11FG11FB10F takes three
        // passes and leaves "F".
        for (size_t first; (first = name.find_first_of(kDigits)) != name.npos;) {
            // find_first_not_of() returns npos when the digits end the name, and min() turns that
            // into the name's length.
            const size_t end = std::min(name.find_first_not_of(kDigits, first), name.size());
            const std::string digits(name.substr(first, end - first));
            for (size_t index = 0; const char letter : name.substr(0, first)) {
                // Other letters are passed over without using up a digit, such as the s of sBGRA8
                // or an F between channels.
                if (std::string_view("RGBAXE").find(letter) != std::string_view::npos) {
                    // Three digits are one size for each channel in turn, so RGB565 gives 5, 6 and
                    // 5. Shorter runs are one number shared by the letters before them, as in
                    // RGBA16.
                    bits[letter] = digits.size() == 3 ? digits[index++] - '0' : std::stoi(digits);
                }
            }
            name.remove_prefix(end);
        }
        const std::map<std::string_view, Type> suffixes{{"UI", Type::Uint},
                                                        {"I", Type::Sint},
                                                        {"F", Type::Float},
                                                        {"BF", Type::BrainFloat},
                                                        {"_SNORM", Type::Snorm}};
        const auto suffix = suffixes.find(name);
        // A name without a known suffix means Unorm, unless it has a shared exponent, which makes
        // the channels floating point.
        type = suffix != suffixes.end() ? suffix->second : bits.contains('E') ? Type::Float : Type::Unorm;
    }

    std::map<char, int> bits;  ///< By channel. X is padding, and E an exponent that the others share.
    Type type;
};

/// None for channels of other sizes, each of which has a tile format of its own.
DrawBufferFormat tileFormatOf(Type type, int bits) {
    using enum DrawBufferFormat;
    // BrainFloat is the one 16-bit type here that widens to 32 bits in the tile.
    const std::map<std::pair<Type, int>, DrawBufferFormat> formats{
        {{Type::Unorm, 8}, Unorm8},   {{Type::Snorm, 8}, Snorm8},   {{Type::Uint, 8}, Uint8},
        {{Type::Sint, 8}, Sint8},     {{Type::Unorm, 16}, Unorm16}, {{Type::Snorm, 16}, Snorm16},
        {{Type::Uint, 16}, Uint16},   {{Type::Sint, 16}, Sint16},   {{Type::Float, 16}, F16},
        {{Type::Uint, 32}, Uint32},   {{Type::Sint, 32}, Sint32},   {{Type::Float, 32}, F32},
        {{Type::BrainFloat, 16}, F32}};
    const auto found = formats.find({type, bits});
    return found != formats.end() ? found->second : Unknown;
}

/// In a border of the highest numbers, each channel has as many bits as in the texture.
void expectBorderOf(F format, const PlainName& name) {
    // The highest number of a Uint or Unorm channel has all its bits set, so the set bits of an
    // encoded word tell the channel's width.
    const uint32_t highest = name.type == Type::Uint ? UINT32_MAX : std::bit_cast<uint32_t>(1.0f);
    const auto words = SamplerStateEncoderGen4::encodeBorderColor(
        SamplerDescriptor::from(NYQSamplerDescriptor{.borderColor = NYQSamplerBorderColor::Custom,
                                                     .customBorderColorValue = {highest, highest, highest, highest},
                                                     .pixelFormat = format}));
    // Widths are compared without regard to order, since the words may follow the format's own
    // channel order.
    std::multiset<int> widths;
    for (const uint32_t word : words) {
        widths.insert(std::popcount(word));
    }
    for (const auto& [channel, bits] : name.bits) {
        const auto found = widths.find(bits);
        ASSERT_NE(found, widths.end()) << channel;
        // A matched width is taken out, so two channels of equal size need two words. RGB565
        // therefore needs two words of five bits and one of six.
        widths.erase(found);
    }
}

TEST(FormatNames, PlainRecordsHoldTheChannelsInTheirNames) {
    // The walk jumps from 125 to 300, past the formats in blocks and those whose names are of
    // another kind.
    for (uint32_t value = 1; value <= kLastPadded; value = value == kLastPlain ? kFirstPadded : value + 1) {
        const TextureFormat& format = formatForPixelFormat(F(value));
        EXPECT_EQ(format.isSupported(), !kNames[value].empty()) << value;
        if (!format.isSupported()) {
            continue;
        }
        SCOPED_TRACE(kNames[value]);
        const PlainName name(kNames[value]);
        int bits = 0;
        for (const auto& [channel, channelBits] : name.bits) {
            bits += channelBits;
        }
        // Padding and exponent bits count as well: three channels of 9 bits and an exponent of 5
        // make 32. Where the sum isn't a power of two, the pixel takes the next one.
        EXPECT_EQ(8u * format.bytesPerPixel, std::bit_ceil(uint32_t(bits)));
        EXPECT_EQ(format.readComponentType, name.type);
        EXPECT_EQ(format.writeComponentType, name.type);
        // The map is sorted by letter, so alpha comes first where it exists. A two-bit alpha
        // yields Unknown, and the check below then accepts whatever tile format the record has.
        const DrawBufferFormat tileFormat = tileFormatOf(name.type, name.bits.begin()->second);
        EXPECT_TRUE(tileFormat == DrawBufferFormat::Unknown || format.drawBufferFormat == tileFormat);
        EXPECT_EQ(format.gammaEncoding != eZQVTextureFormatGammaEncoding::Linear, kNames[value].starts_with('s'));
        // What a program writes is what it reads, and a channel that is missing reads as 0, or as opaque.
        for (const Channel channel : {Channel::R, Channel::G, Channel::B, Channel::A}) {
            // Following the read swizzle and then the write swizzle must lead back to the channel
            // it began with, so formats with reordered channels pass whatever their order.
            const Channel stored = selectChannel(format.readSwizzle, channel);
            // The string follows the order of Channel, with the two constants ahead of the
            // colours.
            const bool exists = name.bits.contains("01RGBA"[size_t(channel)]);
            EXPECT_EQ(selectChannel(format.writeSwizzle, stored), exists                  ? channel
                                                                  : channel == Channel::A ? Channel::One
                                                                                          : Channel::Zero);
        }
        // Border widths are checked for Unorm and Uint alone, because 1.0 in a signed or floating
        // channel does not set all of its bits.
        if (!kNames[value].starts_with('s') && (name.type == Type::Unorm || name.type == Type::Uint)) {
            expectBorderOf(F(value), name);
        }
    }
}

TEST(FormatNames, RecordsInBlocksHaveTheTypeAndTransferInTheirNames) {
    for (uint32_t value = kLastPlain + 1; value <= kLastInBlocks; ++value) {
        const TextureFormat& format = formatForPixelFormat(F(value));
        const std::string& name = kNames[value];
        const auto has = [&](std::string_view part) { return name.find(part) != name.npos; };
        EXPECT_EQ(format.isSupported(), !name.empty()) << value;
        if (!format.isSupported()) {
            continue;
        }
        SCOPED_TRACE(name);
        // An ASTC name without an underscore counts as floating point even though it lacks the
        // word FLOAT.
        const bool isFloat = has("FLOAT") || (has("ASTC") && !has("_"));
        EXPECT_EQ(format.readComponentType, isFloat ? Type::Float : has("SNORM") ? Type::Snorm : Type::Unorm);
        EXPECT_EQ(format.gammaEncoding != eZQVTextureFormatGammaEncoding::Linear, has("sR"));
        EXPECT_EQ(format.hasNoStoredAlpha(), !has("RGBA") && !has("A1"));
        const auto [width, height] = format.blockSize();
        // This works both ways: an ASTC name must hold its block size, such as 4x4, and other
        // names must not hold theirs.
        EXPECT_EQ(has("ASTC"), has(std::to_string(width) + "x" + std::to_string(height)));
    }
}

TEST(FormatNames, PictureRecordsHaveThePlanesTheChromaAndTheTransferInTheirNames) {
    using YUV = eZQVTextureFormatYUVType;
    for (uint32_t value = kFirstOfPictures; value <= kLast; ++value) {
        const TextureFormat& format = formatForPixelFormat(F(value));
        const std::string& name = kNames[value];
        const auto has = [&](std::string_view part) { return name.find(part) != name.npos; };
        SCOPED_TRACE(name);
        // A name alone is not enough in this range, since the names in kNamesAlone have no record.
        EXPECT_EQ(format.isSupported(), !name.empty() && !kNamesAlone.contains(name)) << value;
        if (!format.isSupported()) {
            continue;
        }
        const bool isVideo = has("YCBCR"), hasTwoPlanes = has("2PLANE") || has("_PLANE_A8_PLANE");
        EXPECT_EQ(format.planeCount, hasTwoPlanes ? 2 : 1);
        // Formats without one of the three chroma markers must say None, including those with two
        // planes that aren't video.
        EXPECT_EQ(format.yuvType, has("_420_")   ? YUV::YUV420
                                  : has("_422_") ? YUV::YUV422
                                  : has("_444_") ? YUV::YUV444
                                                 : YUV::None);
        // The order matters: UI decides before XR is looked at, and XR means an extended component
        // type just outside video. Ten-bit video with _XR stays Unorm and shows its range through
        // the gamma encoding checked below.
        EXPECT_EQ(format.readComponentType, has("UI")               ? Type::Uint
                                            : !isVideo && has("XR") ? Type::ExtendedRange
                                                                    : Type::Unorm);
        EXPECT_EQ(format.has(TextureFormat::kPQ), name.starts_with("pq"));
        EXPECT_EQ(format.has(TextureFormat::kHLG), name.starts_with("hlg"));
        // A name that starts with anything but a capital has a transfer prefix, such as pq or hlg,
        // and so isn't linear.
        EXPECT_EQ(format.gammaEncoding != eZQVTextureFormatGammaEncoding::Linear,
                  !std::isupper(name[0]) || has("XRS") || (has("YCBCR10") && has("_XR")));
        // Packed formats have no whole number of bytes for one pixel, which the record states as
        // 0.
        EXPECT_EQ(format.bytesPerPixel == 0, has("_PACKED"));
    }
}

TEST(FormatNames, InterchangeTilesHoldWhateverHasUpToSixteenBitsAChannel) {
    // Unlike the walk over plain names, this one goes on from 300 to the last format, so picture
    // formats are covered too.
    for (uint32_t value = 1; value <= kLast; value = value == kLastPlain ? kFirstPadded : value + 1) {
        const TextureFormat& format = formatForPixelFormat(F(value));
        const std::string& name = kNames[value];
        const auto has = [&](std::string_view part) { return name.find(part) != name.npos; };
        // These are left out of interchange tiles: 32-bit channels, the 11-bit floats, the shared
        // exponent, single-plane 4:2:2 and the packed 16-bit formats. Values without a record must
        // be refused as well.
        const bool isOther = has("32") || has("11F") || has("E5") || has("422_1PLANE") || format.isPacked16();
        EXPECT_EQ(TextureFormatTable::chooseInterchangeFormat(F(value), true).isSupported(),
                  format.isSupported() && !isOther)
            << name;
    }
}

}  // namespace
}  // namespace ZQV
