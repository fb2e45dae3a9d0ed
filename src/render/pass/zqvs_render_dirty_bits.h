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

    /// For changes that have no bit of their own. Draws look for changes only if some bit is set.
    static constexpr uint64_t kFullFlush = bit(63);

    /// `stage` must not be the tile stage.
    static constexpr uint64_t programOf(RenderStage stage) {
        constexpr uint64_t kBits[] = {kVertexProgram, kFragmentProgram, 0, kObjectProgram, kMeshProgram};
        return kBits[toUnderlying(stage)];
    }

    /// If any of these bits is set, the next draw emits the vertex program.
    static constexpr uint64_t kEmitVertex = kVertexProgram | kVertexDirtyBits.reemitMask();
    static constexpr uint64_t kEmitFragment = kFragmentProgram | kFragmentDirtyBits.reemitMask();
    /// The bits that setting a buffer, texture or sampler of the vertex or fragment stage can set.
    static constexpr uint64_t kBindings = kVertexDirtyBits.bindingMask() | kFragmentDirtyBits.bindingMask();
    static constexpr uint64_t kAllFixedFunction = kVertexOutput | kISPState | kRasterToken | kCullState | kTableIndices;
    /// The state that an encoder's first draw must write.
    static constexpr uint64_t kInitial = kAllFixedFunction | kDepthBias | kScissorEntries;
    /// The state that a tile dispatch overwrites.
    static constexpr uint64_t kAfterTileDispatch = kInitial | kScissor;
    /// The state that a draw of the driver's own overwrites.
    static constexpr uint64_t kAfterDriverDraw = kInitial | kVertexProgram | kMeshProgram;
};

struct RenderPassBit {
    /// Set until the pass's PassControlMaskType is known. The first draw that rasterises decides it.
    static constexpr uint32_t kPassType = 1 << 0;
    static constexpr uint32_t kVisibilityBuffer = 1 << 1;  ///< The command's resource list lacks this buffer.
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
    /// If arguments in `groups` have changed, returns bits that make the next draw emit the stage's program again.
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
