#include "programs/driver/zqvs_driver_programs.h"

#include "platform/compiler_service/probe.h"
#include "platform/system/host.h"
#include "platform/system/recorder.h"
#include "platform/travik/control.h"
#include "platform/travik/trace.h"
#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "programs/driver/zqvs_driver_program_cache.h"
#include "programs/driver/zqvs_driver_shaders.h"
#include "programs/driver/zqvs_stateless_libraries.h"
#include "programs/variants/zqvs_compute_variant.h"
#include "programs/variants/zqvs_driver_variants.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"
#include "tests/support/thread_state.h"

#include <gmock/gmock.h>

#include <unistd.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using Token = _ZQKStreamToken;

class DriverPrograms : public DeviceTest {
protected:
    CompilerProbe probe;
};

EndOfTileProgramKey storeKey(uint16_t storeMask) {
    EndOfTileProgramKey key;
    key.config.words[1] = 3;
    key.config.options = key.storeMask = storeMask;
    return key;
}

TEST_F(DriverPrograms, ThreadsThatAskForOneNewKeyCauseOneRequest) {
    std::array<const void*, 8> variants{};
    probe.hold();
    std::thread releaser([&] {
        probe.waitForRequests(1);
        probe.release();
    });
    test::runOnThreads(
        8, [&](unsigned index) { variants[index] = &findOrCreateBlitProgramVariant(core, BlitVertexProgramKey(5)); });
    releaser.join();
    EXPECT_EQ(probe.requests().size(), 1u);
    EXPECT_THAT(variants, testing::Each(variants[0]));
}

TEST_F(DriverPrograms, ThreadsCompileDifferentKernelsAtTheSameTime) {
    const auto fastClear = [&](uint32_t texelSize) {
        findOrCreateComputeFastClearPipeline(core, BlitFastClearProgramKey(FastClearWord::forTexelSize(texelSize)));
    };
    probe.hold();
    std::thread releaser([&] {
        probe.waitForRequests(4);
        probe.release();
    });
    test::runOnThreads(4, [&](unsigned index) {
        index < 2 ? void(findOrCreateUberBlitPipeline(core, UberBlitProgramKey(index))) : fastClear(3 * (index - 1));
    });
    releaser.join();
}

TEST_F(DriverPrograms, ThreadsFindOtherProgramsWhileOneIsPrunedThatIsBeingCompiled) {
    DriverProgramCache<BackgroundObjectProgramKey, BackgroundObjectProgramVariant> cache(core);
    const BackgroundObjectProgramKey other;
    BackgroundObjectProgramKey pruned;
    pruned.config.loadMask = 1;
    const auto* const found = &cache.findOrCreate(other);
    probe.hold();
    EXPECT_EQ(cache.tryFindOrCreate(pruned, {}), nullptr);

    std::atomic<pid_t> finderThread = 0;
    std::atomic<bool> hasFound = false;
    std::jthread finder;
    cache.prune({&pruned, 1}, [&] {
        finder = std::jthread([&] {
            finderThread = gettid();
            EXPECT_EQ(&cache.findOrCreate(other), found);
            hasFound = true;
            probe.release();
        });
        while (!hasFound && (finderThread == 0 || !test::isAsleep(finderThread))) {
            std::this_thread::yield();
        }
        EXPECT_FALSE(hasFound) << "before it is certain that nobody uses what goes";
        return false;
    });
    EXPECT_TRUE(hasFound) << "as what goes waits for its compile";
    EXPECT_EQ(cache.tryFindOrCreate(pruned, {}), nullptr) << "it is compiled anew";
    cache.prune({&pruned, 1}, [] { return true; });
    sys::waitUntilIdle();
    EXPECT_NE(cache.tryFindOrCreate(pruned, {}), nullptr);
}

