// Reads the lossless streams of classes with sixteen-bit lanes. A sample may have 64 bits there, so a region at a time
// becomes a vector of its own.
#pragma once

#include "codec/wide/zqvs_wide_reader.h"
#include "codec/wide/zqvs_wide_writer.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// One in each of a sample's lanes.
inline constexpr uint64_t kEachLane = 0x0001000100010001;

constexpr unsigned sumOfLanes(uint64_t sample) {
    return sample * kEachLane >> 48;
}

/// The low bits of each lane, as many as its component's field has.
constexpr uint64_t laneFieldBits(const PerComponent<uint8_t>& widths) {
    uint64_t bits = 0;
    for (unsigned c = 0; c < kMaxComponents; ++c) {
        bits |= uint64_t{lowOnes(widths[c])} << c * kLaneBits<uint16_t>;
    }
    return bits;
}

/// Eight samples of `sampleBits` each from a bit on, a lane for each component. `fieldsAt` says where in a sample their
/// fields start; above a field there is what follows it.
HWY_INLINE Wide<uint16_t> takeSamples(Wide<uint8_t> bytes, unsigned firstBit, unsigned sampleBits, uint64_t fieldsAt) {
    static constexpr auto kSample = makeTable<uint16_t>([](unsigned i) { return i / kMaxComponents; });
    static constexpr auto kByteOfWord = makeTable<uint8_t>([](unsigned i) { return i % 8; });
    static constexpr auto kUpperBytes = makeTable<uint8_t>([](unsigned i) { return i % 2 * 8; });
    const auto inBothBytes = splat<uint16_t>(0x0101);
    const Wide<uint16_t> bit = load(kSample) * splat<uint16_t>(sampleBits) + splat<uint16_t>(firstBit);
    const Wide<uint8_t> byte = as<uint8_t>(hn::ShiftRight<3>(bit) * inBothBytes) + load(kByteOfWord);
    const auto words = as<uint64_t>(permute(bytes, byte));
    const Wide<uint16_t> position =
        ((bit & splat<uint16_t>(7)) + as<uint16_t>(splat<uint64_t>(fieldsAt))) * inBothBytes;
    return as<uint16_t>(bitsAt(as<uint8_t>(position) + load(kUpperBytes), words));
}

template <CodecClass kClass>
    requires(sizeof(LaneOf<kClass>) == 2)
class StreamFields<kClass> {
public:
    template <class Layout>
    HWY_INLINE unsigned read(const Layout& group, const uint8_t* headers) {
        unsigned valid = 0;
        for (unsigned i = 0; i < kGroupSubblocks; ++i) {
            const unsigned size = group.losslessBytes[i];
            valid |= (size != 0 && readOne(front_[i], group.dataOf(i), size, headers[i])) << i;
        }
        return valid;
    }

    template <class Layout>
    HWY_INLINE WideSubblock<uint16_t> decompress(unsigned subblock, const Layout& group) const {
        const uint8_t* stream = group.dataOf(subblock);
        const unsigned size = group.losslessBytes[subblock];
        const Front& front = front_[subblock];
        std::array<Wide<uint16_t>, kRegions> regions;
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegions; ++i) {
            const uint64_t widths = front.regionWidths[i];
            const uint64_t fieldsAt =
                widths * (kEachLane & ~uint64_t{1});  // the sums of the widths before each component
            const unsigned start = front.starts[i];
            regions[i] =
                takeSamples(loadFirst(stream + start / 8, size - start / 8), start % 8, sumOfLanes(widths), fieldsAt);
        }
        // Each quarter of a region's vector belongs into the region's quarter of another.
        const auto bySlot = transposeQuarters(regions.data());

