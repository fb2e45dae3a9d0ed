// The bases of the newer interface's allocators, command buffers and queues.
#pragma once

#include "platform/travik/commands/command_buffer_base.h"
#include "platform/travik/commands/command_queue.h"

#include <nyxel/command_queue4.h>

namespace nyxel {

/// Thread-safe, even during reset(): storages in use are left to their users.
class TravikNyxel4CommandAllocator : public NYQ4CommandAllocator {
public:
    uint64_t allocatedSize() const override;
    void reset() override;

    void setHwResourcePool(const TravikResourcePools& pools);
    /// Returns an empty storage, which the allocator also keeps.
    Ref<TravikNyxelCommandBufferStorage> beginStorage();

protected:
    bool initWithDevice(TravikDevice& device, const NYQ4CommandAllocatorDescriptor& descriptor = {});
    /// Makes the allocator use the device's own pools, as they are when a command buffer begins.
    bool initWithDeviceAndAliasToDevicePools(TravikDevice& device);

private:
    Ref<TravikNyxelCommandBufferStorage> takeStorage();

    TravikDevice* deviceRef_ = nullptr;
    TravikResourcePools ownPools_;
    bool aliasesDevicePools_ = false;
    mutable sys::UnfairLock storagesLock_;
    /// Storages that were used since the last reset come first.
    std::vector<Ref<TravikNyxelCommandBufferStorage>> storages_;
    size_t storagesInUse_ = 0;
};

class TravikNyxel4CommandBuffer : public TravikCommandBufferBase<NYQ4CommandBuffer> {
public:
    void beginCommandBufferWithAllocator(NYQ4CommandAllocator* allocator,
                                         const NYQ4CommandBufferOptions& options = {}) override;
    void endCommandBuffer() override;
    bool checkIsOpen() const final;
    /// Returns false, with a report, if `allocator` is null or the command buffer is open or being committed.
    bool takeForBeginning(const NYQ4CommandAllocator* allocator);
    /// Returns false, with a report, unless encoding has ended. No other thread can then commit the command buffer.
    bool takeForCommit();
    void giveBackUncommitted() { setState(State::Ended); }

    /// Set from the beginning of encoding until the commit.
    TravikNyxel4CommandAllocator* commandAllocator() const { return allocator_.get(); }
    /// Discards what was encoded, including an open segment. The memory lives on in a command buffer that has absorbed
    /// it.
    void resetCommandBuffer();

    void addTo(TravikChannel& channel);

protected:
    ~TravikNyxel4CommandBuffer() override;

    bool initWithDevice(TravikDevice& device);

private:
    enum class State : uint8_t { NotBegun, Open, Ended, BeingCommitted };

    void setState(State state) { state_.store(state, std::memory_order_release); }
    void discard();

    Ref<TravikNyxel4CommandAllocator> allocator_;
    std::atomic<State> state_ = State::NotBegun;
};

/// Delivers feedback for one call of commit() once its command buffers have completed.
class TravikCommitFeedback final : public NYQObject {
public:
    explicit TravikCommitFeedback(NYQ4CommitOptions options) : options_(std::move(options)) {}
    void deliver();

private:
    NYQ4CommitOptions options_;
};

class TravikNyxel4CommandQueue : public TravikCommandQueueBase<NYQ4CommandQueue> {
public:
    void signalEvent(NYQEvent* event, uint64_t value) final;
    void waitForEvent(NYQEvent* event, uint64_t value) final;

    void updateBufferMappings(NYQBuffer* buffer, NYQHeap* heap,
                              std::span<const NYQ4UpdateSparseBufferMappingOperation> operations) final;
    /// Maps and unmaps pages of a placement-sparse buffer. `heapMemory` is the heap's backing resource, or null.
    void updateBufferMappings(TravikNyxelBuffer& buffer, const TravikNyxelResource* heapMemory,
                              std::span<const NYQ4UpdateSparseBufferMappingOperation> operations);

    /// Submits earlier mapping requests, which must precede the commit. Returns an empty Ref if no feedback is wanted.
    Ref<TravikCommitFeedback> preCommit(const NYQ4CommitOptions* options);
    /// Handlers may run before this returns, so the caller must not use anything that they could release.
    void _commit(std::span<NYQ4CommandBuffer* const> commandBuffers, TravikCommitFeedback* feedback);

protected:
    bool initWithDevice(TravikDevice& device, const NYQ4CommandQueueDescriptor& descriptor,
                        const TravikQueueArgs& args);

    // Texture mappings are encoded into a command buffer of the queue's own, with the mapping lock held.

    /// Returns a command buffer that has begun, or an empty Ref.
    virtual Ref<TravikNyxel4CommandBuffer> allocateMappingCommandBuffer() = 0;
    /// Ends a run of page-table commands, so that a segment can follow.
    void endTier1MappingCommands();

    std::mutex mappingLock_;
    Ref<TravikNyxel4CommandBuffer> mappingCommandBuffer_;
    bool hasTier1ResourceMappings_ = false;

private:
    void add(TravikEventOperation operation);
    void addMappings();
};

}  // namespace nyxel
