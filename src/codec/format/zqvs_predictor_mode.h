// How a component of a lossless subblock is predicted.
#pragma once

#include "codec/format/zqvs_subblock.h"

namespace ZQV::VantorCompressionGen2 {

struct Mode {
    enum Type : uint8_t {
        Base,      // Predicts that every sample equals the first one.
        Neighbor,  // Predicts that each sample equals an adjacent one, see `getNeighbor`.
        Plane,     // Predicts the first sample plus a slope in each direction.
        Flat,      // Like `Base`, but all residuals are 0, and not stored.
    };
    static constexpr uint8_t kTypeMask = 3;
    static constexpr uint8_t kHasReductions = 4;
    static constexpr uint8_t kHasOffset = 8;
    static constexpr uint8_t kDecorrelated = 16;  // Predicts the difference from another component, the reference.
};

/// The sample that is stored in full. In mode `Neighbor`, that is the one at `kNeighborRoot` instead.
inline constexpr Position kFirstSample{0, 0};
inline constexpr Position kNeighborRoot{3, 1};

}  // namespace ZQV::VantorCompressionGen2
