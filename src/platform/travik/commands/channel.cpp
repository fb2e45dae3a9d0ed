#include "platform/travik/commands/channel.h"

#include "platform/system/work_queue.h"
#include "platform/travik/commands/sync.h"

namespace nyxel {

Ref<TravikChannel> TravikChannel::create(const TravikQueueArgs& args) {
    if (travikControl().shouldFail(TravikFailure::QueueCreation)) {
        return nullptr;
    }
    return Ref<TravikChannel>::adopt(new TravikChannel(args.flags));
}

void TravikChannel::addResidencySet(NYQResidencySet* set) {
    const std::lock_guard guard(lock_);
    residencySets_.add(set);
}

void TravikChannel::removeResidencySet(const NYQResidencySet* set) {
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

    static std::recursive_mutex oneAtATime;
    const std::lock_guard guard(oneAtATime);
    for (const auto& observer : control.submissionObservers) {
        observer(submission);
    }
}

void TravikChannel::add(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args,
                        TravikCompletion completion) {
    if (!storage.markSubmitted()) {
        travikControl().reportViolation("a command buffer is committed twice");
        return;
    }
    inspect(storage, args);

    const std::lock_guard guard(lock_);
    for (const TravikEventOperation& operation : storage.eventOperations) {
        pending_.push_back({.operation = operation});
    }
    pending_.push_back({.completion = std::move(completion), .submission = &storage});
}

void TravikChannel::add(TravikEventOperation operation) {
    const std::lock_guard guard(lock_);
    pending_.push_back({.operation = std::move(operation)});
}

void TravikChannel::add(TravikCompletion completion) {
    const std::lock_guard guard(lock_);
    pending_.push_back({.completion = std::move(completion)});
}

void TravikChannel::begin() {
    std::unique_lock guard(lock_);
    if (!std::exchange(busy_, true)) {
        run(std::move(guard), Runner::Submitter);
    }
}

bool TravikChannel::mustWait(const Work& work) {
    if (const TravikEventOperation& wait = work.operation; wait.isWait) {
        return wait.event->signaledValue() < wait.value && wait.event->deferUntil(wait.value, *this);
    }
    return work.completion.run && travikControl().holdsCompletions() &&
           travikControl().deferUntilRelease([self = Ref(this)] { self->resume(); });
}

thread_local const TravikChannel::Running* TravikChannel::running_ = nullptr;

bool TravikChannel::isCompletingOnThisThread() const {
    const Running* each = running_;
    while (each && each->channel != this) {
        each = each->outer;
    }
    return each != nullptr;
}

void TravikChannel::run(std::unique_lock<std::mutex> guard, Runner runner) noexcept {
    // Where this thread has to run the other channels that a signal sets off, too, it comes to them afterwards.
    const sys::WorkSubmission submission;
    Turn turn = beginTurn(runner, runner != Runner::WorkQueue && running_);
    // Whoever a signal resumes comes first, as in a call. But more queues can wait for one another than a thread's
    // stack has room for calls.
    std::vector<Turn> interrupted;
    for (;;) {
        if (Ref<TravikChannel> resumed = turn.channel->work(std::move(guard), turn)) {
            interrupted.push_back(std::move(turn));
            guard = std::unique_lock(resumed->lock_);
            turn = resumed->beginTurn(Runner::Signaller, true);
            turn.resumed = std::move(resumed);
        } else if (!interrupted.empty()) {
            turn = std::move(interrupted.back());
            interrupted.pop_back();
            guard = std::unique_lock(turn.channel->lock_);
        } else {
            return;
        }
    }
}

TravikChannel::Turn TravikChannel::beginTurn(Runner runner, bool isInsideAnother) {
    return {this, runner, runner == Runner::WorkQueue ? SIZE_MAX : pending_.size() - next_, isInsideAnother};
}

Ref<TravikChannel> TravikChannel::work(std::unique_lock<std::mutex> guard, Turn& turn) {
    while (next_ < pending_.size()) {
        // What a handler sets off is for another thread: the handler may wait for it.
        const bool mayBeAwaited = turn.isInsideAnother || sys::WorkSubmission::hasLeftWork();
        if (turn.due == 0 || (mayBeAwaited && pending_[next_].completion.run)) {
            guard.unlock();
            sys::WorkQueue::global().async(
                [self = Ref(this)] { self->run(std::unique_lock(self->lock_), Runner::WorkQueue); });
            return nullptr;
        }
        if (mustWait(pending_[next_])) {
            return nullptr;
        }
        --turn.due;
        Work work = std::move(pending_[next_++]);
        if (next_ >= 64 && next_ * 2 >= pending_.size()) {
            pending_.erase(pending_.begin(), pending_.begin() + static_cast<ptrdiff_t>(next_));
            next_ = 0;
        }
        guard.unlock();
        if (work.submission && turn.runner != Runner::Submitter && travikControl().checkSubmissions) {
            TravikCheckDelayedSubmission(*work.submission);
        }
        if (Ref<TravikChannel> resumed = perform(work)) {
            return resumed;
        }
        guard.lock();
    }
    pending_.clear();
    next_ = 0;
    busy_ = false;
    return nullptr;
}

Ref<TravikChannel> TravikChannel::perform(Work& work) const {
    const Running self{this, running_};
    running_ = &self;
    Ref<TravikChannel> resumed;
    if (work.completion.run) {
        const sys::WorkSubmission::Suspension suspension;
        work.completion.run(*work.completion.target);
    } else if (!work.operation.isWait) {
        resumed = work.operation.event->signal(work.operation.value);
    }
    work = {};  // Whatever this lets go of may call the application too.
    running_ = self.outer;
    return resumed;
}

}  // namespace nyxel
