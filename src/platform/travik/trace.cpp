#include "platform/travik/trace.h"

#include "platform/travik/control.h"

namespace nyxel {

TravikCommPage globalGPUCommPage;

void TravikDeviceTraceEvent(const TravikDevice*, uint32_t eventClass, uint32_t code, uint64_t first, uint64_t second,
                            uint64_t third, uint64_t fourth) {
    if (const auto& sink = travikControl().onTraceEvent) {
        static std::mutex oneAtATime;
        const std::lock_guard guard(oneAtATime);
        sink({eventClass, code, {first, second, third, fourth}});
    }
}

uint64_t TravikNextGlobalTraceObjectID() {
    // Each thread draws from a run of its own.
    constexpr uint64_t kRunLength = 256;
    static std::atomic<uint64_t> nextRun = 1;
    [[gnu::tls_model("initial-exec")]] static thread_local uint64_t next = 0, end = 0;
    if (next == end) {
        next = nextRun.fetch_add(kRunLength, std::memory_order_relaxed);
        end = next + kRunLength;
    }
    return next++;
}

}  // namespace nyxel
