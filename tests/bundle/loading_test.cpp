/*
 * Gets the device as an application does, from NYQCreateSystemDefaultDevice, and watches the
 * kernel's count of open connections to see when it has really gone. A buffer keeps its device
 * alive, so the connection closes with the last such object. The tests that make a device leave
 * the count at 0.
 */
#include "platform/kernex/kernel.h"
#include "platform/nyxel/bundle.h"
#include "platform/system/recorder.h"
#include "tests/support/process.h"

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
    // The test's own reference has gone, so the device can answer only because the buffer holds
    // it.
    EXPECT_EQ(buffer->device()->gpuCoreCount(), 8u);
    buffer.reset();
    EXPECT_EQ(kernel::openConnectionCount(), 0u);
}

TEST(Loading, ThreadsThatAskGetOneDeviceAsLongAsItLives) {
    // The device is a temporary here, and the buffer alone carries it into the next line.
    Ref<NYQBuffer> buffer = NYQCreateSystemDefaultDevice()->newBufferWithLength(100);
    EXPECT_EQ(NYQCreateSystemDefaultDevice().get(), buffer->device());
    EXPECT_EQ(kernel::openConnectionCount(), 1u);
    buffer.reset();
    EXPECT_EQ(kernel::openConnectionCount(), 0u);

    // Threads let go of it while others ask.
    test::runOnThreads(4, [](unsigned) {
        // Both references go at the end of a round, so the last one may vanish just as another
        // thread asks. While `device` is held, asking again must give the same one.
        for (int i = 0; i < 50; ++i) {
            const Ref<NYQDevice> device = NYQCreateSystemDefaultDevice();
            const Ref<NYQBuffer> own = device->newBufferWithLength(100);
            ASSERT_EQ(NYQCreateSystemDefaultDevice(), device);
        }
    });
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
