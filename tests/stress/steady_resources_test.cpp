// Resources that come and go for days: what the program no longer has takes no memory, and chains of objects can be of
// any length.
#include "platform/system/clock.h"
#include "platform/system/event_source.h"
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

/// What the process has in the machine's memory. The sanitizers keep there what is freed, so it is left out.
uint64_t hostBytes() {
#ifdef NYXEL_SANITIZED
    return test::allocatedBytes();
#else
    uint64_t total = 0;
    uint64_t resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return resident * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
#endif
}

TEST_F(SteadyResources, ReplacedAtRandomTheyLeaveNothingBehind) {
    test::Dice dice(1);
    const Ref<NYQCommandQueue> queue = device->newCommandQueue();
    const Ref<NYQSharedEvent> never = device->newSharedEvent();
    const Ref<NYQCommandBuffer> waiting = queue->commandBuffer();  // As a renderer, it always has work.
    waiting->encodeWaitForEvent(never.get(), 1);
    waiting->commit();

    const Ref<NYQTexture> atlas = device->newTextureWithDescriptor({.width = 64, .height = 64});
    const auto make = [&]() -> Ref<NYQObject> {
        const uint64_t size = dice.upTo(300);
        switch (dice.below(4)) {
            case 0: return device->newTextureWithDescriptor({.width = size, .height = dice.upTo(300)});
            case 1: return atlas->newTextureViewWithPixelFormat(NYQPixelFormat::RGBA8UI);
            case 2: return device->newSamplerStateWithDescriptor({.lodMinClamp = static_cast<float>(size) / 16});
            default: return device->newBufferWithLength(size * size);
        }
    };
    std::vector<Ref<NYQObject>> kept(100);
    const auto replace = [&](uint32_t count) {
        std::vector<Ref<NYQObject>> objects(500);
        for (uint32_t step = 0; step < count; ++step) {
            Ref<NYQObject>& object = dice.pickFrom(objects);
            object = make();
            if (!kept.back() && step % 10 == 0) {
                kept[step / 10] = object;
            }
        }
        objects.clear();
        upkeep();
        return std::pair(test::allocatedBytes(), device->currentAllocatedSize());
    };
    const auto [hostBytes, gpuBytes] = replace(5000);
    const auto [hostBytesLater, gpuBytesLater] = replace(50000);
    EXPECT_LT(hostBytesLater, hostBytes + 256 * KiB);
    EXPECT_LE(gpuBytesLater, gpuBytes);
    never->setSignaledValue(1);
}

TEST_F(SteadyResources, ThoseThatAreReleasedGoBackToTheHostWithTheNextUpkeep) {
    const Ref<NYQTexture> atlas = device->newTextureWithDescriptor({.width = 64, .height = 64});
    malloc_trim(0);
    const uint64_t before = hostBytes();
    std::vector<Ref<NYQObject>> objects;
    for (uint32_t step = 0; step < 3000; ++step) {
        objects.push_back(device->newTextureWithDescriptor({.width = 32, .height = 32}));
        objects.push_back(atlas->newTextureViewWithPixelFormat(NYQPixelFormat::RGBA8UI));
        objects.push_back(device->newBufferWithLength(4096));
    }
    const uint64_t taken = hostBytes() - before;
    const Ref<NYQObject> last = objects.back();  // Something of a later date always stays.
    objects = {};
    upkeep();
    EXPECT_LT(hostBytes(), before + taken / 8) << taken << " bytes were taken";
}

/// An application may load much before it has a queue.
TEST_F(SteadyResources, LargeMemoryGoesBackToTheHostUnderPressure) {
    const uint64_t before = hostBytes();
    {
        const Ref<NYQBuffer> large = device->newBufferWithLength(20 * MiB);
        std::memset(large->contents(), 1, large->length());
    }
    sys::postMemoryPressure(sys::MemoryPressure::Critical);
    EXPECT_LT(hostBytes(), before + 5 * MiB);
}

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
    EXPECT_TRUE(last->waitUntilSignaledValue(1, UINT64_MAX));
}

}  // namespace
}  // namespace ZQV
