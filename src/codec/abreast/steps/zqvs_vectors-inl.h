// Vectors of any width, and functions for their lanes. Each lane has one component. Four lanes are a word, which has
// one sample.

#ifndef ZQV_UNROLL
#define ZQV_UNROLL _Pragma("GCC unroll 32")
#endif

// Marks the encoder's main functions. Those for one pixel format only just fit the instruction cache, so they must be
// adjacent in memory. They start at cache lines, so that changes elsewhere don't shift their loops. Don't mark
// functions that are called while vectors are in use: callers are compiled first, can't know yet which registers those
// functions change, and so save all vectors.
#undef ZQV_STAGE
#if __has_attribute(no_reorder)
#define ZQV_STAGE HWY_NOINLINE __attribute__((no_reorder, aligned(64)))
#else
#define ZQV_STAGE HWY_NOINLINE
#endif

#undef ZQV_STEP  // Written behind the parameters of a lambda, this makes it inline.
#define ZQV_STEP HWY_ATTR __attribute__((always_inline))

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

using Lane = hwy::UnsignedFromSize<ZQV_LANE_BITS / 8>;
using SignedLane = hwy::SignedFromSize<sizeof(Lane)>;
using Word = hwy::UnsignedFromSize<kMaxComponents * sizeof(Lane)>;
using HalfWord = hwy::UnsignedFromSize<sizeof(Word) / 2>;
inline constexpr int kLaneBits = 8 * sizeof(Lane), kWordBits = 8 * sizeof(Word);

inline constexpr size_t kVectorBytes = hn::MaxLanes(hn::ScalableTag<uint8_t>());
template <class T>
using Tag = hn::FixedTag<T, kVectorBytes / sizeof(T)>;
using V = hn::Vec<Tag<uint8_t>>;

/// A 128-bit part of a vector. Few instructions move data between blocks.
using Block = hn::Vec<hn::FixedTag<uint8_t, 16>>;
inline constexpr unsigned kBlocks = kVectorBytes / 16;
inline constexpr unsigned kWordsOfBlock = 16 / sizeof(Word);

template <class T>
HWY_INLINE auto as(V v) {
    return hn::BitCast(Tag<T>(), v);
}
template <class Vector>
HWY_INLINE V bytesOf(Vector v) {
    return hn::BitCast(Tag<uint8_t>(), v);
}

template <class T>
struct alignas(kVectorBytes) Lanes {
    HWY_INLINE operator V() const { return bytesOf(hn::Load(Tag<T>(), lanes)); }

    T lanes[kVectorBytes / sizeof(T)];
};
template <class T, class Value>
constexpr Lanes<T> make(Value valueOf) {
    Lanes<T> result{};
    for (unsigned i = 0; i < std::size(result.lanes); ++i) {
        result.lanes[i] = static_cast<T>(valueOf(i));
    }
    return result;
}
/// Makes a vector in which component `c` of every sample is `valueOf(c)`.
template <class Value>
constexpr Lanes<Lane> makePerComponent(Value valueOf) {
    return make<Lane>([=](unsigned i) { return valueOf(i % kMaxComponents); });
}

/// The total width of the fields before this component.
constexpr unsigned bitsBefore(unsigned component, const PerComponent<uint8_t>& widths) {
    unsigned bits = 0;
    for (unsigned c = 0; c < component; ++c) {
        bits += widths[c];
    }
    return bits;
}

HWY_INLINE V loadu(const uint8_t* data) {
    return hn::LoadU(Tag<uint8_t>(), data);
}
HWY_INLINE void storeu(uint8_t* data, V v) {
    hn::StoreU(v, Tag<uint8_t>(), data);
}
HWY_INLINE void storeBlock(uint8_t* data, Block v) {
    hn::StoreU(v, hn::FixedTag<uint8_t, 16>(), data);
}
template <class T>
HWY_INLINE V set(int64_t value) {
    return bytesOf(hn::Set(Tag<T>(), static_cast<T>(value)));
}
HWY_INLINE V zeros() {
    return hn::Zero(Tag<uint8_t>());
}

