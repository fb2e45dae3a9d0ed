#include "render/pass/zqvs_hardware_pass.h"

#include "hardware/commands/zqvs_vdm_words.h"

namespace ZQV {
namespace {

void mergeRecord(ZQVRenderCommandRec& into, const ZQVRenderCommandRec& from) {
    using Tiling = ZQVTACommandRec;
    using Common = ZQV3DCommandCommonRec;
    Tiling& tiling = into.tiling;
    Common& common = into.render.common;
    for (const auto flag : {&Tiling::firstProgramFlag, &Tiling::secondProgramFlag, &Tiling::writesTextures,
                            &Tiling::hasFlaggedTextureBlit, &Tiling::usesObjectPayload}) {
        tiling.*flag |= from.tiling.*flag;
    }
    for (const auto flag :
         {&Common::firstProgramFlag, &Common::writesTextures, &Common::hasFlaggedTextureBlit, &Common::fragmentFlag}) {
        common.*flag |= from.render.common.*flag;
    }
    common.fragmentFeature = std::max(common.fragmentFeature, from.render.common.fragmentFeature);
    common.passFlags |= from.render.common.passFlags & PassFlagsWord::kHasFeedback;
    if (common.samplerHeap == 0 || from.render.common.samplerCount > common.samplerCount) {
        common.samplerHeap = from.render.common.samplerHeap;
        common.samplerCount = from.render.common.samplerCount;
    }
}

}  // namespace

bool SpeculativeDraw::skipIfUnused() const {
    const bool isUnused = start && *count == 0;
    if (isUnused) {
        storeUnaligned(start, VDM::Link::to(end));
    }
    return isUnused;
}

uint32_t VisibilityUse::keepResults(std::vector<bool>& counted) {
    uint32_t skipped = 0;
    for (const VisibilityClear& clear : std::exchange(clears, {})) {
        const std::span slots(clear.slots, *clear.count);
        const auto repeated = std::ranges::remove_if(
            slots, [&](uint16_t slot) { return slot / 2u < counted.size() && counted[slot / 2u]; });
        *clear.count -= narrow<uint32_t>(repeated.size());
        if (*clear.count == 1) {
            slots[(*clear.count)++] = slots[0];
        }
        skipped += clear.skipIfUnused();
    }
    counted.resize(std::max(counted.size(), cleared.size()));
    for (size_t result = 0; result < cleared.size(); ++result) {
        counted[result] = counted[result] || cleared[result];
    }
    return skipped;
}

void HardwarePass::merge(const HardwarePass& member) {
    mergeRecord(*record, *member.record);
    mayBeLight &= member.mayBeLight;
    workEstimate += member.workEstimate;
    barrierCount += member.barrierCount;
    maxTileProgramRegisters = std::max(maxTileProgramRegisters, member.maxTileProgramRegisters);
    depthStencilUse |= member.depthStencilUse;
    for (const auto side : {&HardwarePass::geometry, &HardwarePass::fragment}) {
        if ((this->*side).spill.config.mergeFrom((member.*side).spill.config)) {
            writeSpill(this->*side);
        }
    }
}

void PassTotals::Side::merge(const Side& member) {
    if (member.rayPayload.hasPayloads()) {
        rayPayload.merge(member.rayPayload);
    }
    waits.merge(member.waits);
    updates.merge(member.updates);
    // The pass has begun before any of a member's work does.
    for (const auto* timestamps : {&member.startTimestamps, &member.endTimestamps}) {
        for (const ZQVTimestampEntry& entry : *timestamps) {
            if (std::ranges::count(endTimestamps, entry) == 0) {
                endTimestamps.push_back(entry);
            }
        }
    }
}

void PassTotals::merge(const PassTotals& member) {
    hasWork |= member.hasWork;
    programFlag |= member.programFlag;
    fragmentWritesResources |= member.fragmentWritesResources;
    hasVisibilityGroups |= member.hasVisibilityGroups;
    usesVisibility |= member.usesVisibility;
    if (!depthBounce.buffer && member.depthBounce.buffer) {
        depthBounce = member.depthBounce;
    }
    geometry.merge(member.geometry);
    fragment.merge(member.fragment);
}

}  // namespace ZQV
