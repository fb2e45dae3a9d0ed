// Where eight subblocks of a macroblock lie in its slot.

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// The subblocks from `first` on, as their headers say. That holds up to the first damaged stream. All are found
/// together, because each lies behind the one before.
template <CodecClass kClass>
class StoredGroup {
public:
    HWY_INLINE StoredGroup(const SubblockFormat& format, const SubblockOrder& order, const uint8_t* headers,
                           std::span<const uint8_t> slot, size_t start)
        : headers(headers), slot_(slot.data()) {
        static_assert(!kInfo.heldInWords && kInfo.sizeUnit == 1);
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
        const auto losslessSizes = order.arrange(hn::IfThenElseZero(isLossless, sizes));
        hn::Store(losslessSizes, kLanes, lossless.sizes);
        hn::Store(order.arrange(hn::IfThenElseZero(isLossless, ends - sizes)), kLanes, lossless.starts);
        if constexpr (kInfo.headerModeBits != 0) {
            hn::Store(order.arrange(header), kLanes, lossless.headers);
        }
        lossless.numbers = bits(losslessSizes > all(0));
        hn::Store(sizes, kLanes, this->sizes);
        hn::Store(hn::Min(ends - sizes, all(slotBytes)), kLanes, offsets);
        end = hn::ExtractLane(hn::Min(ends, all(slotBytes)), kGroupSubblocks - 1);
    }

    /// Those of a form, a bit for each, as far as they lie inside the slot.
    unsigned with(SubblockForm form) const { return ofForm_[toUnderlying(form)] & fits_; }
    const uint8_t* dataOf(unsigned i) const { return slot_ + offsets[i]; }

    const uint8_t* const headers;
    size_t end;  ///< Of the last one, in the slot
    alignas(16) int16_t offsets[kGroupSubblocks];
    alignas(16) int16_t sizes[kGroupSubblocks];
    /// By their numbers in a vector. Others start at zero, and have no size.
    struct {
        alignas(16) int16_t starts[kGroupSubblocks];
        alignas(16) int16_t sizes[kGroupSubblocks];
        alignas(16) int16_t headers[kGroupSubblocks];
        unsigned numbers;  ///< A bit for each
    } lossless;

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    static constexpr hn::FixedTag<int16_t, kGroupSubblocks> kLanes{};

    static HWY_INLINE unsigned bits(hn::Mask<decltype(kLanes)> mask) {
        uint8_t stored[8];
        hn::StoreMaskBits(kLanes, mask, stored);
        return stored[0];
    }

    const uint8_t* slot_;
    unsigned ofForm_[kSubblockForms] = {};
    unsigned fits_;
};

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
