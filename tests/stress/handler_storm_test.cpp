// Handlers that commit, signal, wait, create and let go of everything they can reach, on queues of both generations and
// on several threads. STORM_COUNT chooses another number of storms than the usual one.
#include "platform/system/work_queue.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/device_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/process.h"

#include <nyxel/nyxel.h>

namespace nyxel::test {
namespace {

constexpr unsigned kThreadCount = 4;
constexpr uint64_t kHandlersPerStorm = 5000;
constexpr uint64_t kUsuallyPending = 64;

class Storm {
public:
    Storm(NYQDevice& device, uint64_t seed) : device_(device), nextSeed_(seed << 32) {
        std::ranges::generate(queues_, [&] { return device_.newCommandQueue(); });
        std::ranges::generate(newerQueues_, [&] { return device_.newNYQ4CommandQueue(); });
        std::ranges::generate(events_, [&] { return device_.newSharedEvent(); });
        NYQTextureDescriptor descriptor{.pixelFormat = NYQPixelFormat::RGBA8, .width = 256, .height = 128};
        descriptor.usage = NYQTextureUsageShaderWrite;
        descriptor.resourceOptions = NYQResourceStorageModePrivate;
        descriptor.placementSparsePageSize = NYQSparsePageSize::Size16K;
        sparseTexture_ = device_.newTextureWithDescriptor(descriptor);
    }

    /// Returns when all work has completed.
    void run() {
        runOnThreads(kThreadCount, [&](unsigned thread) {
            while (thread != 0 && !isOver()) {
                pending_ < kUsuallyPending ? act(kFromThread) : std::this_thread::yield();
            }
            while (thread == 0 && (!isOver() || pending_ != 0)) {
                const Ref<NYQSharedEvent> event = anyOf(events_, Dice(nextSeed_++));
                advance(*event);
                std::this_thread::yield();
            }
        });
        sys::waitUntilIdle();
    }

private:
    /// Only the first queues wait for events. A handler may wait for work of the others behind its own queue, so that
    /// no two wait for each other.
    static constexpr size_t kGatedQueues = 3;
    static constexpr size_t kQueues = 7;
    static constexpr size_t kFromThread = 0;

    bool isOver() const { return handled_ >= kHandlersPerStorm; }

    template <class Objects>
    typename Objects::value_type anyOf(const Objects& objects, Dice dice) {
        const std::lock_guard guard(lock_);
        return dice.pickFrom(objects);
    }
    /// The old one goes outside the lock.
    template <class Objects, class Object>
    Object replace(Objects& objects, size_t index, Object object) {
        const std::lock_guard guard(lock_);
        return std::exchange(objects[index], std::move(object));
    }

    /// The handlers of work on that queue call this. See `kGatedQueues` for the work that they may wait for.
    void handle(size_t queue) {
        ++handled_;
        Dice dice(nextSeed_++);
        for (uint32_t next = pending_ < kUsuallyPending ? 2 : dice.below(2); next > 0 && !isOver(); --next) {
            act(queue);
        }
        --pending_;
    }

    /// One that has been replaced stays at the highest value.
    static uint64_t nextValueOf(const NYQSharedEvent& event) {
        const uint64_t value = event.signaledValue();
        return value != UINT64_MAX ? value + 1 : value;
    }
    static void advance(NYQSharedEvent& event) { event.setSignaledValue(nextValueOf(event)); }

    void act(size_t queue) {
        Dice dice(nextSeed_++);
        const Ref<NYQSharedEvent> event = anyOf(events_, dice);
        switch (dice.below(12)) {
            case 0: return advance(*event);
            case 1: {
                // Nobody must go on waiting for an event that is gone.
                const auto old = replace(events_, dice.below(events_.size()), device_.newSharedEvent());
                return old->setSignaledValue(UINT64_MAX);
            }
            case 2: replace(queues_, dice.below(kQueues), device_.newCommandQueue()); return;
            case 3: replace(newerQueues_, dice.below(newerQueues_.size()), device_.newNYQ4CommandQueue()); return;
            case 4: return waitForWorkBehind(queue, dice);
            case 5: return requestPipeline();
            case 6:
            case 7:
            case 8: return commitNewer(dice, *event);
            default: return commitClassic(dice, *event);
        }
    }

    void waitForWorkBehind(size_t queue, Dice& dice) {
        const size_t first = std::max(queue + 1, kGatedQueues);
        if (first < kQueues) {
            const size_t other = dice.between(first, kQueues - 1);
            const Ref<NYQCommandBuffer> commandBuffer = queueAt(other)->commandBuffer();
            commandBuffer->commit();
            commandBuffer->waitUntilCompleted();
        }
    }

