/*
 * Registers deadline profiles with the kernel, unregisters them when the object is destroyed, and
 * creates debug encoders. Both create functions return null on failure.
 */
#include "submission/zqva_submission_objects.h"

#include "hardware/commands/zqvs_kernel_methods.h"

namespace ZQV {

Ref<ZQVQ7TFamilyDeadlineProfile> ZQVQ7TFamilyDeadlineProfile::create(TravikDevice& device, uint64_t executionSize) {
    const KernexConnect kernel = TravikDeviceGetConnect(device);
    // The same record is input and output: it carries the size in and the identifier back. Only
    // the kernel's copy of the size is reduced to 32 bits, while executionSize_ keeps the full
    // value.
    KernelDeadlineProfile record{.executionSize = saturate<uint32_t>(executionSize)};
    if (KernexConnectCallStructMethod(kernel, kKernelMethodCreateDeadlineProfile, KernexBytes(record),
                                      KernexBytes(record)) != kKernexSuccess) {
        return nullptr;
    }
    auto profile = makeRef<ZQVQ7TFamilyDeadlineProfile>();
    profile->setDevice(device.object());
    profile->kernel_ = kernel;
    profile->executionSize_ = executionSize;
    profile->identifier_ = record.identifier;
    return profile;
}

ZQVQ7TFamilyDeadlineProfile::~ZQVQ7TFamilyDeadlineProfile() {
    if (identifier_ != 0) {
        KernelDeadlineProfile record{.identifier = identifier_};
        KernexConnectCallStructMethod(kernel_, kKernelMethodDestroyDeadlineProfile, KernexBytes(record), {});
    }
}

Ref<ZQVQ7TFamilyDebugContext> ZQVQ7TFamilyDebugContext::create(TravikNyxelCommandBuffer& commandBuffer) {
    auto encoder = makeRef<ZQVQ7TFamilyDebugContext>();
    // If initialization fails, the local reference releases the encoder on return.
    return encoder->initWithCommandBuffer(commandBuffer) ? encoder : nullptr;
}

}  // namespace ZQV
