#include "hardware/commands/zqvs_compute_command.h"
#include "platform/system/recorder.h"
#include "tests/submission/submission_fixture.h"

#include <nyxel/command_queue4.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using ContextTest = SubmissionTest;

std::vector<uint32_t> flagsOf(const std::vector<test::KernelCommand>& segments) {
    std::vector<uint32_t> flags;
    for (const test::KernelCommand& segment : segments) {
        flags.push_back(test::readAt<uint32_t>(segment.bytes(), 136));
    }
    return flags;
}

TEST_F(ContextTest, TheFirstCommandFlagGoesToTheFirstClassicCommandThatRunsAndToEveryNewerOne) {
    const auto encodeThree = [](auto& encoder, ContextCommon& context) {
        for (int command = 0; command < 3; ++command) {
            encoder.begin();
            if (command == 0) {
                context.skipCommand();
            }
            encoder.end();
        }
    };
    EXPECT_THAT(flagsOf(submit(encodeThree)), ElementsAre(4, 4, 0));

    const auto subCommandBuffer = newCommandBuffer();
    subCommandBuffer->setOwnedByParallelEncoder();
    EXPECT_THAT(flagsOf(submit(encodeThree, subCommandBuffer)), ElementsAre(0, 0, 0));

    const auto newer = beginNewerCommandBuffer(device->newCommandAllocator());
    const auto encoder = makeRef<NewerEncoder>(*newer);
    encodeThree(*encoder, *encoder->context);
    encoder->endEncoding();
    newer->endCommandBuffer();
    device->newNYQ4CommandQueue()->commit(std::array<NYQ4CommandBuffer*, 1>{newer.get()});
    EXPECT_THAT(flagsOf(test::segmentsOf(recorder.last())), ElementsAre(4, 4, 4));
}

TEST_F(ContextTest, ACommandCarriesItsLabelAndListsTheProfileControlProgram) {
    const auto segments = submit([](ClassicEncoder& encoder, ContextCommon&) {
        encoder.setLabel(std::string(200, 'x'));
        encoder.begin();
        encoder.end();
    });
    EXPECT_EQ(segments[0].label(), std::string(127, 'x'));
    EXPECT_EQ(segments[0].bytes().size(), 208u);
    EXPECT_EQ(segments[0].usageOf(*core.profileControl().allocation().resource()), 0x80u);
}

TEST_F(ContextTest, BackFacingBarriersHoldForOneCommandAndFrontFacingOnesForAll) {
    const auto segments = submit([](ClassicEncoder& encoder, ContextCommon& context) {
        BarrierTracker& barriers = context.barriers;
        encoder.begin();
        EXPECT_FALSE(barriers.addBackFacingBarrier(0x08000001, NYQStageAll, NYQ4VisibilityOptionDevice));
        EXPECT_TRUE(barriers.addBackFacingBarrier(NYQStageMesh, NYQStageMesh, NYQ4VisibilityOptionResourceAlias));
        EXPECT_FALSE(barriers.addBackFacingBarrier(NYQStageTile, NYQStageTile, NYQ4VisibilityOptionResourceAlias));
        barriers.addFrontFacingBarrier(NYQStageBlit, uint64_t{1} << 32, 0);
        barriers.addFrontFacingBarrier(NYQStageMachineLearning, NYQStageResourceState, 0);
        barriers.stages = {.work = kStageVertex, .pass = kStageFragment};
        encoder.end();
        encoder.begin();
        EXPECT_TRUE(barriers.addBackFacingBarrier(NYQStageMesh, NYQStageMesh, NYQ4VisibilityOptionResourceAlias));
        encoder.end();
    });
    EXPECT_THAT(test::readArrayAt<uint32_t>(segments[0].bytes(), 172, 4), ElementsAre(9, 1023, 514, 256));
    EXPECT_THAT(test::readArrayAt<uint32_t>(segments[1].bytes(), 172, 4), ElementsAre(0, 0, 514, 256));
    EXPECT_EQ(test::readAt<uint64_t>(segments[1].bytes(), 188), bit(3) | bit(36));
}

TEST(StageMask, HasABitForEachStageInTheKernelsOrder) {
    const NYQStages stages[] = {NYQStageDispatch,       NYQStageBlit,     NYQStageAccelerationStructure,
                                NYQStageVertex,         NYQStageFragment, NYQStageTile,
                                NYQStageObject,         NYQStageMesh,     NYQStageResourceState,
                                NYQStageMachineLearning};
    for (size_t index = 0; index < std::size(stages); ++index) {
        EXPECT_EQ(toStageMask(stages[index]), 1u << index);
    }
}

