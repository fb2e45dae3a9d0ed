// Keeps the GPU at a performance level, by an object that the application holds or by a mode of the kernel-mode driver.
#pragma once

#include "hardware/commands/zqvs_kernel_methods.h"
#include "platform/kernex/kernex.h"
#include "platform/system/lock.h"
#include "support/zqvs_base.h"

#include <nyxel/error.h>
#include <nyxel/performance_state.h>

#include <optional>

namespace ZQV {

class ZQVQ7TFamilyPerformanceStateAssertion;

class PerformanceState {
public:
    /// `device` owns this object. Each assertion holds a reference to the device.
    PerformanceState(NYQObject& device, KernexConnect kernel) : device_(device), kernel_(kernel) {}

    /// Returns the existing assertion if there is one for `level`. Fails while there is one for another level.
    Ref<NYQPerformanceStateAssertion> newPerformanceStateAssertion(NYQDevicePerformanceState level,
                                                                   Ref<NYQError>* error);
    NYQDevicePerformanceState currentPerformanceState();

    bool enableConsistentPerfState(NYQDevicePerformanceState level);
    void disableConsistentPerfState();
    std::optional<NYQPerformanceStateInfo> getConsistentPerfStateInfoAndReset(bool reset);
    std::optional<NYQPerformanceStateInfo> getConsistentPerfStateMappingTable();

private:
    friend class ZQVQ7TFamilyPerformanceStateAssertion;
    using Operation = KernelPerformanceRequest::Operation;

    void removePerformanceStateAssertion(const NYQPerformanceStateAssertion& assertion);
    KernexReturn sendAssertion(uint8_t level);
    template <class Answer = KernelPerformanceState>
    std::optional<Answer> request(Operation operation, uint8_t argument);

    NYQObject& device_;
    const KernexConnect kernel_;

    sys::UnfairLock assertionLock_;
    WeakRef<NYQPerformanceStateAssertion> assertion_;
    /// The latest assertion. The destructor of an older one must not release the level that this one holds.
    const NYQPerformanceStateAssertion* holder_ = nullptr;

    sys::UnfairLock consistentModeLock_;
    bool consistentModeOn_ = false;
};

}  // namespace ZQV
