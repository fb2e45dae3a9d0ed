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

/// Returns the parts of the render pass with which `commandBuffers` begin, or nothing if they begin with other work.
std::vector<RenderContext*> leadingPartsOf(CommandBuffers commandBuffers) {
    std::vector<RenderContext*> parts;
    for (NYQ4CommandBuffer* commandBuffer : commandBuffers) {
        RenderContext* part = mergeableRenderOf(commandBuffer);
        if (!part || (!parts.empty() && (part->role.isFirstSubEncoder || parts.back()->role.passStores()))) {
            break;
        }
        parts.push_back(part);
    }
    return parts;
}

/// Releases the joined parts of a render pass. The joined command is in the first command buffer: the others are reset.
void finishGroup(CommandBuffers group) {
    for (NYQ4CommandBuffer* commandBuffer : group) {
        implOf(commandBuffer).releaseMergeableRender();
    }
    for (NYQ4CommandBuffer* joined : group.subspan(1)) {
        implOf(joined).resetCommandBuffer();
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

    // Each of these command buffers holds one part of a render pass. The driver moved the part out of the application's
    // command buffer when another encoder began there.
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
        const std::vector<RenderContext*> parts = leadingPartsOf(rest);
        if (parts.empty()) {
            post_merge_command_buffers.push_back(rest.front());
            rest = rest.subspan(1);
            continue;
        }
        if (parts.front()->role.passLoads()) {
            pass = {};
        }
        const bool endsPass = parts.back()->role.passStores();
        SubEncoderChainingContext::join(parts, pass, endsPass, [&](size_t head, size_t count) {
            finishGroup(rest.subspan(head, count));
            post_merge_command_buffers.push_back(rest[head]);
        });
        rest = rest.subspan(parts.size());
        if (endsPass) {
            pass = {};
        }
    }
    queue.noMergeCommit(post_merge_command_buffers, feedback);
}

}  // namespace ZQV