TEST_F(DriverPrograms, EveryKindIsMadeOnceAndThenFoundWithoutAllocating) {
    const auto findAll = [&]() -> std::array<const void*, 9> {
        return {&findOrCreateBlitProgramVariant(core, BlitFragmentProgramKey()),
                &findOrCreateBlitProgramVariant(core, BlitComputeProgramKey()),
                &findOrCreateComputeControlFlowPredicateProgram(core, controlFlowPredicateKey(1)),
                // The rest are in the driver-shader file.
                &findOrCreateBlitProgramVariant(core, BlitSparseProgramKey(4)),
                &findOrCreateBlitProgramVariant(core, BlitFastClearProgramKey(2050)),
                &findOrCreateBlitProgramVariant(core, BlitVertexFastClearProgramKey(FastClearWord::kCommon)),
                &findOrCreateTileDispatchVertexProgram(core, TileDispatchVertexProgramKey(7)),
                tryFindOrCreateDriverProgramVariant(core, BackgroundObjectProgramKey()),
                &findOrCreateSWEndOfTileProgramVariant(core, EndOfTileProgramKey())};
    };
    const auto first = findAll();
    EXPECT_THAT(first, testing::Each(testing::NotNull()));
    const test::AllocationCounter allocations;
    const auto second = findAll();
    EXPECT_EQ(allocations.count(), 0u);
    EXPECT_EQ(first, second);
    EXPECT_EQ(probe.requests().size(), 9u);
    EXPECT_EQ(probe.compileCount(), 3u);
}

TEST_F(DriverPrograms, TheGenericStoreProgramStandsInUntilTheSpecialOnesAreReady) {
    const EndOfTileProgramKey key = storeKey(0x103);
    const EndOfTileProgramVariant& generic = findOrCreateDriverProgramVariant(core, key.uberKey());
    probe.hold();
    const EndOfTileVariants early = populateEndOfTileProgramVariants(core, key);
    EXPECT_TRUE(generic.is_uber && early.usesUber);
    EXPECT_THAT((std::array{early.main, early.second}), testing::Each(&generic));
    EXPECT_EQ(core.decay.endOfTileVariants.liveUses(), 1);

    probe.release();
    sys::waitUntilIdle();
    const EndOfTileVariants late = populateEndOfTileProgramVariants(core, key);
    EXPECT_FALSE(late.usesUber || late.main->is_uber);
    EXPECT_NE(late.main, late.second);
    EXPECT_EQ(late.main->secondVariant, late.second);
    const EndOfTileVariants plain = populateEndOfTileProgramVariants(core, storeKey(3));
    EXPECT_THAT((std::array{plain.main, plain.second}), testing::Each(late.second));
}

TEST_F(DriverPrograms, ALookupBracketsItsCompileInTheTrace) {
    std::vector<uint32_t> codes;
    travikControl().onTraceEvent = [&](const TravikTraceEvent& event) { codes.push_back(event.code); };
    globalGPUCommPage.traceWord = 1;
    populateEndOfTileProgramVariants(core, storeKey(3).uberKey());
    globalGPUCommPage.traceWord = 0;
    std::erase_if(codes, [](uint32_t code) { return code < 544 || code > 551; });
    EXPECT_THAT(codes, ElementsAre(550, 546, 547, 551));
}

TEST_F(DriverPrograms, AFailedBackgroundCompileIsLoggedOnceAndLeavesTheGenericProgram) {
    const sys::Recorder recorder;
    findOrCreateDriverProgramVariant(core, storeKey(1).uberKey());
    probe.fail(NYQCompilerError::Timeout, "slow");
    for (int pass = 0; pass < 2; ++pass) {
        EXPECT_TRUE(populateEndOfTileProgramVariants(core, storeKey(1)).main->is_uber);
        sys::waitUntilIdle();
    }
    EXPECT_THAT(recorder.messages(sys::LogLevel::Fault),
                ElementsAre(testing::StartsWith("ZQV: slow (NYQCompilerErrorTimeout). 13 01 00 00")));
}

TEST_F(DriverPrograms, AFailedBlockingCompileEndsTheProcess) {
    probe.fail(NYQCompilerError{7}, "odd");
    EXPECT_DEATH(findOrCreateBlitProgramVariant(core, BlitSparseProgramKey(5)),
                 "odd \\(UnknownErrorCode\\). 11 01 00 00 49 03 00 00 05 00 00 00 60 00 00 00");
}

