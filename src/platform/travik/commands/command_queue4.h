// The base classes of the driver's NYQ4CommandAllocator, NYQ4CommandBuffer and NYQ4CommandQueue.
#pragma once

#include "platform/travik/commands/command_buffer_base.h"
#include "platform/travik/commands/command_queue.h"

#include <nyxel/command_queue4.h>

namespace nyxel {

/// Thread-safe. reset() spares the memory of command buffers that are still in use.
class TravikNyxel4CommandAllocator : public NYQ4CommandAllocator {
public:
    uint64_t allocatedSize() const override;
    void reset() override;

    void setHwResourcePool(const TravikResourcePools& pools);
    /// Returns empty storage for a new command buffer. The allocator keeps it too, and can reuse it after reset().
    Ref<TravikNyxelCommandBufferStorage> beginStorage();

protected:
    bool initWithDevice(TravikDevice& device, const NYQ4CommandAllocatorDescriptor& descriptor = {});
    /// Each command buffer of this allocator uses the buffer pools that the device has when the command buffer begins.
    bool initWithDeviceAndAliasToDevicePools(TravikDevice& device);

private:
    Ref<TravikNyxelCommandBufferStorage> takeStorage();

    TravikDevice* deviceRef_ = nullptr;
    TravikResourcePools ownPools_;
    bool aliasesDevicePools_ = false;
    mutable sys::UnfairLock storagesLock_;
    /// The first `storagesInUse_` elements were given to command buffers since the last reset().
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
    /// Reserves the command buffer for the caller's commit. Returns false, with a report, unless encoding has ended.
    bool takeForCommit();
    void giveBackUncommitted() { setState(State::Ended); }

    /// Set from the beginning of encoding until the commit.
    TravikNyxel4CommandAllocator* commandAllocator() const { return allocator_.get(); }
    /// Drops only the reference to the encoded commands, as a queue may still run them.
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
    /// Maps and unmaps pages of a placement-sparse buffer. `heapMemory` may be null if all operations unmap pages.
    void updateBufferMappings(TravikNyxelBuffer& buffer, const TravikNyxelResource* heapMemory,
                              std::span<const NYQ4UpdateSparseBufferMappingOperation> operations);

    /// Submits pending sparse texture mappings, which the commit may use. Returns null if no feedback is wanted.
    Ref<TravikCommitFeedback> preCommit(const NYQ4CommitOptions* options);
    /// Handlers may run before this returns, so the caller must not use anything that they could release.
    void _commit(std::span<NYQ4CommandBuffer* const> commandBuffers, TravikCommitFeedback* feedback);

protected:
    bool initWithDevice(TravikDevice& device, const NYQ4CommandQueueDescriptor& descriptor,
                        const TravikQueueArgs& args);

    /// Begins a command buffer for sparse texture mappings. Empty on failure. Called with `mappingLock_` held.
    virtual Ref<TravikNyxel4CommandBuffer> allocateMappingCommandBuffer() = 0;
    /// Ends a run of page-table commands, if there is one, so that an encoder's commands can follow.
    void endTier1MappingCommands();

    std::mutex mappingLock_;
    Ref<TravikNyxel4CommandBuffer> mappingCommandBuffer_;
    bool hasTier1ResourceMappings_ = false;

private:
    void add(TravikEventOperation operation);
    void addMappings();
};

}  // namespace nyxel
