/*
 * Makes the calls to the kernel-mode driver that setting up a device needs: a check of the driver,
 * a query for the core configuration, and the registration for notifications. Each failure is
 * logged and returned as false, and the caller decides what to do. Only the check is remembered
 * for the process, while the other two run for each device.
 */
#include "device/zqvs_driver_connection.h"

#include "platform/system/fork.h"
#include "platform/system/lock.h"
#include "support/zqvs_diagnostics.h"

#include <cstring>
#include <mutex>

namespace ZQV {
namespace {

// Set only after a check has passed, so after a failure the next call tries again.
std::atomic<bool> sDeviceConnectionSanityChecked = false;
struct DeviceConnectionSanityLock : sys::ProcessLock<sys::UnfairLock> {};

bool getDriverInfo(KernexConnect connect, KernelDriverInfo& info) {
    const KernexReturn result = KernexConnectCallStructMethod(connect, kKernelMethodDriverInfo, {}, KernexBytes(info));
    if (result != kKernexSuccess) {
        ZQV_ERROR("KernexConnectCallStructMethod method:%u for:%s failed (0x%x - %s)", kKernelMethodDriverInfo,
                  __func__, result, KernexErrorString(result));
    }
    return result == kKernexSuccess;
}

}  // namespace

// Once a check has passed, later calls return true without looking at `connect`, even if it is
// null.
bool checkDeviceConnectionSanity(KernexConnect connect) {
    if (sDeviceConnectionSanityChecked) {
        return true;
    }
    const std::lock_guard guard(sys::onlyOne<DeviceConnectionSanityLock>());
    // Another thread may have finished the check while this one waited for the lock.
    if (sDeviceConnectionSanityChecked) {
        return true;
    }
    if (!connect) {
        ZQV_ERROR("Not connected to kernel mode device.");
        return false;
    }
    KernelDriverInfo info;
    if (!getDriverInfo(connect, info)) {
        ZQV_ERROR(
            "Could not query driver information from the KMD - This probably indicates a build, setup, or consistency "
            "issue");
        return false;
    }
    // The driver fills an array of fixed size, and strnlen() keeps the read inside it if no
    // terminator is there.
    const std::string_view features(info.features, strnlen(info.features, sizeof info.features));
    if (features.empty()) {
        ZQV_ERROR("The KMD features string is empty - This probably indicates a build, setup, or consistency issue");
        return false;
    }
    // A driver without this word causes only a notice, and the check still passes.
    if (features.find("release") == features.npos) {
        printNotice("ZQV: NOTE: UMD was built in RELEASE mode, but KMD was not; is this what you intended?\n");
    }
    sDeviceConnectionSanityChecked = true;
    return true;
}

// The cluster count is raised to at least 1 even when the call fails, because
// Device::setupImmediate() goes on to derive figures from the configuration before it looks at the
// result.
bool queryCoreConfig(KernexConnect connect, ZQVGPUCoreConfig& config) {
    const KernexReturn result =
        KernexConnectCallStructMethod(connect, kKernelMethodCoreConfig, {}, KernexBytes(config));
    if (result != kKernexSuccess) {
        ZQV_ERROR("Kernex KernexConnectCallStructMethod with selector %u failed. %u: %s", kKernelMethodCoreConfig,
                  result, KernexErrorString(result));
    }
    config.clusterCount = std::max(config.clusterCount, 1u);  // ContextSwitchSizes divides by it.
    return result == kKernexSuccess;
}

// The driver call gets the port's address. Device therefore holds the port in `notificationPort_`
// and drops it if this returns false.
bool registerForNotifications(KernexConnect connect, KernexNotificationPort& port,
                              const KernexAsyncReference& reference) {
    const KernexReturn result =
        KernexConnectCallAsyncScalarMethod(connect, kKernelMethodRegisterNotifications, &port, reference);
    if (result != kKernexSuccess) {
        ZQV_ERROR("Kernex KernexConnectCallAsyncScalarMethod call with selector %u failed. %u: %s",
                  kKernelMethodRegisterNotifications, result, KernexErrorString(result));
    }
    return result == kKernexSuccess;
}

}  // namespace ZQV
