// Packs the residuals of lossless subblocks: joins the components of a sample, then the eight samples of a region.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

template <class Places>
HWY_INLINE void putTwo(const Places& places, unsigned subblock, unsigned offset, Bits128 bits) {
    places.put(subblock, offset, interleaveLower<uint64_t>(bits.low, bits.high));
    places.put(subblock + 1, offset, interleaveUpper<uint64_t>(bits.low, bits.high));
}
template <class Places>
HWY_INLINE void putFour(const Places& places, unsigned subblock, const V* parts) {
    putTwo(places, subblock, 0, {parts[0], parts[1]});
    putTwo(places, subblock, 16, {parts[2], parts[3]});
}

/// Joins two numbers without a gap. Each has `bits` bits, which is at most 64.
HWY_INLINE Bits128 append64(V first, V second, V bits) {
    return {bitOr(first, shiftLeftBy<uint64_t>(second, bits)),
            shiftRightBy<uint64_t>(second, sub<uint64_t>(set<int64_t>(64), bits))};
}

/// Joins the numbers in `parts` without gaps. Each has `bits` bits, which is at most 64.
HWY_INLINE void joinFour(V* parts, V bits) {
    const Bits128 a = append64(parts[0], parts[1], bits), b = append64(parts[2], parts[3], bits);
    // Shifts by 64 or more, or by negative counts, give 0. But on ARM, negative counts shift the other way. This does
    // no harm: in `parts[1]`, both shifts of `b.low` then give the same bits, and in `parts[2]`, `b.high` is 0.
    const V all = set<int64_t>(64), twice = add<uint64_t>(bits, bits), beyond = sub<uint64_t>(twice, all);
    const V below = sub<uint64_t>(all, twice), rest = add<uint64_t>(below, all);
    parts[0] = bitOr(a.low, shiftLeftBy<uint64_t>(b.low, twice));
    parts[1] = bitOr(a.high, bitOr(shiftLeftBy<uint64_t>(b.low, beyond), shiftRightBy<uint64_t>(b.low, below)));
    parts[2] = bitOr(shiftRightBy<uint64_t>(b.low, rest), shiftLeftBy<uint64_t>(b.high, beyond));
    parts[3] = shiftRightBy<uint64_t>(b.high, rest);
}

/// Lets `second` start at a whole byte. `first` has four joined numbers of `bits` bits, so it ends in the middle of a
/// byte if `bits` is odd. Then this moves `second` up by 4 bits, and puts the last 4 bits of `first` below it.
HWY_INLINE void alignSecondHalf(const V* first, V* second, V bits) {
    const V isOdd = bitAnd(bits, set<uint64_t>(1)), up = shiftLeft<uint64_t, 2>(isOdd);
    const V down = sub<uint64_t>(set<uint64_t>(64), up);
    V last = subtractSaturated<uint8_t>(shiftLeft<uint64_t, 2>(bits), set<uint64_t>(4)), end = zeros();
    for (unsigned i = 0; i < 4; ++i) {
        // At most 127, because larger counts would shift the other way on ARM.
        end = bitOr(end, shiftRightBy<uint64_t>(first[i], min<uint8_t>(last, set<uint64_t>(127))));
        last = subtractSaturated<uint8_t>(last, set<uint64_t>(64));
    }
    for (unsigned i = 4; --i > 0;) {
        second[i] = bitOr(shiftLeftBy<uint64_t>(second[i], up), shiftRightBy<uint64_t>(second[i - 1], down));
    }
    second[0] = bitOr(shiftLeftBy<uint64_t>(second[0], up), bitAnd(end, sub<uint64_t>(zeros(), isOdd)));
}

/// Joins each number in `first` with the one in the same place of `second`, without a gap. The numbers have `bits`
/// bits. `take` interleaves the lower or the upper halves of two vectors.
template <class Take>
HWY_INLINE V joinPair(V first, V second, V bits, Take take) {
    const V gap = take(sub<uint32_t>(set<int32_t>(32), bits), zeros());
    return shiftRightBy<uint64_t>(shiftLeftBy<uint32_t>(take(first, second), gap), gap);
}

}  // namespace
namespace any {
namespace {

/// Joins and writes eight samples of each subblock. They have `bits` bits each, which is at most 16.
template <class Places>
HWY_INLINE void putShort(const V* samples, V bits, const Places& places) {
    const V twoBits = add<uint32_t>(bits, bits), fourBits = add<uint32_t>(twoBits, twoBits);
    const auto joinTwo = [&](unsigned k)
                             HWY_ATTR { return bitOr(samples[k], shiftLeftBy<uint32_t>(samples[k + 1], bits)); };
    const V twos[] = {joinTwo(0), joinTwo(2), joinTwo(4), joinTwo(6)};
    inHalves([&](unsigned subblock, auto take) ZQV_STEP {
        putTwo(places, subblock, 0,
               append64(joinPair(twos[0], twos[1], twoBits, take), joinPair(twos[2], twos[3], twoBits, take),
                        take(fourBits, zeros())));
    });
}

}  // namespace
}  // namespace any
namespace {

/// Joins and writes eight samples of each subblock. They have `bits` bits each, which is at most 32.
template <class Places>
HWY_INLINE void putLong(const V* samples, V bits, const Places& places) {
    const V twoBits = add<uint32_t>(bits, bits);
    inHalves([&](unsigned subblock, auto take) ZQV_STEP {
        V parts[4];
        ZQV_UNROLL
        for (unsigned i = 0; i < 4; ++i) {
            parts[i] = joinPair(samples[2 * i], samples[2 * i + 1], bits, take);
        }
        joinFour(parts, take(twoBits, zeros()));
        putFour(places, subblock, parts);
    });
}

/// The residuals of one region in each of several subblocks, with only the bits that are stored.
template <CodecClass kClass>
class RegionFields {
public:
    HWY_INLINE RegionFields(const V* samples, const Streams& streams, unsigned region)
        : widths(streams.widths[region]),
          mask(lowLaneBits(widths)),
          samples_(samples),
          isNeighbor_(streams.isNeighbor),
          notPlane_(streams.notPlane),
          references_(streams.references),
          // The offset only applies to regions that don't reduce the width of their residuals.
          subtracted_(sub(streams.base, keepWhere(streams.isUnreduced[region], streams.offset))),
          plane_(samples) {}

