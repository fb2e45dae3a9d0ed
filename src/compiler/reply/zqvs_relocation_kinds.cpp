#include "compiler/reply/zqvs_relocation_kinds.h"

#include <algorithm>

namespace ZQV {
namespace {

using Kind = RelocationKind;
using Source = RelocationRule::Source;
using Part = RelocationRule::Part;
using Place = RelocationRule::Place;

constexpr RelocationRule sectionRule(Kind kind, ReplySection section, Part part, std::string_view label,
                                     Place place = Place::Immediate) {
    return {kind, Source::Section, part, place, 0, section, label};
}

// Indexed by RelocationKind. No relocation has kind 1.
constexpr RelocationRule kRules[] = {
    {Kind::GotIndexOfAddress, Source::GotSlot, Part::Whole, Place::Immediate, 8},
    {Kind{1}, Source::GotSlot, Part::Whole, Place::Immediate, 8},
    {Kind::GotIndexOfValue, Source::GotSlot, Part::Whole, Place::Immediate, 2},
    {Kind::GotIndexOfAddressLow, Source::GotSlot, Part::Whole, Place::Immediate, 4},
    sectionRule(Kind::ConstantsLow, ReplySection::Constants, Part::Whole, "(__TEXT_CONST base address low bits)"),
    sectionRule(Kind::ConstantsHigh, ReplySection::Constants, Part::High, "(__TEXT_CONST base address high bits)"),
    sectionRule(Kind::StringsLow, ReplySection::Strings, Part::Whole, "(_TEXT_CSTRING base addr lo bits)"),
    sectionRule(Kind::StringsHigh, ReplySection::Strings, Part::High, "(_TEXT_CSTRING base addr hi bits)"),
    sectionRule(Kind::DataLow, ReplySection::Data, Part::Whole, "(__DATA base address low bits)"),
    sectionRule(Kind::DataHigh, ReplySection::Data, Part::High, "(__DATA base address hi bits)"),
    sectionRule(Kind::CodeLow, ReplySection::Text, Part::Whole, "(__TEXT append base address lo)"),
    sectionRule(Kind::CodeHigh, ReplySection::Text, Part::HighWithoutCarry, "(__TEXT append base address hi)"),
    {Kind::SymbolLow, Source::SymbolAddress, Part::Whole, Place::Immediate},
    {Kind::SymbolHigh, Source::SymbolAddress, Part::High, Place::Immediate},
    sectionRule(Kind::CommonLow, ReplySection::Common, Part::Whole, "(__DATA_COMMON base address low bits)"),
    sectionRule(Kind::CommonHigh, ReplySection::Common, Part::High, "(__DATA_COMMON base address hi bits)"),
    {Kind::Call, Source::SymbolAddress, Part::Whole, Place::Call},
    {Kind::SymbolValue, Source::SymbolValue, Part::Whole, Place::Immediate},
    {Kind::SymbolAddressInData, Source::SymbolAddress, Part::Whole, Place::DataWord},
    sectionRule(Kind::CodeAddressInData, ReplySection::Text, Part::Whole, "(__TEXT append base address)",
                Place::DataWord),
    {Kind::SymbolValueInData, Source::SymbolValue, Part::Whole, Place::DataWord},
    {Kind::GotAddress, Source::SymbolAddress, Part::Whole, Place::GotSlot, 8},
    {Kind::GotAddressLow, Source::SymbolAddress, Part::Whole, Place::GotSlot, 4},
    {Kind::GotValue, Source::SymbolValue, Part::Whole, Place::GotSlot, 2},
};
static_assert(std::ranges::all_of(kRules, [](const RelocationRule& rule) {
    return &rule == &kRules[toUnderlying(rule.kind)];
}));

template <class Predicate>
std::optional<Kind> findKind(Predicate matches) {
    const RelocationRule* rule = std::ranges::find_if(kRules, matches);
    return rule == std::end(kRules) ? std::nullopt : std::optional(rule->kind);
}

/// Replaces a relocation type that has no rule of its own by the type that it acts like.
RelocationType normalized(RelocationType type) {
    if (type == RelocationType::OtherValue) {
        return RelocationType::Value;
    }
    return type >= RelocationType::Call && type <= RelocationType::GotAddressLow ? type : RelocationType::Address;
}

Kind externalCodeKind(RelocationType type, bool relative) {
    switch (type) {
        case RelocationType::Call: return Kind::Call;
        case RelocationType::AddressLow: return Kind::SymbolLow;
        case RelocationType::AddressHigh: return Kind::SymbolHigh;
        case RelocationType::Value: return Kind::SymbolValue;
        case RelocationType::GotAddress: return Kind::GotIndexOfAddress;
        case RelocationType::GotValue: return Kind::GotIndexOfValue;
        case RelocationType::GotAddressLow: return Kind::GotIndexOfAddressLow;
        default: return relative ? Kind::Call : Kind::SymbolLow;
    }
}

}  // namespace

const RelocationRule& ruleOf(Kind kind) {
    return kRules[toUnderlying(kind)];
}

Kind gotFillKind(Kind indexKind) {
    return *findKind([&](const RelocationRule& rule) {
        return rule.place == Place::GotSlot && rule.gotSlotBytes == ruleOf(indexKind).gotSlotBytes;
    });
}

std::optional<Kind> classifyCodeRelocation(const ZQKDeserializedReply& reply, const ImageRelocation& relocation) {
    const RelocationType type = normalized(relocation.type());
    if (relocation.isExternal()) {
        return externalCodeKind(type, relocation.isRelative());
    }

    const std::optional<ReplySection> section = reply.kindOfSection(relocation.target());
    if (section == ReplySection::Text && type == RelocationType::Call) {
        return Kind::Call;
    }
    if (section == ReplySection::Text && type == RelocationType::Address) {
        return Kind::CodeLow;
    }
    if (type != RelocationType::AddressLow && type != RelocationType::AddressHigh) {
        return std::nullopt;
    }
    return findKind([&](const RelocationRule& rule) {
        return rule.source == Source::Section && rule.place == Place::Immediate && rule.section == section &&
               (rule.part == Part::Whole) == (type == RelocationType::AddressLow);
    });
}

std::optional<Kind> classifyDataRelocation(const ZQKDeserializedReply& reply, ReplySection list,
                                           const ImageRelocation& relocation) {
    if (!relocation.isExternal()) {
        if (reply.kindOfSection(relocation.target()) != ReplySection::Text) {
            return std::nullopt;
        }
        return Kind::CodeAddressInData;
    }
    const RelocationType type = normalized(relocation.type());
    if (list == ReplySection::Data && type != RelocationType::Address) {
        return std::nullopt;
    }
    return type == RelocationType::Value ? Kind::SymbolValueInData : Kind::SymbolAddressInData;
}

}  // namespace ZQV
