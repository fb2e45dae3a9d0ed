// Reads the lossy form. Compiled once for each target.
#if defined(ZQVS_ABREAST_QUARTER_READER_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_ABREAST_QUARTER_READER_INL_H
#undef ZQVS_ABREAST_QUARTER_READER_INL_H
#else
#define ZQVS_ABREAST_QUARTER_READER_INL_H
#endif

#include "codec/wide/zqvs_abreast_group-inl.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {
namespace abreast {

/// The lossy ones of a group, a bit for each. Nothing is read behind a subblock's `group.budget` bytes.
template <CodecClass kClass>
HWY_NOINLINE void decompressLossy(const SubblockFormat&, unsigned subblocks, const StoredGroup<kClass>& group,
                                  const Rows<kClass>& rows) {
    for (unsigned i : SetBits(subblocks)) {
        rows.walk(i, group.headers[i], {group.dataOf(i), group.budget});
    }
}

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
