/*
 * Carries reusable command buffers from beginning to completion: an allocator lends a storage,
 * encoding fills it, and the queue gives it to its channel with a completion that releases its
 * resources. A buffer's state goes from NotBegun to Open, Ended and BeingCommitted, and returns to
 * NotBegun when it is submitted or discarded. takeForBeginning() and takeForCommit() are the
 * checks to pass before an application's buffer is begun or committed. Commits and event
 * operations first submit pending mapping commands, so these come earlier in the channel.
 * Completion may happen on other threads, so the queue keeps itself alive while it submits.
 */
#include "platform/travik/commands/command_queue4.h"

#include "platform/system/log.h"
#include "platform/travik/commands/sync.h"
#include "platform/travik/trace.h"
#include "support/zqvs_misuse.h"

#include <nyxel/heap.h>

namespace nyxel {

bool TravikNyxel4CommandAllocator::initWithDevice(TravikDevice& device,
                                                  const NYQ4CommandAllocatorDescriptor& descriptor) {
    deviceRef_ = &device;
    setDevice(device.object());
    setLabel(descriptor.label);
    return !travikControl().shouldFail(TravikFailure::BaseInit);
}

bool TravikNyxel4CommandAllocator::initWithDeviceAndAliasToDevicePools(TravikDevice& device) {
    aliasesDevicePools_ = true;
    return initWithDevice(device);
}

void TravikNyxel4CommandAllocator::setHwResourcePool(const TravikResourcePools& pools) {
    ownPools_ = pools;
    for (const Ref<TravikNyxelResourcePool>& pool : ownPools_) {
        pool->setUsedInTurns();
    }
}

// The first storagesInUse_ entries are lent out, and the rest are idle ones that reset() has kept.
// With 3 entries and 2 in use, this returns the third; the next call adds a fourth.
Ref<TravikNyxelCommandBufferStorage> TravikNyxel4CommandAllocator::takeStorage() {
    const std::lock_guard guard(storagesLock_);
    if (storagesInUse_ == storages_.size()) {
        storages_.push_back(makeRef<TravikNyxelCommandBufferStorage>(*deviceRef_));
    }
    return storages_[storagesInUse_++];
}

Ref<TravikNyxelCommandBufferStorage> TravikNyxel4CommandAllocator::beginStorage() {
    Ref<TravikNyxelCommandBufferStorage> storage = takeStorage();
    // Retains the objects that the application passes to an encoder, as the encoder reads them again in later calls.
    storage->begin(aliasesDevicePools_ ? deviceRef_->hwResourcePools() : ownPools_, /*retainedReferences=*/true);
    return storage;
}

// Works on a swapped-out list, so other threads can take storages meanwhile. These go into the new
// list, whose count starts at 0.
void TravikNyxel4CommandAllocator::reset() {
    std::vector<Ref<TravikNyxelCommandBufferStorage>> storages;
    {
        const std::lock_guard guard(storagesLock_);
        storages.swap(storages_);
        storagesInUse_ = 0;
    }
    // Doesn't reset storages that a command buffer or queue still holds, as their commands may not have run yet.
    std::erase_if(storages, [](const auto& storage) { return storage->retainCount() != 1; });
    for (const auto& storage : storages) {
        storage->releaseResources();  // May call the application's deallocators, so no lock is held.
    }
    const std::lock_guard guard(storagesLock_);
    // If another thread has taken a storage since the swap, storagesInUse_ already counts entries
    // of the new list, which must stay. The old storages are then freed with the local vector,
    // after the guard has unlocked.
    if (storages_.empty()) {
        storages_.swap(storages);
    }
}

uint64_t TravikNyxel4CommandAllocator::allocatedSize() const {
    const std::lock_guard guard(storagesLock_);
    uint64_t size = 0;
    for (const auto& storage : storages_) {
        size += storage->allocatedSize();
    }
    return size;
}

bool TravikNyxel4CommandBuffer::initWithDevice(TravikDevice& device) {
    setDevice(device.object());
    return !travikControl().shouldFail(TravikFailure::BaseInit);
}

// The allocator must not be null, which takeForBeginning() ensures. Commands that were ended but
// never committed are dropped first.
void TravikNyxel4CommandBuffer::beginCommandBufferWithAllocator(NYQ4CommandAllocator* allocator,
                                                                const NYQ4CommandBufferOptions& options) {
    discard();
    allocator_ = static_cast<TravikNyxel4CommandAllocator*>(allocator);
    storage_ = allocator_->beginStorage();
    protectionOptions_ = options.protectionOptions;
    globalTraceObjectID_ = TravikNextGlobalTraceObjectID();
    // Comes last, as checkIsOpen() lets callers use storage_ from here on.
    setState(State::Open);
}

void TravikNyxel4CommandBuffer::endCommandBuffer() {
    if (state_ == State::Open) {
        setState(State::Ended);
    } else {
        sys::reportFailure("The command buffer has not begun");
    }
}

bool TravikNyxel4CommandBuffer::checkIsOpen() const {
    const State state = state_;
    if (state != State::Open) {
        sys::reportFailure(state == State::NotBegun ? "The command buffer has not begun"
                                                    : "The command buffer has already ended");
    }
    return state == State::Open;
}

// Ended changes to NotBegun by compare-exchange, so if another thread commits the buffer at the
// same moment, only one of the two gets it. A failed exchange loads the current state into
// `state`, which selects the report.
bool TravikNyxel4CommandBuffer::takeForBeginning(const NYQ4CommandAllocator* allocator) {
    State state = state_;
    if (allocator && (state == State::NotBegun ||
                      (state == State::Ended && state_.compare_exchange_strong(state, State::NotBegun)))) {
        return true;
    }
    sys::reportFailure(state == State::Open             ? "The command buffer has already begun"
                       : state == State::BeingCommitted ? "A command buffer begins while another thread commits it"
                                                        : "A command buffer cannot begin without an allocator");
    return false;
}

// The exchange succeeds only from Ended, so of two threads that commit the same buffer, one gets
// false. The winner leaves BeingCommitted through addTo(), which makes the buffer ready to begin
// again.
bool TravikNyxel4CommandBuffer::takeForCommit() {
    State state = State::Ended;
    if (!state_.compare_exchange_strong(state, State::BeingCommitted)) {
        sys::reportFailure(state == State::Open ? "A command buffer is committed before it has ended"
                                                : "A command buffer is committed twice, or without having begun");
        return false;
    }
    return true;
}

TravikNyxel4CommandBuffer::~TravikNyxel4CommandBuffer() {
    discard();
}

void TravikNyxel4CommandBuffer::discard() {
    if (storage_) {  // The commands were never submitted, so no completion releases their resources.
        // The allocator can hold the storage too, so dropping storage_ alone could leave the
        // resources retained.
        storage_->releaseResources();
    }
    resetCommandBuffer();
}

void TravikNyxel4CommandBuffer::resetCommandBuffer() {
    storage_.reset();
    allocator_.reset();
    setState(State::NotBegun);
}

// Accepts both BeingCommitted, from a commit, and Ended, from addMappings(), which skips
// takeForCommit().
void TravikNyxel4CommandBuffer::addTo(TravikChannel& channel) {
    if (!storage_ || state_ == State::Open) {
        travikControl().reportViolation(storage_ ? "a command buffer is committed before it has ended"
                                                 : "a command buffer is committed twice, or without having begun");
        return;
    }
    TravikCommandBufferArgs args;
    fillCommandBufferArgs(args);
    const auto release = [](NYQObject& storage, TravikChannel&) {
        static_cast<TravikNyxelCommandBufferStorage&>(storage).releaseResources();
    };
    // The completion refers to the storage and not to this object, which can thus begin again with
    // another storage while these commands still run.
    channel.add(*storage_, args, {.owner = Hold(device()), .target = storage_, .run = release});
    // Calling discard() here instead would release resources that the submitted commands still
    // need.
    resetCommandBuffer();
}

void TravikCommitFeedback::deliver() {
    const TravikCallingHandlers calling;
    for (const auto& handler : options_.feedbackHandlers) {
        if (handler) {
            handler();
        }
    }
    // The handlers, with whatever they captured, are destroyed while `calling` still marks the
    // thread.
    const TravikDeallocating deallocating;
    options_.feedbackHandlers.clear();
}

bool TravikNyxel4CommandQueue::initWithDevice(TravikDevice& device, const NYQ4CommandQueueDescriptor& descriptor,
                                              const TravikQueueArgs& args) {
    setLabel(descriptor.label);
    return TravikCommandQueueBase::initWithDevice(device, args);
}

void TravikNyxel4CommandQueue::signalEvent(NYQEvent* event, uint64_t value) {
    if (TravikCheckSignal(event, value)) {
        // The last field tells a signal (false) from a wait (true).
        add({static_cast<TravikNyxelEvent*>(event), value, false});
    }
}

void TravikNyxel4CommandQueue::waitForEvent(NYQEvent* event, uint64_t value) {
    if (ZQV::checkObject(event, "event")) {
        add({static_cast<TravikNyxelEvent*>(event), value, true});
    }
}

void TravikNyxel4CommandQueue::add(TravikEventOperation operation) {
    // Declared before `self`, so it is destroyed after `self` has let go of the queue.
    const TravikDeallocatorsLater later;
    const Ref self(this);  // The work may complete on another thread, and a handler may then release the queue.
    addMappings();
    channel().add(std::move(operation));
    channel().begin();
}

// Changes the buffer's allocation directly, without encoding commands. An invalid operation is
// reported and skipped, and the others still take effect. With pages of 65536 bytes, a buffer of
// 200000 bytes has 4 pages, the last one partial. Mapping 2 pages at location 2 to heap page 5
// covers 131072 bytes from buffer offset 131072, taken from heap offset 327680.
void TravikNyxel4CommandQueue::updateBufferMappings(
    TravikNyxelBuffer& buffer, const TravikNyxelResource* heapMemory,
    std::span<const NYQ4UpdateSparseBufferMappingOperation> operations) {
    const uint64_t pageSize = NYQSparsePageSizeInBytes(buffer.placementSparsePageSize());
    const uint64_t pageCount = pageSize ? ZQV::divideRoundingUp(buffer.length(), pageSize) : 0;
    const std::optional<TravikMappedRange> heap =
        heapMemory ? deviceRef().addressSpace().resolve(heapMemory->res().hardwareAddress) : std::nullopt;

    for (const auto& [mode, pages, heapPage] : operations) {
        // The test of pageSize also protects the division by it below.
        if (!ZQV::checkRange(pages.location, pages.length, pageCount, "sparse pages in the buffer") || !pageSize) {
            continue;
        }
        if (mode != NYQSparseMappingMode::Map) {
            buffer._res.allocation()->unmap(pages.location * pageSize, pages.length * pageSize);
        } else if (ZQV::checkObject(heap ? &*heap : nullptr, "heap") &&
                   ZQV::checkRange(heapPage, pages.length, heap->size / pageSize, "pages in the heap")) {
            TravikMappedRange source = heap->from(heap->gpuAddress + heapPage * pageSize);
            // Limits the source to the pages of this operation, as the heap's range may be longer.
            source.size = pages.length * pageSize;
            buffer._res.allocation()->map(pages.location * pageSize, source);
        }
    }
}

void TravikNyxel4CommandQueue::updateBufferMappings(
    NYQBuffer* buffer, NYQHeap* heap, std::span<const NYQ4UpdateSparseBufferMappingOperation> operations) {
    if (ZQV::checkObject(buffer, "buffer")) {
        updateBufferMappings(static_cast<TravikNyxelBuffer&>(*buffer), heap ? heap->backingResource() : nullptr,
                             operations);
    }
}

// Needs mappingCommandBuffer_ if the flag is set. The exchange clears the flag, so one run of
// mappings gets one end command.
void TravikNyxel4CommandQueue::endTier1MappingCommands() {
    if (!std::exchange(hasTier1ResourceMappings_, false)) {
        return;
    }
    // Pads page-table commands, which are aligned to 4 bytes, as an encoder's commands must be aligned to 8.
    struct PaddedEnd {
        // The size includes the padding, so the extra 4 bytes belong to this command.
        ZQV::KernelCommandHeader header{ZQV::KernelCommandType::EndSparseMappings, sizeof(PaddedEnd)};
        uint32_t padding = 0;
    };
    TravikNyxelCommandBufferStorage& storage = mappingCommandBuffer_->commandBufferStorage();
    // With 24 bytes used, the plain header is enough; with 28, the padded form adds the 4 bytes
    // that restore the alignment.
    if (ZQV::isAligned(storage.kernelCommands.used(), 8)) {
        storage.appendKernelCommand(
            ZQV::KernelCommandHeader{ZQV::KernelCommandType::EndSparseMappings, sizeof(ZQV::KernelCommandHeader)});
    } else {
        storage.appendKernelCommand(PaddedEnd{});
    }
}

// Only adds to the channel. The caller must still call begin() on it, as add() and _commit() do
// after adding their own work.
void TravikNyxel4CommandQueue::addMappings() {
    // Declared before the guard, so this reference is released after the unlock.
    Ref<TravikNyxel4CommandBuffer> mappings;
    const std::lock_guard guard(mappingLock_);  // Held until the mappings are submitted, to keep them in order.
    if (mappingCommandBuffer_) {
        // Commands left open must be completed before the end command is written, and both must be
        // in the storage before addTo() submits it.
        mappingCommandBuffer_->commitEncoder();
        endTier1MappingCommands();
        mappings = std::move(mappingCommandBuffer_);
        mappings->endCommandBuffer();
        mappings->addTo(channel());
    }
}

// Returns null if there are no handlers to call, and _commit() then adds no feedback completion.
Ref<TravikCommitFeedback> TravikNyxel4CommandQueue::preCommit(const NYQ4CommitOptions* options) {
    addMappings();
    return options && !options->feedbackHandlers.empty() ? makeRef<TravikCommitFeedback>(*options) : nullptr;
}

// Adds the buffers in the order of the span, then the feedback, and begins the channel once for
// all of them. The pointers must not be null.
void TravikNyxel4CommandQueue::_commit(std::span<NYQ4CommandBuffer* const> commandBuffers,
                                       TravikCommitFeedback* feedback) {
    const TravikDeallocatorsLater later;
    const Ref self(this);  // A handler may release the queue.
    for (NYQ4CommandBuffer* commandBuffer : commandBuffers) {
        static_cast<TravikNyxel4CommandBuffer&>(*commandBuffer).addTo(channel());
    }
    if (feedback) {
        channel().add(TravikCompletion{.target = feedback, .run = [](NYQObject& self, TravikChannel& channel) {
                                           // The task holds its own reference to the feedback,
                                           // which keeps it alive until the handlers have
                                           // returned.
                                           channel.deliver([feedback = Ref(static_cast<TravikCommitFeedback*>(&self))] {
                                               feedback->deliver();
                                           });
                                       }});
    }
    channel().begin();
}

}  // namespace nyxel
