// Codes macroblocks with vectors of any width. Compiled once for each target.
#if defined(ZQVS_ABREAST_CODER_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_ABREAST_CODER_INL_H
#undef ZQVS_ABREAST_CODER_INL_H
#else
#define ZQVS_ABREAST_CODER_INL_H
#endif

#include <hwy/highway.h>

#include "codec/wide/zqvs_wide_coder.h"

#if HWY_TARGET != HWY_EMU128
#include "codec/wide/zqvs_abreast_quarter_writer-inl.h"
#include "codec/wide/zqvs_abreast_reader-inl.h"
#include "codec/wide/zqvs_abreast_streams-inl.h"
#endif

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {

#if HWY_TARGET != HWY_EMU128
namespace abreast {

/// Where the subblocks of a macroblock lie. Those that the valid part cuts are the other coder's. Here they read as the
/// macroblock's first one, which must be whole.
struct Places {
    // By itself, so that the compiler leaves the places in memory, from where loads take them at no cost.
    HWY_NOINLINE Places(const Macroblock& macroblock, unsigned first, const uint8_t* pixels, size_t stride,
                        Extent valid) {
        const Macroblock::Grid grid = macroblock.grid(stride);
        // A subblock counts as cut if it is partly or wholly outside.
        const auto isWhole = [&](Position position) {
            return macroblock.validPartOf(position, valid) == macroblock.subblock;
        };
        ZQV_UNROLL
        for (unsigned i = 0; i < kAbreast; ++i) {
            const Position& position = macroblock.positions[first + i];
            rows[i] = pixels + position.y * grid.rowBytes + position.x * grid.columnBytes;
        }
        // The valid part starts at the top left, so if this last subblock is whole, all others are
        // too, and the loop can be skipped.
        if (!isWhole(macroblock.positions.back())) [[unlikely]] {  // the bottom right corner
            for (unsigned i = 0; i < kAbreast; ++i) {
                const bool isOther = !isWhole(macroblock.positions[first + i]);
                // Keeps the vector loads inside the picture. What is computed for a cut subblock
                // is ignored later.
                rows[i] = isOther ? pixels : rows[i];
                isCut |= isOther << i;
            }
        }
    }

    const uint8_t* rows[kAbreast];
    unsigned isCut = 0;
};

/// As many bytes at most does `writeStream` write.
template <CodecClass kClass>
inline constexpr size_t kMostWritten = std::max<size_t>(kInfoOf<kClass>.rawBytes, kVectorBytes);

/// Copies the stream of one subblock to its place, where its residuals start within a byte. `room` is for all that
/// follow.
template <CodecClass kClass>
HWY_INLINE void writeStream(const Streams& streams, const Packed& packed, unsigned i, size_t room, uint8_t* data) {
    // `kSure` bytes are stored for every stream, however short, so that the loop has a fixed
    // length. With 8-bit lanes and a `kMost` of 128, that is 64, and only longer streams take the
    // extra step below.
    constexpr size_t kMost = kMostWritten<kClass>, kSure = std::min(kMost, 64 * sizeof(Lane));
    const unsigned bytes = streams.bytes.of[placeOf(i)];
    const int up = static_cast<int>(streams.startBits.of[placeOf(i)]),
              down = static_cast<int>(streams.restBits.of[placeOf(i)]);
    const uint8_t* const residuals = packed.bytes[i] + Packed::kStart;
    const auto residualsFrom = [&](size_t offset) HWY_ATTR { return loadShifted(residuals + offset, up, down); };
    uint8_t copy[kMost];
    // With less room than the fixed stores need, they go to a local copy, of which just the stream
    // itself is copied out at the end.
    uint8_t* const stream = room < kSure ? copy : data;
    ZQV_UNROLL
    for (size_t offset = 0; offset < kSure; offset += kVectorBytes) {
        const V residuals = residualsFrom(offset);
        // The front may end in the same byte in which the residuals start, so the two are merged
        // rather than stored one over the other. Neither may have bits set where the other has its
        // own.
        storeu(stream + offset, offset < Streams::kFrontBytes
                                    ? bitOr(residuals, loadFront<Streams::kFrontBytes>(streams.fronts[i] + offset))
                                    : residuals);
    }
    if (kSure < kMost && bytes > kSure) [[unlikely]] {
        uint8_t rest[std::max(kMost - kSure, kVectorBytes)];
        ZQV_UNROLL
        for (size_t offset = 0; offset < sizeof rest; offset += kVectorBytes) {
            storeu(rest + offset, residualsFrom(kSure + offset));
        }
        // Unlike the stores above, this copies the exact length, as the check of `room` covers
        // only the first `kSure` bytes.
        std::memcpy(stream + kSure, rest, bytes - kSure);
    }
    if (stream == copy) [[unlikely]] {
        std::memcpy(data, copy, bytes);
    }
}

/// Up to `kMost` bytes.
template <size_t kMost>
HWY_INLINE void clear(uint8_t* from, uint8_t* end) {
    constexpr size_t kStep = std::min<size_t>(kVectorBytes, 32);
    const hn::FixedTag<uint8_t, kStep> step;
    // `end` may even be before `from`, if subblocks of other forms came after the last stream and
    // went past its surplus. The length is then 0.
    if (end < from + kStep) [[unlikely]] {
        std::memset(from, 0, std::max(from, end) - from);
        return;
    }
    ZQV_UNROLL
    for (size_t back = kStep; back <= kMost; back += kStep) {
        // Goes backwards from the end and stops at `from`, so stores overlap instead of leaving
        // the range. With steps of 32 and 70 bytes to clear, they start at 38, 6 and then 0.
        hn::StoreU(hn::Zero(step), step, std::max(from, end - back));
    }
}

// Takes `kAbreast` subblocks at a time through prediction and packing, then goes through them one
// by one, since where each starts depends on the sizes before it. Subblocks for which a lossless
// stream doesn't suit are sorted out by bit masks, in which bit i stands for subblock `first + i`.
template <CodecClass kClass>
size_t compressAbreast(const Macroblock& macroblock, const uint8_t* rows, size_t stride, Extent valid, uint8_t* headers,
                       uint8_t* slot) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    // `Places` lets cut subblocks read as the first one, so if that isn't whole itself, the other
    // coder takes the entire macroblock.
    if (macroblock.validPartOf({}, valid) != macroblock.subblock) [[unlikely]] {
        return SubblockWalk(macroblock, stride).compressAll(rows, valid, headers, slot);
    }
    const SubblockFormat& format = macroblock.format;
    // The longest lossless stream worth keeping, by the same rule as in the single coder: without
    // a lossy format it must be shorter than raw. For 64 raw bytes that is 63, or 504 bits.
    const size_t budget = budgetOf(format, kInfo), mostBytes = format.lossy ? budget : kInfo.rawBytes - 1;
    uint8_t *data = slot, *streamEnd = slot;  // What is written behind the last stream is cleared again.
    for (unsigned first = 0; first < macroblock.positions.size(); first += kAbreast) {
        const Places places(macroblock, first, rows, stride, valid);
        V samples[kSubblockSamples];
        readSamples<kClass>(places.rows, stride, macroblock.samples, samples);
        Streams streams;
        choose<kClass>(samples, static_cast<unsigned>(8 * mostBytes), streams);
        if (first == 0) {
            // The next macroblock starts in the next cache lines.
            for (unsigned y = 0; y < 16; ++y) {
                // The address can be outside the picture, so it is computed as an integer.
                // Prefetching it can't fault.
                __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(rows) + y * stride + 64));
            }
        }
        const unsigned isRare = places.isCut | streams.isConstant | streams.isTooLong;
        // With four abreast, if subblock 3 is cut and subblock 0 constant, `isRare` is 0b1001 and
        // `isUsual` 0b0110.
        const unsigned isUsual = ~isRare & lowOnes(kAbreast);
        Packed packed;
        constexpr bool kIsLong = sizeof(Lane) > 1;
        // Long samples of a rare subblock don't matter, as its packed bits are never used. If no
        // subblock is usual, `packed` stays unset, and nothing reads it.
        if (isUsual != 0 && (kIsLong || (streams.hasLongSamples & isUsual))) {
            pack<kClass, true>(samples, streams, packed);
        } else if (isUsual != 0) {
            pack<kClass, kIsLong>(samples, streams, packed);
        }

        // What the subblocks before left of their part of the slot is free as well.
        uint8_t* const end = data + std::popcount(~places.isCut & lowOnes(kAbreast)) * budget;
        LossySubblocks lossy;
        for (unsigned i = 0; i < kAbreast; ++i) {
            StoredSubblock stored;
            if (!(isRare >> i & 1)) [[likely]] {
                // A cut subblock moves `data` on without being counted in `end`, so `data` may be
                // past it. The room is then 0, not a huge unsigned number.
                writeStream<kClass>(streams, packed, i, std::max(end, data) - data, data);
                // As far as the fixed stores may have reached. Later subblocks overwrite the
                // surplus, so only that of the last stream is left to clear.
                streamEnd = std::min(data + kMostWritten<kClass>, std::max(end, data));
                stored = {static_cast<uint8_t>(streams.headers.of[placeOf(i)]), streams.bytes.of[placeOf(i)]};
            } else if (places.isCut >> i & 1) {
                stored = SubblockWalk(macroblock, stride).compress(first + i, rows, valid, data);
            } else if (streams.isConstant >> i & 1) {
                // All samples are equal, so the first pixel's bytes stand for the whole subblock.
                std::memcpy(data, places.rows[i], kInfo.constantBytes);
                stored = {kInfo.constantCode, kInfo.constantBytes};
            } else if (format.lossy) {
                // Only noted here, as the size is known in advance. Writing it after the loop also
                // keeps the surplus of earlier streams from landing on it.
                lossy.add(i, data);
                stored = {kLossyHeader, budget};
            } else {
                SubblockShape(kInfo.sampleBytes, macroblock.samples)
                    .gather(places.rows[i], stride, macroblock.subblock, data);
                stored = {kInfo.rawCode, kInfo.rawBytes};
            }
            headers[first + i] = stored.header;
            data += stored.bytes;
        }
        if (lossy.count != 0) {
            // Needs the headers that the loop has just stored, so it can't come earlier.
            writeLossy<kClass>(format, samples, lossy, headers + first);
        }
    }
    clear<kMostWritten<kClass>>(data, streamEnd);
    return data - slot;
}

template <CodecClass kClass>
constexpr WideCoder kCoder{compressAbreast<kClass>, decompressAbreast<kClass>};

// Null if the class isn't in the list.
template <CodecClass... kClasses>
const WideCoder* coderAmong(CodecClass pixelClass) {
    const WideCoder* coder = nullptr;
    ((coder = pixelClass == kClasses ? &kCoder<kClasses> : coder), ...);
    return coder;
}

template <class Component>
const WideCoder* find(CodecClass pixelClass) {
    using enum CodecClass;
    // All lanes in a build of this code have one size, so classes of the other size find no coder
    // here.
    if constexpr (sizeof(Component) == 1) {
        return coderAmong<R8, RG8, RGBA8>(pixelClass);
    } else {
        return coderAmong<R16, RG16, RGBA16, RGB10A2>(pixelClass);
    }
}

const WideCoder* coderFor(CodecClass pixelClass) {
    return find<Lane>(pixelClass);
}

}  // namespace abreast
using abreast::coderFor;

#else

// Without real vectors there is no wide coder for any class, so callers must be ready for null.
const WideCoder* coderFor(CodecClass) {
    return nullptr;
}

#endif

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