TEST_F(ContextTest, FencesAndTimestampsShareASidebandBufferThatGrows) {
    travikControl().growTightly = true;
    travikControl().sidebandBufferSize = 8;
    const auto samples = newBuffer(64);
    FenceList waits(core.fenceGroups), fragmentUpdates(core.fenceGroups), none(core.fenceGroups);
    for (const uint16_t fence : {2000, 7, 9}) {
        waits.insertFence(fence);
    }
    fragmentUpdates.insertFence(4);
    fragmentUpdates.insertFence(5);

    const auto segment = submitCommand([&](ContextCommon& context) {
        const auto encode = [&] {
            return FenceEncoder::encode(context.sideband, FenceEncoder::AfterEncoding::Clear, context.command(), &waits,
                                        &none, nullptr, &fragmentUpdates);
        };
        const ZQVTimestampEntry entries[] = {{samples.get(), 1}, {samples.get(), 6}};
        context.encodeTimestampLists({}, entries);
        EXPECT_TRUE(encode());
        const SidebandExtent fences = context.command().fences;
        EXPECT_FALSE(encode());
        EXPECT_EQ(std::exchange(context.command().fences, fences).size, 0u);
        EXPECT_EQ(context.sideband.allocate(16, 128).offset, 128u);
    });
    EXPECT_EQ(segment.head().fences.size, 32u);
    EXPECT_THAT(segment.fences(), ElementsAre(ElementsAre(7, 9, 2000), IsEmpty(), IsEmpty(), ElementsAre(4, 5)));
    EXPECT_THAT(segment.timestamps()[1], ElementsAre(TimestampRecord::Entry{samples->resourceID(), 1},
                                                     TimestampRecord::Entry{samples->resourceID(), 6}));
    EXPECT_EQ(segment.usageOf(*samples), 0x115u);
}

TEST_F(ContextTest, ATextureBringsItsSparseHeapAndReportsCompressedWrites) {
    const auto texture = newBuffer(256), pages = newBuffer(256);
    NYQResource* const heapResources[] = {nullptr, pages.get()};
    const TextureResidency residency{heapResources, true, 2};
    texture->res().kind = TravikResourceKind::Texture;
    texture->res().driverData = &residency;

    const auto segment = submitCommand([&](ContextCommon& context) {
        context.useResourceCommon(*texture, kUsageRead);
        EXPECT_FALSE(context.declaresCompressedWrites);
        context.useResourceCommon(*texture, kUsageFragmentReadWrite);
        EXPECT_TRUE(context.declaresCompressedWrites);
        EXPECT_EQ(context.writtenCompressionKinds, 2);
        EXPECT_TRUE(context.apiResourceList->contains(pages.get()));
    });
    EXPECT_EQ(segment.usageOf(*pages), 13u);
    EXPECT_EQ(segment.writeRanges().size(), 2u);
}

TEST_F(ContextTest, ScsParametersDescribeTheLayout) {
    RayPayloadSizeAlignImpl payload;
    payload.scs_layout = {
        .traversal_depth = 2, .num_cliques = 3, .per_ray_user_payload_size = 16, .per_ray_driver_payload_size = 4};
    GpuAddress address = 0;
    const auto segment = submitCommand([&](ContextCommon& context) {
        context.pools.allocate(Pool::Arguments, 3);
        const ScsParameters parameters = context.createScsParameters(Pool::Arguments);
        ContextCommon::finalizeScsParameters(*parameters.cpu, payload);
        address = parameters.gpu;
    });
    EXPECT_EQ(address % 8, 0u);
    constexpr uint32_t kStacksEnd = 0x58000 + 96 * 2 * 8;
    EXPECT_THAT(test::readArrayAt<uint32_t>(segment.memory(address, 48), 0, 12),
                ElementsAre(0, 0x6F, kStacksEnd + 384, kStacksEnd + 384 + 1536, 0x03000002, 0x00040010, kStacksEnd, 0,
                            0, 0, 384, 0));
}

TEST_F(ContextTest, DrawTokensAreReportedOnce) {
    submitCommand([](ContextCommon& context) {
        uint32_t min = 0, max = 0;
        context.commandTokens = {.running = 7, .first = 3, .end = 7};
        const sys::Recorder log;
        EXPECT_FALSE(context.userDrawTokenIndex(&min, nullptr));
        EXPECT_THAT(log.messages(), ElementsAre(testing::HasSubstr("Invalid parameters!")));
        EXPECT_TRUE(context.userDrawTokenIndex(&min, &max));
        EXPECT_EQ(std::pair(min, max), std::pair(3u, 6u));
        EXPECT_FALSE(context.userDrawTokenIndex(&min, &max));
    });
}

// Data-buffer pools

