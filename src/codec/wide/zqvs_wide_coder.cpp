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
#include "codec/wide/zqvs_wide_quarters.h"
#include "codec/wide/zqvs_wide_reader.h"
#include "codec/wide/zqvs_wide_writer.h"
#endif

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {

#if HWY_TARGET == HWY_AVX3_DL

/// Empty at the lossless footprint, and for short floating-point numbers, which no format has. Built in its place: a
/// processor waits before it can copy what was just written in parts.
template <CodecClass kClass>
HWY_INLINE std::optional<WideQuarters<kClass>> findQuarters(const SubblockFormat& format) {
    const bool isFloat = format.componentType == eZQVTextureFormatComponentType::Float;
    if (format.lossy && !isFloat) {
        return std::optional<WideQuarters<kClass>>(std::in_place, *format.lossy, format.componentType);
    }
    return std::nullopt;
}

template <CodecClass kClass>
HWY_INLINE size_t streamBytes(const WideSearch<kClass>& search, unsigned subblock) {
    return kInfoOf<kClass>.bytesForBits(kInfoOf<kClass>.headBits + search.bitCount(subblock));
}

/// Any form but the lossy one.
template <CodecClass kClass>
HWY_INLINE StoredSubblock storeSubblock(const WideSearch<kClass>& search, const StreamWriter<kClass>& writer,
                                        unsigned subblock, size_t budget, uint8_t* data) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    if (search.isConstant(subblock)) {
        const auto base = search.packedBase(subblock);
        std::memcpy(data, &base, kInfo.constantBytes);
        return {kInfo.constantCode, kInfo.constantBytes};
    }
    const size_t bytes = streamBytes(search, subblock);
    if (bytes >= kInfo.rawBytes) {
        SampleMover<kClass>::writeRaw(search.samples[subblock], data);
        return {kInfo.rawCode, kInfo.rawBytes};
    }
    const uint8_t modeInHeader = writer.write(search, subblock, bytes, budget, data);
    return {static_cast<uint8_t>(modeInHeader | kInfo.sizeCode(bytes)), bytes};
}

/// Where the subblocks of a group start in the caller's rows.
class GroupPlaces {
public:
    HWY_INLINE GroupPlaces(const Macroblock& macroblock, size_t first, size_t stride) {
        const Macroblock::Grid grid = macroblock.grid(stride);
        const Wide<uint64_t> positions{
            _mm512_cvtepu16_epi64(_mm_loadu_si128(reinterpret_cast<const __m128i*>(&macroblock.positions[first])))};
        x_ = positions & splat<uint64_t>(0xFF);
        y_ = hn::ShiftRight<8>(positions);
        hn::Store(x_ * splat<uint64_t>(grid.columnBytes) + y_ * splat<uint64_t>(grid.rowBytes), kWide<uint64_t>,
                  offsets_);
    }

    size_t offsetOf(unsigned i) const { return offsets_[i]; }
    /// A bit for each that lies in the first columns and rows of subblocks.
    HWY_INLINE unsigned within(unsigned columns, unsigned rows) const {
        return (splat<uint64_t>(columns) > x_).raw & (splat<uint64_t>(rows) > y_).raw;
    }

private:
    Wide<uint64_t> x_, y_;
    alignas(kWideBytes) uint64_t offsets_[kGroupSubblocks];
};

/// The next macroblock starts in the next cache lines. Rows that lie far apart share few places in the nearest cache,
/// so only the first of them are called there.
HWY_INLINE void announceNextRows(const uint8_t* rows, size_t stride) {
    constexpr unsigned kRows = 8;
    constexpr uintptr_t kLineBytes = 64;
    for (unsigned y = 0; y < kRows; ++y) {
        __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(rows) + y * stride + kLineBytes));
    }
}

