/*
 * Keeps the queue's entries in pending_ and performs them in order, on the thread that gets to set
 * busy_. The add() methods append under lock_, and begin() performs what is there, unless busy_
 * shows that a thread is at it or that an entry waits. A wait leaves busy_ set and its entry in
 * place, until resume() goes on from there. Queues freed by signals gather in Run::resumed, and
 * finish() works through them after the current queue has stopped.
 */
#include "platform/travik/commands/channel.h"

#include "platform/system/exit.h"
#include "platform/system/log.h"

namespace nyxel {

Ref<TravikChannel> TravikChannel::create(const TravikQueueArgs& args) {
    if (travikControl().shouldFail(TravikFailure::QueueCreation)) {
        return nullptr;
    }
    Ref<sys::WorkQueue> deliveries = sys::WorkQueue::serial("travik.handlers", sys::WorkKind::QueueHandlers);
    return deliveries ? Ref<TravikChannel>::adopt(new TravikChannel(args.flags, std::move(deliveries))) : nullptr;
}

void TravikChannel::addResidencySet(NYQResidencySet* set) {
    const std::lock_guard guard(lock_);
    residencySets_.add(set);
}

void TravikChannel::removeResidencySet(const NYQResidencySet* set) {
    // Declared before the guard and so destroyed after it: if this is the last reference, the set
    // is destroyed without lock_ held.
    Ref<TravikNyxelResidencySet> removed;
    const std::lock_guard guard(lock_);
    removed = residencySets_.remove(set);
}

void TravikChannel::inspect(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args) {
    const TravikControl& control = travikControl();
    if (control.checkSubmissions) {
        TravikCheckSubmission(storage);
    }
    if (control.submissionObservers.empty()) {
        return;
    }
    {
        const std::lock_guard guard(lock_);
        storage.residencySets.add(residencySets_);
    }
    storage.disownPoolBuffers();
    TravikSubmission submission = TravikCopySubmission(storage);
    submission.args = args;
    submission.queueFlags = flags_;

    // Shared by all channels, so that observers see one submission at a time. Recursive, so that
    // an observer can itself submit work on this thread.
    static std::recursive_mutex oneAtATime;
    const std::lock_guard guard(oneAtATime);
    for (const auto& observer : control.submissionObservers) {
        observer(submission);
    }
}

void TravikChannel::add(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args,
                        TravikCompletion completion) noexcept {
    if (!storage.markSubmitted()) {
        travikControl().reportViolation("a command buffer is committed twice");
        return;
    }
    inspect(storage, args);
    // Keeps exit() from destroying objects that are held by globals initialised so far. This runs at the first
    // submission, as most globals have been initialised by then.
    if (static constinit std::atomic<bool> isFirst = true; isFirst && isFirst.exchange(false)) [[unlikely]] {
        sys::leaveObjectsAtExit();
    }
    if (process_ != sys::processNumber()) [[unlikely]] {
        sys::reportFailure("A forked process uses a queue of its parent's. That may never return; make a new device");
    }

    const std::lock_guard guard(lock_);
    const std::span<const TravikSegmentInfo> segments = storage.segments();
    size_t next = 0;
    for (const TravikEventOperation& operation : storage.eventOperations) {
        // With 5 segments and operations at 2 and 2, the first operation gets segments 0 and 1,
        // the second none, and the completion the last three.
        const size_t first = std::exchange(next, operation.segmentsBefore);
        pending_.push_back(
            {.operation = operation, .submission = &storage, .segments = segments.subspan(first, next - first)});
    }
    pending_.push_back(
        {.completion = std::move(completion), .submission = &storage, .segments = segments.subspan(next)});
}

void TravikChannel::add(TravikEventOperation operation) noexcept {
    const std::lock_guard guard(lock_);
    pending_.push_back({.operation = std::move(operation)});
}

void TravikChannel::add(TravikCompletion completion) noexcept {
    const std::lock_guard guard(lock_);
    pending_.push_back({.completion = std::move(completion)});
}

void TravikChannel::begin() noexcept {
    std::unique_lock guard(lock_);
    if (!std::exchange(busy_, true)) {
        Run run{.isDelayed = false};
        work(std::move(guard), run);
        finish(std::move(run));
    }
}

void TravikChannel::resume(std::vector<Ref<TravikChannel>> channels) noexcept {
    const TravikDeallocatorsLater later;
    finish({.resumed = std::move(channels)});
}

bool TravikChannel::mustWait(const Work& work) {
    if (const TravikEventOperation& wait = work.operation; wait.isWait) {
        // The entry is still at next_ after resume(), so it is tested again. Once the value is
        // reached it passes, and perform() does nothing for it.
        if (wait.event->signaledValue() >= wait.value || !wait.event->deferUntil(wait.value, *this)) {
            return false;
        }
        eventWait_.emplace("A command queue", *wait.event, wait.value);
        return true;
    }
    return work.completion.run && travikControl().holdsCompletions() &&
           travikControl().deferUntilRelease([self = Ref(this)] { resume({self}); });
}

void TravikChannel::finish(Run run) {
    run.isDelayed = true;
    // A loop, as recursion could overflow the stack when each queue's signals resume further queues.
    for (size_t next = 0; next < run.resumed.size(); ++next) {
        if (run.left == 0) {
            // The first `next` elements have been moved from. If one queue has 1500 signals,
            // begin() performs 1000, work() appends the queue to `resumed`, and this passes it to
            // the pool, where a new Run does the other 500.
            run.resumed.erase(run.resumed.begin(), run.resumed.begin() + static_cast<ptrdiff_t>(next));
            return sys::WorkQueue::global(sys::WorkKind::QueueHandlers)
                .async([rest = std::move(run.resumed)]() mutable { resume(std::move(rest)); });
        }
        // Moved out, as signals in work() can append to `resumed` and reallocate it. The reference
        // also keeps the channel's mutex alive until it is unlocked.
        const Ref<TravikChannel> channel = std::move(run.resumed[next]);
        channel->work(std::unique_lock(channel->lock_), run);
    }
}

void TravikChannel::work(std::unique_lock<std::mutex> guard, Run& run) {
    eventWait_.reset();
    for (; next_ < pending_.size(); --run.left) {
        if (run.left == 0) {
            run.resumed.emplace_back(this);
            return;
        }
        if (mustWait(pending_[next_])) {
            return;
        }
        {
            // Taken out before unlocking, as add() on another thread may reallocate pending_. It
            // is destroyed before the lock is taken again, so that destructors it causes to run
            // can use this channel.
            Work work = std::move(pending_[next_++]);
            // Erases performed entries once they are at least half of the list, so that few are
            // moved. Of 100 entries, 64 go at once and 36 move up; of 200, the first 100 go.
            if (next_ >= 64 && next_ * 2 >= pending_.size()) {
                pending_.erase(pending_.begin(), pending_.begin() + static_cast<ptrdiff_t>(next_));
                next_ = 0;
            }
            guard.unlock();
            perform(work, run);
        }
        guard.lock();
    }
    pending_.clear();
    next_ = 0;
    // Cleared under the lock that found no entry left, so that begin() for any later entry
    // performs it.
    busy_ = false;
}

void TravikChannel::perform(Work& work, Run& run) {
    // Must come before the completion, which may recycle the storage that the segments refer to.
    if (work.submission && run.isDelayed && travikControl().checkSubmissions) {
        TravikCheckDelayedSubmission(*work.submission, work.segments);
    }
    if (work.completion.run) {
        work.completion.run(*work.completion.target, *this);
    } else if (!work.operation.isWait) {
        work.operation.event->signal(work.operation.value, run.resumed);
    }
}

}  // namespace nyxel
