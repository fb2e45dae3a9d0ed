/*
 * Fills slots of the device's texture-descriptor heap for an application, from whole textures,
 * texture views and buffers. The view setters build a Texture that lives only for the call, and
 * set() copies its descriptors into the slot. A wrong device or index yields the ID 0 and leaves
 * the slot alone, while a refused view puts the null texture in the slot and yields the slot's ID.
 * Beside each slot the pool shares ownership of the heap slot of a sparse texture's residency map,
 * as the copied words still refer to it once the texture is gone.
 */
#include "texture/zqva_texture_view_pool.h"

#include "device/zqvs_device.h"
#include "platform/nyxel/texture_images.h"
#include "platform/system/log.h"
#include "texture/zqva_family_texture.h"
#include "texture/zqvs_texture_reports.h"

#include <cinttypes>

namespace ZQV {
namespace {

constexpr uint64_t kNullTextureID = 0;

/// A short-lived view, whose descriptor a pool then copies. `storage` receives the view's compression metadata, and
/// must outlive the view.
std::optional<Texture> transientView(NYQTexture& texture, const NYQTextureViewDescriptor& descriptor,
                                     Texture::MetadataStorage& storage) {
    const Texture& parent = ZQVQ7TFamilyTexture::implOf(texture);
    if (parent.isMemoryless() || !descriptor.validateWithTexture(texture)) {
        refuseView(texture, descriptor.pixelFormat, /*isInside=*/false);
        return std::nullopt;
    }
    // SlotUse::Pooled takes no heap slot for the view itself, but a tier-1 sparse view still gets
    // one for its residency map. The compression metadata goes into the caller's storage, so its
    // address stays good when the view is moved out of this function.
    Texture view(parent.device(), parent.viewParams(descriptor), Texture::SlotUse::Pooled, &storage);
    if (!view.isValid() || !view.storesLike(parent)) {
        refuseView(texture, descriptor.pixelFormat, /*isInside=*/true);
        return std::nullopt;
    }
    recordTextureView(parent.device().telemetry, view, parent);
    view.bindAsView(parent, narrow<uint32_t>(descriptor.slices.location));
    emitTextureTraceEvent(view, texture.res().globalID, /*isView=*/true, /*isInHeap=*/false);
    return view;
}

std::optional<Texture> transientOverBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                                           uint64_t bytesPerRow, Texture::MetadataStorage& storage) {
    Device& device = Device::of(*buffer.device());
    // The result of textureParamsFor() is dereferenced untested below, so both checks have to come
    // before it.
    if (!checkTextureDescriptor(descriptor, device.object)) {
        return std::nullopt;
    }
    if (!TravikNyxelTexture::canViewBuffer(buffer, descriptor, offset, bytesPerRow)) {
        refuseMemory(descriptor, bytesPerRow, offset);
        return std::nullopt;
    }
    Texture view(device, *textureParamsFor(device, descriptor, TextureBacking::overBuffer(buffer, bytesPerRow)),
                 Texture::SlotUse::Pooled, &storage);
    if (!view.isValid() || !rangeFits(offset, view.gpuSize, buffer.length())) {
        refuseMemory(descriptor, bytesPerRow, offset);
        return std::nullopt;
    }
    // Only the GPU uses this view, so it needs no CPU address.
    view.bindMetadataBehind(nullptr, buffer.gpuAddress() + offset);
    view.bindResidency(buffer, offset);
    view.bind(nullptr, buffer.gpuAddress() + offset);
    emitTextureTraceEvent(view, buffer.res().globalID, /*isView=*/false, /*isInHeap=*/false);
    device.telemetry.mark(Usage::BufferTexture);
    return view;
}

}  // namespace

TextureViewPool::TextureViewPool(Device& device, uint32_t count, uint32_t firstSlot) : device_(device) {
    if (count != 0) {
        range_ = Mempool::RangeAllocation(device.textureHeap, count, firstSlot);
        residencySlots_.resize(range_ ? count : 0);
    }
}

// Copies the descriptors as they are now, so the texture must be bound beforehand. Binding it to
// other memory later doesn't change the slot.
void TextureViewPool::setTexture(uint32_t index, const Texture& texture) {
    write(index, {texture.readDescriptor, texture.writeDescriptor, texture.extraWord}, texture.residencySlot);
}

void TextureViewPool::setNullTexture(uint32_t index) {
    const NullTexture& null = device_.nullTexture;
    write(index, {null.readDescriptor, null.writeDescriptor}, nullptr);
}

void TextureViewPool::write(uint32_t index, const TextureSlotContents& contents, const ResidencySlot& residencySlot) {
    // The words are replaced before the old residency slot is let go. In the other order, the heap
    // entry could briefly name a slot that has already been handed out again.
    contents.store(device_.textureHeap.entries(), range_.first() + index);
    if (residencySlot) {
        hasResidencySlots_.store(true, std::memory_order_relaxed);
    }
    residencySlots_[index] = residencySlot;
}

