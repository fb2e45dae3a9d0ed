#include "codec/wide/zqvs_wide_coder.h"

// Highway's target for processors that can move single bytes and bits. The other is the fallback that it always wants.
#define HWY_WANT_AVX3_DL
#define HWY_DISABLED_TARGETS (HWY_SSSE3 | HWY_SSE4 | HWY_AVX2 | HWY_AVX3)

// clang-format off
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "codec/wide/zqvs_wide_coder.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>
// clang-format on

#if HWY_TARGET == HWY_AVX3_DL
#include "codec/wide/zqvs_wide_reader.h"
#endif

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {

#if HWY_TARGET == HWY_AVX3_DL

template <CodecClass kClass>
StoredSubblock storeSubblock(const WideSearch<kClass>& search, unsigned subblock, unsigned budget, uint8_t* data) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    constexpr uint32_t kAllFlat = Mode::Flat * 0x01010101;
    if (search.modes[subblock] == kAllFlat) {
        const uint32_t base = search.bases[subblock];
        std::memcpy(data, &base, kInfo.constantBytes);
        return {kInfo.constantCode, kInfo.constantBytes};
    }
    const size_t bytes = kInfo.bytesForBits(kInfo.headBits + search.bitCount(subblock));
    if (bytes >= kInfo.rawBytes) {
        SampleMover<kClass>::writeRaw(search.samples[subblock], data);
        return {kInfo.rawCode, kInfo.rawBytes};
    }
    const StreamFront<kClass> front(search, subblock);
    writeLosslessStream(search, subblock, front, budget, data);
    return {static_cast<uint8_t>(front.header | kInfo.sizeCode(bytes)), bytes};
}

/// The trials and the choice take all subblocks of a group before any is stored, so that the steps of each overlap.
template <CodecClass kClass>
size_t compressMacroblock(const Macroblock& macroblock, const uint8_t* rows, size_t stride, Extent valid,
                          std::span<uint8_t> headers, std::span<uint8_t> slot) {
    using T = LaneOf<kClass>;
    const SampleMover<kClass> mover(stride, macroblock.config.samples);
    const Macroblock::Grid grid = macroblock.grid(stride);
    // Subblocks that the valid part cuts are the other coder's.
    const unsigned wholeColumns = valid.width / macroblock.subblock.width;
    const unsigned wholeRows = valid.height / macroblock.subblock.height;
    const size_t budget = budgetOf(macroblock.format, kInfoOf<kClass>);
    const size_t mostLossless = macroblock.format.lossy ? budget : SIZE_MAX;
    size_t used = 0;
    for (size_t first = 0; first < macroblock.positions.size(); first += kGroupSubblocks) {
        WideSearch<kClass> search;
        const Position* positions = &macroblock.positions[first];
        unsigned isWhole = 0;
        for (unsigned i = 0; i < kGroupSubblocks; ++i) {
            WideSubblock<T> samples{};
            if (positions[i].x < wholeColumns && positions[i].y < wholeRows) [[likely]] {
                isWhole |= 1u << i;
                samples = mover.readRows(rows + grid.offsetOf(positions[i]));
            }
            search.runTrials(i, samples);
        }
        for (unsigned i = 0; i < kGroupSubblocks; i += kSharingSubblocks<T>) {
            search.choose(i);
        }
        for (unsigned i = 0; i < kGroupSubblocks; ++i) {
            const size_t losslessBytes = kInfoOf<kClass>.bytesForBits(kInfoOf<kClass>.headBits + search.bitCount(i));
            uint8_t* data = slot.data() + used;
            const StoredSubblock stored = isWhole >> i & 1 && losslessBytes <= mostLossless
                                              ? storeSubblock(search, i, budget, data)
                                              : macroblock.compressSubblock(first + i, rows, stride, valid, data);
            headers[first + i] = stored.header;
            used += stored.bytes;
        }
    }
    return used;
}

/// Where the subblocks of a group lie, as their headers say. That holds up to the first damaged stream.
template <CodecClass kClass>
class GroupStreams {
public:
    static constexpr size_t kReadableBytes = StreamFields<kClass>::kReadableBytes;

