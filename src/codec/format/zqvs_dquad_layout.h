// The layout of a quantised quarter of a lossy subblock: the components' modes, which determine the widths of all other
// fields, then their minima, the indices of the samples with these, padding, and codes for the other seven samples.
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

/// How many bits each component can spare or, if negative, lacks: before and after components shared their bits.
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
    /// Behind the returned layout are those with the next indices, up to a multiple of `1 << layoutTable->rowBits`.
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
