// Creation, deferred setup, notifications and teardown of the device object.
#include "bundle/zqva_device.h"

#include "compiler/zqva_compiler_target.h"
#include "device/zqvs_substream_processor.h"
#include "programs/driver/zqvs_driver_shaders.h"
#include "support/zqva_trace_event.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_util.h"

namespace ZQV {
namespace {

/// Called on WorkQueue::global() for notifications from the operating system, until the device's teardown begins.
void deviceNotificationCallback(void* argument, int32_t result, uint64_t type, uint64_t value) {
    Device& core = *static_cast<Device*>(argument);
    if (result != 0) {
        return;
    }
    switch (static_cast<KernelNotification>(type)) {
        case KernelNotification::SamplerPatch: return core.samplers.applyNotification(narrow<uint32_t>(value));
        case KernelNotification::ProfileControlChanged: return core.profileControl().updateFromKernel();
        default: return ZQV_ERROR("Invalid ZQV device notification");
    }
}

}  // namespace

Ref<ZQVQ7TDevice> ZQVQ7TDevice::create(uint32_t acceleratorPort) {
    auto device = makeRef<ZQVQ7TDevice>();
    if (!device->initWithAcceleratorPort(acceleratorPort)) {
        return nullptr;
    }
    const bool hasTarget = device->core().coreConfig.revision == GpuRevision::A0;
    return device->setupCompiler(hasTarget ? kQ7TRevisionA0 : 0) ? device : nullptr;
}

bool ZQVQ7TFamilyDevice::initWithAcceleratorPort(uint32_t port) {
    const DeviceOptions options = gatherDeviceOptions().options;
    if (!TravikNyxelDevice::initWithAcceleratorPort(port, options.kernelOptions())) {
        return false;
    }
    zqvaSignpostInitialize();
    _impl = std::make_unique<Device>(*this, _telemetry, options);
    memory_ = _impl.get();

    const bool succeeded = core().setupImmediate({.callback = deviceNotificationCallback, .argument = &core()});
    _telemetry.start(familyName(), core().connection());
    setSegmentByteThreshold(getSystemMemorySize());
    if (!succeeded) {
        ZQV_ERROR("Device creation failed");
        return false;
    }
    core().slots.emplace<EncoderComputeServiceCDMSubstreamProcessor>();
    _registerForSignpostEnablement();
    return true;
}

/// Makes each trace of a profiling tool begin with a list of the existing resources and labelled pipelines.
void ZQVQ7TFamilyDevice::_registerForSignpostEnablement() {
    _signpostEnablementCallback = [weakDevice = WeakRef(this)](bool enabled) {
        if (Ref<ZQVQ7TFamilyDevice> device = enabled ? weakDevice.lock() : nullptr) {
            device->core().pipelineStates.announce();
            device->deviceRef().memoryInfo().getAnnotationListAndEmitResourceInfo();
            // Releases `device` on another queue: this may be the last reference, and the device's destructor waits for
            // the queue that runs this callback.
            sys::WorkQueue::global().async([released = std::move(device)] {});
        }
    };
    zqvaSignpostRegisterForEnablement(_signpostEnablementCallback);
}

void ZQVQ7TFamilyDevice::performDeferredSetup() {
    deviceRef().setHwResourcePool(core().setupHWResourcePools());
    core().setupIndexPools();
    DeviceUSCStateLoader::setup(core());
    compileDriverShaders(core());
    FragmentSyncLibrary::setupIfNeeded(core());
    core().setupNullTexture();
    core().decay.start();
}

// Destroys `_impl` before all else, since objects that it owns call this device object when they are destroyed.
ZQVQ7TFamilyDevice::~ZQVQ7TFamilyDevice() {
    zqvaSignpostDeregisterForEnablement(_signpostEnablementCallback);
    _impl.reset();
}

void ZQVQ7TFamilyDevice::_purgeDevice() {
    core().purgeDevice(1);
    TravikNyxelDevice::_purgeDevice();
}

}  // namespace ZQV
