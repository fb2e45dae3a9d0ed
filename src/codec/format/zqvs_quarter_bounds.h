// Where the fields of a lossy subblock's quarter can be, in any mode. Vector code skips the words in which a field can
// never be.
#pragma once

#include "codec/format/zqvs_lossy_format.h"

namespace ZQV::VantorCompressionGen2 {

class QuarterBounds {
public:
    /// Where a field can be, in bits from the start of a subblock's quarter.
    struct Places {
        int first, last;  ///< The first and last bit at which the field can start.
        int end;          ///< No bit of the field is here or beyond.
    };

    constexpr explicit QuarterBounds(const LossyFormat& format) : end_(static_cast<int>(8 * format.quarterBytes)) {
        int leastHead = 0;
        for (unsigned c = 0; c < format.componentCount; ++c) {
            const DQuadFamily& family = dquadFamily(format.family[c]);
            int least = kAnchorIndexBits + format.compBits[c];
            for (unsigned mode = 0; mode <= family.maxMode; ++mode) {
                const DQuadParams& params = dquadParams(format.family[c], mode);
                // The least width of the stored minimum. Unless that width is fixed, another component can get one of
                // its bits.
                const int base =
                    std::min<int>(params.baseBits + format.extraBits[c] - !params.baseWidthFixed, format.compBits[c]);
                least = std::min<int>(least, (family.storesBase(mode) ? base : 0) + family.subCodeBits(mode) +
                                                 (params.residualBits != 0 ? kAnchorIndexBits : 0));
            }
            leastHead += family.modeCodeBits + least;
            modeCodes_ += family.modeCodeBits;
            subCodes_ += family.subCodeBits(0);
            bases_ += format.compBits[c];
            anchors_ += kAnchorIndexBits;
            fallbackSample_ += format.compBits[c] - format.lossyFallBackInfo[c];
        }
        leastSlot_ = (end_ - anchors().end) / static_cast<int>(kDQuadSlots);
        mostSlot_ = (end_ - leastHead) / static_cast<int>(kDQuadSlots);
    }

    /// The most bits that one sample takes in a quarter of this format.
    constexpr int mostSlotBits() const { return std::max(mostSlot_, fallbackSample_); }
    constexpr Places bases() const { return {modeCodes_, modeCodes_ + subCodes_, modeCodes_ + subCodes_ + bases_}; }
    constexpr Places anchors() const { return {modeCodes_, bases().end, bases().end + anchors_}; }
    /// Where a quarter of a subblock can store its samples `n` to `n + count - 1`. Truncated samples are numbered from
    /// 0. Quantised ones are numbered from 1, as there are only seven: the smallest sample is stored as the minimum.
    constexpr Places samples(int n, int count = 1) const {
        constexpr int kSamples = kRegionSamples;
        return {std::min(end_ - (kSamples - n) * mostSlot_, n * fallbackSample_),
                std::max(end_ - (kSamples - n) * leastSlot_, n * fallbackSample_),
                std::max(end_ - (kSamples - n - count) * leastSlot_, (n + count) * fallbackSample_)};
    }

private:
    int end_, modeCodes_ = 0, subCodes_ = 0, bases_ = 0, anchors_ = 0;
    int fallbackSample_ = 0, leastSlot_ = 0, mostSlot_ = 0;
};

/// The most bits that one sample takes in any lossy format whose components have up to `componentBits` bits.
constexpr int mostSlotBits(unsigned componentBits) {
    int most = 0;
    for (const auto& formats : kLossyFormats.of) {
        for (const LossyFormat& format : formats) {
            if (format.quarterBytes != 0 && std::ranges::max(format.compBits) <= componentBits) {
                most = std::max(most, QuarterBounds(format).mostSlotBits());
            }
        }
    }
    return most;
}

}  // namespace ZQV::VantorCompressionGen2
