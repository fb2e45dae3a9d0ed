// What a device says that it can do is what it does.
#include "platform/system/recorder.h"
#include "support/zqvs_math.h"
#include "tests/support/device_fixture.h"
#include "tests/support/dice.h"

#include <nyxel/nyxel.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using Type = NYQTextureType;
using enum NYQPixelFormat;

class Capabilities : public DeviceTest {
protected:
    bool makes(const NYQTextureDescriptor& descriptor) { return bool(device->newTextureWithDescriptor(descriptor)); }
    bool makes(NYQPixelFormat format) { return makes({.pixelFormat = format, .width = 64, .height = 64}); }
    bool makesSamples(NYQPixelFormat format, uint64_t count, uint64_t arrayLength = 1) {
        return makes({.textureType = arrayLength > 1 ? Type::Type2DMultisampleArray : Type::Type2DMultisample,
                      .pixelFormat = format,
                      .width = 64,
                      .height = 64,
                      .sampleCount = count,
                      .arrayLength = arrayLength,
                      .usage = NYQTextureUsageRenderTarget});
    }
};

TEST_F(Capabilities, AreWhatTheDeviceDoes) {
    const auto buffer = device->newBufferWithLength(1 << 16);
    const auto makesRateMap = [&](uint64_t layers) {
        const std::vector<NYQRasterizationRateLayerDescriptor> rates(layers, {{1}, {1}});
        return bool(device->newRasterizationRateMapWithDescriptor({.screenSize = {64, 64, 1}, .layers = rates}));
    };
    const auto makesSamplesOf = [&](uint64_t bytes) {
        return bool(device->newCounterSampleBufferWithLength(bytes, "", nullptr));
    };
    const auto library = device->newLibraryWithSource(
        R"({install_name: "lib", functions: [{name: "mesh", type: Mesh}, {name: "help", type: Visible}]})", nullptr);
    NYQMeshRenderPipelineDescriptor mesh;
    mesh.meshFunction = library->newFunctionWithName("mesh");
    const std::tuple<const char*, bool, bool> cases[] = {
        {"memoryless textures", device->supportsMemorylessRenderTargets(),
         makes({.resourceOptions = NYQResourceStorageModeMemoryless, .usage = NYQTextureUsageRenderTarget})},
        {"multisampled arrays", device->supportsTexture2DMultisampleArray(), makesSamples(RGBA8, 4, 2)},
        {"samples of 32-bit channels", device->supports32bpcMSAATextures(), makesSamples(RGBA32F, 4)},
        {"block compression", device->supportsBCTextureCompression(), makes(BC1_RGBA_UNORM)},
        {"BGR10A2", device->supportsBGR10A2(), makes(BGR10_A2)},
        {"sparse textures", device->supportsPlacementSparse(),
         makes({.width = 256,
                .height = 256,
                .resourceOptions = NYQResourceStorageModePrivate,
                .placementSparsePageSize = NYQSparsePageSize::Size16K})},
        {"mesh functions", device->supportsMeshShaders(),
         bool(device->newRenderPipelineStateWithMeshDescriptor(mesh, 0, nullptr, nullptr))},
        {"dynamic libraries", device->supportsDynamicLibraries(), bool(device->newDynamicLibrary(*library, nullptr))},
        {"ray tracing", device->supportsRaytracing(), bool(device->newAccelerationStructureWithSize(1024))},
        {"deadline profiles", device->supportsDeadlineProfile(), bool(device->newProfileWithExecutionSize(1))},
        {"late events", device->supportsLateEvalEvent(), bool(device->newLateEvalEvent())},
    };
    for (const auto& [name, answer, works] : cases) {
        EXPECT_EQ(answer, works) << name;
    }
    for (uint64_t count = 2; count <= 16; ++count) {
        EXPECT_EQ(device->supportsSampleCount(count), makesSamples(RGBA8, count)) << count;
    }
    for (const auto pageSize : {NYQSparsePageSize::Size16K, NYQSparsePageSize::Size64K, NYQSparsePageSize::Size256K}) {
        for (const uint64_t samples : {1, 2, 4}) {
            const NYQSize tile = device->tileSizeWithSparsePageSize(pageSize, Type::Type2D, RGBA8, samples);
            EXPECT_EQ(tile.width * tile.height * samples * 4, device->sparseTileSizeInBytesForSparsePageSize(pageSize));
        }
    }
    const uint64_t alignment = device->linearTextureAlignmentBytes();
    const auto makesLinear = [&](uint64_t offset, uint64_t bytesPerRow) {
        return bool(buffer->newTextureWithDescriptor({.width = 16, .height = 16}, offset, bytesPerRow));
    };
    EXPECT_TRUE(makesLinear(alignment, 64 + alignment));
    EXPECT_FALSE(makesLinear(alignment / 2, 64));
    EXPECT_FALSE(makesLinear(0, 64 + alignment / 2));

    const uint64_t layers = device->maxRasterizationRateLayerCount();
    EXPECT_TRUE(makesRateMap(layers) && !makesRateMap(layers + 1));
    const uint64_t sampleBytes = device->counterSampleBufferLimits().at("maxBufferSize");
    EXPECT_TRUE(makesSamplesOf(sampleBytes) && !makesSamplesOf(sampleBytes + 8));
}

