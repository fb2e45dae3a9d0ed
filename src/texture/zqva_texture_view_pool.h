// A run of slots of the device's texture-descriptor heap that the application fills itself.
#pragma once

#include "platform/nyxel/texture_view_pool.h"
#include "texture/zqvs_texture.h"

#include <vector>

namespace ZQV {

/// Threads may set different slots at the same time. Indices are not checked here.
class TextureViewPool {
public:
    /// A `firstSlot` of 0 lets the heap choose. range() is empty if the heap has no room.
    TextureViewPool(Device& device, uint32_t count, uint32_t firstSlot);

    const Mempool::RangeAllocation& range() const { return range_; }

    void setTexture(uint32_t index, const Texture& texture);
    void setNullTexture(uint32_t index);
    /// The source and target ranges may overlap.
    void copy(const TextureViewPool& source, uint32_t sourceIndex, uint32_t count, uint32_t index);

private:
    using ResidencySlot = std::shared_ptr<const Mempool::RangeAllocation>;

    void write(uint32_t index, const TextureSlotContents& contents, const ResidencySlot& residencySlot);

    Device& device_;
    Mempool::RangeAllocation range_;
    std::vector<ResidencySlot> residencySlots_;    ///< Keeps the heap slots of the textures' residency maps allocated.
    std::atomic<bool> hasResidencySlots_ = false;  ///< While false in both pools, copy() skips `residencySlots_`.
};

class ZQVQ7TFamilyTextureViewPool final : public _NYQTextureViewPool {
public:
    /// Call useSparseTextureHeap() first. Otherwise the device's texture heap may move the pool's slots when it grows.
    ZQVQ7TFamilyTextureViewPool(Device& device, const NYQResourceViewPoolDescriptor& descriptor);

    bool hasSlots() const { return bool(_impl.range()); }
    uint32_t resourceViewCount() const override { return _impl.range().count(); }
    uint64_t baseResourceID() const override { return _impl.range().first(); }

    uint64_t setTextureView(NYQTexture* texture, uint64_t index) override;
    uint64_t setTextureView(NYQTexture* texture, const NYQTextureViewDescriptor* descriptor, uint64_t index) override;
    uint64_t setTextureViewFromBuffer(NYQBuffer* buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                                      uint64_t bytesPerRow, uint64_t index) override;
    uint64_t copyResourceViewsFromPool(NYQTextureViewPool& source, NYQRange sourceRange,
                                       uint64_t destinationIndex) override;

private:
    bool checkDevice(const NYQDeviceObject& object) const;
    bool checkRange(NYQRange range) const;
    uint64_t set(uint64_t index, const Texture* texture);
    uint64_t resourceID(uint64_t index) const { return narrow<uint32_t>(baseResourceID() + index); }

    TextureViewPool _impl;
};

}  // namespace ZQV