TEST_F(ContextTest, AReservationFitsToTheLimitAndLaterCommandsContinueBehindIt) {
    submit([](ClassicEncoder& encoder, ContextCommon& context) {
        encoder.begin();
        const GpuAddress first = context.pools.allocate(Pool::Arguments, 100).gpu;
        encoder.end();
        encoder.begin();
        const DataBuffer& pool = context.pools[Pool::Arguments];
        EXPECT_EQ(pool.gpuAddressOf(pool.base), first + 100);

        const TravikNyxelBuffer* buffer = pool.resource;
        context.pools.reserve(Pool::Arguments, 32768 - 101);
        EXPECT_TRUE(context.pools.tryReserveMore(Pool::Arguments, 1));
        EXPECT_EQ(pool.resource, buffer);

        context.pools.put(Pool::Arguments, uint32_t{0xFEED});
        EXPECT_TRUE(
            context.pools.tryReserve(Pool::Arguments, 32768 - 103, DataBufferAllocator::Growth::CopyCommandData));
        EXPECT_NE(pool.resource, buffer);
        EXPECT_EQ(pool.cursor, pool.base + 4);
        EXPECT_EQ(loadUnaligned<uint32_t>(pool.base), 0xFEEDu);
        encoder.end();
    });
}

TEST_F(ContextTest, AskingForItsBaseSetsAnOnDemandPoolUp) {
    submitCommand([](ContextCommon& context) {
        ASSERT_EQ(context.pools[Pool::DepthBias].cursor, nullptr);
        const uint8_t* base = context.pools.getBasePointer(Pool::DepthBias);
        EXPECT_EQ(context.pools.allocate(Pool::DepthBias, 12).cpu, base);
        EXPECT_EQ(context.pools.getBasePointer(Pool::DepthBias), base);
        EXPECT_EQ(context.pools.getPointer(Pool::DepthBias), base + 12);
    });
}

TEST_F(ContextTest, ARefusedGrowthLeavesThePoolAsItWas) {
    submitCommand([](ContextCommon& context) {
        context.pools.allocate(Pool::Arguments, 32000);
        const DataBuffer before = context.pools[Pool::Arguments];
        travikControl().fault(TravikFailure::ResourceListAdd).failNth(1);
        EXPECT_FALSE(context.pools.tryAllocate(Pool::Arguments, 1000));
        EXPECT_TRUE(context.resourceList.isFull());
        EXPECT_EQ(std::memcmp(&before, &context.pools[Pool::Arguments], sizeof before), 0);
        EXPECT_EQ(context.pools.tryAllocate(Pool::Arguments, 768).cpu, before.cursor);
    });
}

TEST_F(ContextTest, ProtectedCommandBuffersUseTheAlternatePools) {
    submitCommand(
        [&](ContextCommon& context) {
            ZQVComputeCommandRec record{};
            const ContextSwitcherGen3 switcher(core.coreConfig);
            switcher.setupComputeCommand(record, context.pools);
            const auto areas = switcher.setupRenderCommand(context.pools);
            const auto& info = context.storage.resourceInfo;
            EXPECT_EQ(record.contextSwitchArea, info[38].gpuAddress);
            EXPECT_EQ(areas.fragment, info[39].gpuAddress);
            EXPECT_EQ(areas.geometry, info[40].gpuAddress);
            EXPECT_EQ(areas.geometryUpper, areas.geometry + 1920);
            for (const int unused : {10, 11, 31, 1}) {
                EXPECT_EQ(info[unused].resource, nullptr) << unused;
            }
        },
        newCommandBuffer({.protectionOptions = 3}));
}

TEST_F(ContextTest, AnAreaForAContextSwitchHasRoomForEveryCore) {
    for (const auto& [kernelCount, mask] : {std::pair(8u, 0x7Fu), {2, 0xFF}}) {
        const ContextSwitcherGen3 switcher({.coreMask = {mask, 0}, .gpuCoreCount = kernelCount, .clusterCount = 2});
        submitCommand([&](ContextCommon& context) {
            const GpuAddress first = switcher.setupFastRenderCommand(context.pools);
            EXPECT_EQ(switcher.setupFastRenderCommand(context.pools) - first, ContextSwitchSizes::of(8, 2).fastRender);
        });
    }
}

TEST_F(ContextTest, TheCpuOnlyPoolKeepsOldRecordsAndRestartsWithEachCommand) {
    submit([](ClassicEncoder& encoder, ContextCommon& context) {
        encoder.begin();
        uint8_t* first = context.pools.getPointer(Pool::CpuOnly);
        EXPECT_EQ(context.pools.put(Pool::CpuOnly, uint8_t{42}),
                  static_cast<uint32_t>(reinterpret_cast<uintptr_t>(first)));
        uint8_t* second = context.pools.allocate(Pool::CpuOnly, 15360 - 540).cpu;
        EXPECT_EQ(*first, 42);
        encoder.end();
        encoder.begin();
        EXPECT_EQ(context.pools.getPointer(Pool::CpuOnly), second);
        EXPECT_EQ(context.storage.resourceInfo[33].resource, nullptr);
        encoder.end();
    });
}

