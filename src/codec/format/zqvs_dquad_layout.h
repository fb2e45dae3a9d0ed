// The layout of a quantised quarter of a lossy subblock, which has eight samples. First come the components' modes,
// which determine the widths of all other fields. Then come the components' minima, the indices of the samples that
// have these minima, padding, and codes for the other seven samples.
// The 8-bit samples 10 12 11 13 10 14 12 15, for example, can take 32 bits:
//   mode code 2 (3 bits), minimum 10 (8), index 0 (3), padding (4), codes 0 0 1 0 2 0 2 (2 each)
#pragma once

#include <atomic>

#include "codec/format/zqvs_lossy_format.h"

namespace ZQV::VantorCompressionGen2 {

using DQuadModes = PerComponent<uint8_t>;

/// Sets `modes` to the next combination of the components' modes. Returns false after the last.
bool nextModes(const LossyFormat& format, DQuadModes& modes);

/// The mode for a component whose coded values lie between `minimum` and `maximum`.
unsigned chooseDquadMode(const LossyFormat& format, unsigned component, uint32_t minimum, uint32_t maximum,
                         bool isSigned);
DQuadModes chooseDquadModes(const LossyFormat& format, const PerComponent<uint32_t>& minima,
                            const PerComponent<uint32_t>& maxima, bool isSigned);

/// How many bits each component can spare or, if negative, lacks: in `start` before the components share their bits,
/// and in `end` afterwards.
struct BitLevels {
    PerComponent<int> start{};
    PerComponent<int> end{};
};

BitLevels deriveLossyDQuadBitSharing(const LossyFormat& format, DQuadModes modes);

/// The widths of the fields in a quantised quarter of a subblock; 0 if a field is absent. Aligned for vector loads.
struct alignas(32) DQuadLayout {
    DQuadLayout() = default;
    DQuadLayout(const LossyFormat& format, DQuadModes modes);

    static DQuadLayout of(const LossyFormat& format, DQuadModes modes);

    PerComponent<uint8_t> baseShift{};  ///< How many low bits of the component's minimum are not stored.
    PerComponent<uint8_t> codeBits{};
    PerComponent<uint8_t> stepShift{};  ///< log2 of the quantisation step.
    PerComponent<uint8_t> rangeBits{};  ///< The most bits of a difference from the minimum before quantisation.
    PerComponent<uint8_t> subCodeBits{};
    PerComponent<uint8_t> anchorBits{};
    uint8_t slotBits = 0;
    uint8_t unusedSlotBits = 0;  ///< The number of unused bits behind the codes of each sample.
    uint8_t paddingBits = 0;
    bool isCoarserThanFallback = false;
    /// Set if a 2-bit component varies, but gets too few bits from the others for the quarter to be quantised.
    bool isInvalid = false;
};

/// All layouts that a quarter of a subblock can have in a lossy format. They are computed when first needed.
class DQuadLayouts {
public:
    explicit DQuadLayouts(const LossyFormat& format);

    size_t indexOf(DQuadModes modes) const {
        const size_t factor = format_.layoutTable->modes;
        return modes[0] + factor * (modes[1] + factor * (modes[2] + factor * modes[3]));
    }
    /// The layouts with the next indices follow the returned one in memory, up to the next index that is a multiple of
    /// `1 << layoutTable->rowBits`.
    const DQuadLayout* at(size_t index) const {
        const size_t row = index >> format_.layoutTable->rowBits;
        if (!isFilled_[row].load(std::memory_order_acquire)) [[unlikely]] {
            fill(row);
        }
        return layouts_ + index;
    }

private:
    void fill(size_t row) const;

    const LossyFormat& format_;
    DQuadLayout* layouts_;
    std::atomic<bool>* isFilled_;
};

inline DQuadLayout DQuadLayout::of(const LossyFormat& format, DQuadModes modes) {
    if (!format.layoutTable) {
        return {format, modes};
    }
    const DQuadLayouts layouts(format);
    return *layouts.at(layouts.indexOf(modes));
}

}  // namespace ZQV::VantorCompressionGen2
