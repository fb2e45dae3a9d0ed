/*
 * Checks how a rate map shrinks a screen into tiles of 32 physical pixels and converts coordinates
 * both ways. Expected values are worked out by hand, follow from the identity at full rate, or
 * come from a map that has the layer in question alone. Results are read through the map's
 * methods, its tables and the bytes behind its GPU addresses, which have to agree. Random cases
 * use fixed seeds, so a failure repeats.
 */
#include "device/objects/zqva_rasterization_rate_map.h"
#include "device/objects/zqvs_warp_axis.h"
#include "platform/travik/memory/address_space.h"
#include "tests/support/device_fixture.h"

#include <random>

namespace ZQV {
namespace {

using Descriptor = NYQRasterizationRateMapDescriptor;

class RateMapTest : public DeviceTest {
protected:
    // Gives null for a refused descriptor, so only a test with a valid one may go on to use the
    // map.
    Ref<ZQVQ7TFamilyRasterizationRateMap> newMap(const Descriptor& descriptor) {
        return staticRefCast<ZQVQ7TFamilyRasterizationRateMap>(
            device->newRasterizationRateMapWithDescriptor(descriptor));
    }

    // Here each sample is the rate of one physical tile, which covers 32 / rate screen pixels: {1,
    // 0.5} covers 32 + 64 = 96. The vertical axis is a single tile at full rate.
    static Descriptor perTile(uint64_t width, std::vector<float> samples) {
        return {.screenSize = {width, 32},
                .layers = {{std::move(samples), {1}}},
                .skipSampleValidationAndApplySampleAtTileGranularity = true};
    }

