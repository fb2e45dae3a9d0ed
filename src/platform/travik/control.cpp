#include "platform/travik/control.h"

#include "platform/system/fork.h"
#include "platform/travik/trace.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <utility>

namespace nyxel {

TravikControl& travikControl() {
    return sys::onlyOne<TravikControl>();
}

bool TravikControl::deferUntilRelease(std::function<void()> resume) {
    const std::lock_guard guard(holdLock_);
    if (holding_) {
        deferred_.push_back(std::move(resume));
    }
    return holding_;
}

void TravikControl::releaseCompletions() {
    std::unique_lock guard(holdLock_);
    holding_ = false;
    const auto deferred = std::exchange(deferred_, {});
    guard.unlock();
    for (const auto& resume : deferred) {
        resume();
    }
}

void TravikControl::reset() {
    releaseCompletions();
    static_cast<TravikSettings&>(*this) = defaults;
    for (sys::FaultTrigger& trigger : faults_) {
        trigger.disarm();
    }
    globalGPUCommPage.traceWord = 0;
}

void TravikControl::reportViolation(const char* format, ...) {
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    if (!onViolation) {
        std::fprintf(stderr, "Travik: %s\n", text);
        std::abort();
    }
    onViolation(text);
}

}  // namespace nyxel
