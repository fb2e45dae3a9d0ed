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
    /// Earlier work of the queue, and the stages that wait for it in the next command that has any of them.
    StageBarrier backFacing{};
    StageBarrier frontFacing{};  ///< Later work of the queue that waits for all remaining commands of the encoder.
    /// Earlier work that the next command waits for because of a barrier with NYQ4VisibilityOptionResourceAlias.
    StageBarrier aliasBackFacing{};
    StageBarrier aliasFrontFacing{};
    /// The stages in which the encoder has work. Each of its kernel commands gets a copy.
    StageSummary stages{};
    bool aliasBarrierPending = false;
    bool aliasBarriersEnabled = true;

    /// Returns true for a command's first aliasing barrier, which the caller must write into the control stream.
    bool addBackFacingBarrier(NYQStages afterQueueStages, NYQStages beforeStages, NYQ4VisibilityOptions options) {
        const bool alias = isAlias(options);
        (alias ? aliasBackFacing : backFacing) |= {toStageMask(afterQueueStages), toStageMask(beforeStages)};
        return alias && !std::exchange(aliasBarrierPending, true);
    }

    void addFrontFacingBarrier(NYQStages afterStages, NYQStages beforeQueueStages, NYQ4VisibilityOptions options) {
        (isAlias(options) ? aliasFrontFacing : frontFacing) |=
            {toStageMask(afterStages), toStageMask(beforeQueueStages)};
    }

    /// Call this when a command ends. The caller must encode the returned barrier, for later work that reuses memory.
    [[nodiscard]] StageBarrier foldAliasBarriers() {
        backFacing |= aliasBackFacing;
        frontFacing |= aliasBackFacing;
        stages.work |= aliasBackFacing.source | aliasBackFacing.destination;
        stages.pass |= aliasBackFacing.source | aliasBackFacing.destination;
        return aliasFrontFacing;
    }

    /// Adds the barriers of an encoder whose render pass is merged into this one.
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
        // Assumed: a command without any of the waiting stages might run at once. Then a later one must wait.
        if (backFacing.destination & (stages.work | stages.pass)) {
            backFacing = {};
        }
        aliasBackFacing = {};
        aliasBarrierPending = false;
    }

private:
    bool isAlias(NYQ4VisibilityOptions options) const {
        return aliasBarriersEnabled && (options & NYQ4VisibilityOptionResourceAlias) != 0;
    }
};

}  // namespace ZQV
