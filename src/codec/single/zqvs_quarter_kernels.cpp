#include "codec/single/zqvs_quarter_kernels.h"

#include "codec/format/zqvs_dquad_layout.h"
#include "codec/single/zqvs_vector_targets.h"
#include "support/zqvs_diagnostics.h"

// clang-format off
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "codec/single/zqvs_quarter_kernels.cpp"
#include <hwy/foreach_target.h>
#include "codec/single/zqvs_sample_vectors-inl.h"
#include "codec/single/zqvs_bit_stream-inl.h"
// clang-format on

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {

/// One sample, with a 32-bit lane for each component. This suits every pixel format.
using Sample = Vector<uint32_t>;
using Components = LaneMask<uint32_t>;
using Quarter = std::array<Sample, kRegionSamples>;
using ComponentType = eZQVTextureFormatComponentType;

ZQV_VECTOR_INLINE Sample toSample(const PerComponent<uint32_t>& values) {
    return hn::LoadU(kTag<uint32_t>, values.data());
}

ZQV_VECTOR_INLINE Sample toSample(const PerComponent<uint8_t>& values) {
    return hn::PromoteTo(kTag<uint32_t>, hn::LoadU(hn::FixedTag<uint8_t, kMaxComponents>(), values.data()));
}

ZQV_VECTOR_INLINE Sample maskOf(const PerComponent<uint8_t>& widths) {
    return lowLaneBits(toSample(widths));
}

ZQV_VECTOR_INLINE Sample baseMask(const LossyFormat& format, const DQuadLayout& layout) {
    return hn::AndNot(maskOf(layout.baseShift), toSample(format.maximum));
}

ZQV_VECTOR_INLINE Sample all(uint32_t value) {
    return splat<uint32_t>(value);
}

ZQV_VECTOR_INLINE Components isAtMost(Sample value, Sample limit) {
    return hn::Min(value, limit) == value;
}

/// The special bit patterns of half and single precision numbers.
struct FloatCodes {
    uint32_t sign;
    uint32_t infinity;
    uint32_t quietNan;
};
constexpr FloatCodes kHalfCodes{0x8000, 0x7C00, 0x7E00};
constexpr FloatCodes kSingleCodes{0x80000000, 0x7F800000, 0x7FC00000};

/// Flips the sign bit of signed values, so that unsigned comparisons work.
struct ValueCoding {
    ZQV_VECTOR_INLINE ValueCoding(const LossyFormat& format, ComponentType type)
        : maximum(toSample(format.maximum)),
          mergesLowest(type == ComponentType::Snorm),
          isSigned(mergesLowest || type == ComponentType::Sint),
          isFloat(type == ComponentType::Float) {
        zero = isSigned ? topBitOf(maximum) : all(0);
        if (isFloat && format.compBits[0] >= 16) {
            floatCodes = format.compBits[0] == 16 ? &kHalfCodes : &kSingleCodes;
        }
    }

    ZQV_VECTOR_INLINE Sample encode(Sample value) const {
        const Sample coded = value ^ zero;
        return mergesLowest ? hn::IfThenZeroElse(coded == all(1), coded) : coded;
    }

    Sample maximum;
    Sample zero;        // What encode() returns for the number 0.
    bool mergesLowest;  // Set if the two lowest values both mean -1.
    bool isSigned;
    bool isFloat;
    const FloatCodes* floatCodes = nullptr;
};

ZQV_VECTOR_INLINE Sample fallbackMask(const LossyFormat& format) {
    return hn::AndNot(maskOf(format.lossyFallBackInfo), toSample(format.maximum));
}

class QuarterEncoder {
public:
    // Samples outside the picture get the value of the first one, so that they affect neither minimum nor maximum.
    ZQV_VECTOR_INLINE QuarterEncoder(const LossyFormat& format, ComponentType type, const QuarterSamples& samples,
                                     uint8_t covered)
        : format_(format), coding_(format, type), covered_(covered) {
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegionSamples; ++i) {
            values_[i] = coding_.encode(toSample(samples[isCovered(i) ? i : 0]));
        }
        minimum_ = values_[0];
        Sample maximum = values_[0];
        ZQV_UNROLL
        for (const Sample& value : values_) {
            minimum_ = hn::Min(minimum_, value);
            maximum = hn::Max(maximum, value);
        }
        modes_ = chooseDquadModes(format_, lanesOf(minimum_), lanesOf(maximum), coding_.isSigned);
    }

    ZQV_VECTOR_INLINE DQuadLayout findLayout() const { return DQuadLayout::of(format_, modes_); }

    // Writes quantised samples, or returns false if that is impossible or less exact than to drop their low bits.
    ZQV_VECTOR_INLINE bool writeDQuad(const DQuadLayout& layout, BitWriter& writer) const {
        if (covered_ == 0 || layout.isCoarserThanFallback || layout.isInvalid ||
            (coding_.isFloat && !floatsSurviveQuantising())) {
            return false;
        }
        const Sample base = minimum_ & baseMask(format_, layout);
        const Sample anchorIndex = firstIndexOf(minimum_);
        writeModes(writer, layout, toSample(modes_), minimum_);
        writer.putSample(base, baseMask(format_, layout));
        writer.putSample(anchorIndex, maskOf(layout.anchorBits));
        writer.put(0, layout.paddingBits);
        writeSlots(writer, layout, quantise(layout, base), anchorIndex);
        return true;
    }

    ZQV_VECTOR_INLINE void writeFallback(BitWriter& writer) const {
        const Sample mask = fallbackMask(format_);
        for (unsigned i = 0; i < kRegionSamples; ++i) {
            writer.putSample(isCovered(i) ? values_[i] : all(0), mask);
        }
    }

private:
    bool isCovered(unsigned sample) const { return covered_ >> sample & 1; }

    // False if a sample is negative zero, infinite or NaN, and for all floating-point formats of fewer than 16 bits.
    ZQV_VECTOR_INLINE bool floatsSurviveQuantising() const {
        if (!coding_.floatCodes) {
            return false;
        }
        const Sample exponent = all(coding_.floatCodes->infinity);
        for (const Sample& value : values_) {
            if (any(hn::Or(value == all(coding_.floatCodes->sign), (value & exponent) == exponent))) {
                return false;
            }
        }
        return true;
    }

    // Modes up to `modeCodeBias` are all written as code 0, followed by a sub-code that tells them apart. With
    // `hasAllOnesConstant`, sub-code 1 means that all samples have the component's maximum.
    ZQV_VECTOR_INLINE void writeModes(BitWriter& writer, const DQuadLayout& layout, Sample modes,
                                      Sample minimum) const {
        const Sample skipped = all(dquadFamily(format_.family[0]).hasAllOnesConstant);
        writer.putSample(subtractCounts(modes, toSample(format_.modeCodeBias)), toSample(format_.modeCodeMask));
        writer.putSample(modes + hn::IfThenZeroElse(isZero(modes | minimum), skipped), maskOf(layout.subCodeBits));
    }

    ZQV_VECTOR_INLINE Sample firstIndexOf(Sample value) const {
        Sample index = all(0);
        ZQV_UNROLL
        for (unsigned i = kRegionSamples; i-- > 0;) {
            index = hn::IfThenElse(values_[i] == value, all(i), index);
        }
        return index;
    }

    // Most codes are decoded to the middle of their step. With steps of 4, the value 12 is as far from code 2, which
    // becomes 10, as from code 3, which becomes 14. Such values get the even code. But 0 and the format's lowest value
    // are decoded exactly. So 0 always keeps its own code. A value one step above 0 or the lowest value also keeps its
    // code, as the next lower code would be a whole step off.
    ZQV_VECTOR_INLINE Quarter quantise(const DQuadLayout& layout, Sample base) const {
        const Sample shift = toSample(layout.stepShift);
        const Sample step = all(1) << shift;
        const Sample tieMask = hn::IfThenZeroElse(isZero(shift), step + step - all(1));
        const Sample topCode = maskOf(layout.codeBits);
        // If `base` is 0, code 0 is decoded to exactly 0, so the value `step` must keep code 1. With any other `base`,
        // no value needs this exception. Then `aboveLowest` is `base`, which has code 0 in any case.
        const Sample aboveLowest = hn::IfThenElse(isZero(base), step, base);
        Quarter codes;
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegionSamples; ++i) {
            const Sample value = values_[i];
            Components keepsOdd = value == aboveLowest;
            if (coding_.isSigned) {
                keepsOdd = hn::Or(keepsOdd, hn::Or(value == coding_.zero, value == coding_.zero + step));
            }
            const Components roundsDown = hn::AndNot(keepsOdd, ((value - base) & tieMask) == step);
            // As a number, the mask is -1 in lanes that round down.
            const Sample code = ((value - base) >> shift) + hn::VecFromMask(kTag<uint32_t>, roundsDown);
            codes[i] =
                isCovered(i) ? hn::IfThenElse(value == coding_.maximum, topCode, hn::Min(code, topCode)) : all(0);
        }
        return codes;
    }

    // Each component leaves out the code of its minimum, which is at `anchorIndex`.
    static ZQV_VECTOR_INLINE void writeSlots(BitWriter& writer, const DQuadLayout& layout, const Quarter& codes,
                                             Sample anchorIndex) {
        const uint64_t lowMask = low64(maskOf(layout.codeBits));
        const uint64_t highMask = high64(maskOf(layout.codeBits));
        const size_t lowCount = hwy::PopCount(lowMask);
        const unsigned slotBits = layout.slotBits;
        ZQV_UNROLL
        for (unsigned slot = 0; slot < kDQuadSlots; ++slot) {
            const Sample fields = hn::IfThenElse(isAtMost(anchorIndex, all(slot)), codes[slot + 1], codes[slot]);
            writer.put(packBits(low64(fields), lowMask) | packBits(high64(fields), highMask) << lowCount, slotBits);
        }
    }

    const LossyFormat& format_;
    ValueCoding coding_;
    uint8_t covered_;
    Quarter values_;
    Sample minimum_;
    DQuadModes modes_;
};

