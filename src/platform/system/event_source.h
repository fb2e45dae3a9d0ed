// Events that the operating system delivers on a serial work queue: timers, memory pressure and system notifications.
#pragma once

#include "platform/system/clock.h"
#include "platform/system/work_queue.h"

#include <functional>
#include <optional>
#include <string_view>

namespace nyxel::sys {

/// The handler of an event source, and the queue on which it runs.
class EventHandler final : public NYQObject {
public:
    EventHandler(Ref<WorkQueue> queue, std::function<void(uint64_t)> function);
    static Ref<EventHandler> withoutValue(Ref<WorkQueue> queue, std::function<void()> function);

    /// Runs the handler on its queue, unless it was cancelled, and waits for it.
    void deliver(uint64_t value);
    /// Submits the handler to its queue with the value 0, and returns at once.
    void deliverSoon();
    void cancel();
    bool cancelled() const { return cancelled_; }

private:
    void invoke(uint64_t value);

    const Ref<WorkQueue> queue_;
    const std::function<void(uint64_t)> function_;
    std::atomic<bool> cancelled_{false};
};

class EventSource {
public:
    EventSource(const EventSource&) = delete;
    EventSource& operator=(const EventSource&) = delete;

    /// Keeps the handler from being called again. If it is running on another thread, waits until it returns.
    void cancel() { handler_->cancel(); }

protected:
    explicit EventSource(Ref<EventHandler> handler) : handler_(std::move(handler)) {}
    ~EventSource() { cancel(); }

    const Ref<EventHandler> handler_;
};

/// Disarmed until schedule() is called.
class Timer : public EventSource {
public:
    Timer(Ref<WorkQueue> queue, std::function<void()> handler);
    ~Timer();

    /// Fires after `delay`, and then repeatedly if `interval` is not zero. Replaces any earlier schedule.
    void schedule(Duration delay, Duration interval = {});
    void disarm();
};

enum class MemoryPressure : uint32_t { Warning = 2, Critical = 4 };

class MemoryPressureSource : public EventSource {
public:
    MemoryPressureSource(Ref<WorkQueue> queue, std::function<void(MemoryPressure)> handler);
    ~MemoryPressureSource();
};

/// Calls the handler of each MemoryPressureSource, as the operating system would, and returns when all have run.
void postMemoryPressure(MemoryPressure level);

class NotificationSource : public EventSource {
public:
    NotificationSource(std::string name, Ref<WorkQueue> queue, std::function<void()> handler);
    ~NotificationSource();

    /// The state that was posted last, or 0 before the first postNotification(). Empty if the system fails to read it.
    std::optional<uint64_t> state() const;

private:
    const std::string name_;
};

/// Sets the notification's state. Returns when every listener's handler has run.
void postNotification(std::string_view name, uint64_t state);

}  // namespace nyxel::sys