TEST(DriverProgramLife, WithoutUberVariantsAPassWaitsForItsOwnPrograms) {
    test::runInChildProcess([] {
        sys::host().setPreference("DisableDriverUberVariants", true);
        const auto device = newTestDevice();
        const EndOfTileVariants variants = populateEndOfTileProgramVariants(Device::of(*device), storeKey(0x103));
        EXPECT_FALSE(variants.usesUber || variants.main->is_uber || variants.main == variants.second);
    });
}

TEST(DriverProgramLife, UberVariantsGoASecondAfterTheirLastUse) {
    sys::ManualClock clock;
    const auto device = newTestDevice();
    device->setupDeferred();
    Device& core = Device::of(*device);
    const CompilerProbe probe;
    const EndOfTileProgramKey key = storeKey(1).uberKey();

    populateEndOfTileProgramVariants(core, key);
    core.decay.endOfTileVariants.removeUse();
    populateEndOfTileProgramVariants(core, key);
    clock.advance(std::chrono::seconds(2));
    populateEndOfTileProgramVariants(core, key);
    EXPECT_EQ(probe.requests().size(), 1u) << "a new use had begun";

    core.decay.endOfTileVariants.removeUse();
    core.decay.endOfTileVariants.removeUse();
    clock.advance(std::chrono::seconds(2));
    populateEndOfTileProgramVariants(core, key);
    EXPECT_EQ(probe.requests().size(), 2u);
}

TEST(DriverProgramLife, TeardownWaitsForACompileOnAnotherThread) {
    auto device = newTestDevice();
    CompilerProbe probe;
    probe.hold();
    BackgroundObjectProgramKey key;
    key.config.loadMask = 1;
    EXPECT_EQ(tryFindOrCreateDriverProgramVariant(Device::of(*device), key), nullptr);
    probe.waitForRequests(1);
    std::jthread teardown([&] { device = nullptr; });
    probe.release();
}

TEST(DriverProgramLife, EachDeviceGetsItsOwnProgramsFromTheDriverShaderFile) {
    const CompilerProbe probe;
    const std::array devices{newTestDevice(), newTestDevice()};
    for (const auto& device : devices) {
        device->setupDeferred();
        const DeviceSlots& slots = Device::of(*device).slots;
        EXPECT_NE(slots.get<DeviceUSCStateLoader>().passthroughVertex->view().programBytes(), 0u);
        EXPECT_NE(slots.get<DriverRenderObjects>().rateMapPatchPipeline->vertex_variant()->view().programBytes(), 0u);
        EXPECT_FALSE(slots.find<FragmentSyncLibrary>());
    }
    EXPECT_EQ(probe.requests().size(), 10u);
    EXPECT_EQ(probe.compileCount(), 0u);
}

TEST(DriverProgramLife, TheTranslatorModeGetsTheFragmentSyncCode) {
    test::runInChildProcess([] {
        const test::ScopedEnvironment mode("ZQK_RTV", "translator");
        const auto device = newTestDevice();
        device->setupDeferred();
        const DynamicLibrary& library = *Device::of(*device).slots.get<FragmentSyncLibrary>().library;
        ASSERT_EQ(library.codeSize(), 40970u);
        using Unit = std::array<uint16_t, 5>;
        const auto unit = [&](size_t index) {
            return loadUnaligned<Unit>(library.moduleInfo().sections.code.data + 10 * index);
        };
        EXPECT_EQ(unit(1024 + 0x321), (Unit{0x0287, 0x2154, 0xB, 0x028F, 0x0154}));
        EXPECT_EQ(unit(4096), (Unit{0x028F, 0x0154, 0, 0, 0}));
    });
}

