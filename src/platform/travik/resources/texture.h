// The platform's texture. It knows the texture's properties and where its memory comes from, but not its layout.
#pragma once

#include "platform/travik/resources/resource.h"

#include <nyxel/heap.h>
#include <nyxel/texture.h>

namespace nyxel {

class TravikNyxelTexture : public TravikResource<NYQTexture> {
public:
    const NYQTextureDescriptor& descriptor() const final { return descriptor_; }
    NYQResourceOptions resourceOptions() const final { return descriptor_.resourceOptions; }
    NYQTexture* parentTexture() const final { return parent_.get(); }
    uint64_t parentRelativeLevel() const final { return parentLevel_; }
    uint64_t parentRelativeSlice() const final { return parentSlice_; }
    NYQBuffer* buffer() const final { return _buffer.get(); }
    uint64_t bufferOffset() const final { return _bufferOffset; }
    uint64_t bufferBytesPerRow() const final { return _bufferBytesPerRow; }
    PaneoSurface* paneo() const final { return surface_.get(); }
    uint64_t paneoPlane() const final { return plane_; }
    Ref<NYQHeap> heap() const override { return heap_; }
    uint64_t heapOffset() const final;
    bool isCompressed() const final { return compressed_; }

    bool isInHeap() const { return heap_ != nullptr; }
    const TravikResourceArgs& resourceArgs() const { return args_; }

    /// Whether a texture like this can use a buffer's memory. A row pitch of 0 asks for the driver's own layout.
    static bool canViewBuffer(const NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                              uint64_t bytesPerRow);

protected:
    /// Uses a piece from TravikDevice::allocBufferSubData().
    bool initWithPrimaryBuffer(Ref<TravikSubResource> piece, const NYQTextureDescriptor& descriptor,
                               const TravikResourceArgs& args);
    bool initWithDevice(TravikDevice& device, const NYQTextureDescriptor& descriptor, uint64_t size, uint64_t alignment,
                        const TravikResourceArgs& args);
    /// Reserves addresses for pixels, metadata and, from the next page on, a residency map. Only metadata gets memory.
    bool initPlacementSparse(TravikDevice& device, const NYQTextureDescriptor& descriptor, uint64_t bytes,
                             uint64_t metadataBytes, uint64_t residencyBytes, const TravikResourceArgs& args);
    /// `piece` is empty for a memoryless texture.
    bool initWithHeap(NYQHeap& heap, Ref<TravikSubResource> piece, TravikDevice& device,
                      const NYQTextureDescriptor& descriptor);
    bool initWithBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor, uint64_t offset,
                        uint64_t bytesPerRow);
    /// The addresses in `_res` are those of the plane's first slice, whatever `slice` is.
    bool initWithPaneo(TravikDevice& device, const NYQTextureDescriptor& descriptor, PaneoSurface& surface,
                       uint32_t plane, uint32_t slice, const TravikResourceArgs& args);
    /// Uses the surface's memory, of at least `size` bytes, but not its layout.
    bool initWithPaneoMemory(TravikDevice& device, const NYQTextureDescriptor& descriptor, PaneoSurface& surface,
                             uint64_t size, const TravikResourceArgs& args);
    /// Uses the caller's memory, which must begin at a page.
    bool initWithBytes(TravikDevice& device, const NYQTextureDescriptor& descriptor, void* bytes, uint64_t size,
                       uint64_t length, const TravikResourceArgs& args);
    bool initWithTexture(NYQTexture& parent, const NYQTextureViewDescriptor& view);
    /// Creates a view of one level of a block-compressed texture, with a pixel for each block.
    bool initWithCompressedTexture(NYQTexture& parent, NYQPixelFormat format, NYQTextureType type, uint64_t level,
                                   uint64_t slice);

    void setCompressed(bool compressed) { compressed_ = compressed; }

    Ref<NYQBuffer> _buffer;
    uint64_t _bufferOffset = 0;
    uint64_t _bufferBytesPerRow = 0;

private:
    bool finishTexture(bool succeeded, const NYQTextureDescriptor& descriptor, const TravikResourceArgs& args = {});
    bool finishView(NYQTexture& parent, const NYQTextureViewDescriptor& view);

    NYQTextureDescriptor descriptor_;
    TravikResourceArgs args_;
    Ref<NYQTexture> parent_;
    uint64_t parentLevel_ = 0;
    uint64_t parentSlice_ = 0;
    Ref<PaneoSurface> surface_;
    uint32_t plane_ = 0;
    Hold heldHeap_;
    NYQHeap* heap_ = nullptr;
    bool compressed_ = false;
};

}  // namespace nyxel
