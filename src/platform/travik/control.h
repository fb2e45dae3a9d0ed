// Settings of the Travik stand-in, for tests and benchmarks: its strictness, what it records, and where it fails.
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
/// The contents of new command and pool memory, which reveal words that were never written.
inline constexpr uint8_t kTravikFreshMemoryPattern = 0xCD;

enum class TravikFailure {
    DeviceInit,
    QueueCreation,
    /// The base initialiser of a command buffer, allocator, encoder, residency set or acceleration structure.
    BaseInit,
    /// Any resource initialiser, including those of pool buffers.
    Resource,
    SubAllocation,
    /// A resource list refuses a new entry, and stays full for the rest of its command.
    ResourceListAdd,
    ResidencySetMerge,
    SidebandGrowth,
    DebugBufferGrowth,
    GroupUpdate,
    /// A wait for a shared event times out at once.
    EventWait,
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
    /// For tests, which then also detect writes beyond the end of memory. Slow, as all new memory is written.
    bool fillFreshMemory = false;

    /// Called when a rule is broken. Without it, the process ends.
    std::function<void(const std::string&)> onViolation;
    /// Functions that get a copy of each submission before it completes.
    std::vector<std::function<void(const TravikSubmission&)>> submissionObservers;
    std::function<void(const TravikTraceEvent&)> onTraceEvent;

    /// The capacity of one kernel command's resource list.
    uint32_t resourceListCapacity = 16384;
    uint32_t kernelCommandBufferSize = 16384;
    uint32_t sidebandBufferSize = 4096;
    uint32_t debugBufferSize = 4096;
    /// Makes the kernel-command, sideband and debug buffers grow only as much as requested, so that they move as often
    /// as possible.
    bool growTightly = false;
    /// If not 0, replaces the buffer size of the pool with that index.
    std::array<uint64_t, kTravikResourcePoolCount> poolBufferSize{};
};

class TravikControl : public TravikSettings {
public:
    sys::FaultTrigger& fault(TravikFailure point) { return faults_[static_cast<size_t>(point)]; }

    /// Makes submissions, and all that follows them on their queues, wait until releaseCompletions().
    void holdCompletions() { holding_ = true; }
    void releaseCompletions();

    /// The settings after reset().
    TravikSettings defaults;
    void reset();

    // The following is only for the platform itself.

    bool shouldFail(TravikFailure point) { return fault(point).fires(); }
    bool holdsCompletions() const { return holding_; }
    /// Runs `resume` when completions are released. Returns false if they are not held any more.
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