TEST_F(DriverPrograms, KernelsShareBySlot) {
    const auto fastClear = [&](uint32_t word) {
        return &findOrCreateComputeFastClearPipeline(core, BlitFastClearProgramKey(word));
    };
    const auto builder = [&](uint32_t word) {
        return &findOrCreateBVHBuilderPipeline(core, BVHBuilderProgramKey(word));
    };
    const auto findAll = [&] {
        return std::set{fastClear(FastClearWord::kCommon),
                        fastClear(FastClearWord::kCommon | FastClearWord::forTexelSize(4)),
                        fastClear(FastClearWord::forTexelSize(4)),
                        builder(102),
                        builder(102 | BVHKernelWord::kAlternative),
                        builder(102 | BVHKernelWord::kVerify),
                        &findOrCreateUberBlitPipeline(core, UberBlitProgramKey(6)),
                        &findOrCreateTensorBlitPipeline(core, TensorBlitProgramKey()),
                        &createComputeProgressMarkerDriverShaderIfNeeded(core),
                        &getComputePatchExecutionShader(core),
                        &getComputeRangeExecutionShader(core)};
    };
    const auto first = findAll();
    EXPECT_EQ(first.size(), 10u);
    EXPECT_EQ(probe.compileCount(), 2u) << "the verifying builder and the tensor blit";
    EXPECT_EQ(findAll(), first);

    const ComputePipeline* withoutSlot = fastClear(FastClearWord::forTexelSize(3));
    EXPECT_EQ(fastClear(FastClearWord::forTexelSize(3)), withoutSlot);
    EXPECT_NE(fastClear(FastClearWord::forTexelSize(6)), withoutSlot);
}

TEST(DriverProgramLife, ARefusedDivideTableIsTriedAgain) {
    const auto device = newTestDevice();
    travikControl().fault(TravikFailure::SubAllocation).failAlways();
    travikControl().fault(TravikFailure::Resource).failNth(1);
    EXPECT_FALSE(createFastIntegerDivideBufferIfNeeded(Device::of(*device)));
    EXPECT_TRUE(createFastIntegerDivideBufferIfNeeded(Device::of(*device)));
}

TEST_F(DriverPrograms, DivideTable) {
    ZQVBuffer* table = fastIntegerDivideBuffer(core);
    EXPECT_THAT(sys::toHex(sys::Sha256::of(table->contents(), table->length())),
                testing::StartsWith("fbb72c3f6ffb8e4a"));
}

TEST_F(DriverPrograms, IntersectionTable) {
    const auto& table = setupDriverIntersectionTableIfNeeded(core);
    const auto isSet = [](const IntersectionDispatchEntry& entry) { return entry != IntersectionDispatchEntry(); };
    EXPECT_EQ(std::ranges::count_if(table.entries(), isSet), 210);
    EXPECT_TRUE(isSet(table.entries()[829]));
    EXPECT_TRUE(std::ranges::none_of(table.entries().subspan(830), isSet));
    EXPECT_EQ(table.entries()[0].high, 0x800001D000000000);
    EXPECT_EQ(table.defaultEntry().high, 0x16000000000u);
    EXPECT_GT(table.spillConfig().rtShaderPages, 0);

    const auto isListed = [&](GpuAddress address) {
        return std::ranges::any_of(table.resources(), [&](const TravikNyxelResource* resource) {
            return (address - resource->res().hardwareAddress) % HeapSet::kApertureOffset < resource->allocatedSize();
        });
    };
    for (const IntersectionDispatchEntry& entry : table.entries()) {
        EXPECT_TRUE(!isSet(entry) || isListed(entry.low & entry.kProgramDiv64.mask));
    }
    for (const IntersectionPipeline& pipeline : table.pipelines()) {
        EXPECT_TRUE(isListed(pipeline.variant->program_address()));
    }
    EXPECT_EQ(probe.compileCount(), 0u);

    EXPECT_EQ(IntersectionDispatchEntry::make(0x123456789AC0, {0x2ABCD, 0x123}, {2, 1}),
              (IntersectionDispatchEntry{0xABCD123456789AC0, 0x800001CA0000048E}));
}

TEST_F(DriverPrograms, FramebufferLibrariesAreKeptByKey) {
    StatelessPSODynamicLibraryKey key;
    key.state.drawBuffer.numWrittenComponents = 3;
    key.state.function.colorMask = 0xD;
    const StatelessPSODynamicLibrary first = getStatelessPSODynamicLibrary(core, key);
    EXPECT_EQ(std::pair(first.inputComponents, first.outputComponents), std::pair(0u, 5u));
    key.state.library._unused = 1;
    EXPECT_EQ(getStatelessPSODynamicLibrary(core, key).library, first.library);
    key.state.function.read = 1;
    EXPECT_EQ(getStatelessPSODynamicLibrary(core, key).inputComponents, 7u);
}

}  // namespace
}  // namespace ZQV
