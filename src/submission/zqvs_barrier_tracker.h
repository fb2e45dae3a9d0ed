// The queue barriers of an encoder, as GPU stage masks.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"

#include <nyxel/sync.h>

#include <utility>

namespace ZQV {

constexpr StageMask toStageMask(NYQStages stages) {
    constexpr std::pair<NYQStages, Stage> kStages[] = {
        {NYQStageDispatch, kStageDispatch},
        {NYQStageBlit, kStageBlit},
        {NYQStageAccelerationStructure, kStageAccelerationStructure},
        {NYQStageVertex, kStageVertex},
        {NYQStageFragment, kStageFragment},
        {NYQStageTile, kStageTile},
        {NYQStageObject, kStageObject},
        {NYQStageMesh, kStageMesh},
        {NYQStageResourceState, kStageResourceState},
        {NYQStageMachineLearning, kStageMachineLearning},
    };
    StageMask mask = 0;
    for (const auto& [interfaceStage, stage] : kStages) {
        mask |= (stages & interfaceStage) != 0 ? StageMask{stage} : 0;
    }
    return mask;
}

struct BarrierTracker {
    StageBarrier backFacing{};   ///< Earlier work of the queue that the next command waits for.
    StageBarrier frontFacing{};  ///< Later work of the queue that waits for the encoder. Counts for all its commands.
    /// Earlier work that the next command waits for, in barriers that also cover aliasing resources.
    StageBarrier aliasBackFacing{};
    StageBarrier aliasFrontFacing{};
    /// Set by the encoder, and copied into each of its commands.
    StageSummary stages{};
    bool aliasBarrierPending = false;
    bool aliasBarriersEnabled = true;

    /// Returns true for a command's first alias barrier. The encoder must then write a barrier word.
    bool addBackFacingBarrier(NYQStages afterQueueStages, NYQStages beforeStages, NYQ4VisibilityOptions options) {
        const bool alias = isAlias(options);
        (alias ? aliasBackFacing : backFacing) |= {toStageMask(afterQueueStages), toStageMask(beforeStages)};
        return alias && !std::exchange(aliasBarrierPending, true);
    }

    void addFrontFacingBarrier(NYQStages afterStages, NYQStages beforeQueueStages, NYQ4VisibilityOptions options) {
        (isAlias(options) ? aliasFrontFacing : frontFacing) |=
            {toStageMask(afterStages), toStageMask(beforeQueueStages)};
    }

    /// Call this when a command ends. Adds its alias barriers after earlier work to its other barriers. Returns the
    /// alias barriers before later work, which take another command that invalidates caches.
    [[nodiscard]] StageBarrier foldAliasBarriers() {
        backFacing |= aliasBackFacing;
        frontFacing |= aliasBackFacing;
        stages.work |= aliasBackFacing.source | aliasBackFacing.destination;
        stages.pass |= aliasBackFacing.source | aliasBackFacing.destination;
        return aliasFrontFacing;
    }

    /// Adds the barriers of a part that is joined into this pass.
    void join(const BarrierTracker& part) {
        backFacing |= part.backFacing;
        frontFacing |= part.frontFacing;
        stages.work |= part.stages.work;
        stages.pass |= part.stages.pass;
    }

    void endCommand(ZQVStreamHardwareCommandRec& command) {
        command.stages = stages;
        if (!backFacing.empty()) {
            command.backFacingBarrier = backFacing;
        }
        if (!frontFacing.empty()) {
            command.frontFacingBarrier = frontFacing;
        }
        backFacing = aliasBackFacing = {};
        aliasBarrierPending = false;
    }

private:
    bool isAlias(NYQ4VisibilityOptions options) const {
        return aliasBarriersEnabled && (options & NYQ4VisibilityOptionResourceAlias) != 0;
    }
};

}  // namespace ZQV
