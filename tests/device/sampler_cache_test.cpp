/*
 * Checks that samplers are shared by the whole of their description, that the state word in the
 * sampler heap follows it, and that kernel notifications patch words already handed out as well as
 * those made later. A sampler lives as long as somebody holds a reference; the cache itself must
 * not keep it alive, and its heap slot has to come back when it goes. The telemetry case runs in a
 * process of its own, the others on the fixture's device.
 */
#include "platform/kernex/kernel.h"
#include "platform/system/host.h"
#include "tests/support/device_fixture.h"
#include "tests/support/member_coverage.h"
#include "tests/support/process.h"

namespace ZQV {
namespace {

using SamplerStateEncoderGen4::SamplerStateFields;
using SamplerCache = DeviceTest;

// Reaches the implementation behind the public interface. The reference is followed at once, so it
// must not be null.
const SamplerGen3& implOf(const Ref<NYQSamplerState>& sampler) {
    return ZQVQ7TFamilySampler::implOf(*sampler);
}

void notify(uint64_t value) {
    kernel::postNotification(0, toUnderlying(KernelNotification::SamplerPatch), value);
}

TEST_F(SamplerCache, EqualDescriptionsShareASamplerWhileItLives) {
    NYQSamplerDescriptor descriptor;
    descriptor.lodBias = 0.5f;
    Ref<NYQSamplerState> sampler = device->newSamplerStateWithDescriptor(descriptor);
    const uint32_t index = implOf(sampler).index();
    EXPECT_EQ(device->newSamplerStateWithDescriptor(descriptor), sampler);
    EXPECT_EQ(core.samplerHeap.read<uint64_t>(index), SamplerStateFields(SamplerDescriptor::from(descriptor)).word);

    // A new thread asks twice, so both its first request and a repeated one have to find the
    // sampler held outside.
    std::thread([&] {
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(device->newSamplerStateWithDescriptor(descriptor).get(), sampler.get());
        }
    }).join();

    NYQSamplerDescriptor other = descriptor;
    other.label = "other";
    other.resourceIndex = 40;
    EXPECT_EQ(device->newSamplerStateWithDescriptor(other)->gpuResourceID(), 40u);
    other = descriptor;
    other.lodMinClamp = 1;
    other.lodMaxClamp = 2;
    // Both arguments live to the end of the statement, so whichever is made second has to find the
    // first.
    EXPECT_EQ(core.samplers.findOrCreateSamplerWithOverride(*sampler, 1, 2),
              device->newSamplerStateWithDescriptor(other));