TEST_F(Capabilities, LimitsOfTheEncodersAreThoseThatTheyAreHeldTo) {
    const auto queue = device->newCommandQueue();
    const auto commandBuffers = std::array{queue->commandBuffer(), queue->commandBuffer()};
    const auto compute = commandBuffers[0]->computeCommandEncoder();
    const auto render = commandBuffers[1]->renderCommandEncoderWithDescriptor(
        {.visibilityResultBuffer = device->newBufferWithLength(1 * MiB),
         .renderTargetWidth = 32,
         .renderTargetHeight = 32,
         .defaultRasterSampleCount = 1});
    const struct {
        const char* name;
        uint64_t most;
        uint64_t step;
        std::function<void(uint64_t)> use;
    } cases[] = {
        {"kernel textures", device->maxComputeTextures(), 1, [&](auto n) { compute->setTexture(nullptr, n - 1); }},
        {"vertex textures", device->maxVertexTextures(), 1, [&](auto n) { render->setVertexTexture(nullptr, n - 1); }},
        {"fragment textures", device->maxFragmentTextures(), 1,
         [&](auto n) { render->setFragmentTexture(nullptr, n - 1); }},
        {"visibility results", device->maxVisibilityQueryOffset(), 8,
         [&](auto offset) { render->setVisibilityResultMode(NYQVisibilityResultMode::Counting, offset); }},
    };
    for (const auto& [name, most, step, use] : cases) {
        const sys::Recorder reports;
        use(most);
        EXPECT_THAT(reports.failures(), testing::IsEmpty()) << name;
        use(most + step);
        EXPECT_THAT(reports.failures(), testing::SizeIs(1)) << name;
    }
    compute->endEncoding();
    render->endEncoding();
}

TEST_F(Capabilities, AFullChainOfLevelsEndsWithOnePixel) {
    for (const auto& [width, height, levels] : {std::array{1, 1, 1}, {100, 3, 7}, {3, 100, 7}, {256, 256, 9}}) {
        auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(RGBA8, width, height, true);
        EXPECT_EQ(descriptor.mipmapLevelCount, levels);
        EXPECT_TRUE(makes(descriptor));
        ++descriptor.mipmapLevelCount;
        EXPECT_FALSE(makes(descriptor));
    }
    // The longest side of a volume may be its depth.
    EXPECT_TRUE(makes({Type::Type3D, RGBA8, 4, 2, 64, 7}));
    EXPECT_FALSE(makes({Type::Type3D, RGBA8, 4, 2, 64, 8}));
}

/// A program can fill a heap to the last byte with resources of the sizes and alignments that it is told.
TEST_F(Capabilities, SizesAndAlignmentsAreThoseThatHeapsNeed) {
    test::Dice dice(1);
    for (int round = 0; round < 20; ++round) {
        struct Piece {
            NYQSizeAndAlign need;
            std::function<Ref<NYQResource>(NYQHeap&, uint64_t offset)> place;
        };
        std::vector<Piece> pieces(dice.between(2, 12));
        std::vector<uint64_t> offsets;
        uint64_t end = 0;
        for (auto& [need, place] : pieces) {
            dice.choose(
                [&] {
                    const uint64_t length = dice.upTo(20000);
                    need = device->heapBufferSizeAndAlignWithLength(length, NYQResourceStorageModePrivate);
                    place = [=](NYQHeap& heap, uint64_t at) { return heap.newBufferWithLength(length, 0, at); };
                },
                [&] {
                    const NYQTextureDescriptor descriptor{.pixelFormat = dice.pick({R8, RGBA8, RGBA16F}),
                                                          .width = dice.upTo(200),
                                                          .height = dice.upTo(200),
                                                          .resourceOptions = NYQResourceStorageModePrivate};
                    need = device->heapTextureSizeAndAlignWithDescriptor(descriptor);
                    place = [=](NYQHeap& heap, uint64_t at) { return heap.newTextureWithDescriptor(descriptor, at); };
                },
                [&] {
                    const uint64_t size = dice.upTo(40000);
                    need = device->heapAccelerationStructureSizeAndAlignWithSize(size);
                    place = [=](NYQHeap& heap, uint64_t at) { return heap.newAccelerationStructureWithSize(size, at); };
                });
            offsets.push_back(alignUp(end, need.align));
            end = offsets.back() + need.size;
        }
        const auto heap = device->newHeapWithDescriptor({.size = end, .type = NYQHeapType::Placement});
        for (size_t index = 0; index < pieces.size(); ++index) {
            const auto resource = pieces[index].place(*heap, offsets[index]);
            ASSERT_TRUE(resource) << index;
            EXPECT_EQ(resource->res().info.resourceID, heap->backingResource()->res().info.resourceID);
            const bool isStructure = dynamic_cast<const NYQAccelerationStructure*>(resource.get());
            EXPECT_EQ(resource->res().hardwareAddress % (isStructure ? 16 * KiB : 16), 0u) << "as the GPU needs it";
        }
    }
}

}  // namespace
}  // namespace ZQV
