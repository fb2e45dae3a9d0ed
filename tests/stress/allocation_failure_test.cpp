// Refuses each GPU allocation of a scene in turn. The call that needed it may fail, and must then work when it is made
// again; all that is submitted must be whole. The only other way out is one of the driver's fatal messages.
#include "platform/kernex/kernel.h"
#include "platform/travik/control.h"
#include "tests/stress/walk.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>
#include <sys/wait.h>

namespace nyxel::test {
namespace {

// Exit status of a child whose scene ended before the chosen allocation came up. It must differ
// from EXIT_SUCCESS, since it is what ends the sweep.
constexpr int kNothingRefused = 77;
constexpr char kSurvived[] = "The scene has ended";
// Alternatives of a regular expression that is matched against the child's error output. An abort
// with a message that is not listed here fails the test.
constexpr char kFatalByDesign[] =
    "Unable to reserve [0-9]+ bytes in data buffer pool|"
    "Failed to allocate heap of size|"
    "Failed to allocate the depth bounce buffer|"
    "Verification failed: spillBuffer_|"
    "failed assertion `!fastDivBufferCreateFailed|"
    "Failed to allocate .* the acceleration-structure builder";

struct Scene {
    const char* name;
    void (*play)(Walk&);
    // Moves the start of the count: if set, allocations made while the device is created are
    // refused as well.
    bool includesDeviceCreation = false;

    friend void PrintTo(const Scene& scene, std::ostream* out) { *out << scene.name; }
};

// Turns the three settings into template arguments, so that each instance is a plain function that
// fits Scene::play.
template <Generation generation, Activity activity, uint32_t length>
void onePass(Walk& walk) {
    walk.scene(generation, activity, length);
}

void makeTheRarerObjects(Walk& walk) {
    Stock& stock = walk.stock;
    stock.viewPool();
    stock.sparseBuffer();
    stock.resourceGroup();
    stock.sampleBuffer();
    stock.counterHeap();
    stock.arguments();
    stock.newTensor({8, 8});
    stock.computeCommands();
    stock.renderCommands(stock.pass().attachments);
}

// Runs in a child process and never returns. The inner block destroys the walk and the device
// before the idle wait, so that the check for open connections sees what is left after teardown.
[[noreturn]] void playAndExit(const Scene& scene, uint64_t nth) {
    {
        checkEverySubmission();
        sys::ManualClock clock;
        sys::FaultTrigger& refusal = travikControl().fault(TravikFailure::Resource);
        refusal.failNth(scene.includesDeviceCreation ? nth : 0);
        const Ref<ZQV::ZQVDeviceBase> device = made(ZQV::newTestDevice);
        device->setupDeferred();
        // Other scenes get their device and its deferred setup undisturbed, and `nth` counts from
        // the first allocation after that.
        if (!scene.includesDeviceCreation) {
            refusal.failNth(nth);
        }
        Walk walk(*device, /*seed=*/1);
        // A refused allocation has to surface as an error that the walk can handle, not as an
        // exception.
        EXPECT_NO_THROW(scene.play(walk));
    }
    sys::waitUntilIdle();
    EXPECT_EQ(kernel::openConnectionCount(), 0u);
    std::cerr << kSurvived << '\n';
    // A refusal that is still pending means that the scene made fewer than `nth` allocations.
    exitWithTestResult(refusalIsPending() ? kNothingRefused : EXIT_SUCCESS);
}

class AllocationFailure : public testing::TestWithParam<Scene> {};

// Each value of `nth` gets a fresh process. A scene with five allocations runs six times: the
// sixth child has nothing to refuse, exits with kNothingRefused and ends the loop.
TEST_P(AllocationFailure, EndsInAnErrorOrAFatalMessage) {
    bool swept = false;
    // The predicate runs in the parent, so its write to `swept` reaches the loop condition. It
    // gets a raw wait status, in which zero means a normal exit with status 0.
    const auto endedSoundly = [&](int status) {
        swept = WIFEXITED(status) && WEXITSTATUS(status) == kNothingRefused;
        return swept || status == EXIT_SUCCESS || (WIFSIGNALED(status) && WTERMSIG(status) == SIGABRT);
    };
    // Stops at the first failure, as a child that ends badly would never set `swept`.
    for (uint64_t nth = 1; !swept && !HasFailure(); ++nth) {
        EXPECT_EXIT(playAndExit(GetParam(), nth), endedSoundly, std::string(kSurvived) + '|' + kFatalByDesign)
            << "allocation " << nth;
    }
}

using enum Generation;
using enum Activity;
// The names become parts of the test names, so they must be unique and made of letters, digits or
// underscores.
constexpr Scene kScenes[] = {
    {"Device", onePass<Classic, Compute, 4>, true},
    {"Resources", makeTheRarerObjects},

    {"Compute", onePass<Classic, Compute, 30>},
    {"Render", onePass<Classic, Render, 30>},
    {"ParallelRender", onePass<Classic, RenderInParts, 6>},
    {"Blit", onePass<Classic, Blit, 12>},
    {"SparseMapping", onePass<Classic, SparseMapping, 6>},
    {"RayTracing", onePass<Classic, RayTracing, 20>},
    {"NewerCompute", onePass<Newer, Compute, 20>},
    {"NewerRender", onePass<Newer, Render, 30>},
    {"NewerSuspendedRender", onePass<Newer, RenderInParts, 6>},
    {"NewerBlit", onePass<Newer, Blit, 12>},
    {"NewerSparseMapping", onePass<Newer, SparseMapping, 6>},
    {"NewerRayTracing", onePass<Newer, RayTracing, 30>},
};
INSTANTIATE_TEST_SUITE_P(Scenes, AllocationFailure, testing::ValuesIn(kScenes), testing::PrintToStringParamName());

}  // namespace
}  // namespace nyxel::test
