// Sparse mappings, from the three places that can ask for them.
#include "blit/operations/zqvs_blit_back_end.h"
#include "blit/zqvs_blit_types.h"
#include "compiler/keys/zqvs_driver_keys.h"
#include "hardware/commands/zqvs_compute_command.h"
#include "platform/system/recorder.h"
#include "tests/blit/blit_fixture.h"
#include "tests/blit/random_resources.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/heap.h>

namespace ZQV {
namespace {

using enum NYQSparseTextureMappingMode;
using testing::ElementsAre;
using Inputs = ZQVSparseTextureConstInputs;

// Several tests below expect this word first in a list of barriers, alone or with a second word
// behind it.
constexpr uint32_t kBarrier = 0x60000160;

// Origin and size count tiles, not elements, and the region is one slice deep at z 0. Tests that
// need another depth or another z write their region out instead.
constexpr NYQRegion tiles(uint64_t x, uint64_t y, uint64_t width, uint64_t height) {
    return {{x, y, 0}, {width, height, 1}};
}

// Reads the array in buffer 0, which has one record for each layer of the grid. That holds for
// batches of mappings, moves and counts. A header copy keeps another kind of record there, so
// tests that may meet one look at the key before they call this.
std::vector<Inputs> requestsOf(const DecodedBlit& batch) {
    const auto requests = test::readArrayAt<Inputs>(batch.command.memoryFrom(batch.buffer(0)), 0, batch.grid[2]);
    for (const Inputs& request : requests) {
        // Zero means that the request has no such address. Any other one must be reachable for the
        // command that carries the batch, or the test fails here rather than in its own
        // comparison.
        for (const GpuAddress address : {request.translationTableAddress, request.auxiliaryAddress}) {
            EXPECT_TRUE(address == 0 || batch.command.canReach(address));
        }
    }
    return requests;
}

/// The words of the page table that a request changes.
std::vector<uint32_t> entriesOf(const Inputs& request) {
    // Tiles are taken row by row. In a request 3 tiles wide, index 4 is column 1 of row 1. The
    // result holds word indices, so callers that want an address multiply by four and add the
    // table's.
    std::vector<uint32_t> entries;
    for (uint32_t index = 0; index < request.tileCount(); ++index) {
        entries.push_back(get_pte_offset(request, index % request.tileCountX, index / request.tileCountX));
    }
    return entries;
}

// A function of its own so that each() can apply it to a whole list of blits and the test can
// compare the lengths of all batches at once.
uint32_t batchSize(const DecodedBlit& batch) {
    return batch.grid[2];
}

// Gives each test a sparse heap with a texture of its own, and a heap of pages to place. The
// texture takes its pages from the heap, so the heap is declared, and thus built, before it. With
// RGBA8 elements of 4 bytes, a page of 16 KiB is a tile of 64 x 64 elements and one of 64 KiB a
// tile of 128 x 128; most numbers in the tests follow from these two.
class SparseMappingTest : public BlitTest {
protected:
    // Each call makes a separate heap, which a test needs when it wants textures whose pages come
    // from different places.
    Ref<NYQHeap> newSparseHeap() {
        return device->newHeapWithDescriptor(
            {.size = 4 * MiB, .type = NYQHeapType::Sparse, .sparsePageSize = NYQSparsePageSize::Size16K});
    }
    // A texture of four slices with all mipmaps, in private storage. Tests that want a volume
    // start from this and change the type; they also set the array length back to 1, since a
    // volume has depth instead of slices.
    static NYQTextureDescriptor slices(uint64_t width, uint64_t height, NYQPixelFormat format = NYQPixelFormat::RGBA8) {
        NYQTextureDescriptor descriptor = plainTexture(format, width, height, true);
        descriptor.textureType = NYQTextureType::Type2DArray;
        descriptor.arrayLength = 4;
        descriptor.resourceOptions = NYQResourceStorageModePrivate;
        return descriptor;
    }
    // Such a texture belongs to no heap; its pages are named in each mapping. The descriptor is
    // taken by value, so the caller's copy keeps no placement page size and can still be used for
    // a texture of a sparse heap.
    Ref<NYQTexture> newPlacementTexture(NYQTextureDescriptor descriptor) {
        descriptor.placementSparsePageSize = NYQSparsePageSize::Size64K;
        return newTexture(descriptor);
    }

    // Sends the work through the encoder that exists for mappings alone, while classic() and
    // newer() use the other two ways in. The encoder has to end before the commit, and decoding
    // comes after it because it reads what was submitted.
    DecodedBlits resourceState(sys::FunctionRef<void(NYQResourceStateCommandEncoder&)> encode) {
        const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
        const Ref<NYQResourceStateCommandEncoder> encoder = commandBuffer->resourceStateCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        commandBuffer->commit();
        return decodeLast();
    }