    void requestPipeline() {
        ++pending_;
        device_.newComputePipelineStateWithDescriptor(NYQComputePipelineDescriptor(),
                                                      [this](auto, auto) { handle(kFromThread); });
    }

    Ref<NYQCommandQueue> queueAt(size_t index) {
        const std::lock_guard guard(lock_);
        return queues_[index];
    }

    /// Calls the application when its last owner lets go of it, which is the command buffer.
    Ref<NYQBuffer> newBufferOverOwnBytes() {
        constexpr uint64_t kBytes = 16384;
        auto* bytes = static_cast<std::byte*>(std::aligned_alloc(kBytes, kBytes));
        ++pending_;
        return device_.newBufferWithBytesNoCopy({bytes, kBytes}, 0, [this](void* memory, uint64_t) {
            std::free(memory);
            handle(kQueues);
        });
    }

    void commitClassic(Dice& dice, NYQSharedEvent& event) {
        const size_t index = dice.below(kQueues);
        const Ref<NYQCommandBuffer> commandBuffer = queueAt(index)->commandBuffer();
        if (index < kGatedQueues && dice.flip()) {
            commandBuffer->encodeWaitForEvent(&event, nextValueOf(event));
        }
        if (dice.flip()) {
            const auto blit = commandBuffer->blitCommandEncoder();
            blit->fillBuffer(dice.oneIn(4) ? newBufferOverOwnBytes().get() : device_.newBufferWithLength(4096).get(),
                             {0, 64}, 1);
            blit->endEncoding();
        }
        if (dice.flip()) {
            commandBuffer->encodeSignalEvent(&event, nextValueOf(event));
        }
        ++pending_;
        commandBuffer->addCompletedHandler([this, index](NYQCommandBuffer&) { handle(index); });
        commandBuffer->commit();
    }

    void commitNewer(Dice& dice, NYQSharedEvent& event) {
        const Ref<NYQ4CommandQueue> queue = anyOf(newerQueues_, dice);
        if (dice.oneIn(4)) {
            const NYQ4UpdateSparseTextureMappingOperation unmap[] = {{NYQSparseMappingMode::Unmap, {{}, {1, 1, 1}}}};
            queue->updateTextureMappings(sparseTexture_.get(), nullptr, unmap);
        }
        if (dice.oneIn(4)) {
            queue->waitForEvent(&event, nextValueOf(event));
        }
        const Ref<NYQ4CommandBuffer> commandBuffer = device_.newCommandBuffer();
        commandBuffer->beginCommandBufferWithAllocator(device_.newCommandAllocator().get());
        const auto encoder = commandBuffer->computeCommandEncoder();
        encoder->fillBuffer(device_.newBufferWithLength(4096).get(), {0, 64}, 1);
        encoder->endEncoding();
        commandBuffer->endCommandBuffer();
        ++pending_;
        const NYQ4CommitOptions options{{[this] { handle(kFromThread); }}};
        queue->commit(std::array{commandBuffer.get()}, &options);
        if (dice.oneIn(4)) {
            queue->signalEvent(&event, nextValueOf(event));
        }
    }

    NYQDevice& device_;
    std::mutex lock_;
    std::array<Ref<NYQCommandQueue>, kQueues> queues_;
    std::array<Ref<NYQ4CommandQueue>, 3> newerQueues_;
    std::array<Ref<NYQSharedEvent>, 4> events_;
    Ref<NYQTexture> sparseTexture_;
    std::atomic<uint64_t> nextSeed_;
    std::atomic<uint64_t> handled_ = 0;
    std::atomic<uint64_t> pending_ = 0;  ///< Handlers that have yet to run or to return.
};

TEST(HandlerStorm, OnSeveralThreadsCompletesAllWorkAndLeavesNoMemoryBehind) {
    const uint64_t count = numberFromEnvironment("STORM_COUNT", 4);
    const Ref<NYQDevice> device = ZQV::newTestDevice();
    size_t afterTheFirst = 0;
    for (uint64_t storm = 0; storm < count; ++storm) {
        Storm(*device, storm).run();
        const size_t used = allocatedBytes();
        if (storm == 0) {
            afterTheFirst = used;
        }
        // The stocks of the threads fill up in the first storms, and what the allocator keeps wavers by some MiB.
        EXPECT_LT(used, afterTheFirst + 24 * ZQV::MiB) << "after storm " << storm;
    }
}

}  // namespace
}  // namespace nyxel::test