/// Encodes a subblock's four quarters side by side, to hide the latencies of choosing modes and loading layouts.
uint8_t encodeQuarters(const LossyFormat& format, ComponentType type, const SubblockQuarters& quarters,
                       Coverage coverage, uint8_t* data) {
    const auto encoderOf = [&](unsigned q) HWY_ATTR {
        return QuarterEncoder(format, type, quarters[q], regionCoverage(coverage, q));
    };
    const QuarterEncoder encoders[] = {encoderOf(0), encoderOf(1), encoderOf(2), encoderOf(3)};
    const DQuadLayout layouts[] = {encoders[0].findLayout(), encoders[1].findLayout(), encoders[2].findLayout(),
                                   encoders[3].findLayout()};
    uint8_t bytes[kRegions * kMaxQuarterBytes + kStreamSlackBytes];
    std::memset(bytes, 0, format.subblockBytes());
    uint8_t fallbacks = 0;
    for (unsigned q = 0; q < kRegions; ++q) {
        BitWriter writer(bytes + q * format.quarterBytes);  // Bytes written behind the quarter are zeros.
        if (!encoders[q].writeDQuad(layouts[q], writer)) {
            encoders[q].writeFallback(writer);
            fallbacks |= 1 << q;
        }
        writer.finish();
    }
    std::memcpy(data, bytes, format.subblockBytes());
    return fallbacks;
}