    const Ref<NYQHeap> heap = newSparseHeap();
    // Holds 64 pages of 64 KiB. A mapping names the first of them by its index, and the tiles
    // after it take the following ones.
    const Ref<NYQHeap> pages = device->newHeapWithDescriptor(
        {.size = 4 * MiB, .type = NYQHeapType::Placement, .sparsePageSize = NYQSparsePageSize::Size64K});
    // Level 0 has 16 x 16 tiles, and levels 0 to 4 have 256, 64, 16, 4 and 1. Level 5 is 32
    // elements wide, less than a tile, so the tail starts there and fills one more page. Level 0
    // of the four slices alone would need 16 MiB, four times what the heap has, which is fine as
    // long as tests map only a few tiles.
    const Ref<NYQTexture> texture = heap->newTextureWithDescriptor(slices(1024, 1024));
};

// Requests are gathered into one dispatch as long as their order cannot matter. The test makes
// them meet in turn by a shared tile, by another heap and by another mode, and reads from the
// batch lengths where a new dispatch began.
TEST_F(SparseMappingTest, RequestsShareADispatchUntilTheyMeet) {
    const Ref<NYQHeap> otherHeap = newSparseHeap();
    const auto stranger = otherHeap->newTextureWithDescriptor(slices(256, 256));
    const DecodedBlits blits = resourceState([&](auto& e) {
        e.updateTextureMapping(texture.get(), Map, tiles(0, 0, 2, 3), 2, 3);
        e.updateTextureMapping(texture.get(), Map, tiles(0, 0, 5, 2), 0, 1);
        e.updateTextureMapping(texture.get(), Map, tiles(0, 0, 1, 1), 6, 0);  // Inside the tail.
        // Tile (1, 1) of slice 1 is already among the 5 x 2 tiles of the second request, so the
        // two must not run side by side.
        e.updateTextureMapping(texture.get(), Map, tiles(1, 1, 1, 1), 0, 1);
        // Another heap means another queue of pages, so this cannot join the batch before it.
        e.updateTextureMapping(stranger.get(), Map, tiles(0, 0, 1, 1), 0, 0);
        // The tile differs from that of the request before, but the mode does too, and a batch has
        // one mode.
        e.updateTextureMapping(stranger.get(), Unmap, tiles(1, 0, 1, 1), 0, 0);
    });
    // Six calls give five requests. The one for level 6 adds none, because the tail starts at
    // level 5 and is mapped through that level.
    ASSERT_THAT(each(blits, batchSize), ElementsAre(2, 1, 1, 1));
    const std::vector<Inputs> first = requestsOf(blits[0]);
    // Entries of a slice start 512 after those of the slice before. Level 2 of slice 3 is thus at
    // 3 * 512 + 256 + 64 = 1856, behind the pages of levels 0 and 1. The word in the table is not
    // the same number: 1856 is 7 * 256 + 64, and the word is 7 * 512 + 64 = 3648.
    EXPECT_EQ(std::pair(first[0].pageIndexBase, get_pte_offset(first[0], 0, 0)), std::pair(1856u, 3648u));
    EXPECT_EQ(
        std::tuple(first[0].translationTableAddress, first[0].auxiliaryAddress, first[0].isMap, first[0].groupElements),
        std::tuple(impl(texture).gpuAddress(), impl(texture).sparseHeap->pageQueueAddress, 1, 16));
    // The upper half is the number of tiles in the whole batch, 2 * 3 + 5 * 2 = 16.
    EXPECT_EQ(blits[0].command.read<uint64_t>(first[0].tileTotalAddress), uint64_t{16} << 32 | UINT32_MAX);
    // The total is kept once for a batch, and its first request is the one that points to it.
    EXPECT_EQ(first[1].tileTotalAddress, 0);
    EXPECT_EQ(blits[0].recordAt<uint32_t>(1), 2);
    EXPECT_THAT(blits[3].barriersAfter, ElementsAre(kBarrier, 0x6002C102));

    // The remaining checks concern the command around the dispatch: which resources it declares,
    // which stage its work counts as, and that it is marked as sparse work with a pool to spill
    // into.
    const test::KernelCommand& command = blits[0].command;
    EXPECT_EQ(command.usageOf(*impl(texture).companionResources()[1]), 3);
    EXPECT_EQ(command.head().stages.work, kStageResourceState);
    EXPECT_EQ(command.record<ZQVComputeCommandRec>().hasSparseWork, 1);
    EXPECT_NE(command.record<ZQVComputeCommandRec>().spill.minimumPoolBytes, 0);
}

// Maps every tile of level 0 in all four slices, one by one. No two requests meet, so nothing but
// the room for their records ends a batch. A batch reads its records as one array, so when the
// pool needs new memory the records gathered so far must not be left apart from the later ones.
TEST_F(SparseMappingTest, ABatchsRecordsAreContiguousWhenThePoolGrows) {
    const DecodedBlits blits = resourceState([&](auto& e) {
        for (uint64_t index = 0; index < 1024; ++index) {
            // Index 700, for example, is tile (12, 11) of slice 2.
            e.updateTextureMapping(texture.get(), Map, tiles(index % 16, index / 16 % 16, 1, 1), 0, index / 256);
        }
    });
    uint32_t index = 0;
    for (const DecodedBlit& batch : blits) {
        for (const Inputs& request : requestsOf(batch)) {
            // The order of the calls has to survive the batching. For index 700 the request must
            // name tile (12, 11) and page index 2 * 512 = 1024.
            ASSERT_EQ(std::tuple(request.firstTileX, request.firstTileY, request.pageIndexBase),
                      std::tuple(index % 16, index / 16 % 16, index / 256 * 512));
            ++index;
        }
    }
    EXPECT_EQ(index, 1024);
    // A dispatch for each request would also pass the checks above, so this demands more than 16
    // requests to a batch on average.
    EXPECT_LT(blits.size(), 64);
}

// A level that is thinner than a tile belongs to the tail even when it still fills several pages.
// One call for the first level of the tail must therefore become a request for each run of pages
// up to the last level.
TEST_F(SparseMappingTest, TheTailReachesTheLevelsBehindIt) {
    // Level 1 is thinner than a tile, and level 4 the first that is smaller than a page.
    const auto thin = heap->newTextureWithDescriptor(slices(4096, 64));
    const DecodedBlits mapped =
        classic([&](NYQBlitCommandEncoder& e) { e.updateTextureMapping(thin.get(), Map, tiles(0, 0, 1, 1), 1, 0); });
    std::vector<std::pair<uint32_t, bool>> levels;
    for (const Inputs& request : requestsOf(mapped.at(0))) {
        levels.emplace_back(request.tileCount(), request.isTailFollowUp);
    }
    // Level 1 has 2048 x 32 elements of 4 bytes, which is 16 pages. Level 2 has 4 pages and level
    // 3 has one. Levels from 4 on share the last page, so they need a single request. All but the
    // first are marked as following up, so that the tail can be told from separate mappings.
    EXPECT_THAT(levels, ElementsAre(std::pair(16, false), std::pair(4, true), std::pair(1, true), std::pair(1, true)));

    // Counters are read and reset through the same batches. The first three calls all reset and
    // touch different slices; the fourth only reads, and so needs a dispatch of its own.
    const DecodedBlits counted = classic([&](NYQBlitCommandEncoder& e) {
        e.getTextureAccessCounters(texture.get(), tiles(0, 0, 2, 5), 0, 0, true, buffer.get(), 64);
        e.resetTextureAccessCounters(texture.get(), tiles(0, 0, 3, 1), 0, 1);
        e.resetTextureAccessCounters(texture.get(), tiles(0, 0, 1, 1), 0, 3);
        e.getTextureAccessCounters(texture.get(), tiles(0, 0, 1, 1), 0, 2, false, buffer.get(), 100);
    });
    // A batch runs with the largest width and height among its requests and one layer for each.
    // From 2 x 5, 3 x 1 and 1 x 1 tiles comes a grid of 3 x 5 x 3.
    ASSERT_THAT(each(counted, &DecodedBlit::grid), ElementsAre(CDM::Extent{3, 5, 3}, CDM::Extent{1, 1, 1}));
    // For a request that reads counters, the auxiliary address is where they go: offset 64 of the
    // buffer, as in the call.
    EXPECT_EQ(std::pair(counted[0].key, requestsOf(counted[0])[0].auxiliaryAddress), std::pair(2u, base + 64));
    EXPECT_THAT(counted[0].barriersBefore, ElementsAre(0x60028102));
    EXPECT_THAT(counted[1].barriersAfter, ElementsAre(kBarrier, 0x60028102));
}

// The hardware request covers tiles of one depth slice, so a region with depth has to be split.
// Slices of a volume come from the region's z, and the slice argument stays 0.
TEST_F(SparseMappingTest, AVolumeIsMappedByDepthSlice) {
    NYQTextureDescriptor descriptor = plainTexture(NYQPixelFormat::RGBA8, 256, 256);
    descriptor.textureType = NYQTextureType::Type3D;
    descriptor.depth = 8;
    descriptor.resourceOptions = NYQResourceStorageModePrivate;
    const auto volume = heap->newTextureWithDescriptor(descriptor);
    // The first region is slice 1 alone and the second covers slices 4 and 5, which makes three
    // requests.
    const NYQRegion regions[] = {{{0, 0, 1}, {1, 1, 1}}, {{0, 0, 4}, {2, 1, 2}}};
    const uint64_t zeros[2] = {};
    const DecodedBlits blits =
        resourceState([&](auto& e) { e.updateTextureMappings(volume.get(), Map, regions, zeros, zeros); });
    const std::vector<Inputs> requests = requestsOf(blits.at(0));
    ASSERT_EQ(requests.size(), 3u);
    // The first request is for slice 1, so its page index is also the distance between two slices,
    // and the others can be checked as multiples of it.
    const uint32_t slicePages = requests[0].pageIndexBase;
    // A slice of 256 x 256 elements has 4 x 4 tiles, so fewer than 16 entries would let slices run
    // into each other.
    EXPECT_GE(slicePages, 16u);
    EXPECT_EQ(std::tuple(requests[1].pageIndexBase, requests[2].pageIndexBase, requests[2].tileCount()),
              std::tuple(4 * slicePages, 5 * slicePages, 2));

    // Each slice has a counter for every tile, behind those of the slice before.
    const DecodedBlits counted = classic([&](NYQBlitCommandEncoder& e) {
        e.getTextureAccessCounters(volume.get(), {{}, {2, 3, 3}}, 0, 0, false, buffer.get(), 64);
    });
    // A region of 2 x 3 tiles has 6 counters of 4 bytes, 24 bytes for each slice. With a start at
    // 64, the three slices write at 64, 88 and 112.
    const auto at = [&](uint64_t offset) { return testing::Field(&Inputs::auxiliaryAddress, base + offset); };
    EXPECT_THAT(requestsOf(counted.at(0)), ElementsAre(at(64), at(64 + 24), at(64 + 48)));
}

// Mixes ordinary blits, direct mappings and a mapping whose arguments lie in a buffer. Order
// matters at each border: the mapping waits for the fill, and the copy has to see the table as the
// last mapping left it.
TEST_F(SparseMappingTest, ABlitSeesTheMappingsBeforeIt) {
    const DecodedBlits blits = classic([&](NYQBlitCommandEncoder& e) {
        e.fillBuffer(buffer.get(), {0, 64}, 0);
        e.updateTextureMapping(texture.get(), Map, tiles(0, 0, 1, 1), 0, 0);
        // Arguments from a buffer are known only when the GPU gets there, so the encoder cannot
        // tell which tiles this meets.
        e.updateTextureMapping(texture.get(), Unmap, buffer.get(), 48);
        e.updateTextureMapping(texture.get(), Map, tiles(1, 0, 1, 1), 0, 0);
        e.copyFromTexture(texture.get(), 0, 0, {}, {16, 16, 1}, buffer.get(), 0, 64, 0);
    });
    // The two direct mappings concern different tiles and could share a dispatch, but the indirect
    // one stands between them. Hence three sparse dispatches and not two.
    ASSERT_THAT(each(blits, &DecodedBlit::program),
                ElementsAre(Program::BlitCompute, Program::BlitSparse, Program::BlitSparse, Program::BlitSparse,
                            Program::BlitCompute));
    EXPECT_THAT(blits[1].barriersBefore, ElementsAre(kBarrier));
    // The indirect dispatch reads its arguments itself, from offset 48 of the buffer that the call
    // names.
    EXPECT_EQ(std::tuple(blits[2].key, blits[2].grid, blits[2].buffer(2)),
              std::tuple(1, CDM::Extent{32, 16, 1}, base + 48));
    const auto info = blits[2].recordAt<SparseIndirectTextureInfo>(1);
    // As the kernel works out the region itself, it gets the shape of the texture instead: 11
    // levels from 1024 down to 1, a tail from level 5 (1024 >> 5 is 32, under a tile's 64), and
    // one page of 16384 bytes for that tail.
    EXPECT_EQ(std::tuple(info.levelCount, info.firstTailLevel, info.mappingMode, info.tailBytes),
              std::tuple(11, 5, 1, 16384));
    // The copy reads the texture through the table, so it must wait for the mappings even though
    // none of them wrote a single texel.
    EXPECT_THAT(blits[4].barriersBefore, ElementsAre(kBarrier, 0x6002C102));
    EXPECT_THAT(blits[4].barriersAfter, ElementsAre(kBarrier, 0x60028102));
}

// Copies may treat elements as raw bits, but a filter must average them as the colours they are.
// So the source has to keep the format and component type with which the texture is read.
TEST_F(SparseMappingTest, MipmapsAreFilteredAsColours) {
    const auto oblong = heap->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 500, 130, true));
    const DecodedBlits blits = classic([&](auto& e) { e.generateMipmapsForTexture(oblong.get()); });
    // Only the first pass is inspected for its format; the keys at the end show that the same
    // program runs in all of them.
    const TextureWords source = blits.at(0).arguments<BlitComputeArgumentTable>().source;
    for (const auto field : {SurfaceWords::kFormat.mask, SurfaceWords::kComponentType.mask}) {
        EXPECT_EQ(source[0] & field, impl(oblong).readDescriptor[0] & field);
    }
    const auto scale = [](const DecodedBlit& blit) { return blit.driver<BlitComputeDriverTable>().scale; };
    // Each scale is the size of one level divided by that of the next, which rounds down. Heights
    // go 130, 65, 32, so the second pass has 65 / 32 and not 2. Widths go 500, 250, 125, 62, 31,
    // 15, 7, 3, 1, which gives 2 or a little more, up to 3 at the end, where the height has
    // reached 1 and stays.
    EXPECT_THAT(each(blits, scale),
                ElementsAre(ElementsAre(2, 2, 1), ElementsAre(2, 65 / 32.f, 1), ElementsAre(125 / 62.f, 2, 1),
                            ElementsAre(2, 2, 1), ElementsAre(31 / 15.f, 2, 1), ElementsAre(15 / 7.f, 2, 1),
                            ElementsAre(7 / 3.f, 2, 1), ElementsAre(3, 1, 1)));
    EXPECT_THAT(each(blits, &DecodedBlit::key), testing::Each(0x1060000));
}

