// What processors do that have no more than SSE4: they multiply where others shift each lane by a count of its own.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// Highway multiplies too, and that needs some help.
template <class T>
HWY_INLINE V shiftLeftByAny(V a, V counts) {
    const V shifted = shiftLeftBy<T>(a, counts);
    return sizeof(T) != 4 ? shifted : bitAnd(shifted, greater<int32_t>(set<int32_t>(32), counts));
}
template <class T>
HWY_INLINE V shiftRightByAny(V a, V counts) {
    const V shifted = shiftRightBy<T>(a, counts);
    return sizeof(T) != 4 ? shifted : bitAndNot(shiftRight<int32_t, 31>(counts), shifted);
}

/// Each number goes up by the rest first, and loses 7 bits there.
HWY_INLINE V takePacked(V packed, V bytes, V ways) {
    return shiftRight<uint32_t, 7>(multiply<uint32_t>(lookUp(packed, bytes), ways));
}
constexpr uint32_t wayDown(unsigned bits) {
    return 128u >> bits;
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
