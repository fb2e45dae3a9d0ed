// Faster versions of codec functions for 64-bit ARM.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

// Each pair is added in 16 bits, so even 255 + 255 = 510 fits.
HWY_INLINE V sum8(V bytes) {
    return V{vreinterpretq_u8_u16(vpaddlq_u8(bytes.raw))};
}
HWY_INLINE V sum16(V numbers) {
    return V{vreinterpretq_u8_u32(vpaddlq_u16(vreinterpretq_u16_u8(numbers.raw)))};
}
// Subtracts the leading zeros from the lane's width: an 8-bit 5 has five, which gives 3. A lane of
// 0 gives 0.
HWY_INLINE V bitLength(V v) {
    if constexpr (sizeof(Lane) == 1) {
        return set<uint8_t>(8) - V{vclzq_u8(v.raw)};
    } else {
        return sub<uint16_t>(set<uint16_t>(16), V{vreinterpretq_u8_u16(vclzq_u16(vreinterpretq_u16_u8(v.raw)))});
    }
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