// Counts trace events for single blits, so that work that is split or combined can be told by the
// sequence of codes.
TEST_F(SparseMappingTest, EachPieceOfWorkIsTraced) {
    const auto compressed = newTexture(compressedTexture(64, 64));
    const auto small = heap->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 2, 2, true));
    std::vector<uint32_t> events;
    travikControl().onTraceEvent = [&](const TravikTraceEvent& event) {
        // Other events may be traced during the same work, and are left out of the comparison.
        if (event.code >= 0x43 && event.code <= 0x45) {
            events.push_back(event.code);
        }
    };
    const auto eventsOf = [&](auto work) {
        classic([&](NYQBlitCommandEncoder& e) {
            // Clearing the list and switching the trace word on inside the callback keeps out
            // whatever was traced while the encoder was being set up. The word goes back to 0
            // before the encoder ends, so later tests start without tracing.
            events.clear();
            globalGPUCommPage.traceWord = 1;
            work(e);
            globalGPUCommPage.traceWord = 0;
        });
        return events;
    };
    EXPECT_THAT(eventsOf([&](auto& e) { e.fillBuffer(buffer.get(), {3, 100}, 0); }), ElementsAre(0x43, 0x44));
    EXPECT_THAT(eventsOf([&](auto& e) { e.updateTextureMapping(texture.get(), Map, tiles(0, 0, 1, 1), 0, 0); }),
                ElementsAre(0x43, 0x44));
    // A texture of 2 x 2 has just one smaller level, so a single pass follows the event for the
    // whole chain.
    EXPECT_THAT(eventsOf([&](auto& e) { e.generateMipmapsForTexture(small.get()); }), ElementsAre(0x45, 0x43, 0x44));
    // One strip, and no whole macroblock.
    EXPECT_THAT(eventsOf([&](auto& e) { e.fillTexture(compressed.get(), 0, 0, tiles(1, 1, 2, 2), "x", 1); }),
                ElementsAre(0x43, 0x43, 0x44, 0x44));
}

// A compressed texture has headers beside its pages. Moving the table's entries alone would leave
// the headers describing other tiles, so each move of such a texture also copies headers, in
// dispatches of their own. The parts below check the copy's coordinates, the batching of moves,
// the tail, and sides with different levels.
TEST_F(SparseMappingTest, AMoveTakesTheHeadersAlong) {
    NYQTextureDescriptor descriptor = slices(256, 256);
    descriptor.allowGPUOptimizedContents = true;
    const auto from = heap->newTextureWithDescriptor(descriptor), to = heap->newTextureWithDescriptor(descriptor);
    const DecodedBlits blits = resourceState([&](auto& e) {
        // Slices, levels and origins are given for source and destination in turn. Here tiles (1,
        // 0) and (2, 0) of slice 1 go to (2, 3) and (3, 3) of slice 2.
        e.moveTextureMappingsFromTexture(from.get(), 1, 0, {1, 0, 0}, {2, 1, 1}, to.get(), 2, 0, {2, 3, 0});
        e.moveTextureMappingsFromTexture(texture.get(), 0, 0, {}, {1, 1, 1}, texture.get(), 1, 0, {});
        // Reads tile (0, 0) of slice 1, which the move before it has written, so it has to wait.
        // Its own source and target share a tile as well.
        e.moveTextureMappingsFromTexture(texture.get(), 1, 0, {}, {2, 1, 1}, texture.get(), 1, 0, {1, 0, 0});
        // Slices 2 and 3 are touched by no other move, and still this one does not join the move
        // before it, whose source and target overlap.
        e.moveTextureMappingsFromTexture(texture.get(), 2, 0, {}, {1, 1, 1}, texture.get(), 3, 0, {});
    });
    // The header copy comes first with 2 x 1 tiles of 4 x 4 headers each, so 8 x 4. Next are the
    // two independent moves in one batch, then the two that stand alone.
    ASSERT_THAT(each(blits, &DecodedBlit::grid), ElementsAre(CDM::Extent{8, 4, 1}, CDM::Extent{32, 32, 2},
                                                             CDM::Extent{32, 32, 1}, CDM::Extent{32, 32, 1}));
    // The last four numbers are the starts in headers: source tile (1, 0) gives (4, 0), and
    // destination tile (2, 3) gives (8, 12).
    EXPECT_THAT((blits[0].recordAt<std::array<uint32_t, 8>>(0)), ElementsAre(16, 16, 16, 16, 4, 0, 8, 12));
    EXPECT_EQ(std::tuple(blits[0].key, blits[0].buffer(1), blits[0].buffer(2)),
              std::tuple(2050, impl(to).getMetadataGPUAddress(2), impl(from).getMetadataGPUAddress(1)));
    // A move has two records. The request itself describes the source and keeps the address of the
    // destination's table in its auxiliary address; the second record, found through
    // moveTargetAddress, describes only the destination's tiles and has no table address.
    const Inputs move = requestsOf(blits[1])[0];
    const auto target = blits[1].command.read<Inputs>(move.moveTargetAddress);
    EXPECT_EQ(std::tuple(move.auxiliaryAddress, target.firstTileY, target.translationTableAddress),
              std::tuple(impl(to).gpuAddress(), 3, 0));

    // Headers are not in the batch, and wait for each other by themselves.
    const DecodedBlits chain = resourceState([&](auto& e) {
        // Shifts two tiles by one, so that the second move reads a tile that this one writes.
        // Mappings and headers both have to keep that order.
        e.moveTextureMappingsFromTexture(from.get(), 0, 0, {}, {2, 1, 1}, from.get(), 0, 0, {1, 0, 0});
        e.moveTextureMappingsFromTexture(from.get(), 0, 0, {}, {2, 1, 1}, to.get(), 0, 0, {});
    });
    EXPECT_THAT(each(chain, &DecodedBlit::key), ElementsAre(0, 2050, 2050, 0));

    // A mip tail moves as a whole.
    descriptor.width = 2048;
    // Level 3 has 256 x 64 elements and still fills tiles, while level 4 with 128 x 32 is thinner
    // than one and starts the tail.
    descriptor.height = 512;
    const auto wide = heap->newTextureWithDescriptor(descriptor);
    const DecodedBlits tail = resourceState(
        [&](auto& e) { e.moveTextureMappingsFromTexture(wide.get(), 0, 4, {}, {1, 1, 1}, wide.get(), 1, 4, {}); });
    // The call asks for one tile, but the copy covers all headers of level 4: 128 / 16 = 8 by 32 /
    // 16 = 2.
    EXPECT_EQ(tail.at(0).grid, (CDM::Extent{8, 2, 1}));

    // Each side has its own level, and the smaller texture has no headers at the source's.
    descriptor.width = descriptor.height = 4096;
    // Level 5 of this one and level 1 of the smaller texture both have 128 x 128 elements, so the
    // tiles correspond though the levels differ.
    const auto large = heap->newTextureWithDescriptor(descriptor);
    const DecodedBlit headers =
        resourceState([&](auto& e) {
            e.moveTextureMappingsFromTexture(large.get(), 0, 5, {}, {1, 1, 1}, to.get(), 0, 1, {});
        }).at(0);
    EXPECT_EQ(std::pair(headers.buffer(1), headers.buffer(2)),
              std::pair(impl(to).getMetadataGPUAddress(0, 1), impl(large).getMetadataGPUAddress(0, 5)));
}