// Defines a function that combines two vectors lane by lane. `step` is the name of Highway's function, or an operator
// where a compiler might not inline the function. Shifts by a lane's width or more give 0, except for 32-bit lanes with
// SSE4, which need `shiftLeftByAny` and `shiftRightByAny`.
#undef ZQV_LANE_BY_LANE
#define ZQV_LANE_BY_LANE(name, DefaultLane, step)     \
    template <class T = DefaultLane>                  \
    HWY_INLINE V name(V a, V b) {                     \
        return bytesOf(hn::step(as<T>(a), as<T>(b))); \
    }
ZQV_LANE_BY_LANE(bitAnd, uint8_t, And)
ZQV_LANE_BY_LANE(bitOr, uint8_t, Or)
ZQV_LANE_BY_LANE(bitXor, uint8_t, Xor)
ZQV_LANE_BY_LANE(bitAndNot, uint8_t, AndNot)
ZQV_LANE_BY_LANE(add, Lane, Add)
ZQV_LANE_BY_LANE(sub, Lane, Sub)
ZQV_LANE_BY_LANE(addSaturated, uint8_t, SaturatedAdd)
ZQV_LANE_BY_LANE(subtractSaturated, uint8_t, SaturatedSub)
ZQV_LANE_BY_LANE(multiply, Lane, Mul)
ZQV_LANE_BY_LANE(multiplyHigh, uint16_t, MulHigh)
ZQV_LANE_BY_LANE(max, SignedLane, Max)
ZQV_LANE_BY_LANE(min, SignedLane, Min)
ZQV_LANE_BY_LANE(shiftLeftBy, Lane, operator<<)
ZQV_LANE_BY_LANE(shiftRightBy, Lane, operator>>)

template <class T>
HWY_INLINE V equal(V a, V b) {
    return bytesOf(hn::VecFromMask(Tag<T>(), as<T>(a) == as<T>(b)));
}
template <class T>
HWY_INLINE V greater(V a, V b) {
    return bytesOf(hn::VecFromMask(Tag<T>(), as<T>(a) > as<T>(b)));
}
template <class T, int kCount>
HWY_INLINE V shiftLeft(V a) {
    return bytesOf(hn::ShiftLeft<kCount>(as<T>(a)));
}
template <class T, int kCount>
HWY_INLINE V shiftRight(V a) {
    return bytesOf(hn::ShiftRight<kCount>(as<T>(a)));
}
template <class T>
HWY_INLINE V interleaveLower(V a, V b) {
    return bytesOf(hn::InterleaveLower(Tag<T>(), as<T>(a), as<T>(b)));
}
template <class T>
HWY_INLINE V interleaveUpper(V a, V b) {
    return bytesOf(hn::InterleaveUpper(Tag<T>(), as<T>(a), as<T>(b)));
}
template <class T>
HWY_INLINE V oddEven(V odd, V even) {
    return bytesOf(hn::OddEven(as<T>(odd), as<T>(even)));
}
/// Replaces each index below 16 by the byte that it selects from the same 128-bit block of `table`. Indices with the
/// highest bit set give 0.
HWY_INLINE V lookUp(V table, V indices) {
    return hn::TableLookupBytesOr0(table, indices);
}
HWY_INLINE V select(V mask, V yes, V no) {
    return hn::IfVecThenElse(mask, yes, no);
}
/// Selects single bits: those of `yes` where `mask` is 1, and those of `no` where it is 0.
HWY_INLINE V selectBits(V mask, V yes, V no) {
    return bitOr(bitAnd(mask, yes), bitAndNot(mask, no));
}

