/*
 * Keeps a process-wide switch in step with a system notification, and tells registered callbacks
 * about it. zqvaSignpostInitialize creates the serial queue and the Enablement once; registering,
 * removing and the first reading of the state then run on that queue, which takes the place of a
 * lock. Registering before that, or after the queue could not be created, only logs a message.
 */
#include "support/zqva_trace_event.h"

#include "platform/system/event_source.h"
#include "platform/system/fork.h"
#include "platform/system/lock.h"
#include "support/zqvs_diagnostics.h"

#include <algorithm>
#include <memory>

namespace ZQV {

std::atomic<bool> signpost_logging_enabled{false};

namespace {

struct Enablement {
    explicit Enablement(const Ref<sys::WorkQueue>& queue) : queue(queue) {}

    void followNotification() {
        // Without a readable state, the switch stays as it was and no callback runs.
        const std::optional<uint64_t> state = notification->state();
        if (!state) {
            return;
        }
        // Set before the callbacks run, so that one which asks signpostLoggingEnabled() sees the
        // new state.
        signpost_logging_enabled = *state != 0;
        for (const SignpostEnablementCallback* callback : enablement_callbacks) {
            (*callback)(*state != 0);
        }
    }

    const Ref<sys::WorkQueue> queue;
    // Accessed only on `queue`.
    std::optional<sys::NotificationSource> notification;
    // The pointers are not owned, so a callback must be deregistered before it is destroyed.
    std::vector<const SignpostEnablementCallback*> enablement_callbacks;
};

sys::Once initialization;
Enablement* enablement = nullptr;  ///< Lives as long as the process. Null if its queue could not be created.

/// A forked process needs a new queue: the inherited one may hang, and has callbacks for the parent's devices.
const sys::InForkedProcess inForkedProcess([] {
    // A fresh Once lets the child initialize again. The parent's Enablement is dropped without
    // being deleted, so its queue is not touched.
    std::construct_at(&initialization);
    enablement = nullptr;
});

void createEnablement() {
    const auto queue = sys::WorkQueue::serial("zqv.signpost-enablement");
    if (!queue) {
        ZQV_ERROR("fail to allocate enablement notifications queue!");
        return;
    }
    // Must be assigned before the handler is installed, since the handler reaches the object
    // through this global.
    enablement = new Enablement(queue);
    queue->sync([&] {
        enablement->notification.emplace(kSignpostEnablementNotification, queue,
                                         [] { enablement->followNotification(); });
        // Picks up a state that was set before this process began to listen; otherwise the switch
        // would stay false until the next notification.
        enablement->followNotification();
    });
}

}  // namespace

void zqvaSignpostInitialize() {
    initialization.run([] { createEnablement(); });
}

void zqvaSignpostRegisterForEnablement(const SignpostEnablementCallback& callback) {
    if (!enablement) {
        ZQV_ERROR("signpost enablement notifications queue is uninitialized");
        return;
    }
    // The new callback is not told the current state; it hears of later notifications only.
    enablement->queue->sync([&] { enablement->enablement_callbacks.push_back(&callback); });
}

void zqvaSignpostDeregisterForEnablement(const SignpostEnablementCallback& callback) {
    if (!enablement) {
        sys::log(sys::LogLevel::Default, "ZQV: signpost enablement notifications queue is uninitialized");
        return;
    }
    enablement->queue->sync([&] {
        auto& callbacks = enablement->enablement_callbacks;
        // A callback that was registered twice stays registered once, and an unknown one is
        // ignored.
        if (const auto first = std::ranges::find(callbacks, &callback); first != callbacks.end()) {
            callbacks.erase(first);
        }
    });
}

}  // namespace ZQV
