/*
 * Combines the state of several parts of a render pass, so that they can run as one hardware pass.
 * `HardwarePass::join()` merges the command records, estimates and spill sizes, while
 * `PassTotals::join()` merges fences, timestamps and what the pass has used.
 * `VisibilityUse::keepResults()` removes clears that would erase what earlier parts have counted.
 * Parts must be joined in the order in which they run, since timestamps and visibility results
 * depend on it.
 */
#include "render/pass/zqvs_hardware_pass.h"

#include "hardware/commands/zqvs_vdm_words.h"

namespace ZQV {
namespace {

void joinRecord(ZQVRenderCommandRec& into, const ZQVRenderCommandRec& from) {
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
    // Takes over only the feedback bit. The other pass flags of `into` stay as they are, whatever
    // `from` has set.
    common.passFlags |= from.render.common.passFlags & PassFlagsWord::kHasFeedback;
    // The heap and its count change together. With 8 samplers here and 12 in `from`, the heap of
    // `from` wins. At equal counts, `into` keeps its own heap unless it has none.
    if (common.samplerHeap == 0 || from.render.common.samplerCount > common.samplerCount) {
        common.samplerHeap = from.render.common.samplerHeap;
        common.samplerCount = from.render.common.samplerCount;
    }
}

}  // namespace

bool SpeculativeDraw::skipIfUnused() const {
    // `count` is read only if `start` is set, so a default-constructed draw returns false.
    const bool isUnused = start && *count == 0;
    if (isUnused) {
        // The link overwrites the beginning of the draw, so the draw can't be used after this.
        storeUnaligned(start, VDM::Link::to(end));
    }
    return isUnused;
}

uint32_t VisibilityUse::keepResults(std::vector<bool>& counted) {
    uint32_t skipped = 0;
    // Taking the list out leaves `clears` empty, so a second call can't process the same draws
    // again.
    for (const VisibilityClear& clear : std::exchange(clears, {})) {
        const std::span slots(clear.slots, *clear.count);
        // Slots 2n and 2n + 1 belong to result n: slots 6 and 7 both test `counted[3]`. Results
        // beyond the end of `counted` have not been counted yet. The kept slots move to the front,
        // and the number of removed ones comes off the draw's count.
        const auto repeated = std::ranges::remove_if(
            slots, [&](uint16_t slot) { return slot / 2u < counted.size() && counted[slot / 2u]; });
        *clear.count -= narrow<uint32_t>(repeated.size());
        // A lone slot is written twice: {6} becomes {6, 6}, with a count of 2. The list therefore
        // needs room for two slots even if it began with one.
        if (*clear.count == 1) {
            slots[(*clear.count)++] = slots[0];
        }
        skipped += clear.skipIfUnused();
    }
    // This part's results are added only after the filtering above, which would otherwise remove
    // the part's own clears.
    counted.resize(std::max(counted.size(), cleared.size()));
    for (size_t result = 0; result < cleared.size(); ++result) {
        counted[result] = counted[result] || cleared[result];
    }
    return skipped;
}

void HardwarePass::join(const HardwarePass& part) {
    joinRecord(*record, *part.record);
    mayBeLight &= part.mayBeLight;
    workEstimate += part.workEstimate;
    barrierCount += part.barrierCount;
    maxTileProgramRegisters = std::max(maxTileProgramRegisters, part.maxTileProgramRegisters);
    depthStencilUse |= part.depthStencilUse;
    for (const auto side : {&HardwarePass::geometry, &HardwarePass::fragment}) {
        // joinRecord() leaves out the spill fields, so the record must be written again here when
        // the merged sizes call for it.
        if ((this->*side).spill.config.mergeFrom((part.*side).spill.config)) {
            writeSpill(this->*side);
        }
    }
}

void PassTotals::Side::join(const Side& part) {
    if (part.rayPayload.hasPayloads()) {
        rayPayload.merge(part.rayPayload);
    }
    waits.merge(part.waits);
    updates.merge(part.updates);
    // The GPU takes timestamps only at the joined pass's start and end. `part` begins later than that start, so even
    // its start timestamps are taken at the end.
    for (const auto* timestamps : {&part.startTimestamps, &part.endTimestamps}) {
        for (const ZQVTimestampEntry& entry : *timestamps) {
            if (std::ranges::count(endTimestamps, entry) == 0) {
                endTimestamps.push_back(entry);
            }
        }
    }
}

void PassTotals::join(const PassTotals& part) {
    hasWork |= part.hasWork;
    programFlag |= part.programFlag;
    fragmentWritesResources |= part.fragmentWritesResources;
    hasVisibilityGroups |= part.hasVisibilityGroups;
    usesVisibility |= part.usesVisibility;
    // The first part that has a buffer provides this state, and later parts don't replace it.
    if (!depthBounce.buffer && part.depthBounce.buffer) {
        depthBounce = part.depthBounce;
    }
    geometry.join(part.geometry);
    fragment.join(part.fragment);
}

}  // namespace ZQV
