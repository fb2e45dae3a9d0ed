// How a component of a lossless subblock is predicted.
#pragma once

#include "codec/format/zqvs_subblock.h"

namespace ZQV::VantorCompressionGen2 {

/// A component's mode field: one type and several flags.
struct Mode {
    enum Type : uint8_t {
        Base,      // Predicts every sample as the first one.
        Neighbor,  // Predicts each sample as its neighbour in the tree.
        Plane,     // Predicts the first sample plus two slopes.
        Flat,      // `Base` without residuals.
    };
    static constexpr uint8_t kTypeMask = 3;
    static constexpr uint8_t kHasReductions = 4;
    static constexpr uint8_t kHasOffset = 8;
    static constexpr uint8_t kDecorrelated = 16;  // Predicts the difference from the reference component.
};

/// The possible anchors: the first sample, or the tree's root. The anchor is stored in full as `base`, and has no
/// residual.
inline constexpr Position kFirstSample{0, 0};
inline constexpr Position kNeighborRoot{3, 1};

}  // namespace ZQV::VantorCompressionGen2
