// How samples move between vectors and within them.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// As many vectors have the samples of a region, if each block has those of one.
inline constexpr unsigned kRegionVectors = kRegionSamples / kWordsOfBlock;
/// A subblock's quarters go in sets that have one for each block.
inline constexpr unsigned kSets = kRegions / kBlocks;
/// Those that lie beside each other in a row have blocks that do.
constexpr unsigned quarterOf(unsigned set, unsigned block) {
    return set % kSets + block * 2 % kRegions + block / 2;
}

/// The least that is read around the slots of a quarter.
inline constexpr int kReadBytes = 16;

/// For each of some subblocks 128 bits, of which either vector has 64.
struct Bits128 {
    V low, high;
};
/// Calls `step` for the first two of each four subblocks, and for the others. Each time it is told how to take their
/// numbers of 32 bits from two vectors, in 64.
template <class Step>
HWY_INLINE void inHalves(Step step) {
    step(0, [](V a, V b) HWY_ATTR { return interleaveLower<uint32_t>(a, b); });
    step(2, [](V a, V b) HWY_ATTR { return interleaveUpper<uint32_t>(a, b); });
}

template <class Vector>
HWY_INLINE V zeroExtend(Vector front) {
    if constexpr (sizeof(Vector) == kVectorBytes) {
        return front;
    } else {
        return zeroExtend(hn::ZeroExtendVector(hn::FixedTag<uint8_t, 2 * sizeof(Vector)>(), front));
    }
}
/// Any numbers of 32 bits.
HWY_INLINE V take32(V v, V indices) {
    return bytesOf(hn::TableLookupLanes(as<uint32_t>(v), hn::IndicesFromVec(Tag<uint32_t>(), as<uint32_t>(indices))));
}

/// Each word that the first vector has in a block comes first in a block of its own, and so on.
HWY_INLINE void transposeBlocks(V& a, V& b, V& c, V& d) {
    const V ab = interleaveLower<uint32_t>(a, b), cd = interleaveLower<uint32_t>(c, d);
    const V ab2 = interleaveUpper<uint32_t>(a, b), cd2 = interleaveUpper<uint32_t>(c, d);
    a = interleaveLower<uint64_t>(ab, cd);
    b = interleaveUpper<uint64_t>(ab, cd);
    c = interleaveLower<uint64_t>(ab2, cd2);
    d = interleaveUpper<uint64_t>(ab2, cd2);
}
HWY_INLINE void transposeWords(V* v) {
    if constexpr (sizeof(Word) == 4) {
        transposeBlocks(v[0], v[1], v[2], v[3]);
    } else {
        const V first = interleaveLower<uint64_t>(v[0], v[1]);
        v[1] = interleaveUpper<uint64_t>(v[0], v[1]);
        v[0] = first;
    }
}
/// The same with whole vectors.
HWY_INLINE void transpose(V* v) {
    transposeBlocks(v[0], v[1], v[2], v[3]);
    if constexpr (kBlocks > 1) {
        transposeBlocks(v[4], v[5], v[6], v[7]);
        ZQV_UNROLL
        for (unsigned i = 0; i < 4; ++i) {
            const V a = v[i], b = v[i + 4];
            v[i] = evenBlocks(a, b);
            v[i + 4] = oddBlocks(a, b);
        }
    }
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
