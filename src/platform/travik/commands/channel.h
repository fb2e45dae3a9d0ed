// A kernel queue. There is no GPU behind it, so work completes as soon as nothing ahead of it waits, on whichever
// thread submits, signals or releases it. The application's handlers follow on the driver's threads.
#pragma once

#include "platform/system/fork.h"
#include "platform/system/work_queue.h"
#include "platform/travik/commands/submission.h"
#include "platform/travik/commands/sync.h"

#include <mutex>
#include <optional>

namespace nyxel {

/// How the kernel is asked for a queue.
struct TravikQueueArgs {
    uint8_t reserved[1032]{};
    uint64_t flags = 0;
};
static_assert(sizeof(TravikQueueArgs) == 1040);

class TravikChannel;

/// A call that keeps its target alive, and takes no allocation to store. It does the driver's own part only, and leaves
/// what calls the application to TravikChannel::deliver().
struct TravikCompletion {
    Hold owner{};  ///< What the target needs to outlive it, if it does not hold that itself.
    Ref<NYQObject> target{};
    void (*run)(NYQObject& target, TravikChannel& channel) = nullptr;
};

/// Thread-safe.
class TravikChannel final : public NYQObject {
public:
    /// Empty when the kernel refuses.
    static Ref<TravikChannel> create(const TravikQueueArgs& args);

    uint64_t flags() const { return flags_; }

    void addResidencySet(NYQResidencySet* set);
    void removeResidencySet(const NYQResidencySet* set);

    // Work takes its place when it is added, which may be under the caller's locks, and begins with begin(), which
    // comes without locks. Another thread may complete it as soon as it is added, and a handler then lets go of all
    // that the caller does not hold. So the caller holds the channel, and before that has a TravikDeallocatorsLater.
    // Others' work would stand still behind half of it, so nothing of this throws.

    /// The storage must stay as it is until `completion` runs.
    void add(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args,
             TravikCompletion completion) noexcept;
    void add(TravikEventOperation operation) noexcept;
    void add(TravikCompletion completion) noexcept;
    void begin() noexcept;

    /// Goes on with channels that have waited, and with those that their signals resume.
    static void resume(std::vector<Ref<TravikChannel>> channels) noexcept;

    /// Calls the application on a thread of the driver's, one call after the other. The GPU does not wait for that.
    void deliver(sys::Task call) { deliveries_->async(std::move(call)); }
    bool isDeliveringOnThisThread() const { return deliveries_->isCurrent(); }

private:
    /// An operation on an event, or a completion.
    struct Work {
        TravikEventOperation operation{};
        TravikCompletion completion{};
        const TravikNyxelCommandBufferStorage* submission =
            nullptr;                                    ///< The command buffer that it belongs to, if any.
        std::span<const TravikSegmentInfo> segments{};  ///< What of that runs before.
    };
    /// What one thread does in one go. The rest is for another, as others may add more all the time.
    struct Run {
        std::vector<Ref<TravikChannel>> resumed{};
        bool isDelayed = true;  ///< What runs may have been submitted long ago.
        size_t left = 1000;
    };

    TravikChannel(uint64_t flags, Ref<sys::WorkQueue> deliveries) : flags_(flags), deliveries_(std::move(deliveries)) {}

    void inspect(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args);
    bool mustWait(const Work& work);
    /// Performs what is pending, until the list ends or must wait.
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
    /// Somebody sees to the pending list: a thread, or what its head waits for.
    bool busy_ = false;
    /// While the GPU has stopped for an event.
    std::optional<TravikEventWait> eventWait_;
};

}  // namespace nyxel
