// The state that has changed since a render encoder's last draw. Setters set bits, and the next draw clears them.
#pragma once

#include "bindings/zqvs_stage_bindings.h"
#include "hardware/shader/zqvs_argument_mask.h"

namespace ZQV {

/// The tile stage has no bits: each tile dispatch binds everything.
inline constexpr PerRenderStage<StageDirtyBits> kStageDirtyBits{
    {{kVertexDirtyBits, kFragmentDirtyBits, {}, kObjectDirtyBits, kMeshDirtyBits}}};

constexpr StageDirtyBits dirtyBitsOf(RenderStage stage) {
    return kStageDirtyBits[stage];
}

/// Bits of RenderDirtyBits::renderStateBits. StageDirtyBits has those of the stages' bindings.
struct RenderStateBit {
    static constexpr uint64_t kVertexProgram = bit(0);
    static constexpr uint64_t kFragmentProgram = bit(1);
    static constexpr uint64_t kVertexOutput = bit(2);
    static constexpr uint64_t kObjectProgram = bit(4);
    static constexpr uint64_t kMeshProgram = bit(5);
    static constexpr uint64_t kISPState = bit(44);
    static constexpr uint64_t kScissor = bit(45);
    static constexpr uint64_t kDepthBias = bit(46);
    static constexpr uint64_t kRasterToken = bit(48);
    static constexpr uint64_t kCullState = bit(49);
    static constexpr uint64_t kTableIndices = bit(50);
    static constexpr uint64_t kScissorEntries =
        bit(54);  ///< The scissor table is new, or the depth clip mode has changed.
    static constexpr uint64_t kDepthRanges = bit(55);

    /// For changes without a bit of their own. Keeps the next draw from taking the short path.
    static constexpr uint64_t kFullFlush = bit(63);

    /// `stage` must not be the tile stage.
    static constexpr uint64_t programOf(RenderStage stage) {
        constexpr uint64_t kBits[] = {kVertexProgram, kFragmentProgram, 0, kObjectProgram, kMeshProgram};
        return kBits[toUnderlying(stage)];
    }

    /// Any of these bits lets the draw emit the stage's program.
    static constexpr uint64_t kEmitVertex = kVertexProgram | kVertexDirtyBits.reemitMask();
    static constexpr uint64_t kEmitFragment = kFragmentProgram | kFragmentDirtyBits.reemitMask();
    /// The bits that setting a buffer, texture or sampler of the vertex or fragment stage can set.
    static constexpr uint64_t kBindings = kVertexDirtyBits.bindingMask() | kFragmentDirtyBits.bindingMask();
    /// Each of these bits stands for a state record.
    static constexpr uint64_t kAllFixedFunction = kVertexOutput | kISPState | kRasterToken | kCullState | kTableIndices;
    /// All fixed-function state, for a new encoder.
    static constexpr uint64_t kInitial = kAllFixedFunction | kDepthBias | kScissorEntries;
    /// The state that a tile dispatch overwrites.
    static constexpr uint64_t kAfterTileDispatch = kInitial | kScissor;
    /// The state that a draw of the driver's own overwrites.
    static constexpr uint64_t kAfterDriverDraw = kInitial | kVertexProgram | kMeshProgram;
};

struct RenderPassBit {
    /// No draw has rasterised yet, so the type of the background's pass control mask is undecided.
    static constexpr uint32_t kPassType = 1 << 0;
    static constexpr uint32_t kVisibilityBuffer = 1 << 1;  ///< The visibility buffer is not in the resource list yet.
    static constexpr uint32_t kDefaultAmplification = 1 << 2;
};

struct RenderDirtyBits {
    StageDirtyState& operator[](RenderStage stage) { return stages[stage]; }
    const StageDirtyState& operator[](RenderStage stage) const { return stages[stage]; }

    StageMarks marksOf(RenderStage stage) {
        if (stage == RenderStage::Tile) {
            return {(*this)[stage], renderStateBits};
        }
        const StageDirtyBits bits = dirtyBitsOf(stage);
        return {(*this)[stage], renderStateBits, bits.argumentsChanged(), bits.buffersNeedResidency(),
                bits.texturesNeedResidency()};
    }
    void markValue(RenderStage stage, RenderStateValue value) {
        (*this)[stage].markValue(value);
        renderStateBits |= dirtyBitsOf(stage).argumentsChanged();
    }
    /// The bits with which the draw emits a program again, because arguments in these groups have changed.
    [[gnu::always_inline]] uint64_t reemitBits(RenderStage stage, const ArgumentGroups& groups) const {
        const StageDirtyBits bits = dirtyBitsOf(stage);
        return renderStateBits & bits.argumentsChanged()
                   ? bits.reemit(getDirtyArguments(groups, (*this)[stage].arguments))
                   : 0;
    }

    PerRenderStage<StageDirtyState> stages{};
    uint64_t renderStateBits = RenderStateBit::kInitial;
    uint32_t renderPassBits = RenderPassBit::kPassType | RenderPassBit::kDefaultAmplification;
};

}  // namespace ZQV
