// Lets tests and benchmarks control Travik, the simulated GPU framework: what it checks and records, and when it fails.
#pragma once

#include "platform/system/fault.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace nyxel {

struct TravikSubmission;

inline constexpr uint32_t kTravikResourcePoolCount = 44;
/// Fills new memory if TravikSettings::fillFreshMemory is set, so that tests notice bytes that were never written.
inline constexpr uint8_t kTravikFreshMemoryPattern = 0xCD;

enum class TravikFailure {
    DeviceInit,
    QueueCreation,
    BaseInit,  ///< The platform's base class of a command buffer, encoder or similar object can't be initialised.
    Resource,  ///< A resource can't be initialised, be it the application's or the driver's own.
    SubAllocation,
    ResourceListAdd,  ///< The resource list of a command to the kernel driver takes no further entries.
    ResidencySetMerge,
    SidebandGrowth,
    DebugBufferGrowth,
    GroupUpdate,
    EventWait,  ///< Makes a wait for a shared event time out at once.
    Count,
};

struct TravikTraceEvent {
    uint32_t eventClass;
    uint32_t code;
    std::array<uint64_t, 4> words;

    bool operator==(const TravikTraceEvent&) const = default;
};

/// Change the settings only while no other thread uses the platform.
struct TravikSettings {
    bool checkSubmissions = true;
    /// Fills new memory with a pattern, and checks for writes beyond the end of each allocation. Slow.
    bool fillFreshMemory = false;

    /// Called when the driver misuses the platform. If this is empty, the process ends instead.
    std::function<void(const std::string&)> onViolation;
    /// Functions that get a copy of each submission before it completes.
    std::vector<std::function<void(const TravikSubmission&)>> submissionObservers;
    std::function<void(const TravikTraceEvent&)> onTraceEvent;

    uint32_t resourceListCapacity = 16384;  ///< How many resources one command to the kernel driver can list.
    uint32_t kernelCommandBufferSize = 16384;
    uint32_t sidebandBufferSize = 4096;
    uint32_t debugBufferSize = 4096;
    /// Makes command buffers' memory grow in small steps. It then moves often, which reveals outdated pointers.
    bool growTightly = false;
    /// The size of the buffers in each of the driver's resource pools, or 0 for the pool's usual size.
    std::array<uint64_t, kTravikResourcePoolCount> poolBufferSize{};
};

class TravikControl : public TravikSettings {
public:
    sys::FaultTrigger& fault(TravikFailure point) { return faults_[static_cast<size_t>(point)]; }

    /// Delays the completion of submissions, and so all later work on their queues, until releaseCompletions().
    void holdCompletions() { holding_ = true; }
    void releaseCompletions();

    TravikSettings defaults;  ///< What reset() restores.
    void reset();

    // The following is only for the platform itself.

    bool shouldFail(TravikFailure point) { return fault(point).fires(); }
    bool holdsCompletions() const { return holding_; }
    /// Makes releaseCompletions() call `resume`. Returns false, and never calls it, if completions are no longer held.
    bool deferUntilRelease(std::function<void()> resume);
    [[gnu::format(printf, 2, 3)]] void reportViolation(const char* format, ...);

private:
    std::array<sys::FaultTrigger, static_cast<size_t>(TravikFailure::Count)> faults_;
    std::mutex holdLock_;
    std::atomic<bool> holding_ = false;
    std::vector<std::function<void()>> deferred_;
};

TravikControl& travikControl();

}  // namespace nyxel
