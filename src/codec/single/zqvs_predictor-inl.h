// Prediction for the lossless coder: trying the predictors, choosing among them, and restoring the samples.

#include "codec/format/zqvs_predictor_mode.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

template <class Source>
constexpr SampleOrder makeSampleOrder(Source sourceOf) {
    SampleOrder order{};
    for (unsigned k = 0; k < kSubblockSamples; ++k) {
        order[k] = static_cast<uint8_t>(sourceOf(k));
    }
    return order;
}

/// The order of a subblock's residuals in mode `Neighbor`, which predicts samples from adjacent ones. The one sample
/// that isn't predicted changes places with the first, as the stream leaves out the first residual.
inline constexpr SampleOrder kNeighborSlots = makeSampleOrder([](unsigned k) {
    const unsigned root = kNeighborRoot.storedIndex();
    return k == 0 ? root : k == root ? 0 : k;
});
inline constexpr SampleOrder kNeighborOfSlot =
    makeSampleOrder([](unsigned slot) { return positionOfSample(kNeighborSlots[slot]).getNeighbor().storedIndex(); });

/// Goes from each sample to the one from which mode `Neighbor` predicts it, `generations` times.
constexpr SampleOrder makeAncestors(unsigned generations) {
    return makeSampleOrder([=](unsigned k) {
        Position position = positionOfSample(k);
        for (unsigned i = 0; i < generations; ++i) {
            position = position.getNeighbor();
        }
        return position.storedIndex() == kNeighborRoot.storedIndex() ? kNoSample : position.storedIndex();
    });
}
inline constexpr SampleOrder kParents = makeAncestors(1);
inline constexpr SampleOrder kGrandparents = makeAncestors(2);

/// The width of the field that tells how many bits narrower than `residualWidth` the residuals of a 4 x 2 region are.
template <class T>
inline constexpr unsigned kReductionBits = sizeof(T) == 4 ? 4 : 2;

/// How a subblock is predicted. All members except `residuals` have one value for each component.
template <class T>
struct Predictor {
    ZQV_VECTOR_INLINE LaneMask<T> isType(Mode::Type type) const {
        return (mode & splat<T>(Mode::kTypeMask)) == splat<T>(type);
    }
    ZQV_VECTOR_INLINE LaneMask<T> has(uint8_t flag) const { return hn::TestBit(mode, splat<T>(flag)); }

    // Residuals are stored with `offset` added, except in regions whose residuals are narrower than `residualWidth`.
    ZQV_VECTOR_INLINE Vector<T> offsetAt(Vector<T> regionWidth) const {
        return hn::IfThenElseZero(regionWidth == residualWidth, offset);
    }

    Vector<T> mode;
    Vector<T> residualWidth;
    Vector<T> base;
    Vector<T> offset;
    Vector<T> gradientX;
    Vector<T> gradientY;
    Subblock<T> residuals;  // In the order of the compressed stream, which adds `offset` to them.
};

template <class T>
struct Trial : Predictor<T> {
    PerRegion<T> widths;  // How many bits each residual of a region takes.
};

/// Returns `gradientX` * x + `gradientY` * y for the sample at each position (x, y) of a subblock.
template <class T>
ZQV_VECTOR_INLINE Subblock<T> slopes(Vector<T> gradientX, Vector<T> gradientY) {
    static constexpr auto kSampleOfLane = makeLanes<T>([](unsigned lane) { return lane / kMaxComponents; });
    const Vector<T> steps[] = {gradientX, gradientY, hn::ShiftLeft<1>(gradientX), hn::ShiftLeft<1>(gradientY),
                               hn::ShiftLeft<2>(gradientX)};
    Subblock<T> plane;
    plane[0] = hn::Zero(kTag<T>);
    const Vector<T>* step = steps;
    for (unsigned bit = 1; bit < kSamplesPerVector<T>; bit *= 2) {
        plane[0] += hn::IfThenElseZero(hn::TestBit(load(kSampleOfLane), splat<T>(bit)), *step++);
    }
    for (unsigned done = 1; done < plane.size(); done *= 2, ++step) {
        for (unsigned i = 0; i < done; ++i) {
            plane[done + i] = plane[i] + *step;
        }
    }
    return plane;
}

/// Copies the reference component of each sample to all of the sample's lanes, and keeps only the bits in `mask`.
template <class T>
ZQV_VECTOR_INLINE Vector<T> referenceOf(Vector<T> samples, unsigned referenceComponent, Vector<T> mask) {
    return shuffleBytes(samples, componentShuffle<T>(referenceComponent)) & mask;
}

template <class T>
struct CoveredLanes {
    CoveredLanes() = default;

