// Checks the contents of a parsed reply: whatever the driver will use as an index or offset must be within bounds.
#pragma once

#include "compiler/reply/zqvs_compiler_reply.h"

namespace ZQV {

class ReplyCheck {
public:
    explicit ReplyCheck(const ZQKDeserializedReply& reply) : reply_(reply) {}

    bool passes() const { return buffersVerify() && symbolsFit() && relocationsFit() && metadataFits(); }

private:
    template <class Root>
    bool verifies(std::span<const uint8_t> buffer) const;
    bool buffersVerify() const;
    bool symbolsFit() const;
    bool relocationsFit() const;
    bool targetExists(const ImageRelocation& relocation) const;
    bool codeRelocationFits(const ImageRelocation& relocation) const;
    bool metadataFits() const;
    bool codeOffsetsFit() const;

    const ZQKDeserializedReply& reply_;
};

}  // namespace ZQV
