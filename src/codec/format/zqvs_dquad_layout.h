// The layout of a DQuad quarter, which depends on its modes. A quarter contains mode codes, sub-codes, bases, anchor
// indices, padding, and seven slots with one code for each component.
#pragma once

#include <atomic>

#include "codec/format/zqvs_lossy_format.h"

namespace ZQV::VantorCompressionGen2 {

using DQuadModes = PerComponent<uint8_t>;

/// Steps through all combinations of modes, from all zeros. Returns false after the last.
bool nextModes(const LossyFormat& format, DQuadModes& modes);

/// The mode for a component whose coded values lie between `minimum` and `maximum`.
unsigned chooseDquadMode(const LossyFormat& format, unsigned component, uint32_t minimum, uint32_t maximum,
                         bool isSigned);
DQuadModes chooseDquadModes(const LossyFormat& format, const PerComponent<uint32_t>& minima,
                            const PerComponent<uint32_t>& maxima, bool isSigned);

/// The spare bits of each component before and after bit sharing.
struct BitLevels {
    PerComponent<int> start{};
    PerComponent<int> end{};
};

BitLevels deriveLossyDQuadBitSharing(const LossyFormat& format, DQuadModes modes);

/// The widths of a quarter's fields; 0 if a field is absent. Aligned for vector loads.
struct alignas(32) DQuadLayout {
    DQuadLayout() = default;
    DQuadLayout(const LossyFormat& format, DQuadModes modes);

    /// Looks the layout up if the format has a table.
    static DQuadLayout of(const LossyFormat& format, DQuadModes modes);

    PerComponent<uint8_t> baseShift{};  ///< The low bits of the base that are not stored.
    PerComponent<uint8_t> codeBits{};
    PerComponent<uint8_t> stepShift{};  ///< Codes count steps of 2 to this power.
    PerComponent<uint8_t> rangeBits{};  ///< The mode is for differences from the base of up to this many bits.
    PerComponent<uint8_t> subCodeBits{};
    PerComponent<uint8_t> anchorBits{};
    uint8_t slotBits = 0;
    uint8_t unusedSlotBits = 0;  ///< The bits of a slot behind its codes.
    uint8_t paddingBits = 0;
    bool isCoarserThanFallback = false;
    /// Set if a 2-bit component varies, but gains fewer than two bits from the others. Only the modes are stored then.
    bool isInvalid = false;
};

/// The layouts of a format with a layout table.
class DQuadLayouts {
public:
    explicit DQuadLayouts(const LossyFormat& format);

    size_t indexOf(DQuadModes modes) const {
        const size_t factor = format_.layoutTable->modes;
        return modes[0] + factor * (modes[1] + factor * (modes[2] + factor * modes[3]));
    }
    /// The rest of the layout's row follows it in memory.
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
