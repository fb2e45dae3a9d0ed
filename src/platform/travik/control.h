// The dials of the Travik stand-in: how strict it is, what it records, and where it fails on demand. Tests and
// benchmarks turn them; the driver never does.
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
/// What fresh command and pool memory holds, so that a word which nobody wrote shows.
inline constexpr uint8_t kTravikFreshMemoryPattern = 0xCD;

enum class TravikFailure {
    DeviceInit,
    QueueCreation,
    /// The base initialiser of a command buffer, an allocator, an encoder, a residency set or a structure.
    BaseInit,
    /// Any resource initialiser, those of pool buffers included.
    Resource,
    SubAllocation,
    /// A kernel resource list refuses a new entry, and stays full for the rest of its command.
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

/// Change these only while no other thread uses the platform.
struct TravikSettings {
    bool checkSubmissions = true;
    /// For tests, which also learn of writes behind memory. It costs as much as writing all that is asked for.
    bool fillFreshMemory = false;

    /// Told of a broken rule. Without it the process ends.
    std::function<void(const std::string&)> onViolation;
    /// Receive a copy of each submission before it completes. With none, submitting allocates nothing.
    std::vector<std::function<void(const TravikSubmission&)>> submissionObservers;
    std::function<void(const TravikTraceEvent&)> onTraceEvent;

    /// The entries that the list of one kernel command can take.
    uint32_t resourceListCapacity = 16384;
    uint32_t kernelCommandBufferSize = 16384;
    uint32_t sidebandBufferSize = 4096;
    uint32_t debugBufferSize = 4096;
    /// Makes those three buffers grow by no more than was asked, so that they move as often as they can.
    bool growTightly = false;
    /// Where not 0, replaces the buffer size in the arguments of the pool with that index.
    std::array<uint64_t, kTravikResourcePoolCount> poolBufferSize{};
};

class TravikControl : public TravikSettings {
public:
    sys::FaultTrigger& fault(TravikFailure point) { return faults_[static_cast<size_t>(point)]; }

    /// Submissions then wait, and everything behind them on their queue, until releaseCompletions().
    void holdCompletions() { holding_ = true; }
    void releaseCompletions();

    /// What reset() goes back to.
    TravikSettings defaults;
    void reset();

    // For the platform itself.

    bool shouldFail(TravikFailure point) { return fault(point).fires(); }
    bool holdsCompletions() const { return holding_; }
    /// Runs `resume` when completions are released. False when they are not held any more.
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
