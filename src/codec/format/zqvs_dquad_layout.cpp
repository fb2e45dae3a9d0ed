/*
 * Turns the range of a component's values into a mode, and a set of modes into the field widths of
 * a quarter. The chosen mode depends on the range and on the low bits that the stored minimum will
 * lack. For a layout, the constructor first balances spare bits between the components, then
 * converts gains and losses into widths, and finally splits the remaining bits into seven slots.
 * Layouts depend only on format and modes, so they are kept in static arrays that all threads
 * share. A lock guards the filling of a row, and an atomic flag publishes it.
 */
#include "codec/format/zqvs_dquad_layout.h"

#include <bit>
#include <mutex>

#include "platform/system/fork.h"

namespace ZQV::VantorCompressionGen2 {
namespace {

/// The lowest mode with which a component can have values from `minimum` to `maximum`.
unsigned computeDquadMode(DQuadFmtId id, uint32_t minimum, uint32_t maximum) {
    // The number of bits that the largest difference needs. 8-bit values from 10 to 15 differ by
    // at most 5, so the length is 3 and the mode 4, whose `rangeBound` is 8.
    const int length = std::bit_width(maximum - minimum);
    const DQuadFamily& family = dquadFamily(id);
    const bool reachesTop = maximum == lowOnes(family.componentBits);
    // Equal samples need no codes. Mode 0 does not even store the minimum, so it can only stand
    // for 0 or, in some families, for the highest value.
    if (length == 0 && family.hasSubCode()) {
        return minimum == 0 || (reachesTop && family.hasAllOnesConstant) ? 0 : 1;
    }
    switch (id) {
        case DQuadFmtId::Bits8: return length + 1;
        case DQuadFmtId::Bits10: return std::max(length - 1, 2);
        case DQuadFmtId::Bits12: return std::max(length - 2, 2);
        case DQuadFmtId::Bits16: return length == 1 && reachesTop ? 1 : std::max(length - 1, 0);
        // Each mode of this family covers two more bits than the one before, so lengths 3 and 4
        // both give mode 1.
        case DQuadFmtId::Bits32: return std::max(length - 1, 0) / 2;
        case DQuadFmtId::Bits2: break;
    }
    return length != 0;
}

/// Gives all spare bits of component `giver` to component `taker`, unless both have the same mode.
void giveSpareBits(const DQuadModes& modes, unsigned giver, unsigned taker, BitLevels& levels) {
    if (modes[giver] == modes[taker] || levels.start[giver] <= 0) {
        return;
    }
    levels.end[giver] = 0;
    levels.end[taker] += levels.start[giver];
}

/// Sorts the components by mode, lowest first. The order of equal modes is part of the format.
PerComponent<unsigned> rankByMode(const DQuadModes& modes) {
    // If all modes are equal, this starts with 1 as highest and 0 as lowest, and the result is 0,
    // 2, 3, 1. The comparisons in the loop are strict, so later components do not displace equal
    // ones.
    unsigned highest = modes[1] >= modes[0] ? 1 : 0;
    unsigned lowest = 1 - highest;
    for (unsigned c = 2; c < kMaxComponents; ++c) {
        highest = modes[c] > modes[highest] ? c : highest;
        lowest = modes[c] < modes[lowest] ? c : lowest;
    }
    constexpr PerComponent<uint8_t> kFirstChoice{1, 2, 0, 1};
    constexpr PerComponent<uint8_t> kSecondChoice{2, 0, 1, 2};
    const unsigned third = kFirstChoice[highest] != lowest ? kFirstChoice[highest] : kSecondChoice[highest];
    // As 0 ^ 1 ^ 2 ^ 3 is 0, combining three different indices gives the missing one.
    const unsigned fourth = lowest ^ highest ^ third;
    if (modes[third] > modes[fourth]) {
        return {lowest, fourth, third, highest};
    }
    return {lowest, third, fourth, highest};
}

/// Lets components give their spare bits to others with the same or a higher mode. These rules are part of the format.
void shareFourWays(const DQuadModes& modes, BitLevels& levels) {
    const auto [lowest, low, high, highest] = rankByMode(modes);
    const PerComponent<int>& spare = levels.start;
    PerComponent<int>& end = levels.end;
    const bool lowestIsTiny = modes[lowest] <= 1;
    const int giversSpread = modes[high] - modes[lowest];
    const int fromLowPair = spare[lowest] + spare[low];

    if (lowestIsTiny && modes[highest] - modes[low] <= 1) {
        // The other three are nearly equal, so they split the bits, and higher modes get the
        // remainder: 3 spare bits become 1, 1 and 1, but 2 become 0, 1 and 1.
        end[lowest] = 0;
        end[low] += spare[lowest] / 3;
        end[high] += (spare[lowest] + 1) / 3;
        end[highest] += (spare[lowest] + 2) / 3;
    } else if (lowestIsTiny && modes[highest] - modes[high] <= 1) {
        end[lowest] = 0;
        // A component that lacks bits keeps its deficit and gives nothing. With 8-bit modes 0, 2,
        // 7 and 7, the levels 3, 1, -2 and -2 all become 0.
        end[low] = std::min(spare[low], 0);
        end[high] += (fromLowPair - end[low]) / 2;
        end[highest] += (fromLowPair - end[low] + 1) / 2;
    } else if (spare[high] > 0 && giversSpread <= 2 && spare[highest] <= (giversSpread == 2 ? -2 : -1)) {
        constexpr int kEnoughFromTwo = 6;
        // Three components support the highest one, but the third keeps its bits if the lower two
        // give enough. 8-bit modes 2, 3, 4 and 8 have levels 1, 1, 1 and -3, which all become 0.
        end[lowest] = end[low] = 0;
        end[high] = fromLowPair >= kEnoughFromTwo ? spare[high] : 0;
        end[highest] += fromLowPair + spare[high] - end[high];
    } else if (modes[lowest] != 0 && spare[lowest] > 0 && spare[low] > 0 && spare[high] >= 0 && spare[highest] <= -2) {
        end[lowest] = end[low] = 0;
        end[highest] += fromLowPair;
    } else {
        giveSpareBits(modes, lowest, highest, levels);
        giveSpareBits(modes, low, high, levels);
    }
}

struct FieldWidths {
    int base = 0;
    int code = 0;
};

FieldWidths widthsAfterSharing(const DQuadParams& params, int componentBits, int extraBits, int gained) {
    // Bits up to `freeGiveBits` come from room that the component's fields do not use. In the mode
    // table, `spareBits` exceeds that by at most 1, so fields shrink by one bit at most.
    const bool gaveTooMuch = -gained > params.freeGiveBits;
    // A gained bit lengthens the minimum and each of the seven codes, so it takes 8 bits of the
    // quarter unless a width is capped below.
    const int added = extraBits + std::max(gained, 0);
    const int base = params.baseBits + added - (gaveTooMuch && !params.baseWidthFixed);
    const int code = params.residualBits == 0 ? 0 : params.residualBits + added - gaveTooMuch;
    return {std::min(base, componentBits), std::min(code, componentBits)};
}

}  // namespace

bool nextModes(const LossyFormat& format, DQuadModes& modes) {
    // Counts like an odometer whose fastest digit is component 0, so indices of layouts ascend.
    // After the last combination, all modes are 0 again.
    for (unsigned c = 0; c < format.componentCount; ++c) {
        if (++modes[c] <= dquadFamily(format.family[c]).maxMode) {
            return true;
        }
        modes[c] = 0;
    }
    return false;
}

/// Returns the lowest mode whose range spans the values or, if necessary, the next mode. The stored minimum lacks its
/// low bits, so differences from it can exceed the range. An excess of up to 2 is clamped. But signed values that span
/// 0 are never clamped, as 0 must be restored exactly.
unsigned chooseDquadMode(const LossyFormat& format, unsigned component, uint32_t minimum, uint32_t maximum,
                         bool isSigned) {
    constexpr int kTolerance = 2;
    const DQuadFamily& family = dquadFamily(format.family[component]);
    const unsigned mode = computeDquadMode(format.family[component], minimum, maximum);
    const DQuadParams& params = dquadParams(format.family[component], mode);
    const uint32_t zero = uint32_t{1} << (family.componentBits - 1);
    const bool straddlesZero = isSigned && minimum < zero && zero <= maximum && !params.baseWidthFixed;

    // How many bits of the minimum are stored. If signed values span 0, this leaves out one bit that another component
    // may take: differences from the minimum are then larger, and must not be clamped.
    const int baseBits = params.baseBits + format.extraBits[component] - (straddlesZero && format.componentCount > 1);
    const int lost = minimum & lowOnes(std::max(family.componentBits - baseBits, 0));
    const uint64_t range = maximum - minimum;
    // With 8-bit values from 39 to 69 and 5 stored bits, the range is 30 and the minimum loses 7.
    // Less the tolerance, that widens the range to 35, which no longer fits mode 6, so mode 7 is
    // taken.
    const uint64_t widened = range + std::max(lost - (straddlesZero ? 0 : kTolerance), 0);
    const bool isTested = straddlesZero | (mode >= family.firstShortBaseMode);
    const bool raise = isTested & ((widened ^ range) > range);  // The widened range needs one more bit.
    return std::min<unsigned>(mode + raise, family.maxMode);
}

[[gnu::flatten]] DQuadModes chooseDquadModes(const LossyFormat& format, const PerComponent<uint32_t>& minima,
                                             const PerComponent<uint32_t>& maxima, bool isSigned) {
    const auto modeOf = [&](unsigned c) -> uint8_t {
        // Absent components must have mode 0 to add nothing to the layout's index.
        return c < format.componentCount ? chooseDquadMode(format, c, minima[c], maxima[c], isSigned) : 0;
    };
    return {modeOf(0), modeOf(1), modeOf(2), modeOf(3)};
}

BitLevels deriveLossyDQuadBitSharing(const LossyFormat& format, DQuadModes modes) {
    // When components share their spare bits, 2-bit ones count as 10-bit ones: mode 0 as mode 5, and mode 1 as mode 8.
    constexpr uint8_t kStandInModes[] = {5, 8};
    BitLevels levels;
    for (unsigned c = 0; c < format.componentCount; ++c) {
        const bool standsIn = format.family[c] == DQuadFmtId::Bits2;
        // The sharing rules compare modes as well as spare bits, so both are replaced, but only in
        // this function's copy.
        modes[c] = standsIn ? kStandInModes[modes[c]] : modes[c];
        levels.start[c] = levels.end[c] =
            dquadParams(standsIn ? DQuadFmtId::Bits10 : format.family[c], modes[c]).spareBits;
    }
    if (format.componentCount == kMaxComponents) {
        shareFourWays(modes, levels);
    } else if (format.componentCount == 2) {
        const unsigned lower = modes[1] < modes[0];
        giveSpareBits(modes, lower, 1 - lower, levels);
    }
    return levels;
}

DQuadLayout::DQuadLayout(const LossyFormat& format, DQuadModes modes) {
    const BitLevels levels = deriveLossyDQuadBitSharing(format, modes);
    // The codes of a varying 2-bit component stay 2 bits wide whatever it gains, so the others
    // must free that room. If invalid, all widths below remain 0.
    isInvalid =
        format.family.back() == DQuadFmtId::Bits2 && modes.back() != 0 && levels.end.back() - levels.start.back() < 2;

    unsigned usedBits = 0;
    unsigned allCodeBits = 0;
    for (unsigned c = 0; c < format.componentCount; ++c) {
        const DQuadFamily& family = dquadFamily(format.family[c]);
        const DQuadParams& params = dquadParams(format.family[c], modes[c]);
        FieldWidths widths;
        if (!isInvalid && family.storesBase(modes[c])) {
            widths =
                widthsAfterSharing(params, format.compBits[c], format.extraBits[c], levels.end[c] - levels.start[c]);
        }
        subCodeBits[c] = family.subCodeBits(modes[c]);
        baseShift[c] = format.compBits[c] - widths.base;
        anchorBits[c] = widths.code != 0 ? kAnchorIndexBits : 0;
        codeBits[c] = widths.code;
        rangeBits[c] = floorLog2(params.rangeBound);
        stepShift[c] = floorLog2(params.rangeBound >> widths.code);
        // One such component is enough. An 8-bit one in mode 9 with 3-bit codes has steps of 256
        // >> 3 = 32, so its shift of 5 exceeds a fallback that drops 4 bits.
        isCoarserThanFallback |= stepShift[c] > format.lossyFallBackInfo[c];
        usedBits += family.modeCodeBits + subCodeBits[c] + widths.base + anchorBits[c];
        allCodeBits += widths.code;
    }
    const auto leftBits = static_cast<unsigned>(8 * format.quarterBytes - usedBits);
    // Each slot holds one sample's codes for all components. In 32 bits, a mode code of 3, a
    // minimum of 8 and an index of 3 leave 18: seven slots of 2, and 4 bits of padding.
    slotBits = leftBits / kDQuadSlots;
    paddingBits = leftBits % kDQuadSlots;
    unusedSlotBits = slotBits - allCodeBits;
}

DQuadLayouts::DQuadLayouts(const LossyFormat& format) : format_(format) {
    // All instances share these arrays, in which each format has its own section. The format must
    // have a `layoutTable` and outlive this object, which keeps a reference to it.
    static constinit DQuadLayout layouts[kLossyFormats.behindLastTable.firstLayout];
    static constinit std::atomic<bool> isFilled[kLossyFormats.behindLastTable.firstRow];
    layouts_ = layouts + format.layoutTable->firstLayout;
    isFilled_ = isFilled + format.layoutTable->firstRow;
}

void DQuadLayouts::fill(size_t row) const {
    struct OneAtATime : nyxel::sys::ProcessLock<std::mutex> {};
    const std::lock_guard lock(nyxel::sys::onlyOne<OneAtATime>());
    // Another thread may have filled the row while this one waited for the lock.
    if (isFilled_[row].load(std::memory_order_relaxed)) {
        return;
    }
    const unsigned rowBits = format_.layoutTable->rowBits;
    DQuadModes modes{};
    // Splits the row's first index into modes. With 16 modes and 8 row bits, row 3 starts at index
    // 768, which gives modes 0, 0, 3, 0.
    for (size_t rest = row << rowBits; uint8_t& mode : modes) {
        mode = rest % format_.layoutTable->modes;
        rest /= format_.layoutTable->modes;
    }
    do {
        // Indices with a digit above the family's `maxMode` are skipped and keep their default
        // layout.
        layouts_[indexOf(modes)] = {format_, modes};
    } while (nextModes(format_, modes) && indexOf(modes) >> rowBits == row);
    // Must come after all layouts are written: it pairs with the acquiring load in `at`, which
    // reads them without the lock.
    isFilled_[row].store(true, std::memory_order_release);
}

}  // namespace ZQV::VantorCompressionGen2