    constexpr explicit CoveredLanes(Coverage coverage) {
        for (unsigned i = 0; i < samples.size(); ++i) {
            samples[i] = makeLanes<T>(
                [&](unsigned lane) { return -(coverage >> (i * kSamplesPerVector<T> + lane / kMaxComponents) & 1); });
        }
        for (unsigned i = 0; i < maxReductions.size(); ++i) {
            maxReductions[i] = makeLanes<T>([&](unsigned lane) {
                const unsigned region = i * kSamplesPerVector<T> + lane / kMaxComponents;
                return regionCoverage(coverage, region) != 0 ? lowOnes(kReductionBits<T>) : 0;
            });
        }
    }

    std::array<LaneArray<T>, kVectorsPerSubblock<T>> samples;  // All bits are set for samples inside the picture.
    /// The most bits by which a region's residuals can be narrower than `residualWidth`. 0 outside the picture.
    std::array<LaneArray<T>, kRegions / kSamplesPerVector<T>> maxReductions;
};

template <class T>
inline constexpr CoveredLanes<T> kAllLanesCovered(kFullCoverage);

/// Finds the predictor that takes the fewest bits for each component of a subblock. The first one tried wins a tie.
template <class T>
class PredictorSearch {
public:
    ZQV_VECTOR_INLINE PredictorSearch(const LaneFormat<T>& format, const Subblock<T>& samples, Coverage coverage,
                                      const CoveredLanes<T>& covered)
        : format_(format), covered_(covered) {
        const PixelFormatInfo& info = format.info;
        // Mode `Neighbor` predicts from the last sample of region 0, which must be inside the picture.
        const bool reachesRoot = regionCoverage(coverage, 0) == regionCoverage(kFullCoverage, 0);

        predictFromFirst(samples, best_);
        best_.gradientX = best_.gradientY = hn::Zero(kTag<T>);
        cost_ = measure(Mode::Base, best_);
        if (info.triesNeighbor && reachesRoot) {
            tryNeighbor(samples);
        }
        if (info.triesPlane && reachesRoot) {
            tryPlane(samples);
        }
        if (info.componentCount > 1) {
            tryDecorrelated(samples);
        }
    }

    const Trial<T>& best() const { return best_; }

    // The size of the compressed stream in bits, without the modes, widths and bases at its start.
    ZQV_VECTOR_INLINE unsigned bitCount() const { return sumOfComponents(cost_); }

    // Whether all samples are equal. `Flat` with `kDecorrelated` only means a constant difference between components.
    ZQV_VECTOR_INLINE bool isConstant() const { return !any(best_.mode != splat<T>(Mode::Flat)); }

private:
    static ZQV_VECTOR_INLINE void predictFromFirst(const Subblock<T>& samples, Trial<T>& trial) {
        trial.base = sampleAt<kFirstSample>(samples);
        ZQV_UNROLL
        for (unsigned i = 0; i < samples.size(); ++i) {
            trial.residuals[i] = samples[i] - trial.base;
        }
    }

    ZQV_VECTOR_INLINE void tryNeighbor(const Subblock<T>& samples) {
        Trial<T> trial;
        trial.base = sampleAt<kNeighborRoot>(samples);
        const Subblock<T> values = reorder<kNeighborSlots>(samples);
        const Subblock<T> predictions = reorder<kNeighborOfSlot>(samples);
        ZQV_UNROLL
        for (unsigned i = 0; i < samples.size(); ++i) {
            trial.residuals[i] = values[i] - predictions[i];
        }
        keepCheaper(trial, measure(Mode::Neighbor, trial));
    }

    ZQV_VECTOR_INLINE void tryPlane(const Subblock<T>& samples) {
        Trial<T> trial;
        predictFromFirst(samples, trial);
        // A slope that does not fit its field wraps. The residuals make up for that.
        const Vector<T> mask = load(format_.slopeMask);
        best_.gradientX = signExtend(sampleAt<Position{1, 0}>(trial.residuals) & mask, topBitOf(mask));
        best_.gradientY = signExtend(sampleAt<Position{0, 1}>(trial.residuals) & mask, topBitOf(mask));
        const Subblock<T> plane = slopes(best_.gradientX, best_.gradientY);
        ZQV_UNROLL
        for (unsigned i = 0; i < samples.size(); ++i) {
            trial.residuals[i] -= plane[i];
        }
        // If the bit count of residuals and slopes doesn't fit an 8-bit lane, it becomes 255. `Base` never takes that
        // many, so `Plane` isn't chosen then.
        const Vector<T> slopeBits = load(format_.compBits);
        keepCheaper(trial, hn::Min(measure(Mode::Plane, trial), hn::Not(slopeBits)) + slopeBits);
    }

