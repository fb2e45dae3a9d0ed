// WALK_SEED and WALK_COUNT choose other walks than the usual ones.
#include "platform/kernex/kernel.h"
#include "platform/travik/control.h"
#include "platform/travik/trace.h"
#include "submission/zqvs_data_buffer_pools.h"
#include "tests/stress/walk.h"
#include "tests/support/device_fixture.h"
#include "tests/support/walk_seeds.h"

namespace nyxel::test {
namespace {

constexpr uint64_t kStepsPerWalk = 2000;
/// Splits many passes, and still holds all that one draw can use.
constexpr uint32_t kShortList = 80;

/// Makes buffers move, and streams go on in fresh ones, as often as they can.
void tightenPlatform() {
    TravikControl& control = travikControl();
    control.growTightly = true;
    control.kernelCommandBufferSize = control.sidebandBufferSize = 64;
    using enum ZQV::eZQVDataBufferPools;
    for (const ZQV::Pool pool : {DrawStream, IndirectDrawStream, IndirectDrawSideStream, Arguments, FragmentArguments,
                                 StateLoad, FragmentStateLoad, TableIndices, FastRender, IndirectRender, TileDispatch,
                                 ComputeStream, IndirectRangeStream, IndirectPatchStream, RenderState}) {
        control.poolBufferSize[ZQV::toUnderlying(pool)] = 12 * ZQV::KiB;
    }
}

TEST(RandomWalk, EverySubmissionHoldsWhatWasEncodedAndNothingOutlivesTheDevice) {
    uint64_t steps = 0;
    for (const uint32_t seed : walkSeeds(1, 9)) {
        if (HasFailure()) {
            break;
        }
        std::fprintf(stderr, "WALK_SEED=%u\n", seed);  // Ahead of the walk, which may end the process.
        travikControl().reset();
        if (seed % 2 == 1) {
            tightenPlatform();
        }
        if (seed % 3 == 0) {
            travikControl().resourceListCapacity = kShortList;
        }

        sys::ManualClock clock;
        Ref<ZQV::ZQVDeviceBase> device = ZQV::newTestDevice();
        checkEverySubmission(*device);
        if (seed % 4 == 0) {  // With tools watching.
            globalGPUCommPage.traceWord = 1;
            device->mapShaderSampleBufferWithBuffer({});
        }
        {
            Walk walk(*device, seed, &clock);
            walk.isWatched = seed % 4 == 0;
            steps += walk.run(kStepsPerWalk);
        }
        travikControl().submissionObservers.clear();
        device.reset();
        sys::waitUntilIdle();
        EXPECT_EQ(kernel::openConnectionCount(), 0u);
    }
    std::fprintf(stderr, "%lu steps\n", steps);
}

/// The blits come from many encoders, whose pools grow all the time and whose lists fill up.
TEST(RandomWalk, BlitsWriteWhatTheyPromise) {
    constexpr uint32_t kScenes = 40, kSteps = 20;
    for (const uint32_t seed : walkSeeds(1, 6)) {
        if (HasFailure()) {
            break;
        }
        std::fprintf(stderr, "WALK_SEED=%u\n", seed);
        travikControl().reset();
        seed % 2 == 0 ? tightenPlatform() : void(travikControl().resourceListCapacity = kShortList);
        const Ref<ZQV::ZQVDeviceBase> device = ZQV::newTestDevice();
        checkEverySubmission(*device);
        {
            Walk walk(*device, seed);
            walk.playsBlits = true;
            walk.stock.mayAlias = false;
            for (uint32_t scene = 0; scene < kScenes && !HasFailure(); ++scene) {
                walk.scene(scene % 2 == 0 ? Generation::Classic : Generation::Newer, Activity::Blit, kSteps);
                walk.commitAll();
            }
        }
        travikControl().submissionObservers.clear();  // They use the device.
    }
}

}  // namespace
}  // namespace nyxel::test
