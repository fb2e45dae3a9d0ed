// Joins the parts of a pass that several encoders have encoded. Their control streams are linked one behind the other
// where they lie; only table entries are copied. The first part's command then stands for them all.
#pragma once

#include "render/context/zqvs_render_context.h"

namespace ZQV {

/// One hardware pass that is put together from the open passes of several contexts.
class SubEncoderChainingContext {
public:
    using DidJoin = sys::FunctionRef<void(size_t head, size_t count)>;

    /// Makes as few hardware passes of the parts as their tables and lists allow. `didJoin` is told of each, and may
    /// destroy its parts. `pass` has what earlier parts have decided, and gains what these have. Unless `endsPass`,
    /// even the last hardware pass leaves the store actions to a later one.
    static void join(std::span<RenderContext* const> parts, JoinedPass& pass, bool endsPass, DidJoin didJoin);

private:
    explicit SubEncoderChainingContext(RenderContext& head) : head_(head), last_(&head) {}

    static void settleStores(std::span<RenderContext* const> parts, const PassDecisions& decisions);

    /// False, with the part as it was, when it must begin a hardware pass of its own.
    bool appendSubEncoderToChain(RenderContext& part);
    /// Ends and commits the head's hardware pass. Unless it ends the whole pass, it stores as a split does.
    void end(std::span<RenderContext* const> appended, bool endsPass);

    RenderContext& head_;
    RenderContext* last_;  ///< The part that was appended last.
};

}  // namespace ZQV
