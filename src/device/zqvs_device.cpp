/*
 * Brings up the device-wide state and tears it down. The constructor binds references and starts
 * the members, and setupImmediate() then fills `coreConfig` from the kernel-mode driver and
 * derives from it. setupHWResourcePools() relies on that configuration, so it belongs after
 * setupImmediate().
 */
#include "device/zqvs_device.h"

#include "device/zqvs_data_buffer_params.h"
#include "device/zqvs_driver_connection.h"
#include "device/zqvs_process_settings.h"

namespace ZQV {
namespace {

/// The table of the driver's own intersection functions has 14 rows of 8 columns, each with 8 entries of 16 bytes.
constexpr uint64_t kDriverIntersectionTableBytes = 14 * 8 * 8 * 16;

}  // namespace

// The base class comes first because connection() reads its `deviceRef`, which `performanceState`
// needs here.
Device::Device(ZQVDeviceBase& object, ZQVATelemetry& telemetry, DeviceOptions options)
    : DeviceMemory(object.deviceRef()),
      object(object),
      telemetry(telemetry),
      options(options),
      traceObjectID(object.globalTraceObjectID()),
      performanceState(object, connection()),
      decay([this](float fraction) { purgeDevice(fraction); }) {}

// First stops the work of other threads, then destroys the objects in DeviceSlots, which use the device's memory.
Device::~Device() {
    notificationPort_.reset();
    decay.stop();
    slots.clear();
}

// The queries and derived steps run even after an earlier one has failed. `profileControl_` is
// therefore filled even when this returns false, and profileControl() dereferences it without a
// check.
bool Device::setupImmediate(const KernexAsyncReference& notificationReceiver) {
    notificationPort_ = KernexNotificationPort::create(sys::WorkQueue::global());
    const bool connected = checkDeviceConnectionSanity(connection());
    const bool configured = queryCoreConfig(connection(), coreConfig);
    deriveFromCoreConfig();
    profileControl_.emplace(heaps.code, connection(), coreConfig, nextUniqueId());
    // A failed registration drops the port, so the test below covers both a port that was not
    // created and one that was not registered.
    if (notificationPort_ && !registerForNotifications(connection(), *notificationPort_, notificationReceiver)) {
        notificationPort_.reset();
    }
    if (!connected || !configured || !notificationPort_ || !partialMacroblockAccessQueue) {
        return false;
    }
    // The table takes 14 * 8 * 8 * 16 = 14336 bytes. Without this buffer the whole setup fails.
    driverIntersectionTableBuffer =
        ZQVBuffer::newTableBuffer(deviceRef, intersectionTableArgs(kDriverIntersectionTableBytes));
    return bool(driverIntersectionTableBuffer);
}

// Needs `coreConfig` to be filled. The buffer sizes are fixed by the process's first call to
// setupDataBufferParams(), so a later device gets the same ones.
void Device::deriveFromCoreConfig() {
    spillFigures = {.enabledCoreCount = coreConfig.enabledCoreCount(),
                    .maxCoresInCluster = coreConfig.maxCoresInCluster(),
                    .clusterCount = coreConfig.clusterCount,
                    .corePairCount = coreConfig.corePairCount,
                    .coreVariant = coreConfig.coreVariant,
                    .extraThreadgroupPages = switches.maxThreadgroupMemory,
                    .ptcMax = pageTranslationCacheLimit(),
                    .preemptFormula = switches.preemptMemoryFormula};
    setupDataBufferParams(coreConfig);
}

TravikResourcePools Device::setupHWResourcePools() const {
    return newHWResourcePools(deviceRef, setupDataBufferParams(coreConfig));
}

// If the buffer can't be allocated, the address is 0 and both null entries are still installed.
// Only the read descriptor refers to the buffer.
void Device::setupNullTexture() {
    constexpr uint64_t kBufferBytes = 128;
    constexpr BitField<0, 44> kAddressIn16ByteUnits{};
    nullTexture.buffer = ZQVBuffer::newUntrackedInternalBuffer(deviceRef, kBufferBytes, NYQResourceStorageModePrivate,
                                                               InternalBufferType::NullTexture);
    const GpuAddress address = nullTexture.buffer ? nullTexture.buffer->gpuAddress() : 0;
    // The address goes in without its low four bits: 0x12340 is stored as 0x1234.
    nullTexture.readDescriptor = {0x200000000B6D0019, kAddressIn16ByteUnits(address / 16), 0, 0};
    nullTexture.writeDescriptor = {0x2400000000000019, 0x80000000073C7777, 0x0002200000000000, 0x100};
    textureHeap.setNullEntry(nullTexture.readDescriptor, kTextureReadDescriptors);
    textureHeap.setNullEntry(nullTexture.writeDescriptor, kTextureWriteDescriptors);
}

}  // namespace ZQV