    // The exchange empties the variable and its result dies at the end of the line, so the weak
    // reference expires unless something else, such as the cache, still holds the sampler.
    const WeakRef<NYQSamplerState> first = std::exchange(sampler, nullptr);
    EXPECT_TRUE(first.expired());
    const auto bindless = core.samplers.allocateBindlessConstantSampler(SamplerDescriptor::unnormalized());
    EXPECT_EQ(core.samplers.allocateBindlessConstantSampler(SamplerDescriptor::unnormalized()), bindless);
    EXPECT_TRUE(device->newSamplerStateWithDescriptor(descriptor));
}

TEST_F(SamplerCache, ThreadsThatMakeItAgainShareIt) {
    // Made and dropped at once. What the cache remembers of it must not keep the two threads below
    // from meeting on its successor.
    device->newSamplerStateWithDescriptor({});
    for (int i = 0; i < 100; ++i) {
        device->newSamplerStateWithDescriptor({.label = std::to_string(i)});
    }
    Ref<NYQSamplerState> again;
    std::thread([&] { again = device->newSamplerStateWithDescriptor({}); }).join();
    EXPECT_EQ(device->newSamplerStateWithDescriptor({}), again);
}

TEST_F(SamplerCache, EachMemberOfADescriptionMakesAnotherSampler) {
    using D = NYQSamplerDescriptor;
    const D plain, custom{.borderColor = NYQSamplerBorderColor::Custom, .pixelFormat = NYQPixelFormat::RGBA32UI};
    test::MemberCoverage<D> members(plain);
    std::vector samplers{device->newSamplerStateWithDescriptor(plain), device->newSamplerStateWithDescriptor(custom)};
    // Changes one member of the descriptor and expects a sampler that equals none of the earlier
    // ones. The list keeps those alive, so the address of a released sampler cannot come back and
    // pass for sharing.
    const auto vary = [&](auto member, const auto& value, D descriptor = {}) {
        members.note(plain.*member);
        descriptor.*member = value;
        const auto sampler = device->newSamplerStateWithDescriptor(descriptor);
        EXPECT_EQ(std::ranges::count(samplers, sampler), 0) << samplers.size();
        EXPECT_EQ(core.samplerHeap.read<uint64_t>(implOf(sampler).index()), implOf(sampler).word());
        return samplers.emplace_back(sampler);
    };
    vary(&D::minFilter, NYQSamplerMinMagFilter::Linear);
    vary(&D::magFilter, NYQSamplerMinMagFilter::Linear);
    vary(&D::mipFilter, NYQSamplerMipFilter::Linear);
    vary(&D::maxAnisotropy, 8);
    vary(&D::sAddressMode, NYQSamplerAddressMode::Repeat);
    vary(&D::tAddressMode, NYQSamplerAddressMode::Repeat);
    vary(&D::rAddressMode, NYQSamplerAddressMode::Repeat);
    vary(&D::borderColor, NYQSamplerBorderColor::OpaqueWhite);
    vary(&D::reductionMode, NYQSamplerReductionMode::Maximum);
    vary(&D::normalizedCoordinates, false);
    vary(&D::lodMinClamp, 1.5f);
    vary(&D::lodMaxClamp, 2.5f);
    vary(&D::lodBias, -0.5f);
    vary(&D::lodAverage, true);
    vary(&D::compareFunction, NYQCompareFunction::Greater);
    vary(&D::supportArgumentBuffers, true);
    vary(&D::forceSeamsOnCubemapFiltering, true);
    vary(&D::label, "other");
    // This starts from custom, whose sampler is already in the list, so only the format differs.
    vary(&D::pixelFormat, NYQPixelFormat::RGBA32F, custom);
    const std::array<uint32_t, 4> color{1, 2, 3, 4};
    EXPECT_EQ(implOf(vary(&D::customBorderColorValue, color, custom)).borderColor(), color);
    EXPECT_EQ(vary(&D::resourceIndex, 50, {.label = "in its slot"})->gpuResourceID(), 50u);
    // A member added to the descriptor needs a vary call above, or it is reported here.
    EXPECT_EQ(members.missing(), "");
}

TEST(SamplerTelemetry, LearnsWhatAnApplicationsSamplersUse) {
    test::runInChildProcess([] {
        const sys::ManualClock clock;
        sys::host().mainBundle = {"/Applications/Game", "org.example.game"};
        const Ref<ZQVDeviceBase> device = newTestDevice();
        NYQSamplerDescriptor descriptor;
        descriptor.maxAnisotropy = 4;
        descriptor.lodMaxClamp = 2;
        descriptor.tAddressMode = NYQSamplerAddressMode::MirrorRepeat;
        device->newSamplerStateWithDescriptor(descriptor);
        using enum Usage;
        // Normalized coordinates and clamping to the edge come from members left at their
        // defaults: s and r still clamp while t mirrors.
        EXPECT_EQ(Device::of(*device).telemetry.usage().words,
                  (UsageWords{Unreported, SamplerAniso, LODClamp, SamplerNormalized, AddressModeClampToEdge,
                              AddressMirroredRepeat}
                       .words));
    });
}

TEST_F(SamplerCache, NotificationReachesEveryLiveWordAndLaterOnes) {
    constexpr uint64_t kOverride = uint64_t{0x3E} << 54;
    const Ref<NYQSamplerState> sampler = device->newSamplerStateWithDescriptor({});
    const uint64_t plain = implOf(sampler).word();
    // The value of late has bit 54 set, which 0x3E << 54 lacks, so a patch has to replace the
    // field: merely setting bits would leave 0x3F there. The words are declared before their lists
    // and so outlive them.
    uint64_t listed = 1, unlisted = 1, late = uint64_t{1} << 54;
    const ConstantSamplerList list = core.samplers.registerConstantSamplerList({&listed});
    // The list is dropped at once, which ends its registration, so the word behind it stays 1.
    std::ignore = core.samplers.registerConstantSamplerList({&unlisted});

    notify(3);
    const ConstantSamplerList lateList = core.samplers.registerConstantSamplerList({&late});
    const auto bindless = core.samplers.allocateBindlessConstantSampler(SamplerDescriptor::from({}));
    const auto lateSampler = device->newSamplerStateWithDescriptor({.label = "late"});
    EXPECT_EQ(
        (std::array{implOf(sampler).word(), implOf(lateSampler).word(), bindless->word(), listed, unlisted, late}),
        (std::array<uint64_t, 6>{plain | kOverride, plain | kOverride, plain | kOverride, 1 | kOverride, 1,
                                 kOverride}));
    notify(0);
    EXPECT_EQ((std::array{implOf(sampler).word(), bindless->word(), listed}),
              (std::array<uint64_t, 3>{plain, plain, 1}));
}

TEST_F(SamplerCache, ThreadsThatMakeAndDropSamplersLoseNoSlotAndNoNotification) {
    const size_t intervals = core.samplerHeap.freeIntervals().size();
    std::array<std::array<Ref<NYQSamplerState>, 3>, 4> latest;
    test::runOnThreads(latest.size(), [&](auto thread) {
        for (uint32_t i = 0; i < 200; ++i) {
            NYQSamplerDescriptor descriptor;
            descriptor.maxAnisotropy = 1 + i % 3;
            Ref<NYQSamplerState>& sampler = latest[thread][i % 3];
            // Giving up its own reference first lets the last one vanish while other threads ask
            // for the same description.
            sampler.reset();
            device->newSamplerStateWithDescriptor(descriptor);
            sampler = device->newSamplerStateWithDescriptor(descriptor);
            EXPECT_NE(sampler->resourceIndex(), 0u);
            if (thread == 0 && i % 20 == 0) {
                // The value is 0 or 20, and the last one, sent at i = 180, is 20. So the override
                // that the samplers are left with is not zero.
                notify(i % 40);
            }
        }
    });
    for (const auto& samplers : latest) {
        EXPECT_EQ(samplers, latest[0]);
        for (const auto& sampler : samplers) {
            EXPECT_NE(SamplerStateFields::kQosOverride.get(implOf(sampler).word()), 0u);
        }
    }
    // The references have to go before the slots are counted, since a living sampler keeps its
    // own.
    latest = {};
    EXPECT_EQ(core.samplerHeap.freeIntervals().size(), intervals);
}

}  // namespace
}  // namespace ZQV