    HWY_INLINE V operator[](unsigned n) const {
        // In mode `Neighbor`, sample `kRoot` is stored in full and needs no residual. The residual of sample 0 takes
        // its place. In all other modes, sample 0 is stored in full.
        V parent = parentsOf(samples_, n);
        if (n == kRoot) {
            parent = joinSides(sub(samples_[n], sub(samples_[0], samples_[parentOf(0)])), parent);
        }
        const V predicted = addWhere(isNeighbor_, subtracted_, parent);
        V difference;
        if constexpr (kInfoOf<kClass>.triesPlane) {
            difference = sub(samples_[n], dropWhere(notPlane_, plane_.at(n)));
        } else {
            difference = sub(samples_[n], lookUp(samples_[n], references_));
        }
        return bitAnd(atBottom<kClass>(sub(difference, predicted)), mask);
    }

    const V widths, mask;

private:
    const V* samples_;
    const LaneSelection isNeighbor_, notPlane_;
    const V references_, subtracted_;
    const Plane<kClass> plane_;
};

/// Packs the residuals of several subblocks. Unless `kIsAny`, all residuals of a sample must fit 16 bits together, and
/// those of its first and third components 6 bits each.
template <CodecClass kClass, bool kIsAny>
ZQV_STAGE void pack(const V* samples, const Streams& streams, PackedResiduals& packed) {
    V blocks[kSideRegions][kAbreast], sampleBits[kSideRegions];
    static constexpr PerWord kNone{};
    const auto packRegion = [&](unsigned r) ZQV_STEP {
        const RegionFields<kClass> fields(samples, streams, r);
        const V pairs = sumHalves(fields.widths), bits = sumComponents(fields.widths);
        sampleBits[r] = bits;
        // `join8` and `join16` multiply by these weights, which moves each component up to where the one before ends.
        const V weights = add(shiftLeft<uint16_t, 8>(fields.mask), set<int8_t>(1));
        const V pairWeights =
            bitOr(shiftLeftBy<uint32_t>(set<int32_t>(1 << 16), bitAnd(pairs, set<int32_t>(0xFFFF))), set<int32_t>(1));
        V joined[kRegionSamples];
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; ++k) {
            const unsigned n = r * kRegionSamples + k;
            joined[k] =
                kIsAny ? joinComponents(fields[n], fields.widths) : join16(join8(fields[n], weights), pairWeights);
            joined[k] = n == 0 ? joinSides(zeros(), joined[k]) : joined[k];
        }

        const PerWord& start = r == 0 ? kNone : streams.ends[r - 1];
        const RegionPlaces places(packed, start, blocks[r]);
        if constexpr (sizeof(Lane) == 1) {
            if constexpr (kIsAny) {
                putLong(joined, bits, places);
            } else {
                putShort(joined, bits, places);
            }
        } else if constexpr (sumOf(kInfoOf<kClass>.compBits) > 32) {
            joinFour(joined, bits);
            joinFour(joined + 4, bits);
            alignSecondHalf(joined, joined + 4, bits);
            putFour(places, 0, joined);
            PerWord middle;
            middle = add<Word>(start, shiftRight<Word, 1>(bits));
            putFour(RegionPlaces(packed, middle, blocks[r]), 0, joined + 4);
        } else {
            V parts[4];
            for (unsigned i = 0; i < 4; ++i) {
                parts[i] = bitOr(joined[2 * i], shiftLeftBy<uint64_t>(joined[2 * i + 1], bits));
            }
            joinFour(parts, add<uint64_t>(bits, bits));
            putFour(places, 0, parts);
        }
    };
    if constexpr (kIsAny && sizeof(Lane) == 1) {
        // Not unrolled: long samples are rare, and must not displace the other functions in the instruction cache.
#pragma GCC unroll 1
        for (unsigned r = 0; r < kSideRegions; ++r) {
            packRegion(r);
        }
    } else {
        ZQV_UNROLL
        for (unsigned r = 0; r < kSideRegions; ++r) {
            packRegion(r);
        }
    }
    packed.finish<kIsAny>(blocks, sampleBits, streams.ends[kSideRegions - 1]);
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
