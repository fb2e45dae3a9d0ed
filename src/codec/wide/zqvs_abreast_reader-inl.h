// Decodes macroblocks with vectors of any width. Compiled once for each target.
#if defined(ZQVS_ABREAST_READER_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_ABREAST_READER_INL_H
#undef ZQVS_ABREAST_READER_INL_H
#else
#define ZQVS_ABREAST_READER_INL_H
#endif

#include "codec/wide/zqvs_abreast_quarter_reader-inl.h"
#include "codec/wide/zqvs_abreast_samples-inl.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {
namespace abreast {

/// Whatever a stream claims, it is read no further than this behind its start.
inline constexpr size_t kMostBehindStart = 192;

/// For `moveDown`.
constexpr uint32_t wayDown(unsigned bits) {
    return kShiftsLanes ? bits : 128u >> bits;
}
/// Moves each word by up to 7 bits. If it cannot be shifted alone, it goes up by the rest first, and loses 7 bits
/// there.
HWY_INLINE V moveDown(V words, V ways) {
    if constexpr (kShiftsLanes) {
        return shiftRightBy<uint32_t>(words, ways);
    } else {
        return shiftRight<uint32_t, 7>(multiply<uint32_t>(words, ways));
    }
}

/// Takes samples of `width` bits each to a word, the first from bit `start`. The last four start `width` / 2 bytes
/// behind the first.
struct Extraction {
    uint8_t bytes[4 * kRegionSamples];  ///< Within a block, or none
    uint32_t ways[kRegionSamples];      ///< Of each word
};
inline constexpr unsigned kMostSampleBits = 25;
alignas(64) inline constexpr auto kExtractions = [] {
    std::array<Extraction, 8 * 32 + 1> result{};
    for (unsigned start = 0; start < 8; ++start) {
        for (unsigned width = 0; width <= kMostSampleBits; ++width) {
            Extraction& to = result[start * 32 + width];
            for (unsigned i = 0; i < kRegionSamples; ++i) {
                const unsigned bit = start + i * width - i / 4 * (width / 2 * 8);
                to.ways[i] = wayDown(bit % 8);
                for (unsigned byte = 0; byte < 4; ++byte) {
                    to.bytes[4 * i + byte] = bit / 8 + byte < 16 ? bit / 8 + byte : 0x80;
                }
            }
        }
    }
    return result;
}();

/// What the streams of subblocks hold before their residuals.
struct Fields {
    HWY_INLINE Fields() {}  // NOLINT: a compiler forgets the processor for one of its own

    /// Sends a damaged stream's reader to the start of the slot.
    void close(unsigned subblock) {
        for (Region& region : regions) {
            region.first.of[subblock] = region.last.of[subblock] = region.extraction.of[subblock] = 0;
        }
    }

    struct Region {
        HWY_INLINE Region() {}  // NOLINT

        Numbers first, last;  ///< Where its samples start in the slot, and the last four of them
        Numbers extraction;   ///< In bytes from the start of `kExtractions`
        Split split;
        V sign, constant;
    };
    Region regions[kRegions];
    V isNeighbor;
    V references;  ///< For `lookUp`: where the reference is added, its lane, and else zero
    V base;
    unsigned isReadable, hasLongSamples;  ///< A bit for each subblock
};

template <CodecClass kClass>
HWY_NOINLINE void readFields(const uint8_t* slot, const int16_t* offsets, const int16_t* sizes, Fields& fields) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    const auto front = [=](unsigned i) HWY_ATTR {
        return loadBlocks([=](unsigned block) { return slot + offsets[i + 4 * block]; });
    };
    V head = front(0), base = front(1), side = front(2), side2 = front(3);
    transposeBlocks(head, base, side, side2);
    const V mode = split<kInfo.modeBits>(head);
    const V code = split<kInfo.widthCodeBits>(shiftRight<uint32_t, 4 * kModeFieldBits>(head));
    const auto has = [=](uint8_t mask, uint8_t bits)
                         HWY_ATTR { return equal<uint8_t>(bitAnd(mode, set<uint8_t>(mask)), set<uint8_t>(bits)); };
    const auto isType = [=](Mode::Type type) HWY_ATTR { return has(Mode::kTypeMask, type); };
    const auto hasFlag = [=](uint8_t flag) HWY_ATTR { return has(flag, flag); };
    const V isNeighbor = isType(Mode::Neighbor), isDecorrelated = hasFlag(Mode::kDecorrelated);
    // What no encoder here writes.
    V wrong = bitOr(isType(Mode::Plane), bitAnd(isDecorrelated, bitOr(isNeighbor, set<uint32_t>(0xFF00))));

