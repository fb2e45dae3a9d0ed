// The Device class, with everything device-wide that the driver's classes need. It belongs to the device object that
// applications hold. Classes that Device does not know keep their device-wide objects in its `slots`.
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

/// The texture that programs find in a slot with nothing bound.
struct NullTexture {
    Ref<ZQVBuffer> buffer;  ///< Every pass makes it resident. Null before setupNullTexture().
    TextureDescriptorWords readDescriptor{};
    TextureDescriptorWords writeDescriptor{};
};

/// What developer tools may change while the device runs.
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

    /// Asks the kernel-mode driver for the GPU's configuration, and sets up what depends on it.
    bool setupImmediate(const KernexAsyncReference& notificationReceiver);

    TravikResourcePools setupHWResourcePools() const;
    void setupNullTexture();

    /// A number by which tools know a program variant, dynamic library or the like. The first is 1.
    uint64_t nextUniqueId() { return nextUniqueId_.fetch_add(1, std::memory_order_relaxed); }
    /// Whether state-load programs omit the waits that work around erratum GIN-1087. They do if the GPU doesn't have
    /// this erratum, or if a setting turns the workaround off.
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
    /// CPU writes to a part of a compressed macroblock run here one by one. Whole macroblocks need no queue.
    const Ref<sys::WorkQueue> partialMacroblockAccessQueue =
        sys::WorkQueue::serial("zqv.CompressedTexturePartialMacroblockAccess");

    NullTexture nullTexture;
    /// The tile size that the driver last chose for a render pass: the width, and from bit 16 up the height.
    std::atomic<uint32_t> defaultTileSize = 0;
    TravikGroupSet resourceGroupIdentifiers{};  ///< Identifiers in use. Only access them on the resource groups' queue.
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
