/*
 * Turns a render pass descriptor into an attachment table, action masks and sample counts.
 * checkPassTextures tests the descriptor's textures and reports the first that does not suit. The
 * descriptor constructor fills one Attachment and its mask bits for each texture present; later
 * steps read those results to set clear values, resolve filters and sample counts, and to patch
 * the load and store masks. A second constructor does the same for plain color images.
 * takeStoreActions can afterwards pull the store decisions out of a config, so that they can be
 * applied one by one.
 */
#include "render/pass/zqvs_framebuffer_config.h"

#include "device/objects/zqva_rasterization_rate_map.h"
#include "platform/nyxel/report_names.h"
#include "platform/system/log.h"
#include "texture/zqva_family_texture.h"

namespace ZQV {
namespace {

// A missing texture passes, since there is no format to test.
bool checkFormat(const NYQRenderPassAttachmentDescriptor& attachment, const char* role,
                 bool (*suits)(const TextureFormat& format)) {
    const NYQTexture* texture = attachment.texture.get();
    if (!texture || suits(formatForPixelFormat(texture->pixelFormat()))) [[likely]] {
        return true;
    }
    sys::reportFailure("A render pass cannot use %s as a %s attachment: it has pixel format %s",
                       reportNameOf(*texture).c_str(), role, reportNameOf(texture->pixelFormat()).c_str());
    return false;
}

}  // namespace

// Keeps both the public texture, used for options and reports, and its implementation. A default
// image has neither: planFastClear, isUntracked and track accept that, while the other methods
// need a texture.
AttachmentImage AttachmentImage::of(const NYQTexture& texture, uint64_t level, uint64_t slice, uint64_t depthPlane) {
    return {&texture, &ZQVQ7TFamilyTexture::implOf(texture), narrow<uint32_t>(level), narrow<uint32_t>(slice),
            narrow<uint32_t>(depthPlane)};
}

// Levels count from the start of the view: level 1 of a view whose base level is 2 is level 3 in
// storage.
uint32_t AttachmentImage::storageLevel() const {
    return texture->viewBaseLevel + level;
}

// Stencil takes the last plane: plane 1 of a two-plane texture, plane 0 if there is just one.
uint32_t AttachmentImage::plane(uint32_t attachment) const {
    return attachment == kStencilAttachment ? texture->planeCount() - 1 : 0;
}

std::optional<FastClearPlan> AttachmentImage::planFastClear(uint32_t attachment) const {
    return texture ? texture->planFastClear(storageLevel(), plane(attachment)) : std::nullopt;
}

bool AttachmentImage::isUntracked() const {
    return resource && (resource->resourceOptions() & NYQResourceHazardTrackingModeUntracked);
}

// Refuses a single pairing, the Uint1010102 draw buffer format on a compressed level. Compression
// is looked up by storage level, as a view can begin at a level other than 0.
bool AttachmentImage::checkStorable() const {
    if (texture->format->drawBufferFormat != DrawBufferFormat::Uint1010102 ||
        !texture->isLevelCompressed(storageLevel())) [[likely]] {
        return true;
    }
    sys::reportFailure("A render pass cannot store to %s: pixel format %s is stored uncompressed",
                       reportNameOf(*resource).c_str(), reportNameOf(texture->pixelFormat).c_str());
    return false;
}

void AttachmentImage::track(ResourceGroupUsage& tracker) const {
    if (resource) {
        texture->trackRenderTarget(tracker, *resource, slice, level, depthPlane);
    }
}

std::string reportNameOfAttachment(uint32_t index) {
    return index == kDepthAttachment     ? "depth attachment"
           : index == kStencilAttachment ? "stencil attachment"
                                         : sys::format("color attachment %u", index);
}

// Evaluation stops at the first failure, so one call makes at most one report. A resolve texture
// is tested only if its color texture is present.
bool checkPassTextures(const NYQRenderPassDescriptor& pass) {
    const auto isDrawable = [](const TextureFormat& format) {
        return format.drawBufferFormat != DrawBufferFormat::Invalid && !format.isDepthOrStencil();
    };
    const auto isStorable = [&](const NYQRenderPassColorAttachmentDescriptor& color) {
        return !color.texture ||
               (checkFormat(color, "color", isDrawable) &&
                AttachmentImage::of(*color.texture, color.level, color.slice, color.depthPlane).checkStorable() &&
                (!color.resolveTexture || AttachmentImage::of(*color.resolveTexture, color.resolveLevel,
                                                              color.resolveSlice, color.resolveDepthPlane)
                                              .checkStorable()));
    };
    return std::ranges::all_of(pass.colorAttachments, isStorable) &&
           checkFormat(pass.depthAttachment, "depth", [](const TextureFormat& f) { return f.hasDepth(); }) &&
           checkFormat(pass.stencilAttachment, "stencil", [](const TextureFormat& f) { return f.hasStencil(); });
}

FramebufferDriverConfig::FramebufferDriverConfig(const NYQRenderPassDescriptor& pass, eZQVLoadStorePatchMode patchMode)
    : nativeSamplePositions(pass.compatibilityMode),
      skipsUntouchedTiles(pass.skipsUntouchedTiles),
      ditherEnabled(pass.ditherEnabled),
      customSamplePositions(pass.samplePositionCount != 0),
      samplePositions(pass.samplePositions),
      visibilityBuffer(pass.visibilityResultBuffer.get()),
      tileWidth(saturate<uint32_t>(pass.tileWidth)),
      tileHeight(saturate<uint32_t>(pass.tileHeight)),
      threadgroupMemoryLength(narrow<uint32_t>(pass.threadgroupMemoryLength)) {
    constexpr uint32_t kMaxLayers = 2048;
    // A length of 0 still gives one layer, and 5000 is cut to 2048.
    compilerConfig.renderTargetArrayLength = std::clamp(pass.renderTargetArrayLength, 1u, kMaxLayers);
    compilerConfig.modeFlag = pass.supportColorAttachmentMapping;
    if (pass.rasterizationRateMap) {
        rateMap = &static_cast<const ZQVQ7TFamilyRasterizationRateMap&>(*pass.rasterizationRateMap).getImpl();
    }

    for (uint32_t index = 0; index < kColorAttachmentCount; ++index) {
        if (pass.colorAttachments[index].texture) {
            // addAttachment must run first: addColorAttachment takes the format from the image it
            // stores.
            addAttachment(index, pass.colorAttachments[index], patchMode);
            addColorAttachment(index, pass.colorAttachments[index]);
        }
    }
    if (pass.depthAttachment.texture) {
        addAttachment(kDepthAttachment, pass.depthAttachment, patchMode);
    }
    if (pass.stencilAttachment.texture) {
        addAttachment(kStencilAttachment, pass.stencilAttachment, patchMode);
    }
    // These steps need all attachments in place: the stencil filter looks at the depth image, the
    // sample counts at attachmentMask, and patchActions at the finished masks.
    addDepthAndStencilValues(pass);
    chooseSampleCounts(pass);
    patchActions(patchMode);
    compilerConfig.buildDrawBufferState(saturate<uint32_t>(pass.imageblockSampleLength));
}

// Each image needs a texture, and the images should share one sample count, because the last of
// them sets it for the whole pass.
FramebufferDriverConfig::FramebufferDriverConfig(std::span<const AttachmentImage> colorImages, uint32_t clearValue,
                                                 bool clear, bool load, bool store) {
    for (uint32_t index = 0; index < colorImages.size(); ++index) {
        const AttachmentImage& image = colorImages[index];
        attachments[index].image = image;
        attachments[index].clearValue.fill(clear ? clearValue : 0);
        attachments[index].storeAction = store ? NYQStoreAction::Store : NYQStoreAction::DontCare;
        noteTracking(image);
        compilerConfig.setRenderTarget(index, *image.texture->format);
        compilerConfig.rasterSampleCount = narrow<uint8_t>(image.texture->sampleCount);
    }
    compilerConfig.storageSampleCount = compilerConfig.rasterSampleCount;
    masks.attachmentMask = compilerConfig.renderTargetMask;
    (store ? masks.storeMask : masks.dontCareStoreMask) = masks.attachmentMask;
    if (clear || load) {
        (clear ? masks.clearMask : masks.loadMask) = masks.attachmentMask;
    }
    compilerConfig.buildDrawBufferState();
}

// Leaves the config as if its attachments had begun with Unknown. That is the state in which
// setStoreAction accepts an action, so the decisions can be replayed through Framebuffer::apply.
PassDecisions FramebufferDriverConfig::takeStoreActions() {
    PassDecisions decisions;
    for (const unsigned index : SetBits(masks.attachmentMask)) {
        Attachment& attachment = attachments[index];
        // The target goes in before the action and also stays in the config. An attachment with a
        // target and a known action yields two decisions.
        if (attachment.resolveTarget) {
            decisions.push_back(
                {index, PassDecision::ResolveTarget{attachment.resolveTarget, testBit(masks.flipYMask, index),
                                                    attachment.resolveFilter}});
        }
        if (attachment.storeAction != NYQStoreAction::Unknown) {
            decisions.push_back({index, std::exchange(attachment.storeAction, NYQStoreAction::Unknown)});
        }
    }
    masks.storeMask = masks.resolveStoreMask = masks.dontCareStoreMask = 0;
    masks.unknownStoreMask = masks.attachmentMask;
    return decisions;
}

void FramebufferDriverConfig::addAttachment(uint32_t index, const NYQRenderPassAttachmentDescriptor& descriptor,
                                            eZQVLoadStorePatchMode patchMode) {
    using enum NYQStoreAction;
    Attachment& attachment = attachments[index];
    attachment.image =
        AttachmentImage::of(*descriptor.texture, descriptor.level, descriptor.slice, descriptor.depthPlane);
    noteTracking(attachment.image);
    if (descriptor.resolveTexture) {
        attachment.resolveTarget = AttachmentImage::of(*descriptor.resolveTexture, descriptor.resolveLevel,
                                                       descriptor.resolveSlice, descriptor.resolveDepthPlane);
        noteTracking(attachment.resolveTarget);
    }

    // From kAlwaysStore on, a resolve also keeps its samples. The masks below are built from this
    // changed action, not from the descriptor's.
    const bool keepsSamples = descriptor.storeAction == MultisampleResolve && patchMode >= LoadStorePatch::kAlwaysStore;
    const NYQStoreAction action = keepsSamples ? StoreAndMultisampleResolve : descriptor.storeAction;
    attachment.storeAction = action;
    // The braces turn the condition into 0 or 1 before the shift, so index 3 contributes 8 or
    // nothing.
    const auto include = [index](AttachmentMask& mask, bool condition) { mask |= AttachmentMask{condition} << index; };
    include(masks.attachmentMask, true);
    include(masks.resolveMask, bool(attachment.resolveTarget));
    include(masks.memorylessMask, attachment.image.texture->isMemoryless());
    include(masks.clearMask, descriptor.loadAction == NYQLoadAction::Clear);
    include(masks.loadMask, descriptor.loadAction == NYQLoadAction::Load);
    include(masks.dontCareStoreMask, action == DontCare);
    include(masks.unknownStoreMask, action == Unknown);
    include(masks.storeMask, action == Store || action == StoreAndMultisampleResolve ||
                                 (action == CustomSampleDepthStore && index == kDepthAttachment));
    // A color needs a target to get this bit; setResolveTarget adds it if one comes later. Depth
    // and stencil get it without a target, so finalizeStoreActions also checks resolveMask before
    // patching them.
    include(masks.resolveStoreMask, (action == MultisampleResolve || action == StoreAndMultisampleResolve) &&
                                        (attachment.resolveTarget || index >= kDepthAttachment));
}

void FramebufferDriverConfig::addColorAttachment(uint32_t index,
                                                 const NYQRenderPassColorAttachmentDescriptor& descriptor) {
    const TextureFormat& format = *attachments[index].image.texture->format;
    compilerConfig.setRenderTarget(index, format);
    masks.flipYMask |= AttachmentMask{descriptor.yInvert} << index;
    // The clear words depend on the draw buffer format. Without a clear they are left alone and no
    // counter moves.
    if (descriptor.loadAction == NYQLoadAction::Clear) {
        const auto [red, green, blue, alpha] = descriptor.clearColor;
        attachments[index].clearValue = makeClearWords({red, green, blue, alpha}, format.drawBufferFormat);
        ++clearColorCounters[toUnderlying(classifyClearColor({red, green, blue, alpha}, format))];
    }
}

void FramebufferDriverConfig::addDepthAndStencilValues(const NYQRenderPassDescriptor& pass) {
    Attachment& depth = attachments[kDepthAttachment];
    Attachment& stencil = attachments[kStencilAttachment];
    if (depth.image) {
        const double clearDepth = pass.depthAttachment.clearDepth;
        // The comparison also sends NaN to 0, since NaN > 0 is false. A depth of 1.5 is limited to
        // 1.0, kept as the bits 0x3F800000, and -0.2 gives 0.
        depth.clearValue[0] = std::bit_cast<uint32_t>(clearDepth > 0 ? std::min(float(clearDepth), 1.0f) : 0.0f);
        // One is added so that 0 stays free to mean no filter, as setResolveTarget reads it.
        depth.resolveFilter = toUnderlying(pass.depthAttachment.depthResolveFilter) + 1;
    }
    if (stencil.image) {
        stencil.clearValue[0] = pass.stencilAttachment.clearStencil;
        // The filter may select a sample by its depth. Without a depth attachment, the resolve takes sample 0 instead.
        stencil.resolveFilter = (depth.image ? toUnderlying(pass.stencilAttachment.stencilResolveFilter) : 0) + 1;
    }
}

void FramebufferDriverConfig::chooseSampleCounts(const NYQRenderPassDescriptor& pass) {
    const auto samplesOf = [&](uint32_t index) { return attachments[index].image.texture->sampleCount; };
    const AttachmentMask colors = masks.attachmentMask & kColorAttachmentMask;
    // The highest color index decides: colors of 0b101 have a bit width of 3, so attachment 2 is
    // read. Without colors, the descriptor's color default comes before its raster default.
    const uint32_t storage = colors                         ? samplesOf(std::bit_width(colors) - 1)
                             : pass.defaultColorSampleCount ? pass.defaultColorSampleCount
                                                            : pass.defaultRasterSampleCount;
    const AttachmentMask others = masks.attachmentMask & ~kColorAttachmentMask;
    const uint32_t raster = others ? samplesOf(std::countr_zero(others)) : pass.defaultRasterSampleCount;
    // A count of 0 is filled from the other: a 4-sample color with no depth or stencil and a
    // default raster count of 0 gives 4 for both.
    compilerConfig.storageSampleCount = narrow<uint8_t>(storage ? storage : raster);
    compilerConfig.rasterSampleCount = narrow<uint8_t>(raster ? raster : storage);
}

// Reopens the DontCare attachments that inMemory() selects: their bits move to unknownStoreMask,
// while storeAction still says DontCare. setStoreAction can then still change them, and
// applyLateDiscards passes over them.
void FramebufferDriverConfig::patchActions(eZQVLoadStorePatchMode patchMode) {
    if (patchMode == 0 || nativeSamplePositions) {
        return;
    }
    const AttachmentMask inMemory = masks.inMemory();
    masks.unknownStoreMask |= masks.dontCareStoreMask & inMemory;
    masks.dontCareStoreMask &= ~inMemory;
    if (patchMode & LoadStorePatch::kLoadUncleared) {
        // With inMemory 0b11 and clearMask 0b01, bit 1 joins loadMask even if the descriptor asked
        // for no load.
        masks.loadMask |= inMemory & ~masks.clearMask;
    }
}

// The flag is never lowered here: one untracked image, resolve targets included, marks the whole
// pass.
void FramebufferDriverConfig::noteTracking(const AttachmentImage& image) {
    untrackedAttachments = untrackedAttachments || image.isUntracked();
}

}  // namespace ZQV
