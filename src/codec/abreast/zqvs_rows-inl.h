// Where eight subblocks of a macroblock lie, in its slot and in the caller's rows. Compiled once for each target.
#if defined(ZQVS_ROWS_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_ROWS_INL_H
#undef ZQVS_ROWS_INL_H
#else
#define ZQVS_ROWS_INL_H
#endif

#include "codec/abreast/zqvs_vectors-inl.h"
#include "codec/single/zqvs_single_coder.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {
namespace abreast {

inline constexpr unsigned kGroupSubblocks = 8;

/// The way back from numbers in a vector to stored subblocks.
class SubblockOrder {
public:
    HWY_INLINE explicit SubblockOrder(const Macroblock& macroblock)
        : bytes_(kBytes[macroblock.positions[1].x == 0].data()) {}

    HWY_INLINE unsigned operator[](unsigned number) const { return kSides == 1 ? number : bytes_[2 * number] / 2; }
    /// Takes values by subblock, and returns them by number.
    template <class Values>
    HWY_INLINE Values arrange(Values values) const {
        const hn::FixedTag<int16_t, kGroupSubblocks> lanes;
        const auto indices = hn::BitCast(lanes, hn::Load(hn::FixedTag<uint8_t, 16>(), bytes_));
        return kSides == 1 ? values : hn::TableLookupBytes(values, indices);
    }

private:
    alignas(16) static constexpr auto kBytes = [] {
        std::array<std::array<uint8_t, 2 * kGroupSubblocks>, 2> bytes{};
        for (unsigned i = 0; i < 4 * kGroupSubblocks; ++i) {
            const unsigned order = i / 2 / kGroupSubblocks, subblock = i / 2 % kGroupSubblocks;
            bytes[order][2 * kSubblockNumbers[order][subblock] + i % 2] = 2 * subblock + i % 2;
        }
        return bytes;
    }();

    const uint8_t* bytes_;  ///< For a look-up of values of 16 bits
};

/// The subblocks from `first` on, as their headers say. That holds up to the first damaged stream. All are found
/// together, because each lies behind the one before.
template <CodecClass kClass>
class StoredGroup {
public:
    HWY_INLINE StoredGroup(const SubblockFormat& format, const SubblockOrder& order, const uint8_t* headers,
                           std::span<const uint8_t> slot, size_t start)
        : headers(headers), slot_(slot.data()) {
        static_assert(!kInfo.heldInWords && kInfo.sizeUnit == 1);
        const size_t budget = budgetOf(format, kInfo);
        const auto all = [](size_t value) HWY_ATTR { return hn::Set(kLanes, static_cast<int16_t>(value)); };
        const auto header = hn::PromoteTo(kLanes, hn::LoadU(hn::FixedTag<uint8_t, kGroupSubblocks>(), headers));
        auto sizes = (header & all(kInfo.losslessBytes(0xFF) - 1)) + all(1);
        const auto isTooLong = sizes > all(budget);
        auto isOpen = header == header;
        const auto find = [&](SubblockForm form, auto isForm, size_t bytesOfForm) HWY_ATTR {
            const auto isFound = hn::And(isOpen, isForm);
            isOpen = hn::AndNot(isForm, isOpen);
            sizes = hn::IfThenElse(isFound, all(bytesOfForm), sizes);
            ofForm_[toUnderlying(form)] = bits(isFound);
        };
        find(SubblockForm::Zero, header == all(kZeroHeader), 0);
        find(SubblockForm::Lossy, header > all(format.lossy ? kLossyHeader - 1 : 0xFF), budget);
        find(SubblockForm::Verbatim, header == all(kInfo.rawCode), kInfo.rawBytes);
        find(SubblockForm::Constant, header == all(kInfo.constantCode), kInfo.constantBytes);

        auto ends = sizes + hn::ShiftLeftLanes<1>(sizes);
        ends = ends + hn::ShiftLeftLanes<2>(ends);
        ends = ends + hn::ShiftLeftLanes<4>(ends) + all(start);
        const size_t slotBytes = std::min(slot.size(), kMaxMacroblockBytes);
        const auto isBeyond = ends > all(slotBytes);
        fits_ = ~bits(isBeyond);
        const auto isLossless = hn::AndNot(isBeyond, hn::AndNot(isTooLong, isOpen));
        ofForm_[toUnderlying(SubblockForm::Lossless)] = bits(isLossless);
        const auto losslessSizes = order.arrange(hn::IfThenElseZero(isLossless, sizes));
        hn::Store(losslessSizes, kLanes, lossless.sizes);
        hn::Store(order.arrange(hn::IfThenElseZero(isLossless, ends - sizes)), kLanes, lossless.starts);
        if constexpr (kInfo.headerModeBits != 0) {
            hn::Store(order.arrange(header), kLanes, lossless.headers);
        }
        lossless.numbers = kSides == 1 ? with(SubblockForm::Lossless) : bits(losslessSizes > all(0));
        hn::Store(sizes, kLanes, this->sizes);
        hn::Store(hn::Min(ends - sizes, all(slotBytes)), kLanes, offsets);
        end = hn::ExtractLane(hn::Min(ends, all(slotBytes)), kGroupSubblocks - 1);
    }

