// The variants of an application's and the driver's kernels, and of the blit programs that run as kernels.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "programs/variants/zqvs_linked_variant.h"

namespace ZQV {

struct ThreadgroupMemory {
    ThreadgroupMemory() = default;
    explicit ThreadgroupMemory(const ZQKDeserializedReply& reply);

    /// The threadgroup memory of the program's own variables. Threadgroup buffers that the application binds follow it.
    uint32_t threadgroupBytes() const { return threadgroup_memory_words * uint32_t{sizeof(uint32_t)}; }

    uint32_t threadgroup_memory_words = 0;
    /// The size in bytes that the pipeline reports to the application.
    uint32_t static_threadgroup_memory_length = 0;

    /// The bytes of threadgroup memory that the GPU allocates when it loads the program.
    static uint32_t allocatedBy(const ZQKDeserializedReply& reply);
};

/// The most threads in a threadgroup of a program. `declared` is the limit that the program sets, or 0 if it sets none.
constexpr uint32_t threadLimitOf(uint32_t declared) {
    return declared != 0 ? declared : kMaxThreadsPerThreadgroup;
}

class ComputeProgramVariant final : public LinkedProgramVariant, public ThreadgroupMemory {
public:
    /// The most threads that a shader core holds at once. Threadgroup memory for spills is reserved for all of them.
    static constexpr uint32_t group_memory_reservation = 3072;

    ComputeProgramVariant(Device& device, const ZQKDeserializedReply& reply, const VariantOptions& options = {});

    std::shared_ptr<LinkedProgramVariant> newCopy() const override {
        return std::make_shared<ComputeProgramVariant>(*this);
    }

    void readImageblockProperties(const ZQKDeserializedReply& reply);

    bool usesFastIntegerDivide() const { return esl_state.bufferUnion().test(kComputeSlotFastDivide); }

    /// The part of a dispatch command that depends only on the kernel.
    CDM::CDMLaunchTemplate launchTemplate;

    uint32_t compiler_max_total_threads = 0;  ///< 0 when the kernel sets no limit.
    uint32_t max_total_threads_per_threadgroup = 0;
    /// If false, the threads of a threadgroup must be a multiple of 32.
    bool any_threadgroup_size = false;
    std::array<bool, 3> reflectionFlags{};

    uint32_t imageblock_bytes_per_thread = 0;
    bool allows_direct_threadgroup_size_optimization = false;
};

class BlitComputeProgramVariant final : public DriverProgramVariant, public ThreadgroupMemory {
public:
    BlitComputeProgramVariant(Device& device, const ZQKDeserializedReply& reply);

    CDM::CDMLaunchTemplate launchTemplate;
    uint32_t imageblock_bytes_per_thread = 0;
};

}  // namespace ZQV
