/*
 * Checks how a ray payload layout divides its memory and how several needs merge into one layout.
 * A merge keeps the larger demand of each field, applies the depth cap and the alignment, and sets
 * the clique count.
 */
#include "hardware/shader/zqvs_ray_payload.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

// The 0x40 in the word is the clique count, and 64 cliques of 32 rays make kRays. A section number
// past the last one gives 0.
TEST(RayPayload, SectionsFollowEachOther) {
    const auto layout = ScsLayoutGen1::fromWord(0x0010'0020'40'02'0008);
    constexpr uint32_t kRays = 64 * 32;
    EXPECT_EQ(layout.getSectionStart(ScsSection::FixedD), 294'912u);
    EXPECT_EQ(layout.getSectionStart(ScsSection::DriverPayloads), 0x58000 + 64 * kRays);
    EXPECT_EQ(layout.getSectionEnd(ScsSection::LeafPointers), 0x58000 + 80 * kRays);
    EXPECT_EQ(layout.getSectionEnd(ScsSection::End), 0x58000 + 112 * kRays);
    EXPECT_EQ(layout.getSectionEnd(ScsSection{8}), 0u);
}

// A small payload stops at 96 cliques. 85 cliques of 32 rays at 6000 bytes take 16,320,000 bytes,
// and 32 cliques at 16000 take 16,384,000. Another 32 bytes per ray drop the count straight to 0.
TEST(RayPayload, CliquesAreAsManyAsFit) {
    for (const auto& [bytesPerRay, cliques] : {std::pair{64, 96}, {6000, 85}, {16000, 32}, {16032, 0}}) {
        RayPayloadSizeAlignImpl payload;
        payload.merge({.scs_layout = {.per_ray_user_payload_size = static_cast<uint16_t>(bytesPerRay)}});
        EXPECT_EQ(payload.scs_layout.num_cliques, cliques);
    }
}

TEST(RayPayload, MergeServesAllWhateverTheirOrder) {
    std::array<ScsLayoutGen1, 4> needs{{{.traversal_depth = 24},
                                        {.max_instance_levels = 3},
                                        {.per_ray_user_payload_size = 32},
                                        {.per_ray_driver_payload_size = 16}}};
    // Each rotation puts another need first, so none may depend on being merged before the others.
    for (size_t turn = 0; turn < needs.size(); ++turn) {
        RayPayloadSizeAlignImpl payload;
        for (const ScsLayoutGen1& each : needs) {
            payload.merge({.scs_layout = each});
        }
        EXPECT_EQ(payload.scs_layout, (ScsLayoutGen1{24, 3, ScsLayoutGen1::kMaxCliques, 32, 16}));
        std::rotate(needs.begin(), needs.begin() + 1, needs.end());
    }
}

TEST(RayPayload, MergeAlignsThePayloadAndCapsTheDepth) {
    RayPayloadSizeAlignImpl payload{.max_traversal_depth = 16};
    const RayPayloadSizeAlignImpl deep{.scs_layout = {.traversal_depth = 24, .per_ray_user_payload_size = 20}};
    payload.merge(deep);
    // The alignment arrives after the size and must still apply to it: 20 bytes round up to 32.
    payload.merge({.user_payload_align = 16});
    EXPECT_EQ(payload.scs_layout, (ScsLayoutGen1{.traversal_depth = 16, .per_ray_user_payload_size = 32}));

    const RayPayloadSizeAlignImpl before = payload;
    // Repeating a merge must change nothing: depth 24 is capped to 16 again, and 20 bytes are
    // below the 32 already held.
    payload.merge(deep);
    EXPECT_EQ(payload, before);
}

}  // namespace
}  // namespace ZQV
