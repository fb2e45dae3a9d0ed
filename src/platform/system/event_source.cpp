/*
 * Connects posted events to handlers that run on work queues. Each source wraps its function in an
 * EventHandler and subscribes it to a named topic. A post stores the state, then delivers it to
 * the topic's listeners one after another, waiting for each. A source's destructor first
 * unsubscribes the handler and then, in the base class, cancels it, so a post that copied the
 * listeners earlier can no longer call it.
 */
#include "platform/system/event_source.h"

#include "platform/system/fault.h"
#include "platform/system/fork.h"

#include <map>

namespace nyxel::sys {
namespace {

constexpr char kMemoryPressureTopic[] = "system.memory-pressure";

/// For memory pressure and each system notification: the event handlers that listen for it and the value posted last.
class Topics {
public:
    static Topics& shared() { return onlyOne<Topics>(); }

    void subscribe(const std::string& name, const Ref<EventHandler>& handler) {
        const std::lock_guard guard(mutex_);
        topics_[name].listeners.push_back(handler);
    }

    void unsubscribe(const std::string& name, const Ref<EventHandler>& handler) {
        const std::lock_guard guard(mutex_);
        std::erase(topics_[name].listeners, handler);
    }

    uint64_t state(const std::string& name) {
        const std::lock_guard guard(mutex_);
        // Creates the topic if the name is new, so a state that was never posted reads as 0.
        return topics_[name].state;
    }

    void post(const std::string& name, uint64_t state) {
        std::unique_lock guard(mutex_);
        topics_[name].state = state;
        // Copied so that the handlers run without the lock: one that reads a state, subscribes or
        // unsubscribes would otherwise deadlock with this thread. The copied references also keep
        // each EventHandler alive if its source is destroyed meanwhile.
        const std::vector<Ref<EventHandler>> listeners = topics_[name].listeners;
        guard.unlock();
        for (const Ref<EventHandler>& listener : listeners) {
            listener->deliver(state);
        }
    }

private:
    struct Topic {
        uint64_t state = 0;
        std::vector<Ref<EventHandler>> listeners;
    };

    ProcessLock<std::mutex> mutex_;
    std::map<std::string, Topic> topics_;

    /// A forked process drops its parent's event handlers without destroying them, as they use the parent's objects.
    const InForkedProcess inForkedProcess_{[] {
        // Replaces only the listeners, so the child still reads the states posted before the fork.
        for (auto& [name, topic] : shared().topics_) {
            std::construct_at(&topic.listeners);
        }
    }};
};

}  // namespace

EventHandler::EventHandler(Ref<WorkQueue> queue, std::function<void(uint64_t)> function)
    : queue_(std::move(queue)), function_(std::move(function)) {}

Ref<EventHandler> EventHandler::withoutValue(Ref<WorkQueue> queue, std::function<void()> function) {
    return makeRef<EventHandler>(std::move(queue), [function = std::move(function)](uint64_t) { function(); });
}

void EventHandler::invoke(uint64_t value) {
    // Checked when the call's turn comes, not when it is submitted, so cancel() also stops calls
    // that still wait in the queue.
    if (!cancelled_) {
        function_(value);
    }
}

void EventHandler::deliver(uint64_t value) {
    queue_->sync([&] { invoke(value); });
}

void EventHandler::deliverSoon() {
    // The captured reference keeps this object alive until the queue has run the call.
    queue_->async([self = Ref(this)] { self->invoke(0); });
}

void EventHandler::cancel() {
    // Set before the wait: the empty task runs after a handler that is under way, and any later
    // call sees the flag. On the queue itself, there is no other thread to wait for.
    cancelled_ = true;
    if (!queue_->isCurrent()) {
        queue_->sync([] {});
    }
}

MemoryPressureSource::MemoryPressureSource(Ref<WorkQueue> queue, std::function<void(MemoryPressure)> handler)
    : EventSource(makeRef<EventHandler>(std::move(queue), [handler = std::move(handler)](uint64_t level) {
          handler(static_cast<MemoryPressure>(level));
      })) {
    Topics::shared().subscribe(kMemoryPressureTopic, handler_);
}

MemoryPressureSource::~MemoryPressureSource() {
    Topics::shared().unsubscribe(kMemoryPressureTopic, handler_);
}

void postMemoryPressure(MemoryPressure level) {
    Topics::shared().post(kMemoryPressureTopic, static_cast<uint64_t>(level));
}

NotificationSource::NotificationSource(std::string name, Ref<WorkQueue> queue, std::function<void()> handler)
    : EventSource(EventHandler::withoutValue(std::move(queue), std::move(handler))), name_(std::move(name)) {
    Topics::shared().subscribe(name_, handler_);
}

NotificationSource::~NotificationSource() {
    Topics::shared().unsubscribe(name_, handler_);
}

std::optional<uint64_t> NotificationSource::state() const {
    if (systemFaults().notificationStateRead.fires()) {
        return std::nullopt;
    }
    return Topics::shared().state(name_);
}

void postNotification(std::string_view name, uint64_t state) {
    Topics::shared().post(std::string(name), state);
}

}  // namespace nyxel::sys
