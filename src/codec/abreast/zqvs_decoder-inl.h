// Decodes macroblocks.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// How each of eight subblocks is compressed, and where its data is, computed from all their headers at once. Only
/// valid up to the first damaged subblock, which takes no bytes: all later data then starts earlier than computed.
template <CodecClass kClass>
class StoredGroup {
public:
    HWY_INLINE StoredGroup(const SubblockFormat& format, const SubblockNumbering& numbering, const uint8_t* headers,
                           std::span<const uint8_t> slot, size_t start)
        : headers(headers), slot_(slot.data()) {
        static_assert(!kInfo.heldIn16Bits && kInfo.sizeUnit == 1);
        const size_t budget = budgetOf(format, kInfo);
        const auto all = [](size_t value) HWY_ATTR { return hn::Set(kLanes, static_cast<int16_t>(value)); };
        const auto header = hn::PromoteTo(kLanes, hn::LoadU(hn::FixedTag<uint8_t, kGroupSubblocks>(), headers));
        auto sizes = (header & all(kInfo.losslessBytes(0xFF) - 1)) + all(1);
        const auto isTooLong = sizes > all(budget);
        auto isOpen = header == header;
        const auto find = [&](SubblockForm form, auto isForm, size_t bytesOfForm) HWY_ATTR {
            const auto isFound = hn::And(isOpen, isForm);
            isOpen = hn::AndNot(isForm, isOpen);
            sizes = hn::IfThenElse(isFound, all(bytesOfForm), sizes);
            ofForm_[toUnderlying(form)] = bits(isFound);
        };
        find(SubblockForm::Zero, header == all(kZeroHeader), 0);
        find(SubblockForm::Lossy, header > all(format.lossy ? kLossyHeader - 1 : 0xFF), budget);
        find(SubblockForm::Verbatim, header == all(kInfo.rawCode), kInfo.rawBytes);
        find(SubblockForm::Constant, header == all(kInfo.constantCode), kInfo.constantBytes);

        auto ends = sizes + hn::ShiftLeftLanes<1>(sizes);
        ends = ends + hn::ShiftLeftLanes<2>(ends);
        ends = ends + hn::ShiftLeftLanes<4>(ends) + all(start);
        const size_t slotBytes = std::min(slot.size(), kMaxMacroblockBytes);
        const auto isBeyond = ends > all(slotBytes);
        fits_ = ~bits(isBeyond);
        const auto isLossless = hn::AndNot(isBeyond, hn::AndNot(isTooLong, isOpen));
        ofForm_[toUnderlying(SubblockForm::Lossless)] = bits(isLossless);
        const auto losslessSizes = numbering.arrange(hn::IfThenElseZero(isLossless, sizes));
        hn::Store(losslessSizes, kLanes, lossless.sizes);
        hn::Store(numbering.arrange(hn::IfThenElseZero(isLossless, ends - sizes)), kLanes, lossless.starts);
        if constexpr (kInfo.headerModeBits != 0) {
            hn::Store(numbering.arrange(header), kLanes, lossless.headers);
        }
        // A bit for each lossless subblock, in the order of `numbering`. If `kSides` is 1, the compressed data has the
        // same order, so `with` knows these bits. It is faster than `bits`, which stores them and loads them again: the
        // load might have to wait for all pixels that were stored before.
        lossless.numbers = kSides == 1 ? with(SubblockForm::Lossless) : bits(losslessSizes > all(0));
        hn::Store(sizes, kLanes, this->sizes);
        hn::Store(hn::Min(ends - sizes, all(slotBytes)), kLanes, offsets);
        end = hn::ExtractLane(hn::Min(ends, all(slotBytes)), kGroupSubblocks - 1);
    }

    /// A bit for each subblock that is compressed in this form, unless its data goes beyond the macroblock's memory.
    unsigned with(SubblockForm form) const { return ofForm_[toUnderlying(form)] & fits_; }
    const uint8_t* dataOf(unsigned i) const { return slot_ + offsets[i]; }

