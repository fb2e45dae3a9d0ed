/*
 * Exercises the registry of compiled variants and the list of live pipelines, both of which keep
 * entries so that signposts can be emitted later. The registry is keyed by address and holds a
 * bounded number of variants; a notification that switches signposts on makes it emit them. The
 * pipeline list doesn't keep its pipelines alive and gives their places back when they go.
 */
#include "device/profiling/zqvs_variant_events.h"

#include "device/profiling/zqva_pipeline_state_list.h"
#include "tests/support/signpost_switch.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

TEST(VariantEvents, RegistrationsStopAtTheFootprintLimitWithOneNotice) {
    VariantEventRegistry registry(false);
    // The addresses of these bytes serve as distinct keys. The first is registered twice but
    // counted once, so 13,108 of the 13,110 fit and the last two are refused with a single notice.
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
    // This variant was refused above and finds room now that one entry has been removed.
    registry.registerVariantEventInfo(&variants.back(), {});
    EXPECT_EQ(registry.size(), 13108u);
}

TEST(VariantEvents, AreEmittedAgainWhenSignpostsAreSwitchedOn) {
    for (const bool internalBuild : {false, true}) {
        VariantEventRegistry registry(internalBuild);
        const char variants[2] = {};
        registry.registerVariantEventInfo(&variants[0], {"old", "", "", "", 0, 0, 0, 0, false});
        // The same key again replaces the stored details, so "old" must not appear in the events.
        registry.registerVariantEventInfo(&variants[0], {"new", "", "", "", 0, 0, 0, 0, true});
        registry.registerVariantEventInfo(&variants[1], {"new", "", "", "", 0, 0, 0, 0, false});

        const sys::Recorder recorder;
        sys::postNotification(kSignpostEnablementNotification, 1);
        sys::postNotification(kSignpostEnablementNotification, 0);
        const auto events = recorder.signposts("FunctionCompiled");
        // Switching on emits and switching off does not. An internal build reports both variants,
        // another build just the one whose last field is true.
        ASSERT_EQ(events.size(), internalBuild ? 2u : 1u);
        EXPECT_TRUE(events[0].message.starts_with("Name=new "));
    }
}

TEST(PipelineStateList, HasRoomAgainOnceItsPipelinesHaveGone) {
    struct Pipeline : NYQDeviceObject, LabelAnnouncer {
        Pipeline() { setLabel("labelled"); }
        void emitLabelSignpost() const override { ++announcements; }

        mutable int announcements = 0;
    };
    PipelineStateList list(true);
    for (size_t gone = 0; gone < PipelineStateList::kMaxEntries; ++gone) {
        // The reference is a temporary, so the pipeline is gone by the end of the statement and
        // its entry must be freed, or the list would be full for the live one.
        list.add(makeRef<Pipeline>().get());
    }
    const auto live = makeRef<Pipeline>();
    list.add(live.get());
    const SignpostRecorder signposts;
    list.announce();
    EXPECT_EQ(live->announcements, 1);
}

}  // namespace
}  // namespace ZQV
