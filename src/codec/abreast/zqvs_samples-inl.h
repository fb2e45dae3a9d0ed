// How the samples of a pixel class lie in lanes, and how they are predicted. Compiled once for each target.
#if defined(ZQVS_SAMPLES_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_SAMPLES_INL_H
#undef ZQVS_SAMPLES_INL_H
#else
#define ZQVS_SAMPLES_INL_H
#endif

#include "codec/abreast/zqvs_vectors-inl.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {
namespace abreast {

/// Whether no component leaves a part of its lane unused.
template <CodecClass kClass>
inline constexpr bool kFillsLanes =
    std::ranges::all_of(kInfoOf<kClass>.compBits, [](unsigned bits) { return bits == 0 || bits == kLaneBits; });

/// The width of the field that holds a lane of `length` bits.
template <CodecClass kClass>
HWY_INLINE V fieldWidth(V length) {
    static constexpr auto kUnused =
        makePerComponent([](unsigned c) { return kLaneBits - kInfoOf<kClass>.compBits[c]; });
    return kFillsLanes<kClass> ? length : subtractSaturated(length, kUnused);
}

/// Components, moved from the top of their lanes to the bottom.
template <CodecClass kClass>
HWY_INLINE V atBottom(V components) {
    if constexpr (kFillsLanes<kClass>) {
        return components;
    } else {
        static constexpr auto kFactors = makePerComponent([](unsigned c) { return 1u << kInfoOf<kClass>.compBits[c]; });
        return multiplyHigh(components, kFactors);
    }
}

/// As many samples from the caller's rows as a block has room for, each four lanes. `at` says where a block's lie.
template <CodecClass kClass, class At>
HWY_INLINE V loadSamples(At at) {
    if constexpr (kInfoOf<kClass>.sampleBytes == sizeof(Word)) {
        return loadBlocks(at);
    } else {
        using Packed = hwy::UnsignedFromSize<16 / sizeof(Word) * kInfoOf<kClass>.sampleBytes>;
        static constexpr auto kBytes = make<uint8_t>([](unsigned i) {
            const unsigned sample = i % 16 / sizeof(Word), byte = i % sizeof(Word);
            unsigned source = byte;
            if (!kFillsLanes<kClass>) {  // the upper byte of a lane has the component's highest bit
                unsigned end = 0;
                for (unsigned c = 0; c <= byte / sizeof(Lane); ++c) {
                    end += kInfoOf<kClass>.compBits[c];
                }
                source = (end - 1) / 8 - 1 + byte % sizeof(Lane);
            }
            return source < kInfoOf<kClass>.sampleBytes ? sample * kInfoOf<kClass>.sampleBytes + source : 0x80;
        });
        V samples = joinBlocks([&](unsigned block) HWY_ATTR {
            const hn::FixedTag<Packed, 16 / sizeof(Packed)> packed;
            return hn::BitCast(hn::FixedTag<uint8_t, 16>(), hn::Set(packed, loadUnaligned<Packed>(at(block))));
        });
        samples = lookUp(samples, kBytes);
        if constexpr (!kFillsLanes<kClass>) {
            static constexpr auto kFactors = make<uint16_t>([](unsigned i) {
                unsigned end = 0;
                for (unsigned c = 0; c <= i % kMaxComponents; ++c) {
                    end += kInfoOf<kClass>.compBits[c];
                }
                return 1u << (7 - (end - 1) % 8);
            });
            static constexpr auto kValues =
                makePerComponent([](unsigned c) { return ~lowOnes(16 - kInfoOf<kClass>.compBits[c]); });
            samples = bitAnd(multiply<uint16_t>(samples, kFactors), kValues);
        }
        return samples;
    }
}

inline constexpr auto kParents = [] {
    std::array<uint8_t, kSubblockSamples> parents{};
    for (unsigned i = 0; i < kSubblockSamples; ++i) {
        parents[i] = positionOfSample(i).getNeighbor().storedIndex();
    }
    return parents;
}();
HWY_INLINE constexpr unsigned parentOf(unsigned sample) {
    return kParents[sample];
}
inline constexpr unsigned kRoot = kNeighborRoot.storedIndex();

/// As many vectors have the samples of a subblock, and of its regions.
inline constexpr unsigned kSideSamples = kSubblockSamples / kSides, kSideRegions = kRegions / kSides;

/// What predicts the n-th samples of each side. On the right, that is another one there, or the root.
HWY_INLINE V parentsOf(const V* samples, unsigned n) {
    const unsigned right = parentOf((n + kSideSamples) % kSubblockSamples);
    return joinSides(samples[parentOf(n)],
                     right < kSideSamples ? leftSide(samples[kRoot]) : samples[right % kSideSamples]);
}

/// As many samples as a row has, or half a row with four samples a pixel.
inline constexpr unsigned kRun = 8;

/// Stored order takes turns between two rows after two pixels.
constexpr unsigned storedIndexOf(unsigned run, unsigned x, unsigned samplesPerPixel) {
    const unsigned column = samplesPerPixel == 4 ? run % 2 : x / (2 * samplesPerPixel);
    const unsigned row = samplesPerPixel == 4 ? run / 2 : run;
    const Position first{static_cast<uint8_t>(2 * column), static_cast<uint8_t>(row)};
    return first.storedIndex() * samplesPerPixel + x % (2 * samplesPerPixel);
}

/// `rows` are those of each subblock. `samples` get the stored order.
template <CodecClass kClass>
HWY_INLINE void readSamples(const uint8_t* const* rows, size_t stride, unsigned samplesPerPixel, V* samples) {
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
    constexpr unsigned kPerBlock = 16 / (kMaxComponents * sizeof(Lane));  // samples, and subblocks too
    for (unsigned run = 0; run < kSubblockSamples / kRun; ++run) {
        const size_t start = samplesPerPixel == 4 ? run / 2 * stride + run % 2 * kRun * kBytes : run * stride;
        const auto& pairs = kPairs[samplesPerPixel / 2][run];
        ZQV_UNROLL
        for (unsigned x = 0; x < kRun; x += kPerBlock) {
            V a[kPerBlock];
            ZQV_UNROLL
            for (unsigned i = 0; i < kPerBlock; ++i) {
                a[i] = loadSamples<kClass>([&](unsigned k) { return rows[i + kPerBlock * k] + start + x * kBytes; });
            }
            transposeWords(a);
            ZQV_UNROLL
            for (unsigned i = 0; i < kPerBlock; ++i) {
                samples[pairs[(x + i) / 2] + i % 2] = a[i];
            }
        }
    }
}

/// The same with two sides. Every other subblock lies right of the one before, and its samples in the right half of the
/// vectors. `toSecond` and `toThird` lead to the other pairs.
template <CodecClass kClass>
HWY_INLINE void readPairs(const uint8_t* rows, size_t toSecond, size_t toThird, size_t stride, unsigned samplesPerPixel,
                          V* samples) {
    constexpr size_t kBytes = kInfoOf<kClass>.sampleBytes;
    const auto load = [&](unsigned pair, unsigned y, size_t x = 0) ZQV_STEP {
        return loadLanes<kBytes>(rows + (pair & 1 ? toSecond : 0) + (pair & 2 ? toThird : 0) + y * stride + x * kBytes);
    };
    const auto put = [&](unsigned first, unsigned next, auto samplesOf) ZQV_STEP {
        V a = samplesOf(0), b = samplesOf(1), c = samplesOf(2), d = samplesOf(3);
        transposeBlocks(a, b, c, d);
        samples[first] = a;
        samples[first + 1] = b;
        samples[next] = c;
        samples[next + 1] = d;
    };
    if (samplesPerPixel == 1) {
        ZQV_UNROLL
        for (unsigned y = 0; y < 4; ++y) {
            const unsigned first = y / 2 * 8 + y % 2 * 2;
            put(first, first + 4, [&](unsigned i) ZQV_STEP { return load(i, y); });
        }
    } else if (samplesPerPixel == 2) {
        for (unsigned y = 0; y < 2; ++y) {
            put(4 * y, 4 * y + 2, [&](unsigned i) ZQV_STEP { return joinSides(load(i, y), leftSide(load(i, y + 2))); });
            put(4 * y + 8, 4 * y + 10,
                [&](unsigned i) ZQV_STEP { return joinSides(rightSide(load(i, y)), load(i, y + 2)); });
        }
    } else {
        for (unsigned y = 0; y < 2; ++y) {
            put(8 * y, 8 * y + 2, [&](unsigned i) ZQV_STEP { return evenBlocks(load(i, y), load(i, y, 16)); });
            put(8 * y + 4, 8 * y + 6, [&](unsigned i) ZQV_STEP { return oddBlocks(load(i, y), load(i, y, 16)); });
        }
    }
}

/// For `lookUp`: each component's reference, or zero where the class tries no difference.
template <CodecClass kClass>
inline constexpr auto kReferences = make<uint8_t>([](unsigned i) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    const unsigned lane = i % 16 / sizeof(Lane), component = lane % kMaxComponents;
    return kInfo.triesDecorrelated[component]
               ? (lane - component + kInfo.referenceComponent) * sizeof(Lane) + i % sizeof(Lane)
               : 0x80;
});

