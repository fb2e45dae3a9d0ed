// Synchronisation: pipeline stages, fences between the passes of one queue, and events between queues and the CPU.
#pragma once

#include <nyxel/device_object.h>

namespace nyxel {

using NYQStages = uint64_t;
inline constexpr NYQStages NYQStageVertex = 1 << 0;
inline constexpr NYQStages NYQStageFragment = 1 << 1;
inline constexpr NYQStages NYQStageTile = 1 << 2;
inline constexpr NYQStages NYQStageObject = 1 << 3;
inline constexpr NYQStages NYQStageMesh = 1 << 4;
inline constexpr NYQStages NYQStageResourceState = 1 << 26;
inline constexpr NYQStages NYQStageDispatch = 1 << 27;
inline constexpr NYQStages NYQStageBlit = 1 << 28;
inline constexpr NYQStages NYQStageAccelerationStructure = 1 << 29;
inline constexpr NYQStages NYQStageMachineLearning = 1 << 30;
inline constexpr NYQStages NYQStageAll = 0x7FFFFFFFFFFFFFFF;

/// Which memory a barrier makes visible.
using NYQ4VisibilityOptions = uint32_t;
inline constexpr NYQ4VisibilityOptions NYQ4VisibilityOptionNone = 0;
inline constexpr NYQ4VisibilityOptions NYQ4VisibilityOptionDevice = 1;
inline constexpr NYQ4VisibilityOptions NYQ4VisibilityOptionResourceAlias = 2;

/// The kinds of memory that memoryBarrierWithScope() covers.
using NYQBarrierScope = uint64_t;
inline constexpr NYQBarrierScope NYQBarrierScopeBuffers = 1;
inline constexpr NYQBarrierScope NYQBarrierScopeTextures = 2;
inline constexpr NYQBarrierScope NYQBarrierScopeRenderTargets = 4;

class NYQFence : public NYQDeviceObject {};

/// A 64-bit value that only grows. Work can wait until it has reached a given value.
class NYQEvent : public NYQDeviceObject {};

/// An event that the CPU can read, signal and wait for as well.
class NYQSharedEvent : public NYQEvent {
public:
    virtual uint64_t signaledValue() const = 0;
    virtual void setSignaledValue(uint64_t value) = 0;
    /// False if the timeout expired first.
    virtual bool waitUntilSignaledValue(uint64_t value, uint64_t timeoutMS) = 0;
};

}  // namespace nyxel
