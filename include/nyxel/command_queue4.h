// Command queues of the newer interface: they run batches of command buffers and change sparse mappings.
#pragma once

#include <nyxel/command_buffer4.h>
#include <nyxel/types.h>

#include <functional>
#include <span>
#include <vector>

namespace nyxel {

struct NYQ4CommandQueueDescriptor {
    std::string label{};
    bool lockParameterBufferSizeToMax = false;
};

struct NYQ4CommitOptions {
    /// Called on a thread of the driver once the whole batch has completed, perhaps before commit() has returned.
    std::vector<std::function<void()>> feedbackHandlers{};
};

enum class NYQSparseMappingMode : uint64_t { Map = 0, Unmap = 1 };

/// `bufferRange` and `heapOffset` are counted in the buffer's sparse pages.
struct NYQ4UpdateSparseBufferMappingOperation {
    NYQSparseMappingMode mode = NYQSparseMappingMode::Map;
    NYQRange bufferRange{};
    uint64_t heapOffset = 0;
};

/// `textureRegion` is counted in tiles, and `heapOffset` in the texture's pages.
struct NYQ4UpdateSparseTextureMappingOperation {
    NYQSparseMappingMode mode = NYQSparseMappingMode::Map;
    NYQRegion textureRegion{};
    uint64_t textureLevel = 0;
    uint64_t textureSlice = 0;
    uint64_t heapOffset = 0;
};

struct NYQ4CopySparseTextureMappingOperation {
    NYQRegion sourceRegion{};
    uint64_t sourceLevel = 0;
    uint64_t sourceSlice = 0;
    NYQOrigin destinationOrigin{};
    uint64_t destinationLevel = 0;
    uint64_t destinationSlice = 0;
};

class NYQ4CommandQueue : public NYQDeviceObject {
public:
    virtual void commit(std::span<NYQ4CommandBuffer* const> commandBuffers,
                        const NYQ4CommitOptions* options = nullptr) = 0;

    virtual void signalEvent(NYQEvent* event, uint64_t value) = 0;
    virtual void waitForEvent(NYQEvent* event, uint64_t value) = 0;

    // A texture's mappings change in queue order, as work of NYQStageResourceState. Later passes that use the texture
    // need a barrier after that stage, and earlier ones a barrier before it. A buffer's mappings change at once, even
    // if running work uses the buffer. The pages come from a `Placement` heap, which must be resident while they are
    // used. Operations that unmap need no heap.

    virtual void updateBufferMappings(NYQBuffer* buffer, NYQHeap* heap,
                                      std::span<const NYQ4UpdateSparseBufferMappingOperation> operations) = 0;
    virtual void updateTextureMappings(NYQTexture* texture, NYQHeap* heap,
                                       std::span<const NYQ4UpdateSparseTextureMappingOperation> operations) = 0;
    virtual void copyTextureMappingsFromTexture(NYQTexture* source, NYQTexture* destination,
                                                std::span<const NYQ4CopySparseTextureMappingOperation> operations) = 0;

    /// Keeps the set resident for everything that the queue runs.
    virtual void addResidencySet(NYQResidencySet* set) = 0;
    virtual void removeResidencySet(NYQResidencySet* set) = 0;
};

}  // namespace nyxel
