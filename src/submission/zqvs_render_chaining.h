// At commit, consecutive render passes over the same attachments are marked as one chain, so that the GPU can go from
// one to the next without leaving its tiles.
#pragma once

#include "support/zqvs_bits.h"

#include <array>
#include <span>

namespace ZQV {

/// Four masks of a pass's attachments. What they stand for is the render pass's business; the rule for chaining
/// needs only their roles.
struct ChainAttachmentWord {
    static constexpr BitField<0, 10> kCleared{};  ///< An attachment in this mask cannot be carried over.
    static constexpr BitField<20, 10> kRead{};    ///< Once in this mask or the last, it must stay there.
    static constexpr BitField<30, 10> kPresent{};
    static constexpr BitField<40, 10> kWritten{};

    static bool canFollow(uint64_t previous, uint64_t next);
};

/// The fields of a render command's record that chaining reads and writes.
struct RenderChainingFields {
    uint8_t before[604];
    uint8_t mayChain;
    uint8_t continuesPrevious;
    uint8_t continuedByNext;
    std::array<uint8_t, 32> attachmentSignature;
    uint8_t between[1001];
    uint64_t attachmentWord;
};
static_assert(offsetof(RenderChainingFields, attachmentSignature) == 607);
static_assert(offsetof(RenderChainingFields, attachmentWord) == 1640);

void gtpContinuePreParse(std::span<uint8_t> kernelCommands);

}  // namespace ZQV