    const V width = bitAndNot(isType(Mode::Flat), add(code, set<uint8_t>(1)));
    const V reductionWidths = bitAnd(hasFlag(Mode::kHasReductions), set<uint8_t>(8));
    V reductions = splitComponents(side, reductionWidths);
    const V reductionBits = sumWords(sumPairs(reductionWidths));
    const V offsetWidths = bitAnd(hasFlag(Mode::kHasOffset), width), offsetSign = lookUp(kTopBit, offsetWidths);
    const V offsets32 = bitOr(shiftRightBy<uint32_t>(side, reductionBits),
                              shiftLeftBy<uint32_t>(side2, sub<uint32_t>(set<uint32_t>(32), reductionBits)));
    const V offset = sub(bitXor(splitComponents(offsets32, offsetWidths), offsetSign), offsetSign);
    const V frontBits =
        add<uint32_t>(add<uint32_t>(reductionBits, sumWords(sumPairs(offsetWidths))), set<uint32_t>(kInfo.headBits));

    fields.isNeighbor = isNeighbor;
    fields.references = bitOr(kReferences<kClass>, bitAndNot(isDecorrelated, set<uint8_t>(0x80)));
    fields.base = base;
    const V fromBase = bitAndNot(isNeighbor, base);
    const V starts = loadNumbers(offsets);
    V at, row, isLong = zeros();
    ZQV_UNROLL
    for (unsigned r = 0; r < kRegions; ++r) {
        Fields::Region& region = fields.regions[r];
        const V reduction = bitAnd(reductions, set<uint8_t>(3));
        reductions = shiftRight<uint16_t, 2>(reductions);
        const V regionWidth = subtractSaturated(width, reduction), sampleBits = sumWords(sumPairs(regionWidth));
        wrong = bitOr(wrong, subtractSaturated(reduction, width));
        if (r == 0) {  // The anchor has no residual, but would come first.
            const V bits = sub<uint32_t>(frontBits, sampleBits);
            row = shiftLeft<uint32_t, 5>(bitAnd(bits, set<uint32_t>(7)));
            at = add<uint32_t>(starts, shiftRight<uint32_t, 3>(bits));
        }
        region.first = at;
        region.last = add<uint32_t>(at, shiftRight<uint32_t, 1>(sampleBits));
        region.extraction = shiftLeft<uint32_t, 6>(add<uint32_t>(row, sampleBits));
        at = add<uint32_t>(at, sampleBits);
        isLong = bitOr(isLong, greater<int32_t>(sampleBits, set<int32_t>(kMostSampleBits)));
        region.split = Split(regionWidth);
        region.sign = lookUp(kTopBit, regionWidth);
        const V excess = add(region.sign, bitAnd(isZero(reduction), offset));
        region.constant = sub(fromBase, excess);
    }
    // `at` is where the stream ends, less the bits of a byte in `row`.
    const V end = sub<uint32_t>(at, greater<int32_t>(row, zeros()));
    wrong = bitOr(bitOr(wrong, isLong), bitXor(sub<uint32_t>(end, starts), loadNumbers(sizes)));
    fields.isReadable = bitsOf(equal<uint32_t>(wrong, zeros()));
}

/// Takes the samples of a region from each stream.
HWY_INLINE void takeSamples(const Fields::Region& region, const uint8_t* slot, V* samples) {
    ZQV_UNROLL
    for (unsigned k = 0; k < kRegionSamples; k += kAbreast) {
        ZQV_UNROLL
        for (unsigned i = 0; i < kAbreast; ++i) {
            const auto* how = reinterpret_cast<const uint8_t*>(kExtractions.data()) + region.extraction.of[i] + 4 * k;
            const V stream = loadBlocks(
                [&](unsigned block) { return slot + (k / 4 + block == 0 ? region.first : region.last).of[i]; });
            samples[k + i] = moveDown(lookUp(stream, loadu(how)), loadu(how + offsetof(Extraction, ways)));
        }
        transpose(samples + k);
    }
}

/// The samples of each region, so that every one comes after its parent.
inline constexpr auto kParentsFirst = [] {
    constexpr auto generationOf = [](unsigned sample) {
        unsigned generation = 0;
        for (; sample != kRoot; sample = parentOf(sample)) {
            ++generation;
        }
        return generation;
    };
    std::array<uint8_t, kSubblockSamples> order{};
    for (unsigned i = 0; i < order.size(); ++i) {
        order[i] = static_cast<uint8_t>(i);
    }
    std::ranges::sort(order, {}, [=](unsigned n) { return n / kRegionSamples * 8 + generationOf(n); });
    return order;
}();