TEST_F(ContextTest, AControlStreamIsFollowedWordForWordThroughItsLinks) {
    constexpr uint32_t kWords = 1000;
    struct Case {
        CDMLinkStyle style;
        std::vector<uint32_t> aroundEachJump;
    };
    travikControl().poolBufferSize[22] = 540 + 60;
    travikControl().growTightly = true;
    travikControl().kernelCommandBufferSize = 208;

    for (const auto& [style, aroundEachJump] :
         {Case{{}, {}}, Case{{.withCpuPointer = true, .substream = 2}, {}},
          Case{{.substream = 2}, {0xA0000000, 0xA0000003}}, Case{{.substream = 7}, {0xA0000000, 0xA0000000}}}) {
        const auto segment = submitCommand([&](ContextCommon& context) {
            *context.command().record<GpuAddress>() = context.pools.getGPUAddress(Pool::ComputeStream);
            for (uint32_t word = 0; word < kWords; word += 2) {
                zqvaReserveCDMTokenSpace(Pool::ComputeStream, context.pools, 4, style);
                DataBuffer& stream =
                    zqvaReserveCDMTokenSpace(Pool::ComputeStream, context.pools, 4, style, kReserveExtend);
                stream.put(word);
                stream.put(word + 1);
                ASSERT_LE(stream.cursor, stream.limit);
            }
            // The write range makes endCommand() move the kernel command buffer.
            context.useResourceCommon(*newBuffer(128), kUsageReadWrite);
        });

        std::vector<uint32_t> otherWords, expectedOtherWords;
        GpuAddress address = segment.record<GpuAddress>();
        for (uint32_t expected = 0; expected < kWords;) {
            const auto words = segment.read<std::array<uint32_t, 4>>(address);
            if (words[0] >> 16 == 0x2000) {
                address = CDM::linkTarget(words.data());
                expectedOtherWords.insert(expectedOtherWords.end(), aroundEachJump.begin(), aroundEachJump.end());
                if (style.withCpuPointer) {
                    ASSERT_EQ(loadUnaligned<uint8_t*>(&words[2]), segment.memoryFrom(address).data());
                }
                continue;
            }
            words[0] == expected ? void(++expected) : otherWords.push_back(words[0]);
            address += 4;
        }
        EXPECT_EQ(otherWords, expectedOtherWords);
        EXPECT_GT(segment.resources().size(), 70u);
        EXPECT_EQ(segment.writeRanges().size(), 1u);
    }
}

TEST_F(ContextTest, TheSubstreamPoolDoublesForEveryLaterCommandBuffer) {
    submitCommand([](ContextCommon& context) {
        for (const uint64_t size : {32768, 65536, 131072}) {
            DataBuffer& stream = zqvaReserveCDMTokenSpace(Pool::SubstreamStream, context.pools, size - 540);
            EXPECT_EQ(stream.resource->length(), size);
            stream.take(size - 540);
        }
    });
    EXPECT_EQ(core.deviceRef.hwResourcePools()[34]->resourceArgs().size, 131072u);
}

TEST_F(ContextTest, ExhaustionEndsTheProcess) {
    EXPECT_DEATH(submitCommand([](ContextCommon& context) { context.pools.reserve(Pool::Arguments, 32769); }),
                 "data buffer pool 3");
    EXPECT_DEATH(submitCommand([](ContextCommon& context) {
                     context.pools.allocate(Pool::ComputeStream, 32000);
                     travikControl().fault(TravikFailure::ResourceListAdd).failNth(1);
                     zqvaReserveCDMTokenSpace(Pool::ComputeStream, context.pools, 1000);
                 }),
                 "data buffer pool 22");
    // Even where a refusal by the resource list would be survived.
    EXPECT_DEATH(submitCommand([](ContextCommon& context) {
                     travikControl().fault(TravikFailure::Resource).failNth(1);
                     std::ignore = context.pools.grow(Pool::Arguments);
                 }),
                 "data buffer pool 3");
    EXPECT_DEATH(submitCommand([](ContextCommon& context) {
                     travikControl().fault(TravikFailure::SidebandGrowth).failNth(1);
                     context.sideband.allocate(1 << 20);
                 }),
                 "Unable to allocate space required in sideband buffer");
}

}  // namespace
}  // namespace ZQV
