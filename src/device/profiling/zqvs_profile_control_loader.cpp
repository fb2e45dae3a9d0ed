#include "device/profiling/zqvs_profile_control_loader.h"

#include "device/zqvs_process_settings.h"
#include "hardware/isa/zqvs_flow_instructions.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_math.h"

namespace ZQV {

USCProfileControlStateLoaderGen1::USCProfileControlStateLoaderGen1(Heap& codeHeap, KernexConnect kernel,
                                                                   const ZQVGPUCoreConfig& config, uint64_t uniqueId)
    : kernel_(kernel), uniqueId_(uniqueId), control_(config.clusterCount, config.coresPerCluster) {
    // There are two copies of the profile-control program. Vertex and intersection programs call the second, which has
    // other settings. A shader core finds its entry in a copy by putting the core's number into the low bits of the
    // copy's address, so both copies are aligned.
    const uint64_t copySize = uint64_t{config.clusterCount} * USCProfileControlGen1::kBlockBytes;
    const uint64_t alignment = std::bit_ceil(copySize);
    const uint64_t secondCopy = alignUp(copySize, alignment);
    allocation_ = codeHeap.allocateImpl(secondCopy + copySize + alignment);
    emitNops(allocation_.cpuAddress<uint8_t>(), allocation_.size());

    const GpuAddress base = alignUp(allocation_.gpuAddress(), alignment);
    program_.groupAddress = {base, base + secondCopy};
    if (isPerCoreProfileControlDisabled()) {
        program_.sharedEntryIndex = config.coresPerCluster;
    }
    readKernelState();
    for (size_t group = 0; group < program_.groupAddress.size(); ++group) {
        control_.emitGlobalConfigurationInit(group != 0, groupProgram(group));
    }
}

uint8_t* USCProfileControlStateLoaderGen1::groupProgram(size_t group) const {
    return allocation_.cpuAddress<uint8_t>() + (program_.groupAddress[group] - allocation_.gpuAddress());
}

bool USCProfileControlStateLoaderGen1::readKernelState() {
    KernelProfileControl record{.request = KernelProfileControl::kReadState};
    if (KernexConnectCallStructMethod(kernel_, kKernelMethodProfileControl, KernexBytes(record), KernexBytes(record)) !=
        kKernexSuccess) {
        ZQV_ERROR("Error, failed to get global USC profile control setting from kernel!");
        control_.initializeWithDefaults();
        return false;
    }
    control_.initializeWithKernelState(record);
    return true;
}

void USCProfileControlStateLoaderGen1::updateFromKernel() {
    const USCProfileControlGen1 previous = control_;
    if (!readKernelState()) {
        printNotice(
            "ZQV: Cannot determine the current kernel state of USC profile control. Falling back on default "
            "settings\n");
    }
    for (size_t group = 0; group < program_.groupAddress.size(); ++group) {
        if (previous.masksValid()) {
            previous.atomicWriteBranchBlocks(previous.masks(), groupProgram(group), /*toFirst=*/true);
        }
        control_.emitGlobalConfigurationUpdate(group != 0, groupProgram(group));
    }
}

void USCProfileControlStateLoaderGen1::appendProgramAddressTables(NYQMappedBinaries& tables,
                                                                  NYQPipelineBinaries& binaries) const {
    constexpr char kType[] = "usc-profile-ctl-sl";
    tables.push_back({allocation_.gpuAddress(), allocation_.size(), uniqueId_, kType});
    binaries[kType].push_back(
        {.binary = makeData(allocation_.cpuAddress(), allocation_.size()), .uniqueIdentifier = uniqueId_});
}

}  // namespace ZQV
