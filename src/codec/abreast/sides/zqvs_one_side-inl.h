// Loads and stores vectors with one sample of each subblock.

#include "codec/format/zqvs_macroblock.h"
#include "codec/format/zqvs_quarter_bounds.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

inline constexpr unsigned kSides = 1;
inline constexpr unsigned kAbreast = kVectorBytes / sizeof(Word);  ///< The number of subblocks in a vector.
/// The index of the word with this subblock's sample in a vector.
constexpr unsigned placeOf(unsigned subblock) {
    return subblock;
}

/// Returns `v`, since only the vectors of `zqvs_two_sides-inl.h` have a left and a right side.
HWY_INLINE V leftSide(V v) {
    return v;
}
HWY_INLINE V rightSide(V v) {
    return v;
}
HWY_INLINE V joinSides(V left, V /*right*/) {
    return left;
}
template <class Fold>
HWY_INLINE V foldSides(V v, Fold /*fold*/) {
    return v;
}

HWY_INLINE unsigned bitsBySubblock(V mask) {
    return bitsByWord(mask);
}
using PerSubblock = PerWord;
template <class T>
HWY_INLINE V loadNumbers(const T* numbers) {
    const auto wide = hn::PromoteTo(hn::FixedTag<int32_t, kAbreast>(), hn::LoadU(hn::FixedTag<T, kAbreast>(), numbers));
    if constexpr (sizeof(Lane) == 1) {
        return bytesOf(wide);
    } else {
        return bytesOf(hn::PromoteTo(Tag<int64_t>(), wide));
    }
}

/// The order of a macroblock's subblocks in vectors: the same as in the compressed data.
class SubblockNumbering {
public:
    HWY_INLINE explicit SubblockNumbering(const Macroblock& /*macroblock*/) {}

    HWY_INLINE unsigned operator[](unsigned number) const { return number; }
    template <class Values>
    HWY_INLINE Values arrange(Values values) const {
        return values;
    }
};

/// Reads a macroblock's pixels for the encoder. Subblocks that an edge of the picture cuts are left to `SingleCoder`.
/// In their place, this reads the first subblock again, which must be whole.
class SourceRows {
public:
    HWY_INLINE SourceRows(const Macroblock& macroblock, unsigned first, const uint8_t* pixels, size_t stride,
                          Extent valid)
        : stride_(stride) {
        const Macroblock::Grid grid = macroblock.grid(stride);
        ZQV_UNROLL
        for (unsigned i = 0; i < kAbreast; ++i) {
            rows_[i] = pixels + grid.offsetOf(macroblock.positions[first + i]);
        }
        if (valid != macroblock.extent) [[unlikely]] {
            for (unsigned i = 0; i < kAbreast; ++i) {
                const bool isOther =
                    macroblock.validPartOf(macroblock.positions[first + i], valid) != macroblock.subblock;
                rows_[i] = isOther ? pixels : rows_[i];
                isCut |= isOther << i;
            }
        }
    }

    /// Sets `samples[i]` to the i-th sample of each subblock, counted in the order of the compressed format.
    template <CodecClass kClass>
    HWY_INLINE void read(unsigned samplesPerPixel, V* samples) const {
        static constexpr auto kPairs = [] {
            std::array<std::array<std::array<uint8_t, kRun / 2>, kSubblockSamples / kRun>, 3> pairs{};
            for (unsigned i = 0; i < kSubblockSamples; i += 2) {
                for (const unsigned count : {1, 2, 4}) {
                    pairs[count / 2][i / kRun][i % kRun / 2] = storedIndexOf(i / kRun, i % kRun, count);
                }
            }
            return pairs;
        }();
        constexpr size_t kBytes = kInfoOf<kClass>.sampleBytes;
        for (unsigned run = 0; run < kSubblockSamples / kRun; ++run) {
            const size_t start = samplesPerPixel == 4 ? run / 2 * stride_ + run % 2 * kRun * kBytes : run * stride_;
            const auto& pairs = kPairs[samplesPerPixel / 2][run];
            ZQV_UNROLL
            for (unsigned x = 0; x < kRun; x += kWordsOfBlock) {
                V a[kWordsOfBlock];
                ZQV_UNROLL
                for (unsigned i = 0; i < kWordsOfBlock; ++i) {
                    a[i] = loadSamples<kClass>(
                        [&](unsigned block) { return rows_[i + kWordsOfBlock * block] + start + x * kBytes; });
                }
                transposeWords(a);
                ZQV_UNROLL
                for (unsigned i = 0; i < kWordsOfBlock; ++i) {
                    samples[pairs[(x + i) / 2] + i % 2] = a[i];
                }
            }
        }
    }

