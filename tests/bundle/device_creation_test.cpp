#include "device/zqvs_data_buffer_params.h"
#include "platform/kernex/kernel.h"
#include "platform/system/host.h"
#include "platform/system/recorder.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>
#include <nyxel/command_queue.h>
#include <nyxel/compute_encoder.h>
#include <nyxel/heap.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(DeviceCreation, FollowsTheKernelsConfigurationAndTheProgramsAge) {
    test::runInChildProcess([] {
        sys::host().programVersionSet = 0x07E40000;
        const test::ScopedEnvironment name("NYQ_COMPAT_DEVICE_NAME", "Other Maker GPU"),
            tracking("NYQ_COMPAT_TRACKED_HEAP", "1");
        const kernel::CallRecorder recorder;
        kernel::editReplies([](auto& replies) {
            replies.coreConfig.coreMask = {0xF7, 0};
            replies.coreConfig.coreCountFromMask = 1;
        });
        const auto device = newTestDevice();
        const Device& core = Device::of(*device);
        EXPECT_EQ(device->gpuCoreCount(), 7u);
        EXPECT_EQ(core.spillFigures.maxCoresInCluster, 4u);
        EXPECT_EQ(device->gpuRevisionName(), "A0");
        EXPECT_EQ(device->deviceCreationFlags(), 0x1A512u);
        EXPECT_EQ(device->kernelOptions(), 0x10);
        EXPECT_EQ(device->newHeapWithDescriptor({.size = 1 * MiB})->hazardTrackingMode(),
                  NYQHazardTrackingMode::Tracked);
        EXPECT_EQ(device->segmentByteThreshold(), 16 * GiB);
        EXPECT_FALSE(device->deviceRef().hwResourcePools()[0]);

        // What is decided once per process holds for a later device too.
        sys::host() = {};
        kernel::editReplies([](auto& replies) { replies.coreConfig.clusterCount = 1; });
        const auto second = newTestDevice();
        EXPECT_EQ(second->deviceCreationFlags(), 0x1A512u);
        EXPECT_EQ(second->vendorName(), "Other");
        EXPECT_EQ(Device::of(*second).setupHWResourcePools()[31]->resourceArgs().size, 39968u);
        EXPECT_EQ(recorder.calls(kKernelMethodDriverInfo).size(), 1u);
    });
}

TEST(DeviceCreation, TakesAGpuWithoutClustersAsOneCluster) {
    test::runInChildProcess([] {
        kernel::editReplies([](auto& replies) { replies.coreConfig.clusterCount = 0; });
        const auto device = newTestDevice();
        const auto commandBuffer = device->newCommandQueue()->commandBuffer();
        commandBuffer->computeCommandEncoder()->endEncoding();
        commandBuffer->commit();
        EXPECT_EQ(Device::of(*device).coreConfig.clusterCount, 1u);
    });
}

TEST(DeviceCreation, EachFailedStepIsReportedLeaksNothingAndIsNotRemembered) {
    constexpr char kFailed[] = "*** Device creation failed";
    const struct {
        void (*arrange)();
        std::vector<const char*> messages;
    } cases[] = {
        {[] { travikControl().fault(TravikFailure::DeviceInit).failNth(1); }, {}},
        {[] { kernel::refuseNotificationPorts(true); }, {kFailed}},
        {[] { kernel::refuseConnections(true); },
         {"Not connected to kernel mode device.", "selector 256 failed", "USC profile control", "selector 263",
          kFailed}},
        {[] { kernel::failSelector(258, kKernexError); },
         {"method:258 for:getDriverInfo failed (0xe00002bc - general error)", "Could not query driver", kFailed}},
        {[] { kernel::editReplies([](auto& replies) { replies.driverInfo = {}; }); }, {"string is empty", kFailed}},
        {[] { kernel::failSelector(256, kKernexError); }, {"StructMethod with selector 256 failed.", kFailed}},
        {[] { kernel::failSelector(263, kKernexError); }, {"ScalarMethod call with selector 263 failed.", kFailed}},
        {[] { kernel::editReplies([](auto& replies) { replies.coreConfig.revision = GpuRevision::B0; }); },
         {"driver shader binary file not found"}},
    };
    for (const auto& c : cases) {
        test::runInChildProcess([&] {
            const sys::Recorder recorder;
            c.arrange();
            EXPECT_FALSE(newTestDevice());
            std::vector<testing::Matcher<std::string>> expected;
            std::ranges::transform(c.messages, std::back_inserter(expected), [](auto text) { return HasSubstr(text); });
            EXPECT_THAT(recorder.messages(), testing::ElementsAreArray(expected));
            EXPECT_EQ(kernel::openConnectionCount(), 0u);
            kernel::reset();
            EXPECT_TRUE(newTestDevice());
        });
    }
}

TEST(DeviceCreation, GoesOnWithAKernelThatIsNoReleaseOrHasNoProfileSetting) {
    test::runInChildProcess([] {
        kernel::editReplies([](auto& replies) { std::strcpy(replies.driverInfo.features, "releas"); });
        kernel::failSelector(kKernelMethodProfileControl, kKernexError);
        EXPECT_THAT(test::captureStandardError([] { EXPECT_TRUE(newTestDevice()); }),
                    AllOf(HasSubstr("NOTE: UMD was built in RELEASE mode"), HasSubstr("USC profile control setting")));
    });
}

TEST(DeviceCreation, AnUnreadableMemorySizeEndsTheProcess) {
    sys::host().systemControls.clear();
    EXPECT_DEATH(newTestDevice(), "!!! Verification failed: status == 0");
}

TEST(DataBufferParams, ContextSwitchPoolsGrowWithTheClusters) {
    const std::array<uint64_t, 3> cases[] = {
        {1, 38016, 35040}, {2, 39808, 39968}, {3, 41600, 42240}, {8, 50560, 53600}};
    for (const auto& [clusters, compute, render] : cases) {
        const DataBufferSizes sizes = dataBufferSizesFor(static_cast<uint32_t>(clusters));
        EXPECT_THAT((std::array{sizes[10], sizes[41], sizes[31], sizes[37], sizes[42], sizes[28]}),
                    ElementsAre(compute, compute, render, render, 32768, 0));
    }
}

TEST(DataBufferParams, PoolArgumentsFollowGroupAndCachingOverride) {
    TravikDevice device;
    const auto wordsOf = [&](unsigned pool) {
        TravikResourceArgs args;
        test::captureStandardError(
            [&] { args = newHWResourcePools(device, dataBufferSizesFor(2))[pool]->resourceArgs(); });
        return std::bit_cast<std::array<uint64_t, 13>>(args);
    };
    EXPECT_THAT(wordsOf(40), ElementsAre(0, 0x100019C20, 0x800001000101, 3, 0, 0, 0, 0, 0, 39968, 0, 0x48000000, 0));

    constexpr uint64_t kWriteCombined = uint64_t{0x400} << 32;
    sys::host().setPreference("dataBufferCachingOverride", -2);
    EXPECT_THAT((std::array{wordsOf(0)[0], wordsOf(31)[0], wordsOf(32)[0], wordsOf(33)[0]}),
                ElementsAre(kWriteCombined, 0, kWriteCombined, 0));
    const test::ScopedEnvironment mask("ZQV_DATA_BUFFER_CACHING_OVERRIDE", "0x100000000");
    EXPECT_THAT((std::array{wordsOf(31)[0], wordsOf(32)[0]}), ElementsAre(kWriteCombined, 0));
}

}  // namespace
}  // namespace ZQV
