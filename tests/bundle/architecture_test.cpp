#include "platform/compiler_service/compiler.h"
#include "platform/system/host.h"
#include "tests/support/device_fixture.h"

namespace ZQV {
namespace {

using Architecture = DeviceTest;

TEST_F(Architecture, NamesTheCompilersTarget) {
    EXPECT_EQ(device->architecture(), (NYQArchitecture{0x01000013, 0x103, "A0"}));
    EXPECT_EQ(device->targetDeviceArchitecture(), (NYQTargetDeviceArchitecture{0x01000013, 0x103, 0x20001, 0x1000002}));
    EXPECT_EQ(device->compiler().configuration().fallbackDeviceFeatureProfile, 11u);

    const NYQArchitecture candidates[] = {{7, 0x103}, {kNYQGpuCpuType, 0x999}, {kNYQGpuCpuType, 0x103, "A0"}};
    EXPECT_EQ(device->getMostCompatibleArchitecture(candidates), candidates[2]);
    EXPECT_EQ(device->getMostCompatibleArchitecture(std::span(candidates).first(2)), NYQArchitecture());
}

TEST_F(Architecture, PrecompiledCodeNeedsARecentTargetAndThisCompiler) {
    const auto runs = [&](uint32_t target, uint32_t platform, uint32_t plugin = 0x20001) {
        return device->isVendorSliceCompatibleWithDeploymentTarget(target, platform, 0, plugin);
    };
    EXPECT_FALSE(runs(sys::makeVersion(15, 7), 1));
    EXPECT_TRUE(runs(sys::makeVersion(16), 1));
    EXPECT_FALSE(runs(sys::makeVersion(16), 3));
    EXPECT_TRUE(runs(sys::makeVersion(1), 9));
    EXPECT_TRUE(runs(0, 1));
    EXPECT_FALSE(runs(sys::makeVersion(16), 1, 0x20002));
}

}  // namespace
}  // namespace ZQV
