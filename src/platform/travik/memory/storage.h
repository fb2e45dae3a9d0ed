// What a command buffer passes to the kernel: commands, resource lists and so on. Used by one thread at a time.
#pragma once

#include "platform/nyxel/resource_list.h"
#include "platform/travik/memory/residency_set.h"
#include "platform/travik/memory/resource_list.h"
#include "platform/travik/memory/resource_pool.h"

#include <cstring>

namespace nyxel {

class TravikNyxelEvent;

/// Memory that is shared with the kernel and filled from the front. It moves when it grows.
class TravikSharedBuffer {
public:
    uint8_t* start = nullptr;
    uint8_t* current = nullptr;
    uint8_t* end = nullptr;

    size_t used() const { return static_cast<size_t>(current - start); }
    size_t size() const { return static_cast<size_t>(end - start); }
    size_t room() const { return static_cast<size_t>(end - current); }
    std::span<const uint8_t> contents() const { return {start, current}; }

    /// Makes the buffer empty, with room for `size` bytes.
    void allocate(size_t size);
    /// Keeps all contents, even beyond `current`.
    void growBy(size_t bytes);
    /// Sets all pointers to null, but keeps the memory for the next allocate().
    void close() { start = current = end = nullptr; }
    size_t heldBytes() const { return capacity_; }

private:
    std::unique_ptr<uint8_t[]> memory_;
    size_t capacity_ = 0;
};

/// A pool's buffer, to which a command buffer's encoders currently write. All members are null if there is none.
struct TravikNyxelCommandBufferResourceInfo {
    uint64_t gpuAddress = 0;
    uint8_t* start = nullptr;
    uint8_t* end = nullptr;
    uint8_t* current = nullptr;  ///< Where the encoders write next.
    TravikNyxelBuffer* resource = nullptr;
};

/// A part of the kernel command buffer: the record of one GPU command, or commands for the kernel itself.
struct TravikSegmentInfo {
    uint32_t offset = 0;
    uint32_t size = 0;
    uint32_t firstResource = 0;
    uint32_t resourceCount = 0;
    /// To be added to the segment's offsets into the buffer of fences and timestamps.
    uint32_t sidebandBase = 0;
    bool isEncoderSegment = false;
};

/// The buffer of setPrivateData(): a profiling tool's memory, which programs can access without a binding.
struct TravikPrivateData {
    const NYQBuffer* buffer = nullptr;  ///< Kept alive by the storage's `objectList`.
    uint64_t offset = 0;

    uint64_t address() const { return buffer ? buffer->gpuAddress() + offset : 0; }
};

struct TravikEventOperation {
    Ref<TravikNyxelEvent> event;
    uint64_t value = 0;
    bool isWait = false;
    size_t segmentsBefore = 0;  ///< How many segments the command buffer has before this wait or signal.
};

class TravikNyxelCommandBufferStorage final : public NYQObject {
public:
    explicit TravikNyxelCommandBufferStorage(TravikDevice& device) : device_(device), resourceList(*this) {}
    ~TravikNyxelCommandBufferStorage() override { releaseResources(); }

    /// Empties the storage for a new command buffer.
    void begin(const TravikResourcePools& pools, bool retainedReferences);
    /// Moves the application's objects to `others`, which keeps them alive until the completion handlers have run.
    void moveObjectsTo(std::vector<Hold>& others);
    /// Releases the pool buffers and all objects that the command buffer keeps alive. Call this when the GPU is done.
    void releaseResources();
    /// Releases all objects, but keeps pool buffers for the next command buffer. Call this when the GPU is done.
    void releaseObjects();

    TravikDevice& device() const { return device_; }
    /// The index of the device's list of idle storages to which this storage returns.
    size_t place() const { return place_; }
    /// The size of all buffers that this storage holds. Another thread may call releaseResources() meanwhile.
    uint64_t allocatedSize() const;

    void beginBracket(const void* start, bool isEncoderSegment);
    void endBracket(const void* end, bool isEncoderSegment);
    bool hasOpenBracket() const { return bracketOpen_; }
    std::span<const TravikSegmentInfo> segments() const { return segments_; }
    TravikSegmentInfo& currentSegment() { return segments_.back(); }
    uint32_t encoderSegmentCount() const { return encoderSegmentCount_; }
    std::span<const TravikResourceListEntry> resourcesOf(const TravikSegmentInfo& segment) const {
        return resourceList.all().subspan(segment.firstResource, segment.resourceCount);
    }

    uint8_t* reserveKernelCommandSpace(size_t size);
    template <class Command>
    void appendKernelCommand(const Command& command) {
        uint8_t* bytes = reserveKernelCommandSpace(sizeof command);
        std::memcpy(bytes, &command, sizeof command);
        beginBracket(bytes, false);
        endBracket(bytes + sizeof command, false);
    }