    static HWY_INLINE unsigned numberOf(unsigned i) { return i; }
    HWY_INLINE const uint8_t* rowsOf(unsigned i, const uint8_t* /*pixels*/, const Macroblock::Grid& /*grid*/) const {
        return rows_[i];
    }

    unsigned isCut = 0;

private:
    /// The number of samples in a row of a subblock or, with four samples per pixel, in half a row.
    static constexpr unsigned kRun = 8;

    /// Converts `run * kRun + x`, a sample's index in row-by-row order, to the sample's index in the compressed format.
    static constexpr unsigned storedIndexOf(unsigned run, unsigned x, unsigned samplesPerPixel) {
        const unsigned column = samplesPerPixel == 4 ? run % 2 : x / (2 * samplesPerPixel);
        const unsigned row = samplesPerPixel == 4 ? run / 2 : run;
        const Position first{static_cast<uint8_t>(2 * column), static_cast<uint8_t>(row)};
        return first.storedIndex() * samplesPerPixel + x % (2 * samplesPerPixel);
    }

    const uint8_t* rows_[kAbreast];
    size_t stride_;
};

/// Stores the fields that precede the residuals in each subblock's stream.
template <class FrontOf>
HWY_INLINE void storeFronts(uint8_t (*fronts)[kFrontBytes], FrontOf frontOf) {
    inHalves([&](unsigned first, auto take) ZQV_STEP {
        const Bits128 front = frontOf(take);
        const V pairs[] = {interleaveLower<uint64_t>(front.low, front.high),
                           interleaveUpper<uint64_t>(front.low, front.high)};
        for (unsigned k = 0; k < 2; ++k) {
            ZQV_UNROLL
            for (unsigned block = 0; block < kBlocks; ++block) {
                storeBlock(fronts[first + k + 4 * block], blockOf(pairs[k], block));
            }
        }
    });
}

/// The packed residuals of several subblocks. Those of subblock i are in `bytes[i]`, from byte `kStart` on.
struct PackedResiduals {
    /// How many zero bytes precede each subblock's residuals. `writeStream` replaces them by the stream's first fields.
    static constexpr unsigned kStart = std::max<unsigned>(kVectorBytes, 32);

    /// Zeroes `kStart` bytes before each subblock's residuals and one behind them. `ends` has the residuals' sizes.
    template <bool /*kIsAny*/>
    HWY_INLINE void finish(const V (* /*blocks*/)[kAbreast], const V* /*sampleBits*/, const PerWord& ends) {
        for (unsigned i = 0; i < kAbreast; ++i) {
            for (unsigned at = 0; at < kStart; at += kVectorBytes) {
                storeu(bytes[i] + at, zeros());
            }
            bytes[i][kStart + ends.of[i]] = 0;  // `writeStream` can shift bits of this byte into the stream.
        }
    }