    HWY_INLINE GroupStreams(const SubblockFormat& format, const uint8_t* headers, std::span<const uint8_t> slot,
                            size_t start) {
        constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
        static constexpr uint8_t kNothing[kWideQuarterBytes] = {};
        const size_t budget = budgetOf(format, kInfo);
        offsets[0] = start;
        for (unsigned i = 0; i < kGroupSubblocks; ++i) {
            const auto [form, bytes] = interpret(format, kInfo, headers[i]);
            const size_t left = slot.size() - offsets[i];
            const bool fits = bytes <= left;
            offsets[i + 1] = offsets[i] + (fits ? bytes : 0);
            const bool isLossless = form == SubblockForm::Lossless && fits && bytes <= budget;
            losslessBytes[i] = isLossless ? bytes : 0;
            streams[i] = isLossless ? slot.data() + offsets[i] : kNothing;
            if (isLossless && left < kReadableBytes) [[unlikely]] {
                std::memset(copies_[i], 0, kReadableBytes);
                streams[i] = static_cast<const uint8_t*>(std::memcpy(copies_[i], streams[i], bytes));
            }
        }
    }
    GroupStreams(const GroupStreams&) = delete;

    size_t offsets[kGroupSubblocks + 1];
    const uint8_t* streams[kGroupSubblocks];
    alignas(16) uint32_t losslessBytes[kGroupSubblocks];  ///< 0 for any other form

private:
    uint8_t copies_[kGroupSubblocks][kReadableBytes];
};

template <CodecClass kClass>
size_t decompressMacroblock(const Macroblock& macroblock, uint8_t* rows, size_t stride,
                            std::span<const uint8_t> headers, std::span<const uint8_t> slot) {
    const SampleMover<kClass> mover(stride, macroblock.config.samples);
    const Macroblock::Grid grid = macroblock.grid(stride);
    size_t used = 0;
    for (size_t first = 0; first < macroblock.positions.size(); first += kGroupSubblocks) {
        const GroupStreams<kClass> group(macroblock.format, &headers[first], slot, used);
        StreamFields<kClass> fields;
        unsigned isReadable = 0;
        for (unsigned i = 0; i < kGroupSubblocks; i += kReadTogether) {
            isReadable |= fields.read(i, group.streams + i, &headers[first + i], group.losslessBytes + i) << i;
        }
        for (unsigned i = 0; i < kGroupSubblocks; ++i) {
            if (group.losslessBytes[i] != 0 && isReadable >> i & 1) [[likely]] {
                mover.writeRows(fields.decompress(i, group.streams[i]),
                                rows + grid.offsetOf(macroblock.positions[first + i]));
                continue;
            }
            const size_t bytes = macroblock.decompressSubblock(first + i, headers[first + i],
                                                               slot.subspan(group.offsets[i]), rows, stride);
            if (bytes != group.offsets[i + 1] - group.offsets[i]) {
                return macroblock.decompressFrom(first + i + 1, group.offsets[i] + bytes, headers, slot, rows, stride);
            }
        }
        used = group.offsets[kGroupSubblocks];
    }
    return used;
}

template <CodecClass kClass>
constexpr WideCoder kCoder{compressMacroblock<kClass>, decompressMacroblock<kClass>};

const WideCoder* wideCoderFor(CodecClass pixelClass) {
    switch (pixelClass) {
        case CodecClass::R8: return &kCoder<CodecClass::R8>;
        case CodecClass::RG8: return &kCoder<CodecClass::RG8>;
        case CodecClass::RGBA8: return &kCoder<CodecClass::RGBA8>;
        default: return nullptr;
    }
}

#else

const WideCoder* wideCoderFor(CodecClass) {
    return nullptr;
}

#endif

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace ZQV::VantorCompressionGen2 {

HWY_EXPORT(wideCoderFor);

const WideCoder* WideCoder::find(CodecClass pixelClass) {
    return HWY_DYNAMIC_DISPATCH(wideCoderFor)(pixelClass);
}

}  // namespace ZQV::VantorCompressionGen2
#endif