/// A mask register or a vector, whichever suits the processor.
using LaneSelection = hn::Mask<Tag<Lane>>;
HWY_INLINE LaneSelection where(V mask) {
    return hn::MaskFromVec(as<Lane>(mask));
}
HWY_INLINE LaneSelection whereEqual(V a, V b) {
    return as<Lane>(a) == as<Lane>(b);
}
HWY_INLINE LaneSelection whereGreater(V a, V b) {
    return hn::RebindMask(Tag<Lane>(), as<SignedLane>(a) > as<SignedLane>(b));
}
HWY_INLINE V selectWhere(LaneSelection selected, V yes, V no) {
    return bytesOf(hn::IfThenElse(selected, as<Lane>(yes), as<Lane>(no)));
}
/// Sets the lanes that are not selected to 0.
HWY_INLINE V keepWhere(LaneSelection selected, V v) {
    return bytesOf(hn::IfThenElseZero(selected, as<Lane>(v)));
}
HWY_INLINE V dropWhere(LaneSelection selected, V v) {
    return bytesOf(hn::IfThenZeroElse(selected, as<Lane>(v)));
}

/// A mask of the `counts` lowest bits of each lane.
HWY_INLINE V lowLaneBits(V counts) {
    static constexpr auto kOnes = make<uint8_t>([](unsigned i) { return lowOnes(i % 16); });
    if constexpr (sizeof(Lane) == 2) {
        const V upper = subtractSaturated(shiftLeft<uint16_t, 8>(counts), set<uint16_t>(8 << 8));
        counts = bitOr(min<uint8_t>(counts, set<uint8_t>(8)), upper);
    }
    return lookUp(kOnes, counts);
}
/// Half of 2^n for each lane n, rounded down: 0, 1, 2 and 4 for lanes of 0, 1, 2 and 3.
HWY_INLINE V halfOf(V exponents) {
    return bytesOf(hn::AverageRound(as<Lane>(lowLaneBits(exponents)), hn::Zero(Tag<Lane>())));
}

HWY_INLINE unsigned bitsByWord(V mask) {
    uint8_t bits[8] = {};
    hn::StoreMaskBits(Tag<Word>(), hn::MaskFromVec(as<Word>(mask)), bits);
    return loadUnaligned<uint16_t>(bits);
}
HWY_INLINE Word wordOf(const V& v, unsigned i) {
    return loadUnaligned<Word>(reinterpret_cast<const uint8_t*>(&v) + i * sizeof(Word));
}
struct alignas(kVectorBytes) PerWord {
    HWY_INLINE void operator=(V v) { hn::Store(as<Word>(v), Tag<Word>(), of); }
    HWY_INLINE operator V() const { return bytesOf(hn::Load(Tag<Word>(), of)); }

    Word of[kVectorBytes / sizeof(Word)];
};

template <class Vector>
HWY_INLINE Block blockOf(Vector v, [[maybe_unused]] unsigned block) {
    if constexpr (sizeof(v) == 16) {
        return v;
    } else {
        constexpr unsigned kUpper = sizeof(v) / 32;
        return blockOf(block < kUpper ? hn::LowerHalf(v) : hn::UpperHalf(hn::FixedTag<uint8_t, sizeof(v) / 2>(), v),
                       block % kUpper);
    }
}
template <size_t kBytes = kVectorBytes, class Load>
HWY_INLINE auto joinBlocks(Load load, unsigned first = 0) {
    if constexpr (kBytes == 16) {
        return load(first);
    } else {
        return hn::Combine(hn::FixedTag<uint8_t, kBytes>(), joinBlocks<kBytes / 2>(load, first + kBytes / 32),
                           joinBlocks<kBytes / 2>(load, first));
    }
}
/// Loads each 128-bit block of a vector from its own address, which `at(block)` returns.
template <class At>
HWY_INLINE V loadBlocks(At at) {
    return joinBlocks([&](unsigned block) HWY_ATTR { return hn::LoadU(hn::FixedTag<uint8_t, 16>(), at(block)); });
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
