/*
 * Prepares a compiled kernel for dispatch, both directly and from an indirect command buffer. An
 * application's kernel is constructed, linked through the base class, lowered by limitThreads()
 * and then finalised. finalize() reads `max_wg_size` for the device-wide maxima, so the limit must
 * be settled before it. createExecuteIndirectState() comes last, since its record holds the
 * address of a table that finalize() creates. The driver's own kernels need none of these steps:
 * their constructor completes the program at once.
 */
#include "programs/pipelines/zqvs_compute_pipeline.h"

#include "hardware/isa/zqvs_flow_instructions.h"
#include "platform/travik/memory/resource_list.h"
#include "programs/pipelines/zqvs_indirect_needs.h"
#include "submission/zqvs_resource_usage.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

// Stands in for the imageblock's real size, which is unknown for an indirect dispatch.
constexpr uint32_t kMaxImageblockPixels = 32 * 32;

}  // namespace

// The initialisers read the parameter `variant`, which hides the method of that name. Only the
// body moves from it, so they still see a valid pointer.
ComputePipeline::ComputePipeline(std::shared_ptr<const ComputeProgramVariant> variant, uint32_t callStackDepth,
                                 bool supportsIndirectCommandBuffers)
    : max_wg_size(variant->max_total_threads_per_threadgroup),
      supports_indirect_command_buffers(supportsIndirectCommandBuffers),
      requires_binary_linking_bindings(variant->readsGlobalOffsets() || variant->readsConstructors()) {
    setVariant(std::move(variant), callStackDepth);
}

ComputePipeline::ComputePipeline(std::unique_ptr<ComputeProgramVariant> variant)
    : ComputePipeline(std::shared_ptr<const ComputeProgramVariant>(std::move(variant)), 1, false) {
    // This constructor's caller links nothing to the kernel, so its needs are already final here.
    completeProgram();
}

// A library limit of 0 means that there is none. Example: `max_wg_size` is 1024 and the libraries
// allow 512. If `compiler_max_total_threads` is 0, the pipeline goes on with 512; otherwise the
// caller gets the error and `max_wg_size` stays 1024.
std::optional<std::string> ComputePipeline::limitThreads() {
    const uint32_t limit = loader_runtime_state.max_tptg_from_dylibs;
    if (limit == 0 || limit >= max_wg_size) {
        return std::nullopt;
    }
    if (variant().compiler_max_total_threads != 0) {
        return sys::format(
            "maxTotalThreadsPerThreadgroup specified in the pipeline descriptor[%d] is larger than "
            "the values specified by the linked dynamic libraries[%d]",
            static_cast<int>(max_wg_size), static_cast<int>(limit));
    }
    max_wg_size = limit;
    return std::nullopt;
}

// True without an entry if the pipeline doesn't support indirect command buffers; false only if
// the allocation fails. createExecuteIndirectState() writes through this allocation, so reserve
// the entry first.
bool ComputePipeline::reserveResourceIndex(Device& device, uint32_t index) {
    if (!supports_indirect_command_buffers) {
        return true;
    }
    resource_indirection_heap_allocation = Mempool::RangeAllocation(device.pipelineTable, 1, index);
    return static_cast<bool>(resource_indirection_heap_allocation);
}

// Both pipelines then point to the same PipelineFunctionTables object. The two constant flags
// aren't copied: they keep what this pipeline's constructor gave them.
void ComputePipeline::shareStateOf(const ComputePipeline& source) {
    inheritFrom(source);
    max_wg_size = source.max_wg_size;
    function_tables = source.function_tables;
}

// The order matters: the table stores the payload layout, so the sizes of the intersection
// functions must be merged first. `intersectionSpill` must be set before the device's figures are
// raised from it.
void ComputePipeline::finalize(Device& device) {
    completeProgram();
    computeMaximumRayPayloadSizes();
    createScsPerShaderConfigTable(device, supports_indirect_command_buffers);
    constructSpillParamsForIntersection(device);
    if (!supports_indirect_command_buffers) {
        return;
    }

    IndirectPipelineNeeds& needs = IndirectPipelineNeeds::of(device);
    if (loader_runtime_state.ray_ifb_payload_variants != 0) {
        needs.ifbEmulationInUse = true;
    }
    // All figures are raised under one lock, so pipelines finalised on several threads can't lose
    // each other's maxima.
    needs.with([&](IndirectPipelineNeeds::Figures& figures) {
        figures.compute.checkSpillParamsForCompute(spillBytes(), indirectThreadgroupBound());
        // `intersectionSpill` is empty for a stage without intersection functions, hence the
        // default.
        figures.compute.config.mergeFrom(intersectionSpill.value_or(SpillConfig{}));
        figures.computePayload.merge(loader_runtime_state.ray_payload_size_align);
        figures.buffersWrittenByKernels |= variant().writtenBuffers;
    });
}