template <bool kHasRuns, CodecClass kClass>
HWY_NOINLINE void rebuildSamples(const Fields& fields, const uint8_t* slot, const Rows<kClass>& rows, unsigned first) {
    V samples[kSubblockSamples];
    const V isNeighbor = fields.isNeighbor;
    // Side by side, because rows that lie far apart share few places in the nearest cache.
    ZQV_UNROLL
    for (const unsigned r : {0, 2, 1, 3}) {
        const Fields::Region& region = fields.regions[r];
        V* const x = samples + r * kRegionSamples;
        takeSamples(region, slot, x);
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegionSamples; ++i) {
            x[i] = bitXor(region.split(x[i]), region.sign);
        }
        if (r == 0) {  // The root and the first sample trade slots.
            x[0] = x[kRoot];
            x[kRoot] = select(isNeighbor, fields.base, add(x[kRoot], region.constant));
        }
        ZQV_UNROLL
        for (unsigned i = r == 0; i < kRegionSamples; ++i) {
            const unsigned n = kParentsFirst[r * kRegionSamples + i];
            const V parent = bitAnd(samples[parentOf(n)], isNeighbor);
            samples[n] = add(samples[n], add(parent, region.constant));
        }
        if (r == 0) {
            x[0] = select(isNeighbor, x[0], fields.base);
        }
        V out[kRegionSamples];
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegionSamples; ++i) {
            out[kHasRuns ? i : (i & 1) | (i & 2) << 1 | (i & 4) >> 1] = add(x[i], lookUp(x[i], fields.references));
        }
        transposeBlocks(out[0], out[1], out[2], out[3]);
        transposeBlocks(out[4], out[5], out[6], out[7]);
        ZQV_UNROLL
        for (unsigned i = 0; i < 4; ++i) {
            rows.writePieces(out[i], out[i + 4], [=](unsigned block) { return Region{first + i + 4 * block, r}; });
        }
    }
}

template <CodecClass kClass>
size_t decompressAbreast(const Macroblock& macroblock, uint8_t* rows, size_t stride, const uint8_t* headers,
                         std::span<const uint8_t> slot) {
    size_t used = 0;
    for (unsigned first = 0; first < macroblock.positions.size(); first += kGroupSubblocks) {
        const StoredGroup<kClass> group(macroblock.format, headers + first, slot, used);
        const Rows<kClass> to(macroblock, first, rows, stride);
        // Form by form, so that the processor seldom guesses wrong.
        unsigned lossless = group.with(SubblockForm::Lossless);
        if (lossless != 0) {
            const uint8_t* data = slot.data();
            uint8_t copy[kMaxMacroblockBytes + kMostBehindStart];
            const unsigned last = std::bit_width(lossless) - 1;
            const size_t end = group.offsets[last] + group.sizes[last];
            if (std::max(end + 16, kMostBehindStart) > slot.size()) [[unlikely]] {
                std::memcpy(copy, data, end);
                data = copy;
            }
            unsigned readable = 0;
            for (unsigned i = 0; i < kGroupSubblocks; i += kAbreast) {
                Fields fields;
                readFields<kClass>(data, group.losslessAt + i, group.losslessSizes + i, fields);
                for (unsigned damaged : SetBits(lossless >> i & lowOnes(kAbreast) & ~fields.isReadable)) {
                    fields.close(damaged);
                }
                readable |= fields.isReadable << i;
                if (to.hasRuns()) {
                    rebuildSamples<true>(fields, data, to, i);
                } else {
                    rebuildSamples<false>(fields, data, to, i);
                }
            }
            lossless = readable;
        }
        const unsigned raw = group.with(SubblockForm::Verbatim), constant = group.with(SubblockForm::Constant),
                       zero = group.with(SubblockForm::Zero), lossy = group.with(SubblockForm::Lossy);
        for (unsigned i : SetBits(raw)) {
            for (unsigned r = 0; r < kRegions; r += kBlocks) {
                const auto load = [&](size_t offset) HWY_ATTR {
                    return loadBlocks([&](unsigned block) { return group.dataOf(i) + (r + block) * 32 + offset; });
                };
                to.write(load(0), load(16), [=](unsigned block) { return Region{i, r + block}; });
            }
        }
        for (unsigned i : SetBits(constant | zero)) {
            const V samples = constant >> i & 1 ? set<uint32_t>(loadUnaligned<uint32_t>(group.dataOf(i))) : zeros();
            for (unsigned r = 0; r < kRegions; r += kBlocks) {
                to.write(samples, samples, [=](unsigned block) { return Region{i, r + block}; });
            }
        }
        if (lossy != 0) {
            decompressLossy(macroblock.format, lossy, group, to);
        }
        for (unsigned i : SetBits(lowOnes(kGroupSubblocks) & ~(lossless | raw | constant | zero | lossy))) {
            const size_t start = group.offsets[i], taken = to.walk(i, group.headers[i], slot.subspan(start));
            if (taken != static_cast<size_t>(group.sizes[i])) {
                return SubblockWalk(macroblock, stride)
                    .decompressFrom(first + i + 1, headers, slot, start + taken, rows);
            }
        }
        used = group.end;
    }
    return used;
}

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