// Source and destination slices overlap in the first two cases, so the order of copying decides
// the result. The test replays the dispatches on two maps, one for pages and one for headers, and
// then asks where the contents of each slice came from.
TEST_F(SparseMappingTest, SlicesOfAVolumeMoveOntoOneAnotherWithTheirHeaders) {
    NYQTextureDescriptor descriptor = slices(256, 256);
    descriptor.textureType = NYQTextureType::Type3D;
    descriptor.arrayLength = 1;
    descriptor.depth = 8;
    descriptor.allowGPUOptimizedContents = true;
    const auto volume = heap->newTextureWithDescriptor(descriptor);
    const auto headersOf = [&](uint32_t z) { return impl(volume).getMetadataGPUAddress(0, 0, z); };
    // Moving 0..2 to 1..3 works only from the last slice down, and moving 1..3 to 0..2 only from
    // the first slice up. In the third case 2..4 and 5..7 are apart and any order will do.
    for (const auto& [from, to] : {std::pair(0u, 1u), {1, 0}, {2, 5}}) {
        const DecodedBlits blits = resourceState([&](auto& e) {
            e.moveTextureMappingsFromTexture(volume.get(), 0, 0, {0, 0, from}, {1, 1, 3}, volume.get(), 0, 0,
                                             {0, 0, to});
        });
        // By place, where things were at first.
        std::map<uint64_t, uint64_t> pagesAt, headersAt;
        // A source that was written earlier no longer holds its own contents but those it
        // received, so the origin is passed on. If 0 went to 1 before 1 went to 2, slice 2 would
        // end up with origin 0, and the comparison below would fail.
        const auto move = [](std::map<uint64_t, uint64_t>& origins, uint64_t source, uint64_t destination) {
            const auto moved = origins.find(source);
            origins[destination] = moved == origins.end() ? source : moved->second;
        };
        // Header copies and mappings are told apart by the key, since their records in buffer 0
        // differ. Headers are followed by address, pages by their index in the table.
        for (const DecodedBlit& blit : blits) {
            if (blit.key == FastClearWord::kHeaderCopy) {
                move(headersAt, blit.buffer(2), blit.buffer(1));
                continue;
            }
            for (const Inputs& request : requestsOf(blit)) {
                const auto target = blit.command.read<Inputs>(request.moveTargetAddress);
                move(pagesAt, request.pageIndexBase, target.pageIndexBase);
            }
        }
        // Three slices were moved, so three destinations must have been written, no fewer and no
        // others.
        ASSERT_EQ(std::pair(pagesAt.size(), headersAt.size()), std::pair(3ul, 3ul));
        // The map is sorted, so its first two keys are neighbouring destination slices, and their
        // difference is the number of entries from one slice to the next.
        const uint64_t slicePages = std::next(pagesAt.begin())->first - pagesAt.begin()->first;
        for (uint32_t z = 0; z < 3; ++z) {
            EXPECT_EQ(pagesAt[(to + z) * slicePages], (from + z) * slicePages);
            EXPECT_EQ(headersAt[headersOf(to + z)], headersOf(from + z));
        }
    }
}

// A dispatch gives no order between its threadgroups, so a header could be overwritten by one
// group before another has read it. The test draws random moves within a level, checks that no
// dispatch can run into this, and replays the copies to see that the right headers arrive.
TEST_F(SparseMappingTest, HeadersThatMoveWithinTheirLevelAreReadBeforeTheyAreOverwritten) {
    NYQTextureDescriptor descriptor = slices(1024, 1024);
    descriptor.allowGPUOptimizedContents = true;
    const auto moved = heap->newTextureWithDescriptor(descriptor);
    // Level 0 has 1024 / 64 = 16 tiles a side, and a header stands for 16 x 16 elements, so a tile
    // has 4 of them a side and the level 64.
    constexpr uint32_t kThreadgroup = 32, kTiles = 16, kHeadersInTile = 4;
    // A fixed seed gives the same hundred moves in each run, and the round in a failure message is
    // enough to find the move again.
    std::minstd_rand random(7);
    for (int round = 0; round < 100; ++round) {
        const NYQSize size{1 + random() % kTiles, 1 + random() % kTiles, 1};
        // Chooses an origin that keeps the whole rectangle inside the level. With a width of 16
        // the only x is 0.
        const auto any = [&] {
            return NYQOrigin{random() % (kTiles - size.width + 1), random() % (kTiles - size.height + 1), 0};
        };
        const NYQOrigin from = any(), to = any();
        // Each header is named by where it was at first.
        std::map<std::pair<uint32_t, uint32_t>, std::pair<uint32_t, uint32_t>> headers;
        for (uint32_t y = 0; y < kTiles * kHeadersInTile; ++y) {
            for (uint32_t x = 0; x < kTiles * kHeadersInTile; ++x) {
                headers[{x, y}] = {x, y};
            }
        }
        const auto before = headers;
        for (const DecodedBlit& blit : resourceState([&](auto& e) {
                 e.moveTextureMappingsFromTexture(moved.get(), 0, 0, from, size, moved.get(), 0, 0, to);
             })) {
            if (blit.key != FastClearWord::kHeaderCopy) {
                continue;
            }
            const auto [width, height, depth] = blit.grid;
            const auto record = blit.recordAt<SparseMetadataMoveRecord>(0);
            const BlockSize source = record.sourceStart, target = record.destinationStart;
            // Two ranges of equal length share a place if each starts before the other ends. With
            // length 8, starts 0 and 4 meet, and starts 0 and 8 do not.
            const auto meet = [](uint32_t a, uint32_t b, uint32_t length) { return a < b + length && b < a + length; };
            // When the rows match and a row fits in one threadgroup, all headers that could be
            // overwritten are read by the same group that writes them, so overlap along x is
            // harmless. Across rows or groups that does not hold.
            const bool isOneGroupARow = source.height == target.height && width <= kThreadgroup;
            // The record's BlockSize values are positions here: width is x and height is y. A copy
            // passes if it is one group a row, if the rectangles are apart in x or in y, or if
            // nothing moves at all.
            ASSERT_TRUE(isOneGroupARow || !meet(source.width, target.width, width) ||
                        !meet(source.height, target.height, height) || source == target);
            // Within a dispatch all reads see the state before it, which the assertion above has
            // justified. Between dispatches the map carries on, so a later copy sees what an
            // earlier one wrote.
            const auto old = headers;
            for (uint32_t y = 0; y < height; ++y) {
                for (uint32_t x = 0; x < width; ++x) {
                    headers[{target.width + x, target.height + y}] = old.at({source.width + x, source.height + y});
                }
            }
        }
        // Compares with the state before the round's first copy. Headers outside the destination
        // are not checked, since parts of the source may rightly have been overwritten.
        for (uint32_t y = 0; y < size.height * kHeadersInTile; ++y) {
            for (uint32_t x = 0; x < size.width * kHeadersInTile; ++x) {
                const auto at = [&](NYQOrigin origin) {
                    return std::pair(uint32_t(origin.x) * kHeadersInTile + x, uint32_t(origin.y) * kHeadersInTile + y);
                };
                ASSERT_EQ(headers.at(at(to)), before.at(at(from))) << round;
            }
        }
    }
}

// Covers both ways to deal with a region that is too large: a tail is cut to what the other
// texture has, and calls that name tiles, slices or bytes that do not exist are refused.
TEST_F(SparseMappingTest, NoRequestLeavesItsTextures) {
    NYQTextureDescriptor descriptor = slices(512, 512);
    descriptor.textureType = NYQTextureType::Type3D;
    descriptor.arrayLength = 1;
    descriptor.depth = 4;
    const auto flat = heap->newTextureWithDescriptor(descriptor);
    descriptor.depth = 64;
    const auto deep = heap->newTextureWithDescriptor(descriptor);
    // Tiles are 64 elements wide and the side is 512, so level 3 is still one tile and level 4 is
    // the tail. There the deep volume has 64 >> 4 = 4 slices and the flat one max(4 >> 4, 1) = 1.
    const uint64_t tail = deep->firstMipmapInTail();
    // The tail moves at its full depth, of which the other volume has less.
    const DecodedBlits moves = resourceState([&](auto& e) {
        e.moveTextureMappingsFromTexture(deep.get(), 0, tail, {}, {1, 1, 1}, flat.get(), 0, tail, {});
    });
    size_t requests = 0;
    for (const DecodedBlit& blit : moves) {
        requests += blit.key == 0 ? requestsOf(blit).size() : 0;
    }
    // One request for each slice that both have, so that none points past the flat volume's table.
    EXPECT_EQ(requests, std::max<uint64_t>(4 >> tail, 1));

    const sys::Recorder log;
    // Room for two counters of 4 bytes, so a count of three tiles does not fit.
    const auto small = device->newBufferWithLength(8);
    EXPECT_THAT(classic([&](NYQBlitCommandEncoder& e) {
                    // Slices are numbered 0 to 3, so 4 is the first that does not exist.
                    e.updateTextureMapping(texture.get(), Map, tiles(0, 0, 1, 1), 0, 4);
                    e.updateTextureMapping(texture.get(), Map, tiles(0, 99, 1, 1), 0, 0);
                    // Slice 60 exists, but 60 + 5 is 65 and the volume has 64. The check has to
                    // use the end of the region and not only its origin.
                    e.updateTextureMapping(deep.get(), Map, {{0, 0, 60}, {1, 1, 5}}, 0, 0);
                    e.moveTextureMappingsFromTexture(texture.get(), 0, 0, {}, {1, 1, 1}, texture.get(), 4, 0, {});
                    // The source is valid here and the destination is not: both sides of a move
                    // need the check.
                    e.moveTextureMappingsFromTexture(texture.get(), 0, 0, {}, {1, 1, 1}, texture.get(), 0, 0, {0, 99});
                    e.getTextureAccessCounters(texture.get(), tiles(0, 0, 3, 1), 0, 0, false, small.get(), 0);
                    // Four bytes for each of 2^62 counters is 2^64, which wraps to 0 in 64 bits. A
                    // check that multiplied first would find that the result fits.
                    e.getTextureAccessCounters(texture.get(), {{}, {1ull << 62, 1, 1}}, 0, 0, false, small.get(), 0);
                    e.getTextureAccessCounters(deep.get(), tiles(0, 0, 1, 1), tail, 0, false, small.get(), 0);
                }),
                testing::IsEmpty());
    // Eight calls, one failure for each, and the empty list above shows that none of them left a
    // dispatch behind.
    EXPECT_EQ(log.failures().size(), 8);
}

