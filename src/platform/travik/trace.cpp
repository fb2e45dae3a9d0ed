#include "platform/travik/trace.h"

#include "platform/system/per_thread.h"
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
    static auto& numbers = *new sys::Numbers<>;
    return numbers.next();
}

}  // namespace nyxel
