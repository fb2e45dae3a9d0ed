// A device's anonymous record of what the process used. Any thread adds to it with atomic operations; for
// applications, a timer turns it into analytics events at growing intervals.
#pragma once

#include "device/profiling/zqvs_telemetry_keys.h"
#include "hardware/commands/zqvs_kernel_methods.h"
#include "platform/kernex/kernex.h"
#include "platform/system/event_source.h"
#include "platform/system/per_thread.h"
#include "platform/system/value.h"
#include "support/zqvs_bits.h"

#include <optional>

namespace ZQV {

inline constexpr char kUsageEventName[] = "zqv.driver.usage";
inline constexpr char kTlbEventName[] = "zqv.driver.tlb-invalidations";
inline constexpr char kBacktraceEventName[] = "zqv.driver.backtrace";

/// Whether the process is an application.
bool shouldCaptureTelemetryData();

class ZQVATelemetry {
public:
    struct Backtrace {
        uint32_t frameCount = 0;
        std::array<void*, 64> frames{};
    };

    ~ZQVATelemetry();

    /// Starts the reports if the process is an application.
    void start(std::string socName, KernexConnect kernel);
    void disableTelemetry();
    bool isCapturing() const { return capturing_.load(std::memory_order_relaxed); }

    void mark(Usage usage) { merge({usage}); }
    void merge(const UsageWords& usage) {
        setBits(usage_[0], usage.words[0]);
        setBits(usage_[1], usage.words[1]);
    }
    void count(Counter counter) { counters_.add(toUnderlying(counter)); }
    /// `formatClass` is an index into kFormatClassKeys.
    void countFormat(size_t formatClass) { formats_.add(formatClass); }
    void raise(Peak peak, uint64_t value) { raiseTo(peaks_[toUnderlying(peak)], value); }

    void commandQueueCreated() { ++commandQueuesInFlight_; }
    void commandQueueDestroyed() { --commandQueuesInFlight_; }
    /// The bit of `queueLabel` in `clients_`, or 0 if the label is not one of kInternalClientLabels.
    static uint32_t internalClientMask(std::string_view queueLabel);
    /// A mask of 0 is for the application's own queues. Usage is only reported once such a queue has committed work.
    void noteCommit(uint32_t internalClientMask) {
        setBits(clients_, internalClientMask != 0 ? internalClientMask : kOrdinaryClient);
    }

    /// The caller's stack. Empty if the process is no application, or has already reported ten stacks.
    static std::optional<Backtrace> captureBacktrace();
    /// Reports, in the background, which frameworks are on the stack.
    void telemetryEmitBacktraceInfo(const Backtrace& backtrace);

    UsageWords usage() const;
    /// The count since the last report.
    uint64_t value(Counter counter) const { return counters_.sum(toUnderlying(counter)); }
    /// The highest value since the last report.
    uint64_t value(Peak peak) const { return peaks_[toUnderlying(peak)]; }
    uint64_t formatCount(size_t formatClass) const { return formats_.sum(formatClass); }
    uint32_t clients() const { return clients_; }
    uint16_t commandQueuesInFlight() const { return commandQueuesInFlight_; }

private:
    using Figure = std::atomic<uint64_t>;
    static constexpr uint32_t kOrdinaryClient = 1;

    /// Reads first: most bits are set already, and a write would take the cache line from other threads.
    template <class Word>
    static void setBits(std::atomic<Word>& word, Word bits) {
        if ((word.load(std::memory_order_relaxed) & bits) != bits) {
            word.fetch_or(bits, std::memory_order_relaxed);
        }
    }
    static void raiseTo(Figure& figure, uint64_t value) {
        uint64_t seen = figure.load(std::memory_order_relaxed);
        while (seen < value && !figure.compare_exchange_weak(seen, value, std::memory_order_relaxed)) {
        }
    }

    void report();
    void pollPoolStatistics();
    void takeNewUsage(sys::Dictionary& payload);
    sys::Dictionary tlbStatistics() const;

    std::array<Figure, 2> usage_{};
    UsageWords reportedUsage_;
    std::atomic<uint16_t> commandQueuesInFlight_ = 0;
    std::atomic<uint32_t> clients_ = 0;
    std::atomic<bool> capturing_ = false;
    sys::Counters<toUnderlying(Counter::Count)> counters_;
    std::array<Figure, toUnderlying(Peak::Count)> peaks_{};
    sys::Counters<kFormatClassCount> formats_;

    std::string socName_;
    KernexConnect kernel_ = nullptr;
    std::chrono::seconds interval_{60};
    Ref<sys::WorkQueue> queue_;
    std::optional<sys::Timer> timer_;
    sys::Once backtraceQueueOnce_;
    Ref<sys::WorkQueue> backtraceQueue_;
};

/// The frameworks to report for a backtrace, joined with commas. Empty if an older graphics interface is among them, as
/// the application then doesn't call this driver itself.
std::string reportableFrameworks(std::span<const std::string> imageNames);

}  // namespace ZQV
