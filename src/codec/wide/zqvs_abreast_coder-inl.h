// Encodes RGBA8 macroblocks with vectors of any width. Compiled once for each target.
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

/// Where the subblocks of a macroblock lie. Those that the valid part cuts are the other coder's, and read as zeros
/// here.
struct Places {
    HWY_INLINE Places(const Macroblock& macroblock, unsigned first, const uint8_t* pixels, size_t stride,
                      Extent valid) {
        static constexpr uint8_t kZeros[32] = {};
        const Macroblock::Grid grid = macroblock.grid(stride);
        for (unsigned i = 0; i < kAbreast; ++i) {
            const Position position = macroblock.positions[first + i];
            const bool isWhole = 8u * position.x + 8 <= valid.width && 4u * position.y + 4 <= valid.height;
            rows[i] = isWhole ? pixels + grid.offsetOf(position) : kZeros;
            strides[i] = isWhole ? stride : 0;
            isCut |= !isWhole << i;
        }
    }

    const uint8_t* rows[kAbreast];
    size_t strides[kAbreast];
    unsigned isCut = 0;
};

/// Copies the stream of one subblock to its place, where its residuals start within a byte. `room` is for all that
/// follow.
HWY_INLINE void writeStream(const Streams& streams, const Packed& packed, unsigned i, size_t room, uint8_t* data) {
    constexpr size_t kFrontBytes = 16, kSure = 64, kMost = 128, kMostWritten = kFrontBytes + kSure;
    const unsigned bytes = streams.bytes.of[i], start = streams.startBytes.of[i];
    const int up = static_cast<int>(streams.startBits.of[i]), down = static_cast<int>(streams.restBits.of[i]);
    const auto residualsFrom = [&](size_t offset) HWY_ATTR {
        const uint8_t* const from = packed.bytes[i] + Packed::kStart + offset;
        return bitOr(bytesOf(hn::ShiftLeftSame(as<uint64_t>(loadu(from)), up)),
                     bytesOf(hn::ShiftRightSame(as<uint64_t>(loadu(from - 1)), down)));
    };
    uint8_t copy[kFrontBytes + kMost];
    uint8_t* const stream = room < kMostWritten ? copy : data;
    std::memcpy(stream, streams.fronts[i], kFrontBytes);
    storeu(stream + start, bitOr(residualsFrom(0), loadu(streams.fronts[i] + start)));
    ZQV_UNROLL
    for (size_t offset = kVectorBytes; offset < kSure; offset += kVectorBytes) {
        storeu(stream + start + offset, residualsFrom(offset));
    }
    if (bytes > start + kSure) [[unlikely]] {
        uint8_t rest[kMost - kSure];
        ZQV_UNROLL
        for (size_t offset = 0; offset < sizeof rest; offset += kVectorBytes) {
            storeu(rest + offset, residualsFrom(kSure + offset));
        }
        std::memcpy(stream + start + kSure, rest, bytes - start - kSure);
    }
    if (stream == copy) [[unlikely]] {
        std::memcpy(data, copy, bytes);
    }
}

/// As many subblocks as go side by side, from `first` on. Returns where the last one ends.
template <CodecClass kClass>
HWY_INLINE size_t compressSome(const Macroblock& macroblock, unsigned first, const uint8_t* rows, size_t stride,
                               Extent valid, uint8_t* headers, uint8_t* slot, size_t used) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    const SubblockFormat& format = macroblock.format;
    const size_t budget = budgetOf(format, kInfo), mostBytes = format.lossy ? budget : kInfo.rawBytes - 1;
    const Places places(macroblock, first, rows, stride, valid);
    V samples[kSubblockSamples];
    readSamples(places.rows, places.strides, samples);
    Streams streams;
    choose<kClass>(samples, static_cast<unsigned>(8 * mostBytes), streams);
    if (first == 0) {
        // The next macroblock starts in the next cache lines.
        for (unsigned y = 0; y < 16; ++y) {
            __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(rows) + y * stride + 64));
        }
    }
    const unsigned isRare = places.isCut | streams.isConstant | streams.isTooLong;
    Packed packed;
    if (streams.hasLongSamples & ~isRare) {
        pack<true>(samples, streams, packed);
    } else if (isRare != lowOnes(kAbreast)) {
        pack<false>(samples, streams, packed);
    }

    // What the subblocks before left of their part of the slot is free as well.
    const size_t end = used + std::popcount(~places.isCut & lowOnes(kAbreast)) * budget;
    LossySubblocks lossy;
    for (unsigned i = 0; i < kAbreast; ++i) {
        uint8_t* const data = slot + used;
        StoredSubblock stored;
        if (!(isRare >> i & 1)) [[likely]] {
            writeStream(streams, packed, i, end - std::min(used, end), data);
            stored = {kInfo.sizeCode(streams.bytes.of[i]), streams.bytes.of[i]};
        } else if (places.isCut >> i & 1) {
            stored = SubblockWalk(macroblock, stride).compress(first + i, rows, valid, data);
        } else if (streams.isConstant >> i & 1) {
            std::memcpy(data, places.rows[i], kInfo.constantBytes);
            stored = {kInfo.constantCode, kInfo.constantBytes};
        } else if (format.lossy) {
            lossy.add(i, data);
            stored = {kLossyHeader, budget};
        } else {
            for (unsigned k = 0; k < kSubblockSamples; ++k) {
                storeUnaligned(data + k * sizeof(uint32_t), numberOf(samples[k], i));
            }
            stored = {kInfo.rawCode, kInfo.rawBytes};
        }
        headers[first + i] = stored.header;
        used += stored.bytes;
    }
    if (lossy.count != 0) {
        writeLossy<kClass>(format, samples, lossy, headers + first);
    }
    return used;
}

template <CodecClass kClass>
size_t compressAbreast(const Macroblock& macroblock, const uint8_t* rows, size_t stride, Extent valid, uint8_t* headers,
                       uint8_t* slot) {
    if (macroblock.samples != 1) [[unlikely]] {
        return SubblockWalk(macroblock, stride).compressAll(rows, valid, headers, slot);
    }
    size_t used = 0;
    for (unsigned first = 0; first < 8; first += kAbreast) {
        used = compressSome<kClass>(macroblock, first, rows, stride, valid, headers, slot, used);
    }
    return used;
}

template <CodecClass kClass>
constexpr WideCoder kCoder{compressAbreast<kClass>, decompressAbreast<kClass>};

/// Only for classes whose lanes are as wide as `Lane`.
const WideCoder* coderFor(CodecClass pixelClass) {
    if constexpr (sizeof(Lane) == 1) {
        return pixelClass == CodecClass::RGBA8 ? &kCoder<CodecClass::RGBA8> : nullptr;
    }
    return nullptr;
}

}  // namespace abreast
using abreast::coderFor;

#else

const WideCoder* coderFor(CodecClass) {
    return nullptr;
}

#endif

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
