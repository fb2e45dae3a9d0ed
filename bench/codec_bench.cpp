// Measures the codec's entry point with whole macroblocks, on one thread, in bytes of pixels per second.
#include "bench/picture.h"
#include "tests/support/codec_fixture.h"
#include "tests/support/codec_targets.h"

#include <cmath>

namespace ZQV::VantorCompressionGen2 {
namespace {

using bench::kPictureSize;

// A lossless and a lossy case may share a name, because kRegistered puts the kind into the
// benchmark's name.
struct Case {
    std::string name;
    CompressorConfig config;
    bool isNoisy = false;  ///< Adds enough noise to make every subblock lossy.
    int64_t missing = 0;   ///< Highway targets that are disabled, to measure the code for older processors.
    ComponentType type = ComponentType::Unorm;
};
// Masks for `missing`, with one bit for each Highway target that measure() takes out of the
// supported ones.
constexpr int64_t kWide = HWY_AVX3_DL, kBeyond128Bits = HWY_AVX3_DL | HWY_AVX2;

/// `number` must be 0 or a normal half precision number.
uint32_t toHalfPrecision(float number) {
    constexpr uint32_t kBiasDifference = 127 - 15;
    // The shift drops the 13 mantissa bits that a half lacks, so it rounds towards zero, and puts
    // the exponent at bit 10, where the bias is corrected. 1.0f is 0x3F800000, which becomes
    // 0x1FC00, and less 0x1C000 that is 0x3C00. Zero needs its own case, as its exponent of 0
    // would wrap around.
    return number == 0 ? 0 : (std::bit_cast<uint32_t>(number) >> 13) - (kBiasDifference << 10);
}

/// Converts the photograph to a test case's format. In multisample formats, adjacent pixels become samples of one.
Pixels pictureFor(const Case& test) {
    const PixelFormatInfo& info = pixelFormatInfo(test.config.pixelClass);
    // A fixed seed repeats the same sequence of noise in each run, so that results can be
    // compared.
    std::mt19937 random(1);
    return Pixels(
        test.config, {kPictureSize / test.config.samples, kPictureSize}, [&](unsigned x, unsigned y, unsigned s) {
            // With 4 samples, sample 2 of pixel 3 reads column 3 * 4 + 2 = 14 of the photograph.
            // This is why the width above is divided by the number of samples.
            const uint8_t* channels = &bench::picture()[4 * (y * kPictureSize + x * test.config.samples + s)];
            Components values{};
            for (unsigned c = 0; c < info.componentCount; ++c) {
                // Flips some of the low five bits, so the channel stays between 0 and 255.
                const uint32_t channel = channels[c] ^ (test.isNoisy ? random() % 32 : 0);
                // The multiplication repeats the byte through all 32 bits, and the shift keeps the
                // top ones, so that 0 stays 0 and 255 becomes the largest value. For example, 0xAB
                // in 10 bits is 0xABABABAB >> 22 = 0x2AE.
                values[c] = test.type == ComponentType::Float ? toHalfPrecision(channel / 255.0f)
                                                              : channel * 0x01010101u >> (32 - info.compBits[c]);
            }
            return values;
        });
}

// Holds a picture in compressed form, with headerBytes() and slotBytes() reserved for each
// macroblock, so that the index of a macroblock is enough to find both. Call encode() first, as
// decode() and lossySubblocks() read what it leaves behind.
class StoredPicture {
public:
    // The extent must be a multiple of the macroblock's size. The count rounds down, while
    // sumOverMacroblocks() would also visit a partial macroblock, for which there is no header or
    // slot.
    StoredPicture(const Pixels& pixels, ComponentType type)
        : codec_(*Compressor::find(withType(pixels.config, type))),
          count_(pixels.extent.width / codec_.macroblockWidth() * (pixels.extent.height / codec_.macroblockHeight())),
          headers_(count_ * codec_.headerBytes()),
          slots_(count_ * codec_.slotBytes()) {}