/// The trials and the choice take all subblocks of a group before any is stored, so that the steps of each overlap.
template <CodecClass kClass>
size_t compressMacroblock(const Macroblock& macroblock, const uint8_t* rows, size_t stride, Extent valid,
                          uint8_t* headers, uint8_t* slot) {
    using T = LaneOf<kClass>;
    const SampleMover<kClass> mover(stride, macroblock.samples);
    // Subblocks that the valid part cuts are the other coder's.
    const unsigned wholeColumns = valid.width / macroblock.subblock.width;
    const unsigned wholeRows = valid.height / macroblock.subblock.height;
    const SubblockFormat format = macroblock.format;
    const size_t budget = budgetOf(format, kInfoOf<kClass>);
    const std::optional<WideQuarters<kClass>> quarters = findQuarters<kClass>(format);
    size_t used = 0;
    for (size_t first = 0; first < macroblock.positions.size(); first += kGroupSubblocks) {
        WideSearch<kClass> search;
        const GroupPlaces places(macroblock, first, stride);
        const unsigned isWhole = places.within(wholeColumns, wholeRows);
        for (unsigned i = 0; i < kGroupSubblocks; ++i) {
            WideSubblock<T> samples{};
            if (isWhole >> i & 1) [[likely]] {
                samples = mover.readRows(rows + places.offsetOf(i));
            }
            search.runTrials(i, samples);
        }
        StreamWriter<kClass> writer;
        // Two vectors at a time, because the steps for one depend on each other.
        for (unsigned i = 0; i < kGroupSubblocks; i += 2 * kSharingSubblocks<T>) {
            const unsigned next = i + kSharingSubblocks<T>;
            const TrialResults<T> trials[] = {search.compareTrials(i), search.compareTrials(next)};
            const WideChoice<T> choices[] = {search.choose(i, trials[0]), search.choose(next, trials[1])};
            writer.plan(i, choices[0]);
            writer.plan(next, choices[1]);
        }
        announceNextRows(rows, stride);

        // The lossy form waits longest for its layouts, so those of all subblocks are found first.
        const unsigned isLossy = format.lossy ? search.longerThan(8 * budget - kInfoOf<kClass>.headBits) : 0;
        std::array<QuarterRanges<T>, kGroupSubblocks> ranges;
        for (unsigned i : SetBits(quarters ? isLossy : 0)) {
            ranges[i] = quarters->measure(search.samples[i]);
        }
        for (unsigned i = 0; i < kGroupSubblocks; ++i) {
            uint8_t* data = slot + used;
            StoredSubblock stored;
            if ((isWhole & ~isLossy) >> i & 1) [[likely]] {
                stored = storeSubblock(search, writer, i, budget, data);
            } else if (quarters && isWhole >> i & 1) {
                const uint8_t fallbacks = quarters->compress(search.samples[i], ranges[i], data);
                stored = {static_cast<uint8_t>(kLossyHeader | fallbacks), budget};
            } else {
                stored = SubblockWalk(macroblock, stride).compress(first + i, rows, valid, data);
            }
            headers[first + i] = stored.header;
            used += stored.bytes;
        }
    }
    return used;
}

/// Where the subblocks of a group lie, as their headers say. That holds up to the first damaged stream. All are found
/// together, because each lies behind the one before.
template <CodecClass kClass>
class GroupLayout {
public:
    HWY_INLINE GroupLayout(const SubblockFormat& format, const uint8_t* headers, std::span<const uint8_t> slot,
                           size_t start)
        : headers(headers), budget(budgetOf(format, kInfoOf<kClass>)), slot_(slot.data()) {
        constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
        static_assert(!kInfo.heldInWords && kInfo.sizeUnit == 1);
        const auto all = [](size_t value) HWY_ATTR { return hn::Set(kLanes, static_cast<uint16_t>(value)); };
        const auto header = hn::PromoteTo(kLanes, hn::LoadU(hn::Full64<uint8_t>(), headers));
        auto bytes = (header & all(kInfo.losslessBytes(0xFF) - 1)) + all(1);
        auto isLossless = hn::Not(bytes > all(budget)), isOpen = hn::FirstN(kLanes, kGroupSubblocks);
        const auto find = [&](SubblockForm form, auto isForm, size_t bytesOfForm) HWY_ATTR {
            const auto isFound = hn::And(isOpen, isForm);
            isOpen = hn::AndNot(isForm, isOpen);
            bytes = hn::IfThenElse(isFound, all(bytesOfForm), bytes);
            ofForm_[toUnderlying(form)] = isFound.raw;
        };
        find(SubblockForm::Zero, header == all(kZeroHeader), 0);
        find(SubblockForm::Lossy, header > all(format.lossy ? kLossyHeader - 1 : 0xFF), budget);
        find(SubblockForm::Verbatim, header == all(kInfo.rawCode), kInfo.rawBytes);
        find(SubblockForm::Constant, header == all(kInfo.constantCode), kInfo.constantBytes);

        auto ends = bytes + hn::ShiftLeftLanes<1>(bytes);
        ends = ends + hn::ShiftLeftLanes<2>(ends);
        ends = ends + hn::ShiftLeftLanes<4>(ends) + all(start);
        const size_t slotBytes = std::min(slot.size(), kMaxMacroblockBytes);
        const auto fits = hn::Not(ends > all(slotBytes));
        fits_ = fits.raw;
        offsets_[0] = static_cast<uint16_t>(start);
        hn::StoreU(hn::Min(ends, all(slotBytes)), kLanes, offsets_ + 1);
        if (offsets_[kGroupSubblocks - 1] + alignUp(budget, kWideBytes) > slotBytes) [[unlikely]] {
            std::memcpy(copy_ + start, slot.data() + start, slotBytes - start);
            slot_ = copy_;
        }
        isLossless = hn::And(hn::And(isLossless, isOpen), fits);
        ofForm_[toUnderlying(SubblockForm::Lossless)] = isLossless.raw;
        hn::Store(hn::PromoteTo(hn::Full256<uint32_t>(), hn::IfThenElseZero(isLossless, bytes)),
                  hn::Full256<uint32_t>(), losslessBytes);
    }