/// The fields of a quantised quarter. `codes` also has an element for the minimum, whose code is not stored.
struct DQuadFields {
    Sample base;
    Sample anchorIndex;  // The index of the minimum, or `kRegionSamples` for a component without codes.
    Quarter codes;
};

/// Reads a quarter's modes. For components that store no base, sets `constants` to the base that the mode implies.
ZQV_VECTOR_INLINE DQuadModes readModes(const LossyFormat& format, BitReader& reader,
                                       PerComponent<uint32_t>& constants) {
    const LaneArray<uint32_t> modeCodes = lanesOf(reader.takeSample(toSample(format.modeCodeMask)));
    DQuadModes modes{};
    for (unsigned c = 0; c < format.componentCount; ++c) {
        const DQuadFamily& family = dquadFamily(format.family[c]);
        const auto subCode =
            static_cast<uint32_t>(reader.take(family.hasSubCode() && modeCodes[c] == 0 ? kModeSubCodeBits : 0));
        const DQuadModeData data = getDquadModeData(family, {modeCodes[c], subCode});
        modes[c] = data.mode;
        constants[c] = data.isAllOnes ? format.maximum[c] : 0;
    }
    return modes;
}

ZQV_VECTOR_INLINE DQuadFields readFields(const LossyFormat& format, const DQuadLayout& layout, BitReader& reader,
                                         Sample constants) {
    DQuadFields fields;
    const Sample codeMask = maskOf(layout.codeBits);
    fields.base = reader.takeSample(baseMask(format, layout)) | constants;
    fields.anchorIndex =
        hn::IfThenElse(isZero(codeMask), all(kRegionSamples), reader.takeSample(maskOf(layout.anchorBits)));
    reader.skip(layout.paddingBits);
    Sample previous = all(0);
    ZQV_UNROLL
    for (unsigned slot = 0; slot < kDQuadSlots; ++slot) {
        const Sample codes = reader.takeSample(codeMask);
        reader.skip(layout.unusedSlotBits);
        fields.codes[slot] = hn::IfThenElse(isAtMost(fields.anchorIndex, all(slot)), previous, codes);
        previous = codes;
    }
    fields.codes.back() = previous;
    return fields;
}