/// Of both slopes of a plane.
template <CodecClass kClass>
inline constexpr auto kSlopeBits =
    makePerComponent([](unsigned c) { return c == 0 ? kInfoOf<kClass>.compBits[0] : 0; });

/// What a plane adds to the first sample, along its slopes to its neighbours.
template <CodecClass kClass>
class Plane {
public:
    HWY_INLINE explicit Plane(const V* samples) : Plane(slopesOf(samples)) {}
    HWY_INLINE explicit Plane(V slopes) {
        if constexpr (kInfoOf<kClass>.triesPlane) {
            const V mask = set<Lane>(lowOnes(kBits)), sign = set<Lane>(1 << (kBits - 1));
            fields = slopes;
            const V right = sub(bitXor(bitAnd(slopes, mask), sign), sign), twice = add(right, right);
            rows_[0] = zeros();
            columns_[0] = joinSides(rows_[0], add(twice, twice));
            columns_[1] = add(columns_[0], right);
            rows_[1] = sub(bitXor(bitAnd(shiftRight<uint16_t, kBits>(slopes), mask), sign), sign);
            for (unsigned x = 2; x < std::size(columns_); ++x) {
                columns_[x] = add(columns_[x - 1], right);
            }
            for (unsigned y = 2; y < std::size(rows_); ++y) {
                rows_[y] = add(rows_[y - 1], rows_[1]);
            }
        }
    }

    HWY_INLINE V at(unsigned sample) const {
        const Position position = positionOfSample(sample);
        return add(columns_[position.x], rows_[position.y]);
    }

    V fields;  ///< Both slopes as the stream holds them

private:
    static constexpr int kBits = kInfoOf<kClass>.compBits[0] / 2;

    static HWY_INLINE V slopesOf(const V* samples) {
        const auto slopeTo = [&](Position position) HWY_ATTR {
            return leftSide(bitAnd(sub(samples[position.storedIndex()], samples[0]), set<Lane>(lowOnes(kBits))));
        };
        return kInfoOf<kClass>.triesPlane ? bitOr(slopeTo({1, 0}), shiftLeft<uint16_t, kBits>(slopeTo({0, 1})))
                                          : zeros();
    }

    V columns_[8 / kSides], rows_[4];
};

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
