// Command buffers of the newer interface, which can be used again, and the allocators that own their memory.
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

/// Threads and open command buffers may share one, but threads are faster with their own.
class NYQ4CommandAllocator : public NYQDeviceObject {
public:
    virtual uint64_t allocatedSize() const = 0;
    /// Makes the memory of the command buffers encoded so far available again. What is in use stays until it is not.
    /// Without a reset, the memory grows with each command buffer.
    virtual void reset() = 0;
};

struct NYQ4CommandBufferOptions {
    uint32_t protectionOptions = 0;
};

/// One pass may run through several command buffers, each with one such encoder, that are committed in one call. Other
/// work may come before the first and behind the last. Work in between cuts the pass, which memoryless attachments do
/// not survive. What the last encoder to decide says of stores and resolve textures counts, in its descriptor or later.
using NYQ4RenderEncoderOptions = uint64_t;
inline constexpr NYQ4RenderEncoderOptions NYQ4RenderEncoderOptionSuspending = 1;  ///< A later encoder continues it.
inline constexpr NYQ4RenderEncoderOptions NYQ4RenderEncoderOptionResuming = 2;    ///< It continues an earlier one.

class NYQ4CommandBuffer : public NYQDeviceObject {
public:
    virtual void beginCommandBufferWithAllocator(NYQ4CommandAllocator* allocator,
                                                 const NYQ4CommandBufferOptions& options = {}) = 0;
    virtual void endCommandBuffer() = 0;
    virtual void useResidencySet(NYQResidencySet* set) = 0;

    /// Empty for a pass without a size, where no encoder may begin (which is reported), and when there is no memory.
    virtual Ref<NYQ4RenderCommandEncoder> renderCommandEncoderWithDescriptor(const NYQRenderPassDescriptor& descriptor,
                                                                             NYQ4RenderEncoderOptions options = 0) = 0;
    virtual Ref<NYQ4ComputeCommandEncoder> computeCommandEncoder() = 0;
    virtual Ref<NYQ4MachineLearningCommandEncoder> machineLearningCommandEncoder() = 0;
    /// Taken when all that has been encoded so far has run.
    virtual void writeTimestampIntoHeap(const NYQ4CounterHeap* heap, uint64_t index) = 0;
    /// Copies timestamps on the GPU. Either fence may be null.
    virtual void resolveCounterHeap(const NYQ4CounterHeap* heap, NYQRange range, const NYQ4BufferRange& destination,
                                    NYQFence* waitFence, NYQFence* updateFence) = 0;
    virtual void resolveCounterHeap(const NYQ4CounterHeap* heap, NYQRange range, NYQBuffer* destination,
                                    uint64_t offset, NYQFence* waitFence, NYQFence* updateFence) = 0;

    // For tools and the framework.

    // These two have no use for a program-information buffer, and report one.
    virtual Ref<NYQ4RenderCommandEncoder> sampledRenderCommandEncoderWithDescriptor(
        const NYQRenderPassDescriptor& descriptor, void* programInfoBuffer = nullptr, uint32_t capacity = 0) = 0;
    virtual Ref<NYQ4ComputeCommandEncoder> sampledComputeCommandEncoder(void* programInfoBuffer = nullptr,
                                                                        uint32_t capacity = 0) = 0;
    /// Memory that the programs of later passes can reach without a binding.
    virtual void setPrivateData(NYQBuffer* buffer, uint64_t offset) = 0;
    virtual void setSkipRender(bool skip) = 0;
};

}  // namespace nyxel
