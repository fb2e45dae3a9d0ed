// The bit stream of a losslessly compressed subblock. docs/compression.md has an example.
//   head: the components' prediction modes, their residual widths, padding, their base values
//   optional fields: how much narrower each 4 x 2 region's residuals are, offsets that are added to residuals, slopes
//   residuals, sample by sample

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// A mask of the field that says, for each 4 x 2 region, how many bits narrower than `residualWidth` its residuals are.
template <class T>
ZQV_VECTOR_INLINE Vector<T> reductionsMask(const Predictor<T>& predictor) {
    return hn::IfThenElseZero(predictor.has(Mode::kHasReductions), splat<T>(lowOnes(kRegions * kReductionBits<T>)));
}

template <class T>
ZQV_VECTOR_INLINE Vector<T> offsetWidth(const Predictor<T>& predictor) {
    return hn::IfThenElseZero(predictor.has(Mode::kHasOffset), predictor.residualWidth);
}

/// Clears the first sample in a subblock's first vector, since the stream has no residual for that sample.
template <class T>
ZQV_VECTOR_INLINE Vector<T> withoutAnchor(Vector<T> first) {
    return hn::IfThenZeroElse(hn::FirstN(kTag<T>, kMaxComponents), first);
}

/// Writes the stream and returns the subblock's header. `bytes` is the stream's size.
template <class T>
ZQV_VECTOR_INLINE uint8_t writeLosslessStream(const LaneFormat<T>& format, const Trial<T>& predictor, size_t bytes,
                                              uint8_t* stream) {
    BitWriter writer(stream);
    writer.putSample(predictor.mode, load(format.modeMask));
    writer.putSample(subtractCounts(predictor.residualWidth, splat<T>(1)), load(format.widthCodeMask));
    writer.put(0, format.info.paddingBits);
    writer.putSample(predictor.base, load(format.valueMask));

    Vector<T> reductions = hn::Zero(kTag<T>);
    ZQV_UNROLL
    for (unsigned i = 1; i <= kRegions; ++i) {
        reductions = hn::ShiftLeft<kReductionBits<T>>(reductions) |
                     (predictor.residualWidth - ofRegion<T>(predictor.widths, kRegions - i));
    }
    writer.putSample(reductions, reductionsMask(predictor));
    writer.putSample(predictor.offset, format.fieldMask(offsetWidth(predictor)));
    if (format.info.triesPlane) {  // Only set for pixels with one component, so there is one pair of slopes.
        const Vector<T> mask = hn::IfThenElseZero(predictor.isType(Mode::Plane), load(format.slopeMask));
        writer.putSample(predictor.gradientX, mask);
        writer.putSample(predictor.gradientY, mask);
    }

    PerRegion<T> masks, offsets;
    ZQV_UNROLL
    for (unsigned i = 0; i < masks.size(); ++i) {
        masks[i] = format.fieldMask(predictor.widths[i]);
        offsets[i] = predictor.offsetAt(predictor.widths[i]);
    }
    ZQV_UNROLL
    for (unsigned region = 0; region < kRegions; ++region) {
        const Vector<T> mask = ofRegion<T>(masks, region);
        const Vector<T> offset = ofRegion<T>(offsets, region);
#pragma GCC unroll 2
        for (unsigned i = region * kVectorsPerRegion<T>; i < (region + 1) * kVectorsPerRegion<T>; ++i) {
            writer.putVector(predictor.residuals[i] + offset, i == 0 ? withoutAnchor(mask) : mask);
        }
    }
    writer.finish();
    const unsigned modeInHeader = hn::GetLane(predictor.mode) << (8 - format.info.headerModeBits);
    return static_cast<uint8_t>(modeInHeader | format.info.sizeCode(bytes));
}

inline constexpr size_t kMaxBytesBeforeResiduals = 64;

template <class T>
class LosslessStreamReader {
public:
    LosslessStreamReader(const LaneFormat<T>& format, const uint8_t* stream) : format_(format), reader_(stream) {}

    // Returns false for a damaged stream.
    ZQV_VECTOR_INLINE bool read(uint8_t header, Subblock<T>& samples) {
        readHead(header);
        if (!readReductions()) {
            return false;
        }
        predictor_.offset = takeFields<false>(offsetWidth(predictor_));
        readSlopes();
        const Vector<T> sumOfWidths = widths_[0] + widths_[1] + widths_[2] + widths_[3];
        const size_t bits = reader_.position() + sumOfComponents(hn::ShiftLeft<3>(sumOfWidths) - widths_[0]);
        // Must come before the residuals are read: in a damaged stream, they could lie beyond the readable memory.
        if (format_.info.bytesForBits(bits) != format_.info.losslessBytes(header)) {
            return false;
        }
        readResiduals();
        const unsigned reference = settleReference();
        decompress(format_, predictor_, reference, samples);
        return true;
    }

private:
    ZQV_VECTOR_INLINE void readHead(uint8_t header) {
        const Vector<T> fromHeader = splat<T>(header >> (8 - format_.info.headerModeBits));
        predictor_.mode = reader_.takeSample(load(format_.modeMask)) | (fromHeader & load(format_.headerModeMask));
        const Vector<T> width = reader_.takeSample(load(format_.widthCodeMask)) + splat<T>(1);
        const LaneMask<T> isFlat = hn::Or(predictor_.isType(Mode::Flat), isZero(load(format_.compBits)));
        predictor_.residualWidth = hn::IfThenZeroElse(isFlat, width);
        hasOverlongFields_ = any(hn::Not(isZero(subtractCounts(predictor_.residualWidth, load(format_.compBits)))));
        reader_.skip(format_.info.paddingBits);
        predictor_.base = reader_.takeSample(load(format_.valueMask));
    }

