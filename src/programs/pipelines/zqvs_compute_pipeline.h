// A kernel as encoders bind it, with all that is linked to it: an application's kernel, or one of the driver's own.
#pragma once

#include "memory/zqva_mempool.h"
#include "programs/function_tables/zqvs_function_table_set.h"
#include "programs/pipelines/zqvs_linked_stage.h"
#include "programs/variants/zqvs_compute_variant.h"

namespace nyxel {
class TravikResourceList;
}

namespace ZQV {

/// What the GPU reads of a pipeline when a command of an indirect command buffer uses it.
struct ComputeExecuteIndirectRecord {
    uint8_t branchToStateLoad[12];
    uint32_t launch[10];  ///< A launch command, still without the program's address and the dispatch's sizes.
    uint8_t reserved52[16];
    uint32_t staticThreadgroupBytes;
    uint32_t imageblockWords;
    uint32_t localSpillBytesPerThread;
    uint32_t localSpillBytesOfSimdGroups;
    uint32_t reserved84;
    GpuAddress got;
    GpuAddress global_constructors;
    GpuAddress scs_per_shader_config_table;
};
static_assert(offsetof(ComputeExecuteIndirectRecord, staticThreadgroupBytes) == 0x44);
static_assert(offsetof(ComputeExecuteIndirectRecord, got) == 0x58 && sizeof(ComputeExecuteIndirectRecord) == 112);

class ComputePipeline : public LinkedStage {
public:
    /// Wraps one of the driver's own kernels. The pipeline is ready to be bound.
    explicit ComputePipeline(std::unique_ptr<ComputeProgramVariant> variant);
    /// Wraps an application's kernel. The pipeline must still be linked and finalised.
    ComputePipeline(std::shared_ptr<const ComputeProgramVariant> variant, uint32_t callStackDepth,
                    bool supportsIndirectCommandBuffers);
    ComputePipeline(const ComputePipeline&) = delete;

    const ComputeProgramVariant& variant() const { return static_cast<const ComputeProgramVariant&>(*stageVariant()); }

    /// Lowers `max_wg_size` to what the linked code allows. Returns an error if the kernel itself asks for more.
    std::optional<std::string> limitThreads();
    /// Takes entry `index` of the device's `pipelineTable` (0: any) if indirect command buffers can use the pipeline.
    bool reserveResourceIndex(Device& device, uint32_t index);
    /// Call it after the link. Finishes the program and its ray-tracing data, and updates IndirectPipelineNeeds.
    void finalize(Device& device);
    void createExecuteIndirectState(Device& device);
    /// Copies the state of `source`, except for its ComputeExecuteIndirectRecord and its resource index.
    void shareStateOf(const ComputePipeline& source);

    /// How much threadgroup memory a threadgroup with this many threads needs for its spills.
    uint32_t localSpillBytes(uint32_t threads) const {
        return localSpillBytesPerThread() * threads + localSpillBytesOfSimdGroups();
    }
    uint32_t localSpillBytesPerThread() const { return loader_runtime_state.max_lm_spill_size; }
    uint32_t localSpillBytesOfSimdGroups() const {
        return loader_runtime_state.max_sgpr_lm_size * (ComputeProgramVariant::group_memory_reservation / kSimdWidth);
    }
    /// The most threadgroup and imageblock memory that a threadgroup can take in an indirect dispatch.
    SpillThreadgroup indirectThreadgroupBound() const;
    uint64_t imageblockBytes(uint32_t width, uint32_t height) const;

    void bindResources(TravikResourceList& list) const;
    void enumResources(ResourceVisitor visit) const;
    NYQPipelineBinaries getPipelineBinariesMap(std::string_view prefix = "compute") const;
    void appendProgramAddressTables(NYQMappedBinaries& tables, std::string_view type = "compute") const {
        LinkedStage::appendProgramAddressTables(tables, type, "compute-dylib-resource");
    }

    uint32_t resourceIndex() const { return resource_indirection_heap_allocation.first(); }

    uint32_t max_wg_size;
    const bool supports_indirect_command_buffers;
    /// Whether the kernel reads the global offset table or the constructor table.
    const bool requires_binary_linking_bindings;
    /// The address of the ComputeExecuteIndirectRecord, or 0 without one.
    GpuAddress pipeline_state_gpu_address = 0;
    std::shared_ptr<PipelineFunctionTables> function_tables = std::make_shared<PipelineFunctionTables>();

private:
    ProgramBlock ei_state;
    Mempool::RangeAllocation resource_indirection_heap_allocation;
};

}  // namespace ZQV
