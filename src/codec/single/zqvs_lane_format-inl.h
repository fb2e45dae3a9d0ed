// A pixel class as vector constants, and the way between its samples and lanes. Each component lies in the top bits of
// its lane: arithmetic then wraps at the component's width for free, and a narrower component lines up with the top
// bits of its reference.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

template <class T>
struct LaneFormat {
    constexpr LaneFormat() = default;

    constexpr explicit LaneFormat(const PixelFormatInfo& classInfo) : info(classInfo) {
        for (unsigned lane = 0; lane < valueMask.size(); ++lane) {
            const unsigned c = lane % kMaxComponents;
            compBits[lane] = info.compBits[c];
            unusedBits[lane] = kLaneBits<T> - info.compBits[c];
            valueMask[lane] = ~lowOnes(unusedBits[lane]);
            rowMask[lane] = info.heldIn16Bits && c < info.componentCount ? lowOnes(kLaneBits<T>) : valueMask[lane];
            slopeMask[lane] = lowOnes(unusedBits[lane] + info.compBits[c] / 2) & valueMask[lane];
            headerModeMask[lane] = c == 0 ? lowOnes(info.headerModeBits) : 0;
            modeMask[lane] = lowOnes(info.modeBits[c]) & ~headerModeMask[lane];
            widthCodeMask[lane] = lowOnes(info.widthCodeBits[c]);
            triesDecorrelated[lane] = info.triesDecorrelated[c] ? lowOnes(kLaneBits<T>) : 0;
        }
    }

    static const LaneFormat& of(CodecClass pixelClass);

    // The bits of each lane that a field of `width` bits covers, if it is no wider than the component.
    ZQV_VECTOR_INLINE Vector<T> fieldMask(Vector<T> width) const {
        return lowLaneBits(width + load(unusedBits)) & load(valueMask);
    }

    ZQV_VECTOR_INLINE Vector<T> fieldWidth(Vector<T> value) const {
        return subtractCounts(bitLength(value), load(unusedBits));
    }

    // The caller's samples already are four lanes.
    bool fillsLanes() const { return info.sampleBytes == sizeof(PerComponent<T>); }

    LaneArray<T> compBits{};
    LaneArray<T> unusedBits{};  // below the component
    LaneArray<T> valueMask{};
    LaneArray<T> rowMask{};  // the bits that the caller's rows hold
    LaneArray<T> slopeMask{};
    LaneArray<T> headerModeMask{};
    LaneArray<T> modeMask{};  // the bits of the mode that the stream holds
    LaneArray<T> widthCodeMask{};
    LaneArray<T> triesDecorrelated{};
    PixelFormatInfo info;
};

template <class T>
const LaneFormat<T>& LaneFormat<T>::of(CodecClass pixelClass) {
    static constexpr auto kFormats = [] {
        std::array<LaneFormat, kPixelClassCount> formats;
        for (size_t i = 0; i < kPixelClassCount; ++i) {
            if (kPixelFormatInfos[i].laneBytes == sizeof(T)) {
                formats[i] = LaneFormat(kPixelFormatInfos[i]);
            }
        }
        return formats;
    }();
    return kFormats[toUnderlying(pixelClass)];
}

/// Reads 32 samples whose bits, back to back, are those of `mask`.
template <class T>
HWY_NOINLINE void spreadSamples(const uint8_t* bytes, const LaneArray<T>& mask, Subblock<T>& samples) {
    BitReader reader(bytes);
    const Vector<T> fields = load(mask);
    for (Vector<T>& vector : samples) {
        vector = reader.takeVector(fields);
    }
}

template <class T>
HWY_NOINLINE void packSamples(const Subblock<T>& samples, const LaneArray<T>& mask, SubblockSamples& packed) {
    BitWriter writer(packed.bytes);
    const Vector<T> fields = load(mask);
    for (const Vector<T>& vector : samples) {
        writer.putVector(vector, fields);
    }
    writer.finish();
}

template <class T>
ZQV_VECTOR_INLINE void unpack(const LaneFormat<T>& format, const SubblockSamples& stored, Subblock<T>& samples) {
    if (format.fillsLanes()) {
        std::memcpy(static_cast<void*>(samples.data()), stored.bytes, sizeof samples);
    } else {
        spreadSamples(stored.bytes, format.rowMask, samples);
    }
    if (format.info.heldIn16Bits) {
        for (Vector<T>& vector : samples) {
            vector &= load(format.valueMask);
        }
    }
}

template <class T>
ZQV_VECTOR_INLINE void pack(const LaneFormat<T>& format, const Subblock<T>& samples, SubblockSamples& stored) {
    if (format.fillsLanes()) {
        std::memcpy(stored.bytes, samples.data(), sizeof samples);
    } else {
        packSamples(samples, format.rowMask, stored);
    }
}

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
