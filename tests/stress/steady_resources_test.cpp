// Resources that come and go for days: what the program no longer has takes no memory, and chains of objects can be of
// any length.
#include "platform/system/clock.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/device_fixture.h"
#include "tests/support/dice.h"

#include <nyxel/nyxel.h>

#include <malloc.h>
#include <unistd.h>

#include <fstream>

namespace ZQV {
namespace {

using namespace std::chrono_literals;

class SteadyResources : public testing::Test {
protected:
    /// The device gives back what it only caches.
    void upkeep() { clock_.advance(11s); }

private:
    sys::ManualClock clock_;

protected:
    const Ref<ZQVDeviceBase> device = newTestDevice();
};

/// A program that goes on from its last view, and releases that.
TEST_F(SteadyResources, AViewNeedsNoneOfTheViewsBeforeIt) {
    Ref<NYQTexture> view = device->newTextureWithDescriptor({.width = 64, .height = 64});
    const auto viewAgain = [&](uint32_t times) {
        for (; times > 0; --times) {
            view = view->newTextureViewWithPixelFormat(NYQPixelFormat::RGBA8UI);
        }
        upkeep();
        return test::allocatedBytes();
    };
    const uint64_t afterTheFirst = viewAgain(100);
    EXPECT_LT(viewAgain(200000), afterTheFirst + 64 * KiB);
}

/// Each waits for the one before it. There are more of them than a stack has room for calls.
TEST_F(SteadyResources, AnyNumberOfQueuesCanWaitForOneAnother) {
    const Ref<NYQSharedEvent> first = device->newSharedEvent();
    Ref<NYQSharedEvent> last = first;
    for (uint32_t count = 0; count < 40000; ++count) {
        const Ref<NYQ4CommandQueue> queue = device->newNYQ4CommandQueue();
        queue->waitForEvent(last.get(), 1);
        last = device->newSharedEvent();
        queue->signalEvent(last.get(), 1);
    }
    first->setSignaledValue(1);
    EXPECT_EQ(last->signaledValue(), 1u);
}

}  // namespace
}  // namespace ZQV
