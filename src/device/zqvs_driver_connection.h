// The calls to the kernel-mode driver with which a device starts. Failures are logged.
#pragma once

#include "hardware/commands/zqvs_kernel_methods.h"
#include "platform/kernex/kernex.h"
#include "support/zqvs_base.h"

namespace ZQV {

/// Checks that the kernel-mode driver answers. After one success, later calls do nothing.
bool checkDeviceConnectionSanity(KernexConnect connect);

bool queryCoreConfig(KernexConnect connect, ZQVGPUCoreConfig& config);

bool registerForNotifications(KernexConnect connect, KernexNotificationPort& port,
                              const KernexAsyncReference& reference);

}  // namespace ZQV
