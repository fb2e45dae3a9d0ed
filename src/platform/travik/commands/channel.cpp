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

void TravikChannel::submit(TravikNyxelCommandBufferStorage& storage, const TravikCommandBufferArgs& args,
                           TravikCompletion completion) {
    if (!storage.markSubmitted()) {
        travikControl().reportViolation("a command buffer is committed twice");
        return;
    }
    inspect(storage, args);

    const Ref self(this);  // A completion may let go of the queue.
    std::unique_lock guard(lock_);
    for (const TravikEventOperation& operation : storage.eventOperations) {
        pending_.push_back({operation, {}});
    }
    pending_.push_back({{}, std::move(completion)});
    run(std::move(guard));
}

void TravikChannel::enqueue(TravikEventOperation operation) {
    const Ref self(this);
    std::unique_lock guard(lock_);
    pending_.push_back({std::move(operation), {}});
    run(std::move(guard));
}

void TravikChannel::enqueue(TravikCompletion completion) {
    const Ref self(this);
    std::unique_lock guard(lock_);
    pending_.push_back({{}, std::move(completion)});
    run(std::move(guard));
}

thread_local const TravikChannel::Completing* TravikChannel::completing_ = nullptr;

bool TravikChannel::isCompletingOnThisThread() const {
    const Completing* each = completing_;
    while (each && each->channel != this) {
        each = each->outer;
    }
    return each != nullptr;
}

std::function<void()> TravikChannel::resumption() {
    return [self = Ref(this)] {
        std::unique_lock guard(self->lock_);
        self->busy_ = false;
        self->run(std::move(guard));
    };
}

bool TravikChannel::mustWait(const Work& work) {
    if (const TravikEventOperation& wait = work.operation; wait.isWait) {
        return wait.event->signaledValue() < wait.value && wait.event->deferUnlessReached(wait.value, resumption());
    }
    return work.completion.run && travikControl().holdsCompletions() && travikControl().deferUntilRelease(resumption());
}

void TravikChannel::run(std::unique_lock<std::mutex> guard) noexcept {
    if (std::exchange(busy_, true)) {
        return;
    }
    size_t due = pending_.size() - next_;
    while (next_ < pending_.size()) {
        if (due-- == 0) {
            // What has been added since could hold the caller for ever, within its locks.
            return sys::WorkQueue::global().async(resumption());
        }
        if (mustWait(pending_[next_])) {
            return;
        }
        {
            const Work work = std::move(pending_[next_++]);
            guard.unlock();
            // A signal can set off another queue's completions on this thread.
            const Completing self{this, completing_};
            completing_ = &self;
            if (work.completion.run) {
                work.completion.run(*work.completion.target);
            } else if (!work.operation.isWait) {
                work.operation.event->setSignaledValue(work.operation.value);
            }
            completing_ = self.outer;
        }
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

}  // namespace nyxel
