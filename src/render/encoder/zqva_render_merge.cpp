#include "render/encoder/zqva_render_merge.h"

#include "render/context/zqvs_sub_encoder_chain.h"

namespace ZQV {
namespace {

using CommandBuffers = std::span<NYQ4CommandBuffer* const>;

ZQVQ7TFamilyCommandBuffer_nyqnext& implOf(NYQ4CommandBuffer* commandBuffer) {
    return *static_cast<ZQVQ7TFamilyCommandBuffer_nyqnext*>(commandBuffer);
}

RenderContext* mergeableRenderOf(NYQ4CommandBuffer* commandBuffer) {
    return static_cast<RenderContext*>(implOf(commandBuffer).mergeableRender());
}

/// The open contexts of the first command buffer's pass, as far as they follow one another.
std::vector<RenderContext*> leadingMembersOf(CommandBuffers commandBuffers) {
    std::vector<RenderContext*> members;
    for (NYQ4CommandBuffer* commandBuffer : commandBuffers) {
        RenderContext* member = mergeableRenderOf(commandBuffer);
        if (!member || (!members.empty() && (member->role.isFirstSubEncoder || members.back()->role.passStores()))) {
            break;
        }
        members.push_back(member);
    }
    return members;
}

/// Each attachment gets the last action that any member has set, with that one's resolve target. Every member may come
/// to store.
void settleStoreActions(std::span<RenderContext* const> members) {
    for (uint32_t attachment = 0; attachment < kAttachmentCount; ++attachment) {
        const auto last = std::find_if(members.rbegin(), members.rend(), [&](RenderContext* member) {
            return member->framebuffer.attachment(attachment).storeAction != NYQStoreAction::Unknown;
        });
        if (last == members.rend()) {
            continue;
        }
        const Framebuffer& decided = (*last)->framebuffer;
        const NYQStoreAction action = decided.attachment(attachment).storeAction;
        const AttachmentImage target = decided.attachment(attachment).resolveTarget;
        const bool discards = testBit(decided.masks().dontCareStoreMask, attachment);
        for (RenderContext* member : members) {
            if (target) {
                member->framebuffer.setResolveTarget(attachment, target);
            }
            setLateStoreAction(member->framebuffer, member->telemetryUsage, attachment, action, discards);
        }
    }
}

/// The first command buffer stands for the group from now on.
void finishGroup(CommandBuffers group) {
    for (NYQ4CommandBuffer* commandBuffer : group) {
        implOf(commandBuffer).releaseMergeableRender();
    }
    for (NYQ4CommandBuffer* absorbed : group.subspan(1)) {
        implOf(absorbed).resetCommandBuffer();
    }
}

}  // namespace

void mergeRenderEncoders(CommandBuffers commandBuffers, TravikCommitFeedback* feedback,
                         ZQVQ7TFamilyCommandQueue_nyqnext& queue) {
    if (std::ranges::none_of(commandBuffers, mergeableRenderOf)) {
        return queue.noMergeCommit(commandBuffers, feedback);
    }
    std::vector<NYQ4CommandBuffer*> post_merge_command_buffers;
    for (CommandBuffers rest = commandBuffers; !rest.empty();) {
        const std::vector<RenderContext*> members = leadingMembersOf(rest);
        if (members.empty()) {
            post_merge_command_buffers.push_back(rest.front());
            rest = rest.subspan(1);
            continue;
        }
        const bool endsPass = members.back()->role.passStores();
        settleStoreActions(members);
        std::vector<bool> counted = SubEncoderChainingContext::chain(members, endsPass, [&](size_t head, size_t count) {
            finishGroup(rest.subspan(head, count));
            post_merge_command_buffers.push_back(rest[head]);
        });
        rest = rest.subspan(members.size());
        if (!endsPass && !rest.empty() && implOf(rest.front()).continueEndedPart) {
            implOf(rest.front()).continueEndedPart(counted);
        }
    }
    queue.noMergeCommit(post_merge_command_buffers, feedback);
}

void endMergeableRender(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer) {
    if (RenderContext* member = mergeableRenderOf(&commandBuffer)) {
        if (!member->role.passLoads()) {
            commandBuffer.continueEndedPart = [use = member->takeVisibilityUse()](std::vector<bool>& counted) mutable {
                use.keepResults(counted);
            };
        }
        SubEncoderChainingContext::chain({&member, 1}, member->role.passStores(),
                                         [&](size_t, size_t) { commandBuffer.releaseMergeableRender(); });
    }
}

}  // namespace ZQV
