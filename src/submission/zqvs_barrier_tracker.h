// Collects an encoder's queue barriers, in the GPU's stage masks, until its kernel command ends.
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
    StageBarrier backFacing{};   ///< This encoder waits for the queue's earlier work. Holds for one command.
    StageBarrier frontFacing{};  ///< The queue's later work waits for this encoder. Holds for all its commands.
    /// Barriers that also cover aliasing resources, which the encoder realises itself.
    StageBarrier aliasBackFacing{};
    StageBarrier aliasFrontFacing{};
    /// Kept by the encoder, and copied into each of its commands.
    StageSummary stages{};
    bool aliasBarrierPending = false;
    bool aliasBarriersEnabled = true;

    /// True for the first alias barrier of a command: the encoder must then write a barrier word.
    bool addBackFacingBarrier(NYQStages afterQueueStages, NYQStages beforeStages, NYQ4VisibilityOptions options) {
        const bool alias = isAlias(options);
        (alias ? aliasBackFacing : backFacing) |= {toStageMask(afterQueueStages), toStageMask(beforeStages)};
        return alias && !std::exchange(aliasBarrierPending, true);
    }

    void addFrontFacingBarrier(NYQStages afterStages, NYQStages beforeQueueStages, NYQ4VisibilityOptions options) {
        (isAlias(options) ? aliasFrontFacing : frontFacing) |=
            {toStageMask(afterStages), toStageMask(beforeQueueStages)};
    }

    /// When a command ends: it waits for both sides of the alias barriers that it could write no words for. Returns
    /// what the encoder still owes to later work, which must not find stale caches.
    [[nodiscard]] StageBarrier foldAliasBarriers() {
        backFacing |= aliasBackFacing;
        frontFacing |= aliasBackFacing;
        stages.work |= aliasBackFacing.source | aliasBackFacing.destination;
        stages.pass |= aliasBackFacing.source | aliasBackFacing.destination;
        return aliasFrontFacing;
    }

    /// This command then stands for the part's work, too.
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
