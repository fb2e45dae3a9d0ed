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
    const auto hasParts = [](NYQ4CommandBuffer* commandBuffer) {
        return mergeableRenderOf(commandBuffer) || implOf(commandBuffer).hasPartsSetAside();
    };
    if (std::ranges::none_of(commandBuffers, hasParts)) {
        return queue.noMergeCommit(commandBuffers, feedback);
    }

    // A part that other work follows has been set aside in a command buffer of its own.
    std::vector<Ref<NYQ4CommandBuffer>> partsSetAside;
    std::vector<NYQ4CommandBuffer*> all;
    for (NYQ4CommandBuffer* commandBuffer : commandBuffers) {
        for (Ref<NYQ4CommandBuffer>& part : implOf(commandBuffer).takePartsSetAside()) {
            all.push_back(partsSetAside.emplace_back(std::move(part)).get());
        }
        all.push_back(commandBuffer);
    }

    std::vector<NYQ4CommandBuffer*> post_merge_command_buffers;
    JoinedPass pass;
    for (CommandBuffers rest = all; !rest.empty();) {
        const std::vector<RenderContext*> members = leadingMembersOf(rest);
        if (members.empty()) {
            post_merge_command_buffers.push_back(rest.front());
            rest = rest.subspan(1);
            continue;
        }
        if (members.front()->role.passLoads()) {
            pass = {};
        }
        const bool endsPass = members.back()->role.passStores();
        SubEncoderChainingContext::chain(members, pass, endsPass, [&](size_t head, size_t count) {
            finishGroup(rest.subspan(head, count));
            post_merge_command_buffers.push_back(rest[head]);
        });
        rest = rest.subspan(members.size());
        if (endsPass) {
            pass = {};
        }
    }
    queue.noMergeCommit(post_merge_command_buffers, feedback);
}

}  // namespace ZQV
