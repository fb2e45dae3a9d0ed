/*
 * Builds the variants of kernels from the compiler's reply. The base class sets up the program and
 * its state first, then the threadgroup memory sizes are read, and last the launch template is
 * made from both the state and the reply. The limits and flags of a kernel are then copied out for
 * the pipeline to use.
 */
#include "programs/variants/zqvs_compute_variant.h"

#include "compiler/reply/zqvs_compiler_reply.h"
#include "hardware/zqvs_reply_metadata.h"

namespace ZQV {
namespace {

using metadata::orEmpty;

// Reads the sizes from the variant's esl_state, so the base that holds it must be constructed
// before this is called.
CDM::CDMLaunchTemplate launchTemplateOf(const ProgramVariant& variant, const ZQKDeserializedReply& reply) {
    const InvariantSizes sizes = variant.esl_state.invariantSizes();
    return CDM::CDMLaunchTemplate::make(sizes.spillWords, sizes.iprWords, reply.programInfo().launch_flags() != 0);
}

}  // namespace

// Both sizes are rounded up to 16 bytes, but they start in different units: 5 words become 8
// words, and 20 bytes become 32.
ThreadgroupMemory::ThreadgroupMemory(const ZQKDeserializedReply& reply)
    : threadgroup_memory_words(alignUp(orEmpty(reply.programRoot().threadgroup()).memory_words(), 4)),
      static_threadgroup_memory_length(alignUp(reply.programInfo().threadgroup_memory_bytes(), 16)) {}

// Not rounded, so 5 words give 20 bytes where threadgroupBytes() gives 32. It is static because
// the constructors call it for an argument of the first base, before the ThreadgroupMemory base
// exists.
uint32_t ThreadgroupMemory::allocatedBy(const ZQKDeserializedReply& reply) {
    return 4 * orEmpty(reply.programRoot().threadgroup()).memory_words();
}

ComputeProgramVariant::ComputeProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                             const VariantOptions& options)
    : LinkedProgramVariant(kComputeRow, device, reply, options, {.localMemoryBytes = allocatedBy(reply)}),
      ThreadgroupMemory(reply),
      launchTemplate(launchTemplateOf(*this, reply)) {
    const metadata::ComputeInfo& compute = orEmpty(reply.linkerRoot().compute());
    compiler_max_total_threads = compute.max_threads_per_threadgroup();
    // The declared value is kept as well, since a kernel without a limit can't be told apart once
    // 0 has been replaced by the maximum.
    max_total_threads_per_threadgroup = threadLimitOf(compiler_max_total_threads);
    any_threadgroup_size = compute.any_threadgroup_size();
    reflectionFlags = {orEmpty(reply.programRoot().threadgroup()).first_reflection_flag(),
                       compute.second_reflection_flag(), compute.third_reflection_flag()};
    telemetry_flag = compute.telemetry_flag();
    // Only the kernel that chooses threadgroup sizes uses this slot. That kernel may declare writes to the slot's
    // buffer, but only reads the buffer.
    writtenBuffers.clear(kComputeSlotOptimizerEntries);
}

// The constructor doesn't call this, so until someone does, the two fields keep their defaults of
// 0 and false.
void ComputeProgramVariant::readImageblockProperties(const ZQKDeserializedReply& reply) {
    const metadata::ComputeArchInfo& arch = orEmpty(reply.archRoot().compute());
    imageblock_bytes_per_thread = arch.imageblock_bytes_per_thread();
    allows_direct_threadgroup_size_optimization = arch.allows_threadgroup_size_optimization();
}

BlitComputeProgramVariant::BlitComputeProgramVariant(Device& device, const ZQKDeserializedReply& reply)
    : DriverProgramVariant(kBlitComputeRow, device, reply, {.localMemoryBytes = allocatedBy(reply)}),
      ThreadgroupMemory(reply),
      launchTemplate(launchTemplateOf(*this, reply)),
      imageblock_bytes_per_thread(orEmpty(reply.archRoot().compute()).imageblock_bytes_per_thread()) {}

}  // namespace ZQV
