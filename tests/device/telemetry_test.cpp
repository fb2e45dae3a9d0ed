/*
 * Moves a manual clock past the reporting intervals and checks which events come out and what they
 * hold. Application sets up the bundle before it starts the telemetry; its eventsAfter advances
 * the clock, waits until the work is done and hands over the events since the last call. Cases
 * that need an application run in child processes.
 */
#include "device/profiling/zqva_telemetry.h"
#include "platform/kernex/kernel.h"
#include "platform/system/host.h"
#include "platform/system/recorder.h"
#include "tests/support/process.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

using namespace std::chrono_literals;
using Payloads = std::map<std::string, sys::Dictionary>;

/// An application's telemetry. Whether a process is one is decided once, so each case has a process of its own.
struct Application {
    Application() {
        sys::host().mainBundle = {"/Applications/Game", "org.example.game", "1.5", {}};
        telemetry.start("Chip", connection.get());
    }

    Payloads eventsAfter(sys::Duration time) {
        clock.advance(time);
        sys::waitUntilIdle();
        Payloads payloads;
        for (const auto& event : recorder.analyticsEvents()) {
            // Events are kept by name, so of two with the same name the later one remains.
            payloads[event.name] = event.payload;
        }
        recorder.clear();
        return payloads;
    }

    static Payloads usageEvent(sys::Dictionary payload) {
        payload.insert(
            {{"BundleIdentifier", "org.example.game"}, {"BundleVersion", "1.5"}, {"SDK", "983040"}, {"SOC", "Chip"}});
        return {{kUsageEventName, payload}};
    }

    sys::ManualClock clock;
    sys::Recorder recorder;
    std::unique_ptr<KernexConnection> connection = KernexServiceOpen(kKernexAcceleratorPort);
    ZQVATelemetry telemetry;
};

TEST(Telemetry, ReportsUsageOnceAnOrdinaryClientHasCommitted) {
    test::runInChildProcess([] {
        Application app;
        app.telemetry.merge({Usage::Unreported, Usage::OfflineCompile, Usage::VertexAmplification});
        app.telemetry.count(Counter::StorageModePrivate);
        app.telemetry.countFormat(87);
        app.telemetry.commandQueueCreated();
        // Only an internal client has committed, so the event carries counters but holds back the
        // usage marks, the format count and the pool request.
        app.telemetry.noteCommit(ZQVATelemetry::internalClientMask("nyxel.video"));
        kernel::editReplies([](auto& replies) { replies.poolStatistics.computePoolRequest = 9; });
        EXPECT_EQ(app.eventsAfter(60s), app.usageEvent({{"StorageModePrivateCount", 1}, {"CommandQueuesInFlight", 1}}));

        kernel::reset();
        // A commit by an ordinary client releases what was held back, including the 9 read before
        // kernel::reset. The counters already reported have started anew and are absent.
        app.telemetry.noteCommit(0);
        EXPECT_EQ(
            app.eventsAfter(120s),
            app.usageEvent(
                {{"OfflineCompile", 1}, {"VertexAmplification", 1}, {"2x10UI", 1}, {"MaxComputeUMAPoolRequest", 9}}));

        // This mark has been reported once, so setting it again brings no second usage event.
        app.telemetry.mark(Usage::OfflineCompile);
        kernel::editReplies([](auto& replies) { replies.tlbStatistics.buckets[2][8] = 4; });
        EXPECT_EQ(app.eventsAfter(240s), (Payloads{{kTlbEventName, {{"SWWATLBIAllBucket8", 4}}}}));
    });
}

TEST(Telemetry, IntervalsDoubleUpToALimitUntilDisabled) {
    test::runInChildProcess([] {
        Application app;
        // Made after the telemetry has started, so calls from the start itself are not counted.
        const kernel::CallRecorder recorder;
        size_t ticks = 0;
        // The interval doubles from 60 to 60 * 128 = 7680 seconds and then stays there. Stopping
        // one second early shows that no tick comes before its time.
        for (const int interval : {60, 120, 240, 480, 960, 1920, 3840, 7680, 7680}) {
            app.clock.advance(std::chrono::seconds(interval - 1));
            EXPECT_EQ(recorder.calls(kKernelMethodPoolStatistics).size(), ticks);
            app.clock.advance(1s);
            EXPECT_EQ(recorder.calls(kKernelMethodPoolStatistics).size(), ++ticks);
        }
        app.telemetry.disableTelemetry();
        app.clock.advance(24h);
        EXPECT_EQ(recorder.calls(kKernelMethodPoolStatistics).size(), ticks);
        EXPECT_FALSE(app.telemetry.isCapturing());
    });
}

TEST(Telemetry, ReportsTenBacktracesAtMost) {
    test::runInChildProcess([] {
        Application app;
        for (int i = 0; i < 10; ++i) {
            app.telemetry.telemetryEmitBacktraceInfo(ZQVATelemetry::captureBacktrace().value());
            EXPECT_EQ(app.eventsAfter(0s)[kBacktraceEventName]["Frameworks"], sys::Value("Direct"));
        }
        // The ten captures above have used up what one process is allowed.
        EXPECT_FALSE(ZQVATelemetry::captureBacktrace());
    });
}

TEST(Telemetry, FiltersTheFrameworksOfABacktrace) {
    using Names = std::vector<std::string>;
    // Platform libraries and repeats are left out, and the rest keep the order in which they first
    // appear.
    EXPECT_EQ(reportableFrameworks(Names{"libnyxel.so", "engine.so", "libc.so.6", "Direct", "engine.so"}),
              "engine.so,Direct");
    // This library empties the whole list, even of Direct.
    EXPECT_EQ(reportableFrameworks(Names{"Direct", "libnyxel_legacy3d.so"}), "");
}

// Sets no bundle and uses no child process, so the telemetry finds no application to report on.
TEST(Telemetry, StaysOffOutsideApplications) {
    ZQVATelemetry telemetry;
    telemetry.start("Chip", nullptr);
    EXPECT_FALSE(telemetry.isCapturing());
    EXPECT_FALSE(ZQVATelemetry::captureBacktrace());
}

}  // namespace
}  // namespace ZQV