    size_t encode(const Pixels& pixels) {
        return sumOverMacroblocks(pixels, [&](size_t offset, std::span<uint8_t> headers, std::span<uint8_t> slot) {
            return codec_.compressMacroblock(&pixels.bytes[offset], pixels.stride, codec_.macroblockWidth(),
                                             codec_.macroblockHeight(), headers, slot);
        });
    }

    // `pixels` must have the format and extent of the picture that the constructor was given, as
    // the offsets and the number of macroblocks follow from them.
    size_t decode(Pixels& pixels) {
        return sumOverMacroblocks(pixels, [&](size_t offset, std::span<uint8_t> headers, std::span<uint8_t> slot) {
            return codec_.decompressMacroblock(&pixels.bytes[offset], pixels.stride, headers, slot);
        });
    }

    size_t lossySubblocks() const {
        return std::ranges::count_if(headers_, [](uint8_t header) { return header >= kLossyHeader; });
    }

private:
    // Calls `step` for each macroblock, row by row, with its byte offset in `pixels` and its own
    // headers and slot, and adds up the results. The index runs on from one row to the next.
    template <class Step>
    size_t sumOverMacroblocks(const Pixels& pixels, Step step) {
        size_t sum = 0, index = 0;
        for (unsigned y = 0; y < pixels.extent.height; y += codec_.macroblockHeight()) {
            for (unsigned x = 0; x < pixels.extent.width; x += codec_.macroblockWidth(), ++index) {
                sum += step(y * pixels.stride + x * pixels.pixelBytes,
                            {&headers_[index * codec_.headerBytes()], codec_.headerBytes()},
                            {&slots_[index * codec_.slotBytes()], codec_.slotBytes()});
            }
        }
        return sum;
    }

