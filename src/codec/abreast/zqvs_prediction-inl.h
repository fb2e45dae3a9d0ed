// The predictors of the lossless form.

#include "codec/format/zqvs_predictor_mode.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

inline constexpr auto kParents = [] {
    std::array<uint8_t, kSubblockSamples> parents{};
    for (unsigned i = 0; i < kSubblockSamples; ++i) {
        parents[i] = positionOfSample(i).getNeighbor().storedIndex();
    }
    return parents;
}();
HWY_INLINE constexpr unsigned parentOf(unsigned sample) {
    return kParents[sample];
}
inline constexpr unsigned kRoot = kNeighborRoot.storedIndex();

/// The numbers of samples and regions in a subblock, or in half of one if vectors have a sample from each half.
inline constexpr unsigned kSideSamples = kSubblockSamples / kSides, kSideRegions = kRegions / kSides;

/// The samples from which the `Neighbor` predictor predicts those in `samples[n]`.
HWY_INLINE V parentsOf(const V* samples, unsigned n) {
    const unsigned right = parentOf((n + kSideSamples) % kSubblockSamples);
    // Samples in the right half of a subblock are predicted from the same half, or from `kRoot` in the left one.
    return joinSides(samples[parentOf(n)],
                     right < kSideSamples ? leftSide(samples[kRoot]) : samples[right % kSideSamples]);
}

/// Indices for `lookUp`. For each component, they select the component to subtract from it, or give 0 if there is none.
template <CodecClass kClass>
inline constexpr auto kReferences = make<uint8_t>([](unsigned i) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    const unsigned lane = i % 16 / sizeof(Lane), component = lane % kMaxComponents;
    return kInfo.triesDecorrelated[component]
               ? (lane - component + kInfo.referenceComponent) * sizeof(Lane) + i % sizeof(Lane)
               : 0x80;
});

/// The total size of the `Plane` predictor's two slopes, in bits.
template <CodecClass kClass>
inline constexpr auto kSlopeBits =
    makePerComponent([](unsigned c) { return c == 0 ? kInfoOf<kClass>.compBits[0] : 0; });

/// Predicts by how much each sample differs from the subblock's first one. Uses two slopes, which are the differences
/// between the first sample and its right and lower neighbours.
template <CodecClass kClass>
class Plane {
public:
    HWY_INLINE explicit Plane(const V* samples) : Plane(slopesOf(samples)) {}
    HWY_INLINE explicit Plane(V slopes) {
        if constexpr (kInfoOf<kClass>.triesPlane) {
            const V mask = set<Lane>(lowOnes(kBits)), sign = set<Lane>(1 << (kBits - 1));
            fields = slopes;
            const V right = sub(bitXor(bitAnd(slopes, mask), sign), sign), twice = add(right, right);
            rows_[0] = zeros();
            columns_[0] = joinSides(rows_[0], add(twice, twice));
            columns_[1] = add(columns_[0], right);
            rows_[1] = sub(bitXor(bitAnd(shiftRight<uint16_t, kBits>(slopes), mask), sign), sign);
            for (unsigned x = 2; x < std::size(columns_); ++x) {
                columns_[x] = add(columns_[x - 1], right);
            }
            for (unsigned y = 2; y < std::size(rows_); ++y) {
                rows_[y] = add(rows_[y - 1], rows_[1]);
            }
        }
    }

    HWY_INLINE V at(unsigned sample) const {
        const Position position = positionOfSample(sample);
        return add(columns_[position.x], rows_[position.y]);
    }

    V fields;  ///< Both slopes, as the stream contains them.

private:
    static constexpr int kBits = kInfoOf<kClass>.compBits[0] / 2;

    static HWY_INLINE V slopesOf(const V* samples) {
        const auto slopeTo = [&](Position position) HWY_ATTR {
            return leftSide(bitAnd(sub(samples[position.storedIndex()], samples[0]), set<Lane>(lowOnes(kBits))));
        };
        return kInfoOf<kClass>.triesPlane ? bitOr(slopeTo({1, 0}), shiftLeft<uint16_t, kBits>(slopeTo({0, 1})))
                                          : zeros();
    }

    V columns_[8 / kSides], rows_[4];
};

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