// With pages from a placement heap, the call names a first page and the tiles take the ones after
// it. In the tail, tiles are counted through all of its levels, so a region may begin in one level
// and end in another.
TEST_F(SparseMappingTest, PlacedPagesFollowOneAnotherThroughTheTail) {
    const auto thin = newPlacementTexture(slices(8192, 128));
    const auto entryOf = [&](uint64_t page) {
        // An entry holds the page's address in units of 16 KiB, with the two top bits set. Page 3
        // is 3 * 65536 bytes into the heap, which is 12 units past its start.
        return 0xC0000000 | (pages->backingResource()->res().hardwareAddress + page * 65536) >> 14;
    };
    // The tail's levels have 16, 4, 1 and 1 pages.
    const DecodedBlits blits = resourceState(
        [&](auto& e) { e.updateTextureMapping(thin.get(), Map, tiles(14, 0, 5, 1), 1, 0, pages.get(), 3); });
    const auto summary = [](const DecodedBlit& blit) {
        const auto request = blit.recordAt<Inputs>(0);
        return std::tuple<uint32_t, uint32_t, uint32_t, uint64_t>(blit.key, request.firstTileX, blit.grid[0],
                                                                  request.heapPageEntry);
    };
    // Level 1 has 16 pages, so tiles 14 and 15 are its last two and take heap pages 3 and 4. The
    // other three are tiles 0 to 2 of level 2 and go on with page 5.
    EXPECT_THAT(each(blits, summary), ElementsAre(std::tuple(4, 14, 2, entryOf(3)), std::tuple(4, 0, 3, entryOf(5))));

    // Shapes whose tails differ in how many pages a slice has, how deep the tail is and whether
    // sides are powers of two. The last number says how many pages of the reported size have no
    // entry.
    const struct {
        uint32_t width, height, depth;
        uint64_t unused = 0;  // The tail's size counts padded levels, which the table does not.
    } kVolumes[] = {{512, 64, 8}, {64, 512, 3},    {600, 300, 5},  {100, 100, 60},
                    {1, 2048, 3}, {257, 33, 1, 1}, {513, 46, 1, 2}};
    for (const auto& [width, height, depth, unused] : kVolumes) {
        SCOPED_TRACE(testing::Message() << width << " x " << height << " x " << depth);
        NYQTextureDescriptor descriptor = slices(width, height, NYQPixelFormat::RGBA32F);
        descriptor.textureType = NYQTextureType::Type3D;
        descriptor.arrayLength = 1;
        descriptor.depth = depth;
        const auto volume = newPlacementTexture(descriptor);
        const uint64_t level = volume->firstMipmapInTail(), tailPages = volume->tailSizeInBytes() / 65536;
        // Depth halves with each level and does not go below 1: a depth of 5 at level 3 counts as
        // 1.
        const uint64_t depthOfTail = std::max<uint64_t>(descriptor.depth >> level, 1);
        // In two parts, where a slice has more than one page.
        const uint64_t part = tailPages > depthOfTail ? 1 : tailPages;
        // The second part starts at the tile, and at the heap page, where the first one stopped,
        // so both together should give each entry of the tail once.
        const NYQRegion first{{}, {part, 1, depthOfTail}}, others{{part, 0, 0}, {tailPages - part, 1, depthOfTail}};
        std::set<uint32_t> mapped;
        for (const DecodedBlit& blit : resourceState([&](auto& e) {
                 e.updateTextureMapping(volume.get(), Map, first, level, 0, pages.get(), 0);
                 e.updateTextureMapping(volume.get(), Map, others, level, 0, pages.get(), part);
             })) {
            for (const uint32_t entry : entriesOf(blit.recordAt<Inputs>(0))) {
                // An entry that is already in the set would mean that two tiles of the tail share
                // a page, and the later mapping would replace the earlier.
                EXPECT_TRUE(mapped.insert(entry).second);
            }
        }
        EXPECT_EQ(mapped.size() + unused, tailPages);
    }
}

// A queue can be asked for mappings outside any encoder. For one kind of texture the table is
// written by a dispatch; for a texture with shader writes the kernel driver is asked by commands
// of its own, and GPU work has to be divided around them.
TEST_F(SparseMappingTest, TheNewerQueueMapsTier2TexturesOnTheGPU) {
    const auto placed = newPlacementTexture(slices(1024, 1024));
    NYQTextureDescriptor writable = slices(256, 256);
    // Shader writes are all that makes this texture tier 1; size and page size would suit either
    // tier.
    writable.usage = NYQTextureUsageShaderWrite;
    const auto tier1 = newPlacementTexture(writable);
    const NYQ4UpdateSparseTextureMappingOperation map[] = {{NYQSparseMappingMode::Map, tiles(0, 0, 2, 1), 0, 0, 1}};
    const NYQ4CopySparseTextureMappingOperation shift[] = {
        {.sourceRegion = tiles(0, 0, 2, 2), .destinationOrigin = {1, 0, 0}}};

    newerQueue->updateTextureMappings(placed.get(), pages.get(), map);
    newerQueue->updateTextureMappings(tier1.get(), pages.get(), map);
    newerQueue->copyTextureMappingsFromTexture(placed.get(), placed.get(), shift);
    newerQueue->signalEvent(device->newSharedEvent().get(), 1);

    using enum KernelCommandType;
    std::vector<KernelCommandType> types;
    const std::vector<test::KernelCommand> commands = test::commandsOf(submissions.all().front());
    std::ranges::transform(commands, std::back_inserter(types), &test::KernelCommand::type);
    // The first segment has the mapping of the tier 2 texture. The two sparse commands belong to
    // the tier 1 texture, and the copy comes in a new segment behind them, so the order of the
    // calls is kept.
    EXPECT_THAT(types, ElementsAre(Segment, UpdateSparseMappings, EndSparseMappings, Segment));
    const DecodedBlits blits = decode(submissions.all().front());
    ASSERT_THAT(each(blits, &DecodedBlit::grid), ElementsAre(CDM::Extent{2, 1, 1}, CDM::Extent{32, 32, 1}));
    // Pages of 64 KiB are four units of 16 KiB.
    EXPECT_EQ(blits[0].recordAt<Inputs>(0).pageSizeIn16K, 4);
    // The target starts at tile (1, 0), inside the 2 x 2 tiles of the source, so the copy needs to
    // know in which order entries may be replaced.
    EXPECT_EQ(blits[1].recordAt<Inputs>(0).overlapOrder, SparseOverlapOrder::StartsInside);
    // One entry of 4 bytes for each of 32 x 32 threads, so that a group can hold what it read
    // before it writes.
    EXPECT_EQ(blits[1].driver<BlitComputeDriverTable>().threadgroupMemoryBytes, 32 * 32 * 4);
}

