// GPU trace events, and the identifiers of objects in them.
#pragma once

#include <atomic>
#include <cstdint>

namespace nyxel {

class TravikDevice;

/// The page that the kernel-mode driver shares with every process.
struct TravikCommPage {
    std::atomic<uint32_t> traceWord = 0;
};
extern TravikCommPage globalGPUCommPage;

inline bool TravikTraceEnabled() {
    return globalGPUCommPage.traceWord.load(std::memory_order_relaxed) != 0;
}

inline constexpr uint32_t kTravikTraceClassPlatform = 0;
inline constexpr uint32_t kTravikTraceClassDriver = 0x80;

/// Call this only if TravikTraceEnabled(). The device may be null.
void TravikDeviceTraceEvent(const TravikDevice* device, uint32_t eventClass, uint32_t code, uint64_t first = 0,
                            uint64_t second = 0, uint64_t third = 0, uint64_t fourth = 0);

/// Returns an identifier that is unique in the process, and never 0.
uint64_t TravikNextGlobalTraceObjectID();

}  // namespace nyxel