/// Quantising must not turn a finite number into an infinity or a NaN, or change its sign.
ZQV_VECTOR_INLINE Sample moveOffSpecialFloats(Sample value, const FloatCodes& codes) {
    const Sample sign = value & all(codes.sign);
    const Components isInfinite =
        isAtMost((value ^ sign) - all(codes.infinity), all(codes.quietNan - codes.infinity - 1));
    const Components isPositiveNan = isAtMost(value - all(codes.quietNan), all(codes.sign - codes.quietNan - 1));
    return hn::IfThenElse(isInfinite, sign | all(codes.infinity - 1),
                          hn::IfThenElse(isPositiveNan, all(codes.sign), value));
}

/// Computes samples from their quantised codes. A code stands for the middle of its quantising step, but 0 and the
/// component's lowest and highest value are restored exactly.
ZQV_VECTOR_INLINE void rebuild(const ValueCoding& coding, const DQuadLayout& layout, const DQuadFields& fields,
                               QuarterSamples& samples) {
    const Sample base = fields.base;
    const Sample shift = toSample(layout.stepShift);
    const Sample topCode = maskOf(layout.codeBits);
    const Sample headroom = coding.maximum - base;
    const Sample halfStep = hn::IfThenZeroElse(isZero(topCode), hn::ShiftRight<1>(all(1) << shift));
    const Sample halfBaseStep = hn::ShiftRight<1>(all(1) << toSample(layout.baseShift));
    const Sample aboveBaseAtAnchor = hn::IfThenZeroElse(isZero(base), hn::Min(halfStep, halfBaseStep));
    const Components reachesMaximum = hn::AndNot(isZero(topCode), isAtMost(headroom, maskOf(layout.rangeBits)));
    const Components reachesZero = isAtMost(base, coding.zero);
    const Sample zeroCode = (coding.zero - base) >> shift;

    ZQV_UNROLL
    for (unsigned i = 0; i < kRegionSamples; ++i) {
        const Sample code = fields.codes[i];
        const Components isAnchor = fields.anchorIndex == all(i);
        Sample aboveBase = hn::IfThenZeroElse(isZero(code | base), hn::Min((code << shift) + halfStep, headroom));
        aboveBase = hn::IfThenElse(hn::And(reachesMaximum, code == topCode), headroom, aboveBase);
        Sample value = base + hn::IfThenElse(isAnchor, aboveBaseAtAnchor, aboveBase);
        if (coding.floatCodes) {
            value = moveOffSpecialFloats(value, *coding.floatCodes);
        }
        if (coding.isSigned) {
            const Components isSignedZero = hn::Or(hn::And(isAnchor, base == coding.zero),
                                                   hn::AndNot(isAnchor, hn::And(reachesZero, code == zeroCode)));
            value = hn::IfThenZeroElse(isSignedZero, value ^ coding.zero);
        }
        hn::StoreU(value, kTag<uint32_t>, samples[i].data());
    }
}

