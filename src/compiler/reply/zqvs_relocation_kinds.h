// Classifies an image's relocations. A kind determines what is written where.
#pragma once

#include "compiler/reply/zqvs_compiler_reply.h"

namespace ZQV {

enum class RelocationKind : uint8_t {
    GotIndexOfAddress = 0,
    GotIndexOfValue = 2,
    GotIndexOfAddressLow = 3,
    ConstantsLow = 4,
    ConstantsHigh = 5,
    StringsLow = 6,
    StringsHigh = 7,
    DataLow = 8,
    DataHigh = 9,
    CodeLow = 10,
    CodeHigh = 11,
    SymbolLow = 12,
    SymbolHigh = 13,
    CommonLow = 14,
    CommonHigh = 15,
    Call = 16,
    SymbolValue = 17,
    SymbolAddressInData = 18,
    CodeAddressInData = 19,
    SymbolValueInData = 20,
    GotAddress = 21,
    GotAddressLow = 22,
    GotValue = 23,
};

struct RelocationRule {
    /// What the relocation refers to.
    enum class Source : uint8_t { GotSlot, Section, SymbolAddress, SymbolValue };
    enum class Part : uint8_t { Whole, High, HighWithoutCarry };
    enum class Place : uint8_t { Immediate, Call, DataWord, GotSlot };

    RelocationKind kind;
    Source source;
    Part part;
    Place place;
    uint8_t gotSlotBytes = 0;
    ReplySection section = ReplySection::Text;
    /// Names a section's address in error messages.
    std::string_view label{};

    /// Internal relocations are applied once the image is in GPU memory, others only when it is linked.
    bool isInternal() const { return source == Source::GotSlot || source == Source::Section; }
};

const RelocationRule& ruleOf(RelocationKind kind);

/// `indexKind` writes a GOT slot's index into code. Returns the kind of relocation that fills the slot itself.
RelocationKind gotFillKind(RelocationKind indexKind);

// The kind of a relocation, or nothing if the linker ignores it.
std::optional<RelocationKind> classifyCodeRelocation(const ZQKDeserializedReply& reply,
                                                     const ImageRelocation& relocation);
/// `list` is the section that lists the relocation: Data or, for relocations in the program's constants, Metadata.
std::optional<RelocationKind> classifyDataRelocation(const ZQKDeserializedReply& reply, ReplySection list,
                                                     const ImageRelocation& relocation);

}  // namespace ZQV