    /// Those of a form, a bit for each, as far as they lie inside the slot.
    unsigned with(SubblockForm form) const { return ofForm_[toUnderlying(form)] & fits_; }
    const uint8_t* dataOf(unsigned i) const { return slot_ + offsets[i]; }

    const uint8_t* const headers;
    size_t end;  ///< Of the last one, in the slot
    alignas(16) int16_t offsets[kGroupSubblocks];
    alignas(16) int16_t sizes[kGroupSubblocks];
    /// By their numbers in a vector. Others start at zero, and have no size.
    struct {
        alignas(16) int16_t starts[kGroupSubblocks];
        alignas(16) int16_t sizes[kGroupSubblocks];
        alignas(16) int16_t headers[kGroupSubblocks];
        unsigned numbers;  ///< A bit for each
    } lossless;

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    static constexpr hn::FixedTag<int16_t, kGroupSubblocks> kLanes{};

    static HWY_INLINE unsigned bits(hn::Mask<decltype(kLanes)> mask) {
        uint8_t stored[8];
        hn::StoreMaskBits(kLanes, mask, stored);
        return stored[0];
    }

    const uint8_t* slot_;
    unsigned ofForm_[kSubblockForms] = {};
    unsigned fits_;
};

struct Region {
    unsigned subblock, region;
};

/// Where the samples of the same subblocks go.
template <CodecClass kClass>
class Rows {
public:
    HWY_INLINE Rows(const Macroblock& macroblock, const SubblockOrder& order, unsigned first, uint8_t* rows,
                    size_t stride)
        : macroblock_(macroblock),
          order_(order),
          first_(first),
          rows_(rows),
          stride_(stride),
          samples_(macroblock.samples),
          toLower_(samples_ == 4 ? 4 * kSampleBytes : stride) {
        const size_t column = (samples_ == 4 ? 8 : 4) * kSampleBytes, row = (samples_ == 4 ? 1 : 2) * stride;
        regions_[0] = rows;
        regions_[1] = rows + (samples_ == 2 ? column : row);
        regions_[2] = rows + (samples_ == 2 ? row : column);
        regions_[3] = rows + column + row;
        // In every order a group starts in the first column, and each bit of a subblock's number adds some columns or
        // some rows.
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

    /// Each block of the vectors has samples of a region, that of `regionOf(block)`. The vectors follow each other in
    /// stored order, and the components lie at the bottom of their lanes.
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
            // By two pixels in turn from two rows, unless a row has runs.
            static constexpr auto kUpper = make<uint8_t>([](unsigned i) { return i % 4 + i / 4 % 2 * 8; });
            static constexpr auto kLower = make<uint8_t>([](unsigned i) { return i % 4 + i / 4 % 2 * 8 + 4; });
            static constexpr auto kHalf = make<uint8_t>([](unsigned i) { return i % 8 + 8; });
            const V pairs = packWords(narrow(samples, 0), narrow(samples, kRegionVectors / 2));
            V upper = hasRuns() ? pairs : lookUp(pairs, kUpper), lower = lookUp(pairs, hasRuns() ? kHalf : kLower);
            if constexpr (kSampleBytes == 1) {
                static constexpr auto kEvenBytes = make<uint8_t>([](unsigned i) { return i % 8 * 2; });
                upper = lookUp(upper, kEvenBytes);
                lower = lookUp(lower, kEvenBytes);
            }
            writePieces<4 * kSampleBytes>(upper, lower, regionOf);
        }
    }

