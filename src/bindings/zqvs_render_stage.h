// The five stages of render pipelines, and how the graphics interface and function tables number them.
#pragma once

#include "support/zqvs_bits.h"

#include <nyxel/render_types.h>

#include <array>
#include <optional>

namespace ZQV {

enum class RenderStage : uint8_t { Vertex, Fragment, Tile, Object, Mesh };

inline constexpr std::array kRenderStages{RenderStage::Vertex, RenderStage::Fragment, RenderStage::Tile,
                                          RenderStage::Object, RenderStage::Mesh};

template <class T>
struct PerRenderStage : std::array<T, kRenderStages.size()> {
    constexpr T& operator[](RenderStage stage) { return this->data()[toUnderlying(stage)]; }
    constexpr const T& operator[](RenderStage stage) const { return this->data()[toUnderlying(stage)]; }
};

/// The stage whose bit is set. Empty unless exactly one stage's bit is set.
constexpr std::optional<RenderStage> renderStageOf(NYQRenderStages bits) {
    if (!std::has_single_bit(bits) || bits > NYQRenderStageMesh) {
        return std::nullopt;
    }
    return static_cast<RenderStage>(std::countr_zero(bits));
}

/// The number by which a function table names its stage; 0 stands for compute.
constexpr uint32_t functionTableCode(RenderStage stage) {
    return toUnderlying(stage) + 1u;
}

/// Whether the stage runs in the tiles, after rasterisation.
constexpr bool isFragmentSide(RenderStage stage) {
    return stage == RenderStage::Fragment || stage == RenderStage::Tile;
}

}  // namespace ZQV