    // Components without `decorrelatedMask` repeat the trial of mode `Base` here, which changes nothing.
    ZQV_VECTOR_INLINE void tryDecorrelated(const Subblock<T>& samples) {
        const Vector<T> mask = load(format_.decorrelatedMask);
        Subblock<T> differences;
        ZQV_UNROLL
        for (unsigned i = 0; i < samples.size(); ++i) {
            differences[i] = samples[i] - referenceOf(samples[i], format_.info.referenceComponent, mask);
        }
        Trial<T> trial;
        predictFromFirst(differences, trial);
        const Vector<T> cost = measure(Mode::Base, trial);
        trial.mode |= splat<T>(Mode::kDecorrelated);
        keepCheaper(trial, cost);
    }

    // The bit length of the result is the size of `value` in two's complement.
    static ZQV_VECTOR_INLINE Vector<T> signChanges(Vector<T> value) { return value ^ (value + value); }

    // Residuals are stored with as many bits as the range from `lowest` to `highest` needs. If they don't fit as they
    // are, an offset moves `lowest` to the lowest signed number of that width. Residuals from 5 to 8, for example, take
    // 2 bits with the offset -7.
    ZQV_VECTOR_INLINE void chooseWidthAndOffset(Vector<T> lowest, Vector<T> highest, Trial<T>& trial) const {
        const Vector<T> rangeLength = bitLength(highest - lowest);
        const Vector<T> rangeMask = lowLaneBits(rangeLength);
        const LaneMask<T> fits = isZero(hn::AndNot(rangeMask, signChanges(lowest) | signChanges(highest)));
        trial.residualWidth = subtractCounts(rangeLength, load(format_.unusedBits));
        trial.offset = hn::IfThenZeroElse(fits, hn::Not(hn::ShiftRight<1>(rangeMask)) - lowest);
    }

    // Sets the mode, widths and offset. Returns each component's bit count, without mode, width, base and slopes.
    ZQV_VECTOR_INLINE Vector<T> measure(Mode::Type type, Trial<T>& trial) const {
        // Residuals outside the picture become 0. That widens no range of residuals, as the first residual is always 0.
        ZQV_UNROLL
        for (unsigned i = 0; i < covered_.samples.size(); ++i) {
            trial.residuals[i] &= load(covered_.samples[i]);
        }
        const PerRegion<T> lowest = foldEachRegion<Fold::Min>(trial.residuals);
        const PerRegion<T> highest = foldEachRegion<Fold::Max>(trial.residuals);
        chooseWidthAndOffset(foldRegions<Fold::Min>(lowest), foldRegions<Fold::Max>(highest), trial);
        if (type == Mode::Plane) {  // A width of 0 would change the mode to `Flat`, which stores no slopes.
            trial.residualWidth = hn::Max(trial.residualWidth, splat<T>(1));
        }
        ZQV_UNROLL
        for (unsigned i = 0; i < trial.widths.size(); ++i) {
            const Vector<T> needed = format_.fieldWidth(signChanges(lowest[i]) | signChanges(highest[i]));
            const Vector<T> least = subtractCounts(trial.residualWidth, load(covered_.maxReductions[i]));
            trial.widths[i] = hn::Min(hn::Max(needed, least), trial.residualWidth);
        }

        const Vector<T> sumOfWidths = foldRegions<Fold::Sum>(trial.widths);
        const LaneMask<T> unreduced = sumOfWidths == hn::ShiftLeft<2>(trial.residualWidth);
        const LaneMask<T> centred = isZero(trial.offset);
        trial.mode = splat<T>(type) | hn::IfThenElseZero(isZero(trial.residualWidth), splat<T>(Mode::Flat)) |
                     hn::IfThenZeroElse(unreduced, splat<T>(Mode::kHasReductions)) |
                     hn::IfThenZeroElse(centred, splat<T>(Mode::kHasOffset));
        return hn::ShiftLeft<3>(sumOfWidths) - ofRegion<T>(trial.widths, 0) +
               hn::IfThenZeroElse(unreduced, splat<T>(kRegions * kReductionBits<T>)) +
               hn::IfThenZeroElse(centred, trial.residualWidth);
    }