    /// Writes up to `room` bytes at `data`, even if the stream is shorter. Later streams then overwrite the rest.
    template <CodecClass kClass, class Streams>
    HWY_INLINE void writeStream(const Streams& streams, unsigned i, bool /*isAny*/, size_t room, uint8_t* data) const {
        constexpr size_t kMost = kInfoOf<kClass>.rawBytes, kSure = std::min(kMost, 64 * sizeof(Lane));
        const int up = static_cast<int>(streams.startBits.of[i]), down = static_cast<int>(streams.restBits.of[i]);
        const uint8_t* const residuals = bytes[i] + kStart - streams.startBytes.of[i];
        const auto residualsFrom = [&](size_t offset) HWY_ATTR { return loadShifted(residuals + offset, up, down); };
        uint8_t copy[kMost];
        uint8_t* const stream = room < kSure ? copy : data;
        ZQV_UNROLL
        for (size_t offset = 0; offset < kSure; offset += kVectorBytes) {
            const V residuals = residualsFrom(offset);
            const hn::FixedTag<uint8_t, std::min(kFrontBytes, kVectorBytes)> part;
            storeu(stream + offset, offset < kFrontBytes
                                        ? bitOr(residuals, zeroExtend(hn::LoadU(part, streams.fronts[i] + offset)))
                                        : residuals);
        }
        const size_t size = streams.bytes.of[i];
        if (kSure < kMost && size > kSure) [[unlikely]] {
            uint8_t rest[std::max(kMost - kSure, kVectorBytes)];
            ZQV_UNROLL
            for (size_t offset = 0; offset < sizeof rest; offset += kVectorBytes) {
                storeu(rest + offset, residualsFrom(kSure + offset));
            }
            std::memcpy(stream + kSure, rest, size - kSure);
        }
        if (stream == copy) [[unlikely]] {
            std::memcpy(data, copy, size);
        }
    }
    /// The number of bytes behind a stream that `writeStream` always sets to 0.
    static constexpr size_t kClearBytes = 0;

    alignas(std::max<size_t>(kVectorBytes, 32)) uint8_t bytes[kAbreast][2 * kStart + kSubblockSamples * sizeof(Word)];
};

/// Writes eight residuals of each subblock to `PackedResiduals`, from byte `start` of the subblock's residuals on.
class RegionPlaces {
public:
    HWY_INLINE RegionPlaces(PackedResiduals& packed, const PerWord& start, V* /*blocks*/)
        : packed_(packed), start_(start) {}

    /// Stores each 128-bit block of `blocks` for a different subblock: the first for `subblock`, and each next one for
    /// the subblock `kWordsOfBlock` further on. This is the order because samples were only transposed within blocks.
    HWY_INLINE void put(unsigned subblock, unsigned offset, V blocks) const {
        ZQV_UNROLL
        for (unsigned block = 0; block < kBlocks; ++block, subblock += kWordsOfBlock) {
            storeBlock(packed_.bytes[subblock] + PackedResiduals::kStart + start_.of[subblock] + offset,
                       blockOf(blocks, block));
        }
    }

private:
    PackedResiduals& packed_;
    const PerWord& start_;
};

/// Reads eight samples of each subblock from its compressed stream, for components of up to 8 bits.
class SamplesOf8Bits {
public:
    /// The size of the largest sample that fits 32 bits if it starts at any bit of a byte.
    static constexpr unsigned kMostBits = 25;

    HWY_INLINE SamplesOf8Bits() {}  // NOLINT: a defaulted constructor is not compiled for this target
    /// Each subblock's samples start at bit `position` of the compressed macroblock, and have `sampleBits` bits.
    HWY_INLINE SamplesOf8Bits(V position, V sampleBits) {
        const V start = shiftRight<uint32_t, 3>(position), row = bitAnd(position, set<uint32_t>(7));
        first_ = start;
        last_ = add<uint32_t>(start, shiftRight<uint32_t, 1>(sampleBits));
        extraction_ = add<uint32_t>(shiftLeft<uint32_t, 11>(row), shiftLeft<uint32_t, 6>(sampleBits));
    }

    HWY_INLINE void take(const uint8_t* slot, V* samples) const {
        const auto* const extractions = reinterpret_cast<const uint8_t*>(kExtractions.data());
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; k += kAbreast) {
            ZQV_UNROLL
            for (unsigned i = 0; i < kAbreast; ++i) {
                const auto* how = extractions + extraction_.of[i] + 4 * k;
                const V stream =
                    loadBlocks([&](unsigned block) { return slot + (k / 4 + block == 0 ? first_ : last_).of[i]; });
                samples[k + i] = takePacked(stream, loadu(how), loadu(how + offsetof(Extraction, shifts)));
            }
            transpose(samples + k);
        }
    }

