// Store actions that are set while a pass is encoded, and the test for passes that only clear.
#include "device/objects/zqva_rasterization_rate_map.h"
#include "device/zqvs_device.h"
#include "platform/system/log.h"
#include "render/pass/zqvs_framebuffer.h"
#include "texture/zqvs_texture.h"

namespace ZQV {
namespace {

bool storesSamples(NYQStoreAction action) {
    using enum NYQStoreAction;
    return action == Store || action == StoreAndMultisampleResolve || action == CustomSampleDepthStore;
}

bool resolvesSamples(NYQStoreAction action) {
    return action == NYQStoreAction::MultisampleResolve || action == NYQStoreAction::StoreAndMultisampleResolve;
}

template <class Mask>
void assignBits(Mask& mask, uint32_t bits, bool value) {
    // Bits are cleared as well as set, so a later action fully replaces an earlier one. The cast
    // undoes the promotion of masks narrower than int.
    mask = static_cast<Mask>(value ? mask | bits : mask & ~bits);
}

FastClearConfig::Entry fastClearEntryOf(uint32_t index, const Attachment& attachment, bool resolves) {
    return {index, {attachment.image, resolves ? attachment.resolveTarget : AttachmentImage()}, attachment.clearValue};
}

// An image without a texture has no plan, so a resolve that lacks its target is refused here,
// before covers() would read the missing texture.
bool canFastClearEntry(const FastClearConfig::Entry& entry, bool resolves) {
    const auto& [image, target] = entry.images;
    if (!image.planFastClear(entry.attachment) || (resolves && !target.planFastClear(entry.attachment))) {
        return false;
    }
    if (entry.attachment >= kDepthAttachment) {
        return true;
    }
    std::array<uint8_t, 16> bytes;
    // The bytes are packed for the format of the first image alone, so a resolve target must share
    // that pixel format. Zero bytes mean that the color cannot be packed.
    return entry.makeClearBytes(bytes) != 0 &&
           (!resolves || (!isInteger(image.texture->format->drawBufferFormat) &&
                          target.texture->pixelFormat == image.texture->pixelFormat));
}

}  // namespace

void Framebuffer::apply(const PassDecision& decision) {
    if (const auto* action = std::get_if<NYQStoreAction>(&decision.what)) {
        setStoreAction(decision.attachment, *action);
    } else if (const auto* target = std::get_if<PassDecision::ResolveTarget>(&decision.what)) {
        setResolveTarget(decision.attachment, *target);
    } else {
        setCleared(decision.attachment);
    }
}

// Takes effect only while the attachment's bit is in unknownStoreMask. applyStoreAction leaves
// that bit set, so a later call can still replace the action.
void Framebuffer::setStoreAction(uint32_t index, NYQStoreAction action, bool discardAllowed) {
    using enum NYQStoreAction;
    if (!testBit(masks_.unknownStoreMask, index)) {
        if (testBit(masks_.attachmentMask, index) && attachments_[index].storeAction != action) {
            sys::reportFailure("Setting the store action of the pass's %s has no effect: it was not begun with Unknown",
                               reportNameOfAttachment(index).c_str());
        }
        return;
    }
    // A late DontCare on an attachment that is not memoryless is not applied at once unless the
    // caller allows the discard. With kStoreLateDontCare it becomes Store; otherwise it is only
    // recorded, and applyLateDiscards may settle it.
    const bool keepsStore = action == DontCare && !discardAllowed && !testBit(masks_.memorylessMask, index);
    const bool forcesStore =
        !nativeSamplePositions && (device.options.loadStorePatchMode() & LoadStorePatch::kStoreLateDontCare);
    const bool isDecision =
        action <= StoreAndMultisampleResolve || (action == CustomSampleDepthStore && index == kDepthAttachment);
    attachments_[index].storeAction = action;
    if (keepsStore ? forcesStore : isDecision) {
        applyStoreAction(index, keepsStore ? Store : action);
    }
}

// Rewrites the three store masks together, so no bit of a former action survives. If color 1 goes
// from StoreAndMultisampleResolve to MultisampleResolve, it leaves storeMask and stays in
// resolveStoreMask.
void Framebuffer::applyStoreAction(uint32_t index, NYQStoreAction action) {
    attachments_[index].storeAction = action;
    assignBits(masks_.storeMask, attachmentBit(index), storesSamples(action));
    assignBits(masks_.resolveStoreMask, attachmentBit(index), resolvesSamples(action));
    assignBits(masks_.dontCareStoreMask, attachmentBit(index), action == NYQStoreAction::DontCare);
    if (index < kColorAttachmentCount) {
        applyTileStores(index, action);
    }
}

void Framebuffer::applyTileStores(uint32_t index, NYQStoreAction action) {
    const uint32_t storeSlot = attachmentBit(index);
    const uint32_t targetSlot = attachmentBit(resolveSlot(index));
    // Both slots are first cleared in both masks, so DontCare leaves the attachment in neither.
    tileStoreMaskA_ &= ~(storeSlot | targetSlot);
    tileStoreMaskB_ &= ~(storeSlot | targetSlot);
    // A resolve goes wholly to one mask. With the attachment's bit set in tileStoreSelect_,
    // MultisampleResolve puts just the target slot in mask B, and StoreAndMultisampleResolve adds
    // the store slot beside it.
    if (resolvesSamples(action)) {
        (testBit(tileStoreSelect_, index) ? tileStoreMaskB_ : tileStoreMaskA_) |=
            targetSlot | (storesSamples(action) ? storeSlot : 0);
    } else if (action == NYQStoreAction::Store) {
        tileStoreMaskA_ |= storeSlot;
        tileStoreMaskB_ |= spillBytesPerPixel != 0 ? storeSlot : 0;
    }
}

void Framebuffer::setResolveTarget(uint32_t index, const PassDecision::ResolveTarget& target) {
    if (!testBit(masks_.attachmentMask, index)) {
        return;
    }
    Attachment& attachment = attachments_[index];
    attachment.resolveTarget = target.image;
    // A filter of 0 means that none was given, and keeps the present one.
    attachment.resolveFilter = target.resolveFilter != 0 ? target.resolveFilter : attachment.resolveFilter;
    masks_.resolveMask |= attachmentBit(index);
    // The config leaves this bit clear for a color that is to resolve without a target, so it must
    // be added once the target arrives.
    masks_.resolveStoreMask |= resolvesSamples(attachment.storeAction) ? attachmentBit(index) : 0;
    untrackedAttachments = untrackedAttachments || target.image.isUntracked();
    if (index < kColorAttachmentCount) {
        configurePBE(index, true, target.flipY.value_or(testBit(masks_.flipYMask, index)));
    }
}

// Drops the load, whose contents the clear would replace. clearMask is not touched, so the test
// for empty passes does not count this clear.
void Framebuffer::setCleared(uint32_t index) {
    hasLateClears_ = true;
    masks_.loadMask &= ~attachmentBit(index);
}

void Framebuffer::applyLateDiscards() {
    // This must match the condition in patchActions, which moves DontCare attachments to
    // unknownStoreMask. In such passes they have to stay undecided, so the loop gets an empty
    // mask.
    const bool isPatched = !nativeSamplePositions && device.options.loadStorePatchMode() != 0;
    for (const unsigned index : SetBits(isPatched ? 0 : masks_.unknownStoreMask)) {
        if (attachments_[index].storeAction == NYQStoreAction::DontCare) {
            applyStoreAction(index, NYQStoreAction::DontCare);
        }
    }
}

void Framebuffer::finalizeStoreActions() {
    // Late discards must reach the masks before undecided() is taken from them.
    applyLateDiscards();
    for (const unsigned index : SetBits(masks_.attachmentMask & ~masks_.resolveMask)) {
        if (attachments_[index].storeAction == NYQStoreAction::MultisampleResolve) {
            sys::reportFailure("A render pass resolves its %s, which has no resolve texture: it is lost",
                               reportNameOfAttachment(index).c_str());
        }
    }
    for (const unsigned index : SetBits(masks_.memorylessMask)) {
        if (attachments_[index].storeAction == NYQStoreAction::Store) {
            sys::reportFailure("A render pass stores its %s, which is memoryless: it is lost",
                               reportNameOfAttachment(index).c_str());
        }
    }
    masks_.unknownStoreMask = masks_.undecided();
    // Depth and stencil do not stay undecided: they fall back to storing and resolving. Undecided
    // colors keep their bit in unknownStoreMask.
    for (const unsigned index : SetBits(masks_.attachmentMask & ~kColorAttachmentMask)) {
        if (testBit(masks_.unknownStoreMask, index)) {
            applyStoreAction(index, NYQStoreAction::StoreAndMultisampleResolve);
            masks_.unknownStoreMask &= ~attachmentBit(index);
        }
        // Tested after the fallback, which may just have set the resolve bit.
        if (testBit(masks_.resolveStoreMask & masks_.resolveMask, index)) {
            patchResolveStoreActions(index);
        }
    }
}

// The word is a snapshot of the masks, while the returned reference follows later changes to the
// attachments.
const Attachments& Framebuffer::getAttachmentInfo(uint64_t& actionsWord) const {
    using Word = AttachmentActionsWord;
    actionsWord = Word::kCleared(masks_.clearMask) | Word::kLoaded(masks_.loadMask) | Word::kStored(masks_.storeMask) |
                  Word::kDiscarded(masks_.dontCareStoreMask) | Word::kResolved(masks_.resolveStoreMask);
    return attachments_;
}

bool Framebuffer::isFastClearConversionAllowedForEmptyRender() const {
    const AttachmentMask resolved = masks_.mayResolve();
    // Only clears whose result may be kept count. With clearMask 0b011, mayStore() 0b001 and
    // mayResolve() 0b010, written is 0b011. With mayResolve() 0b100 the pass is refused, as bit 2
    // is not cleared.
    const AttachmentMask written = masks_.clearMask & (masks_.mayStore() | resolved);
    // A fast clear writes whole images, and could not resolve an attachment that it does not clear.
    if (layerCount != 1 || skipsUntouchedTiles_ || written == 0 || (resolved & ~masks_.clearMask)) {
        return false;
    }
    for (const unsigned index : SetBits(written)) {
        const bool resolves = testBit(resolved, index);
        const FastClearConfig::Entry entry = fastClearEntryOf(index, attachments_[index], resolves);
        if (!canFastClearEntry(entry, resolves) || !covers(entry.images[0]) || (resolves && !covers(entry.images[1]))) {
            return false;
        }
    }
    return true;
}

// The drawn area must reach across the whole mip level. A rate map can shrink it: a width of 1000
// with a physical width of 800 does not cover a level 1000 wide.
bool Framebuffer::covers(const AttachmentImage& image) const {
    const BlockSize drawn{rateMap ? std::min(width, rateMap->horizontal(0).physicalSize) : width,
                          rateMap ? std::min(height, rateMap->vertical().physicalSize) : height};
    const uint32_t level = image.storageLevel();
    return drawn.width >= image.texture->levelWidth(level) && drawn.height >= image.texture->levelHeight(level);
}

void Framebuffer::populateFastClearConfig(FastClearConfig& config) const {
    config.entries.clear();
    const AttachmentMask resolved = masks_.mayResolve();
    // This is the mask that isFastClearConversionAllowedForEmptyRender tests, so the entries are
    // the ones it accepted, provided that no action changes in between.
    for (const unsigned index : SetBits(masks_.clearMask & (masks_.mayStore() | resolved))) {
        config.entries.push_back(fastClearEntryOf(index, attachments_[index], testBit(resolved, index)));
    }
}

size_t FastClearConfig::Entry::makeClearBytes(std::span<uint8_t, 16> bytes) const {
    const Texture& texture = *images[0].texture;
    if (attachment < kColorAttachmentCount) {
        const auto [red, green, blue, alpha] = clearColorOf(clearValue, texture.format->drawBufferFormat);
        return NYQPackColor(texture.pixelFormat, {red, green, blue, alpha}, bytes);
    }
    const bool isUnorm16 = texture.pixelFormat == NYQPixelFormat::D16;
    // The depth clear value holds the bits of a float, which D16 needs converted; stencil is
    // written as it stands. The returned count comes from the plane's format, not from the size of
    // the word stored.
    storeUnaligned(bytes.data(), attachment == kDepthAttachment
                                     ? depthWordOf(std::bit_cast<float>(clearValue[0]), isUnorm16)
                                     : clearValue[0]);
    return texture.format->bytesPerBlock[getTexturePlane(images[0])];
}

uint32_t FastClearConfig::Entry::getTexturePlane(const AttachmentImage& image) const {
    return image.plane(attachment);
}

}  // namespace ZQV