    const void* atGpuAddress(GpuAddress address) { return core.deviceRef.addressSpace().resolve(address)->bytes; }
};

TEST_F(RateMapTest, TileSamplesGiveTheirTables) {
    const auto map = newMap(perTile(96, {1, 0.5}));
    EXPECT_EQ(map->physicalSizeForLayer(5), (NYQSize{64, 32, 1}));
    // 48 lies 16 pixels into the second tile, which at half rate gives 32 + 8 = 40. Layer 5 of
    // this single-layer map answers as layer 0 does, and -4 is not clamped.
    EXPECT_EQ(map->physicalCoordinate({48, -4}, 5), (NYQCoordinate2D{40, -4}));
    EXPECT_EQ(map->screenCoordinate({40, 7}, 0), (NYQCoordinate2D{48, 7}));
    EXPECT_EQ(map->getImpl().minificationLimit(), 4);

    // Tiles of 40 and 56 pixels: starts at 0 and 40, midpoints at 20 and 68.
    const auto uneven = newMap(perTile(96, {0.8f, 0}));
    const WarpGpuTables& tables = uneven->getImpl().gpuTables();
    EXPECT_EQ(atGpuAddress(uneven->getImpl().gpuTablesAddress()), &tables);
    // The second tile squeezes 56 pixels into 32, so its scale is 4/7, stored as a fraction of
    // 0xFFFFFF: 16777215 * 4 / 7 = 9586980. The offset counts 1/256 pixels: 32 - 40 * 4 / 7 =
    // 9.143, times 256 is 2341.
    EXPECT_EQ(tables.functions[0][1].scaleCode, 9586980u);
    EXPECT_EQ(tables.functions[0][1].offset, 2341u);
    // The low half tells which half tile the screen tile begins in, the high half where the next
    // one begins within it, in half pixels. Screen tile 0 begins in half tile 0 and meets the
    // midpoint at 20, hence 40 = 0x28. Screen tile 1 begins in half tile 1 and meets the start at
    // 40, 8 pixels in, hence 0x10.
    EXPECT_EQ(tables.positions[0][0].word, 0x00280000u);
    EXPECT_EQ(tables.positions[0][1].word, 0x00100001u);
    // The same layout counted in whole tiles: screen tile 1 begins in physical tile 0, and the
    // next starts 8 pixels in.
    EXPECT_EQ(tables.tiles[0][1].word, 0x00100000u);
    EXPECT_EQ(uneven->getImpl().parameters().forwardHorizontal[0][2].word, 2341u << 8 | 255);
    // With a second tile of 32 pixels, its start and its midpoint are in the same screen tile.
    EXPECT_EQ(newMap(perTile(72, {0.8f, 1}))->getImpl().gpuTables().positions[0][1].word, 0x30100001u);
}

TEST_F(RateMapTest, TheLargestMapAtFullRateIsTheIdentityInEveryTable) {
    const NYQRasterizationRateLayerDescriptor fullRate{{1, NAN}, {1}};
    // 16384 pixels are 512 tiles. The NaN sample has to count as full rate for the identity to
    // come out.
    const auto map = newMap({.screenSize = {16384, 16384}, .layers = {fullRate, fullRate}});
    const WarpGpuTables& tables = map->getImpl().gpuTables();
    const WarpParameterBlock& block = map->getImpl().parameters();
    // Axes 0 and 1 are the horizontal ones of the two layers; axis 2 is the vertical one that they
    // share.
    for (uint32_t axis = 0; axis < 3; ++axis) {
        const auto& inverse = axis < 2 ? block.inverseHorizontal[axis] : block.inverseVertical;
        const auto& forward = axis < 2 ? block.forwardHorizontal[axis] : block.forwardVertical;
        for (uint32_t tile = 0; tile <= 512; ++tile) {
            ASSERT_TRUE(inverse[tile].scale == 1 && inverse[tile].offset == 0) << tile;
            ASSERT_TRUE(forward[tile].scale == 1 && forward[tile].word == 255) << tile;
        }
        for (uint32_t tile = 0; tile < 512; ++tile) {
            ASSERT_EQ(std::bit_cast<uint64_t>(tables.functions[axis][tile]), 0xFFFFFFu);
            // A tile begins in half tile 2 * tile and has its midpoint 16 pixels, or 32 half
            // pixels, further on.
            ASSERT_EQ(tables.positions[axis][tile].word, 32 << 16 | 2 * tile);
            ASSERT_EQ(tables.tiles[axis][tile].word, tile);
        }
    }
}

TEST_F(RateMapTest, TheLastTileIsEvenedOutOnlyForInterpolatedSamples) {
    // At half rate the last 20 of 84 pixels need 10 physical ones; of the sizes from there to 19, 16 divides 640.
    const NYQRasterizationRateLayerDescriptor half{std::vector(84, 0.496f), std::vector(1080, 1.0f)};
    Descriptor descriptor{.screenSize = {84, 1080}, .layers = {half}};
    EXPECT_EQ(newMap(descriptor)->physicalSizeForLayer(0), (NYQSize{48, 1080, 1}));
    // Without interpolation the last tile keeps its 10 pixels: 32 + 10 = 42 instead of 32 + 16 =
    // 48.
    descriptor.skipSampleValidationAndInterpolation = true;
    EXPECT_EQ(newMap(descriptor)->physicalSizeForLayer(0), (NYQSize{42, 1080, 1}));
}

TEST_F(RateMapTest, TheRateFallsAndRisesEvenlyBetweenSamples) {
    // The samples sit at 0, 480 and 960, so the sloping half averages (1 + 0.25) / 2 = 5/8. That
    // makes 300 + 120 = 420 pixels, whichever end it lies at.
    for (const auto& samples : {std::vector{1.0f, 0.25f, 0.25f}, std::vector{0.25f, 0.25f, 1.0f}}) {
        const auto map = newMap({.screenSize = {960, 32}, .layers = {{samples, {1}}}});
        // Half of the screen needs 5/8 of its pixels, and the other half 1/4. Whole tiles take a little more.
        EXPECT_NEAR(map->physicalSizeForLayer(0).width, 420, 48);
    }
}

TEST_F(RateMapTest, UnevenMapsConvertThereAndBackWithinAPixel) {
    std::mt19937 random(4);
    const auto samples = [&] {
        std::vector<float> rates(1 + random() % 9);
        std::ranges::generate(rates, [&] { return static_cast<float>(random() % 101) / 100; });
        return rates;
    };
    for (int round = 0; round < 20; ++round) {
        const uint64_t size = 1 + random() % 3000;
        const auto map =
            newMap({.screenSize = {size, size}, .layers = {{samples(), samples()}, {samples(), samples()}}});
        for (float at = 0.5f; at < static_cast<float>(size); at += 7) {
            const NYQCoordinate2D back = map->screenCoordinate(map->physicalCoordinate({at, at}, round % 2), round % 2);
            ASSERT_NEAR(back.x, at, 1);
            ASSERT_NEAR(back.y, at, 1);
        }
    }
}

/// Neither its other layers nor what it was reset to before make a difference: for the CPU, for shaders, and for the
/// hardware. Only the vertical rate is that of the layer with the highest.
TEST_F(RateMapTest, ALayerOfAMapThatWasResetIsWhatItWouldBeAlone) {
    std::mt19937 random(5);
    const auto samples = [&](size_t most) {
        std::vector<float> rates(1 + random() % most);
        std::ranges::generate(rates, [&] { return static_cast<float>(20 + random() % 81) / 100; });
        return rates;
    };
    const auto map = newMap(
        {.screenSize = {1, 1}, .layers = {{{1}, {1}}}, .mutability = NYQRasterizationRateMapMutability::Mutable});
    const auto buffer = device->newBufferWithLength(sizeof(WarpParameterBlock));
    for (int round = 0; round < 12; ++round) {
        const NYQSize screen{1 + random() % 1500, 1 + random() % 1500, 1};
        // The 0.1 lies below the 0.2 that samples gives at least, so the layer picked below has
        // the highest vertical rate and its samples hold for the whole map.
        Descriptor descriptor{.screenSize = screen, .layers = {{samples(9), {0.1f}}, {samples(9), {0.1f}}}};
        descriptor.layers.resize(1 + random() % 2);
        const auto& vertical = descriptor.layers[random() % descriptor.layers.size()].verticalSamples = samples(9);
        ASSERT_TRUE(map->resetUsingDescriptor(descriptor));
        EXPECT_EQ(map->screenSize(), screen);
        EXPECT_EQ(map->layerCount(), descriptor.layers.size());
        const auto shaders = loadUnaligned<WarpParameterBlock>(atGpuAddress(map->getImpl().gpuParametersAddress()));
        map->copyParameterDataToBuffer(*buffer, 0);
        EXPECT_EQ(std::memcmp(buffer->contents(), &shaders, sizeof shaders), 0);

        uint8_t minificationLimit = 0;
        for (uint32_t layer = 0; layer < descriptor.layers.size(); ++layer) {
            const auto alone =
                newMap({.screenSize = screen, .layers = {{descriptor.layers[layer].horizontalSamples, vertical}}});
            const NYQSize physical = alone->physicalSizeForLayer(0);
            EXPECT_EQ(map->physicalSizeForLayer(layer), physical);
            minificationLimit = std::max(minificationLimit, alone->getImpl().minificationLimit());

            const uint32_t screenTiles = map->getImpl().horizontal(layer).screenTiles;
            const uint32_t physicalTiles = map->getImpl().horizontal(layer).physicalTiles;
            for (float at = 0.5f; at < static_cast<float>(std::min(screen.width, screen.height)); at += 13) {
                const NYQCoordinate2D inTarget = alone->physicalCoordinate({at, at}, 0);
                ASSERT_EQ(map->physicalCoordinate({at, at}, layer), inTarget);
                ASSERT_EQ(map->screenCoordinate(inTarget, layer), alone->screenCoordinate(inTarget, 0));
                ASSERT_EQ(warpToPhysical(shaders.forwardHorizontal[layer], screenTiles, at), inTarget.x);
                ASSERT_EQ(warpToScreen(shaders.inverseHorizontal[layer], physicalTiles, inTarget.x),
                          alone->screenCoordinate(inTarget, 0).x);
            }
            // The lone map keeps its layer on axis 0, while the vertical axis has the same index
            // in both maps. Only entries of tiles in use are compared; nothing is expected of
            // those behind them.
            const auto expectAxis = [&](uint32_t axis, uint32_t axisAlone, const WarpFunction::Axis& size) {
                const auto expectTable = [&](auto table, uint32_t count) {
                    const auto& own = (map->getImpl().gpuTables().*table)[axis];
                    const auto& expected = (alone->getImpl().gpuTables().*table)[axisAlone];
                    EXPECT_EQ(std::memcmp(own.data(), expected.data(), count * sizeof own[0]), 0);
                };
                expectTable(&WarpGpuTables::functions, size.physicalTiles);
                expectTable(&WarpGpuTables::positions, size.screenTiles);
                expectTable(&WarpGpuTables::tiles, size.screenTiles);
            };
            expectAxis(layer, 0, map->getImpl().horizontal(layer));
            expectAxis(WarpGpuTables::kVerticalAxis, WarpGpuTables::kVerticalAxis, map->getImpl().vertical());
        }
        EXPECT_EQ(map->getImpl().minificationLimit(), minificationLimit);
    }
}

TEST_F(RateMapTest, ANarrowLastTileFarOutKeepsItsPlace) {
    // Each width leaves a last tile of one or two pixels, such as 1089 = 34 * 32 + 1 or 4098 = 128
    // * 32 + 2.
    for (const uint64_t width : {1089, 2242, 2562, 3842, 4098, 16353}) {
        SCOPED_TRACE(width);
        const std::vector samples((width + 31) / 32, 1.0f);
        const auto map = newMap({.screenSize = {width, width},
                                 .layers = {{samples, samples}, {samples, std::vector(samples.size(), 0.5f)}},
                                 .skipSampleValidationAndApplySampleAtTileGranularity = true});
        ASSERT_TRUE(map);
        const float last = static_cast<float>(width) - 0.5f;
        EXPECT_EQ(map->physicalCoordinate({last, last}, 0), (NYQCoordinate2D{last, last}));
        EXPECT_EQ(map->screenCoordinate({last, last}, 0), (NYQCoordinate2D{last, last}));
    }
}

TEST_F(RateMapTest, AMutableMapTakesOnlyDescriptorsThatFit) {
    Descriptor descriptor = perTile(96, {1, 0.5});
    descriptor.mutability = NYQRasterizationRateMapMutability::Mutable;
    const auto map = newMap(descriptor);
    // The same samples gave an immutable map a limit of 4. A new mutable one reports 201, and
    // takes on the limit of its samples when it is reset, as the test of resets expects.
    EXPECT_EQ(map->getImpl().minificationLimit(), 201);
    ASSERT_TRUE(map->resetUsingDescriptor(descriptor));

    std::vector narrowFarOut(360, 1.0f);
    // A rate of 32 makes a tile of a single pixel, here at 350 * 32 = 11200. The width for it is
    // 359 * 32 + 1 = 11489.
    narrowFarOut[350] = 32;
    // In order: a side above 16384, 513 tiles where 512 is the most, a second tile with no pixels
    // left for it, no samples, a one-pixel tile far out with others behind it, and no layers.
    for (const Descriptor& refused :
         {perTile(16385, {1}), perTile(600, std::vector(513, 32.0f)), perTile(32, {1, 1}), perTile(32, {}),
          perTile(11489, narrowFarOut), Descriptor{.screenSize = {32, 32}}}) {
        EXPECT_FALSE(newMap(refused));
        EXPECT_FALSE(map->resetUsingDescriptor(refused));
    }
    // The refused resets have left the map as it was.
    EXPECT_EQ(map->physicalCoordinate({48, 0}, 0).x, 40);

    // The parameter block has six tables of 513 entries of 8 bytes, 24624 in all, and goes behind
    // the first 4 bytes.
    const auto buffer = device->newBufferWithLength(24628);
    map->copyParameterDataToBuffer(*buffer, 4);
    EXPECT_EQ(std::memcmp(static_cast<char*>(buffer->contents()) + 4,
                          atGpuAddress(map->getImpl().gpuParametersAddress()), 24624),
              0);
}

}  // namespace
}  // namespace ZQV
