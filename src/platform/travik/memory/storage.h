// Everything that one command buffer hands to the kernel: its commands, their side records and resource lists, and
// the pool buffers that its encoders write into. It is used by one thread at a time.
#pragma once

#include "platform/nyxel/resource_list.h"
#include "platform/travik/memory/residency_set.h"
#include "platform/travik/memory/resource_list.h"
#include "platform/travik/memory/resource_pool.h"

#include <cstring>

namespace nyxel {

class TravikNyxelEvent;

/// Memory shared with the kernel, filled from the front. Growing it moves it.
class TravikSharedBuffer {
public:
    uint8_t* start = nullptr;
    uint8_t* current = nullptr;
    uint8_t* end = nullptr;

    size_t used() const { return static_cast<size_t>(current - start); }
    size_t size() const { return static_cast<size_t>(end - start); }
    size_t room() const { return static_cast<size_t>(end - current); }
    std::span<const uint8_t> contents() const { return {start, current}; }

    /// Empty and `size` bytes long.
    void allocate(size_t size);
    /// Keeps every byte, those beyond `current` too.
    void growBy(size_t bytes);
    /// Hides the buffer, but keeps its memory for the next allocate().
    void close() { start = current = end = nullptr; }
    size_t heldBytes() const { return capacity_; }

private:
    std::unique_ptr<uint8_t[]> memory_;
    size_t capacity_ = 0;
};

/// The current buffer of one data-buffer pool. All is null while the pool has none.
struct TravikNyxelCommandBufferResourceInfo {
    uint64_t gpuAddress = 0;
    uint8_t* start = nullptr;
    uint8_t* end = nullptr;
    uint8_t* current = nullptr;  ///< How far the buffer is used. The driver moves it.
    TravikNyxelBuffer* resource = nullptr;
};

/// One bracketed stretch of the kernel command buffer: an encoder's segment, or a run of other commands.
struct TravikSegmentInfo {
    uint32_t offset = 0;
    uint32_t size = 0;
    uint32_t firstResource = 0;
    uint32_t resourceCount = 0;
    uint32_t sidebandBase = 0;  ///< Added to the sideband offsets in the segment's head.
    bool isEncoderSegment = false;
};

/// A tool's memory, which the programs of all passes can reach.
struct TravikPrivateData {
    const NYQBuffer* buffer = nullptr;  ///< The object list holds it.
    uint64_t offset = 0;

    uint64_t address() const { return buffer ? buffer->gpuAddress() + offset : 0; }
};

struct TravikEventOperation {
    Ref<TravikNyxelEvent> event;
    uint64_t value = 0;
    bool isWait = false;
    size_t segmentsBefore = 0;  ///< Of its command buffer.
};

class TravikNyxelCommandBufferStorage final : public NYQObject {
public:
    explicit TravikNyxelCommandBufferStorage(TravikDevice& device) : device_(device), resourceList(*this) {}
    ~TravikNyxelCommandBufferStorage() override { releaseResources(); }

    /// Empties the storage for a new command buffer.
    void begin(const TravikResourcePools& pools, bool retainedReferences);
    /// Hands over what is held of the application's. The rest can then go, while its handlers still have what they
    /// read.
    void moveObjectsTo(std::vector<Hold>& others);
    /// Lets go of pool buffers, objects and what was absorbed, once the GPU has no more use for them.
    void releaseResources();
    /// The same, but pool buffers that can be used again stay for the next command buffer.
    void releaseObjects();

    TravikDevice& device() const { return device_; }
    /// Among the device's idle storages, of the thread that uses this one.
    size_t place() const { return place_; }
    /// Any thread may ask, even while the storage completes.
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

    /// Takes `size` bytes at the current position, growing the buffer when it must.
    uint8_t* reserveKernelCommandSpace(size_t size);

    /// Writes one whole command other than a segment.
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
    /// Null when the command buffer was made without retained references.
    NYQResourceList* retainedResourceList() { return retainedReferences_ ? &objectList : nullptr; }
    bool absorb(TravikNyxelCommandBufferStorage& other, std::span<const TravikResourceListEntry> entries);

    /// False for a storage that was submitted before.
    bool markSubmitted() { return !std::exchange(submitted_, true); }
    /// Somebody still reads the pool buffers after completion, so they must not be used again.
    void disownPoolBuffers();

private:
    struct PoolBuffer {
        TravikNyxelResourcePool* pool;
        Ref<TravikNyxelResourcePool> heldPool;  ///< The device's need not be held.
        Ref<TravikNyxelBuffer> buffer;
        size_t place;  ///< In the pool, of the thread that took the buffer.
    };

    static void recycle(std::vector<PoolBuffer>& buffers);
    void closeResourceList(TravikSegmentInfo& segment);

    TravikDevice& device_;
    const TravikResourcePools* pools_ = nullptr;
    size_t place_ = 0;
    std::vector<PoolBuffer> poolBuffers_;
    /// Those of the last command buffer, if they have stayed. The next most often needs the same in the same order.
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
    TravikSharedBuffer sideband;     ///< Null until its first use.
    TravikSharedBuffer debugBuffer;  ///< Null until it is asked for. The GPU fills it.
    std::array<TravikNyxelCommandBufferResourceInfo, kTravikResourcePoolCount> resourceInfo{};
    TravikResourceList resourceList;
    /// The application's, which stay until its handlers have run.
    NYQResourceList objectList;
    /// The driver's own, which go as soon as the GPU is done with them. They may be in the other list as well.
    NYQResourceList driverObjects;
    TravikNyxelResidencySetList residencySets;
    std::vector<TravikEventOperation> eventOperations;
    TravikPrivateData privateData;
};

inline void TravikNyxelCommandBufferStorageBeginSegment(TravikNyxelCommandBufferStorage& storage, const void* segment) {
    storage.beginBracket(segment, true);
}
/// The segment ends at the storage's current position.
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

/// Makes room for `bytes` behind the current position. Every pointer into the buffer must be loaded again.
void TravikNyxelCommandBufferStorageGrowKernelCommandBuffer(TravikNyxelCommandBufferStorage& storage, size_t bytes);

/// Installs a fresh buffer for the pool. On failure the pool's information is all null.
inline void TravikNyxelCommandBufferStorageAllocResourceAtIndex(TravikNyxelCommandBufferStorage& storage,
                                                                uint32_t index) {
    storage.allocResourceAtIndex(index);
}

void TravikNyxelCommandBufferStorageAllocSidebandBuffer(TravikNyxelCommandBufferStorage& storage);
/// On failure the buffer stays as it was.
void TravikNyxelCommandBufferStorageGrowSidebandBuffer(TravikNyxelCommandBufferStorage& storage, size_t bytes);

/// Adds the storage's residency sets to a list. False, with nothing changed, when the list cannot take them.
bool TravikNyxelCommandBufferStorageMergeResidencySetList(const TravikNyxelCommandBufferStorage& storage,
                                                          TravikNyxelResidencySetList& list);

}  // namespace nyxel
