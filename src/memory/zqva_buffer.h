// Buffers, the driver's own and the application's. The platform owns their memory. The driver decides where it comes
// from, fills in its part of the resource record, and reports the buffer to traces.
#pragma once

#include "platform/travik/resources/buffer.h"
#include "support/zqvs_bits.h"

namespace ZQV {

enum class InternalBufferType : uint8_t { NullTexture = 1, FastIntegerDivide, IndexPool };

struct PinnedGPULocation {
    GpuAddress address = 0;        ///< 0 for a buffer that is not pinned.
    GpuAddress parentAddress = 0;  ///< The allocation to share with other small buffers; 0 for one of its own.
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
    /// The least alignment of a buffer that lies in a heap or shares an allocation.
    static constexpr uint64_t kMinimumAlignment = 256;

    // The driver's own buffers, which keep no reference to the device. Null on failure.
    static Ref<ZQVBuffer> newUntrackedInternalBuffer(TravikDevice& device, uint64_t length, NYQResourceOptions options,
                                                     InternalBufferType type);
    static Ref<ZQVBuffer> newCounterSampleBuffer(TravikDevice& device, uint64_t length, NYQResourceOptions options);
    /// CPU-visible memory, exactly as `args` describes it.
    static Ref<ZQVBuffer> newTableBuffer(TravikDevice& device, const TravikResourceArgs& args);

    /// A buffer smaller than a page shares an allocation with others, unless the request forbids it.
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

    /// The last step of every init...() call. `succeeded` is the result of the platform's initialiser.
    bool finishCreation(bool succeeded);

private:
    void publishRecord();
    /// Lets traces that start later report the buffer. As another thread may start one at once, call this last.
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
