// The device's profile-control program, which GPU programs call to apply the kernel-mode driver's settings.
#pragma once

#include "hardware/isa/zqvs_profile_control.h"
#include "memory/zqvs_heap.h"
#include "platform/kernex/kernex.h"

#include <nyxel/pipeline_binaries.h>

namespace ZQV {

class USCProfileControlStateLoaderGen1 {
public:
    USCProfileControlStateLoaderGen1(Heap& codeHeap, KernexConnect kernel, const ZQVGPUCoreConfig& config,
                                     uint64_t uniqueId);

    const ProfileControlProgram& program() const { return program_; }
    const HeapAllocation& allocation() const { return allocation_; }

    /// Reads the kernel's settings again and rewrites the program, even while shader cores run it.
    void updateFromKernel();
    void appendProgramAddressTables(NYQMappedBinaries& tables, NYQPipelineBinaries& binaries) const;

private:
    /// If the kernel does not answer, uses default settings and returns false.
    bool readKernelState();
    uint8_t* groupProgram(size_t group) const;

    const KernexConnect kernel_;
    const uint64_t uniqueId_;
    USCProfileControlGen1 control_;
    HeapAllocation allocation_;
    ProfileControlProgram program_;
};

}  // namespace ZQV
