// A queue of the kernel-mode driver. Without a GPU, work completes as soon as nothing before it waits, on the thread
// that submits, signals or releases it. The application's handlers run on the driver's threads.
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

/// A call that keeps its target alive and needs no allocation. Only TravikChannel::deliver() may call the application.
struct TravikCompletion {
    Hold owner{};  ///< Keeps alive what the target needs, unless the target does so itself.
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

    // To submit work, add it, which is allowed under the caller's locks, and then call begin() without locks. Once it
    // is added, any thread may complete it, and handlers may then release everything that the caller doesn't hold. So
    // hold the channel, and create a TravikDeallocatorsLater first. Nothing here throws, as half-added work would block
    // others.

    /// `storage` must not change until `completion` runs.
    void add(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args,
             TravikCompletion completion) noexcept;
    void add(TravikEventOperation operation) noexcept;
    void add(TravikCompletion completion) noexcept;
    void begin() noexcept;

    /// Continues channels that have waited, and those that their signals resume.
    static void resume(std::vector<Ref<TravikChannel>> channels) noexcept;

    /// Calls the application on one of the driver's threads, one call after the other. The GPU doesn't wait for it.
    void deliver(sys::Task call) { deliveries_->async(std::move(call)); }
    bool isDeliveringOnThisThread() const { return deliveries_->isCurrent(); }

private:
    /// An operation on an event, or a completion.
    struct Work {
        TravikEventOperation operation{};
        TravikCompletion completion{};
        /// The command buffer to which this work belongs, if any.
        const TravikNyxelCommandBufferStorage* submission = nullptr;
        std::span<const TravikSegmentInfo> segments{};  ///< The submission's segments that run before this work.
    };
    /// What one thread performs of the pending work. After 1000 operations, it leaves the rest to another thread, as
    /// more may be added all the time.
    struct Run {
        std::vector<Ref<TravikChannel>> resumed{};
        bool isDelayed = true;  ///< Whether the work may have been submitted long ago.
        size_t left = 1000;
    };

    TravikChannel(uint64_t flags, Ref<sys::WorkQueue> deliveries) : flags_(flags), deliveries_(std::move(deliveries)) {}

    void inspect(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args);
    bool mustWait(const Work& work);
    /// Performs pending work until there is none or it must wait.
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
    /// Set while the queue waits for an event.
    std::optional<TravikEventWait> eventWait_;
};

}  // namespace nyxel
