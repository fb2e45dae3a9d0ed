/*
 * Passes trace events to the handler that the control object holds, and hands out trace
 * identifiers from one shared counter that threads draw on in runs.
 */
#include "platform/travik/trace.h"

#include "platform/system/lock.h"
#include "platform/travik/control.h"

#include <array>

namespace nyxel {

TravikCommPage globalGPUCommPage;

void TravikDeviceTraceEvent(const TravikDevice*, uint32_t eventClass, uint32_t code, uint64_t first, uint64_t second,
                            uint64_t third, uint64_t fourth) {
    if (const auto& sink = travikControl().onTraceEvent) {
        // The mutex isn't recursive, so a handler must not send a trace event itself.
        static std::mutex oneAtATime;
        const std::lock_guard guard(oneAtATime);
        sink({eventClass, code, {first, second, third, fourth}});
    }
}

uint64_t TravikNextGlobalTraceObjectID() {
    // Trace identifiers that are reserved for one thread, so that it needs no atomic operation for each.
    struct alignas(64) Run {
        uint64_t next = 0;
        uint64_t end = 0;
    };
    constexpr uint64_t kRunLength = 256;
    static constinit std::array<Run, 128> ofThreads{};
    static std::atomic<uint64_t> nextRun = 1;
    const uint32_t thread = sys::threadNumber();
    if (thread >= ofThreads.size()) {
        return nextRun.fetch_add(1, std::memory_order_relaxed);
    }
    Run& own = ofThreads[thread];
    // A fresh Run has both ends at 0 and so counts as used up. The first thread to get here
    // reserves 1 to 256 (`next` 1, `end` 257), and the next run starts at 257.
    if (own.next == own.end) {
        own.next = nextRun.fetch_add(kRunLength, std::memory_order_relaxed);
        own.end = own.next + kRunLength;
    }
    return own.next++;
}

}  // namespace nyxel
