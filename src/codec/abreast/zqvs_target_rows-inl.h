// Writes the samples of eight subblocks to the caller's rows of pixels.

#include "codec/single/zqvs_single_coder.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

inline constexpr unsigned kGroupSubblocks = 8;

struct Region {
    unsigned subblock, region;
};

template <CodecClass kClass>
class TargetRows {
public:
    HWY_INLINE TargetRows(const Macroblock& macroblock, const SubblockNumbering& numbering, unsigned first,
                          uint8_t* rows, size_t stride)
        : samplesPerPixel(macroblock.samples),
          toLower(samplesPerPixel == 4 ? 4 * kSampleBytes : stride),
          macroblock_(macroblock),
          numbering_(numbering),
          first_(first),
          rows_(rows),
          stride_(stride) {
        const size_t column = (samplesPerPixel == 4 ? 8 : 4) * kSampleBytes;
        const size_t row = (samplesPerPixel == 4 ? 1 : 2) * stride;
        regions_[0] = rows;
        regions_[1] = rows + (samplesPerPixel == 2 ? column : row);
        regions_[2] = rows + (samplesPerPixel == 2 ? row : column);
        regions_[3] = rows + column + row;
        // In every `SubblockOrder`, each bit of a subblock's index moves it right or down. So offsets add up: that of
        // subblock 5 is the sum of those of subblocks 4 and 1.
        const Macroblock::Grid grid = macroblock.grid(stride);
        const auto offsetOf = [&](unsigned i) {
            const Position position = macroblock.positions[i];
            return (position.x | position.y) * (position.x != 0 ? grid.columnBytes : grid.rowBytes);
        };
        subblocks_[0] = offsetOf(first);
        ZQV_UNROLL
        for (unsigned bit = 1; bit < kGroupSubblocks; bit *= 2) {
            const size_t added = offsetOf(bit);
            ZQV_UNROLL
            for (unsigned i = 0; i < bit; ++i) {
                subblocks_[bit + i] = subblocks_[i] + added;
            }
        }
    }

    /// Writes each 128-bit block of `samples` to the subblock's region that `regionOf` returns for it. Samples are in
    /// stored order, with each component in the low bits of its lane.
    template <class RegionOf>
    HWY_INLINE void write(const V (&samples)[kRegionVectors], RegionOf regionOf) const {
        if constexpr (kSampleBytes == 8) {
            writePieces(samples[0], samples[hasRuns() ? 2 : 1], regionOf);
            writePieces(samples[hasRuns() ? 1 : 2], samples[3], regionOf, 16);
        } else if constexpr (kSampleBytes == 4) {
            const V first = narrow(samples, 0), last = narrow(samples, kRegionVectors / 2);
            if (hasRuns()) {
                writePieces(first, last, regionOf);
            } else {
                writePieces(interleaveLower<uint64_t>(first, last), interleaveUpper<uint64_t>(first, last), regionOf);
            }
        } else {
            // Without `hasRuns()`, pairs of samples alternate between the upper and the lower pixel row.
            static constexpr auto kUpper = make<uint8_t>([](unsigned i) { return i % 4 + i / 4 % 2 * 8; });
            static constexpr auto kLower = make<uint8_t>([](unsigned i) { return i % 4 + i / 4 % 2 * 8 + 4; });
            static constexpr auto kHalf = make<uint8_t>([](unsigned i) { return i % 8 + 8; });
            const V pairs = narrowTo16(narrow(samples, 0), narrow(samples, kRegionVectors / 2));
            V upper = hasRuns() ? pairs : lookUp(pairs, kUpper), lower = lookUp(pairs, hasRuns() ? kHalf : kLower);
            if constexpr (kSampleBytes == 1) {
                static constexpr auto kEvenBytes = make<uint8_t>([](unsigned i) { return i % 8 * 2; });
                upper = lookUp(upper, kEvenBytes);
                lower = lookUp(lower, kEvenBytes);
            }
            writePieces<4 * kSampleBytes>(upper, lower, regionOf);
        }
    }

    /// Whether four successive stored samples are adjacent in a pixel row. If not, they form two rows of two.
    bool hasRuns() const { return samplesPerPixel != 1; }
    /// Writes `kBytes` bytes of each 128-bit block in `upper` and `lower` to the two pixel rows of the block's region.
    template <size_t kBytes = 16, class RegionOf>
    HWY_INLINE void writePieces(V upper, V lower, RegionOf regionOf, size_t offset = 0) const {
        ZQV_UNROLL
        for (unsigned block = 0; block < kBlocks; ++block) {
            const Region to = regionOf(block);
            uint8_t* const data = regions_[to.region] + subblocks_[to.subblock] + offset;
            const Block upperHalf = blockOf(upper, block), lowerHalf = blockOf(lower, block);
            std::memcpy(data, &upperHalf, kBytes);
            std::memcpy(data + toLower, &lowerHalf, kBytes);
        }
    }

