// A queue of the simulated kernel-mode driver. There is no GPU, so work completes as soon as nothing before it waits,
// on the thread that submits it or ends the wait. The application's handlers run on the driver's threads.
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

/// Called once a queue's earlier work has completed. Must call the application only through TravikChannel::deliver().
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

    // To submit work, hold the channel, create a TravikDeallocatorsLater, add() the work, and call begin() without
    // locks. Other threads may complete work once it is added, and handlers then release what the caller doesn't hold.
    // Nothing here may throw, as half-added work would block the queue, and others that wait for its signals.

    /// `storage` must not change until `completion` runs.
    void add(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args,
             TravikCompletion completion) noexcept;
    void add(TravikEventOperation operation) noexcept;
    void add(TravikCompletion completion) noexcept;
    void begin() noexcept;

    /// Continues queues that needn't wait for an event any more, and then those that wait for their signals.
    static void resume(std::vector<Ref<TravikChannel>> channels) noexcept;

    /// Calls the application on one of the driver's threads, one call after the other. The GPU doesn't wait for it.
    void deliver(sys::Task call) { deliveries_->async(std::move(call)); }
    bool isDeliveringOnThisThread() const { return deliveries_->isCurrent(); }

private:
    /// An entry of the queue: a wait for an event, a signal to one, or the call of a completion function.
    struct Work {
        TravikEventOperation operation{};
        TravikCompletion completion{};
        const TravikNyxelCommandBufferStorage* submission = nullptr;
        /// The commands of `submission` between its previous Work and this one.
        std::span<const TravikSegmentInfo> segments{};
    };
    /// What one thread performs: at most 1000 operations, so that it returns even if others keep adding work.
    struct Run {
        std::vector<Ref<TravikChannel>> resumed{};
        /// Whether the work may have waited since its submission. Checks then look for resources released meanwhile.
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
    /// Whether a thread performs the pending work, or its first item waits for an event.
    bool busy_ = false;
    std::optional<TravikEventWait> eventWait_;
};

}  // namespace nyxel