        static constexpr auto kRegionOfWord = makeTable<uint64_t>([](unsigned i) { return i * kRegions / 8; });
        const hn::Vec256<uint64_t> regionWidths = hn::Load(hn::Full256<uint64_t>(), front.regionWidths);
        const auto width =
            as<uint16_t>(permute(Wide<uint64_t>{_mm512_castsi256_si512(regionWidths.raw)}, load(kRegionOfWord)));
        const Wide<uint16_t> mask = fieldMask<kClass>(width), sign = signOf(mask);
        const Wide<uint16_t> offsetSign = signOf(as<uint16_t>(splat<uint64_t>(front.offsetMask)));
        const Wide<uint16_t> offset = (as<uint16_t>(splat<uint64_t>(front.offset)) ^ offsetSign) - offsetSign;
        const auto isReduced = width != as<uint16_t>(splat<uint64_t>(front.width));
        const Wide<uint16_t> excess = sign + hn::IfThenZeroElse(isReduced, offset);
        WideSubblock<uint16_t> residuals;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<uint16_t>; ++i) {
            const Wide<uint16_t> field = kFillsLanes<kClass> ? bySlot[i] : bySlot[i] << load(kUnusedBits<kClass>);
            residuals[i] = ((field & mask) ^ sign) - excess;
        }
        residuals[0] = withoutFirst(residuals[0]);
        return rebuildSamples<kClass>(residuals, as<uint16_t>(splat<uint64_t>(front.modes)),
                                      as<uint16_t>(splat<uint64_t>(front.base)), front.slopes);
    }

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    /// Of a sample, so that any 64 bits from a whole byte on hold it.
    static constexpr unsigned kMostSampleBits = 57;

    /// What a stream holds before its residuals. A lane is a component's.
    struct Front {
        uint64_t modes;
        uint64_t width;
        uint64_t base;
        uint64_t offset;      ///< As a field
        uint64_t offsetMask;  ///< The field's bits
        unsigned slopes = 0;
        alignas(32) uint64_t regionWidths[kRegions];
        unsigned starts[kRegions];  ///< In bits
    };

    struct FieldReader {
        HWY_INLINE uint64_t take(uint64_t mask) {
            const unsigned shift = position % 8;
            uint64_t field = loadUnaligned<uint64_t>(bytes + position / 8) >> shift;
            if constexpr (sumOf(kInfo.compBits) > kMostSampleBits) {
                field |= loadUnaligned<uint64_t>(bytes + position / 8 + 1) << (8 - shift);
            }
            position += std::popcount(mask);
            return _pdep_u64(field, mask);
        }

        const uint8_t* bytes;
        unsigned position = 0;
    };

    /// False if the stream is damaged, or has something that no encoder here writes.
    static HWY_INLINE bool readOne(Front& front, const uint8_t* data, unsigned size, uint8_t header) {
        // Whole words are read, which may reach beyond a short stream.
        constexpr unsigned kReach = (kInfo.headBits + kMaxComponents * 8 + 2 * sumOf(kInfo.compBits)) / 8 + 9;
        alignas(kWideBytes) uint8_t copy[kWideBytes];
        if (size < kReach) {
            hn::Store(loadFirst(data, size), kWide<uint8_t>, copy);
            data = copy;
        }
        FieldReader reader{data};
        const uint64_t modeBits = reader.take(lowBits(sumOf(kInfo.modeBits) - kInfo.headerModeBits));
        const uint64_t modes = _pdep_u64(modeBits << kInfo.headerModeBits | header >> (8 - kInfo.headerModeBits),
                                         laneFieldBits(kInfo.modeBits)) |
                               kAbsentModes;
        const uint64_t isFlat = modes & modes >> 1 & kEachLane;
        const uint64_t widthCodes = reader.take(laneFieldBits(kInfo.widthCodeBits));
        const uint64_t width = (widthCodes + kEachLane) & ~(isFlat * 0xFFFF);
        reader.position += kInfo.paddingBits;
        front.modes = modes;
        front.width = width;
        front.base = reader.take(kValueBits<kClass>);
        const uint64_t reductions = reader.take((modes / Mode::kHasReductions & kEachLane) * 0xFF);
        const uint64_t fieldBits = hn::GetLane(as<uint64_t>(fieldMask<kClass>(as<uint16_t>(splat<uint64_t>(width)))));
        front.offsetMask = fieldBits & (modes / Mode::kHasOffset & kEachLane) * 0xFFFF;
        front.offset = reader.take(front.offsetMask);
        if constexpr (kInfo.triesPlane) {
            const bool isPlane = (modes & Mode::kTypeMask) == Mode::Plane;
            front.slopes = reader.take(isPlane ? lowBits(kInfo.compBits[0]) : 0);
        }

        // No lane may fall below zero, which would take its top bit away.
        constexpr uint64_t kTopBits = kEachLane << 15;
        uint64_t isPositive = (laneValues(kInfo.compBits) | kTopBits) - width;
        unsigned position = reader.position, mostBits = 0;
        for (unsigned i = 0; i < kRegions; ++i) {
            const uint64_t regionWidth = (width | kTopBits) - (reductions >> 2 * i & 3 * kEachLane);
            isPositive &= regionWidth;
            front.regionWidths[i] = regionWidth & ~kTopBits;
            const unsigned sampleBits = sumOfLanes(front.regionWidths[i]);
            position -= i == 0 ? sampleBits : 0;  // the anchor has no residual, but would come first
            front.starts[i] = position;
            position += kRegionSamples * sampleBits;
            mostBits = std::max(mostBits, sampleBits);
        }
        return (isPositive & kTopBits) == kTopBits && mostBits <= kMostSampleBits && !isRare(modes) &&
               kInfo.bytesForBits(position) == size;
    }

    static HWY_INLINE bool isRare(uint64_t modes) {
        constexpr uint64_t kNeverTried = [] {
            PerComponent<uint8_t> flags{};
            for (unsigned c = 0; c < kMaxComponents; ++c) {
                flags[c] = kInfo.triesDecorrelated[c] ? 0 : Mode::kDecorrelated;
            }
            return laneValues(flags);
        }();
        const uint64_t isNeighbor = modes & ~(modes >> 1) & kEachLane, isPlane = modes >> 1 & ~modes & kEachLane;
        const uint64_t isOddDifference = (modes & kNeverTried) | (modes / Mode::kDecorrelated & isNeighbor);
        return (isOddDifference | (kInfo.triesPlane ? 0 : isPlane)) != 0;
    }

    /// `mask` has the bits of a field without gaps.
    static HWY_INLINE Wide<uint16_t> signOf(Wide<uint16_t> mask) { return hn::AndNot(hn::ShiftRight<1>(mask), mask); }

    static constexpr uint64_t laneValues(const PerComponent<uint8_t>& values) {
        return values[0] | uint64_t{values[1]} << 16 | uint64_t{values[2]} << 32 | uint64_t{values[3]} << 48;
    }
    static constexpr uint64_t kAbsentModes = [] {
        uint64_t modes = 0;
        for (unsigned c = kInfo.componentCount; c < kMaxComponents; ++c) {
            modes |= uint64_t{Mode::Flat} << c * kLaneBits<uint16_t>;
        }
        return modes;
    }();

    Front front_[kGroupSubblocks];
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
