/*
 * Reports command buffers that threads have been awaiting for long. Each wait links itself into
 * one list and requests a delayed look, which counts how often it has seen each wait. A single
 * lock guards the list, and reports are made after it is released.
 */
#include "platform/travik/commands/long_wait.h"

#include "platform/system/delayed_action.h"
#include "platform/system/fork.h"
#include "platform/travik/commands/command_queue.h"

namespace nyxel {
namespace {

/// A wait is reported when it is seen for the second time.
constexpr std::chrono::seconds kLookInterval{10};

constinit TravikLongWait* first = nullptr;
/// The threads of its parent do not wait in it.
const sys::InForkedProcess forgetWaits{[] { first = nullptr; }};

}  // namespace

struct TravikLongWait::All {
    sys::ProcessLock<sys::UnfairLock> lock;  ///< Of the list.
    sys::DelayedAction look{kLookInterval, lookAtAll};
};

TravikLongWait::TravikLongWait(TravikNyxelCommandBuffer& awaited) : awaited_(awaited) {
    All& all = sys::onlyOne<All>();
    {
        const std::lock_guard guard(all.lock);
        next_ = std::exchange(first, this);
        // Points to the pointer that leads here, so the destructor can unlink without a search.
        link_ = &first;
        if (next_) {
            next_->link_ = &next_;
        }
    }
    all.look.request();
}

TravikLongWait::~TravikLongWait() {
    const std::lock_guard guard(sys::onlyOne<All>().lock);
    *link_ = next_;
    if (next_) {
        next_->link_ = link_;
    }
}

void TravikLongWait::lookAtAll() {
    All& all = sys::onlyOne<All>();
    std::vector<Ref<TravikNyxelCommandBuffer>> awaitedForLong;
    bool anyIsNew = false;
    {
        const std::lock_guard guard(all.lock);
        for (TravikLongWait* wait = first; wait; wait = wait->next_) {
            ++wait->timesSeen_;
            anyIsNew |= wait->timesSeen_ == 1;
            // A wait that begins 9 seconds after another is first seen when about 1 second old, so
            // the first sight proves little.
            if (wait->timesSeen_ == 2) {
                // The reference keeps the command buffer alive once the lock is released, when the
                // wait may end.
                awaitedForLong.emplace_back(&wait->awaited_);
            }
        }
    }
    for (const auto& commandBuffer : awaitedForLong) {
        commandBuffer->reportLongWait();
    }
    if (anyIsNew) {
        all.look.request();
    }
}

}  // namespace nyxel
