// Moves samples between vectors and within them.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// The eight samples of a subblock's quarter take one 128-bit block in each of this many vectors. The other blocks hold
/// other quarters.
inline constexpr unsigned kRegionVectors = kRegionSamples / kWordsOfBlock;
/// In how many steps a subblock's four quarters are processed, with one quarter in each 128-bit block of a vector.
inline constexpr unsigned kSets = kRegions / kBlocks;
/// The quarter in 128-bit block `block` of a vector that has set `set` of a subblock's quarters. If vectors have two
/// blocks, for example, set 0 has quarters 0 and 2, and set 1 has quarters 1 and 3.
constexpr unsigned quarterOf(unsigned set, unsigned block) {
    return set % kSets + block * 2 % kRegions + block / 2;
}

/// The least number of bytes that are read of a lossy subblock's quarter. Shorter quarters are copied first, so that
/// nothing behind the compressed data is read.
inline constexpr int kReadBytes = 16;

/// 128 bits for each subblock, in two vectors with 64 bits each.
struct Bits128 {
    V low, high;
};
/// Calls `step` twice for every four subblocks: `step(0, join)` is for the first two, and `step(2, join)` for the last
/// two. `join(a, b)` returns a 64-bit number for each subblock of the step. Its lower half is the subblock's 32-bit
/// number in `a`, and its upper half the one in `b`.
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
/// Selects 32-bit numbers by index from the whole vector.
HWY_INLINE V take32(V v, V indices) {
    return bytesOf(hn::TableLookupLanes(as<uint32_t>(v), hn::IndicesFromVec(Tag<uint32_t>(), as<uint32_t>(indices))));
}

/// Transposes the 4 x 4 numbers of 32 bits that the vectors have in each 128-bit block.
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
/// Transposes the 32-bit numbers of four vectors or, if these have more than 128 bits, of eight.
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
