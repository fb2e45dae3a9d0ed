// Everything that a command buffer passes to the kernel: commands, side records, resource lists, and the pool buffers
// that its encoders write to. Used by one thread at a time.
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

/// The current buffer of a data-buffer pool. All members are null if the pool has none.
struct TravikNyxelCommandBufferResourceInfo {
    uint64_t gpuAddress = 0;
    uint8_t* start = nullptr;
    uint8_t* end = nullptr;
    uint8_t* current = nullptr;  ///< The end of the used part. The driver moves it.
    TravikNyxelBuffer* resource = nullptr;
};

/// A part of the kernel command buffer: an encoder's segment, or a run of other commands.
struct TravikSegmentInfo {
    uint32_t offset = 0;
    uint32_t size = 0;
    uint32_t firstResource = 0;
    uint32_t resourceCount = 0;
    uint32_t sidebandBase = 0;  ///< Added to the sideband offsets in the segment's head.
    bool isEncoderSegment = false;
};

/// A profiling tool's memory, which the programs of all passes can access.
struct TravikPrivateData {
    const NYQBuffer* buffer = nullptr;  ///< Kept alive by the object list.
    uint64_t offset = 0;

    uint64_t address() const { return buffer ? buffer->gpuAddress() + offset : 0; }
};

struct TravikEventOperation {
    Ref<TravikNyxelEvent> event;
    uint64_t value = 0;
    bool isWait = false;
    size_t segmentsBefore = 0;  ///< The number of segments before this operation in the command buffer.
};

class TravikNyxelCommandBufferStorage final : public NYQObject {
public:
    explicit TravikNyxelCommandBufferStorage(TravikDevice& device) : device_(device), resourceList(*this) {}
    ~TravikNyxelCommandBufferStorage() override { releaseResources(); }

    /// Empties the storage for a new command buffer.
    void begin(const TravikResourcePools& pools, bool retainedReferences);
    /// Moves the references to the application's objects to `others`, for handlers that run after the release.
    void moveObjectsTo(std::vector<Hold>& others);
    /// Releases pool buffers, objects and absorbed storages, once the GPU has finished with them.
    void releaseResources();
    /// Like releaseResources(), but keeps reusable pool buffers for the next command buffer.
    void releaseObjects();

    TravikDevice& device() const { return device_; }
    /// The index of the device's list of idle storages to which this one returns.
    size_t place() const { return place_; }
    /// Thread-safe, even while the storage completes.
    uint64_t allocatedSize() const;

    // Kernel commands.

    void beginBracket(const void* start, bool isEncoderSegment);
    void endBracket(const void* end, bool isEncoderSegment);
    bool hasOpenBracket() const { return bracketOpen_; }
    std::span<const TravikSegmentInfo> segments() const { return segments_; }
    TravikSegmentInfo& currentSegment() { return segments_.back(); }
    uint32_t encoderSegmentCount() const { return encoderSegmentCount_; }
    std::span<const TravikResourceListEntry> resourcesOf(const TravikSegmentInfo& segment) const {
        return resourceList.all().subspan(segment.firstResource, segment.resourceCount);
    }

    /// Reserves `size` bytes at the current position, and grows the buffer if necessary.
    uint8_t* reserveKernelCommandSpace(size_t size);

    /// Writes a complete command other than a segment.
    template <class Command>
    void appendKernelCommand(const Command& command) {
        uint8_t* bytes = reserveKernelCommandSpace(sizeof command);
        std::memcpy(bytes, &command, sizeof command);
        beginBracket(bytes, false);
        endBracket(bytes + sizeof command, false);
    }

    // Pools and lists.

    TravikNyxelResourcePool& pool(uint32_t index) const { return *(*pools_)[index]; }
    void allocResourceAtIndex(uint32_t index);
    /// Null if the command buffer doesn't retain references.
    NYQResourceList* retainedResourceList() { return retainedReferences_ ? &objectList : nullptr; }
    bool absorb(TravikNyxelCommandBufferStorage& other, std::span<const TravikResourceListEntry> entries);

    /// Returns false if the storage was submitted before.
    bool markSubmitted() { return !std::exchange(submitted_, true); }
    /// Prevents the reuse of pool buffers that are still read after completion.
    void disownPoolBuffers();

private:
    struct PoolBuffer {
        TravikNyxelResourcePool* pool;
        Ref<TravikNyxelResourcePool> heldPool;  ///< Empty for the device's pools, which needn't be held.
        Ref<TravikNyxelBuffer> buffer;
        size_t place;  ///< The pool's place for the thread that took the buffer.
    };

    static void recycle(std::vector<PoolBuffer>& buffers);
    void closeResourceList(TravikSegmentInfo& segment);

    TravikDevice& device_;
    const TravikResourcePools* pools_ = nullptr;
    size_t place_ = 0;
    std::vector<PoolBuffer> poolBuffers_;
    /// Pool buffers of the last command buffer. The next one mostly needs the same, in the same order.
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
    TravikSharedBuffer sideband;     ///< Null until it is first used.
    TravikSharedBuffer debugBuffer;  ///< Null until it is requested. The GPU fills it.
    std::array<TravikNyxelCommandBufferResourceInfo, kTravikResourcePoolCount> resourceInfo{};
    TravikResourceList resourceList;
    /// The application's objects, which stay alive until its handlers have run.
    NYQResourceList objectList;
    /// The driver's own objects, which are released as soon as the GPU has finished. An object can also be in
    /// `objectList`.
    NYQResourceList driverObjects;
    TravikNyxelResidencySetList residencySets;
    std::vector<TravikEventOperation> eventOperations;
    TravikPrivateData privateData;
};

inline void TravikNyxelCommandBufferStorageBeginSegment(TravikNyxelCommandBufferStorage& storage, const void* segment) {
    storage.beginBracket(segment, true);
}
/// Ends the segment at the storage's current position.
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

/// Makes room for `bytes` after the current position. Pointers into the buffer become invalid.
void TravikNyxelCommandBufferStorageGrowKernelCommandBuffer(TravikNyxelCommandBufferStorage& storage, size_t bytes);

/// Gives the pool a new buffer. On failure, the pool's information is all null.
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
