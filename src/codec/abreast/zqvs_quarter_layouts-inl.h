// How the quarters of lossy subblocks are laid out, for `QuarterReader` and `QuarterWriter`.

#include "codec/format/zqvs_dquad_layout.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// How many quarters of lossy subblocks are coded at once. Each uses one word of a vector.
inline constexpr unsigned kQuarters = kVectorBytes / sizeof(Word);

/// Joins the lanes of each sample as the digits of a number, the first one lowest.
template <unsigned kBase>
HWY_INLINE V joinDigits(V digits) {
    return joinLanes<kBase, kBase * kBase, kBase>(digits);
}

/// How quarters of lossy subblocks store the components of `kClass`.
template <CodecClass kClass>
struct QuarterComponents {
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    static constexpr unsigned kCount = kInfo.componentCount;
    static constexpr unsigned kFamilyBits = kInfo.compBits[0];
    static constexpr const auto& kFormats = kLossyFormats.of[toUnderlying(kClass)];
    static constexpr DQuadFmtId kFamilyId = kFormats[0].family[0];
    static constexpr const DQuadFamily& kFamily = dquadFamily(kFamilyId);
    static constexpr unsigned kModes = kFormats[0].layoutTable->modes;
    static constexpr bool kHasOneRow = kModes * kModes * kModes * kModes <= 1u << kFormats[0].layoutTable->rowBits;

    static constexpr bool isTwoBits(unsigned c) { return kInfo.compBits[c] == 2; }
    static constexpr bool kHasTwoBits = isTwoBits(3);

    /// `value` for each component, or `ofTwoBits` for 2-bit ones. 0 for components that the class lacks.
    static constexpr Lanes<Lane> ofFamily(unsigned value, unsigned ofTwoBits = 0) {
        return makePerComponent([=](unsigned c) { return c >= kCount ? 0 : isTwoBits(c) ? ofTwoBits : value; });
    }

    static constexpr auto kBits = makePerComponent([](unsigned c) { return kInfo.compBits[c]; });
    static constexpr auto kSignedZero = makePerComponent([](unsigned c) { return 1u << kInfo.compBits[c] >> 1; });

    static constexpr PerComponent<uint8_t> kModeCodeBits = [] {
        PerComponent<uint8_t> bits{};
        for (unsigned c = 0; c < kCount; ++c) {
            bits[c] = dquadFamily(kFormats[0].family[c]).modeCodeBits;
        }
        return bits;
    }();
    static constexpr unsigned kModeCodesEnd = sumOf(kModeCodeBits);
};

/// How many low bits each component loses if a quarter of a lossy subblock stores truncated samples.
HWY_INLINE V droppedBits(const LossyFormat& format) {
    const V bits = set<uint32_t>(loadUnaligned<uint32_t>(format.lossyFallBackInfo.data()));
    return sizeof(Lane) == 1 ? bits : interleaveLower<uint8_t>(bits, zeros());
}

struct QuarterLayouts {
    V baseShift, codeBits, rangeBits, stepShift;
};

template <CodecClass kClass>
class LayoutFinder {
public:
    explicit LayoutFinder(const LossyFormat& format) : layouts_(format), first_(layouts_.at(0)) {}

    /// Finds the layouts of subblocks' quarters, from the components' modes and the layouts' indices in `DQuadLayouts`.
    HWY_INLINE QuarterLayouts find(V mode, const V& indices) const {
        static_assert(offsetof(DQuadLayout, baseShift) == 0 && offsetof(DQuadLayout, codeBits) == 4);
        QuarterLayouts layouts;
        const auto load = [&](unsigned from) HWY_ATTR {
            return load64([&](unsigned block, unsigned i) HWY_ATTR {
                const auto index = static_cast<uint32_t>(wordOf(indices, kWordsOfBlock * block + from + i));
                return reinterpret_cast<const uint8_t*>(Components::kHasOneRow ? first_ + index : layouts_.at(index));
            });
        };
        const V first = load(0);
        if constexpr (sizeof(Lane) == 1) {
            const V second = load(2);
            layouts.baseShift = even32(first, second);
            layouts.codeBits = odd32(first, second);
        } else {
            layouts.baseShift = lookUp(first, kWidenFrom<0>);
            layouts.codeBits = lookUp(first, kWidenFrom<4>);
        }
        if constexpr (Components::kFamilyBits == 16) {
            layouts.rangeBits = add<Lane>(mode, Components::ofFamily(1));
        } else {
            constexpr unsigned kOfTwoBits = 14;
            static constexpr auto kFirst = Components::ofFamily(0, kOfTwoBits);
            static constexpr auto kRangeBits = make<uint8_t>([](unsigned i) {
                return i % 16 > kOfTwoBits ? 2 : floorLog2(dquadParams(Components::kFamilyId, i % 16).rangeBound);
            });
            layouts.rangeBits = lookUp(kRangeBits, add<Lane>(mode, kFirst));
        }
        layouts.stepShift = subtractSaturated<Lane>(layouts.rangeBits, layouts.codeBits);
        return layouts;
    }

private:
    using Components = QuarterComponents<kClass>;

    /// Indices for `lookUp` that take four bytes of every 64 bits, from byte `kFirst` on, and widen each to 16 bits.
    template <unsigned kFirst>
    static constexpr auto kWidenFrom =
        make<uint8_t>([](unsigned i) { return i % 2 ? 0x80 : i / 8 % 2 * 8 + i % 8 / 2 + kFirst; });

    DQuadLayouts layouts_;
    const DQuadLayout* first_;
};

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
