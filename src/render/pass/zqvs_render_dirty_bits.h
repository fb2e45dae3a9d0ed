// What a render encoder has changed since the last draw. Setters mark; the draw emits what is marked, and clears it.
#pragma once

#include "bindings/zqvs_stage_bindings.h"
#include "hardware/shader/zqvs_argument_mask.h"

namespace ZQV {

/// The tile stage has none: each of its dispatches binds everything.
inline constexpr PerRenderStage<StageDirtyBits> kStageDirtyBits{
    {{kVertexDirtyBits, kFragmentDirtyBits, {}, kObjectDirtyBits, kMeshDirtyBits}}};

constexpr StageDirtyBits dirtyBitsOf(RenderStage stage) {
    return kStageDirtyBits[stage];
}

/// The bits of `renderStateBits` outside the stages' groups, which StageDirtyBits names.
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
        bit(54);  ///< Those in the table are of another pass, or hold other depths.
    static constexpr uint64_t kDepthRanges = bit(55);

    /// Something that has no bit of its own keeps the next draw from taking the short path.
    static constexpr uint64_t kFullFlush = bit(63);

    /// Not for the tile stage.
    static constexpr uint64_t programOf(RenderStage stage) {
        constexpr uint64_t kBits[] = {kVertexProgram, kFragmentProgram, 0, kObjectProgram, kMeshProgram};
        return kBits[toUnderlying(stage)];
    }

    /// Either asks for the stage's program to be emitted.
    static constexpr uint64_t kEmitVertex = kVertexProgram | kVertexDirtyBits.reemitMask();
    static constexpr uint64_t kEmitFragment = kFragmentProgram | kFragmentDirtyBits.reemitMask();
    /// All that binding a buffer, a texture or a sampler to the vertex or the fragment stage can set.
    static constexpr uint64_t kBindings = kVertexDirtyBits.bindingMask() | kFragmentDirtyBits.bindingMask();
    /// Those that ask for a state record.
    static constexpr uint64_t kAllFixedFunction = kVertexOutput | kISPState | kRasterToken | kCullState | kTableIndices;
    /// All fixed-function state, as a new encoder has it.
    static constexpr uint64_t kInitial = kAllFixedFunction | kDepthBias | kScissorEntries;
    /// The same with the scissor: what a tile dispatch replaces.
    static constexpr uint64_t kAfterTileDispatch = kInitial | kScissor;
    /// What one of the driver's own draws replaces.
    static constexpr uint64_t kAfterDriverDraw = kInitial | kVertexProgram | kMeshProgram;
};

struct RenderPassBit {
    static constexpr uint32_t kPassType = 1 << 0;  ///< No draw that rasterises has settled the background's mask yet.
    static constexpr uint32_t kVisibilityBuffer = 1 << 1;  ///< It has still to be listed.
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
    /// The bits that ask for a program with these arguments to be emitted again.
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
