// Decodes any bytes as a macroblock, and encodes any pixels, with each instruction set that this machine supports. The
// results must equal those of the tests' simple codec, and nothing may be accessed outside the buffers.
#include "fuzz/fuzz_support.h"
#include "tests/support/codec_targets.h"
#include "tests/support/yardstick/codec_yardstick.h"

using namespace ZQV;
using namespace ZQV::fuzz;
using namespace ZQV::VantorCompressionGen2;

namespace {

// Uses the same bytes twice for one codec configuration: decode() reads them as headers and a
// slot, then encode() reads them as pixels. Each gets its expected result once from the yardstick
// and repeats the work for every target, which a CodecTarget selects for one pass of the loop.
// These choices come first in the input, so the seeds must start with them too.
struct Choices {
    uint16_t config = 0;
    uint8_t componentType = 0;
    uint8_t width = 0, height = 0;
    uint8_t unused = 0;
};

const std::vector<CompressorConfig> kConfigs = allConfigs();
const std::vector<int64_t> kTargets = codecTargets();

void decode(const Compressor& codec, std::span<const uint8_t> input) {
    const Bytes headers = take(input, codec.headerBytes());
    const Bytes slot = take(input, codec.slotBytes());
    const Pixels expected = yardstick::decompress(codec.config(), headers, slot, codec.config().componentType);
    for (const int64_t target : kTargets) {
        const CodecTarget chosen(target);
        // Looked up again while `chosen` is alive, because `codec` was found before this target
        // was selected.
        const Compressor codecOfTarget = *Compressor::find(codec.config());
        // A byte that the codec fails to write keeps this value, so it shows up in the comparison
        // unless the same value is expected there.
        Bytes rows(expected.bytes.size(), 0xA5);
        codecOfTarget.decompressMacroblock(rows.data(), expected.stride, headers, slot);
        require(rows == expected.bytes);
    }
}

void encode(const Compressor& codec, Extent extent, std::span<const uint8_t> input) {
    Pixels pixels(codec.config(), extent);
    pixels.bytes = take(input, pixels.bytes.size());
    const StoredMacroblock expected = yardstick::compress(pixels, codec.config().componentType);
    for (const int64_t target : kTargets) {
        const CodecTarget chosen(target);
        const StoredMacroblock stored = compress(pixels, codec.config().componentType);
        require(stored.headers == expected.headers && stored.data() == expected.data());
    }
}

}  // namespace

/// Adds a valid macroblock for each codec configuration to the first corpus directory. Random bytes are seldom valid.
extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    SeedFolder seeds(*argc, *argv);
    // The fixed seed makes every run produce the same corpus.
    std::mt19937 random(1);
    for (uint16_t index = 0; index < kConfigs.size(); ++index) {
        const CompressorConfig& config = kConfigs[index];
        const StoredMacroblock stored = compress(Pixels(config, {8, 4}, randomContent(config.pixelClass, random)));
        // Width and height are stored less one, as one is added when they are read: 7 and 3 stand
        // for 8 by 4.
        Bytes seed = inputOf(Choices{index, 0, 7, 3});
        seed.insert(seed.end(), stored.headers.begin(), stored.headers.end());
        seed.insert(seed.end(), stored.slot.begin(), stored.slot.begin() + stored.used);
        seeds.add(seed);
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::span input(data, size);
    const auto choices = take<Choices>(input);
    const Compressor codec = *Compressor::find(
        withType(kConfigs[choices.config % kConfigs.size()], static_cast<ComponentType>(choices.componentType % 7)));
    // Both get the span by value, so encode() starts at the same byte as decode().
    decode(codec, input);
    encode(codec, {choices.width % codec.macroblockWidth() + 1, choices.height % codec.macroblockHeight() + 1}, input);
    return 0;
}
