#include "platform/system/clock.h"

#include "platform/system/event_source.h"
#include "platform/system/fork.h"
#include "platform/system/log.h"

#include <algorithm>
#include <memory>

namespace nyxel::sys {
namespace {

// Not 1/1, so that tests find code that takes ticks for nanoseconds.
constexpr TimebaseInfo kTimebase{40, 3};

/// The time and the armed timers. A thread fires the timers or, if there is a manual clock, advance() does.
class Clock {
public:
    static Clock& shared() { return onlyOne<Clock>(); }

    Duration now() const { return manual_ ? manualTime_.load() : steadyTime() + lead_.load(); }
    Duration wallTime() const { return now() + wallOffset_; }

    void arm(const Ref<EventHandler>& handler, Duration delay, Duration interval) {
        const std::lock_guard guard(mutex_);
        remove(handler);
        alarms_.push_back({handler, now() + delay, interval});
        threadStarted_ = threadStarted_ || startThread([] { shared().fireInRealTime(); });
        changed_.notify_one();
    }

    void disarm(const Ref<EventHandler>& handler) {
        const std::lock_guard guard(mutex_);
        remove(handler);
    }

    void stop() {
        const std::lock_guard guard(mutex_);
        if (manual_) {
            crash("there is a manual clock already");
        }
        manualTime_ = now();
        manual_ = true;
    }

    void resume() {
        const std::lock_guard guard(mutex_);
        lead_ = manualTime_.load() - steadyTime();
        manual_ = false;
        changed_.notify_one();
    }

    void advance(Duration duration) {
        std::unique_lock<std::mutex> guard(mutex_);
        const Duration end = now() + duration;
        for (auto next = earliest(); next != alarms_.end() && next->deadline <= end; next = earliest()) {
            manualTime_ = std::max(now(), next->deadline);
            const Ref<EventHandler> handler = expire(next);
            guard.unlock();
            handler->deliver(0);
            guard.lock();
        }
        manualTime_ = end;
    }

private:
    struct Alarm {
        Ref<EventHandler> handler;
        Duration deadline;
        Duration interval;
    };
    using AlarmIterator = std::vector<Alarm>::iterator;

    /// Resets the clock in a forked process, which has no timer thread yet. The armed timers belong to its parent.
    void beginAnew() {
        std::ranges::for_each(alarms_, [](Alarm& parents) { std::construct_at(&parents); });
        alarms_.clear();
        std::construct_at(&changed_);
        threadStarted_ = false;
    }

    static Duration steadyTime() { return std::chrono::steady_clock::now().time_since_epoch(); }

    AlarmIterator earliest() { return std::ranges::min_element(alarms_, {}, &Alarm::deadline); }

    void remove(const Ref<EventHandler>& handler) {
        std::erase_if(alarms_, [&](const Alarm& alarm) { return alarm.handler == handler; });
    }

    /// Returns a due alarm's handler, and moves the alarm to its next deadline, or removes it if it does not repeat.
    Ref<EventHandler> expire(AlarmIterator alarm) {
        Ref<EventHandler> handler = alarm->handler;
        if (alarm->interval == Duration::zero() || handler->cancelled()) {
            alarms_.erase(alarm);
        } else {
            alarm->deadline += ((now() - alarm->deadline) / alarm->interval + 1) * alarm->interval;
        }
        return handler;
    }

    [[noreturn]] void fireInRealTime() {
        std::unique_lock<std::mutex> guard(mutex_);
        for (;;) {
            const auto next = earliest();
            if (manual_ || next == alarms_.end()) {
                changed_.wait(guard);
            } else if (const Duration left = next->deadline - now(); left > Duration::zero()) {
                changed_.wait_for(guard, left);
            } else {
                const Ref<EventHandler> handler = expire(next);
                guard.unlock();
                handler->deliverSoon();
                guard.lock();
            }
        }
    }

    const Duration wallOffset_ = std::chrono::system_clock::now().time_since_epoch() - steadyTime();
    std::atomic<bool> manual_{false};
    std::atomic<Duration> manualTime_{};
    std::atomic<Duration> lead_{};  ///< How far manual clocks have advanced the time beyond the steady clock.

    ProcessLock<std::mutex> mutex_;
    std::condition_variable changed_;
    std::vector<Alarm> alarms_;  ///< At most one for each timer.
    bool threadStarted_ = false;

    const InForkedProcess inForkedProcess_{[] { shared().beginAnew(); }};
};

}  // namespace

TimebaseInfo timebaseInfo() {
    return kTimebase;
}

uint64_t monotonicTicks() {
    return static_cast<uint64_t>(monotonicTime().count()) * kTimebase.denom / kTimebase.numer;
}

Duration monotonicTime() {
    return Clock::shared().now();
}

uint64_t wallTimeMicroseconds() {
    return std::chrono::duration_cast<std::chrono::microseconds>(Clock::shared().wallTime()).count();
}

ManualClock::ManualClock() {
    Clock::shared().stop();
}

ManualClock::~ManualClock() {
    Clock::shared().resume();
}

void ManualClock::advance(Duration duration) {
    Clock::shared().advance(duration);
}

Timer::Timer(Ref<WorkQueue> queue, std::function<void()> handler)
    : EventSource(EventHandler::withoutValue(std::move(queue), std::move(handler))) {}

Timer::~Timer() {
    // Cancel before disarming, as a handler that is still running may schedule the timer again.
    cancel();
    disarm();
}

void Timer::schedule(Duration delay, Duration interval) {
    Clock::shared().arm(handler_, delay, interval);
}

void Timer::disarm() {
    Clock::shared().disarm(handler_);
}

}  // namespace nyxel::sys