void warnOfInvalidQuarter(const LossyFormat& format, DQuadModes modes) {
    const BitLevels levels = deriveLossyDQuadBitSharing(format, modes);
    printNotice("lossy decompress dquad warning: invalid 2-bit region (mode[3]=%d end_level[3]=%d start_level[3]=%d\n",
                modes.back(), levels.end.back(), levels.start.back());
}

void decodeDQuad(const LossyFormat& format, ComponentType type, std::span<const uint8_t> data,
                 QuarterSamples& samples) {
    const ReadableBytes bytes(data, format.quarterBytes);
    BitReader reader(bytes.data());
    PerComponent<uint32_t> constants{};
    const DQuadModes modes = readModes(format, reader, constants);
    const DQuadLayout layout = DQuadLayout::of(format, modes);
    if (layout.isInvalid) {
        warnOfInvalidQuarter(format, modes);
    }
    rebuild(ValueCoding(format, type), layout, readFields(format, layout, reader, toSample(constants)), samples);
}

/// Decodes samples that were stored without their low bits. Floating-point numbers get zeros in place of these. Other
/// numbers are decoded to about the middle of the values that they can stand for, but 0 and the component's lowest and
/// highest value are restored exactly.
void decodeFallback(const LossyFormat& format, ComponentType type, std::span<const uint8_t> data,
                    QuarterSamples& samples) {
    const ReadableBytes bytes(data, format.quarterBytes);
    BitReader reader(bytes.data());
    const ValueCoding coding(format, type);
    const Sample mask = fallbackMask(format);
    const Sample dropped = toSample(format.lossyFallBackInfo);
    const Sample half = hn::ShiftRight<1>(all(1) << dropped);
    for (PerComponent<uint32_t>& sample : samples) {
        const Sample kept = reader.takeSample(mask);
        const Sample middle = kept + half - hn::Min((kept >> dropped) & all(1), half);
        const Sample rounded = hn::IfThenElse(hn::Or(isZero(kept), kept == coding.zero), kept,
                                              hn::IfThenElse(kept == mask, coding.maximum, middle));
        hn::StoreU((coding.isFloat ? kept : rounded) ^ coding.zero, kTag<uint32_t>, sample.data());
    }
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace ZQV::VantorCompressionGen2 {

HWY_EXPORT(encodeQuarters);
HWY_EXPORT(decodeDQuad);
HWY_EXPORT(decodeFallback);

uint8_t compressLossyCompressedSubblockDQuad(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                             const SubblockQuarters& quarters, Coverage coverage, uint8_t* data) {
    return HWY_DYNAMIC_DISPATCH(encodeQuarters)(format, type, quarters, coverage, data);
}

void decompressLossyCompressedSubblockDQuad(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                            std::span<const uint8_t> data, QuarterSamples& samples) {
    HWY_DYNAMIC_DISPATCH(decodeDQuad)(format, type, data, samples);
}

void decompressLossyCompressedSubblockFallback(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                               std::span<const uint8_t> data, QuarterSamples& samples) {
    HWY_DYNAMIC_DISPATCH(decodeFallback)(format, type, data, samples);
}

}  // namespace ZQV::VantorCompressionGen2
#endif
