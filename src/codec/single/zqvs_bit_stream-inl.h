// Reads and writes the bit streams of compressed subblocks. Masks tell which bits of a vector are in the stream.

#include <cstring>

#include "codec/format/zqvs_field_writer.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

#if HWY_TARGET == HWY_AVX2 && HWY_ARCH_X86_64 && !defined(HWY_DISABLE_BMI2_FMA)

HWY_INLINE uint64_t packBits(uint64_t lanes, uint64_t mask) {
    return _pext_u64(lanes, mask);
}

HWY_INLINE uint64_t spreadBits(uint64_t bits, uint64_t mask) {
    return _pdep_u64(bits, mask);
}

#else

/// Calls `move(run, gap)` for each run of ones in `mask`, with a mask of the run and the number of all zeros below it.
template <class Move>
void forEachRun(uint64_t mask, Move move) {
    for (int packed = 0; mask != 0;) {
        const int start = std::countr_zero(mask);
        const uint64_t run = mask & ~(mask + (uint64_t{1} << start));
        move(run, start - packed);
        packed += std::countr_one(run >> start);
        mask ^= run;
    }
}

inline uint64_t packBits(uint64_t lanes, uint64_t mask) {
    uint64_t bits = 0;
    forEachRun(mask, [&](uint64_t run, int gap) { bits |= (lanes & run) >> gap; });
    return bits;
}

inline uint64_t spreadBits(uint64_t bits, uint64_t mask) {
    uint64_t lanes = 0;
    forEachRun(mask, [&](uint64_t run, int gap) { lanes |= bits << gap & run; });
    return lanes;
}

#endif

template <class T>
ZQV_VECTOR_INLINE uint64_t low64(Vector<T> vector) {
    return hn::GetLane(as<uint64_t>(vector));
}

template <class T>
ZQV_VECTOR_INLINE uint64_t high64(Vector<T> vector) {
    return hn::ExtractLane(as<uint64_t>(vector), 1);
}

/// A mask of the first sample's bits in the low 64 bits of a vector. A sample has four lanes.
template <class T>
inline constexpr uint64_t kFirstSampleBits = sizeof(T) == 1 ? UINT32_MAX : UINT64_MAX;

class BitWriter : public FieldWriter {
public:
    using FieldWriter::FieldWriter;

    template <class T>
    ZQV_VECTOR_INLINE void putVector(Vector<T> fields, Vector<T> mask) {
        uint64_t bits = packBits(low64(fields), low64(mask));
        auto count = static_cast<unsigned>(hwy::PopCount(low64(mask)));
        const auto highCount = static_cast<unsigned>(hwy::PopCount(high64(mask)));
        if (count + highCount >= 64) {
            put(bits, count);
            bits = count = 0;
        }
        put(packBits(high64(fields), high64(mask)) << count | bits, count + highCount);
    }

    // Writes only the first sample of `fields`, which has one field for each component.
    template <class T>
    ZQV_VECTOR_INLINE void putSample(Vector<T> fields, Vector<T> mask) {
        if constexpr (kSamplesPerVector<T> == 1) {
            putVector(fields, mask);
        } else {
            const uint64_t ofFirst = low64(mask) & kFirstSampleBits<T>;
            put(packBits(low64(fields), ofFirst), static_cast<unsigned>(hwy::PopCount(ofFirst)));
        }
    }
};

class BitReader {
public:
    explicit BitReader(const uint8_t* bytes) : bytes_(bytes) {}

    size_t position() const { return position_; }
    void skip(size_t count) { position_ += count; }

    ZQV_VECTOR_INLINE uint64_t take(unsigned count) { return takeMasked(lowOnes(count)); }

    template <class T>
    ZQV_VECTOR_INLINE Vector<T> takeVector(Vector<T> mask) {
        const Vector<uint64_t> low = hn::Set(kTag<uint64_t>, takeMasked(low64(mask)));
        return as<T>(hn::InsertLane(low, 1, takeMasked(high64(mask))));
    }

    // Reads one field for each component, and repeats them throughout the vector.
    template <class T>
    ZQV_VECTOR_INLINE Vector<T> takeSample(Vector<T> mask) {
        if constexpr (kSamplesPerVector<T> == 1) {
            return takeVector(mask);
        } else {
            return repeatSample(as<T>(hn::Set(kTag<uint64_t>, takeMasked(low64(mask) & kFirstSampleBits<T>))), 0);
        }
    }

private:
    ZQV_VECTOR_INLINE uint64_t takeMasked(uint64_t mask) {
        const auto low = loadUnaligned<uint64_t>(bytes_ + position_ / 8);
        const auto high = loadUnaligned<uint64_t>(bytes_ + position_ / 8 + 1);
        const unsigned shift = position_ % 8;
        position_ += hwy::PopCount(mask);
        return spreadBits(low >> shift | high << (8 - shift), mask);
    }

    const uint8_t* bytes_;
    size_t position_ = 0;
};

/// Bytes for a BitReader, which may read past their end. If `data` has too few for that, they are copied and padded.
class ReadableBytes {
public:
    ReadableBytes(std::span<const uint8_t> data, size_t bytes) : bytes_(data.data()) {
        if (data.size() >= bytes + kStreamSlackBytes) {
            return;
        }
        std::memset(copy_, 0, bytes + kStreamSlackBytes);
        std::memcpy(copy_, data.data(), data.size());
        bytes_ = copy_;
    }
    ReadableBytes(const ReadableBytes&) = delete;

    const uint8_t* data() const { return bytes_; }

private:
    const uint8_t* bytes_;
    uint8_t copy_[kMaxSubblockBytes + kStreamSlackBytes];
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