private:
    /// How to extract eight samples, four from each of two loads. This depends on the width of the samples, and on the
    /// bit of a byte at which the first one starts.
    struct Extraction {
        uint8_t bytes[4 * kRegionSamples];  ///< Which of the 16 loaded bytes to take, or 0x80 for a zero byte.
        uint32_t shifts[kRegionSamples];    ///< How far each sample is shifted down, as returned by `encodedShift`.
    };
    alignas(64) static constexpr auto kExtractions = [] {
        std::array<Extraction, 8 * 32 + 1> result{};
        for (unsigned start = 0; start < 8; ++start) {
            for (unsigned width = 0; width <= kMostBits; ++width) {
                Extraction& to = result[start * 32 + width];
                for (unsigned i = 0; i < kRegionSamples; ++i) {
                    const unsigned bit = start + i * width - i / 4 * (width / 2 * 8);
                    to.shifts[i] = encodedShift(bit % 8);
                    for (unsigned byte = 0; byte < 4; ++byte) {
                        to.bytes[4 * i + byte] = bit / 8 + byte < 16 ? bit / 8 + byte : 0x80;
                    }
                }
            }
        }
        return result;
    }();

    PerWord first_, last_;  ///< Byte offsets of the first and the last four samples in the compressed data.
    PerWord extraction_;    ///< The byte offset of the `Extraction` to use in `kExtractions`.
};

/// Reads eight samples of each subblock from its compressed stream, for components of up to 16 bits.
class SamplesOf16Bits {
public:
    static constexpr unsigned kMostBits = 57;

    HWY_INLINE SamplesOf16Bits() {}  // NOLINT
    HWY_INLINE SamplesOf16Bits(V position, V sampleBits) : position_(position), sampleBits_(sampleBits) {}

    HWY_INLINE void take(const uint8_t* slot, V* samples) const {
        V position = position_;
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; ++k) {
            alignas(kVectorBytes) uint64_t starts[kAbreast];
            hn::Store(as<uint64_t>(shiftRight<uint64_t, 3>(position)), Tag<uint64_t>(), starts);
            // `load64` would be slower, as its second load waits for its first.
            const V words = joinBlocks([&](unsigned block) HWY_ATTR {
                const auto load = [&](unsigned half)
                                      HWY_ATTR { return hn::LoadU(kWord, slot + starts[2 * block + half]); };
                return hn::Combine(hn::FixedTag<uint8_t, 16>(), load(1), load(0));
            });
            samples[k] = shiftRightBy<uint64_t>(words, bitAnd(position, set<uint64_t>(7)));
            position = add<uint64_t>(position, sampleBits_);
        }
    }

private:
    static constexpr hn::FixedTag<uint8_t, 8> kWord{};

    V position_, sampleBits_;
};

using PackedSamples = std::conditional_t<sizeof(Lane) == 1, SamplesOf8Bits, SamplesOf16Bits>;
template <class At>
HWY_INLINE V loadForSides(At at) {
    return loadBlocks(at);
}

/// How to extract the eight samples of a quarter of a lossy subblock, if each has a certain number of bits.
struct SlotWindow {
    static constexpr unsigned kMostBits = mostSlotBits(kLaneBits);
    static_assert(kWordsOfBlock * kMostBits + 7 <= 8 * kReadBytes);

