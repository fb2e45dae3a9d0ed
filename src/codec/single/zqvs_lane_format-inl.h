// Loads samples into vectors with one lane for each component, and stores them again. A component is in the upper bits
// of its lane, so arithmetic wraps at its width, and components of different widths line up at their top bits.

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
            decorrelatedMask[lane] = info.triesDecorrelated[c] ? valueMask[lane] : 0;
        }
    }

    static const LaneFormat& of(CodecClass pixelClass);

    // A mask of the lowest `width` bits of each lane's component, or of the whole component if it has fewer.
    ZQV_VECTOR_INLINE Vector<T> fieldMask(Vector<T> width) const {
        return lowLaneBits(width + load(unusedBits)) & load(valueMask);
    }

    ZQV_VECTOR_INLINE Vector<T> fieldWidth(Vector<T> value) const {
        return subtractCounts(bitLength(value), load(unusedBits));
    }

    // Whether the caller's samples are already laid out as four lanes each, and can just be copied.
    bool fillsLanes() const { return info.sampleBytes == sizeof(PerComponent<T>); }

    LaneArray<T> compBits{};
    LaneArray<T> unusedBits{};  // The number of bits in the lane below its component.
    LaneArray<T> valueMask{};
    // The bits of a lane that uncompressed pixels contain: its component's or, if `info.heldIn16Bits`, all 16.
    LaneArray<T> rowMask{};
    LaneArray<T> slopeMask{};
    LaneArray<T> headerModeMask{};
    LaneArray<T> modeMask{};  // The bits of a prediction mode that are in the subblock's stream, not its header.
    LaneArray<T> widthCodeMask{};
    LaneArray<T> decorrelatedMask{};  // Set for components that the encoder tries to predict from another one.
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

template <class T>
HWY_NOINLINE void unpack(const LaneFormat<T>& format, const SubblockSamples& stored, Subblock<T>& samples) {
    // Longer loads would span several of the stores that have just written the pixels, and have to wait for them.
    using Run = std::conditional_t<sizeof(T) == sizeof(uint32_t), uint64_t, uint32_t>;
    if (format.fillsLanes()) {
        std::memcpy(static_cast<void*>(samples.data()), stored.bytes, sizeof samples);
    } else {
        const uint64_t lowMask = low64(load(format.rowMask)), highMask = high64(load(format.rowMask));
        const uint8_t* bytes = stored.bytes;
        for (Vector<T>& vector : samples) {
            const uint64_t low = spreadBits(loadUnaligned<Run>(bytes), lowMask);
            bytes += hwy::PopCount(lowMask) / 8;
            const uint64_t high = spreadBits(loadUnaligned<Run>(bytes), highMask);
            bytes += hwy::PopCount(highMask) / 8;
            vector = as<T>(hn::InsertLane(hn::Set(kTag<uint64_t>, low), 1, high));
        }
    }
    if (format.info.heldIn16Bits) {
        for (Vector<T>& vector : samples) {
            vector &= load(format.valueMask);
        }
    }
}

template <class T>
HWY_NOINLINE void pack(const LaneFormat<T>& format, const Subblock<T>& samples, SubblockSamples& stored) {
    if (format.fillsLanes()) {
        std::memcpy(stored.bytes, samples.data(), sizeof samples);
        return;
    }
    const uint64_t lowMask = low64(load(format.rowMask)), highMask = high64(load(format.rowMask));
    const size_t lowCount = hwy::PopCount(lowMask), highCount = hwy::PopCount(highMask);
    uint8_t* bytes = stored.bytes;
    for (const Vector<T>& vector : samples) {  // One store is enough, as no vector has more than 64 used bits.
        storeUnaligned(bytes, packBits(low64(vector), lowMask) | packBits(high64(vector), highMask) << lowCount % 64);
        bytes += (lowCount + highCount) / 8;
    }
}

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
