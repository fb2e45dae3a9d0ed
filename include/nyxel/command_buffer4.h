// Command buffers of the newer interface, which can be reused, and the allocators that own their memory.
#pragma once

#include <nyxel/device_object.h>
#include <nyxel/types.h>

namespace nyxel {

class NYQ4ComputeCommandEncoder;
class NYQ4MachineLearningCommandEncoder;
class NYQ4RenderCommandEncoder;

struct NYQ4BufferRange;
struct NYQRenderPassDescriptor;

struct NYQ4CommandAllocatorDescriptor {
    std::string label{};
};

/// Thread-safe. Several open command buffers can share an allocator. Encoding is faster if each thread has its own.
class NYQ4CommandAllocator : public NYQDeviceObject {
public:
    virtual uint64_t allocatedSize() const = 0;
    /// Makes the memory of completed command buffers available again. Without resets, the allocator keeps growing.
    virtual void reset() = 0;
};

struct NYQ4CommandBufferOptions {
    uint32_t protectionOptions = 0;
};

/// For a render pass that spans several command buffers of one commit. Other work between the pass's encoders splits
/// the pass, which then does not run if it has memoryless attachments. An encoder's store actions and resolve textures
/// replace those of earlier encoders.
using NYQ4RenderEncoderOptions = uint64_t;
/// A later encoder continues this encoder's pass.
inline constexpr NYQ4RenderEncoderOptions NYQ4RenderEncoderOptionSuspending = 1;
/// This encoder continues the pass of an earlier one.
inline constexpr NYQ4RenderEncoderOptions NYQ4RenderEncoderOptionResuming = 2;

class NYQ4CommandBuffer : public NYQDeviceObject {
public:
    virtual void beginCommandBufferWithAllocator(NYQ4CommandAllocator* allocator,
                                                 const NYQ4CommandBufferOptions& options = {}) = 0;
    virtual void endCommandBuffer() = 0;
    virtual void useResidencySet(NYQResidencySet* set) = 0;

    /// Empty if the pass is invalid or another encoder is open (both are reported), or if memory runs out.
    virtual Ref<NYQ4RenderCommandEncoder> renderCommandEncoderWithDescriptor(const NYQRenderPassDescriptor& descriptor,
                                                                             NYQ4RenderEncoderOptions options = 0) = 0;
    virtual Ref<NYQ4ComputeCommandEncoder> computeCommandEncoder() = 0;
    virtual Ref<NYQ4MachineLearningCommandEncoder> machineLearningCommandEncoder() = 0;
    /// The timestamp is taken when everything encoded so far has run.
    virtual void writeTimestampIntoHeap(const NYQ4CounterHeap* heap, uint64_t index) = 0;
    /// Copies timestamps on the GPU. Both fences may be null.
    virtual void resolveCounterHeap(const NYQ4CounterHeap* heap, NYQRange range, const NYQ4BufferRange& destination,
                                    NYQFence* waitFence, NYQFence* updateFence) = 0;
    virtual void resolveCounterHeap(const NYQ4CounterHeap* heap, NYQRange range, NYQBuffer* destination,
                                    uint64_t offset, NYQFence* waitFence, NYQFence* updateFence) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    // Encoders for profiling. `programInfoBuffer` is not supported, and reported if it is set.
    virtual Ref<NYQ4RenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(
        const NYQRenderPassDescriptor& descriptor, void* programInfoBuffer = nullptr, uint32_t capacity = 0) = 0;
    virtual Ref<NYQ4ComputeCommandEncoder> sampledComputeCommandEncoder(void* programInfoBuffer = nullptr,
                                                                        uint32_t capacity = 0) = 0;
    /// Memory that the programs of later passes can reach without a binding.
    virtual void setPrivateData(NYQBuffer* buffer, uint64_t offset) = 0;
    virtual void setSkipRender(bool skip) = 0;
};

}  // namespace nyxel