    /// Whether four samples that follow each other do so in a row, too. Else two do, and the next two lie below them.
    bool hasRuns() const { return samples_ != 1; }
    /// Up to 16 bytes of the upper and of the lower row of each region.
    template <size_t kBytes = 16, class RegionOf>
    HWY_INLINE void writePieces(V upper, V lower, RegionOf regionOf, size_t offset = 0) const {
        ZQV_UNROLL
        for (unsigned block = 0; block < kBlocks; ++block) {
            const Region to = regionOf(block);
            uint8_t* const data = regions_[to.region] + subblocks_[to.subblock] + offset;
            const Half upperHalf = blockOf(upper, block), lowerHalf = blockOf(lower, block);
            std::memcpy(data, &upperHalf, kBytes);
            std::memcpy(data + toLower_, &lowerHalf, kBytes);
        }
    }

    /// A region of as many subblocks from `first` on as go side by side, each sample of which has a vector. `before`
    /// may keep them until the next region comes.
    HWY_INLINE void write(unsigned first, unsigned region, V* samples, [[maybe_unused]] V* before) const {
        if (!hasRuns()) {
            std::swap(samples[2], samples[4]);
            std::swap(samples[3], samples[5]);
        }
        // As many samples to a word as it has room for. Those that a class lacks are zero.
        constexpr unsigned kPerWord = sizeof(Word) / kSampleBytes, kWords = kRegionSamples / kPerWord;
        if constexpr (kClass == CodecClass::RGB10A2) {
            ZQV_UNROLL
            for (unsigned i = 0; i < kRegionSamples; ++i) {
                const V pairs = joinWords(samples[i], set<uint32_t>(1 << 10 << 16 | 1));
                samples[i] = bitOr(pairs, shiftRight<uint64_t, 12>(oddEven<uint32_t>(pairs, zeros())));
            }
        }
        ZQV_UNROLL
        for (unsigned i = 0; kPerWord > 1 && i < kRegionSamples; i += 2) {
            constexpr int kSampleBits = 8 * kSampleBytes;
            using Two = hwy::UnsignedFromSize<std::min(2 * kSampleBytes, sizeof(Word))>;
            samples[i / 2] =
                oddEven<hwy::UnsignedFromSize<kSampleBytes>>(shiftLeft<Two, kSampleBits>(samples[i + 1]), samples[i]);
        }
        ZQV_UNROLL
        for (unsigned i = 0; kPerWord > 2 && i < kRegionSamples / 2; i += 2) {
            samples[i / 2] = oddEven<Pair>(shiftLeft<Word, kWordBits / 2>(samples[i + 1]), samples[i]);
        }
        if constexpr (kSides == 2 && kPerWord > 1) {
            if (!hasRuns()) {
                writeRows(region, samples);
                return;
            }
        }
        ZQV_UNROLL
        for (unsigned i = 0; i < kWords; i += kWordsOfBlock) {
            transposeWords(samples + i);
        }
        constexpr size_t kPieceBytes = 4 * kSampleBytes;
        if constexpr (kSides == 2 && kPieceBytes == 16) {
            writeWide(region, samples, before);
            return;
        }
        uint8_t* const sides[] = {regions_[region], regions_[(region + kRegions / kSides) % kRegions]};
        const size_t toLower = toLower_;
        ZQV_UNROLL
        for (unsigned i = 0; i < kAbreast; ++i) {
            const size_t subblock = subblocks_[order_[first + i]];
            ZQV_UNROLL
            for (unsigned side = 0; side < kSides; ++side) {
                uint8_t *const upper = sides[side] + subblock, *const lower = upper + toLower;
                ZQV_UNROLL
                for (size_t k = 0; k < 2 * kPieceBytes; k += 16) {
                    const Half bytes =
                        blockOf(samples[k / 16 * kWordsOfBlock + i % kWordsOfBlock], i / kWordsOfBlock * kSides + side);
                    if constexpr (kPieceBytes >= 16) {
                        storeHalf((k < kPieceBytes ? upper : lower) + k % kPieceBytes, bytes);
                    } else {
                        std::memcpy(upper, &bytes, kPieceBytes);
                        std::memcpy(lower, reinterpret_cast<const uint8_t*>(&bytes) + kPieceBytes, kPieceBytes);
                    }
                }
            }
        }
    }