    /// Those of a form, as far as they lie inside the slot.
    unsigned with(SubblockForm form) const { return ofForm_[toUnderlying(form)] & fits_; }
    /// With eight-bit lanes the budget can be read from there on in whole vectors.
    const uint8_t* dataOf(unsigned i) const { return slot_ + offsets_[i]; }
    size_t offsetOf(unsigned i) const { return offsets_[i]; }

    const uint8_t* const headers;
    const size_t budget;
    alignas(32) uint32_t losslessBytes[kGroupSubblocks];  ///< 0 for any other form

private:
    static constexpr hn::Full128<uint16_t> kLanes{};
    static_assert(kGroupSubblocks == 8);

    const uint8_t* slot_;
    uint16_t offsets_[kGroupSubblocks + 1];
    unsigned ofForm_[kSubblockForms];  ///< A bit for each
    unsigned fits_;
    uint8_t copy_[kMaxMacroblockBytes + 2 * kWideBytes];  ///< Of a group that ends too close to the end of its slot
};

template <CodecClass kClass>
size_t decompressMacroblock(const Macroblock& macroblock, uint8_t* rows, size_t stride, const uint8_t* headers,
                            std::span<const uint8_t> slot) {
    const SampleMover<kClass> mover(stride, macroblock.samples);
    size_t used = 0;
    for (size_t first = 0; first < macroblock.positions.size(); first += kGroupSubblocks) {
        const GroupLayout<kClass> group(macroblock.format, headers + first, slot, used);
        const GroupPlaces places(macroblock, first, stride);
        StreamFields<kClass> fields;
        const unsigned isReadable = fields.read(group, headers + first);

        // Form by form, so that the processor seldom guesses wrong. What it need not guess, it would have to wait for.
        unsigned done = 0;
        const auto write = [&](unsigned i, const WideSubblock<LaneOf<kClass>>& samples) HWY_ATTR {
            mover.writeRows(samples, rows + places.offsetOf(i));
            done |= 1u << i;
        };
        for (unsigned i : SetBits(group.with(SubblockForm::Lossless))) {
            if (isReadable >> i & 1) [[likely]] {
                write(i, fields.decompress(i, group));
            }
        }
        for (unsigned i : SetBits(group.with(SubblockForm::Verbatim))) {
            write(i, mover.readRaw(group.dataOf(i)));
        }
        for (unsigned i : SetBits(group.with(SubblockForm::Constant))) {
            write(i, mover.readConstant(group.dataOf(i)));
        }
        for (unsigned i : SetBits(group.with(SubblockForm::Zero))) {
            write(i, {});
        }
        if (const unsigned lossy = group.with(SubblockForm::Lossy)) {
            if (const std::optional<WideQuarters<kClass>> quarters = findQuarters<kClass>(macroblock.format)) {
                quarters->decompress(lossy, group, headers + first, write);
            }
        }
        for (unsigned i : SetBits(lowOnes(kGroupSubblocks) & ~done)) {
            const SubblockWalk walk(macroblock, stride);
            const size_t start = group.offsetOf(i);
            const size_t taken = walk.decompress(first + i, headers[first + i], slot.subspan(start), rows);
            if (taken != group.offsetOf(i + 1) - start) {
                return walk.decompressFrom(first + i + 1, headers, slot, start + taken, rows);
            }
        }
        used = group.offsetOf(kGroupSubblocks);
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
    if (pixelFormatInfo(pixelClass).laneBytes > 1) {
        return findLongLaneCoder(pixelClass);
    }
    const WideCoder* const coder = HWY_DYNAMIC_DISPATCH(wideCoderFor)(pixelClass);
    return coder ? coder : findShortLaneCoder(pixelClass);
}

}  // namespace ZQV::VantorCompressionGen2
#endif
