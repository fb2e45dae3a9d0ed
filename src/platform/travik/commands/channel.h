// A queue of the simulated kernel-mode driver. There is no GPU, so work completes at once, on the thread that submits
// it. Work behind a wait completes on the thread that ends the wait. The application's handlers run on the driver's
// threads.
#pragma once

#include "platform/system/fork.h"
#include "platform/system/work_queue.h"
#include "platform/travik/commands/submission.h"
#include "platform/travik/commands/sync.h"

#include <mutex>
#include <optional>

namespace nyxel {

/// The kernel's arguments for creating a queue.
struct TravikQueueArgs {
    uint8_t reserved[1032]{};
    uint64_t flags = 0;
};
static_assert(sizeof(TravikQueueArgs) == 1040);

class TravikChannel;

/// Called when a queue's earlier work has completed. Must call the application only through TravikChannel::deliver().
struct TravikCompletion {
    Hold owner{};  ///< Keeps something alive that `target` needs, such as the device.
    Ref<NYQObject> target{};
    void (*run)(NYQObject& target, TravikChannel& channel) = nullptr;
};

/// Thread-safe.
class TravikChannel final : public NYQObject {
public:
    /// Returns an empty Ref if the kernel refuses.
    static Ref<TravikChannel> create(const TravikQueueArgs& args);

    uint64_t flags() const { return flags_; }

    void addResidencySet(NYQResidencySet* set);
    void removeResidencySet(const NYQResidencySet* set);

    // To submit work, hold a reference to the channel, create a TravikDeallocatorsLater, add() the work, and call
    // begin() without locks. Another thread may complete the work as soon as it is added, and handlers may then release
    // any object to which the caller holds no reference.
    // These methods must not throw: half-added work would block this queue, and all queues that wait for its signals.

    /// `storage` must not change until `completion` runs.
    void add(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args,
             TravikCompletion completion) noexcept;
    void add(TravikEventOperation operation) noexcept;
    void add(TravikCompletion completion) noexcept;
    void begin() noexcept;

    /// Continues queues whose wait for an event is over. If they signal further events, also continues the queues that
    /// wait for these events.
    static void resume(std::vector<Ref<TravikChannel>> channels) noexcept;

    /// Runs `call`, which may call the application, on one of the driver's threads. Calls run one after the other, and
    /// the queue's work doesn't wait for them.
    void deliver(sys::Task call) { deliveries_->async(std::move(call)); }
    bool isDeliveringOnThisThread() const { return deliveries_->isCurrent(); }

private:
    /// An entry of the queue: a wait for an event, a signal to one, or the call of a completion function.
    struct Work {
        TravikEventOperation operation{};
        TravikCompletion completion{};
        const TravikNyxelCommandBufferStorage* submission = nullptr;
        /// The commands of `submission` between its previous wait or signal, if any, and this entry.
        std::span<const TravikSegmentInfo> segments{};
    };
    /// What one thread performs: at most 1000 operations, so that it returns even if others keep adding work.
    struct Run {
        std::vector<Ref<TravikChannel>> resumed{};
        /// Whether the work may have waited since submission. If so, it is checked for resources released meanwhile.
        bool isDelayed = true;
        size_t left = 1000;
    };

    TravikChannel(uint64_t flags, Ref<sys::WorkQueue> deliveries) : flags_(flags), deliveries_(std::move(deliveries)) {}

    void inspect(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args);
    bool mustWait(const Work& work);
    /// Performs pending work until it must wait, or `run` has reached its limit. `guard` holds `lock_`.
    void work(std::unique_lock<std::mutex> guard, Run& run);
    void perform(Work& work, Run& run);
    static void finish(Run run);

    const uint64_t flags_;
    const uint32_t process_ = sys::processNumber();
    const Ref<sys::WorkQueue> deliveries_;
    std::mutex lock_;
    TravikNyxelResidencySetList residencySets_;
    std::vector<Work> pending_;
    size_t next_ = 0;
    /// Whether a thread performs the pending work, or the next entry of the queue must wait.
    bool busy_ = false;
    std::optional<TravikEventWait> eventWait_;
};

}  // namespace nyxel
