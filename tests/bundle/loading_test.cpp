#include "platform/kernex/kernel.h"
#include "platform/nyxel/bundle.h"
#include "platform/system/recorder.h"

#include <nyxel/buffer.h>
#include <nyxel/device.h>

#include <gmock/gmock.h>

namespace nyxel {
namespace {

TEST(Loading, TheLoadedDriverGivesADeviceThatLivesAsLongAsItsObjects) {
    Ref<NYQError> error;
    Ref<NYQDevice> device = NYQCreateSystemDefaultDevice(&error);
    ASSERT_TRUE(device) << error->localizedDescription();
    EXPECT_EQ(device->name(), "Vantor Q7T");

    Ref<NYQBuffer> buffer = device->newBufferWithLength(100);
    device.reset();
    EXPECT_EQ(buffer->device()->gpuCoreCount(), 8u);
    buffer.reset();
    EXPECT_EQ(kernel::openConnectionCount(), 0u);
}

TEST(Loading, ThePrincipalClassRefuses) {
    const sys::Recorder recorder;
    const NYQBundle* bundle = NYQBundle::open(NYQBundle::systemDriverPath());
    EXPECT_FALSE(bundle->newDevice(kKernexAcceleratorPort, nullptr, "PrincipalClass"));
    EXPECT_THAT(
        recorder.messages(),
        testing::ElementsAre("ZQV: Attempting to load Nyxel bundle via ZQVPrincipalDevice is not supported!\n"));
}

}  // namespace
}  // namespace nyxel
