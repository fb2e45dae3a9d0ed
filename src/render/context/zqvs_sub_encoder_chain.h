// Joins the parts of a pass that several encoders have encoded, by linking their control streams.
#pragma once

#include "render/context/zqvs_render_context.h"

namespace ZQV {

class SubEncoderChainingContext {
public:
    using DidJoin = sys::FunctionRef<void(size_t head, size_t count)>;

    /// Joins a render pass's parts into as few hardware passes as possible. Calls `didJoin` for each hardware pass.
    /// `didJoin` may destroy the parts in that hardware pass. If a render pass takes several calls of join(), give all
    /// calls the same `pass`, and set `endsPass` only in the last call.
    static void join(std::span<RenderContext* const> parts, JoinedPass& pass, bool endsPass, DidJoin didJoin);

private:
    explicit SubEncoderChainingContext(RenderContext& head) : head_(head), last_(&head) {}

    static void settleStores(std::span<RenderContext* const> parts, const PassDecisions& decisions);

    /// Returns false, with the part unchanged, if it must begin a hardware pass of its own.
    bool appendSubEncoderToChain(RenderContext& part);
    /// Ends and commits the joined hardware pass. Without `endsPass`, it stores all attachments for the next one.
    void end(std::span<RenderContext* const> appended, bool endsPass);

    RenderContext& head_;
    RenderContext* last_;
};

}  // namespace ZQV