// Goes through the textures whose table no dispatch may write: one without sparse pages, one that
// lies in a sparse buffer and shares its pages, and a placed one with shader writes. Each call
// must be refused with its own reason and leave no work.
TEST_F(SparseMappingTest, OnlyTier2TexturesHaveATableForTheGPUToWrite) {
    const auto rows = device->newBufferWithLength(4 * MiB, NYQResourceStorageModePrivate, NYQSparsePageSize::Size16K);
    NYQTextureDescriptor descriptor = plainTexture(NYQPixelFormat::RGBA8, 256, 256);
    descriptor.resourceOptions = NYQResourceStorageModePrivate;
    descriptor.placementSparsePageSize = NYQSparsePageSize::Size16K;
    // A row has 256 elements of 4 bytes, which is the 1024 given here and for the dense texture.
    const auto sparse = rows->newTextureWithDescriptor(descriptor, 0, 1024);
    const auto dense = buffer->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 256, 256), 0, 1024);
    ASSERT_TRUE(sparse && dense);
    const NYQ4UpdateSparseTextureMappingOperation map[] = {{NYQSparseMappingMode::Map, tiles(1, 0, 2, 1), 0, 0, 3}};

    NYQTextureDescriptor writable = slices(256, 256);
    writable.usage = NYQTextureUsageShaderWrite;
    EXPECT_FALSE(heap->newTextureWithDescriptor(writable));  // Pages from a queue need a table, too.
    const auto tier1 = newPlacementTexture(writable);
    const auto tier2 = newPlacementTexture(slices(256, 256));

    // Recording starts after the textures are made, so the heap's refusal above does not count
    // among the failures below.
    const sys::Recorder log;
    newerQueue->updateTextureMappings(dense.get(), pages.get(), map);
    newerQueue->updateTextureMappings(sparse.get(), pages.get(), map);
    newerQueue->signalEvent(device->newSharedEvent().get(), 1);
    EXPECT_THAT(decode(submissions.all().front()), testing::IsEmpty());
    EXPECT_THAT(classic([&](NYQBlitCommandEncoder& e) {
                    e.updateTextureMapping(tier1.get(), Map, tiles(0, 0, 1, 1), 0, 0);
                    e.updateTextureMapping(tier1.get(), Map, buffer.get(), 0);
                    // The source could be moved by the GPU, but the destination's table could not,
                    // and that is enough to refuse the move.
                    e.moveTextureMappingsFromTexture(tier2.get(), 0, 0, {}, {1, 1, 1}, tier1.get(), 0, 0, {});
                }),
                testing::IsEmpty());
    EXPECT_THAT(newer([&](auto& e) { e.updateTextureMappings(tier1.get(), pages.get(), map); }), testing::IsEmpty());
    const std::string refusal = "A mapping or count of sparse tiles has no effect: ";
    const std::string elsewhere = refusal + "only an NYQ4CommandQueue maps this texture";
    // The reasons come in the order of the calls: two from the queue, then three from the classic
    // encoder and one from the newer one, all four about the tier 1 texture.
    EXPECT_THAT(log.failures(),
                ElementsAre(refusal + "the texture is not sparse",
                            refusal + "the texture's pages are those of its buffer: use updateBufferMappings",
                            elsewhere, elsewhere, elsewhere, elsewhere));
}

// A move whose tiles overlap needs a careful order, and one without overlap can do without. Random
// rectangles are compared with a plain overlap test; a wrong answer in either direction fails.
TEST_F(SparseMappingTest, APlacedMoveKnowsWhetherItsTilesOverlap) {
    const auto placed = newPlacementTexture(slices(2048, 2048));
    std::minstd_rand random(5);
    // Pages of 64 KiB make tiles of 128 x 128 elements, so level 0 of 2048 x 2048 has 16 tiles a
    // side.
    const uint64_t side = 16;
    for (int round = 0; round < 300; ++round) {
        const NYQSize size{1 + random() % side, 1 + random() % side, 1};
        const auto any = [&] {
            return NYQOrigin{random() % (side - size.width + 1), random() % (side - size.height + 1), 0};
        };
        const NYQOrigin from = any(), to = any();
        const NYQ4CopySparseTextureMappingOperation move[] = {{.sourceRegion = {from, size}, .destinationOrigin = to}};
        const Inputs request =
            newer([&](auto& e) { e.copyTextureMappingsFromTexture(placed.get(), placed.get(), move); })
                .at(0)
                .recordAt<Inputs>(0);
        // The coordinates are unsigned, so the smaller is subtracted from the larger to avoid
        // wrapping.
        const auto distance = [](uint64_t a, uint64_t b) { return a < b ? b - a : a - b; };
        // Rectangles of the same size overlap if their starts are closer than the size in both
        // directions. With a width of 2, starts 3 and 5 are 2 apart, which is not less, so the
        // tiles only touch.
        const bool overlaps = distance(from.x, to.x) < size.width && distance(from.y, to.y) < size.height;
        ASSERT_EQ(request.overlapOrder != SparseOverlapOrder::Apart, overlaps) << round;
    }
}

// Mappings are called between two fills in one encoder, and each has to become a sparse dispatch
// in its place without being moved past the fills.
TEST_F(SparseMappingTest, TheNewerEncoderMakesWayForMappings) {
    const auto placed = newPlacementTexture(slices(1024, 1024));
    const uint64_t zero = 0, one = 1;
    const NYQOrigin origin{};
    const DecodedBlits blits = newer([&](NYQ4ComputeCommandEncoder& e) {
        e.fillBuffer(buffer.get(), {0, 16}, 0);
        e.updateTextureMappings(placed.get(), std::array{tiles(1, 0, 3, 2)}, &zero, &one, nullptr,
                                std::array{Unmap}.data(), &zero);
        e.copyTextureMappingsFromTexture(placed.get(), &zero, &one, &origin, std::array{NYQSize{2, 1, 1}}, placed.get(),
                                         &one, &one, &origin);
        e.fillBuffer(buffer.get(), {0, 16}, 0);
    });
    ASSERT_THAT(each(blits, &DecodedBlit::key), ElementsAre(0, 4, 4, 0));
    // The region lies in level 0 of slice 1. A slice of this texture needs 64 + 16 + 4 + 1 pages
    // and one for the tail, 86 in all, yet the next slice starts at index 256.
    EXPECT_EQ(std::tuple(blits[1].grid, blits[1].recordAt<Inputs>(0).pageIndexBase),
              std::tuple(CDM::Extent{3, 2, 1}, 256));
    // The copy's source is level 1 of slice 0, right behind the 8 x 8 pages of level 0.
    EXPECT_EQ(blits[2].recordAt<Inputs>(0).pageIndexBase, 64);
}

// Small levels of a block-compressed texture can lie in the middle of a page of the tail, where no
// view of their own reaches them. Blits then get the address of the page's entry and an offset in
// the page. The test checks this location, and the copies in and out that use it.
TEST_F(SparseMappingTest, TheSmallestLevelsAreFoundInTheTailsPages) {
    const auto strip = heap->newTextureWithDescriptor(slices(16384, 4, NYQPixelFormat::BC7_RGBA_UNORM));
    // Turns the entry's address into its word index in the texture's table, at four bytes a word.
    const auto locate = [&](uint32_t slice, uint32_t level) {
        const MiptailLocation tail = BlitUtil::CalcSparseBlockCompressedMiptailParams({*strip, slice, level});
        return std::pair((tail.address - impl(strip).gpuAddress()) / 4, tail.offsetInPage);
    };
    // Level 0 is 4096 blocks of 16 bytes in one row, thinner than a tile, so all levels are in the
    // tail. Levels 0 to 2 take 4, 2 and 1 pages. Levels 3 and 4 then put 8192 and 4096 bytes into
    // page 7, and level 5 follows at 12288.
    EXPECT_EQ(locate(0, 5), std::pair(7ul, 12288u));
    // Levels 5 to 9 take 2048 bytes down to 128, and level 10 takes 128 too, though its blocks
    // need only 64. That fills page 7 exactly, and level 11 opens page 8. The entries of slice 1
    // begin 512 words after those of slice 0.
    EXPECT_EQ(locate(1, 11), std::pair(512ul + 8, 0u));

    const auto plain = newTexture(slices(16, 16, NYQPixelFormat::BC7_RGBA_UNORM));
    // Level 14 comes fourth in page 8, at 3 * 128 = 384. Both levels have one texel, which still
    // means a whole block of 16 bytes.
    const auto encode = [&](auto& e) { e.copyFromTexture(plain.get(), 3, 4, {}, {1, 1, 1}, strip.get(), 0, 14, {}); };
    const DecodedBlit kernel = classic(encode).at(0);
    const auto table = kernel.driver<BlitComputeDriverTable>();
    EXPECT_EQ(std::tuple(kernel.key, table.sourceAddress, table.offsetInPage),
              std::tuple(0x200F05, impl(plain).getGPUVirtualAddress(3, 4), 384));
    const DecodedBlit back =
        classic([&](auto& e) { e.copyFromTexture(strip.get(), 0, 14, {}, {1, 1, 1}, plain.get(), 3, 4, {}); }).at(0);
    const auto returned = back.driver<BlitComputeDriverTable>();
    // The way back uses the same two addresses with their roles exchanged, while the offset still
    // belongs to the sparse side.
    EXPECT_EQ(std::tuple(back.key, returned.sourceAddress, returned.destinationAddress, returned.offsetInPage),
              std::tuple(0x100F05, table.destinationAddress, table.sourceAddress, 384));
    const DecodedBlit shader = newer(encode).at(0);
    // The newer encoder does the same copy with a shader, which finds the offset in a record
    // instead of the driver's table.
    EXPECT_EQ(std::tuple(shader.key, shader.buffer(1), shader.recordAt<MiptailBlitRecord>(2).destinationOffsetInPage),
              std::tuple(5, table.destinationAddress, 384));

    // The program moves 16 bytes, so smaller blocks go through memory where nothing follows them.
    const auto halves = heap->newTextureWithDescriptor(slices(512, 512, NYQPixelFormat::BC1_RGBA_UNORM));
    const auto dense = newTexture(slices(512, 512, NYQPixelFormat::BC1_RGBA_UNORM));
    // Expects a first blit into memory between and a second one that writes just the 8 bytes of a
    // BC1 block to their destination. With 16 bytes written directly, whatever lies behind the
    // block would be overwritten.
    const auto expectEightBytes = [&](GpuAddress to, auto download) {
        const DecodedBlits blits = classic(download);
        ASSERT_EQ(blits.size(), 2);
        EXPECT_EQ(std::pair(blits[1].driver<BlitComputeDriverTable>().destinationAddress,
                            blits[1].elementBytes() * blits[1].grid[0]),
                  std::pair(to, 8u));
    };
    expectEightBytes(base + 32,
                     [&](auto& e) { e.copyFromTexture(halves.get(), 0, 8, {}, {1, 1, 1}, buffer.get(), 32, 8, 0); });
    expectEightBytes(impl(dense).getGPUVirtualAddress(0, 8),
                     [&](auto& e) { e.copyFromTexture(halves.get(), 0, 8, {}, {1, 1, 1}, dense.get(), 0, 8, {}); });

    const DecodedBlit upload =
        classic([&](auto& e) { e.copyFromBuffer(buffer.get(), 32, 16, 0, {1, 1, 1}, strip.get(), 0, 14, {}); }).at(0);
    const auto uploaded = upload.driver<BlitComputeDriverTable>();
    // A buffer can be the source just as well: the program and the destination are those of the
    // copy from a texture, and only the source address differs.
    EXPECT_EQ(std::tuple(upload.key, uploaded.sourceAddress, uploaded.destinationAddress, uploaded.offsetInPage),
              std::tuple(kernel.key, base + 32, table.destinationAddress, 384));
}

