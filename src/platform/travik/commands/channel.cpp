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
    const auto resumeLater = [this] { return [self = Ref(this)] { self->resume(Runner::Signaller); }; };
    if (const TravikEventOperation& wait = work.operation; wait.isWait) {
        return wait.event->signaledValue() < wait.value && wait.event->deferUntil(wait.value, resumeLater());
    }
    return work.completion.run && travikControl().holdsCompletions() &&
           travikControl().deferUntilRelease(resumeLater());
}

thread_local const TravikChannel* TravikChannel::running_ = nullptr;

void TravikChannel::run(std::unique_lock<std::mutex> guard, Runner runner) noexcept {
    // A caller does not stay for what others add, or it might never return. And what a handler sets off is for another
    // thread: the handler may wait for it.
    const bool isInsideAnother = running_ != nullptr;
    size_t due = runner == Runner::WorkQueue ? SIZE_MAX : pending_.size() - next_;
    for (; next_ < pending_.size(); --due) {
        if (due == 0 || (isInsideAnother && pending_[next_].completion.run)) {
            guard.unlock();
            return sys::WorkQueue::global().async([self = Ref(this)] { self->resume(Runner::WorkQueue); });
        }
        if (mustWait(pending_[next_])) {
            return;
        }
        Work work = std::move(pending_[next_++]);
        guard.unlock();
        if (work.submission && runner != Runner::Submitter && travikControl().checkSubmissions) {
            TravikCheckDelayedSubmission(*work.submission);
        }
        perform(work);
        guard.lock();
        if (next_ >= 64 && next_ * 2 >= pending_.size()) {
            pending_.erase(pending_.begin(), pending_.begin() + static_cast<ptrdiff_t>(next_));
            next_ = 0;
        }
    }
    pending_.clear();
    next_ = 0;
    busy_ = false;
}

void TravikChannel::perform(Work& work) const {
    const TravikChannel* const outer = std::exchange(running_, this);
    if (work.completion.run) {
        work.completion.run(*work.completion.target);
    } else if (!work.operation.isWait) {
        work.operation.event->setSignaledValue(work.operation.value);
    }
    work = {};  // Whatever this lets go of may call the application too.
    running_ = outer;
}

}  // namespace nyxel
