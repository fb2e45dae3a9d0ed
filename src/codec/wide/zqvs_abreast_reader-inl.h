// Decodes macroblocks with vectors of any width. Compiled once for each target.
#if defined(ZQVS_ABREAST_READER_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_ABREAST_READER_INL_H
#undef ZQVS_ABREAST_READER_INL_H
#else
#define ZQVS_ABREAST_READER_INL_H
#endif

#include "codec/wide/zqvs_abreast_quarter_reader-inl.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {
namespace abreast {

template <CodecClass kClass>
size_t decompressAbreast(const Macroblock& macroblock, uint8_t* rows, size_t stride, const uint8_t* headers,
                         std::span<const uint8_t> slot) {
    size_t used = 0;
    for (unsigned first = 0; first < macroblock.positions.size(); first += kGroupSubblocks) {
        const StoredGroup<kClass> group(macroblock.format, headers + first, slot, used);
        const Rows<kClass> to(macroblock, first, rows, stride);
        // Form by form, so that the processor seldom guesses wrong.
        const unsigned raw = group.with(SubblockForm::Verbatim), constant = group.with(SubblockForm::Constant),
                       zero = group.with(SubblockForm::Zero), lossy = group.with(SubblockForm::Lossy);
        for (unsigned i : SetBits(raw)) {
            for (unsigned r = 0; r < kRegions; r += kBlocks) {
                const auto load = [&](size_t offset) HWY_ATTR {
                    return loadBlocks([&](unsigned block) { return group.dataOf(i) + (r + block) * 32 + offset; });
                };
                to.write(load(0), load(16), [=](unsigned block) { return Region{i, r + block}; });
            }
        }
        for (unsigned i : SetBits(constant | zero)) {
            const V samples = constant >> i & 1 ? set<uint32_t>(loadUnaligned<uint32_t>(group.dataOf(i))) : zeros();
            for (unsigned r = 0; r < kRegions; r += kBlocks) {
                to.write(samples, samples, [=](unsigned block) { return Region{i, r + block}; });
            }
        }
        if (lossy != 0) {
            decompressLossy(macroblock.format, lossy, group, to);
        }
        for (unsigned i : SetBits(lowOnes(kGroupSubblocks) & ~(raw | constant | zero | lossy))) {
            const size_t taken = to.walk(i, group.headers[i], slot.subspan(group.offsetOf(i)));
            if (taken != group.offsetOf(i + 1) - group.offsetOf(i)) {
                return SubblockWalk(macroblock, stride)
                    .decompressFrom(first + i + 1, headers, slot, group.offsetOf(i) + taken, rows);
            }
        }
        used = group.offsetOf(kGroupSubblocks);
    }
    return used;
}

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
