// The driver's signpost logs, and the process-wide switch that a system notification turns on and off.
#pragma once

#include "platform/system/log.h"
#include "support/zqvs_base.h"

#include <atomic>
#include <functional>

namespace ZQV {

inline constexpr char kSignpostSubsystem[] = "zqv.driver";
inline constexpr char kSignpostEnablementNotification[] = "zqv.driver.signposts";

inline constexpr sys::SignpostLog kShaderTimelineLog{kSignpostSubsystem, "ShaderTimeline"};
inline constexpr sys::SignpostLog kResourceBindsLog{kSignpostSubsystem, "ResourceBinds"};
inline constexpr sys::SignpostLog kResourceAllocationLog{kSignpostSubsystem, "ResourceAllocation"};
inline constexpr sys::SignpostLog kUMACalculationLog{kSignpostSubsystem, "UMACalculation"};
inline constexpr sys::SignpostLog kCommandQueueLifetimeLog{kSignpostSubsystem, "CommandQueueLifetime"};
inline constexpr sys::SignpostLog kBlitUsageLog{kSignpostSubsystem, "BlitUsageLogging"};
inline constexpr sys::SignpostLog kResourceInfoLog{kSignpostSubsystem, "NyxelResourceInfo"};

extern std::atomic<bool> signpost_logging_enabled;

inline bool signpostLoggingEnabled() {
    return signpost_logging_enabled.load(std::memory_order_relaxed);
}

/// Ask this before emitting a signpost: true if signposts are turned on and a tool listens to the log.
inline bool signpostEnabled(const sys::SignpostLog& log) {
    return signpostLoggingEnabled() && sys::signpostsEnabled(log);
}

/// Starts to listen for the notification that turns signposts on and off. Later calls do nothing.
void zqvaSignpostInitialize();

/// Called when signposts are turned on or off. Must not move while registered, since its address identifies it.
using SignpostEnablementCallback = std::function<void(bool enabled)>;

void zqvaSignpostRegisterForEnablement(const SignpostEnablementCallback& callback);
/// Removes one registration. The callback is no longer running when this returns.
void zqvaSignpostDeregisterForEnablement(const SignpostEnablementCallback& callback);

}  // namespace ZQV