/// Where an element lies: the table's entry for its page, and the bytes before it in the page.
std::pair<GpuAddress, uint64_t> placeOf(const Texture& texture, GpuAddress table, uint32_t slice, uint32_t level,
                                        uint32_t x, uint32_t y) {
    // Works on a copy of the geometry, because the flag for padded addressing is changed below.
    // That change has to come after the request's values are calculated, which use the texture's
    // own setting, and before the offset in the tail is asked for.
    SparseGeometry geometry = texture.sparseGeometry();
    Inputs tiles{};
    zqvCalcSparseInputs(geometry, slice, level, {}, tiles);
    const TileShape tile{tiles.sparseTileWidthLog2, tiles.sparseTileHeightLog2};
    geometry.paddedAddressing = true;  // The tail has room for padded levels, whatever the order inside them.
    const uint64_t inTail = get_level_offset_within_tail(geometry, level);
    // Whole pages of the offset in the tail move the entry on, and the rest stays as an offset in
    // the page. With pages of 16384 bytes, an offset of 126976 is 7 pages on and 12288 bytes in.
    const uint32_t entry =
        tiles.pageIndex(x >> tile.widthLog2, y >> tile.heightLog2) + static_cast<uint32_t>(inTail / geometry.pageSize);
    // Elements inside a page follow Morton order over the level's shape, limited to one tile,
    // since a larger level goes on in another page.
    const MortonOrder inPage(texture.addressingShape(level).clampedTo(tile));
    return {table + SparsePageTable::wordIndex(entry) * sizeof(uint32_t),
            inTail % geometry.pageSize + inPage.index(x, y) * texture.elementBytes()};
}

/// WALK_SEED and WALK_COUNT choose other textures than the usual ones.
class RandomSparseTextures : public SparseMappingTest {
protected:
    // Draws descriptors until one of them works. Not every mix of format, type, size and mipmaps
    // is valid, and a heap may decline a valid one, so a refusal means another draw and not a
    // failure.
    Ref<NYQTexture> newRandomTexture(uint64_t longestSide) {
        using enum NYQTextureType;
        for (;;) {
            NYQTextureDescriptor descriptor = plainTexture(dice.pickFrom(wholeByteFormats()), dice.upTo(longestSide),
                                                           dice.upTo(longestSide), dice.flip());
            descriptor.textureType = dice.pick({Type2D, Type2DArray, Type3D});
            // Only a volume has depth and only an array has more than one slice; the other number
            // must be 1 for the descriptor to be valid.
            descriptor.depth = descriptor.textureType == Type3D ? dice.upTo(5) : 1;
            descriptor.arrayLength = descriptor.textureType == Type2DArray ? dice.upTo(5) : 1;
            descriptor.resourceOptions = NYQResourceStorageModePrivate;
            if (descriptor.validateWithDevice(*device) &&
                formatForPixelFormat(descriptor.pixelFormat).planeCount == 1) {
                if (const auto texture = dice.pickFrom(heaps)->newTextureWithDescriptor(descriptor)) {
                    return texture;
                }
            }
        }
    }

    // A placeholder until a test starts a seed. Each seed puts in new dice, so its draws do not
    // depend on the seeds before it.
    test::Dice dice{0};
    // The page size sets the shape of tiles and the start of the tail, so there is a heap for each
    // of the three sizes.
    const std::vector<Ref<NYQHeap>> heaps = [this] {
        std::vector<Ref<NYQHeap>> made;
        for (const auto size : {NYQSparsePageSize::Size16K, NYQSparsePageSize::Size64K, NYQSparsePageSize::Size256K}) {
            made.push_back(
                device->newHeapWithDescriptor({.size = 4 * MiB, .type = NYQHeapType::Sparse, .sparsePageSize = size}));
        }
        return made;
    }();
};

// Mappings and blits find an element in separate ways: one from the geometry of the whole texture,
// the other from a view of the level or a location in the tail. For each random element both must
// give the same table entry and the same byte in the page, or a blit would touch memory that was
// mapped for something else.
TEST_F(RandomSparseTextures, BlitsFindEachElementWhereTheMappingsPutIt) {
    for (const uint32_t seed : test::walkSeeds(1, 3000)) {
        SCOPED_TRACE(testing::Message() << "WALK_SEED=" << seed);
        dice = test::Dice(seed);
        const Ref<NYQTexture> object = newRandomTexture(2000);
        const Texture& whole = impl(object);
        const bool isVolume = whole.hardware.is3D();
        const uint32_t level = dice.below(whole.mipmapLevelCount);
        const uint32_t slice = dice.below(isVolume ? whole.levelDepth(level) : whole.sliceCount());
        const BlockSize size = whole.levelSizeInBlocks(level);
        // Half of the draws take the last column, and likewise the last row below. Mistakes in
        // rounding sizes to tiles or blocks tend to show at the edge.
        const uint32_t x = dice.flip() ? size.width - 1 : dice.below(size.width);
        const uint32_t y = dice.flip() ? size.height - 1 : dice.below(size.height);
        const auto wanted = placeOf(whole, whole.gpuAddress(), slice, level, x, y);

        // Slices of a volume are not slices of an array, so the subresource takes 0 and the depth
        // slice is applied to the view's address below.
        const Subresource subresource(*object, isVolume ? 0 : slice, level);
        std::pair<GpuAddress, uint64_t> found;
        if (subresource.allowsView()) {
            const BlitImage image(subresource, depthAwareViewFormatOf(subresource));
            ASSERT_TRUE(image) << describe(*object);
            // The address already includes the depth slice, so the slice passed for the
            // calculation is 0. Otherwise it would be counted twice.
            found = placeOf(image.view, image.view.getGPUVirtualAddress(0, 0, isVolume ? slice : 0), 0, level, x, y);
        } else {
            // Levels that cannot have a view are found as the kernel for the tail finds them. The
            // location is that of the level's start and takes no x or y.
            const MiptailLocation tail = BlitUtil::CalcSparseBlockCompressedMiptailParams(subresource);
            found = {tail.address, tail.offsetInPage};
        }
        ASSERT_EQ(found, wanted) << describe(*object) << ", slice " << slice << ", level " << level << ", (" << x
                                 << ", " << y << ")";
    }
}

