/*
 * Tests how a depth and stencil descriptor becomes hardware words and load and store needs, and
 * how a device shares the states made from it. Fixed words are checked first. Random descriptors
 * are then read back from their words and run through a small software stencil test beside the
 * original. The remaining tests cover which requests share an object, how long states and their
 * device live, and how the weak cache sheds dead entries.
 */
#include "device/objects/zqva_depth_stencil_state.h"
#include "tests/support/device_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/process.h"

namespace ZQV {
namespace {

using enum NYQCompareFunction;
using enum NYQStencilOperation;
using DepthStencilTest = DeviceTest;

TEST(DepthStencilWords, FollowTheDescriptor) {
    // The low half of the stencil word is the front face and the high half the back. In the second
    // row the front half ends in FF0F, read mask 0xFF and write mask 0x0F. The third row's face
    // always passes and has a write mask of 0, so it has no effect: the stencil word equals the
    // default one and only depth is read.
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

/// What one fragment leaves of itself and of the stored value.
struct Outcome {
    bool survives;
    uint8_t stored;
    bool operator==(const Outcome&) const = default;
};

// The function's value is a set of accepted relations: bit 1 for below, 2 for equal, 4 for above.
// Exactly one relation holds, so a single AND decides.
bool compare(NYQCompareFunction function, int value, int stored) {
    const uint32_t holds = value < stored ? 1 : value == stored ? 2 : 4;
    return (toUnderlying(function) & holds) != 0;
}

// Models the stencil test for one fragment. The comparison sees only bits in readMask, and the
// result replaces only bits in writeMask: with stored 0x34, reference 0xFF, Replace and a write
// mask of 0x0F, 0x3F is left.
Outcome testStencil(const NYQStencilDescriptor& face, bool depthPasses, uint8_t reference, uint8_t stored) {
    const bool passes = compare(face.stencilCompareFunction, reference & face.readMask, stored & face.readMask);
    // Returns an int because a result may leave the byte range. The wrap happens when writeMask is
    // applied below: with a full mask, 256 becomes 0 and -1 becomes 0xFF.
    const auto next = [&](NYQStencilOperation operation) -> int {
        switch (operation) {
            case Keep: return stored;
            case Zero: return 0;
            case Replace: return reference;
            case IncrementClamp: return std::min(stored + 1, 255);
            case DecrementClamp: return std::max(stored - 1, 0);
            case Invert: return ~stored;
            case IncrementWrap: return stored + 1;
            case DecrementWrap: return stored - 1;
        }
        return stored;
    };
    // A failed stencil test decides the operation alone; the depth result matters only after the
    // stencil test has passed.
    const int written = next(!passes       ? face.stencilFailureOperation
                             : depthPasses ? face.depthStencilPassOperation
                                           : face.depthFailureOperation);
    return {passes && depthPasses, static_cast<uint8_t>((stored & ~face.writeMask) | (written & face.writeMask))};
}

/// The hardware's words say of every fragment what the descriptor does, and the pass loads and stores what that takes.
TEST(DepthStencilWords, TreatFragmentsAsTheDescriptorDoes) {
    test::Dice dice(1);
    const auto face = [&] {
        const auto operation = [&] { return dice.flip() ? Keep : dice.upToValue(DecrementWrap); };
        const auto mask = [&] { return dice.pick<uint8_t>({0, 0x0F, 0xF0, 0xFF, 0xFF}); };
        return NYQStencilDescriptor{dice.upToValue(Always), operation(), operation(), operation(), mask(), mask()};
    };
    for (int round = 0; round < 4000; ++round) {
        const NYQDepthStencilDescriptor descriptor{dice.upToValue(Always), dice.flip(), face(), face()};
        const DepthStencilState state(descriptor);
        using Isp = DepthStencilISPBits;
        ASSERT_EQ(Isp::Dcmpmode.get<NYQCompareFunction>(state.depthstencil_isp_bits.ispa),
                  descriptor.depthCompareFunction);
        // The hardware bit disables writes, so it must be the opposite of the descriptor's flag.
        ASSERT_NE(Isp::Dwritedisable.get<bool>(state.depthstencil_isp_bits.ispa), descriptor.depthWriteEnabled);

        using Word = StencilISPBits;
        for (const bool isFront : {true, false}) {
            const auto& expected = isFront ? descriptor.frontFaceStencil : descriptor.backFaceStencil;
            const uint32_t word = isFront ? state.stencil_isp_bits.fb : state.stencil_isp_bits.bb;
            const auto operation = [&](auto field) { return field.template get<NYQStencilOperation>(word); };
            // Stays as it is when the control word says that no stencil part is present: such a
            // face must act like a default one that writes nothing.
            NYQStencilDescriptor told{.writeMask = 0};
            if (Isp::FaceStencilPres.get(state.depthstencil_isp_bits.ctl) != 0) {
                told = {Word::Scmpmode.get<NYQCompareFunction>(word),
                        operation(Word::kStencilFailOperation),
                        operation(Word::kDepthFailOperation),
                        operation(Word::kPassOperation),
                        Word::Scmpmask.get<uint8_t>(word),
                        Word::Swmask.get<uint8_t>(word)};
            }
            for (const bool depthPasses : {false, true}) {
                // Never cannot pass and Always cannot fail. These pairs are skipped because the
                // words and needs may leave out an effect that only an impossible fragment would
                // have.
                if (descriptor.depthCompareFunction == (depthPasses ? Never : Always)) {
                    continue;
                }
                const auto reference = dice.pick<uint8_t>({0, 1, 0x34, 0xFF});
                // Stands for a pass that did not load the stencil, where any value could be in
                // place. 0x3C is none of the stored values tried below, so a result that depends
                // on the old value can show up as a difference.
                const Outcome ofRubbish = testStencil(expected, depthPasses, reference, 0x3C);
                // 0x00 and 0xFF are where clamping and wrapping differ, and 0x34 can equal the
                // reference, with 0x35 just above it.
                for (const uint8_t stored : {0x00, 0x01, 0x34, 0x35, 0xFE, 0xFF}) {
                    const Outcome outcome = testStencil(expected, depthPasses, reference, stored);
                    ASSERT_EQ(testStencil(told, depthPasses, reference, stored), outcome);
                    const bool writes = state.load_store_needs & kWritesStencil;
                    // If the pass does not store the stencil, no fragment may have changed it, or
                    // the change would be lost.
                    ASSERT_TRUE(writes || outcome.stored == stored);
                    const bool isLoaded = state.load_store_needs & kReadsStencil;
                    ASSERT_TRUE(isLoaded || outcome.survives == ofRubbish.survives);
                    // Without a load, what gets stored must not depend on the old value. If
                    // nothing is stored either, the value is dropped and may differ.
                    ASSERT_TRUE(isLoaded || !writes || outcome.stored == ofRubbish.stored);
                }
            }
        }
    }
}

TEST_F(DepthStencilTest, EachMemberOfADescriptorMakesAnotherState) {
    const auto plain = device->newDepthStencilStateWithDescriptor({});
    std::vector<Ref<NYQDepthStencilState>> states{plain};
    // Starts from a fresh default descriptor each time, so a state differs from the plain one by a
    // single change. It must match no earlier state, yet asking again must return the same object.
    const auto add = [&](auto change) {
        NYQDepthStencilDescriptor descriptor;
        change(descriptor);
        const auto state = device->newDepthStencilStateWithDescriptor(descriptor);
        EXPECT_EQ(std::ranges::count(states, state), 0) << states.size();
        EXPECT_EQ(device->newDepthStencilStateWithDescriptor(descriptor), state);
        states.push_back(state);
    };
    add([](auto& d) { d.depthCompareFunction = Less; });
    add([](auto& d) { d.depthWriteEnabled = true; });
    // The label counts too, although it has no part in how fragments are treated.
    add([](auto& d) { d.label = "other"; });
    for (const auto face :
         {&NYQDepthStencilDescriptor::frontFaceStencil, &NYQDepthStencilDescriptor::backFaceStencil}) {
        add([&](auto& d) { (d.*face).stencilCompareFunction = Less; });
        add([&](auto& d) { (d.*face).stencilFailureOperation = Zero; });
        add([&](auto& d) { (d.*face).depthFailureOperation = Zero; });
        add([&](auto& d) { (d.*face).depthStencilPassOperation = Zero; });
        add([&](auto& d) { (d.*face).readMask = 0x7F; });
        add([&](auto& d) { (d.*face).writeMask = 0x7F; });
    }
}

TEST_F(DepthStencilTest, ThreadsThatAskForOneStateGetOneObject) {
    std::array<Ref<NYQDepthStencilState>, 8> states;
    // Each thread writes only its own slot, so the array needs no lock.
    test::runOnThreads(8, [&](unsigned i) { states[i] = device->newDepthStencilStateWithDescriptor({Less, true}); });
    EXPECT_EQ(std::ranges::count(states, states[0]), 8);
    EXPECT_TRUE(states[0]->writesDepth());
}

TEST_F(DepthStencilTest, StatesKeepTheirDeviceAndGoWithTheirLastUser) {
    Ref<NYQDepthStencilState> state = device->newDepthStencilStateWithDescriptor({Less, true});
    const WeakRef<NYQDepthStencilState> watch(state);
    const WeakRef<NYQDevice> deviceWatch(device.get());
    // From here the state is what keeps the device alive. Both must be gone after the state's
    // reset, which would fail if the device or its cache held a strong reference to the state.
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
        // Keeps 100 of the 10,000 objects, those with keys 0, 100 and so on to 9,900. The others
        // die at the end of their round and leave expired entries, which the cache has to remove
        // to stay under 600.
        if (key % 100 == 0) {
            kept.push_back(std::move(object));
        }
    }
    EXPECT_LT(std::distance(cache.begin(), cache.end()), 600);
    for (const auto& object : kept) {
        // The object's value is its own key.
        EXPECT_EQ(cache[*object].lock(), object);
    }
}

}  // namespace
}  // namespace ZQV
