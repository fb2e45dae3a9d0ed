// One hardware pass that is put together from the open passes of several contexts. Their control streams are linked
// behind the head's where they lie; only table entries are copied. The head's command then stands for them all.
#pragma once

#include "render/context/zqvs_render_context.h"

namespace ZQV {

class SubEncoderChainingContext {
public:
    using DidEndChain = sys::FunctionRef<void(size_t head, size_t count)>;

    /// Makes as few hardware passes of the members as their tables and lists allow. `didEndChain` may destroy the
    /// chain's members. `pass` has what earlier parts have decided, and gains what these have. Unless `endsPass`, even
    /// the last chain leaves the store actions to a later one.
    static void chain(std::span<RenderContext* const> members, JoinedPass& pass, bool endsPass,
                      DidEndChain didEndChain);

private:
    explicit SubEncoderChainingContext(RenderContext& head) : head_(head), last_(&head) {}

    static void settleStores(std::span<RenderContext* const> members, const PassDecisions& decisions);

    /// False, with the member as it was, when it must begin a hardware pass of its own.
    bool appendSubEncoderToChain(RenderContext& member);
    /// Ends and commits the head's pass. Unless the chain ends the whole pass, it stores as a split does.
    void end(std::span<RenderContext* const> appended, bool endsPass);

    RenderContext& head_;
    RenderContext* last_;
};

}  // namespace ZQV
