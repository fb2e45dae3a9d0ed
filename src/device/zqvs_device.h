// The device core: everything device-wide that the driver's classes need. It names no class of a higher folder; what
// those keep per device sits in its slots. The device object in the bundle owns it.
#pragma once

#include "device/profiling/zqva_performance_state.h"
#include "device/profiling/zqva_pipeline_state_list.h"
#include "device/profiling/zqva_telemetry.h"
#include "device/profiling/zqvs_profile_control_loader.h"
#include "device/profiling/zqvs_shader_sampling.h"
#include "device/profiling/zqvs_variant_events.h"
#include "device/zqvs_constant_samplers.h"
#include "device/zqvs_device_options.h"
#include "device/zqvs_device_slots.h"
#include "device/zqvs_device_switches.h"
#include "device/zqvs_pool_decay.h"
#include "hardware/shader/zqvs_spill_info.h"
#include "memory/zqvs_device_memory.h"

namespace ZQV {

using TextureDescriptorWords = std::array<uint64_t, 4>;

/// What an unbound texture slot holds.
struct NullTexture {
    Ref<ZQVBuffer> buffer;  ///< Every pass lists it. Empty before the deferred setup.
    TextureDescriptorWords readDescriptor{};
    TextureDescriptorWords writeDescriptor{};
};

/// What tools may change while the device runs.
struct DeviceSettings {
    std::atomic<bool> shaderDebugInfoCaching = false;
    std::atomic<bool> nyxelAssertionsEnabled = false;
    std::atomic<bool> disableComputeEncoderCoalescing = false;
    std::atomic<bool> disableBlitEncoderCoalescing = false;
    std::atomic<bool> disableEncoderCoalescing = false;
};

class Device : public DeviceMemory {
public:
    static Device& of(NYQDevice& device) { return static_cast<Device&>(DeviceMemory::of(device)); }

    Device(ZQVDeviceBase& object, ZQVATelemetry& telemetry, DeviceOptions options);
    ~Device();

    /// Talks to the kernel and builds what depends on its answers. A step that fails does not stop the later ones.
    bool setupImmediate(const KernexAsyncReference& notificationReceiver);

    // Steps of the deferred setup.
    TravikResourcePools setupHWResourcePools() const;
    void setupNullTexture();

    /// For program variants, dynamic libraries and the like. The first is 1.
    uint64_t nextUniqueId() { return nextUniqueId_.fetch_add(1, std::memory_order_relaxed); }
    /// Whether state-load programs leave out the wait after a round of loads, which works around an erratum.
    bool omitsStateLoadWaits() const {
        return switches.gin1087WorkaroundDisabled || coreConfig.needsNoStateLoadWaits();
    }

    KernexConnect connection() const { return TravikDeviceGetConnect(deviceRef); }
    USCProfileControlStateLoaderGen1& profileControl() { return *profileControl_; }
    const USCProfileControlStateLoaderGen1& profileControl() const { return *profileControl_; }

    ZQVDeviceBase& object;
    ZQVATelemetry& telemetry;
    const DeviceOptions options;
    const DeviceSwitches switches = DeviceSwitches::read();
    const uint64_t traceObjectID;
    DeviceSettings settings;

    // Fixed once the device is created.
    ZQVGPUCoreConfig coreConfig;
    SpillCoreFigures spillFigures;
    Ref<ZQVBuffer> driverIntersectionTableBuffer;
    /// Partly covered macroblocks take turns here. Whole ones stay on the caller's thread.
    const Ref<sys::WorkQueue> serialMacroblockQueue =
        sys::WorkQueue::serial("zqv.CompressedTexturePartialMacroblockAccess");

    NullTexture nullTexture;
    /// The last that a pass chose for itself: the width, and from bit 16 up the height.
    std::atomic<uint32_t> defaultTileSize = 0;
    TravikGroupSet resourceGroupIdentifiers{};  ///< Those in use. It changes only on the resource groups' queue.
    PipelineStateList pipelineStates{switches.internalBuild};
    PerformanceState performanceState;
    ShaderSampling shaderSampling;
    PoolDecay decay;
    VariantEventRegistry variantEvents{switches.internalBuild};
    SamplerTables samplers{object, samplerHeap};
    DeviceSlots slots;

private:
    void deriveFromCoreConfig();

    std::atomic<uint64_t> nextUniqueId_ = 1;
    std::optional<USCProfileControlStateLoaderGen1> profileControl_;
    std::unique_ptr<KernexNotificationPort> notificationPort_;
};

}  // namespace ZQV
