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

    /// The storage must stay as it is until `completion` runs. Adds all of its work, or nothing if it throws.
    void add(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args,
             TravikCompletion completion);
    void add(TravikEventOperation operation);
    void add(TravikCompletion completion);
    void begin();

    /// Goes on with channels that have waited, and with those that their signals resume.
    static void resume(TravikChannelList channels);

    /// Calls the application on a thread of the driver's, one call after the other. The GPU does not wait for that.
    void deliver(sys::Task call) { deliveries_->async(std::move(call)); }
    bool isDeliveringOnThisThread() const { return deliveries_->isCurrent(); }

private:
    friend class TravikChannelList;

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
        static constexpr size_t kMost = 1000;

        TravikChannelList resumed{};
        bool isDelayed = true;  ///< What runs may have been submitted long ago.
        size_t left = kMost;
    };
    struct Rest;

    TravikChannel(uint64_t flags, Ref<sys::WorkQueue> deliveries) : flags_(flags), deliveries_(std::move(deliveries)) {}

    void inspect(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args);
    bool mustWait(const Work& work);

    // From here on nothing needs memory. The host may have none left, and whoever signals or commits does it for
    // others.

    /// Performs what is pending, until the list ends or must wait.
    void work(std::unique_lock<std::mutex> guard, Run& run) noexcept;
    void perform(Work& work, Run& run);
    static void finish(Run run);

    const uint64_t flags_;
    const uint32_t process_ = sys::processNumber();
    const Ref<sys::WorkQueue> deliveries_;
    std::mutex lock_;
    TravikNyxelResidencySetList residencySets_;
    std::vector<Work> pending_;
    size_t next_ = 0;
    uint64_t submissions_ = 0;
    /// Somebody sees to the pending list: a thread, or what its head waits for.
    bool busy_ = false;
    /// While the GPU has stopped for an event.
    std::optional<TravikEventWait> eventWait_;

    // While it is in a list.
    Ref<TravikChannel> nextInList_;
    uint64_t awaitedValue_ = 0;
};

}  // namespace nyxel
