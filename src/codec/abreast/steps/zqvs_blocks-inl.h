// Moves samples between vectors and within them.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// The number of vectors for a region's samples, if each block has samples of one region.
inline constexpr unsigned kRegionVectors = kRegionSamples / kWordsOfBlock;
/// A subblock's quarters are processed in this many sets, with one quarter for each block of a vector.
inline constexpr unsigned kSets = kRegions / kBlocks;
/// The number of the quarter in a block of a set. Quarters that are neighbours in a row are in neighbouring blocks.
constexpr unsigned quarterOf(unsigned set, unsigned block) {
    return set % kSets + block * 2 % kRegions + block / 2;
}

/// The minimum size of a read. Shorter quarters are copied first, so that no read leaves the data.
inline constexpr int kReadBytes = 16;

/// 128 bits for each subblock, in two vectors with 64 bits each.
struct Bits128 {
    V low, high;
};
/// Calls `step` twice: for the first two of every four subblocks, and for the last two. Passes the number of the first
/// of these subblocks, and a function that joins their 32-bit numbers from two vectors to 64 bits.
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

/// Transposes the 32-bit numbers of each block.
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
/// Transposes the 32-bit numbers of four vectors or, if they have several blocks, of eight.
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
