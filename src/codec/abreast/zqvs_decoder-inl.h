// Decodes macroblocks with vectors of any width.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

template <CodecClass kClass>
size_t decompressAbreast(const Macroblock& macroblock, uint8_t* rows, size_t stride, const uint8_t* headers,
                         std::span<const uint8_t> slot) {
    const SubblockOrder order(macroblock);
    size_t used = 0;
    for (unsigned first = 0; first < macroblock.positions.size(); first += kGroupSubblocks) {
        StoredGroup<kClass> group(macroblock.format, order, headers + first, slot, used);
        const TargetRows<kClass> to(macroblock, order, first, rows, stride);
        // Form by form, so that the processor seldom guesses wrong.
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
                    // There is no telling where they would read.
                    for (unsigned k : SetBits(damaged)) {
                        group.lossless.starts[i + k] = 0;
                        lossless &= ~(1u << order[i + k]);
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
            const size_t start = group.offsets[i], taken = to.walk(i, group.headers[i], slot.subspan(start));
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
