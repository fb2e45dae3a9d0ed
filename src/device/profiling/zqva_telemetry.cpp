#include "device/profiling/zqva_telemetry.h"

#include "device/zqvs_process_settings.h"
#include "platform/system/analytics.h"
#include "platform/system/backtrace.h"
#include "platform/system/host.h"

#include <algorithm>

namespace ZQV {
namespace {

constexpr std::chrono::seconds kLastDoubledInterval{3840};
constexpr uint32_t kMaxBacktraces = 10;

/// Labels of command queues, in the order of their bits in `clients_`. The application's own queues have the first
/// label, or any label that isn't listed here. The other labels are for queues of the platform's frameworks.
constexpr std::string_view kInternalClientLabels[] = {
    "nyxel.application", "nyxel.compositor", "nyxel.animation", "nyxel.imaging",   "nyxel.video",
    "nyxel.camera",      "nyxel.vision",     "nyxel.learning",  "nyxel.scene",     "nyxel.sprites",
    "nyxel.maps",        "nyxel.text",       "nyxel.web",       "nyxel.upscaling",
};

constexpr std::string_view kCompatibilityRenderers[] = {"libnyxel_legacy3d.so", "libnyxel_legacy_embedded.so",
                                                        "libnyxel_legacy_compute.so"};

/// Libraries that are left out when a backtrace is reported. A name that ends in '*' is a prefix.
constexpr std::string_view kIgnoredFrameworks[] = {
    "libnyxel.so", "ZQVNyxel*", "ZQVCompilerCore*", "libtravik*",         "libkernex*",  "libpaneo*",
    "libc.so*",    "libm.so*",  "libdl.so*",        "librt.so*",          "libpthread*", "libstdc++*",
    "libc++*",     "libgcc_s*", "libunwind*",       "libnyxel_system.so", "ld-*",        "libcrypto*",
    "libasan*",    "libtsan*",  "libubsan*",        "<Unknown>",
};

constexpr std::string_view kTlbGroupKeys[KernelTlbStatistics::kGroupCount] = {
    "Retypes", "SWWATLBIASID", "SWWATLBIAll", "UATUnmapProcessed", "UATUnmapMarked", "UATUnmapUnmarked"};

std::atomic<uint32_t> backtracesCaptured = 0;
std::atomic<uint16_t> lastReportedCommandQueues = 0;

bool isIgnoredFramework(std::string_view name) {
    return std::ranges::any_of(kIgnoredFrameworks, [&](std::string_view entry) {
        return entry.ends_with('*') ? name.starts_with(entry.substr(0, entry.size() - 1)) : name == entry;
    });
}

template <class Take>
void takeFigures(Take&& take, std::span<const std::string_view> keys, sys::Dictionary& payload) {
    for (size_t i = 0; i < keys.size(); ++i) {
        if (const uint64_t value = take(i)) {
            payload[std::string(keys[i])] = value;
        }
    }
}

sys::Dictionary applicationIdentity() {
    const sys::Host& host = sys::host();
    sys::Dictionary identity{{"BundleIdentifier", host.mainBundle.identifier.value_or(host.processName)}};
    if (host.mainBundle.version) {
        identity["BundleVersion"] = *host.mainBundle.version;
    }
    return identity;
}

void sendEvent(std::string_view name, const sys::Dictionary& payload) {
    if (!payload.empty()) {
        sys::sendAnalyticsEvent(name, payload);
    }
}

void reportBacktrace(const ZQVATelemetry::Backtrace& backtrace) {
    if (backtracesCaptured++ >= kMaxBacktraces || !sys::host().mainBundle.identifier) {
        return;
    }
    std::vector<std::string> imageNames;
    for (const void* frame : std::span(backtrace.frames).first(backtrace.frameCount)) {
        const auto image = sys::imageContaining(frame);
        imageNames.push_back(!image ? "<Unknown>" : image->isMainProgram ? "Direct" : image->fileName);
    }
    if (const std::string frameworks = reportableFrameworks(imageNames); !frameworks.empty()) {
        sys::Dictionary payload = applicationIdentity();
        payload["Frameworks"] = frameworks;
        sendEvent(kBacktraceEventName, payload);
    }
}

}  // namespace

std::string reportableFrameworks(std::span<const std::string> imageNames) {
    std::string joined;
    for (auto name = imageNames.begin(); name != imageNames.end(); ++name) {
        if (std::ranges::count(kCompatibilityRenderers, *name) != 0) {
            return {};
        }
        if (!isIgnoredFramework(*name) && std::find(imageNames.begin(), name, *name) == name) {
            joined += (joined.empty() ? "" : ",") + *name;
        }
    }
    return joined;
}

ZQVATelemetry::~ZQVATelemetry() {
    disableTelemetry();
    if (backtraceQueue_) {
        backtraceQueue_->sync([] {});
    }
}

void ZQVATelemetry::start(std::string socName, KernexConnect kernel) {
    socName_ = std::move(socName);
    kernel_ = kernel;
    if (shouldCaptureTelemetryData() && (queue_ = sys::WorkQueue::serial("zqv.telemetry"))) {
        capturing_ = true;
        timer_.emplace(queue_, [this] { report(); }).schedule(interval_);
    }
}

void ZQVATelemetry::disableTelemetry() {
    if (queue_) {
        queue_->sync([this] {
            timer_->cancel();
            capturing_ = false;
        });
    }
}

uint32_t ZQVATelemetry::internalClientMask(std::string_view queueLabel) {
    const auto label = std::ranges::find(kInternalClientLabels, queueLabel);
    return label == std::end(kInternalClientLabels) ? 0 : uint32_t{1} << (label - kInternalClientLabels);
}

UsageWords ZQVATelemetry::usage() const {
    UsageWords usage;
    usage.words = {usage_[0], usage_[1]};
    return usage;
}

std::optional<ZQVATelemetry::Backtrace> ZQVATelemetry::captureBacktrace() {
    if (!shouldCaptureTelemetryData() || backtracesCaptured >= kMaxBacktraces) {
        return std::nullopt;
    }
    Backtrace backtrace;
    backtrace.frameCount = static_cast<uint32_t>(sys::captureBacktrace(backtrace.frames));
    return backtrace;
}

void ZQVATelemetry::telemetryEmitBacktraceInfo(const Backtrace& backtrace) {
    backtraceQueueOnce_.run([this] { backtraceQueue_ = sys::WorkQueue::serial("zqv.telemetry.backtraces"); });
    if (backtraceQueue_) {
        backtraceQueue_->async([backtrace] { reportBacktrace(backtrace); });
    }
}

void ZQVATelemetry::report() {
    sys::Dictionary payload;
    if (const uint16_t queues = commandQueuesInFlight_; lastReportedCommandQueues.exchange(queues) != queues) {
        payload["CommandQueuesInFlight"] = queues;
    }
    pollPoolStatistics();
    const sys::Dictionary tlbPayload = tlbStatistics();
    if (clients_ & kOrdinaryClient) {
        takeNewUsage(payload);
        takeFigures([this](size_t i) { return formats_.take(i); }, kFormatClassKeys, payload);
        takeFigures([this](size_t i) { return peaks_[i].exchange(0); }, kPeakKeys, payload);
    }
    takeFigures([this](size_t i) { return counters_.take(i); }, kCounterKeys, payload);
    if (!payload.empty()) {
        payload.merge(applicationIdentity());
        payload["SDK"] = std::to_string(sys::host().programSDKVersion);
        payload["SOC"] = socName_;
    }
    sendEvent(kUsageEventName, payload);
    sendEvent(kTlbEventName, tlbPayload);

    if (interval_ <= kLastDoubledInterval) {
        interval_ *= 2;
    }
    timer_->schedule(interval_);
}

void ZQVATelemetry::pollPoolStatistics() {
    KernelPoolStatistics pools;
    if (KernexConnectCallStructMethod(kernel_, kKernelMethodPoolStatistics, {}, KernexBytes(pools)) == kKernexSuccess) {
        raise(Peak::RenderUMAPoolSize, pools.renderPoolSize);
        raise(Peak::RenderUMAPoolRequest, pools.renderPoolRequest);
        raise(Peak::ComputeUMAPoolSize, pools.computePoolSize);
        raise(Peak::ComputeUMAPoolRequest, pools.computePoolRequest);
    }
}

sys::Dictionary ZQVATelemetry::tlbStatistics() const {
    sys::Dictionary payload;
    KernelTlbStatistics tlb;
    if (KernexConnectCallStructMethod(kernel_, kKernelMethodTlbStatistics, {}, KernexBytes(tlb)) != kKernexSuccess) {
        return payload;
    }
    for (size_t group = 0; group < tlb.buckets.size(); ++group) {
        for (size_t bucket = 0; bucket < tlb.buckets[group].size(); ++bucket) {
            if (const uint64_t value = tlb.buckets[group][bucket]) {
                payload[std::string(kTlbGroupKeys[group]) + "Bucket" + std::to_string(bucket)] = value;
            }
        }
    }
    return payload;
}

void ZQVATelemetry::takeNewUsage(sys::Dictionary& payload) {
    const UsageWords current = usage();
    for (size_t index = toUnderlying(Usage::Unreported) + 1; index < kUsageBitCount; ++index) {
        if (const auto usage = static_cast<Usage>(index); current.has(usage) && !reportedUsage_.has(usage)) {
            payload[std::string(kUsageKeys[index])] = 1;
        }
    }
    reportedUsage_ = current;
}

}  // namespace ZQV