    // Returns false if a region's residuals would have a negative width.
    ZQV_VECTOR_INLINE bool readReductions() {
        Vector<T> reductions = reader_.takeSample(reductionsMask(predictor_));
        Vector<T> excess = hn::Zero(kTag<T>);
        ZQV_UNROLL
        for (Vector<T>& width : widths_) {
            const Vector<T> reduction = reductions & splat<T>(lowOnes(kReductionBits<T>));
            reductions = hn::ShiftRight<kReductionBits<T>>(reductions);
            excess |= subtractCounts(reduction, predictor_.residualWidth);
            width = predictor_.residualWidth - reduction;
        }
        return !any(hn::Not(isZero(excess)));
    }

    ZQV_VECTOR_INLINE void readSlopes() {
        predictor_.gradientX = predictor_.gradientY = hn::Zero(kTag<T>);
        const LaneMask<T> isPlane = predictor_.isType(Mode::Plane);
        if (!any(isPlane)) {
            return;
        }
        for (unsigned c = 0; c < format_.info.componentCount; ++c) {
            const Vector<T> mask = hn::IfThenElseZero(hn::And(isPlane, isComponent<T>(c)), load(format_.slopeMask));
            predictor_.gradientX |= signExtend(reader_.takeSample(mask), topBitOf(mask));
            predictor_.gradientY |= signExtend(reader_.takeSample(mask), topBitOf(mask));
        }
    }

    ZQV_VECTOR_INLINE void readResiduals() {
        ZQV_UNROLL
        for (unsigned region = 0; region < kRegions; ++region) {
            const Vector<T> width = widths_[region];
            const Vector<T> offset = predictor_.offsetAt(width);
#pragma GCC unroll 2
            for (unsigned i = region * kVectorsPerRegion<T>; i < (region + 1) * kVectorsPerRegion<T>; ++i) {
                predictor_.residuals[i] = takeFields<true>(i == 0 ? withoutAnchor(width) : width) - offset;
            }
        }
        predictor_.residuals[0] = withoutAnchor(predictor_.residuals[0]);
    }

    // Reads signed fields of `width` bits, for a whole vector or for one sample.
    template <bool kWholeVector>
    ZQV_VECTOR_INLINE Vector<T> takeFields(Vector<T> width) {
        const Vector<T> mask = format_.fieldMask(width);
        if (HWY_LIKELY(!hasOverlongFields_)) {
            return signExtend(kWholeVector ? reader_.takeVector(mask) : reader_.takeSample(mask), topBitOf(mask));
        }
        BitReader reader = reader_;
        const Vector<T> fields = takeOverlong(format_, reader, width, kWholeVector ? kSamplesPerVector<T> : 1);
        reader_ = reader;
        return signExtend(kWholeVector ? fields : repeatSample(fields, 0), topBitOf(mask));
    }

    // Reads fields that are wider than their component. Only their low bits count. Our encoder writes none.
    static HWY_NOINLINE Vector<T> takeOverlong(const LaneFormat<T>& format, BitReader& reader, Vector<T> width,
                                               unsigned samples) {
        const LaneArray<T> widths = lanesOf(width);
        LaneArray<T> fields{};
        for (unsigned lane = 0; lane < samples * kMaxComponents; ++lane) {
            fields[lane] = static_cast<T>(reader.take(widths[lane]) << format.unusedBits[lane]);
        }
        return load(fields);
    }

    // Returns the reference, from which all components with the flag `kDecorrelated` are predicted. Usually, this is
    // `referenceComponent`. But in formats with `movesReference`, this component can have the flag itself. Then the
    // next component is the reference, and its flag tells whether `referenceComponent` is predicted from it.
    ZQV_VECTOR_INLINE unsigned settleReference() {
        const unsigned reference = format_.info.referenceComponent;
        const Vector<T> flags = predictor_.mode & splat<T>(Mode::kDecorrelated);
        if (!format_.info.movesReference || lanesOf(flags)[reference] == 0) {
            return reference;
        }
        const Vector<T> taken = shuffleBytes(flags, componentShuffle<T>(reference + 1));
        const Vector<T> moved = hn::IfThenElse(isComponent<T>(reference), taken, flags);
        predictor_.mode ^= flags ^ hn::IfThenZeroElse(isComponent<T>(reference + 1), moved);
        return reference + 1;
    }

    const LaneFormat<T>& format_;
    BitReader reader_;
    Predictor<T> predictor_;
    std::array<Vector<T>, kRegions> widths_;
    bool hasOverlongFields_ = false;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
