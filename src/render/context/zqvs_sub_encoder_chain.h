// Joins the parts of a pass that several encoders have encoded. Their control streams are linked where they lie; only
// table entries are copied. The first part's command then covers them all.
#pragma once

#include "render/context/zqvs_render_context.h"

namespace ZQV {

/// One hardware pass, made of the open passes of several contexts.
class SubEncoderChainingContext {
public:
    using DidJoin = sys::FunctionRef<void(size_t head, size_t count)>;

    /// Makes as few hardware passes as tables and lists allow. `didJoin` is called for each, and may destroy its parts.
    /// Adds the parts' decisions to those of earlier parts in `pass`. Without `endsPass`, more parts follow, which make
    /// the final stores.
    static void join(std::span<RenderContext* const> parts, JoinedPass& pass, bool endsPass, DidJoin didJoin);

private:
    explicit SubEncoderChainingContext(RenderContext& head) : head_(head), last_(&head) {}

    static void settleStores(std::span<RenderContext* const> parts, const PassDecisions& decisions);

    /// Returns false, with the part unchanged, if it must begin a hardware pass of its own.
    bool appendSubEncoderToChain(RenderContext& part);
    /// Ends and commits the head's hardware pass. Without `endsPass`, it stores everything for later parts.
    void end(std::span<RenderContext* const> appended, bool endsPass);

    RenderContext& head_;
    RenderContext* last_;  ///< The part that was appended last.
};

}  // namespace ZQV
