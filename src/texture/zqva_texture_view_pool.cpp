#include "texture/zqva_texture_view_pool.h"

#include "device/zqvs_device.h"
#include "platform/system/log.h"
#include "texture/zqva_family_texture.h"
#include "texture/zqvs_texture_reports.h"

#include <cinttypes>

namespace ZQV {
namespace {

// A pool's views live only until their words are in its slot.

std::optional<Texture> transientView(NYQTexture& texture, const NYQTextureViewDescriptor& descriptor) {
    const Texture& parent = ZQVQ7TFamilyTexture::implOf(texture);
    if (parent.isMemoryless() || !descriptor.validateWithTexture(texture)) {
        return std::nullopt;
    }
    Texture view(parent.device(), parent.viewParams(descriptor), Texture::SlotUse::None);
    if (!view.isValid() || !view.storesLike(parent)) {
        return std::nullopt;
    }
    recordTextureView(parent.device().telemetry, view, parent);
    view.bindAsView(parent, static_cast<uint32_t>(descriptor.slices.location));
    emitTextureTraceEvent(view, texture.res().globalID, /*isView=*/true, /*isInHeap=*/false);
    return view;
}

std::optional<Texture> transientOverBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                                           uint64_t bytesPerRow) {
    Device& device = Device::of(*buffer.device());
    if (!descriptor.validateWithDevice(device.object) ||
        !TravikNyxelTexture::canViewBuffer(buffer, descriptor, offset, bytesPerRow)) {
        return std::nullopt;
    }
    Texture view(device, *textureParamsFor(device, descriptor, TextureBacking::overBuffer(buffer, bytesPerRow)),
                 Texture::SlotUse::None);
    if (!view.isValid() || !rangeFits(offset, view.gpuSize, buffer.length())) {
        return std::nullopt;
    }
    // Only the GPU ever reaches the memory through this view.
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
        slotRanges_.resize(range_ ? count : 0);
    }
}

void TextureViewPool::setTexture(uint32_t index, const Texture& texture) {
    Mempool& heap = device_.textureHeap;
    TextureSlotContents{texture.readDescriptor, texture.writeDescriptor, texture.extraWord}.store(
        heap.entries(), range_.first() + index);
    slotRanges_[index].reset();
    if (Mempool::RangeAllocation slot =
            texture.residencyTexture ? Mempool::RangeAllocation(heap) : Mempool::RangeAllocation()) {
        texture.residencySlotContents().store(heap.entries(), slot.first());
        slotRanges_[index] = std::make_shared<const Mempool::RangeAllocation>(std::move(slot));
    }
}

void TextureViewPool::setNullTexture(uint32_t index) {
    const NullTexture& null = device_.nullTexture;
    TextureSlotContents{null.readDescriptor, null.writeDescriptor}.store(device_.textureHeap.entries(),
                                                                         range_.first() + index);
    slotRanges_[index].reset();
}

void TextureViewPool::copy(const TextureViewPool& source, uint32_t sourceIndex, uint32_t count, uint32_t index) {
    const uint32_t from = source.range_.first() + sourceIndex;
    const uint32_t to = range_.first() + index;
    const auto forEachSlot = [&](auto copyOne) {
        for (uint32_t step = 0; step < count; ++step) {
            copyOne(to > from ? count - 1 - step : step);
        }
    };
    {
        const Mempool::Entries heap = device_.textureHeap.entries();
        forEachSlot([&](uint32_t i) { TextureSlotContents::load(heap, from + i).store(heap, to + i); });
    }
    // Releasing a residency slot takes the heap's lock.
    forEachSlot([&](uint32_t i) { slotRanges_[index + i] = source.slotRanges_[sourceIndex + i]; });
}

ZQVQ7TFamilyTextureViewPool::ZQVQ7TFamilyTextureViewPool(Device& device,
                                                         const NYQResourceViewPoolDescriptor& descriptor)
    : _NYQTextureViewPool(device.object, descriptor),
      _impl(device, descriptor.resourceViewCount, descriptor.forceBaseResourceID ? descriptor.baseResourceID : 0) {}

bool ZQVQ7TFamilyTextureViewPool::checkRange(NYQRange range) const {
    const bool inside = rangeFits(range.location, range.length, resourceViewCount());
    if (!inside) {
        sys::reportFailure("%" PRIu64 " views from index %" PRIu64 " do not lie in a texture view pool of %u",
                           range.length, range.location, resourceViewCount());
    }
    return inside;
}

uint64_t ZQVQ7TFamilyTextureViewPool::set(uint64_t index, const Texture* texture) {
    if (checkRange({index, 1})) {
        texture ? _impl.setTexture(static_cast<uint32_t>(index), *texture)
                : _impl.setNullTexture(static_cast<uint32_t>(index));
    }
    return resourceID(index);
}

uint64_t ZQVQ7TFamilyTextureViewPool::setTextureView(NYQTexture* texture, uint64_t index) {
    return set(index, texture ? &ZQVQ7TFamilyTexture::implOf(*texture) : nullptr);
}

uint64_t ZQVQ7TFamilyTextureViewPool::setTextureView(NYQTexture* texture, const NYQTextureViewDescriptor* descriptor,
                                                     uint64_t index) {
    const std::optional<Texture> view = texture && descriptor ? transientView(*texture, *descriptor) : std::nullopt;
    return set(index, view ? &*view : nullptr);
}

uint64_t ZQVQ7TFamilyTextureViewPool::setTextureViewFromBuffer(NYQBuffer* buffer,
                                                               const NYQTextureDescriptor& descriptor, uint64_t offset,
                                                               uint64_t bytesPerRow, uint64_t index) {
    const std::optional<Texture> view =
        buffer ? transientOverBuffer(*buffer, descriptor, offset, bytesPerRow) : std::nullopt;
    return set(index, view ? &*view : nullptr);
}

uint64_t ZQVQ7TFamilyTextureViewPool::copyResourceViewsFromPool(NYQTextureViewPool& source, NYQRange sourceRange,
                                                                uint64_t destinationIndex) {
    const auto& from = static_cast<const ZQVQ7TFamilyTextureViewPool&>(source);
    if (source.device() != device()) {
        sys::reportFailure("Views cannot be copied between the pools of two devices");
    } else if (from.checkRange(sourceRange) && checkRange({destinationIndex, sourceRange.length})) {
        _impl.copy(from._impl, static_cast<uint32_t>(sourceRange.location), static_cast<uint32_t>(sourceRange.length),
                   static_cast<uint32_t>(destinationIndex));
    }
    return resourceID(destinationIndex);
}

}  // namespace ZQV
