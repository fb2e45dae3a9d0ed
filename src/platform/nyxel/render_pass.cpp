/*
 * Validates a render pass and works out its size, which is the smallest of the explicit size and
 * the attachments' mip levels. A first walk over the attachments gathers the size and checks
 * images and sample counts. Only then can a second walk compare the resolve targets with the final
 * size. The caller gets a size of 0 x 0 if any check fails.
 */
#include "hardware/isa/zqvs_state_instructions.h"
#include "platform/nyxel/texture_images.h"
#include "platform/system/log.h"
#include "support/zqvs_misuse.h"

#include <nyxel/device.h>
#include <nyxel/render_pass.h>

#include <algorithm>
#include <cinttypes>

namespace nyxel {

bool NYQRenderPassDescriptor::validate(NYQDevice& device, uint64_t& width, uint64_t& height) const {
    constexpr uint64_t kUnlimited = UINT64_MAX;
    // A size of 0 means that none is given. It becomes the largest integer so that std::min()
    // ignores it, and if no attachment lowers it, the extent limit below refuses the pass.
    uint64_t smallestWidth = renderTargetWidth ? renderTargetWidth : kUnlimited;
    uint64_t smallestHeight = renderTargetHeight ? renderTargetHeight : kUnlimited;
    // Ends up as the last count found, and then only shows that there is one. Support is tested
    // for each count separately.
    uint64_t sampleCount = 0;
    bool countsAreSupported = true;
    bool imagesExist = true;
    const uint32_t layerCount = std::max(renderTargetArrayLength, 1u);
    const auto include = [&](const NYQRenderPassAttachmentDescriptor& attachment) {
        if (const NYQTexture* texture = attachment.texture.get()) {
            // The operator &= does not short-circuit, so the images of later attachments are
            // checked even after a failure.
            imagesExist &=
                checkPassImages(*texture, attachment.level, attachment.slice, attachment.depthPlane, layerCount);
            if (const NYQTexture* target = attachment.resolveTexture.get()) {
                imagesExist &= checkPassImages(*target, attachment.resolveLevel, attachment.resolveSlice,
                                               attachment.resolveDepthPlane, layerCount);
            }
            // Shifting a 64-bit value by 64 or more is undefined, hence the cap at 63. A side
            // never shrinks below 1: a 1024 x 4 texture at level 3 counts as 128 x 1.
            const uint64_t level = std::min<uint64_t>(attachment.level, 63);
            smallestWidth = std::min(smallestWidth, std::max<uint64_t>(texture->width() >> level, 1));
            smallestHeight = std::min(smallestHeight, std::max<uint64_t>(texture->height() >> level, 1));
            sampleCount = texture->sampleCount();
            countsAreSupported &= device.supportsSampleCount(sampleCount);
        }
    };
    std::ranges::for_each(colorAttachments, include);
    include(depthAttachment);
    include(stencilAttachment);
    // These let a pass without attachments have a sample count. It still needs an explicit size.
    for (const uint64_t fallback : {defaultRasterSampleCount, defaultColorSampleCount}) {
        if (fallback != 0) {
            sampleCount = fallback;
            countsAreSupported &= device.supportsSampleCount(fallback);
        }
    }

    const bool hasSize = sampleCount != 0 && countsAreSupported && smallestWidth <= kMaxTextureExtent &&
                         smallestHeight <= kMaxTextureExtent;
    if (!hasSize) {
        sys::reportFailure("A render pass needs an attachment or a size of up to %" PRIu64
                           " a side, and a sample count that the device supports",
                           kMaxTextureExtent);
    }

    const auto resolvesInside = [&](const NYQRenderPassAttachmentDescriptor& attachment) {
        const bool resolves = attachment.storeAction == NYQStoreAction::MultisampleResolve ||
                              attachment.storeAction == NYQStoreAction::StoreAndMultisampleResolve;
        return !resolves || !attachment.texture || !attachment.resolveTexture ||
               checkResolveSize(*attachment.resolveTexture, attachment.resolveLevel, smallestWidth, smallestHeight);
    };
    // `hasSize` must come before the resolve checks, because the smallest sides may still be
    // unlimited without it.
    const bool isValid = imagesExist && hasSize && std::ranges::all_of(colorAttachments, resolvesInside) &&
                         resolvesInside(depthAttachment) && resolvesInside(stencilAttachment) &&
                         ZQV::checkByteCount(threadgroupMemoryLength, ZQV::SpecLM::kMaxLocalMemory,
                                             "A render pass with threadgroup memory");
    width = isValid ? smallestWidth : 0;
    height = isValid ? smallestHeight : 0;
    return isValid;
}

}  // namespace nyxel