    static const SlotWindow& ofBits(unsigned bits) {
        static constexpr auto kByBits = [] {
            std::array<SlotWindow, kMostBits + 1> windows{};
            for (unsigned width = 0; width <= kMostBits; ++width) {
                for (unsigned slot = 0; slot < kRegionSamples; ++slot) {
                    Part& part = windows[width].parts[slot / kWordsOfBlock];
                    const unsigned word = slot % kWordsOfBlock;
                    const int bit = static_cast<int>((kRegionSamples - slot) * width);  // Counted from the data's end.
                    if (word == 0) {
                        // Eight samples of `width` bits take `width` bytes. An odd `width` above 16 means quantised
                        // samples, of which only seven are stored. Then the first byte has no sample, and is not read,
                        // as it may lie before the data.
                        part.before = std::max(kReadBytes, slot == 0 ? static_cast<int>(width & ~1u) : (bit + 7) / 8);
                    }
                    const int start = 8 * part.before - bit;
                    part.starts[word] = FieldSplit::startOf(word, start & 7);
                    for (int byte = 0; byte < static_cast<int>(sizeof(Word)); ++byte) {
                        const int source = (start >> 3) + byte;
                        part.bytes[word * sizeof(Word) + byte] = source < 0 || source >= kReadBytes ? 0x80 : source;
                    }
                }
            }
            return windows;
        }();
        return kByBits[bits];
    }

    struct Part {
        uint8_t bytes[kReadBytes];
        Word starts[kWordsOfBlock];
        int before;  ///< Reading starts this many bytes before the end of the samples.
    } parts[kRegionVectors];
};

/// Extracts eight values from each quarter of a lossy subblock: its eight truncated samples or, if it is quantised, a
/// value to be ignored and then its seven stored samples.
struct QuarterSlots {
    HWY_INLINE QuarterSlots() {}  // NOLINT
    /// `bits` has the size of each quarter's samples, and `ends` the byte offset in the quarter at which they end.
    HWY_INLINE QuarterSlots(V bits, V ends, size_t /*pitch*/) : bits(bits), ends(ends) {}

    /// For each 128-bit block, extracts the samples of the quarter that is stored at `at(block)`. The quarter's values
    /// in `bits` and `ends` are in word `kWord` of the same block.
    template <bool kIsShort, unsigned kWord, class At>
    HWY_INLINE void take(At at, const FieldSplit& split, V* fields) const {
        const SlotWindow* windows[kBlocks];
        const uint8_t* end[kBlocks];
        for (unsigned block = 0; block < kBlocks; ++block) {
            const unsigned quarter = block * kWordsOfBlock + kWord;
            windows[block] = &SlotWindow::ofBits(wordOf(bits, quarter));
            end[block] = at(block) + wordOf(ends, quarter);
        }
        V bytes;
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegionVectors; ++i) {
            const auto part = [&](unsigned block) -> const SlotWindow::Part& { return windows[block]->parts[i]; };
            if (i == 0 || !kIsShort) {
                bytes = loadBlocks(
                    [&](unsigned block) { return end[block] - (kIsShort ? kReadBytes : part(block).before); });
            }
            const V order = loadBlocks([&](unsigned block) { return part(block).bytes; });
            const V starts =
                loadBlocks([&](unsigned block) { return reinterpret_cast<const uint8_t*>(part(block).starts); });
            fields[i] = split(lookUp(bytes, order), starts);
        }
    }

    V bits, ends;
};

/// Returns the first sample of as many quarters as fit a vector. `samples[i]` has sample i of each subblock, and
/// `indices` tells from where in these vectors to take each 32-bit number of the result.
HWY_INLINE V takeQuarters(const V* samples, V indices) {
    const auto of = [&](unsigned quarter) HWY_ATTR { return take32(samples[quarter * kRegionSamples], indices); };
    const V lower = oddEven<Word>(of(1), of(0));
    if constexpr (kAbreast < kRegions) {
        return lower;
    } else {
        const V upper = oddEven<Word>(of(3), of(2));
        return sizeof(Lane) == 1 ? oddEven<uint64_t>(upper, lower) : hn::OddEvenBlocks(upper, lower);
    }
}
constexpr unsigned startOfQuarter(unsigned /*quarter*/) {
    return 0;
}

/// Returns false: only vectors with two samples of each subblock can be written with fewer, longer stores.
template <size_t kSampleBytes, class Rows>
HWY_INLINE bool writeJoined(const Rows& /*rows*/, unsigned /*region*/, V* /*samples*/, V* /*before*/) {
    return false;
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
