// Packs the residuals of lossless streams: components to samples, and samples to regions. Only here do the regions of a
// subblock change sides, as numbers.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// The residuals of a region, as far as the stream holds them.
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
          // A reduced region fits without the offset, and is stored without it.
          subtracted_(sub(streams.base, keepWhere(streams.isUnreduced[region], streams.offset))),
          plane_(samples) {}

    HWY_INLINE V operator[](unsigned n) const {
        // In the stream the first sample takes the slot of the root.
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
    const Which isNeighbor_, notPlane_;
    const V references_, subtracted_;
    const Plane<kClass> plane_;
};

/// Samples of up to 16 bits, if no first or third component has more than 6, or else any. Longer ones come out wrong.
template <CodecClass kClass, bool kIsAny>
HWY_NOINLINE void pack(const V* samples, const Streams& streams, PackedResiduals& packed) {
    V blocks[kSideRegions][kAbreast], sampleBits[kSideRegions];
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        const RegionFields<kClass> fields(samples, streams, r);
        const V pairs = sumHalves(fields.widths), bits = sumComponents(fields.widths);
        sampleBits[r] = bits;
        // To move a field, or a pair of them, behind the one before it is to multiply it.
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

        const RegionPlaces places(packed, streams.places, r, blocks[r]);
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
            putFour(RegionPlaces(packed, streams.places, r, blocks[r], true), 0, joined + 4);
        } else {
            V parts[4];
            for (unsigned i = 0; i < 4; ++i) {
                parts[i] = bitOr(joined[2 * i], shiftLeftBy<uint64_t>(joined[2 * i + 1], bits));
            }
            joinFour(parts, add<uint64_t>(bits, bits));
            putFour(places, 0, parts);
        }
    }
    packed.finish<kIsAny>(blocks, sampleBits, streams.places);
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
