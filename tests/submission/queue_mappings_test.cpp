/*
 * Mapping updates and copies made on a newer queue are collected and submitted ahead of its next
 * work, and these tests check the result. The fixture supplies the queue, a placement heap and
 * sparse textures. A test makes its mapping calls, then forces a submission with flush or with a
 * pass, and reads the recorded submission back. Texture mappings are compared word by word as
 * kernel commands, buffer mappings by which addresses a segment can reach.
 */
#include "platform/system/recorder.h"
#include "tests/submission/submission_fixture.h"

#include <nyxel/command_queue4.h>
#include <nyxel/heap.h>
#include <nyxel/texture.h>

namespace ZQV {
namespace {

using testing::ElementsAre;

class QueueMappingsTest : public SubmissionTest {
protected:
    /// 256 x 128 pixels, which are 4 x 2 small pages. Shader writes make it tier 1.
    Ref<NYQTexture> newTexture(NYQSparsePageSize pageSize, NYQTextureUsage usage = NYQTextureUsageShaderWrite) {
        // A 16 KiB page of 4-byte pixels covers 64 x 64 of them, so page x, y has the index y * 4
        // + x in this texture.
        NYQTextureDescriptor descriptor;
        descriptor.pixelFormat = NYQPixelFormat::RGBA8;
        descriptor.width = 256;
        descriptor.height = 128;
        descriptor.usage = usage;
        descriptor.resourceOptions = NYQResourceStorageModePrivate;
        descriptor.placementSparsePageSize = pageSize;
        return device->newTextureWithDescriptor(descriptor);
    }

    // Signals an event that nobody waits for, just to give the queue some work that takes pending
    // mappings along.
    void flush() { newerQueue->signalEvent(device->newSharedEvent().get(), 1); }

    static std::vector<uint32_t> wordsOf(const test::KernelCommand& command) {
        return test::readArrayAt<uint32_t>(command.bytes(), 0, command.bytes().size() / 4);
    }

