/*
 * Holds what one command buffer needs while it is recorded: kernel commands, pool buffers,
 * resource lists and the objects to keep alive. begin() prepares the storage for a new recording,
 * brackets then divide the kernel commands into segments, and each encoder segment closes one
 * resource list. absorb() ties another storage to this one, so moving, disowning and releasing
 * also reach the absorbed storages. Pool buffers of the last recording are kept for the next one,
 * in the order in which they were taken.
 */
#include "platform/travik/memory/storage.h"

#include "platform/travik/commands/sync.h"
#include "platform/travik/device.h"

namespace nyxel {
namespace {

void fillFresh(uint8_t* bytes, size_t size) {
    if (travikControl().fillFreshMemory) {
        std::memset(bytes, kTravikFreshMemoryPattern, size);
    }
}

const char* bracketName(bool isEncoderSegment) {
    return isEncoderSegment ? "a segment" : "a run of kernel commands";
}

}  // namespace

void TravikSharedBuffer::allocate(size_t size) {
    const bool tight = travikControl().growTightly;
    // Memory that is larger than needed is kept, with all of it usable: after 4096 bytes, a
    // request for 1024 still gives 4096. With growTightly, only an exact match is kept.
    if (!memory_ || (tight ? capacity_ != size : capacity_ < size)) {
        memory_ = std::make_unique_for_overwrite<uint8_t[]>(size);
        capacity_ = size;
    }
    start = current = memory_.get();
    end = start + capacity_;
    fillFresh(start, capacity_);
}

void TravikSharedBuffer::growBy(size_t bytes) {
    const size_t oldSize = size();
    const size_t oldUsed = used();
    // Normally at least doubles the size: 1024 bytes grow to 2048 for 100 more, and to 4024 for
    // 3000 more. With growTightly, 100 more give 1124.
    capacity_ = oldSize + (travikControl().growTightly ? bytes : std::max(bytes, oldSize));
    // The old block lives until this method returns. After that, pointers into it are invalid, so
    // callers must fetch `start` and `current` again.
    const auto old = std::exchange(memory_, std::make_unique_for_overwrite<uint8_t[]>(capacity_));
    std::memcpy(memory_.get(), old.get(), oldSize);
    start = memory_.get();
    current = start + oldUsed;
    end = start + capacity_;
    fillFresh(start + oldSize, capacity_ - oldSize);
    fillFresh(old.get(), oldSize);
}

void TravikNyxelCommandBufferStorage::begin(const TravikResourcePools& pools, bool retainedReferences) {
    if (!poolBuffers_.empty()) {
        // Gives back what the last recording left unused. This also empties the vector, so the
        // swap leaves poolBuffers_ empty for the new recording.
        recycle(keptPoolBuffers_);
        keptPoolBuffers_.swap(poolBuffers_);
        poolBytes_.store(0, std::memory_order_relaxed);
        resourceInfo = {};
    }
    nextKept_ = 0;
    // Only the address is stored, so `pools` must live as long as allocResourceAtIndex() may be
    // called.
    pools_ = &pools;
    place_ = TravikDevice::ownStoragePlace();
    retainedReferences_ = retainedReferences;
    submitted_ = false;
    recyclesPoolBuffers_ = true;
    bracketOpen_ = false;
    segments_.clear();
    encoderSegmentCount_ = 0;
    kernelCommands.allocate(travikControl().kernelCommandBufferSize);
    sideband.close();
    debugBuffer.close();
    // The entries must go first, because startCommandAt() indexes whatever it finds from 0 on.
    resourceList.entries_.clear();
    resourceList.startCommandAt(0);
}

void TravikNyxelCommandBufferStorage::moveObjectsTo(std::vector<Hold>& others) {
    objectList.moveTo(others, driverObjects);
    // The sets also stay in this storage's own list until releaseObjects() clears it.
    for (const Ref<TravikNyxelResidencySet>& set : residencySets.sets()) {
        others.emplace_back(set.get());
    }
    for (const auto& other : absorbed_) {
        other->moveObjectsTo(others);
    }
}

void TravikNyxelCommandBufferStorage::releaseObjects() {
    // Recycles the storages in reverse order. Threads reuse the last recycled storage first, so a similar command
    // buffer gets the same storages again, in the same order.
    for (; !absorbed_.empty(); absorbed_.pop_back()) {
        if (absorbed_.back()->retainCount() != 1) {  // An allocator or an encoder still keeps the storage.
            // Gives back its objects and pool buffers now, without waiting for that other owner.
            absorbed_.back()->releaseResources();
        }
        device_.recycleStorage(std::move(absorbed_.back()));
    }
    if (!recyclesPoolBuffers_) {
        // Drops the buffers so that no pool gets them again. The entries stay, and recycle() skips
        // them because their buffer is null.
        std::ranges::for_each(poolBuffers_, [](PoolBuffer& used) { used.buffer = nullptr; });
    }
    objectList.clear();
    driverObjects.clear();
    privateData = {};
    residencySets.clear();
    eventOperations.clear();
}

void TravikNyxelCommandBufferStorage::releaseResources() {
    releaseObjects();
    if (!poolBuffers_.empty()) {
        recycle(poolBuffers_);
        poolBytes_.store(0, std::memory_order_relaxed);
        resourceInfo = {};
    }
    recycle(keptPoolBuffers_);
}

void TravikNyxelCommandBufferStorage::recycle(std::vector<PoolBuffer>& buffers) {
    for (; !buffers.empty(); buffers.pop_back()) {
        if (PoolBuffer& last = buffers.back(); last.buffer) {
            // Uses the place noted when the buffer was taken, as the thread that recycles it may
            // be another one.
            last.pool->recycle(std::move(last.buffer), last.place);
        }
    }
}

uint64_t TravikNyxelCommandBufferStorage::allocatedSize() const {
    // Buffers kept from the last recording are not counted until they are taken again.
    return kernelCommands.heldBytes() + sideband.heldBytes() + debugBuffer.heldBytes() +
           poolBytes_.load(std::memory_order_relaxed);
}

void TravikNyxelCommandBufferStorage::beginBracket(const void* start, bool isEncoderSegment) {
    if (bracketOpen_) {
        travikControl().reportViolation("brackets do not pair up: %s begins inside %s", bracketName(isEncoderSegment),
                                        bracketName(segments_.back().isEncoderSegment));
        // Drops the bracket that was left open, so that only the new one is open.
        segments_.pop_back();
    }
    bracketOpen_ = true;
    // Stores an offset, not a pointer, because growing the kernel commands moves them. A bracket
    // from byte 64 to byte 160 gets offset 64 and, at its end, size 96.
    segments_.push_back({.offset = static_cast<uint32_t>(static_cast<const uint8_t*>(start) - kernelCommands.start),
                         .firstResource = resourceList.start_,
                         .isEncoderSegment = isEncoderSegment});
}

void TravikNyxelCommandBufferStorage::endBracket(const void* end, bool isEncoderSegment) {
    if (!bracketOpen_ || segments_.back().isEncoderSegment != isEncoderSegment) {
        travikControl().reportViolation("brackets do not pair up: %s ends that never began",
                                        bracketName(isEncoderSegment));
        // A bracket of the other kind stays open, and can still be ended properly.
        return;
    }
    bracketOpen_ = false;
    TravikSegmentInfo& segment = segments_.back();
    segment.size = static_cast<uint32_t>(static_cast<const uint8_t*>(end) - kernelCommands.start) - segment.offset;
    if (isEncoderSegment) {
        ++encoderSegmentCount_;
        // A run of kernel commands does not close the list, so resources added during it belong to
        // the next encoder segment.
        closeResourceList(segment);
    }
}

void TravikNyxelCommandBufferStorage::closeResourceList(TravikSegmentInfo& segment) {
    segment.resourceCount = static_cast<uint32_t>(resourceList.current().size());
    // With a first resource of 10 and 5 entries, the next list starts at 15.
    resourceList.startCommandAt(segment.firstResource + segment.resourceCount);
}

uint8_t* TravikNyxelCommandBufferStorage::reserveKernelCommandSpace(size_t size) {
    if (kernelCommands.room() < size) {
        TravikNyxelCommandBufferStorageGrowKernelCommandBuffer(*this, size);
    }
    // Returns the beginning of the reserved space. The pointer holds only until the kernel
    // commands grow again.
    return std::exchange(kernelCommands.current, kernelCommands.current + size);
}

void TravikNyxelCommandBufferStorage::allocResourceAtIndex(uint32_t index) {
    // Stays empty if there is no pool at this index or no buffer can be had.
    resourceInfo[index] = {};
    const Ref<TravikNyxelResourcePool>& source = (*pools_)[index];
    if (!source) {
        return;
    }
    Ref<TravikNyxelBuffer> kept;
    // Kept buffers are reused only while the pools are asked in the same order as last time. At
    // the first difference, all the remaining ones go back, and later calls find none.
    if (nextKept_ < keptPoolBuffers_.size() && keptPoolBuffers_[nextKept_].pool == source.get()) {
        kept = std::move(keptPoolBuffers_[nextKept_++].buffer);
    } else {
        recycle(keptPoolBuffers_);
    }
    if (Ref buffer = source->takeBuffer(travikControl().poolBufferSize[index], std::move(kept))) {
        auto* start = static_cast<uint8_t*>(buffer->contents());
        resourceInfo[index] = {buffer->gpuAddress(), start, start + buffer->length(), start, buffer.get()};
        poolBytes_.fetch_add(buffer->length(), std::memory_order_relaxed);
        const bool isDevices = pools_ == &device_.hwResourcePools();
        // The entry holds the reference that keeps the pointers in resourceInfo valid. Pools other
        // than the device's are retained too, since recycle() needs the pool later.
        poolBuffers_.push_back(
            {source.get(), isDevices ? nullptr : source, std::move(buffer), TravikNyxelResourcePool::ownPlace()});
    }
}

bool TravikNyxelCommandBufferStorage::absorb(TravikNyxelCommandBufferStorage& other,
                                             std::span<const TravikResourceListEntry> entries) {
    const auto last =
        std::find_if(segments_.rbegin(), segments_.rend(), std::mem_fn(&TravikSegmentInfo::isEncoderSegment));
    // Between brackets, the last encoder segment's list is opened again. If it has 5 entries from
    // 10 on, everything from 15 on is cut off; merging 2 new resources then gives it 7 entries,
    // and the next list starts at 17.
    const bool reopens = !bracketOpen_ && last != segments_.rend();
    if (reopens) {
        resourceList.entries_.resize(last->firstResource + last->resourceCount);
        resourceList.startCommandAt(last->firstResource);
    }
    const bool merged = resourceList.merge(entries);
    if (reopens) {
        // Also needed after a failed merge, which has restored the old entries, so that the
        // segment keeps its count and the next list starts behind it.
        closeResourceList(*last);
    }
    // Several merges in a row from one storage take a single reference.
    if (merged && (absorbed_.empty() || absorbed_.back() != &other)) {
        absorbed_.emplace_back(&other);
    }
    return merged;
}

void TravikNyxelCommandBufferStorage::disownPoolBuffers() {
    recyclesPoolBuffers_ = false;
    for (const auto& other : absorbed_) {
        other->disownPoolBuffers();
    }
}

void TravikNyxelCommandBufferStorageGrowKernelCommandBuffer(TravikNyxelCommandBufferStorage& storage, size_t bytes) {
    // growBy() takes the bytes to add, so the present room is subtracted: with 30 free, a request
    // for 100 adds at least 70. The min() prevents a wrap when there is already enough room.
    storage.kernelCommands.growBy(bytes - std::min(bytes, storage.kernelCommands.room()));
}

void TravikNyxelCommandBufferStorageAllocSidebandBuffer(TravikNyxelCommandBufferStorage& storage) {
    storage.sideband.allocate(travikControl().sidebandBufferSize);
}

void TravikNyxelCommandBufferStorageGrowSidebandBuffer(TravikNyxelCommandBufferStorage& storage, size_t bytes) {
    // Nothing is returned, so a caller can tell a simulated failure only by the room that has not
    // grown.
    if (!travikControl().shouldFail(TravikFailure::SidebandGrowth)) {
        storage.sideband.growBy(bytes);
    }
}

bool TravikNyxelCommandBufferStorageMergeResidencySetList(const TravikNyxelCommandBufferStorage& storage,
                                                          TravikNyxelResidencySetList& list) {
    // Fails before `list` is touched, so the caller's list is unchanged.
    if (travikControl().shouldFail(TravikFailure::ResidencySetMerge)) {
        return false;
    }
    list.add(storage.residencySets);
    return true;
}

}  // namespace nyxel