void ComputePipeline::createExecuteIndirectState(Device& device) {
    const ComputeProgramVariant& kernel = variant();
    ComputeExecuteIndirectRecord record{};
    ZQVUvraInstruction_B_0{kernel.esl_state.indirectProgramAddress()}.emit(record.branchToStateLoad);
    // Takes the kernel's launch template, but with the launch flag at 0 and indirect execution at
    // 1.
    const CDM::CDMLaunchTemplate launch{CDM::LaunchHeaderWord::kLaunchFlag.with(kernel.launchTemplate.header, 0),
                                        kernel.launchTemplate.program | CDM::LaunchProgramWord::kIndirectExecution(1)};
    CDM::writeLaunch(record.launch, launch, {});
    record.staticThreadgroupBytes = kernel.threadgroupBytes();
    // Rounded up to whole words: 6 bytes per thread give 2.
    record.imageblockWords = divideRoundingUp(kernel.imageblock_bytes_per_thread, 4);
    record.localSpillBytesPerThread = localSpillBytesPerThread();
    record.localSpillBytesOfSimdGroups = localSpillBytesOfSimdGroups();
    record.got = loader_runtime_state.gotAddress();
    record.global_constructors = loader_runtime_state.constructorsAddress();
    record.scs_per_shader_config_table = scs_per_shader_config_table.gpuAddress();

    // The record begins with a branch instruction, so its block comes from a code heap. It is
    // filled on the stack first and then copied whole, with the reserved bytes at 0.
    ei_state = ProgramBlock(device.heaps, device.heaps.indirectCode, sizeof record);
    storeUnaligned(ei_state.data(), record);
    pipeline_state_gpu_address = ei_state.address();
    resource_indirection_heap_allocation.write(pipeline_state_gpu_address);
}

// If the kernel takes threadgroup buffers, their sizes depend on the command, so the full
// kMaxThreadgroupMemory is assumed. Otherwise the static length is exact. Spills are counted for
// `max_wg_size` threads, and the sum is capped at the local memory limit.
SpillThreadgroup ComputePipeline::indirectThreadgroupBound() const {
    const ComputeProgramVariant& kernel = variant();
    const bool takesBuffers = !kernel.view().threadgroupBuffers.empty();
    const uint32_t bytes = takesBuffers ? kMaxThreadgroupMemory : kernel.static_threadgroup_memory_length;
    return {.memoryBytes = std::min(bytes + localSpillBytes(max_wg_size), SpecLM::kMaxLocalMemory),
            .imageblockBytes = alignUp(kernel.imageblock_bytes_per_thread, 4) * kMaxImageblockPixels};
}

// Rounds the bytes per thread up to a multiple of 4 and each side up to a power of two. With 6
// bytes, 20 x 9 pixels take 8 * 32 * 16 = 4096 bytes. An empty size needs the early return,
// because std::bit_ceil(0) is 1.
uint64_t ComputePipeline::imageblockBytes(uint32_t width, uint32_t height) const {
    if (width == 0 || height == 0) {
        return 0;
    }
    return alignUp<uint64_t>(variant().imageblock_bytes_per_thread, 4) * std::bit_ceil<uint64_t>(width) *
           std::bit_ceil<uint64_t>(height);
}

void ComputePipeline::bindResources(TravikResourceList& list) const {
    const auto add = [&](const TravikNyxelResource* resource) {
        TravikResourceListAddResource(&list, resource, kUsageDriver);
    };
    variant().esl_state.forEachResource(add);
    if (isLinked()) {
        forEachLinkedResource([&](TravikNyxelResource& resource) { add(&resource); });
    }
}

// Hides the base method, which isn't virtual: a call through a LinkedStage reference leaves out
// the indirect resources and the record. The record exists only after
// createExecuteIndirectState().
void ComputePipeline::enumResources(ResourceVisitor visit) const {
    LinkedStage::enumResources(visit);
    variant().esl_state.forEachIndirectResource([&](TravikNyxelResource* resource) { visit(*resource); });
    if (ei_state) {
        visit(*ei_state.resource());
    }
}

NYQPipelineBinaries ComputePipeline::getPipelineBinariesMap(std::string_view prefix) const {
    NYQPipelineBinaries binaries;
    addPipelineBinaries(binaries, std::string(prefix));
    return binaries;
}

}  // namespace ZQV