    const Ref<NYQ4CommandQueue> newerQueue = device->newNYQ4CommandQueue();
    const Ref<NYQHeap> heap = device->newHeapWithDescriptor({.size = 1 * MiB, .type = NYQHeapType::Placement});
    // Members are initialized in the order of their declaration, so this must stay below the heap.
    const uint32_t heapID = heap->backingResource()->res().info.resourceID;
};

TEST_F(QueueMappingsTest, Tier1MappingsReachTheKernelBeforeTheQueuesNextWork) {
    const auto texture = newTexture(NYQSparsePageSize::Size16K), twin = newTexture(NYQSparsePageSize::Size16K);
    const uint32_t textureID = texture->res().info.resourceID, twinID = twin->res().info.resourceID;
    const NYQ4UpdateSparseTextureMappingOperation updates[] = {
        {NYQSparseMappingMode::Map, {{1, 0, 0}, {2, 2, 1}}, 0, 0, 5},
        {NYQSparseMappingMode::Map, {{4, 0, 0}, {1, 1, 1}}},
    };
    const NYQ4UpdateSparseTextureMappingOperation unmap[] = {{NYQSparseMappingMode::Unmap, {{}, {1, 1, 1}}}};
    const NYQ4CopySparseTextureMappingOperation copy[] = {{.sourceRegion = {{1, 1, 0}, {2, 1, 1}}}};

    {
        const sys::Recorder reports;
        newerQueue->updateTextureMappings(texture.get(), heap.get(), updates);
        newerQueue->updateTextureMappings(texture.get(), nullptr, unmap);
        newerQueue->copyTextureMappingsFromTexture(texture.get(), twin.get(), copy);
        newerQueue->copyTextureMappingsFromTexture(texture.get(), newTexture(NYQSparsePageSize::Size64K).get(), copy);
        newerQueue->copyTextureMappingsFromTexture(
            texture.get(), newTexture(NYQSparsePageSize::Size16K, NYQTextureUsageShaderRead).get(), copy);
        // One report is for the region outside the texture, one for a copy to a texture with other
        // page sizes, and one for a copy to a texture without shader writes.
        EXPECT_THAT(reports.failures(), testing::SizeIs(3));
    }
    // The calls so far must not have submitted anything by themselves.
    EXPECT_TRUE(recorder.all().empty());
    flush();

    const auto commands = test::commandsOf(recorder.last());
    ASSERT_EQ(commands.size(), 4u);
    // The second word is the command's size: 13 words are 52 bytes. Five words come first, the
    // last of them the number of ranges, and then four for each range. Here 5, 2, 1 means two
    // pages from heap page 5 at texture page 1, and 7, 2, 5 is the second row.
    EXPECT_THAT(wordsOf(commands[0]), ElementsAre(16, 52, heapID, textureID, 2, 1, 5, 2, 1, 1, 7, 2, 5));
    EXPECT_THAT(wordsOf(commands[1]), ElementsAre(16, 36, 0, textureID, 1, 0, 0, 1, 0));
    // The source region begins at page 1, 1, which has the index 5, and its two pages go to page 0
    // of the twin.
    EXPECT_THAT(wordsOf(commands[2]), ElementsAre(17, 36, textureID, twinID, 1, 0, 5, 2, 0));
    // Sizes such as 52 and 36 are not multiples of 8, so the stream as a whole has to be padded.
    EXPECT_EQ(recorder.last().kernelCommands.size() % 8, 0u);
    EXPECT_EQ(core.decay.activityCount(), 0);
}

TEST_F(QueueMappingsTest, APassThatUsesAHeapReachesTheBufferPagesMappedFromIt) {
    const auto buffer = device->newBufferWithLength(1 * GiB, NYQResourceStorageModePrivate, NYQSparsePageSize::Size64K);
    // Buffer pages 100 to 105 get heap pages 3 to 8, then 102 to 104 are taken away again. That
    // leaves 100, 101 and 105, and page 101 lies at heap page 4.
    const NYQ4UpdateSparseBufferMappingOperation map[] = {{NYQSparseMappingMode::Map, {100, 6}, 3},
                                                          {NYQSparseMappingMode::Unmap, {102, 3}}};
    newerQueue->updateBufferMappings(buffer.get(), heap.get(), map);

    const auto segment = submitCommand([&](ContextCommon& context) {
        context.addResource(*buffer, kUsageRead);
        // The null entry must be passed over without keeping the heap behind it from being used.
        context.useHeaps(std::array<const NYQHeap*, 2>{nullptr, heap.get()}, kUsageReadWrite);
        EXPECT_TRUE(context.apiResourceList->contains(heap.get()));
    });
    EXPECT_EQ(segment.usageOf(heapID), 3u);
    EXPECT_EQ(segment.memoryFrom(buffer->gpuAddress() + 101 * 64 * KiB).data(),
              segment.memoryFrom(heap->backingResource()->res().hardwareAddress + 4 * 64 * KiB).data());
    // The range goes two pages beyond the mapping on both sides, to catch one that is too long or
    // shifted.
    for (uint64_t page = 98; page < 108; ++page) {
        EXPECT_EQ(segment.canReach(buffer->gpuAddress() + page * 64 * KiB), page == 100 || page == 101 || page == 105);
    }
}

TEST_F(QueueMappingsTest, AViewsLevelsAndSlicesAreMappedWhereItsParentHasThem) {
    NYQTextureDescriptor descriptor;
    descriptor.textureType = NYQTextureType::Type2DArray;
    descriptor.pixelFormat = NYQPixelFormat::RGBA8;
    descriptor.width = descriptor.height = 512;
    descriptor.mipmapLevelCount = 3;
    descriptor.arrayLength = 3;
    descriptor.usage = NYQTextureUsageShaderWrite;
    descriptor.resourceOptions = NYQResourceStorageModePrivate;
    descriptor.placementSparsePageSize = NYQSparsePageSize::Size16K;
    const auto texture = device->newTextureWithDescriptor(descriptor);
    const auto view =
        texture->newTextureViewWithPixelFormat(NYQPixelFormat::RGBA8, NYQTextureType::Type2DArray, {1, 2}, {1, 2});
    // The view begins at its parent's level 1 and slice 1. Its level 0 and slice 1 are therefore
    // the parent's level 1 and slice 2, as the second array spells out.
    const NYQ4UpdateSparseTextureMappingOperation own[] = {
        {NYQSparseMappingMode::Map, {{1, 0, 0}, {2, 2, 1}}, 0, 1, 5}};
    const NYQ4UpdateSparseTextureMappingOperation parents[] = {
        {NYQSparseMappingMode::Map, {{1, 0, 0}, {2, 2, 1}}, 1, 2, 5}};
    const NYQ4CopySparseTextureMappingOperation ownCopy[] = {{.sourceRegion = {{}, {2, 1, 1}},
                                                              .sourceLevel = 0,
                                                              .sourceSlice = 0,
                                                              .destinationLevel = 0,
                                                              .destinationSlice = 1}};
    const NYQ4CopySparseTextureMappingOperation parentsCopy[] = {{.sourceRegion = {{}, {2, 1, 1}},
                                                                  .sourceLevel = 1,
                                                                  .sourceSlice = 1,
                                                                  .destinationLevel = 1,
                                                                  .destinationSlice = 2}};
    newerQueue->updateTextureMappings(view.get(), heap.get(), own);
    newerQueue->updateTextureMappings(texture.get(), heap.get(), parents);
    newerQueue->copyTextureMappingsFromTexture(view.get(), view.get(), ownCopy);
    newerQueue->copyTextureMappingsFromTexture(texture.get(), texture.get(), parentsCopy);
    flush();
    const auto commands = test::commandsOf(recorder.last());
    ASSERT_GE(commands.size(), 4u);
    // The words include the texture's ID, so a view's commands must also name the same resource as
    // its parent's.
    EXPECT_EQ(wordsOf(commands[0]), wordsOf(commands[1]));
    EXPECT_EQ(wordsOf(commands[2]), wordsOf(commands[3]));
}

}  // namespace
}  // namespace ZQV
