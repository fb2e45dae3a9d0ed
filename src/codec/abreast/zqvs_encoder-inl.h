// Codes macroblocks with vectors of any width. Compiled once for each target.
#if defined(ZQVS_ENCODER_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_ENCODER_INL_H
#undef ZQVS_ENCODER_INL_H
#else
#define ZQVS_ENCODER_INL_H
#endif

#include <hwy/highway.h>

#include "codec/abreast/zqvs_abreast_coder.h"

#if HWY_TARGET != HWY_EMU128
#include "codec/abreast/zqvs_lossless_reader-inl.h"
#include "codec/abreast/zqvs_lossless_writer-inl.h"
#include "codec/abreast/zqvs_quarter_writer-inl.h"
#endif

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {

#if HWY_TARGET != HWY_EMU128
namespace abreast {

/// Where the subblocks of a macroblock lie. Those that the valid part cuts are the other coder's. Here they read as the
/// macroblock's first one, which must be whole.
struct Places {
    HWY_INLINE Places(const Macroblock& macroblock, unsigned first, const uint8_t* pixels, size_t stride,
                      Extent valid) {
        const Macroblock::Grid grid = macroblock.grid(stride);
        const auto isWhole = [&](Position position) {
            return macroblock.validPartOf(position, valid) == macroblock.subblock;
        };
        ZQV_UNROLL
        for (unsigned i = 0; i < kAbreast; ++i) {
            rows[i] = pixels + grid.offsetOf(macroblock.positions[first + i]);
        }
        if (!isWhole(macroblock.positions.back())) [[unlikely]] {  // the bottom right corner
            for (unsigned i = 0; i < kAbreast; ++i) {
                const bool isOther = !isWhole(macroblock.positions[first + i]);
                rows[i] = isOther ? pixels : rows[i];
                isCut |= isOther << i;
            }
        }
    }

    template <CodecClass kClass>
    HWY_INLINE void read(size_t stride, unsigned samplesPerPixel, V* samples) const {
        readSamples<kClass>(rows, stride, samplesPerPixel, samples);
    }

    static HWY_INLINE unsigned numberOf(unsigned i) { return i; }
    HWY_INLINE const uint8_t* rowsOf(unsigned i, const uint8_t* /*pixels*/, const Macroblock::Grid& /*grid*/) const {
        return rows[i];
    }

    const uint8_t* rows[kAbreast];
    unsigned isCut = 0;
};

/// The same with two sides. Whole rows are read, so of a cut macroblock there is a copy.
struct PairedPlaces {
    HWY_INLINE PairedPlaces(const Macroblock& macroblock, unsigned first, const uint8_t* pixels, size_t stride,
                            Extent valid)
        : stride(stride) {
        positions = &macroblock.positions[first];
        const bool isColumnFirst = positions[1].x == 0;
        order = kSubblockNumbers[isColumnFirst];
        const Extent last = macroblock.validPartOf(macroblock.positions.back(), valid);
        if (last != macroblock.subblock) [[unlikely]] {
            for (unsigned i = 0; i < kAbreast; ++i) {
                isCut |= (macroblock.validPartOf(positions[i], valid) != macroblock.subblock) << order[i];
            }
            this->stride = (macroblock.positions.back().x + 1) * macroblock.grid(0).columnBytes;
            for (unsigned y = 0; y < valid.height; ++y) {
                std::memcpy(copy + y * this->stride, pixels + y * stride, valid.width * macroblock.pixelBytes);
            }
            pixels = copy;
        }
        const Macroblock::Grid grid = macroblock.grid(this->stride);
        const size_t start = grid.offsetOf(positions[0]);
        rows = pixels + start;
        toSecond = grid.offsetOf(positions[isColumnFirst ? 1 : 2]) - start;
        toThird = grid.offsetOf(positions[4]) - start;
    }

    template <CodecClass kClass>
    HWY_INLINE void read(size_t /*stride*/, unsigned samplesPerPixel, V* samples) const {
        readPairs<kClass>(rows, toSecond, toThird, stride, samplesPerPixel, samples);
    }

    /// In the vectors.
    HWY_INLINE unsigned numberOf(unsigned i) const { return order[i]; }
    HWY_INLINE const uint8_t* rowsOf(unsigned i, const uint8_t* pixels, const Macroblock::Grid& grid) const {
        return pixels + grid.offsetOf(positions[i]);
    }

    const Position* positions;
    const uint8_t* order;
    const uint8_t* rows;
    size_t stride, toSecond, toThird;
    unsigned isCut = 0;
    uint8_t copy[kMaxMacroblockBytes / 4];  // for components of 8 bits
};

/// Copies the stream of one subblock to its place, where its residuals start within a byte. `room` is for all that
/// follow.
template <CodecClass kClass>
HWY_INLINE void writeStream(const Streams& streams, const Packed& packed, unsigned i, size_t room, uint8_t* data) {
    constexpr size_t kMost = kInfoOf<kClass>.rawBytes, kSure = std::min(kMost, 64 * sizeof(Lane));
    const unsigned bytes = streams.bytes.of[i];
    const int up = static_cast<int>(streams.startBits.of[i]), down = static_cast<int>(streams.restBits.of[i]);
    const uint8_t* const residuals = packed.bytes[i] + Packed::kStart - streams.startBytes.of[i];
    const auto residualsFrom = [&](size_t offset) HWY_ATTR { return loadShifted(residuals + offset, up, down); };
    uint8_t copy[kMost];
    uint8_t* const stream = room < kSure ? copy : data;
    ZQV_UNROLL
    for (size_t offset = 0; offset < kSure; offset += kVectorBytes) {
        const V residuals = residualsFrom(offset);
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
        std::memcpy(stream + kSure, rest, bytes - kSure);
    }
    if (stream == copy) [[unlikely]] {
        std::memcpy(data, copy, bytes);
    }
}

/// The same with two sides.
HWY_INLINE void writeStream(const Streams& streams, const Packed& packed, bool isAny, unsigned i, size_t room,
                            uint8_t* data) {
    constexpr size_t kMostFront = 16, kSure = kMostFront + kVectorBytes;
    static constexpr auto kRests = [] {
        std::array<uint8_t, 2 * kMostFront> rests{};
        for (unsigned i = 0; i < rests.size(); ++i) {
            rests[i] = i < kMostFront ? i : 0x80;
        }
        return rests;
    }();
    const unsigned bytes = streams.bytes.of[i], start = streams.startBytes.of[i];
    const uint8_t* const residuals = packed.bytes[i] + Packed::kStart;
    const V first = loadu(residuals), up = set<int32_t>(streams.startBits.of[i]);
    const hn::FixedTag<uint8_t, kMostFront> block;
    const Half front = hn::Load(block, streams.fronts[i]);
    const Half restOfFront = hn::TableLookupBytesOr0(front, hn::LoadU(block, &kRests[start]));
    uint8_t copy[kSure + kVectorBytes];
    const bool isLong = bytes > start + kVectorBytes;
    uint8_t* const stream = room < (isLong ? sizeof copy : kSure) ? copy : data;
    storeHalf(stream, front);
    storeu(stream + start, bitOr(shiftUp(first, zeros(), up), zeroExtend(restOfFront)));
    if (isLong || stream == copy) [[unlikely]] {
        const V second = isAny ? loadu(residuals + kVectorBytes) : zeros();
        storeu(stream + start + kVectorBytes, shiftUp(second, first, up));
        if (stream == copy) {
            std::memcpy(data, copy, std::clamp<size_t>(room, bytes, 2 * kVectorBytes));
        }
    }
}

/// Up to `kMost` bytes.
template <size_t kMost>
HWY_INLINE void clear(uint8_t* from, uint8_t* end) {
    constexpr size_t kStep = kVectorBytes / kSides;
    const hn::FixedTag<uint8_t, kStep> step;
    if (end < from + kStep) [[unlikely]] {
        std::memset(from, 0, std::max(from, end) - from);
        return;
    }
    ZQV_UNROLL
    for (size_t back = kStep; back <= kMost; back += kStep) {
        hn::StoreU(hn::Zero(step), step, std::max(from, end - back));
    }
}

template <CodecClass kClass>
size_t compressAbreast(const Macroblock& macroblock, const uint8_t* rows, size_t stride, Extent valid, uint8_t* headers,
                       uint8_t* slot) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    if (macroblock.validPartOf({}, valid) != macroblock.subblock) [[unlikely]] {
        return SingleCoder(macroblock, stride).compressAll(rows, valid, headers, slot);
    }
    const SubblockFormat& format = macroblock.format;
    const size_t budget = budgetOf(format, kInfo), mostBytes = format.lossy ? budget : kInfo.rawBytes - 1;
    uint8_t *data = slot, *end = slot;
    uint8_t* streamEnd = slot;  // What is written behind the last stream is cleared again.
    for (unsigned first = 0; first < macroblock.positions.size(); first += kAbreast) {
        const std::conditional_t<kSides == 1, Places, PairedPlaces> places(macroblock, first, rows, stride, valid);
        V samples[kSideSamples];
        places.template read<kClass>(stride, macroblock.samples, samples);
        Streams streams;
        choose<kClass>(samples, static_cast<unsigned>(8 * mostBytes), streams);
        if (first == 0) {
            // The next macroblock starts in the next cache lines.
            for (unsigned y = 0; y < 16; ++y) {
                __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(rows) + y * stride + 64));
            }
        }
        const unsigned isRare = places.isCut | streams.isConstant | streams.isTooLong;
        const unsigned isUsual = ~isRare & lowOnes(kAbreast);
        Packed packed;
        constexpr bool kIsLong = sizeof(Lane) > 1;
        const bool isAny = kIsLong || (streams.hasLongSamples & isUsual);
        if (isUsual != 0 && isAny) {
            pack<kClass, true>(samples, streams, packed);
        } else if (isUsual != 0) {
            pack<kClass, kIsLong>(samples, streams, packed);
        }

        // What the subblocks before left of their part of the slot is free as well.
        end = std::max(end, data + std::popcount(~places.isCut & lowOnes(kAbreast)) * budget);
        LossySubblocks lossy;
        for (unsigned n = 0; n < kAbreast; ++n) {
            const unsigned i = places.numberOf(n);
            StoredSubblock stored;
            if (!(isRare >> i & 1)) [[likely]] {
                const size_t room = std::max(end, data) - data;
                if constexpr (kSides == 1) {
                    writeStream<kClass>(streams, packed, i, room, data);
                } else {
                    writeStream(streams, packed, isAny, i, room, data);
                }
                streamEnd = data + std::min<size_t>(kInfo.rawBytes, room);
                stored = {static_cast<uint8_t>(streams.headers.of[i]), streams.bytes.of[i]};
            } else if (places.isCut >> i & 1) {
                stored = SingleCoder(macroblock, stride).compress(first + n, rows, valid, data);
            } else if (streams.isConstant >> i & 1) {
                std::memcpy(data, places.rowsOf(n, rows, macroblock.grid(stride)), kInfo.constantBytes);
                stored = {kInfo.constantCode, kInfo.constantBytes};
            } else if (format.lossy) {
                lossy.add(i, data, headers + first + n);
                stored = {kLossyHeader, budget};
            } else {
                SubblockShape(kInfo.sampleBytes, macroblock.samples)
                    .gather(places.rowsOf(n, rows, macroblock.grid(stride)), stride, macroblock.subblock, data);
                stored = {kInfo.rawCode, kInfo.rawBytes};
            }
            headers[first + n] = stored.header;
            data += stored.bytes;
        }
        if (lossy.count != 0) {
            writeLossy<kClass>(format, samples, lossy);
        }
    }
    // With two sides, the first 64 bytes are clear.
    constexpr size_t kToClear = kSides == 1 ? kInfo.rawBytes : kInfo.rawBytes - std::min(kInfo.rawBytes, kVectorBytes);
    if constexpr (kToClear > 0) {
        clear<kToClear>(data, streamEnd);
    }
    return data - slot;
}

template <CodecClass kClass>
constexpr AbreastCoder kCoder{compressAbreast<kClass>, decompressAbreast<kClass>};

template <CodecClass... kClasses>
const AbreastCoder* coderAmong(CodecClass pixelClass) {
    const AbreastCoder* coder = nullptr;
    ((coder = pixelClass == kClasses ? &kCoder<kClasses> : coder), ...);
    return coder;
}

template <class Component>
const AbreastCoder* find(CodecClass pixelClass) {
    using enum CodecClass;
    if constexpr (sizeof(Component) == 1) {
        return coderAmong<R8, RG8, RGBA8>(pixelClass);
    } else {
        return coderAmong<R16, RG16, RGBA16, RGB10A2>(pixelClass);
    }
}

const AbreastCoder* coderFor(CodecClass pixelClass) {
    return find<Lane>(pixelClass);
}

}  // namespace abreast
using abreast::coderFor;

#else

const AbreastCoder* coderFor(CodecClass) {
    return nullptr;
}

#endif

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
