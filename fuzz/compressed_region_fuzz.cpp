// Writes a region of a compressed level whose stored bytes are the input, with each instruction set. No access may
// leave the level, all results must be equal, and lossless compression must keep what was written.
#include "tests/support/codec_targets.h"
#include "tests/support/plain_level.h"

#include <cstdlib>

using namespace ZQV;
using namespace ZQV::VantorCompressionGen2;

namespace {

// Runs mergeAndRead() once on a staged level for the expected bytes, then once for each target on
// a level that is not staged, and aborts at the first difference. Each run builds its level anew
// from the same input, so the results can differ only by the path taken.
struct Choices {
    uint8_t config = 0;
    uint8_t width = 0, height = 0;
    uint8_t x = 0, y = 0, regionWidth = 0, regionHeight = 0;
    uint8_t componentType = 0;
};

// `stored` must not be empty, as its size is used as a divisor.
Bytes mergeAndRead(const Choices& choices, std::span<const uint8_t> stored, bool isStaged) {
    static const std::vector<CompressorConfig> configs = allConfigs();
    const CompressorConfig config =
        withType(configs[choices.config % configs.size()], static_cast<ComponentType>(choices.componentType % 7));
    const Extent extent{choices.width % 40u + 1, choices.height % 40u + 1};
    PlainLevel plain(config, extent, false, isStaged);
    // Carries on from the metadata into the data, and starts over when the input is used up.
    size_t next = 0;
    for (Bytes* plane : {&plain.metadata, &plain.data}) {
        std::ranges::generate(*plane, [&] { return stored[next++ % stored.size()]; });
    }

    // Keeps the region inside the level and never empty. With a width of 10, x = 13 becomes 3, and
    // a region width of 9 becomes 9 % 7 + 1 = 3, which covers columns 3 to 5.
    Rect region{choices.x % extent.width, choices.y % extent.height};
    region.width = choices.regionWidth % (extent.width - region.x) + 1;
    region.height = choices.regionHeight % (extent.height - region.y) + 1;
    const Pixels written(config, {region.width, region.height},
                         [](unsigned x, unsigned y, unsigned s) { return Components{x, y, s, x * y}; });
    plain.write(written, region.x, region.y);
    // Only lossless footprints are checked here, since others need not return the exact pixels.
    if (config.footprint == ZQVTextureFootprint::Lossless && plain.read(region).bytes != written.bytes) {
        std::abort();
    }
    return plain.read().bytes;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Strictly larger, so that at least one stored byte follows the choices.
    if (size > sizeof(Choices)) {
        const auto choices = loadUnaligned<Choices>(data);
        const std::span<const uint8_t> stored(data + sizeof(Choices), size - sizeof(Choices));
        const Bytes expected = mergeAndRead(choices, stored, true);
        static const std::vector<int64_t> targets = codecTargets();
        for (const int64_t target : targets) {
            const CodecTarget chosen(target);
            if (mergeAndRead(choices, stored, false) != expected) {
                std::abort();
            }
        }
    }
    return 0;
}
