#include "device/zqvs_variant_events.h"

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

}  // namespace
}  // namespace ZQV
