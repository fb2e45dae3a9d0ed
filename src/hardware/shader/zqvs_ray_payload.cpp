/*
 * Works out the layout of the shader constant space and how many groups of 32 rays fit in it.
 * Needs that pass fit() become a record through record(), and merge() folds records together,
 * recomputing the group count when the layout changes. Offsets and the total size all derive from
 * getSectionSize() and one order table.
 */
#include "hardware/shader/zqvs_ray_payload.h"

#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {
namespace {

constexpr uint32_t kRaysPerClique = 32;
constexpr uint32_t kStackEntryBytes = 8;
constexpr uint32_t kRayStackPageBytes = 4096;
constexpr uint32_t kMaxRegionBytes = 0xFFF000;
constexpr uint32_t kMinCliques = 32;

// The order in memory differs from the enum's numbers: LeafPointers (6) follows DriverPayloads
// (10). End has size 0, so its end is the size of all sections.
constexpr ScsSection kSectionOrder[] = {
    ScsSection::Start,          ScsSection::FixedA,
    ScsSection::FixedB,         ScsSection::FixedC,
    ScsSection::FixedD,         ScsSection::TraversalStacks,
    ScsSection::DriverPayloads, ScsSection::LeafPointers,
    ScsSection::UserPayloads,   ScsSection::End,
};

// Works on a copy, so one clique can be set to measure the bytes per clique. The fixed sections
// take 0x58000 bytes and leave 16,412,672. At 8,320 bytes per ray, a clique takes 266,240 bytes
// and 61 fit. Above 16,028 bytes per ray, fewer than 32 fit.
uint8_t cliquesThatFit(ScsLayoutGen1 layout) {
    layout.num_cliques = 1;
    const uint32_t fixedBytes = layout.getSectionEnd(ScsSection::FixedD);
    const uint32_t cliqueBytes = layout.getSectionEnd(ScsSection::End) - fixedBytes;
    if (cliqueBytes == 0) {
        return ScsLayoutGen1::kMaxCliques;
    }
    const uint32_t cliques = (kMaxRegionBytes - fixedBytes) / cliqueBytes;
    return cliques < kMinCliques ? 0 : narrow<uint8_t>(std::min<uint32_t>(cliques, ScsLayoutGen1::kMaxCliques));
}

}  // namespace

uint32_t ScsLayoutGen1::getSectionSize(ScsSection section) const {
    const uint32_t rays = num_cliques * kRaysPerClique;
    switch (section) {
        case ScsSection::FixedA: return 0x6000;
        case ScsSection::FixedB: return 0x2000;
        case ScsSection::FixedC: return 0x40000;
        case ScsSection::FixedD: return 0x10000;
        case ScsSection::TraversalStacks: return traversal_depth * kStackEntryBytes * rays;
        case ScsSection::DriverPayloads: return per_ray_driver_payload_size * rays;
        case ScsSection::UserPayloads: return per_ray_user_payload_size * rays;
        default: return 0;
    }
}

uint32_t ScsLayoutGen1::getSectionStart(ScsSection section) const {
    uint32_t offset = 0;
    for (const ScsSection earlier : kSectionOrder) {
        if (earlier == section) {
            return offset;
        }
        offset += getSectionSize(earlier);
    }
    return 0;
}

uint32_t ScsLayoutGen1::getSectionEnd(ScsSection section) const {
    return getSectionStart(section) + getSectionSize(section);
}

void RayPayloadSizeAlignImpl::merge(const RayPayloadSizeAlignImpl& other) {
    const ScsLayoutGen1& theirs = other.scs_layout;
    // Must come before the sizes, because the merged user size is rounded up to this alignment: 48
    // bytes become 64 if the other record requires 64.
    user_payload_align = std::max(user_payload_align, other.user_payload_align);
    const uint32_t depth = std::max(scs_layout.traversal_depth, theirs.traversal_depth);
    const uint32_t userBytes = std::max(scs_layout.per_ray_user_payload_size, theirs.per_ray_user_payload_size);

    const ScsLayoutGen1 merged{
        .traversal_depth = narrow<uint16_t>(std::min(depth, max_traversal_depth)),
        .max_instance_levels = std::max(scs_layout.max_instance_levels, theirs.max_instance_levels),
        .num_cliques = scs_layout.num_cliques,
        .per_ray_user_payload_size = saturate<uint16_t>(alignUp(userBytes, user_payload_align)),
        .per_ray_driver_payload_size =
            std::max(scs_layout.per_ray_driver_payload_size, theirs.per_ray_driver_payload_size),
    };
    // The old clique count was copied into `merged`, so this comparison sees only changes of the
    // sizes, depth and levels.
    if (merged != scs_layout) {
        scs_layout = merged;
        scs_layout.num_cliques = cliquesThatFit(merged);
    }
}

bool RayPayloadNeeds::fit() const {
    constexpr uint64_t kMaxAlignment = 1u << 15;
    // Zero passes the power-of-two test. The sum is 64 bits wide so that rounding can't wrap.
    // 65,530 bytes aligned to 8 don't fit, as they round up to 65,536.
    return userAlignment <= kMaxAlignment && (userAlignment & (userAlignment - 1)) == 0 &&
           alignUp(uint64_t{userBytes}, std::max<uint64_t>(userAlignment, 1)) <= UINT16_MAX &&
           driverBytes <= UINT16_MAX && instanceLevels <= UINT8_MAX && traversalDepth <= UINT16_MAX;
}

// The narrowing relies on fit(). The clique count keeps its default of 96 until merge() computes
// it.
RayPayloadSizeAlignImpl RayPayloadNeeds::record() const {
    RayPayloadSizeAlignImpl record{.user_payload_align = std::max(narrow<uint32_t>(userAlignment), 1u)};
    record.scs_layout.traversal_depth = narrow<uint16_t>(traversalDepth);
    record.scs_layout.max_instance_levels = narrow<uint8_t>(instanceLevels);
    record.scs_layout.per_ray_user_payload_size = narrow<uint16_t>(alignUp(userBytes, record.user_payload_align));
    record.scs_layout.per_ray_driver_payload_size = narrow<uint16_t>(driverBytes);
    return record;
}

// Adds one page even if the end is already aligned: a depth of 8 without payloads takes 136 pages,
// so the result is 137 pages.
uint32_t RayPayloadSizeAlignImpl::totalScsSize() const {
    return alignUp(scs_layout.getSectionEnd(ScsSection::End), kRayStackPageBytes) + kRayStackPageBytes;
}

}  // namespace ZQV