    ZQV_VECTOR_INLINE void keepCheaper(const Trial<T>& trial, Vector<T> cost) {
        const Vector<T> lower = hn::Min(cost, cost_);
        const LaneMask<T> stays = lower == cost_;
        cost_ = lower;
        best_.mode = hn::IfThenElse(stays, best_.mode, trial.mode);
        best_.residualWidth = hn::IfThenElse(stays, best_.residualWidth, trial.residualWidth);
        best_.base = hn::IfThenElse(stays, best_.base, trial.base);
        best_.offset = hn::IfThenElse(stays, best_.offset, trial.offset);
        ZQV_UNROLL
        for (unsigned i = 0; i < trial.widths.size(); ++i) {
            best_.widths[i] = hn::IfThenElse(stays, best_.widths[i], trial.widths[i]);
        }
        ZQV_UNROLL
        for (unsigned i = 0; i < trial.residuals.size(); ++i) {
            best_.residuals[i] = hn::IfThenElse(stays, best_.residuals[i], trial.residuals[i]);
        }
    }

    const LaneFormat<T>& format_;
    const CoveredLanes<T>& covered_;
    Trial<T> best_;
    Vector<T> cost_;
};

/// For the components in `isNeighbor`, whose samples are predicted from adjacent ones, converts residuals to each
/// sample's difference from the base. That is a sum of at most four residuals, which takes two rounds of additions.
template <class T>
ZQV_VECTOR_INLINE void sumAlongTree(LaneMask<T> isNeighbor, Subblock<T>& residuals) {
    Subblock<T> sums = reorder<kNeighborSlots>(residuals);
    const Subblock<T> parents = reorder<kParents>(sums);
    ZQV_UNROLL
    for (unsigned i = 0; i < sums.size(); ++i) {
        sums[i] += parents[i];
    }
    const Subblock<T> grandparents = reorder<kGrandparents>(sums);
    ZQV_UNROLL
    for (unsigned i = 0; i < sums.size(); ++i) {
        residuals[i] = hn::IfThenElse(isNeighbor, sums[i] + grandparents[i], residuals[i]);
    }
}

/// Adds the reference component to the components in `mask`. Components in `inheritMask` are predicted from adjacent
/// samples. So what is added to one sample is also added to the samples that are predicted from it. Only needed for
/// streams that the driver's encoder never writes.
template <class T>
HWY_NOINLINE Subblock<T> restoreOneByOne(Subblock<T> samples, unsigned reference, Vector<T> mask,
                                         Vector<T> inheritMask) {
    // In this order, every sample comes after the adjacent one from which it is predicted.
    static constexpr uint8_t kColumns[] = {3, 4, 5, 6, 7, 2, 1, 0};
    static constexpr uint8_t kRows[] = {1, 2, 3, 0};
    const LaneArray<T> masks = lanesOf(mask);
    const LaneArray<T> inherits = lanesOf(inheritMask);
    PerComponent<T> values[kSubblockSamples];
    PerComponent<T> added[kSubblockSamples] = {};
    std::memcpy(values, samples.data(), sizeof values);
    for (const uint8_t x : kColumns) {
        for (const uint8_t y : kRows) {
            const Position position{x, y};
            const unsigned k = position.storedIndex();
            for (unsigned i = 0; i < kMaxComponents; ++i) {
                const unsigned c = (reference + i) % kMaxComponents;
                const T predicted = values[k][c];
                values[k][c] += added[position.getNeighbor().storedIndex()][c] & inherits[c];
                values[k][c] += values[k][reference] & masks[c];
                added[k][c] = values[k][c] - predicted;
            }
        }
    }
    std::memcpy(static_cast<void*>(samples.data()), values, sizeof values);
    return samples;
}

template <class T>
ZQV_VECTOR_INLINE void decompress(const LaneFormat<T>& format, const Predictor<T>& predictor, unsigned reference,
                                  Subblock<T>& samples) {
    const LaneMask<T> isNeighbor = predictor.isType(Mode::Neighbor);
    const LaneMask<T> isDecorrelated = predictor.has(Mode::kDecorrelated);
    Subblock<T> values = predictor.residuals;
    sumAlongTree(isNeighbor, values);
    if (any(predictor.isType(Mode::Plane))) {
        const Subblock<T> plane = slopes(predictor.gradientX, predictor.gradientY);
        ZQV_UNROLL
        for (unsigned i = 0; i < values.size(); ++i) {
            values[i] += plane[i];
        }
    }
    ZQV_UNROLL
    for (Vector<T>& vector : values) {
        vector += predictor.base;
    }

    const Vector<T> mask = hn::IfThenElseZero(isDecorrelated, load(format.valueMask));
    if (any(hn::And(isDecorrelated, hn::Or(isNeighbor, isComponent<T>(reference))))) {
        samples = restoreOneByOne(values, reference, mask, hn::VecFromMask(kTag<T>, isNeighbor));
        return;
    }
    ZQV_UNROLL
    for (unsigned i = 0; i < values.size(); ++i) {
        samples[i] = values[i] + referenceOf(values[i], reference, mask);
    }
}

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
