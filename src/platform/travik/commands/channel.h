// A kernel queue. There is no GPU behind it, so work completes as soon as nothing ahead of it waits. The thread that
// submits, signals or releases completes what is pending by then, and the global work queue does the rest.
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
    Hold owner{};  ///< What the target needs to outlive it, if it does not hold that itself.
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

    // Work takes its place when it is added, which may be under the caller's locks, and begins with begin(). That comes
    // without locks, and last: it runs handlers of the application's, which may call anything and let go of anything.
    // The caller therefore holds the channel from the first add() to the end of begin().

    /// The storage must stay as it is until `completion` runs.
    void add(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args,
             TravikCompletion completion);
    void add(TravikEventOperation operation);
    void add(TravikCompletion completion);
    void begin();

    /// Goes on after a wait.
    void resume() { run(std::unique_lock(lock_), Runner::Signaller); }

    /// True within a completion. No later work of the channel completes before that returns.
    bool isCompletingOnThisThread() const;

private:
    /// An operation on an event, or a completion.
    struct Work {
        TravikEventOperation operation{};
        TravikCompletion completion{};
        const TravikNyxelCommandBufferStorage* submission = nullptr;  ///< What completes, if it is a command buffer.
    };
    enum class Runner { Submitter, Signaller, WorkQueue };
    /// A thread's work on the pending list of one channel.
    struct Turn {
        TravikChannel* channel;
        Runner runner;
        size_t due = 0;  ///< A caller does not stay for what others add, or it might never return.
        bool isInsideAnother = false;
        Ref<TravikChannel> resumed{};  ///< Keeps the channel, if a signal has resumed it. Else the caller does.
    };

    /// A channel whose pending list the thread is working through. Where the host gives no other thread, this one may
    /// come to further channels within a handler.
    struct Running {
        const TravikChannel* channel;
        const Running* outer;
    };
    static thread_local const Running* running_;

    explicit TravikChannel(uint64_t flags) : flags_(flags) {}

    void inspect(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args);
    bool mustWait(const Work& work);
    /// Goes on with the pending list where it has stopped, and with those of the channels that its signals set off. An
    /// exception of a handler's ends the process where it arises.
    void run(std::unique_lock<std::mutex> guard, Runner runner) noexcept;
    Turn beginTurn(Runner runner, bool isInsideAnother);
    /// Until the list ends or must wait, or until a signal resumes another channel, which is the result.
    Ref<TravikChannel> work(std::unique_lock<std::mutex> guard, Turn& turn);
    Ref<TravikChannel> perform(Work& work) const;

    const uint64_t flags_;
    std::mutex lock_;
    TravikNyxelResidencySetList residencySets_;
    std::vector<Work> pending_;
    size_t next_ = 0;
    /// Somebody sees to the pending list: a thread, or what its head waits for.
    bool busy_ = false;
};

}  // namespace nyxel
