// Loads samples into vectors, with a lane for each component.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

template <CodecClass kClass>
inline constexpr const PixelFormatInfo& kInfoOf = kPixelFormatInfos[toUnderlying(kClass)];

/// Enough bytes for everything that a lossless stream contains before its residuals.
inline constexpr size_t kFrontBytes = 4 * sizeof(Word);
/// The maximum size of a lossless stream's width reductions, offsets and slopes.
template <CodecClass kClass>
inline constexpr unsigned kOptionalBits = [] {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    constexpr unsigned kBits =
        8 * kInfo.componentCount + sumOf(kInfo.compBits) + (kInfo.triesPlane ? kInfo.compBits[0] : 0);
    static_assert(kInfo.headBits + kBits <= 8 * kFrontBytes);
    return kBits;
}();

/// The maximum of each component, in the low bits of its lane.
template <CodecClass kClass>
inline constexpr auto kHighest = makePerComponent([](unsigned c) { return lowOnes(kInfoOf<kClass>.compBits[c]); });

template <CodecClass kClass>
inline constexpr bool kFillsLanes =
    std::ranges::all_of(kInfoOf<kClass>.compBits, [](unsigned bits) { return bits == 0 || bits == kLaneBits; });

/// How many of a lane's `length` lowest bits belong to the component, which is at the top of the lane.
template <CodecClass kClass>
HWY_INLINE V fieldWidth(V length) {
    static constexpr auto kUnused =
        makePerComponent([](unsigned c) { return kLaneBits - kInfoOf<kClass>.compBits[c]; });
    return kFillsLanes<kClass> ? length : subtractSaturated(length, kUnused);
}

/// Moves components from the top of their lanes to the bottom.
template <CodecClass kClass>
HWY_INLINE V atBottom(V components) {
    if constexpr (kFillsLanes<kClass>) {
        return components;
    } else {
        static constexpr auto kFactors = makePerComponent([](unsigned c) { return 1u << kInfoOf<kClass>.compBits[c]; });
        return multiplyHigh(components, kFactors);
    }
}

/// The position of a component's highest bit in an uncompressed sample.
template <CodecClass kClass>
constexpr unsigned highestBitOf(unsigned component) {
    return bitsBefore(component + 1, kInfoOf<kClass>.compBits) - 1;
}

/// Loads samples from rows of pixels, and widens each to four lanes. `at` returns the address for each 128-bit block.
template <CodecClass kClass, class At>
HWY_INLINE V loadSamples(At at) {
    if constexpr (kInfoOf<kClass>.sampleBytes == sizeof(Word)) {
        return loadBlocks(at);
    } else {
        using Packed = hwy::UnsignedFromSize<16 / sizeof(Word) * kInfoOf<kClass>.sampleBytes>;
        static constexpr auto kBytes = make<uint8_t>([](unsigned i) {
            const unsigned sample = i % 16 / sizeof(Word), byte = i % sizeof(Word);
            unsigned source = byte;
            if (!kFillsLanes<kClass>) {
                // A component's lane gets the byte with the component's highest bit, and the byte before that.
                source = highestBitOf<kClass>(byte / sizeof(Lane)) / 8 - 1 + byte % sizeof(Lane);
            }
            return source < kInfoOf<kClass>.sampleBytes ? sample * kInfoOf<kClass>.sampleBytes + source : 0x80;
        });
        V samples = joinBlocks([&](unsigned block) HWY_ATTR {
            const hn::FixedTag<Packed, 16 / sizeof(Packed)> packed;
            return hn::BitCast(hn::FixedTag<uint8_t, 16>(), hn::Set(packed, loadUnaligned<Packed>(at(block))));
        });
        samples = lookUp(samples, kBytes);
        if constexpr (!kFillsLanes<kClass>) {
            static constexpr auto kFactors =
                makePerComponent([](unsigned c) { return 1u << (7 - highestBitOf<kClass>(c) % 8); });
            static constexpr auto kValues =
                makePerComponent([](unsigned c) { return ~lowOnes(16 - kInfoOf<kClass>.compBits[c]); });
            samples = bitAnd(multiply<uint16_t>(samples, kFactors), kValues);
        }
        return samples;
    }
}

/// Loads a vector of samples, with 0 for the components that they lack.
template <size_t kSampleBytes>
HWY_INLINE V loadLanes(const uint8_t* data) {
    if constexpr (kSampleBytes == sizeof(Word)) {
        return loadu(data);
    } else {
        using Sample = hwy::UnsignedFromSize<kSampleBytes>;
        const hn::FixedTag<Sample, kVectorBytes / sizeof(Word)> packed;
        return bytesOf(hn::PromoteTo(Tag<Word>(), hn::LoadU(packed, reinterpret_cast<const Sample*>(data))));
    }
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
