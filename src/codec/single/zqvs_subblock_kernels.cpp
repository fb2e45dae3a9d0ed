/*
 * Chooses a form for one subblock, writes it, and decodes it again. The samples are unpacked into
 * vector lanes, where a search for the best predictor either finds them constant or tells how many
 * bits a lossless stream would take. That size, held against the budget and the raw size, decides
 * between lossless, lossy and raw. The header byte records the choice, and decoding derives form
 * and size from it before it touches the data. All of this is compiled for each vector target and
 * lane width, and a table of functions is picked at run time.
 */
#include "codec/single/zqvs_subblock_kernels.h"

#include "codec/single/zqvs_quarter_kernels.h"
#include "codec/single/zqvs_vector_targets.h"

// clang-format off
#undef HWY_TARGET_INCLUDE
// Highway includes this very file again for each target, so the path must be the file's own.
#define HWY_TARGET_INCLUDE "codec/single/zqvs_subblock_kernels.cpp"
#include <hwy/foreach_target.h>
#include "codec/single/zqvs_sample_vectors-inl.h"
#include "codec/single/zqvs_bit_stream-inl.h"
#include "codec/single/zqvs_lane_format-inl.h"
#include "codec/single/zqvs_predictor-inl.h"
#include "codec/single/zqvs_lossless_stream-inl.h"
// clang-format on

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {

/// Loads a sample, and widens each component's lane to the 32 bits that the lossy coder uses for every pixel format.
template <class T>
ZQV_VECTOR_INLINE Vector<uint32_t> widen(const T* sample) {
    const auto lanes = hn::LoadU(hn::FixedTag<T, kMaxComponents>(), sample);
    if constexpr (sizeof(T) == sizeof(uint32_t)) {
        return lanes;
    } else {
        return hn::PromoteTo(kTag<uint32_t>, lanes);
    }
}

// The reverse of `widen`. Truncation keeps the low bits of each lane, so a value must already fit
// in `T`.
template <class T>
ZQV_VECTOR_INLINE void narrow(Vector<uint32_t> values, T* sample) {
    constexpr hn::FixedTag<T, kMaxComponents> kLanes;
    if constexpr (sizeof(T) == sizeof(uint32_t)) {
        hn::StoreU(values, kLanes, sample);
    } else {
        hn::StoreU(hn::TruncateTo(kLanes, values), kLanes, sample);
    }
}

/// How many unused bits each lane has below its component.
template <class T>
ZQV_VECTOR_INLINE Vector<uint32_t> shiftOf(CodecClass pixelClass) {
    // Shifting a lane by its whole width is undefined, so the count stops one short of it: with
    // 32-bit lanes, 32 becomes 31.
    return hn::Min(widen(LaneFormat<T>::of(pixelClass).unusedBits.data()), splat<uint32_t>(kLaneBits<T> - 1));
}

// The lossy coder wants plain component values, so the unused bits below them are shifted out
// first. The samples lie quarter by quarter, which is why `lanes` can simply run on.
template <class T>
HWY_NOINLINE StoredSubblock compressLossySubblock(const SubblockFormat& format, const Subblock<T>& samples,
                                                  Coverage coverage, uint8_t* data) {
    const Vector<uint32_t> shift = shiftOf<T>(format.pixelClass);
    const T* lanes = reinterpret_cast<const T*>(samples.data());
    alignas(kVectorBytes) SubblockQuarters quarters;
    for (QuarterSamples& quarter : quarters) {
        for (PerComponent<uint32_t>& sample : quarter) {
            hn::StoreU(widen(lanes) >> shift, kTag<uint32_t>, sample.data());
            lanes += kMaxComponents;
        }
    }
    const uint8_t fallbacks =
        compressLossyCompressedSubblockDQuad(*format.lossy, format.componentType, quarters, coverage, data);
    // Bit i of the header marks quarter i as a fallback: with `fallbacks` 4, only quarter 2 is
    // one. The size is the same whatever the samples are.
    return {static_cast<uint8_t>(kLossyHeader | fallbacks), format.lossy->subblockBytes()};
}

template <class T>
HWY_NOINLINE void decompressLossyCompressedSubblock(const SubblockFormat& format, uint8_t header,
                                                    std::span<const uint8_t> data, Subblock<T>& samples) {
    const Vector<uint32_t> shift = shiftOf<T>(format.pixelClass);
    T* lanes = reinterpret_cast<T*>(samples.data());
    for (unsigned quarter = 0; quarter < kRegions; ++quarter) {
        // The two forms of a quarter can't be told apart by their data, only by the quarter's bit
        // in the header.
        const auto decode =
            header >> quarter & 1 ? decompressLossyCompressedSubblockFallback : decompressLossyCompressedSubblockDQuad;
        alignas(kVectorBytes) QuarterSamples values;
        // Quarters have a fixed size, so each is found without decoding those before it. That all
        // of them are there has been checked by `decompressSubblock`.
        decode(*format.lossy, format.componentType, data.subspan(quarter * format.lossy->quarterBytes), values);
        for (const PerComponent<uint32_t>& sample : values) {
            narrow(hn::LoadU(kTag<uint32_t>, sample.data()) << shift, lanes);
            lanes += kMaxComponents;
        }
    }
}

/// Stores the samples raw, but without the unused bits that some pixel formats have between components.
template <class T>
StoredSubblock writeUncompressedSubblock(CodecClass pixelClass, const SubblockSamples& stored, uint8_t* data) {
    const LaneFormat<T>& lanes = LaneFormat<T>::of(pixelClass);
    SubblockSamples packed;
    if (lanes.info.heldIn16Bits) {
        Subblock<T> samples;
        unpack(lanes, stored, samples);
        BitWriter writer(packed.bytes);
        for (const Vector<T>& vector : samples) {
            writer.putVector(vector, load(lanes.valueMask));
        }
        // The last bits may still be in the writer, so this must come before the copy.
        writer.finish();
    }
    // Copies exactly the raw size. What the writer leaves behind its stream stays in the local
    // buffer.
    std::memcpy(data, lanes.info.heldIn16Bits ? packed.bytes : stored.bytes, lanes.info.rawBytes);
    return {lanes.info.rawCode, lanes.info.rawBytes};
}

template <class T>
StoredSubblock writeConstantSubblock(const LaneFormat<T>& lanes, Vector<T> sample, uint8_t* data) {
    // The slack takes what the writer stores beyond the sample. `data` needs room for no more than
    // `constantBytes`.
    uint8_t packed[sizeof(PerComponent<T>) + kStreamSlackBytes];
    BitWriter writer(packed);
    writer.putSample(sample, load(lanes.valueMask));
    writer.finish();
    std::memcpy(data, packed, lanes.info.constantBytes);
    return {lanes.info.constantCode, lanes.info.constantBytes};
}

template <class T>
StoredSubblock compressSubblock(const SubblockFormat& format, const SubblockSamples& stored, Coverage coverage,
                                uint8_t* data) {
    const LaneFormat<T>& lanes = LaneFormat<T>::of(format.pixelClass);
    CoveredLanes<T> partlyCovered;
    // For full coverage this stays unset, and the search gets the shared constant instead.
    if (coverage != kFullCoverage) {
        partlyCovered = CoveredLanes<T>(coverage);
    }
    Subblock<T> samples;
    unpack(lanes, stored, samples);
    const PredictorSearch<T> search(lanes, samples, coverage,
                                    coverage == kFullCoverage ? kAllLanesCovered<T> : partlyCovered);
    // Comes before any comparison of sizes, so a constant subblock is neither lossy nor raw,
    // whatever the budget is.
    if (search.isConstant()) {
        return writeConstantSubblock(lanes, search.best().base, data);
    }

    const size_t bytes = lanes.info.bytesForBits(lanes.info.headBits + search.bitCount());
    const size_t budget = budgetOf(format, lanes.info);
    // Lossy is the last resort: with a budget of 64 bytes, a lossless stream of 64 is kept, and
    // one of 65 is not.
    if (format.lossy && bytes > budget) {
        return compressLossySubblock(format, samples, coverage, data);
    }
    // A lossless stream must be shorter than the raw form. At equal size raw wins, which needs no
    // prediction to decode.
    if (bytes >= lanes.info.rawBytes) {
        return writeUncompressedSubblock<T>(format.pixelClass, stored, data);
    }

    Subblock<T> stream[2];  // The bit writer may write beyond the stream's end, into the second element.
    ZQV_UNROLL
    for (Vector<T>& vector : stream[0]) {
        // The copy below takes `budget` bytes even of a short stream, so what lies behind the
        // stream must be defined.
        vector = hn::Zero(kTag<T>);
    }
    const uint8_t header = writeLosslessStream(lanes, search.best(), bytes, reinterpret_cast<uint8_t*>(stream));
    // The length doesn't depend on the stream, so `data` needs room for the whole budget. The
    // caller moves on by `bytes` only, and the next subblock overwrites the surplus.
    std::memcpy(data, stream, budget);
    return {header, bytes};
}

template <class T>
void fill(Vector<T> sample, Subblock<T>& samples) {
    for (Vector<T>& vector : samples) {
        vector = sample;
    }
}

// Sets all value bits except those of component 1, which become zero.
template <class T>
void writeErrorColorToSubblock(const LaneFormat<T>& lanes, Subblock<T>& samples) {
    fill(hn::IfThenZeroElse(isComponent<T>(1), load(lanes.valueMask)), samples);
}

template <class T>
ZQV_VECTOR_INLINE bool decompressLosslessCompressedSubblock(const LaneFormat<T>& lanes, uint8_t header,
                                                            std::span<const uint8_t> data, Subblock<T>& samples) {
    // Even if the stream is shorter, as many bytes must be readable as can come before the
    // residuals.
    const ReadableBytes stream(data, std::max(lanes.info.losslessBytes(header), kMaxBytesBeforeResiduals));
    LosslessStreamReader<T> reader(lanes, stream.data());
    return reader.read(header, samples);
}

template <class T>
size_t decompressSubblock(const SubblockFormat& format, uint8_t header, std::span<const uint8_t> data,
                          SubblockSamples& stored) {
    const LaneFormat<T>& lanes = LaneFormat<T>::of(format.pixelClass);
    const auto [form, bytes] = interpret(format, lanes.info, header);
    Subblock<T> samples;
    // Must come before any form is read, since the size follows from the header alone and may
    // exceed the data.
    bool isValid = bytes <= data.size();
    if (isValid) {
        switch (form) {
            // This form and the next one yield the stored layout directly, so they return without
            // `pack`.
            case SubblockForm::Zero: std::memset(stored.bytes, 0, lanes.info.verbatimBytes()); return bytes;
            case SubblockForm::Verbatim: std::memcpy(stored.bytes, data.data(), bytes); return bytes;
            case SubblockForm::Packed: {
                const ReadableBytes packed(data, bytes);
                BitReader reader(packed.data());
                for (Vector<T>& vector : samples) {
                    // Takes the vectors with the same mask and in the same order as
                    // `writeUncompressedSubblock` puts them.
                    vector = reader.takeVector(load(lanes.valueMask));
                }
                break;
            }
            case SubblockForm::Constant:
                fill(BitReader(ReadableBytes(data, bytes).data()).takeSample(load(lanes.valueMask)), samples);
                break;
            case SubblockForm::Lossy: decompressLossyCompressedSubblock(format, header, data, samples); break;
            case SubblockForm::Lossless:
                // With a lossy format, `compressSubblock` never keeps a lossless stream above the
                // budget, so such a header means damage, and the stream isn't even read.
                isValid = bytes <= budgetOf(format, lanes.info) &&
                          decompressLosslessCompressedSubblock(lanes, header, data, samples);
                break;
        }
    }
    // Overwrites whatever a failed decoder left in `samples`, so the caller gets defined pixels
    // along with the 0.
    if (!isValid) {
        writeErrorColorToSubblock(lanes, samples);
    }
    pack(lanes, samples, stored);
    return isValid ? bytes : 0;
}

// These tables live as long as the program, so a coder can keep the reference that `find` returns.
template <class T>
constexpr SubblockKernels kKernels{compressSubblock<T>, writeUncompressedSubblock<T>, decompressSubblock<T>};

// Any size other than 1 or 2 gets the 32-bit kernels.
const SubblockKernels* kernelsForLanes(size_t laneBytes) {
    return laneBytes == 1 ? &kKernels<uint8_t> : laneBytes == 2 ? &kKernels<uint16_t> : &kKernels<uint32_t>;
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace ZQV::VantorCompressionGen2 {

// Collects the versions of the function for all targets, so it must be compiled just once, after
// the last of them.
HWY_EXPORT(kernelsForLanes);

const SubblockKernels& SubblockKernels::find(CodecClass pixelClass) {
    return *HWY_DYNAMIC_DISPATCH(kernelsForLanes)(pixelFormatInfo(pixelClass).laneBytes);
}

}  // namespace ZQV::VantorCompressionGen2
#endif