    /// Writes one region of each of `kAbreast` subblocks, from subblock `first` on. Each vector in `samples` has one
    /// sample of every subblock. If pixel rows continue in the next region, `before` can keep samples until that region
    /// is written.
    HWY_INLINE void write(unsigned first, unsigned region, V* samples, V* before) const {
        if (!hasRuns()) {
            std::swap(samples[2], samples[4]);
            std::swap(samples[3], samples[5]);
        }
        // Joins as many samples as fit a word. Components that the class lacks are 0.
        constexpr unsigned kPerWord = sizeof(Word) / kSampleBytes, kWords = kRegionSamples / kPerWord;
        if constexpr (kClass == CodecClass::RGB10A2) {
            ZQV_UNROLL
            for (unsigned i = 0; i < kRegionSamples; ++i) {
                const V pairs = join16(samples[i], set<uint32_t>(1 << 10 << 16 | 1));
                samples[i] = bitOr(pairs, shiftRight<uint64_t, 12>(oddEven<uint32_t>(pairs, zeros())));
            }
        }
        if constexpr (kPerWord > 1) {
            ZQV_UNROLL
            for (unsigned i = 0; i < kRegionSamples; i += 2) {
                using One = hwy::UnsignedFromSize<kSampleBytes>;
                using Two = hwy::UnsignedFromSize<2 * kSampleBytes>;
                samples[i / 2] = oddEven<One>(shiftLeft<Two, 8 * kSampleBytes>(samples[i + 1]), samples[i]);
            }
        }
        ZQV_UNROLL
        for (unsigned i = 0; kPerWord > 2 && i < kRegionSamples / 2; i += 2) {
            samples[i / 2] = oddEven<HalfWord>(shiftLeft<Word, kWordBits / 2>(samples[i + 1]), samples[i]);
        }
        if (writeJoined<kSampleBytes>(*this, region, samples, before)) {
            return;
        }
        ZQV_UNROLL
        for (unsigned i = 0; i < kWords; i += kWordsOfBlock) {
            transposeWords(samples + i);
        }
        constexpr size_t kPieceBytes = 4 * kSampleBytes;
        uint8_t* const sides[] = {regions_[region], regions_[(region + kRegions / kSides) % kRegions]};
        const size_t toLower = this->toLower;
        ZQV_UNROLL
        for (unsigned i = 0; i < kAbreast; ++i) {
            const size_t subblock = subblocks_[numbering_[first + i]];
            ZQV_UNROLL
            for (unsigned side = 0; side < kSides; ++side) {
                uint8_t *const upper = sides[side] + subblock, *const lower = upper + toLower;
                ZQV_UNROLL
                for (size_t k = 0; k < 2 * kPieceBytes; k += 16) {
                    const Block bytes =
                        blockOf(samples[k / 16 * kWordsOfBlock + i % kWordsOfBlock], i / kWordsOfBlock * kSides + side);
                    if constexpr (kPieceBytes >= 16) {
                        storeBlock((k < kPieceBytes ? upper : lower) + k % kPieceBytes, bytes);
                    } else {
                        std::memcpy(upper, &bytes, kPieceBytes);
                        std::memcpy(lower, reinterpret_cast<const uint8_t*>(&bytes) + kPieceBytes, kPieceBytes);
                    }
                }
            }
        }
    }

    /// The address of a subblock's region in the caller's rows. `number` is the subblock's place in vectors.
    HWY_INLINE uint8_t* at(unsigned number, unsigned region) const {
        return regions_[region] + subblocks_[numbering_[number]];
    }
    HWY_INLINE size_t toRight() const { return regions_[2] - regions_[0]; }

    void scatter(unsigned subblock, const uint8_t* stored) const {
        macroblock_.shape.scatter(stored, rows_ + subblocks_[subblock], stride_);
    }

    /// Has `SingleCoder` decode the subblock at the start of `data`. Returns the number of bytes that it takes there.
    HWY_NOINLINE size_t decompressSingly(unsigned subblock, uint8_t header, std::span<const uint8_t> data) const {
        return SingleCoder(macroblock_, stride_).decompress(first_ + subblock, header, data, rows_);
    }

    const unsigned samplesPerPixel;
    const size_t toLower;  ///< The distance from the upper row of a region to the lower one.

private:
    static constexpr size_t kSampleBytes = kInfoOf<kClass>.sampleBytes;

    /// Narrows four samples to 32 bits each.
    static HWY_INLINE V narrow(const V (&samples)[kRegionVectors], unsigned first) {
        if constexpr (sizeof(Lane) == 1) {
            return samples[first];
        } else if constexpr (kClass == CodecClass::RGB10A2) {
            const V weights = set<uint32_t>(1 << 10 << 16 | 1);
            const V a = join16(samples[first], weights), b = join16(samples[first + 1], weights);
            return bitOr(even32(a, b), shiftLeft<uint32_t, 20>(odd32(a, b)));
        } else {
            return even32(samples[first], samples[first + 1]);
        }
    }

    const Macroblock& macroblock_;
    const SubblockNumbering numbering_;
    unsigned first_;
    uint8_t* rows_;
    size_t stride_;
    size_t subblocks_[kGroupSubblocks];  ///< The offset of each subblock in the rows.
    uint8_t* regions_[kRegions];         ///< The addresses of the regions, for a subblock at offset 0.
};

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
