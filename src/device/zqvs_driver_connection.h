// The exchanges with the kernel-mode driver by which a device starts. Each logs its own failure.
#pragma once

#include "hardware/commands/zqvs_kernel_methods.h"
#include "platform/kernex/kernex.h"
#include "support/zqvs_base.h"

namespace ZQV {

/// Checks that the kernel driver answers and describes itself. After one success a process does not ask again.
bool checkDeviceConnectionSanity(KernexConnect connect);

bool queryCoreConfig(KernexConnect connect, ZQVGPUCoreConfig& config);

bool registerForNotifications(KernexConnect connect, KernexNotificationPort& port,
                              const KernexAsyncReference& reference);

}  // namespace ZQV