    const uint8_t* const headers;
    size_t end;  ///< Where the last subblock's data ends, in bytes from the start of the macroblock's data.
    alignas(16) int16_t offsets[kGroupSubblocks];
    alignas(16) int16_t sizes[kGroupSubblocks];
    /// Where lossless subblocks are, in the order of `SubblockNumbering`. `starts` and `sizes` are 0 for all others.
    struct {
        alignas(16) int16_t starts[kGroupSubblocks];
        alignas(16) int16_t sizes[kGroupSubblocks];
        alignas(16) int16_t headers[kGroupSubblocks];
        unsigned numbers;  ///< A bit for each lossless subblock.
    } lossless;

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    static constexpr hn::FixedTag<int16_t, kGroupSubblocks> kLanes{};

    static HWY_INLINE unsigned bits(hn::Mask<decltype(kLanes)> mask) {
        uint8_t stored[8] = {};  // Returning stored[0] lets g++ 12 spill the mask as one byte and read four back.
        hn::StoreMaskBits(kLanes, mask, stored);
        return loadUnaligned<uint16_t>(stored);
    }

    const uint8_t* slot_;
    unsigned ofForm_[kSubblockForms] = {};
    unsigned fits_;
};

template <CodecClass kClass>
size_t decompressAbreast(const Macroblock& macroblock, uint8_t* rows, size_t stride, const uint8_t* headers,
                         std::span<const uint8_t> slot) {
    const SubblockNumbering numbering(macroblock);
    size_t used = 0;
    for (unsigned first = 0; first < macroblock.positions.size(); first += kGroupSubblocks) {
        StoredGroup<kClass> group(macroblock.format, numbering, headers + first, slot, used);
        const TargetRows<kClass> to(macroblock, numbering, first, rows, stride);
        // Subblocks are decoded form by form, so that branches are predicted well.
        unsigned lossless = group.with(SubblockForm::Lossless);
        if (lossless != 0) {
            const uint8_t* data = slot.data();
            uint8_t copy[kMaxMacroblockBytes + kMostBehindStart];
            const unsigned last = std::bit_width(lossless) - 1;
            const size_t end = group.offsets[last] + group.sizes[last];
            if (std::max(end + kMostBehindEnd, kMostBehindStart) > slot.size()) [[unlikely]] {
                std::memcpy(copy, data, end);
                data = copy;
            }
            for (unsigned i = 0; i < kGroupSubblocks; i += kAbreast) {
                const auto read = [&](Fields& fields) HWY_ATTR {
                    return readFields<kClass>(data, group.lossless.starts + i, group.lossless.sizes + i,
                                              group.lossless.headers + i, fields);
                };
                Fields fields;
                if (const unsigned damaged = group.lossless.numbers >> i & lowOnes(kAbreast) & ~read(fields))
                    [[unlikely]] {
                    // Keeps `rebuildSamples`, which reads even damaged subblocks, from reading beyond `data`.
                    for (unsigned k : SetBits(damaged)) {
                        group.lossless.starts[i + k] = 0;
                        lossless &= ~(1u << numbering[i + k]);
                    }
                    read(fields);
                }
                rebuildSamples(fields, data, to, i);
            }
        }
        const unsigned raw = group.with(SubblockForm::Verbatim), constant = group.with(SubblockForm::Constant),
                       zero = group.with(SubblockForm::Zero);
        unsigned lossy = group.with(SubblockForm::Lossy);
        for (unsigned i : SetBits(raw)) {
            to.scatter(i, group.dataOf(i));
        }
        for (unsigned i : SetBits(constant | zero)) {
            using Sample = hwy::UnsignedFromSize<kInfoOf<kClass>.sampleBytes>;
            Sample samples[kSubblockSamples];
            std::ranges::fill(samples, constant >> i & 1 ? loadUnaligned<Sample>(group.dataOf(i)) : 0);
            to.scatter(i, reinterpret_cast<const uint8_t*>(samples));
        }
        if (lossy != 0) {
            lossy &= ~decompressLossy(macroblock.format, lossy, group, to);
        }
        for (unsigned i : SetBits(lowOnes(kGroupSubblocks) & ~(lossless | raw | constant | zero | lossy))) {
            const size_t start = group.offsets[i],
                         taken = to.decompressSingly(i, group.headers[i], slot.subspan(start));
            if (taken != static_cast<size_t>(group.sizes[i])) {
                return SingleCoder(macroblock, stride)
                    .decompressFrom(first + i + 1, headers, slot, start + taken, rows);
            }
        }
        used = group.end;
    }
    return used;
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