void TextureViewPool::copy(const TextureViewPool& source, uint32_t sourceIndex, uint32_t count, uint32_t index) {
    device_.textureHeap.entries().copyRun(source.range_.first() + sourceIndex, range_.first() + index, count);
    const bool sourceHasSlots = source.hasResidencySlots_.load(std::memory_order_relaxed);
    // Without residency slots on either side, there are only null pointers to copy. If only the
    // target has them, the copy must still run, so that the source's null pointers release them.
    if (!sourceHasSlots && !hasResidencySlots_.load(std::memory_order_relaxed)) {
        return;
    }
    hasResidencySlots_.store(true, std::memory_order_relaxed);
    // Don't hold the texture heap's lock here: overwriting a residency slot may free that slot, which takes the lock.
    const auto first = source.residencySlots_.begin() + sourceIndex;
    const auto destination = residencySlots_.begin() + index;
    // Moving a run up within one pool has to start at its end. With 3 slots moved from 2 to 3, a
    // forward copy would overwrite slot 3 before reading it, and slot 2's pointer would end up in
    // slots 3, 4 and 5.
    if (&source == this && index > sourceIndex) {
        std::copy_backward(first, first + count, destination + count);
    } else {
        std::copy(first, first + count, destination);
    }
}

ZQVQ7TFamilyTextureViewPool::ZQVQ7TFamilyTextureViewPool(Device& device,
                                                         const NYQResourceViewPoolDescriptor& descriptor)
    : _NYQTextureViewPool(device.object, descriptor),
      _impl(device, descriptor.resourceViewCount, descriptor.forceBaseResourceID ? descriptor.baseResourceID : 0) {}

bool ZQVQ7TFamilyTextureViewPool::checkDevice(const NYQDeviceObject& object) const {
    if (object.device() != device()) {
        sys::reportFailure("A texture view pool cannot hold views of another device's resources");
        return false;
    }
    return true;
}

// Compares the 64-bit numbers before callers narrow them. In a pool of 8 views, 2 views from index
// 6 fit, but 3 don't.
bool ZQVQ7TFamilyTextureViewPool::checkRange(NYQRange range) const {
    const bool inside = rangeFits(range.location, range.length, resourceViewCount());
    if (!inside) {
        sys::reportFailure("%" PRIu64 " views from index %" PRIu64 " do not lie in a texture view pool of %u",
                           range.length, range.location, resourceViewCount());
    }
    return inside;
}

// Null stands for the null texture. In a pool whose first slot is 100, index 3 gives the ID 103.
uint64_t ZQVQ7TFamilyTextureViewPool::set(uint64_t index, const Texture* texture) {
    if (!checkRange({index, 1})) {
        return kNullTextureID;
    }
    texture ? _impl.setTexture(narrow<uint32_t>(index), *texture) : _impl.setNullTexture(narrow<uint32_t>(index));
    return resourceID(index);
}

uint64_t ZQVQ7TFamilyTextureViewPool::setTextureView(NYQTexture* texture, uint64_t index) {
    if (texture && !checkDevice(*texture)) {
        return kNullTextureID;
    }
    return set(index, texture ? &ZQVQ7TFamilyTexture::implOf(*texture) : nullptr);
}

// A null descriptor clears the slot just as a null texture does; it doesn't stand for the whole
// texture.
uint64_t ZQVQ7TFamilyTextureViewPool::setTextureView(NYQTexture* texture, const NYQTextureViewDescriptor* descriptor,
                                                     uint64_t index) {
    if (texture && !checkDevice(*texture)) {
        return kNullTextureID;
    }
    // Declared before the view so that it is destroyed after it, as the view points into it.
    Texture::MetadataStorage storage;
    const std::optional<Texture> view =
        texture && descriptor ? transientView(*texture, *descriptor, storage) : std::nullopt;
    return set(index, view ? &*view : nullptr);
}

uint64_t ZQVQ7TFamilyTextureViewPool::setTextureViewFromBuffer(NYQBuffer* buffer,
                                                               const NYQTextureDescriptor& descriptor, uint64_t offset,
                                                               uint64_t bytesPerRow, uint64_t index) {
    if (buffer && !checkDevice(*buffer)) {
        return kNullTextureID;
    }
    Texture::MetadataStorage storage;
    const std::optional<Texture> view =
        buffer ? transientOverBuffer(*buffer, descriptor, offset, bytesPerRow, storage) : std::nullopt;
    return set(index, view ? &*view : nullptr);
}

uint64_t ZQVQ7TFamilyTextureViewPool::copyResourceViewsFromPool(NYQTextureViewPool& source, NYQRange sourceRange,
                                                                uint64_t destinationIndex) {
    const auto& from = static_cast<const ZQVQ7TFamilyTextureViewPool&>(source);
    // Each range is checked against its own pool, and nothing is copied unless both fit. The
    // returned ID is that of the first slot copied to.
    if (!checkDevice(source) || !from.checkRange(sourceRange) || !checkRange({destinationIndex, sourceRange.length})) {
        return kNullTextureID;
    }
    _impl.copy(from._impl, narrow<uint32_t>(sourceRange.location), narrow<uint32_t>(sourceRange.length),
               narrow<uint32_t>(destinationIndex));
    return resourceID(destinationIndex);
}

}  // namespace ZQV