    /// All samples as they lie in the rows, in stored order.
    void scatter(unsigned subblock, const uint8_t* stored) const {
        SubblockShape(kInfoOf<kClass>.sampleBytes, samples_).scatter(stored, rows_ + subblocks_[subblock], stride_);
    }

    /// For whatever is rare. `data` is the rest of the slot. Returns the bytes that the subblock took.
    HWY_NOINLINE size_t walk(unsigned subblock, uint8_t header, std::span<const uint8_t> data) const {
        return SingleCoder(macroblock_, stride_).decompress(first_ + subblock, header, data, rows_);
    }

private:
    static constexpr size_t kSampleBytes = kInfoOf<kClass>.sampleBytes;

    /// The two rows of a region on two sides, each of which has one word or two of several samples. Both sides of a
    /// subblock and of its neighbour are in one row.
    HWY_INLINE void writeRows(unsigned region, const V* words) const {
        constexpr unsigned kWords = kSampleBytes, kPlaces = 4 / kWords;  // of a row, and in a vector
        ZQV_UNROLL
        for (unsigned i = 0; i < 2 * kWords; ++i) {
            static constexpr auto kIndices = make<uint32_t>([](unsigned i) {
                return i % kWords * 16 + i / kWords / 2 % 2 * 8 + i / kWords % 2 * 4 + i / kWords / 4;
            });
            const V* const row = words + i / kWords * kWords;
            const V places =
                takeFromBoth(row[0], row[kWords - 1], add<uint32_t>(kIndices, set<uint32_t>(i % kWords * kPlaces)));
            const auto to = [&](unsigned place) {
                return regions_[region] + subblocks_[order_[i % kWords * kPlaces + place]] + i / kWords * toLower_;
            };
            if constexpr (kPlaces == 2) {
                storeHalves(places, to);
            } else {
                ZQV_UNROLL
                for (unsigned place = 0; place < kPlaces; ++place) {
                    storeHalf(to(place), blockOf(places, place));
                }
            }
        }
    }

    /// Pieces of 16 bytes on two sides, joined to longer ones. The first four vectors have the upper row of a region,
    /// the others the lower one.
    HWY_INLINE void writeWide(unsigned region, const V* pieces, V* before) const {
        const size_t toLower = toLower_, toRight = regions_[2] - regions_[0];
        ZQV_UNROLL
        for (unsigned i = 0; i < kWordsOfBlock; ++i) {
            const V upper = pieces[i], lower = pieces[i + kWordsOfBlock];
            uint8_t* const to = regions_[region] + subblocks_[order_[i]];
            if (samples_ == 1) {  // both sides of both subblocks are in one row
                storeu(to, upper);
                storeu(to + toLower, lower);
            } else if (samples_ == 4) {  // so is the lower row of a region, behind the upper one
                storeu(to, zipBlocks(upper, lower, false));
                storeu(to + kVectorBytes, zipBlocks(upper, lower, true));
            } else if (region == 0) {  // the next region is
                before[i] = upper;
                before[i + kWordsOfBlock] = lower;
            } else {
                const auto write = [&](V left, V right, uint8_t* to) HWY_ATTR {
                    storeu(to - 16, zipSides(left, right, false));
                    storeu(to - 16 + toRight, zipSides(left, right, true));
                };
                write(before[i], upper, to);
                write(before[i + kWordsOfBlock], lower, to + toLower);
            }
        }
    }

    /// Four samples in words of 32 bits, as far as a sample fits them.
    static HWY_INLINE V narrow(const V (&samples)[kRegionVectors], unsigned first) {
        if constexpr (sizeof(Lane) == 1) {
            return samples[first];
        } else if constexpr (kClass == CodecClass::RGB10A2) {
            const V weights = set<uint32_t>(1 << 10 << 16 | 1);
            const V a = joinWords(samples[first], weights), b = joinWords(samples[first + 1], weights);
            return bitOr(evenWords(a, b), shiftLeft<uint32_t, 20>(oddWords(a, b)));
        } else {
            return evenWords(samples[first], samples[first + 1]);
        }
    }

    const Macroblock& macroblock_;
    const SubblockOrder order_;
    unsigned first_;
    uint8_t* rows_;
    size_t stride_;
    unsigned samples_;  ///< Of a pixel
    size_t toLower_;
    size_t subblocks_[kGroupSubblocks];  ///< From the first pixel of the macroblock to theirs
    uint8_t* regions_[kRegions];         ///< Of a subblock that starts there
};

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
