// Buffers, the driver's own and the application's. The platform owns their memory; the driver decides where it comes
// from, fills in its part of the resource record, and announces the buffer to traces.
#pragma once

#include "platform/travik/resources/buffer.h"
#include "support/zqvs_bits.h"

namespace ZQV {

enum class InternalBufferType : uint8_t { NullTexture = 1, FastIntegerDivide, IndexPool };

struct PinnedGPULocation {
    GpuAddress address = 0;        ///< 0 for a buffer that is not pinned.
    GpuAddress parentAddress = 0;  ///< Of the range to share with other small buffers; 0 for none.
    uint64_t parentLength = 0;
};

struct BufferRequest {
    uint64_t length = 0;
    NYQResourceOptions options = 0;
    uint64_t alignment = 1;
    uint64_t pointerTag = 0;
    bool isSuballocDisabled = false;
    PinnedGPULocation pinned{};
};

/// The fields of ZQVBuffer::bufferResourceInfo().
struct BufferResourceInfo {
    static constexpr BitField<0> kInternal{};
    static constexpr BitField<1> kCallerBytes{};
    static constexpr BitField<2> kSharedSurface{};
    static constexpr BitField<3> kInTaggedHeap{};
    static constexpr BitField<4, 3> kInternalType{};
};

/// Constructed empty and then given one init...() call, which is false on failure.
class ZQVBuffer : public TravikNyxelBuffer {
public:
    /// Of a buffer's GPU address in a primary buffer or a heap.
    static constexpr uint64_t kMinimumAlignment = 256;

    // The driver's own buffers. Each is empty on failure, and none holds the device.
    static Ref<ZQVBuffer> newUntrackedInternalBuffer(TravikDevice& device, uint64_t length, NYQResourceOptions options,
                                                     InternalBufferType type);
    static Ref<ZQVBuffer> newCounterSampleBuffer(TravikDevice& device, uint64_t length, NYQResourceOptions options);
    /// Shared memory from initWithArguments().
    static Ref<ZQVBuffer> newTableBuffer(TravikDevice& device, const TravikResourceArgs& args);

    /// A buffer below a page shares an allocation with others where it may.
    bool initWithDevice(TravikDevice& device, const BufferRequest& request, const TravikResourceArgs& args = {});
    /// Memory exactly as `args` describes it, and without a signpost.
    bool initWithArguments(TravikDevice& device, NYQResourceOptions options, const TravikResourceArgs& args);
    bool initWithBytes(TravikDevice& device, void* bytes, const BufferRequest& request, NYQDeallocator deallocator);
    bool initWithAddressRanges(TravikDevice& device, std::span<const NYQAddressRange> ranges,
                               const BufferRequest& request);
    bool initWithPaneo(TravikDevice& device, PaneoSurface& surface, GpuAddress pinnedAddress);
    bool initPlacementSparse(TravikDevice& device, const BufferRequest& request, NYQSparsePageSize pageSize);
    bool initImplWithHeap(NYQHeap& heap, Ref<TravikSubResource> piece, uint64_t length, uint64_t pointerTag = 0);

    uint32_t bufferResourceInfo() const { return bufferResourceInfo_; }

    GpuAddress parentGPUAddress() const override { return primaryBuffer() ? primaryBuffer()->gpuAddress() : 0; }
    uint64_t parentGPUSize() const override { return primaryBuffer() ? primaryBuffer()->length() : 0; }

protected:
    ~ZQVBuffer() override;

    /// Ends every initialiser, with the result of the platform's.
    bool finishCreation(bool succeeded);

private:
    void publishRecord();
    /// Last of all: from now on, a trace that starts on another thread tells of the buffer.
    void answerTraces();
    void emitBufferResourceInfoSignpost(const char* action) const;

    uint32_t bufferResourceInfo_ = 0;
};

/// The buffer that an application receives.
class ZQVQ7TFamilyBuffer final : public ZQVBuffer {
public:
    Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor, uint64_t offset,
                                             uint64_t bytesPerRow) override;

    /// This GPU's tools take no markers.
    void addDebugMarker(std::string_view, NYQRange) override {}
    void removeAllDebugMarkers() override {}
};

}  // namespace ZQV
