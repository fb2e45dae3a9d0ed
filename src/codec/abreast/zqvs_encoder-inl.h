// Encodes macroblocks.

#include "codec/single/zqvs_single_coder.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// Clears the bytes from `from` to `end`, of which there are at most `kMost`.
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

/// Whether all residuals count as too long for the faster form of `pack`, because components have more than 8 bits.
inline constexpr bool kHasLongSamples = sizeof(Lane) > 1;

template <CodecClass kClass>
ZQV_STAGE size_t compressAbreast(const Macroblock& macroblock, const uint8_t* rows, size_t stride, Extent valid,
                                 uint8_t* headers, uint8_t* slot) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    if (macroblock.validPartOf({}, valid) != macroblock.subblock) [[unlikely]] {
        return SingleCoder(macroblock, stride).compressAll(rows, valid, headers, slot);
    }
    const SubblockFormat& format = macroblock.format;
    const size_t budget = budgetOf(format, kInfo), mostBytes = format.lossy ? budget : kInfo.rawBytes - 1;
    // Vector stores can leave unrelated stack memory behind the last subblock. That is cleared up to `streamEnd`, as
    // other processes may see it.
    uint8_t *data = slot, *end = slot, *streamEnd = slot;
    for (unsigned first = 0; first < macroblock.positions.size(); first += kAbreast) {
        const SourceRows source(macroblock, first, rows, stride, valid);
        V samples[kSideSamples];
        source.template read<kClass>(macroblock.samples, samples);
        Streams streams;
        choose<kClass>(samples, static_cast<unsigned>(8 * mostBytes), streams);
        if (first == 0) {
            // Prefetches the next macroblock, which starts in the next cache line of each row.
            for (unsigned y = 0; y < 16; ++y) {
                __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(rows) + y * stride + 64));
            }
        }
        const unsigned isRare = source.isCut | streams.isConstant | streams.isTooLong;
        const unsigned isUsual = ~isRare & lowOnes(kAbreast);
        PackedResiduals packed;
        const bool isAny = kHasLongSamples || (streams.hasLongSamples & isUsual);
        if (isUsual != 0 && isAny) {
            pack<kClass, true>(samples, streams, packed);
        } else if (isUsual != 0) {
            pack<kClass, kHasLongSamples>(samples, streams, packed);
        }

        // Vectors may write beyond a subblock's data, but not beyond `end`. This leaves room for `budget` bytes of each
        // whole subblock. Subblocks that an edge of the picture cuts don't count, as `SingleCoder` writes them.
        end = std::max(end, data + std::popcount(~source.isCut & lowOnes(kAbreast)) * budget);
        LossySubblocks lossy;
        for (unsigned n = 0; n < kAbreast; ++n) {
            const unsigned i = source.numberOf(n);
            StoredSubblock stored;
            if (!(isRare >> i & 1)) [[likely]] {
                const size_t room = std::max(end, data) - data;
                packed.template writeStream<kClass>(streams, i, isAny, room, data);
                streamEnd = data + std::min<size_t>(kInfo.rawBytes, room);
                stored = {static_cast<uint8_t>(streams.headers.of[i]), streams.bytes.of[i]};
            } else if (source.isCut >> i & 1) {
                stored = SingleCoder(macroblock, stride).compress(first + n, rows, valid, data);
            } else if (streams.isConstant >> i & 1) {
                std::memcpy(data, source.rowsOf(n, rows, macroblock.grid(stride)), kInfo.constantBytes);
                stored = {kInfo.constantCode, kInfo.constantBytes};
            } else if (format.lossy) {
                lossy.add(i, data, headers + first + n);
                stored = {kLossyHeader, budget};
            } else {
                macroblock.shape.gather(source.rowsOf(n, rows, macroblock.grid(stride)), stride, macroblock.subblock,
                                        data);
                stored = {kInfo.rawCode, kInfo.rawBytes};
            }
            headers[first + n] = stored.header;
            data += stored.bytes;
        }
        if (lossy.count != 0) {
            writeLossy<kClass>(format, samples, lossy);
        }
    }
    constexpr size_t kToClear = kInfo.rawBytes - std::min(kInfo.rawBytes, PackedResiduals::kClearBytes);
    if constexpr (kToClear > 0) {
        clear<kToClear>(data, streamEnd);
    }
    return data - slot;
}

/// Names all functions of the encoder in the order of their calls, in which compilers then place them in memory.
template <CodecClass kClass>
constexpr auto encoderOf() {
    void(compressAbreast<kClass>), void(choose<kClass>), void(pack<kClass, kHasLongSamples>), void(pack<kClass, true>);
    void(writeLossy<kClass, true>), void(writeLossy<kClass, false>);
    return compressAbreast<kClass>;
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
