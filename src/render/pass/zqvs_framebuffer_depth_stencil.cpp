// Depth and stencil. A fixed-function unit loads and stores them, as described by words of the command.
#include "device/zqvs_device.h"
#include "render/pass/zqvs_framebuffer.h"
#include "texture/zqvs_texture.h"

namespace ZQV {
namespace {

using Surface = DepthStencilSurfaceWords;
using Transfer = DepthStencilTransfer;

// Distances between layers are stored in units of 128 bytes or, from 16 KiB on, in units of 16
// KiB. Distances between metadata layers use the small unit whatever their size.
constexpr uint64_t kSmallLayerUnit = 128;
constexpr uint64_t kLargeLayerUnit = 16 * KiB;

// Turns an attachment index into an index for `aspects` and kDepthStencilAspects. The subtraction
// is unsigned, so an index below kDepthAttachment would wrap around to a huge number and read far
// outside those arrays.
constexpr uint32_t aspectOf(uint32_t attachment) {
    return attachment - kDepthAttachment;
}

/// The distance between layers, or between the depth planes of a 3D texture. 0 if its type allows only one layer.
uint64_t layerBytesOf(const Texture& texture, uint32_t plane) {
    if (!texture.hardware.hasSlices()) {
        return 0;
    }
    // With a row stride, the distance is one layer's size, rounded up to the small unit: 1000
    // bytes become 1024, which layerStrideWord() writes as 8 units without losing a remainder.
    if (texture.hardware.hasRowStride()) {
        return alignUp(texture.getGPULayerSize(plane), kSmallLayerUnit);
    }
    // Here a layer holds its whole chain of mipmap levels, so the next layer begins one chain
    // later, whichever level the pass draws to. Sparse textures round the chain up to whole pages.
    const uint64_t bytes = texture.getMipmapSize(plane);
    return texture.isSparse() ? alignUp(bytes, texture.sparsePageSize) : bytes;
}

// The field holds the number of units minus one, so that one unit is stored as 0. For example,
// 1024 bytes are 8 small units and stored as 7, and 32 KiB are 2 large units and stored as 1 with
// the large flag. A distance of 0 must be caught before the subtraction, which would wrap around.
uint64_t layerStrideWord(uint64_t bytes) {
    const bool isLarge = bytes >= kLargeLayerUnit;
    const uint64_t units = bytes / (isLarge ? kLargeLayerUnit : kSmallLayerUnit);
    return units != 0 ? Surface::kLargeUnits(isLarge) | Surface::kLayerUnits(units - 1) : 0;
}

Surface surfaceOf(const AttachmentImage& image, uint32_t attachment) {
    const Texture& texture = *image.texture;
    // A memoryless texture has no address to describe. The empty surface also tells
    // updateDepthStoreEnable() that there is no store to configure.
    if (texture.isMemoryless()) {
        return {};
    }
    const uint32_t plane = image.plane(attachment);
    const uint32_t level = image.storageLevel();
    const bool isSparse = texture.isSparse();
    Surface surface{};
    // For sparse textures, the address is that of level 0, and the level is reached through
    // `levelOffset`. For others, the address already points at the level, so the offset must stay
    // 0 or it would be counted twice.
    surface.address = texture.getGPUVirtualAddress(image.slice, isSparse ? 0 : level, image.depthPlane, plane) &
                      Surface::kAddressMask;
    surface.levelOffset = isSparse ? texture.getLevelOffset(level, plane) & Surface::kAddressMask : 0;
    surface.layerStride = layerStrideWord(layerBytesOf(texture, plane));
    // Compression is decided for the level, not the texture. A metadata address other than 0 is
    // what the rest of the code takes as the sign of a compressed surface, so it has to stay 0
    // otherwise.
    if (texture.isLevelCompressed(level)) {
        surface.metadataAddress =
            texture.getMetadataGPUAddress(image.slice, level, image.depthPlane, plane) & Surface::kAddressMask;
        // Each metadata plane is described as a texture of its own, hence plane 0 of that texture
        // in this call.
        const uint64_t units = layerBytesOf(texture.metadata->plane(plane), 0) / kSmallLayerUnit;
        surface.metadataLayerStride = units != 0 ? Surface::kMetadataLayerUnits(units - 1) : 0;
    }
    return surface;
}

// Changes the store surface and its compression bit together. The bit must also be cleared, not
// just set, because a resolve target or a bounce buffer can replace a surface that was compressed
// when it is not. The load side is left alone.
void setStoreSurface(DepthStencilWords& words, uint32_t attachment, const Surface& surface) {
    const uint64_t compressed = kDepthStencilAspects[aspectOf(attachment)].compressedStore;
    words.aspects[aspectOf(attachment)].store = surface;
    words.control = surface.metadataAddress ? words.control | compressed : words.control & ~compressed;
}

void describeSparseSurface(DepthStencilWords& words, uint32_t attachment, const Texture& texture) {
    const DepthStencilAspectBits& bits = kDepthStencilAspects[aspectOf(attachment)];
    // The code is 3 for pages of 256 KiB, 2 for 64 KiB and 1 for any other size. Multiplying by
    // the factor moves it into the field of depth or of stencil, which share `sparseControl`.
    const uint64_t pageCode = texture.sparsePageSize == 256 * KiB ? 3 : texture.sparsePageSize == 64 * KiB ? 2 : 1;
    words.control |= bits.sparse;
    words.sparseControl |= bits.sparseEnable | pageCode * bits.sparsePageCodeFactor;
    const uint32_t value = texture.sparseSurfaceDefaultValue;
    words.sparseDefaults |=
        attachment == kDepthAttachment
            ? DepthStencilWords::kDefaultDepth(depthWordOf(float(value), texture.pixelFormat == NYQPixelFormat::D16))
            : DepthStencilWords::kDefaultStencil(value);
}

}  // namespace

// Load and store start out with the same surface. patchResolveStoreActions() may later point the
// store at a resolve target, so it has to run after this method, which would otherwise put the
// attachment back. The attachment must have a texture, as it is used without a check.
void Framebuffer::setupDepthStencil(uint32_t index) {
    using Words = DepthStencilWords;
    const AttachmentImage& image = attachments_[index].image;
    const Texture& texture = *image.texture;
    const Surface surface = surfaceOf(image, index);
    depthStencil_.aspects[aspectOf(index)].load = surface;
    depthStencil_.control |= surface.metadataAddress ? kDepthStencilAspects[aspectOf(index)].compressedLoad : 0;
    // Depth and stencil are set up by separate calls that share the control word, so bits are
    // added to it. A stencil texture thus leaves the flag of a D16 depth texture in place.
    depthStencil_.control |= Words::kDepthIsUnorm16(texture.pixelFormat == NYQPixelFormat::D16);
    setStoreSurface(depthStencil_, index, surface);
    // Sizes are stored minus one, so a level of 1920 by 1080 gives 1919 and 1079. If both depth
    // and stencil are set up, the later call decides the size.
    depthStencil_.size = Words::kWidth(texture.levelWidth(image.storageLevel()) - 1) |
                         Words::kHeight(texture.levelHeight(image.storageLevel()) - 1);
    if (texture.isSparse()) {
        describeSparseSurface(depthStencil_, index, texture);
    }
}

// Makes the attachment's final store a resolve. If the resolve needs a command of its own, the
// target goes into that command's words and the pass goes on storing to the attachment. Otherwise
// the target replaces the store surface of the pass itself. The attachment must have a resolve
// target.
void Framebuffer::patchResolveStoreActions(uint32_t index) {
    finalResolves_ |= attachmentBit(index);
    DepthStencilWords& words = testBit(separateResolves(), index) ? resolveDepthStencil_ : depthStencil_;
    const Attachment& attachment = attachments_[index];
    setStoreSurface(words, index, surfaceOf(attachment.resolveTarget, index));
    if (index == kDepthAttachment) {
        DepthStencilWords::kDepthResolveFilter.set(words.control, attachment.resolveFilter);
    } else {
        DepthStencilWords::kStencilResolveFilter.set(words.control, attachment.resolveFilter);
    }
}

// Decides what one segment of the pass loads and stores. Take depth that is cleared and has the
// store action DontCare, in a pass split in two. The first segment does not load it but stores it,
// as the next one needs it. The second loads it, although the pass has no load action for it, and
// drops it at the end.
uint16_t Framebuffer::transfersOf(bool firstSegment, bool lastSegment, uint16_t usedTransfers) const {
    uint16_t transfers = 0;
    for (const unsigned index : SetBits(masks_.attachmentMask & ~kColorAttachmentMask)) {
        const bool isInMemory = testBit(masks_.inMemory(), index);
        const bool isLoaded = testBit(masks_.loadMask, index);
        const bool isResolved = lastSegment && testBit(finalResolves_ & ~separateResolves(), index);
        // Depth or stencil that is not cleared is only loaded and stored if draws use it. A clear must always reach
        // memory.
        const uint16_t used = testBit(masks_.clearMask, index) ? Transfer::both(index) : usedTransfers;
        // A resolve must load what earlier commands of the pass have drawn.
        const bool loads = isInMemory && (isResolved || (used & Transfer::load(index))) && (isLoaded || !firstSegment);
        // A resolve stores even if the attachment is memoryless, since the data goes to the
        // resolve target. DontCare counts in the last segment alone, because earlier segments must
        // hand their contents on.
        const bool stores = isResolved || (isInMemory && (used & Transfer::store(index)) &&
                                           !(lastSegment && testBit(masks_.dontCareStoreMask, index)));
        transfers |= (loads ? Transfer::load(index) : 0) | (stores ? Transfer::store(index) : 0);
    }
    return transfers;
}

void Framebuffer::updateDepthStoreEnable(bool passProgramFlag) {
    // Without a store address, as for memoryless depth, the flag keeps its value. A resolve
    // without a store leaves the depth bit of `storeMask` unset, so its tiles are not skipped.
    if (depthStencil_.aspects[aspectOf(kDepthAttachment)].store.address != 0) {
        // The store of an unchanged tile can only be skipped if it would go to where the tile was loaded from.
        const bool isStoredInPlace = testBit(masks_.loadMask & masks_.storeMask, kDepthAttachment);
        DepthStencilWords::kSkipsCleanDepth.set(depthStencil_.control, isStoredInPlace && !passProgramFlag);
    }
}

void Framebuffer::enableTransfers(ZQV3DCommandCommonRec& record, uint16_t transfers) const {
    // Bits are added and none are cleared, so a load bit that assignRenderRegisters() has set for
    // a sparse texture survives even if `transfers` lacks it.
    for (const uint32_t index : {kDepthAttachment, kStencilAttachment}) {
        const DepthStencilAspectBits& bits = kDepthStencilAspects[aspectOf(index)];
        record.depthStencil.control |=
            (transfers & Transfer::load(index) ? bits.load : 0) | (transfers & Transfer::store(index) ? bits.store : 0);
    }
    // Any load needs the feature, but a store needs it only if the pass clears or resolves
    // something.
    if ((transfers & Transfer::kLoads) || ((transfers & Transfer::kStores) && clearsOrResolves())) {
        record.fragmentFeature = FragmentFeature::DepthStencilTransfer;
    }
}

// Finds whether the pass may have something to write even where nothing is drawn: a resolve of
// loaded or cleared contents, a resolve that is still undecided, or a clear that may be stored. If
// untouched tiles are skipped, clears do not count. A cleared attachment with the store action
// DontCare gives false by itself.
bool Framebuffer::clearsOrResolves() const {
    const AttachmentMask cleared = skipsUntouchedTiles_ ? 0 : masks_.clearMask;
    return (((masks_.loadMask | cleared) & masks_.resolveStoreMask) | (masks_.undecided() & masks_.resolveMask) |
            (cleared & masks_.mayStore())) != 0;
}

/// The size of a copy of the depth layers that the pass uses. The copy keeps the texture's distance between layers.
uint64_t Framebuffer::depthLevelBytes() const {
    const AttachmentImage& image = attachments_[kDepthAttachment].image;
    const Texture& texture = *image.texture;
    // The last layer needs just the bytes of its level, while each layer before it takes up the
    // full distance. With 4 layers that are 1 MiB apart and a level of 768 KiB, the result is 3
    // MiB plus 768 KiB. `layerCount` must be at least 1.
    const uint64_t otherLayers = (layerCount - 1) * layerBytesOf(texture, 0);
    if (texture.hardware.hasRowStride()) {
        return otherLayers + texture.getPlaneSize(0, false);
    }
    const uint32_t level = image.storageLevel();
    // The last level has no next level to mark its end, so it ends where the chain does.
    const uint64_t end =
        level + 1 < texture.mipmapLevelCount ? texture.getLevelOffset(level + 1) : texture.getMipmapSize();
    return otherLayers + end - texture.getLevelOffset(level);
}

uint64_t Framebuffer::getDepthRWBounceBufferSize() const {
    const Texture* texture = attachments_[kDepthAttachment].image.texture;
    // Metadata is counted in full, not just for the layers in use. This must agree with
    // depthSurfaceIn(), which places it right after depthLevelBytes(). Without a depth attachment,
    // the size is 0.
    return texture ? depthLevelBytes() + (texture->metadata ? texture->metadata->plane().gpuSize : 0) : 0;
}

/// Describes the copy of the depth attachment in `bounceBuffer`. In a compressed copy, the headers follow the layers.
DepthStencilSurfaceWords Framebuffer::depthSurfaceIn(const ZQVBuffer& bounceBuffer) const {
    // The distances are taken from the attachment's load surface, so setupDepthStencil() must have
    // run for depth. The copy starts with the level in use, which is why its level offset is 0.
    const Surface& texture = depthStencil_.aspects[aspectOf(kDepthAttachment)].load;
    const GpuAddress address = bounceBuffer.gpuAddress();
    return {.address = address & Surface::kAddressMask,
            .levelOffset = 0,
            .layerStride = texture.layerStride,
            .metadataAddress = texture.metadataAddress ? (address + depthLevelBytes()) & Surface::kAddressMask : 0,
            .metadataLayerStride = texture.metadataLayerStride};
}

void Framebuffer::assignSharedRegisters(ZQV3DCommandCommonRec& record, bool firstSegment, bool resolves) const {
    assignClearRegisters(record, firstSegment);
    // The mask is the one that allocateDatabufferResources() places for passes with several
    // layers. Commands that do not resolve get 0.
    record.layerMask = resolves ? layerMask_.address : 0;
}

void Framebuffer::assignClearRegisters(ZQV3DCommandCommonRec& record, bool firstSegment) const {
    constexpr uint32_t kFirstSDKThatOmitsThem = 11;
    // A later segment has to load what the earlier ones stored, even if the pass itself neither
    // loads nor clears. With DontCare for all load actions, the flag is therefore off in the first
    // segment and on from the second, except for older programs, where it is on throughout.
    const bool hasLoadActions = !firstSegment || (masks_.clearMask | masks_.loadMask) != 0 ||
                                device.switches.isPlatform2ProgramBefore(kFirstSDKThatOmitsThem);
    record.depthIsUnorm16 = depthIsUnorm16();
    record.clearDepth =
        depthWordOf(std::bit_cast<float>(attachments_[kDepthAttachment].clearValue[0]), depthIsUnorm16());
    record.clearStencil = ClearStencilWord::kValue(attachments_[kStencilAttachment].clearValue[0]) |
                          ClearStencilWord::kAlwaysSet | (hasLoadActions ? ClearStencilWord::kHasLoadActions : 0);
}

void Framebuffer::assignRenderRegisters(ZQVTACommandRec& tiling, ZQV3DCommandRec& render, bool firstSegment,
                                        bool lastSegment, DepthReadWriteWAState* workaround) const {
    using Workaround = DepthReadWriteWAState;
    DepthStencilWords& words = render.common.depthStencil;
    // Overwrites the command's words completely, so this method must run before
    // assignCommandFields(), which adds the transfer bits. The changes below affect the copy and
    // not the framebuffer.
    words = depthStencil_;
    // While depth is bounced, segments must be assigned in the order in which they run. The first
    // one finds InUse, loads from the attachment and stores to the buffer. It leaves CopyDue
    // behind, so that the following ones both load from and store to the buffer.
    const bool bounces =
        workaround && (workaround->state == Workaround::InUse || workaround->state == Workaround::CopyDue);
    if (bounces) {
        DepthStencilWords::Aspect& depth = words.aspects[aspectOf(kDepthAttachment)];
        const Surface bounce = depthSurfaceIn(*workaround->buffer);
        setStoreSurface(words, kDepthAttachment, bounce);
        // Depth is resolved after the pass, when the bounce buffer is copied back to the attachment.
        DepthStencilWords::kDepthResolveFilter.set(words.control, 0);
        if (workaround->state == Workaround::CopyDue) {
            depth.load = bounce;
        }
        workaround->state = Workaround::CopyDue;
    }

    for (const unsigned index : SetBits(masks_.attachmentMask & ~kColorAttachmentMask)) {
        const uint32_t aspect = aspectOf(index);
        // A sparse attachment with a load action gets its load bit here, before it is known
        // whether draws use it. assignCommandFields() looks for this bit and then keeps the
        // addresses.
        if (firstSegment && testBit(masks_.loadMask, index) && attachments_[index].image.texture->isSparse()) {
            words.control |= kDepthStencilAspects[aspect].load;
            words.sparseControl |= kDepthStencilAspects[aspect].sparseFirstLoad;
        }
        const bool isBounced = bounces && index == kDepthAttachment;
        // Partial renders use the bounce buffer even in the first bounced segment, whose normal
        // load still comes from the attachment. Otherwise they use the load surface, because the
        // store surface may already be a resolve target.
        const Surface& source = isBounced ? words.aspects[aspect].store : words.aspects[aspect].load;
        render.partialDepthStencil.surfaces[aspect] = {source.address, source.levelOffset};
        render.partialDepthStencil.metadataAddresses[aspect] = source.metadataAddress;
    }

    assignSharedRegisters(render.common, firstSegment, lastSegment && masks_.mayResolve() != 0);
    assignRateMapRegisters(tiling, render);
}

void Framebuffer::assignCommandFields(ZQVRenderCommandRec& record, bool firstSegment, bool lastSegment,
                                      uint16_t usedTransfers, bool fillsBounceBuffer) const {
    ZQV3DCommandRec& render = record.render;
    render.hasClears = firstSegment && (masks_.clearMask != 0 || hasLateClears_);
    // Until the last segment, tiles store their samples and resolve none. mayResolve() can include depth and stencil
    // attachments that have no resolve target.
    render.needsResolve = lastSegment && (masks_.mayResolve() & masks_.resolveMask) != 0;
    // A first segment that is not the last counts only its clears. A single segment asks
    // clearsOrResolves() about the whole pass, and a later one has just its resolves to consider.
    const bool resolvesOrStores = firstSegment ? lastSegment && clearsOrResolves() : render.needsResolve;
    render.clearsOrResolves = render.hasClears || resolvesOrStores || fillsBounceBuffer;
    render.common.isContinued |= !lastSegment;
    getAttachmentInfo(render.common.attachmentActions);

    if (fillsBounceBuffer) {
        // Depth goes to a buffer that is copied back as a whole, so even unchanged tiles must be stored.
        usedTransfers |= Transfer::both(kDepthAttachment);
        DepthStencilWords::kSkipsCleanDepth.set(render.common.depthStencil.control, false);
    }
    const uint16_t transfers = transfersOf(firstSegment, lastSegment, usedTransfers);
    for (const uint32_t index : {kDepthAttachment, kStencilAttachment}) {
        // The load bit is already set for sparse textures, which must be loaded even if no draw uses them.
        const bool isLoaded = render.common.depthStencil.control & kDepthStencilAspects[aspectOf(index)].load;
        // An aspect that is neither loaded nor stored gets no load address and no addresses for
        // partial renders. Its store surface stays as it was, with its store bit unset.
        if ((transfers & Transfer::both(index)) == 0 && !isLoaded) {
            Surface& load = render.common.depthStencil.aspects[aspectOf(index)].load;
            load.address = load.levelOffset = load.metadataAddress = 0;
            render.partialDepthStencil.surfaces[aspectOf(index)] = {};
            render.partialDepthStencil.metadataAddresses[aspectOf(index)] = 0;
        }
    }
    enableTransfers(render.common, transfers);
}

// Runs after the pass's own drawing, so it is assigned as a later segment that resolves: the load
// flag is set and the layer mask is given. Each attachment must be both loaded and stored, as the
// tiles start without its contents.
void Framebuffer::assignResolveRenderRegisters(ZQV3DCommandCommonRec& record) const {
    record.depthStencil = resolveDepthStencil_;
    uint16_t transfers = 0;
    for (const unsigned index : SetBits(separateResolves())) {
        transfers |= Transfer::both(index);
    }
    enableTransfers(record, transfers);
    assignSharedRegisters(record, false, true);
}

// Copies depth from the bounce buffer to the store surface of the pass, which is the attachment
// or, after patchResolveStoreActions(), its resolve target. The resolve filter that
// assignRenderRegisters() removed from the bounced segments is still in `depthStencil_`, so the
// resolve happens here.
void Framebuffer::assignDepthCopyRenderRegisters(ZQV3DCommandCommonRec& record, const ZQVBuffer& bounceBuffer) const {
    record.depthStencil = depthStencil_;
    record.depthStencil.aspects[aspectOf(kDepthAttachment)].load = depthSurfaceIn(bounceBuffer);
    // Source and destination differ, so a tile without changes must be stored like the others or
    // its depth would be missing from the destination.
    DepthStencilWords::kSkipsCleanDepth.set(record.depthStencil.control, false);
    enableTransfers(record, Transfer::both(kDepthAttachment));
    assignSharedRegisters(record, false, testBit(finalResolves_ & ~separateResolves(), kDepthAttachment));
}

}  // namespace ZQV
