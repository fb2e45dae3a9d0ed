// The bases of the newer interface's allocators, command buffers and queues.
#pragma once

#include "platform/travik/commands/command_queue.h"

#include <nyxel/command_queue4.h>

namespace nyxel {

/// Threads that share one may encode at once, and reset it meanwhile: what is in use is left to whoever uses it.
class TravikNyxel4CommandAllocator : public NYQ4CommandAllocator {
public:
    uint64_t allocatedSize() const override;
    void reset() override;

    void setHwResourcePool(const TravikResourcePools& pools);
    /// An empty storage, which stays the allocator's.
    Ref<TravikNyxelCommandBufferStorage> beginStorage();

protected:
    bool initWithDevice(TravikDevice& device, const NYQ4CommandAllocatorDescriptor& descriptor = {});
    /// The allocator draws on the device's own pools, which it looks up whenever a command buffer begins.
    bool initWithDeviceAndAliasToDevicePools(TravikDevice& device);

private:
    Ref<TravikNyxelCommandBufferStorage> takeStorage();

    TravikDevice* deviceRef_ = nullptr;
    TravikResourcePools ownPools_;
    bool aliasesDevicePools_ = false;
    mutable sys::UnfairLock storagesLock_;
    /// Those in use since the last reset come first.
    std::vector<Ref<TravikNyxelCommandBufferStorage>> storages_;
    size_t storagesInUse_ = 0;
};

class TravikNyxel4CommandBuffer : public TravikCommandBufferBase<NYQ4CommandBuffer> {
public:
    void beginCommandBufferWithAllocator(NYQ4CommandAllocator* allocator,
                                         const NYQ4CommandBufferOptions& options = {}) override;
    void endCommandBuffer() override;
    bool checkIsOpen() const final;
    /// False, having reported why, while it is open or being committed, and without an allocator.
    bool takeForBeginning(const NYQ4CommandAllocator* allocator);
    /// False, having reported why, unless it has ended. Then no other thread can commit it until it is given back.
    bool takeForCommit();
    void giveBackUncommitted() { setState(State::Ended); }

    /// From the beginning of encoding until the commit.
    TravikNyxel4CommandAllocator* commandAllocator() const { return allocator_.get(); }
    /// Forgets what was encoded, an open segment included. A command buffer that absorbed it keeps its memory alive.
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

/// Stands for one call of commit(), from the pre-commit until its command buffers have completed.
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

    /// Puts the mappings that were asked for so far ahead of the commit. The result is empty when nobody wants
    /// feedback.
    Ref<TravikCommitFeedback> preCommit(const NYQ4CommitOptions* options);
    /// Handlers may run before it returns, so the caller touches nothing afterwards that they could let go of.
    void _commit(std::span<NYQ4CommandBuffer* const> commandBuffers, TravikCommitFeedback* feedback);

protected:
    bool initWithDevice(TravikDevice& device, const NYQ4CommandQueueDescriptor& descriptor,
                        const TravikQueueArgs& args);

    // Texture mappings are encoded into a command buffer of the queue's own, under the mapping lock.

    /// A command buffer that has begun, or none.
    virtual Ref<TravikNyxel4CommandBuffer> allocateMappingCommandBuffer() = 0;
    /// Closes a run of page-table commands, so that a segment may follow.
    void endTier1MappingCommands();

    std::mutex mappingLock_;
    Ref<TravikNyxel4CommandBuffer> mappingCommandBuffer_;
    bool hasTier1ResourceMappings_ = false;

private:
    void add(TravikEventOperation operation);
    void addMappings();
};

}  // namespace nyxel