// Compares the entries that a mapping writes with those that its elements need. Missing entries
// would leave elements without memory, and extra ones would take pages from other tiles.
TEST_F(RandomSparseTextures, AMappingTakesThePagesOfItsTilesAndNoOthers) {
    for (const uint32_t seed : test::walkSeeds(1, 200)) {
        SCOPED_TRACE(testing::Message() << "WALK_SEED=" << seed);
        dice = test::Dice(seed);
        const Ref<NYQTexture> object = newRandomTexture(900);
        const Texture& whole = impl(object);
        const bool isVolume = whole.hardware.is3D();
        const uint32_t tailLevel = whole.firstMipInTail(true);
        // The first level of the tail is the last that is drawn, because a mapping of the tail
        // goes through that level.
        const uint32_t level = dice.below(std::min(tailLevel + 1, whole.mipmapLevelCount));
        const uint32_t slice = dice.below(isVolume ? whole.levelDepth(level) : whole.sliceCount());
        const TileShape tile = sparseTile(whole.sparsePageSize, whole.elementBytes());
        const BlockSize size = whole.levelSizeInBlocks(level);
        // A tile that the level fills only in part still needs a page, so the counts round up: 100
        // elements with tiles of 64 make two columns.
        const uint32_t columns = divideRoundingUp(size.width, tile.width());
        const uint32_t rows = divideRoundingUp(size.height, tile.height());
        const uint32_t x = dice.below(columns), y = dice.below(rows);
        const uint32_t width = dice.upTo(columns - x), height = dice.upTo(rows - y);

        std::set<GpuAddress> wanted;
        // Visits each element instead of each tile, so that the result does not rest on the tile
        // arithmetic under test. Elements of one page give the same address, and the set keeps it
        // once.
        const auto addElements = [&](uint32_t inSlice, uint32_t inLevel, Rect elements) {
            for (uint32_t row = elements.y; row < elements.y + elements.height; ++row) {
                for (uint32_t column = elements.x; column < elements.x + elements.width; ++column) {
                    wanted.insert(placeOf(whole, whole.gpuAddress(), inSlice, inLevel, column, row).first);
                }
            }
        };
        if (level < tailLevel) {
            const uint32_t left = x << tile.widthLog2, top = y << tile.heightLog2;
            // The last tile may reach past the level, where there are no elements to look up. With
            // a width of 100 and tiles of 64, column 1 starts at 64 and has 36 elements.
            addElements(slice, level,
                        {left, top, std::min(width << tile.widthLog2, size.width - left),
                         std::min(height << tile.heightLog2, size.height - top)});
        }
        // Runs only if the drawn level is the tail's. The tiles that were drawn do not matter
        // then, since the whole tail is mapped at once, to the last level.
        for (uint32_t last = tailLevel; level == tailLevel && last < whole.mipmapLevelCount; ++last) {
            // Levels that share pages have them in each slice of the first, though the others are less deep.
            const uint32_t depth = whole.levelDepth(std::min(last, whole.firstMipInTail(false)));
            for (uint32_t z = isVolume ? 0 : slice; z < (isVolume ? depth : slice + 1); ++z) {
                // Some formats have levels that are padded to powers of two, and all of that is mapped.
                const BlockSize extent = whole.levelSizeInBlocks(last);
                const TileShape padded = whole.addressingShape(last);
                const bool isPadded = whole.sparseGeometry().paddedAddressing;
                addElements(
                    z, last,
                    {0, 0, isPadded ? padded.width() : extent.width, isPadded ? padded.height() : extent.height});
            }
        }

        const DecodedBlits blits = resourceState([&](auto& e) {
            const NYQRegion region{{x, y, isVolume ? slice : 0}, {width, height, 1}};
            e.updateTextureMapping(object.get(), Map, region, level, isVolume ? 0 : slice);
        });
        // Sets on both sides leave out the order and the number of requests, which may change as
        // long as the same entries are written.
        std::set<GpuAddress> found;
        for (const DecodedBlit& batch : blits) {
            for (const Inputs& request : requestsOf(batch)) {
                for (const uint32_t entry : entriesOf(request)) {
                    found.insert(request.translationTableAddress + sizeof(uint32_t) * entry);
                }
            }
        }
        ASSERT_EQ(found, wanted) << describe(*object) << ", slice " << slice << ", level " << level << " (tail "
                                 << tailLevel << "), " << width << " x " << height << " at (" << x << ", " << y << ")";
    }
}

// Pages must keep their place within the rectangle when they move. Source and target entries are
// collected in pairs, so a request with the right tiles in the wrong order fails too.
TEST_F(RandomSparseTextures, AMoveTakesEachPageToTheSameTileElsewhere) {
    for (const uint32_t seed : test::walkSeeds(1, 200)) {
        SCOPED_TRACE(testing::Message() << "WALK_SEED=" << seed);
        dice = test::Dice(seed);
        const Ref<NYQTexture> object = newRandomTexture(2000);
        const Texture& whole = impl(object);
        // Only levels ahead of the tail are drawn, because the tail moves as a whole. Small
        // textures may have none, and their seeds are passed over.
        const uint32_t levelCount = std::min(whole.firstMipInTail(true), whole.mipmapLevelCount);
        if (levelCount == 0) {
            continue;
        }
        const TileShape tile = sparseTile(whole.sparsePageSize, whole.elementBytes());
        const bool isVolume = whole.hardware.is3D();
        struct Side {
            uint32_t level, slice, columns, rows, x, y;
        };
        const auto anySide = [&] {
            Side side{};
            side.level = dice.below(levelCount);
            side.slice = dice.below(isVolume ? whole.levelDepth(side.level) : whole.sliceCount());
            const BlockSize size = whole.levelSizeInBlocks(side.level);
            side.columns = divideRoundingUp(size.width, tile.width());
            side.rows = divideRoundingUp(size.height, tile.height());
            side.x = dice.below(side.columns);
            side.y = dice.below(side.rows);
            return side;
        };
        const Side from = anySide(), to = anySide();
        // Asks for the tile shape that the request would use at this level and compares it with
        // the usual one for the page and element size. If they differ, moving one tile is not the
        // same as moving one page.
        const auto hasPageForEachTile = [&](const Side& side) {
            Inputs page{};
            zqvCalcSparseInputs(whole.sparseGeometry(), side.slice, side.level, {}, page);
            return TileShape{page.sparseTileWidthLog2, page.sparseTileHeightLog2} == tile;
        };
        if (!hasPageForEachTile(from) || !hasPageForEachTile(to)) {  // A page of a thin level takes several along.
            continue;
        }
        // The rectangle has to fit on both sides, so the side with less room behind its origin
        // sets the limit.
        const uint32_t width = dice.upTo(std::min(from.columns - from.x, to.columns - to.x));
        const uint32_t height = dice.upTo(std::min(from.rows - from.y, to.rows - to.y));
        // The first element of a tile is enough to find its page, and it exists even in a tile
        // that is cut off by the level's edge.
        const auto entryOf = [&](const Side& side, uint32_t column, uint32_t row) {
            return placeOf(whole, whole.gpuAddress(), side.slice, side.level, (side.x + column) << tile.widthLog2,
                           (side.y + row) << tile.heightLog2)
                .first;
        };
        std::set<std::pair<GpuAddress, GpuAddress>> wanted, found;
        for (uint32_t index = 0; index < width * height; ++index) {
            wanted.emplace(entryOf(from, index % width, index / width), entryOf(to, index % width, index / width));
        }
        const auto originOf = [&](const Side& side) { return NYQOrigin{side.x, side.y, isVolume ? side.slice : 0}; };
        const DecodedBlits blits = resourceState([&](auto& e) {
            e.moveTextureMappingsFromTexture(object.get(), isVolume ? 0 : from.slice, from.level, originOf(from),
                                             {width, height, 1}, object.get(), isVolume ? 0 : to.slice, to.level,
                                             originOf(to));
        });
        for (const Inputs& request : requestsOf(blits.at(0))) {
            const auto target = blits[0].command.read<Inputs>(request.moveTargetAddress);
            for (uint32_t index = 0; index < request.tileCount(); ++index) {
                const uint32_t column = index % request.tileCountX, row = index / request.tileCountX;
                // Source entries are counted from the request's own table. Target entries use the
                // second record for the position and the request's auxiliary address for the
                // table.
                found.emplace(request.translationTableAddress + sizeof(uint32_t) * get_pte_offset(request, column, row),
                              request.auxiliaryAddress + sizeof(uint32_t) * get_pte_offset(target, column, row));
            }
        }
        ASSERT_EQ(found, wanted) << describe(*object) << ", level " << from.level << " to " << to.level << ", " << width
                                 << " x " << height;
    }
}

// A view has no table of its own and must write its parent's. Its level and slice count from where
// the view begins, so both have to be added before the entries are calculated.
TEST_F(SparseMappingTest, AViewsLevelsAndSlicesAreMappedWhereItsParentHasThem) {
    const auto view =
        texture->newTextureViewWithPixelFormat(NYQPixelFormat::RGBA8, NYQTextureType::Type2DArray, {1, 2}, {2, 2});
    const auto mapped = [&](const Ref<NYQTexture>& target, uint32_t level, uint32_t slice) {
        std::vector<GpuAddress> addresses;
        const DecodedBlits blits =
            resourceState([&](auto& e) { e.updateTextureMapping(target.get(), Map, tiles(1, 0, 2, 1), level, slice); });
        for (const Inputs& request : requestsOf(blits.at(0))) {
            for (const uint32_t entry : entriesOf(request)) {
                addresses.push_back(request.translationTableAddress + sizeof(uint32_t) * entry);
            }
        }
        return addresses;
    };
    // The view starts at level 1 and slice 2. Its level 0 and slice 1 are therefore level 1 and
    // slice 3 of the parent, and below, level 1 and slice 0 are level 2 and slice 2.
    EXPECT_EQ(mapped(view, 0, 1), mapped(texture, 1, 3));
    EXPECT_EQ(mapped(view, 1, 0), mapped(texture, 2, 2));
}

}  // namespace
}  // namespace ZQV
