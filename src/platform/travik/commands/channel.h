// A kernel queue. There is no GPU behind it, so work completes as soon as nothing ahead of it waits: on the
// submitting thread, or on the one that signals the event or releases the completions.
#pragma once

#include "platform/travik/commands/submission.h"

#include <mutex>

namespace nyxel {

/// How the kernel is asked for a queue.
struct TravikQueueArgs {
    uint8_t reserved[1032]{};
    uint64_t flags = 0;
};
static_assert(sizeof(TravikQueueArgs) == 1040);

/// A call that keeps its target alive, and takes no allocation to store.
struct TravikCompletion {
    Ref<NYQObject> owner{};  ///< What the target needs to outlive it, if it does not hold that itself.
    Ref<NYQObject> target{};
    void (*run)(NYQObject& target) = nullptr;
};

/// Thread-safe.
class TravikChannel final : public NYQObject {
public:
    /// Empty when the kernel refuses.
    static Ref<TravikChannel> create(const TravikQueueArgs& args);

    uint64_t flags() const { return flags_; }

    void addResidencySet(NYQResidencySet* set);
    void removeResidencySet(const NYQResidencySet* set);

    /// The storage must stay as it is until `completion` runs.
    void submit(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args,
                TravikCompletion completion);
    void enqueue(TravikEventOperation operation);
    void enqueue(TravikCompletion completion);

    /// True within a completion, or in what one has set off: no later work of the channel completes before it returns.
    bool isCompletingOnThisThread() const;

private:
    /// The completions that a thread is in, innermost first.
    struct Completing {
        const TravikChannel* channel;
        const Completing* outer;
    };
    static thread_local const Completing* completing_;

    /// One of the two is set.
    struct Work {
        TravikEventOperation operation;
        TravikCompletion completion;
    };

    explicit TravikChannel(uint64_t flags) : flags_(flags) {}

    void inspect(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args);
    /// Goes on with the pending list, for the thread that had stopped.
    std::function<void()> resumption();
    bool mustWait(const Work& work);
    /// An exception of an application's handler ends the process where it arises.
    void run(std::unique_lock<std::mutex> guard) noexcept;

    const uint64_t flags_;
    std::mutex lock_;
    TravikNyxelResidencySetList residencySets_;
    std::vector<Work> pending_;
    size_t next_ = 0;
    /// One thread works through the pending list at a time, and none while its head waits.
    bool busy_ = false;
};

}  // namespace nyxel
