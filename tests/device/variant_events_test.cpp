#include "device/profiling/zqvs_variant_events.h"

#include "platform/system/event_source.h"
#include "platform/system/recorder.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

TEST(VariantEvents, RegistrationsStopAtTheFootprintLimitWithOneNotice) {
    VariantEventRegistry registry(false);
    const std::vector<char> variants(13110);
    testing::internal::CaptureStderr();
    registry.registerVariantEventInfo(&variants[0], {});
    for (const char& variant : variants) {
        registry.registerVariantEventInfo(&variant, {});
    }
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "ZQV: exceeded compiled variants footprint limit\n");
    EXPECT_EQ(registry.size(), 13108u);

    registry.unregisterVariantEventInfo(&variants[0]);
    EXPECT_EQ(registry.size(), 13107u);
    registry.registerVariantEventInfo(&variants.back(), {});
    EXPECT_EQ(registry.size(), 13108u);
}

TEST(VariantEvents, AreEmittedAgainWhenSignpostsAreSwitchedOn) {
    for (const bool internalBuild : {false, true}) {
        VariantEventRegistry registry(internalBuild);
        const char variants[2] = {};
        registry.registerVariantEventInfo(&variants[0], {"old", "", "", "", 0, 0, 0, 0, false});
        registry.registerVariantEventInfo(&variants[0], {"new", "", "", "", 0, 0, 0, 0, true});
        registry.registerVariantEventInfo(&variants[1], {"new", "", "", "", 0, 0, 0, 0, false});

        const sys::Recorder recorder;
        sys::postNotification(kSignpostEnablementNotification, 1);
        sys::postNotification(kSignpostEnablementNotification, 0);
        const auto events = recorder.signposts("FunctionCompiled");
        ASSERT_EQ(events.size(), internalBuild ? 2u : 1u);
        EXPECT_TRUE(events[0].message.starts_with("Name=new "));
    }
}

}  // namespace
}  // namespace ZQV
