// Buffers, the driver's own and the application's. The platform owns their memory.
#pragma once

#include "platform/travik/resources/buffer.h"
#include "support/zqvs_bits.h"

namespace ZQV {

enum class InternalBufferType : uint8_t { NullTexture = 1, FastIntegerDivide, IndexPool };

struct PinnedGPULocation {
    GpuAddress address = 0;        ///< The address that the buffer must get; 0 for any.
    GpuAddress parentAddress = 0;  ///< The shared allocation in which `address` lies; 0 if the buffer gets its own.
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

/// The bits of ZQVBuffer::bufferResourceInfo(), which tell profilers how the buffer was created.
struct BufferResourceInfo {
    static constexpr BitField<0> kInternal{};
    static constexpr BitField<1> kCallerBytes{};
    static constexpr BitField<2> kSharedSurface{};
    static constexpr BitField<3> kInTaggedHeap{};
    static constexpr BitField<4, 3> kInternalType{};
};

/// A GPU buffer. After the constructor, call one of the init...() functions, which return false on failure.
class ZQVBuffer : public TravikNyxelBuffer {
public:
    /// The least alignment of a buffer that lies in a heap or shares an allocation.
    static constexpr uint64_t kMinimumAlignment = 256;

    // These create buffers without a reference to the device, so that the device itself can own them. Null on failure.
    static Ref<ZQVBuffer> newUntrackedInternalBuffer(TravikDevice& device, uint64_t length, NYQResourceOptions options,
                                                     InternalBufferType type);
    static Ref<ZQVBuffer> newCounterSampleBuffer(TravikDevice& device, uint64_t length, NYQResourceOptions options);
    /// Creates a buffer with a CPU-visible allocation of its own, as `args` describes it.
    static Ref<ZQVBuffer> newTableBuffer(TravikDevice& device, const TravikResourceArgs& args);

    /// A buffer smaller than a page shares an allocation with others, unless the request forbids it.
    bool initWithDevice(TravikDevice& device, const BufferRequest& request, const TravikResourceArgs& args = {});
    /// Gives the buffer an allocation of its own, as `args` describes it.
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

    /// If `succeeded`, reports the buffer's creation to profiling traces. Returns `succeeded`.
    bool finishCreation(bool succeeded);

private:
    void publishRecord();
    /// From now on, each profiling trace that begins gets a description of the buffer. Initialise the buffer first, as
    /// a trace can begin at any time.
    void answerTraces();
    void emitBufferResourceInfoSignpost(const char* action) const;

    uint32_t bufferResourceInfo_ = 0;
};

/// The buffer that an application receives.
class ZQVQ7TFamilyBuffer final : public ZQVBuffer {
public:
    Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor, uint64_t offset,
                                             uint64_t bytesPerRow) override;

    /// Does nothing, as this GPU's tools don't support debug markers.
    void addDebugMarker(std::string_view, NYQRange) override {}
    void removeAllDebugMarkers() override {}
};

}  // namespace ZQV