    // Must stay in this order: members are initialised as they are declared, and the sizes of the
    // arrays depend on the codec and the count.
    Compressor codec_;
    size_t count_;
    Bytes headers_;
    Bytes slots_;
};

/// In decibels, over the colours of RGBA8 pixels.
double peakSignalToNoise(const Bytes& original, const Bytes& decoded) {
    double squares = 0;
    for (size_t i = 0; i < original.size(); ++i) {
        // Every fourth byte is alpha and adds nothing. The operands are promoted to int, so a
        // negative difference does not wrap around.
        squares += i % 4 == 3 ? 0 : std::pow(original[i] - decoded[i], 2);
    }
    // Three of four bytes are colours, hence the / 4 * 3. A mean square of 1 gives about 48.1 dB,
    // and identical pictures give infinity, as `squares` is then 0.
    return 10 * std::log10(255.0 * 255.0 * (original.size() / 4 * 3) / squares);
}

void measure(benchmark::State& state, const Case& test, bool encodes) {
    if (!bench::havePicture(state)) {
        return;
    }
    const CodecTarget target(hwy::SupportedTargets() & ~test.missing);
    // Keeps the last picture, as a case runs several times in a row, and converting takes longer than measuring.
    static std::pair<std::string, std::optional<Pixels>> converted;
    // Noise and component type are fields of the case and not of its configuration, so the name
    // has to tell them apart. Two cases that agree in name and configuration would share their
    // pixels.
    if (converted.first != test.name + describe(test.config)) {
        converted = {test.name + describe(test.config), pictureFor(test)};
    }
    const Pixels& pixels = *converted.second;
    Pixels decoded(test.config, pixels.extent);
    StoredPicture stored(pixels, test.type);
    // Encodes once in either direction, since decoding needs a stored picture to read and the
    // label and counters need its results.
    state.SetLabel(std::to_string(stored.encode(pixels)) + " bytes stored");
    stored.decode(decoded);
    if (test.config.footprint != ZQVTextureFootprint::Lossless) {
        if (test.config.pixelClass == CodecClass::RGBA8) {
            state.counters["psnr_db"] = peakSignalToNoise(pixels.bytes, decoded.bytes);
        }
        state.counters["lossy_subblocks"] = stored.lossySubblocks();
    }
    for (auto _ : state) {
        benchmark::DoNotOptimize(encodes ? stored.encode(pixels) : stored.decode(decoded));
    }
    // Counts uncompressed bytes in both directions, so that cases with different footprints can be
    // compared.
    state.SetBytesProcessed(state.iterations() * pixels.bytes.size());
}

std::vector<Case> allCases() {
    using enum CodecClass;
    using enum ZQVTextureFootprint;
    // Indexed by the value of CodecClass below, so the names must be in the order of that
    // enumeration.
    constexpr const char* kClassNames[kPixelClassCount] = {
        "r8",   "r10",     "r12",     "r16",    "rg8",   "rg10", "rg12", "rgb565", "rgba4",    "rgb5a1", "a1rgb5",
        "rg16", "rg11b10", "rgb10a2", "rgb9e5", "rgba8", "r32",  "rg32", "rgba16", "rgba10xr", "rgba32"};
    // Names left out would leave null pointers at the end of the array, so it is enough to check
    // the last one.
    static_assert(kClassNames[kPixelClassCount - 1], "a class has no name here");
    constexpr CodecClass kClassesInUse[] = {R8, RG8, RGBA8, RGB10A2, R16, RG16, RGBA16};
    std::vector<Case> cases{
        {"rgba8", configOf(RGBA8, Percent50)},
        {"rgba8_62", configOf(RGBA8, Percent62)},
        {"rgba8_75", configOf(RGBA8, Percent75)},
        {"rgba8_noisy", configOf(RGBA8, Percent50), true},
        {"rgba8_2_samples", {.pixelClass = RGBA8, .samples = 2}},
        {"rgba8_4_samples", {.pixelClass = RGBA8, .samples = 4}},
        {"rgba8_raster", {.pixelClass = RGBA8, .order = SubblockOrder::Raster}},
        {"rgba8_raw", {.pixelClass = RGBA8, .storeUncompressed = true}},
        {"rgba8_sse4", configOf(RGBA8), false, kBeyond128Bits},
        {"rgba8_sse4", configOf(RGBA8, Percent50), false, kBeyond128Bits},
        {"r16", configOf(R16, Percent50)},
        {"rg16", configOf(RG16, Percent50)},
        {"rg16_62", configOf(RG16, Percent62)},
        {"rgba16", configOf(RGBA16, Percent50)},
        {"rgba16_75", configOf(RGBA16, Percent75)},
        {"rgba16_float", configOf(RGBA16, Percent50), true, 0, ComponentType::Float},
        {"rgba16_float", configOf(RGBA16), false, 0, ComponentType::Float},
        {"rgb10a2", configOf(RGB10A2, Percent50)},
        {"rgba8_snorm", configOf(RGBA8, Percent50), false, 0, ComponentType::Snorm},
        {"r8_tile", {.pixelClass = R8, .order = SubblockOrder::Tile}},
    };
    for (uint8_t pixelClass = 0; pixelClass < kPixelClassCount; ++pixelClass) {
        cases.push_back({kClassNames[pixelClass], configOf(CodecClass{pixelClass})});
    }
    // Loops over a copy, because push_back() can move the elements of `cases` and would invalidate
    // the loop's iterators.
    for (const Case& test : std::vector(cases)) {
        const CodecClass pixelClass = test.config.pixelClass;
        // Cases that already disable targets, such as rgba8_sse4, get no narrow variant.
        if (test.missing == 0 && std::ranges::count(kClassesInUse, pixelClass)) {
            cases.push_back(test);
            cases.back().name += "_narrow";
            cases.back().missing = kWide;
        }
    }
    return cases;
}

// Initialising this constant registers the benchmarks. Nothing reads its value, hence the
// attribute.
[[maybe_unused]] const bool kRegistered = [] {
    for (const Case& test : allCases()) {
        const std::string kind = test.config.footprint == ZQVTextureFootprint::Lossless ? "lossless" : "lossy";
        for (const bool encodes : {true, false}) {
            const std::string name = "codec/" + kind + (encodes ? "/encode/" : "/decode/") + test.name;
            benchmark::RegisterBenchmark(name.c_str(), measure, test, encodes)->Unit(benchmark::kMillisecond);
        }
    }
    return true;
}();

}  // namespace
}  // namespace ZQV::VantorCompressionGen2