    TravikNyxelResourcePool& pool(uint32_t index) const { return *(*pools_)[index]; }
    void allocResourceAtIndex(uint32_t index);
    NYQResourceList* retainedResourceList() { return retainedReferences_ ? &objectList : nullptr; }
    bool absorb(TravikNyxelCommandBufferStorage& other, std::span<const TravikResourceListEntry> entries);

    bool markSubmitted() { return !std::exchange(submitted_, true); }
    /// Prevents the reuse of the pool buffers, for submission observers that read them after completion.
    void disownPoolBuffers();

private:
    struct PoolBuffer {
        TravikNyxelResourcePool* pool;
        Ref<TravikNyxelResourcePool> heldPool;  ///< Keeps `pool` alive. Empty for the device's own pools.
        Ref<TravikNyxelBuffer> buffer;
        size_t place;  ///< Which of the pool's lists of idle buffers takes `buffer` back.
    };

    static void recycle(std::vector<PoolBuffer>& buffers);
    void closeResourceList(TravikSegmentInfo& segment);

    TravikDevice& device_;
    const TravikResourcePools* pools_ = nullptr;
    size_t place_ = 0;
    std::vector<PoolBuffer> poolBuffers_;
    /// The pool buffers of the storage's previous command buffer. The next command buffer mostly needs buffers of the
    /// same pools in this order.
    std::vector<PoolBuffer> keptPoolBuffers_;
    size_t nextKept_ = 0;
    std::atomic<uint64_t> poolBytes_ = 0;
    std::vector<Ref<TravikNyxelCommandBufferStorage>> absorbed_;
    std::vector<TravikSegmentInfo> segments_;
    uint32_t encoderSegmentCount_ = 0;
    bool bracketOpen_ = false;
    bool retainedReferences_ = true;
    bool submitted_ = false;
    bool recyclesPoolBuffers_ = true;

public:
    TravikSharedBuffer kernelCommands;
    TravikSharedBuffer sideband;     ///< The segments' fences and timestamps. Null if there are none.
    TravikSharedBuffer debugBuffer;  ///< Where the GPU writes its progress. Null until allocDebugBuffer().
    std::array<TravikNyxelCommandBufferResourceInfo, kTravikResourcePoolCount> resourceInfo{};
    TravikResourceList resourceList;
    NYQResourceList objectList;     ///< The application's objects, kept alive until its completion handlers have run.
    NYQResourceList driverObjects;  ///< The driver's own objects, released as soon as the GPU has finished.
    TravikNyxelResidencySetList residencySets;
    std::vector<TravikEventOperation> eventOperations;
    TravikPrivateData privateData;
};

inline void TravikNyxelCommandBufferStorageBeginSegment(TravikNyxelCommandBufferStorage& storage, const void* segment) {
    storage.beginBracket(segment, true);
}
inline void TravikNyxelCommandBufferStorageEndSegment(TravikNyxelCommandBufferStorage& storage) {
    storage.endBracket(storage.kernelCommands.current, true);
}
inline void TravikNyxelCommandBufferStorageBeginKernelCommands(TravikNyxelCommandBufferStorage& storage,
                                                               const void* start) {
    storage.beginBracket(start, false);
}
inline void TravikNyxelCommandBufferStorageEndKernelCommands(TravikNyxelCommandBufferStorage& storage,
                                                             const void* end) {
    storage.endBracket(end, false);
}

/// Makes room for `bytes` more. Pointers into the buffer become invalid.
void TravikNyxelCommandBufferStorageGrowKernelCommandBuffer(TravikNyxelCommandBufferStorage& storage, size_t bytes);

/// Makes the encoders write to a new buffer of the pool `index`. On failure, `resourceInfo[index]` is all null.
inline void TravikNyxelCommandBufferStorageAllocResourceAtIndex(TravikNyxelCommandBufferStorage& storage,
                                                                uint32_t index) {
    storage.allocResourceAtIndex(index);
}

void TravikNyxelCommandBufferStorageAllocSidebandBuffer(TravikNyxelCommandBufferStorage& storage);
/// On failure, the buffer doesn't change.
void TravikNyxelCommandBufferStorageGrowSidebandBuffer(TravikNyxelCommandBufferStorage& storage, size_t bytes);

/// Adds the storage's residency sets to a list. Returns false, with nothing changed, if they don't fit.
bool TravikNyxelCommandBufferStorageMergeResidencySetList(const TravikNyxelCommandBufferStorage& storage,
                                                          TravikNyxelResidencySetList& list);

}  // namespace nyxel
