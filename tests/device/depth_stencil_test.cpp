#include "device/objects/zqva_depth_stencil_state.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"

namespace ZQV {
namespace {

using enum NYQCompareFunction;
using enum NYQStencilOperation;
using DepthStencilTest = DeviceTest;

TEST(DepthStencilWords, FollowTheDescriptor) {
    const struct {
        NYQDepthStencilDescriptor descriptor;
        uint64_t control, stencil;
        uint16_t access;
    } cases[] = {
        {{}, 0x0720000000000000, 0x0E0000000E000000, 0},
        {{Less, true, {Equal, Keep, Keep, Replace, 0xFF, 0x0F}}, 0x01000000000C0000, 0x0E0000000402FF0F, 0xF},
        {{Less, false, {Always, Invert, Zero, Zero, 0xFF, 0}}, 0x0120000000000000, 0x0E0000000E000000, kReadsDepth},
        {{Never, false, {}, {Greater, Invert, Zero, Keep, 3, 0}},
         0x00200000000C0000,
         0x094803000E000000,
         kReadsStencil},
    };
    for (const auto& c : cases) {
        const DepthStencilState state(c.descriptor);
        EXPECT_EQ(std::bit_cast<uint64_t>(state.depthstencil_isp_bits), c.control);
        EXPECT_EQ(std::bit_cast<uint64_t>(state.stencil_isp_bits), c.stencil);
        EXPECT_EQ(state.load_store_needs, c.access);
    }
    EXPECT_EQ(DepthStencilState().desc.dword, 0xFFFFFFFF1C00E007);
}

TEST_F(DepthStencilTest, ThreadsThatAskForOneStateGetOneObject) {
    std::array<Ref<NYQDepthStencilState>, 8> states;
    test::runOnThreads(8, [&](unsigned i) { states[i] = device->newDepthStencilStateWithDescriptor({Less, true}); });
    EXPECT_EQ(std::ranges::count(states, states[0]), 8);
    EXPECT_TRUE(states[0]->writesDepth());
    EXPECT_NE(device->newDepthStencilStateWithDescriptor({Less, true, {}, {}, "other"}), states[0]);
    EXPECT_NE(device->newDepthStencilStateWithDescriptor({Less, true, {}, {.readMask = 1}}), states[0]);
}

TEST_F(DepthStencilTest, StatesKeepTheirDeviceAndGoWithTheirLastUser) {
    Ref<NYQDepthStencilState> state = device->newDepthStencilStateWithDescriptor({Less, true});
    const WeakRef<NYQDepthStencilState> watch(state);
    const WeakRef<NYQDevice> deviceWatch(device.get());
    device.reset();
    EXPECT_FALSE(state->device()->name().empty());
    state.reset();
    EXPECT_TRUE(watch.expired());
    EXPECT_TRUE(deviceWatch.expired());
}

TEST(WeakCache, GrowsWithWhatIsInUseAndNotWithAllThatThereWas) {
    WeakCache<int, std::weak_ptr<int>> cache;
    std::vector<std::shared_ptr<int>> kept;
    for (int key = 0; key < 10'000; ++key) {
        auto object = std::make_shared<int>(key);
        cache[key] = object;
        if (key % 100 == 0) {
            kept.push_back(std::move(object));
        }
    }
    EXPECT_LT(std::distance(cache.begin(), cache.end()), 600);
    for (const auto& object : kept) {
        EXPECT_EQ(cache[*object].lock(), object);
    }
}

}  // namespace
}  // namespace ZQV
