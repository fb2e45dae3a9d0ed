/*
 * Asks the kernel-mode driver for performance levels, by two separate means. An assertion holds
 * one level while the application keeps the object: callers who ask for the same level share it,
 * and its destructor gives the level back. The consistent mode is a switch that stays on until it
 * is turned off. Each means has its own lock. assertion_ finds the living assertion, while holder_
 * tells whose destruction must release the level.
 */
#include "device/profiling/zqva_performance_state.h"

#include "platform/system/log.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_diagnostics.h"

#include <mutex>

namespace ZQV {

class ZQVQ7TFamilyPerformanceStateAssertion final : public NYQPerformanceStateAssertion {
public:
    ZQVQ7TFamilyPerformanceStateAssertion(PerformanceState& state, NYQDevicePerformanceState level)
        : device_(&state.device_), state_(state), requestedLevel_(level) {}

    ~ZQVQ7TFamilyPerformanceStateAssertion() override {
        printNotice("ZQV: Attempting to destroy performance state assertion\n\n");
        state_.removePerformanceStateAssertion(*this);
    }

    NYQDevicePerformanceState requestedPerformanceState() const override { return requestedLevel_; }

    bool wasPerformanceStateAssertionMaintained() const override {
        // Passes false so that the query asks for no reset. A failed kernel call counts as not
        // maintained.
        const auto info = state_.getConsistentPerfStateInfoAndReset(false);
        return info && info->at("was_consistent") != 0;
    }

private:
    // state_ is a plain reference that keeps nothing alive, so the assertion holds the device for
    // its whole life. The destructor's body uses state_ before this is released.
    const Ref<NYQObject> device_;
    PerformanceState& state_;
    const NYQDevicePerformanceState requestedLevel_;
};

namespace {

using enum NYQPerformanceStateError;

// The null result lets a caller report an error and return a null reference in one statement.
// `error` may be null, and then the description is dropped.
std::nullptr_t refuse(Ref<NYQError>* error, NYQPerformanceStateError code, std::string description) {
    if (error) {
        setError(error, NYQPerformanceStateAssertionDomain, toUnderlying(code), std::move(description));
    }
    return nullptr;
}

std::nullptr_t reportKernelRefusal(KernexReturn result, Ref<NYQError>* error) {
    printNotice("ZQV: PerformanceState: Could not acquire perf state from kernel. Error: 0x%x\n", result);
    switch (result) {
        case kKernexNotPrivileged:
            printNotice("ZQV: PerformanceState: No entitlement to acquire performance states\n\n");
            return refuse(error, Refused, "This process does not have permission to request performance state changes");
        case kKernexExclusiveAccess:
            printNotice("ZQV: PerformanceState: Incompatible performance state requested\n\n");
            return refuse(
                error, Incompatible,
                "This process is attempting to acquire a Performance State Assertion in an incompatible state.");
        default:
            printNotice("ZQV: PerformanceState: Failed to acquire performance state with code 0x%x\n\n", result);
            return refuse(error, Refused, "Failed to acquire performance state.");
    }
}

}  // namespace

template <class Answer>
std::optional<Answer> PerformanceState::request(Operation operation, uint8_t argument) {
    KernelPerformanceRequest input{operation, argument};
    Answer answer;
    const KernexReturn result =
        KernexConnectCallStructMethod(kernel_, kKernelMethodPerformanceState, KernexBytes(input), KernexBytes(answer));
    // Whatever a failed call left in the answer is dropped, and callers see only an empty
    // optional.
    return result == kKernexSuccess ? std::optional(answer) : std::nullopt;
}

KernexReturn PerformanceState::sendAssertion(uint8_t level) {
    // One record serves as input and output, so the call may overwrite it. Callers get only the
    // return code.
    KernelPerformanceAssertion record{.level = level};
    return KernexConnectCallStructMethod(kernel_, kKernelMethodPerformanceAssertion, KernexBytes(record),
                                         KernexBytes(record));
}

Ref<NYQPerformanceStateAssertion> PerformanceState::newPerformanceStateAssertion(NYQDevicePerformanceState level,
                                                                                 Ref<NYQError>* error) {
    // Must come before the cast to uint8_t below, which could cut a larger value down to a valid
    // one.
    if (toUnderlying(level) >= kPerformanceLevelCount) {
        printNotice("ZQV: PerformanceState: Provided performance state %d is unknown or invalid\n\n",
                    static_cast<int>(level));
        return refuse(error, Incompatible, "The provided performanceState is invalid");
    }
    // Declared before `guard`, and so released after unlocking: the assertion's destructor takes the lock.
    Ref<NYQPerformanceStateAssertion> assertion;
    const std::lock_guard guard(assertionLock_);
    assertion = assertion_.lock();
    if (assertion && assertion->requestedPerformanceState() != level) {
        printNotice("ZQV: PerformanceState: Incompatible PerformanceStateAssertion already exists\n\n");
        return refuse(error, Incompatible,
                      sys::format("Requested NYQDevicePerformanceState (%ld) is incompatible with the performance "
                                  "state currently set on the system.",
                                  static_cast<long>(level)));
    }
    if (!assertion) {
        if (const KernexReturn result = sendAssertion(static_cast<uint8_t>(level)); result != kKernexSuccess) {
            return reportKernelRefusal(result, error);
        }
        // Recorded only after the kernel has accepted the level, so a refusal leaves no assertion
        // behind.
        assertion = makeRef<ZQVQ7TFamilyPerformanceStateAssertion>(*this, level);
        assertion_ = assertion;
        holder_ = assertion.get();
    }
    return assertion;
}

void PerformanceState::removePerformanceStateAssertion(const NYQPerformanceStateAssertion& assertion) {
    const std::lock_guard guard(assertionLock_);
    // An assertion whose last reference is gone may still wait for the lock while a new one takes
    // its place. holder_ then points to the new one, and the old one must not release the new
    // one's level.
    if (holder_ != &assertion) {
        return;
    }
    // Cleared even if the kernel refuses the release, which is logged but not tried again.
    holder_ = nullptr;
    if (const KernexReturn result = sendAssertion(KernelPerformanceAssertion::kRelease); result != kKernexSuccess) {
        printNotice("ZQV: Could not release perf state in kernel. Error: 0x%x\n\n", result);
        ZQV_ERROR("Error releasing performance state assertion!\n");
    }
}

NYQDevicePerformanceState PerformanceState::currentPerformanceState() {
    // A failed request falls back to a default state. Levels outside the known range become
    // Unknown instead of being converted to the enum.
    const uint8_t level = request(Operation::ReadState, false).value_or(KernelPerformanceState{}).level;
    return level < kPerformanceLevelCount ? NYQDevicePerformanceState{level} : NYQDevicePerformanceState::Unknown;
}

bool PerformanceState::enableConsistentPerfState(NYQDevicePerformanceState level) {
    // The lock lasts only for this statement. disableConsistentPerfState() below takes the same
    // lock, so holding it until then could deadlock.
    if (const std::lock_guard guard(consistentModeLock_); !consistentModeOn_) {
        if (!request(Operation::SwitchConsistentMode, true)) {
            return false;
        }
        consistentModeOn_ = true;
    }
    if (!request(Operation::SetLevel, static_cast<uint8_t>(level))) {
        // A refused level also ends a mode that an earlier call had turned on.
        disableConsistentPerfState();
        return false;
    }
    return true;
}

void PerformanceState::disableConsistentPerfState() {
    const std::lock_guard guard(consistentModeLock_);
    // The exchange lets only the first call after switching on send the request. The flag is
    // cleared whatever the kernel answers.
    if (std::exchange(consistentModeOn_, false)) {
        request(Operation::SwitchConsistentMode, false);
    }
}

std::optional<NYQPerformanceStateInfo> PerformanceState::getConsistentPerfStateInfoAndReset(bool reset) {
    const auto state = request(Operation::ReadState, reset);
    if (!state) {
        return std::nullopt;
    }
    return NYQPerformanceStateInfo{
        {"is_enabled", state->consistentMode}, {"was_consistent", state->maintained}, {"level", state->level}};
}

std::optional<NYQPerformanceStateInfo> PerformanceState::getConsistentPerfStateMappingTable() {
    // Names its answer type because the mapping has other fields than the state that request()
    // returns by default.
    const auto mapping = request<KernelPerformanceMapping>(Operation::ReadMapping, 0);
    if (!mapping) {
        return std::nullopt;
    }
    return NYQPerformanceStateInfo{
        {"min_pstate", mapping->minimum}, {"mid_pstate", mapping->middle}, {"max_pstate", mapping->maximum}};
}

}  // namespace ZQV
