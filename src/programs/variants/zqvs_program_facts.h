// What the compiler says about a program, whatever its stage: identity, sizes, side effects and statistics.
#pragma once

#include "hardware/shader/zqvs_argument_mask.h"
#include "hardware/shader/zqvs_ray_payload.h"
#include "hardware/shader/zqvs_spill_info.h"

#include <string>
#include <vector>

namespace ZQV {

class ZQKDeserializedReply;

struct CompileStatistics {
    CompileStatistics() = default;
    explicit CompileStatistics(const ZQKDeserializedReply& reply);

    uint32_t temporaryRegisterCount = 0;
    uint32_t instructionCount = 0;
    float compilationTime = 0;  ///< In milliseconds.
    uint32_t uniformRegisterCount = 0;
    uint32_t aluCount = 0;
    uint32_t threadgroupAtomicCount = 0;
    uint32_t threadgroupLoadCount = 0;
    uint32_t threadgroupStoreCount = 0;
    uint32_t deviceAtomicCount = 0;
    uint32_t deviceLoadCount = 0;
    uint32_t deviceStoreCount = 0;
    uint32_t branchCount = 0;
    uint32_t textureReadCount = 0;
    uint32_t textureWriteCount = 0;
    uint32_t waitCount = 0;
    uint32_t fp16InstructionCount = 0;
    uint32_t fp32InstructionCount = 0;
    uint32_t int16InstructionCount = 0;
    uint32_t int32InstructionCount = 0;
    uint32_t spillsCount = 0;
    uint32_t threadInvariantSpillsCount = 0;
    uint32_t threadgroupMemory = 0;
    uint32_t constantCalculationTemporaryRegisterCount = 0;
    bool constantCalculationPhasePresent = false;
    std::vector<std::pair<std::string, uint64_t>> telemetry;
    std::string remarks;
};

/// What the compiler reports about a program. ProgramView has the sizes that include linked code.
struct ProgramFacts {
    ProgramFacts() = default;
    explicit ProgramFacts(const ZQKDeserializedReply& reply);

    uint32_t function_id = 0;
    uint64_t unique_id = 0;
    std::string function_name;
    std::string function_type;
    std::string label;
    std::string request_hash;
    bool report_compiled_event = false;

    uint32_t max_temporary_register_count = 0;
    uint32_t total_spill_buffer_bytes = 0;  ///< At a call-stack depth of 1.
    uint32_t base_spill_buffer_bytes = 0;
    uint32_t invariantSpillBytes = 0;
    uint32_t total_ipr_buffer_bytes = 0;  ///< For interface registers, at a call-stack depth of 1.
    uint32_t base_ipr_buffer_bytes = 0;
    uint32_t invariantIprBytes = 0;
    uint32_t lmSpillBytes = 0;
    uint32_t sgprLmBytes = 0;
    uint32_t threadLocalBytes = 0;
    bool allowsLargeStack = false;

    RayPayloadSizeAlignImpl ray_payload_size_align;
    uint32_t ray_ifb_payload_variants = 0;

    bool has_side_effects = false;
    bool has_texture_stores = false;
    bool reads_tgsrs = false;
    bool accessesMemory = false;
    /// The compiler's `sets_command_flag`, only copied into commands for the kernel-mode driver. Meaning unknown.
    bool firstCommandFlag = false;
    bool secondCommandFlag = false;

    /// All textures that linked code could write. They count as written if linked code writes any texture.
    ArgumentMask writableTextures;
    /// The buffers whose contents are loaded into uniform registers before the program runs.
    ArgumentMask promotedBuffers;

    /// The 128-bit description of each constant sampler.
    std::vector<std::array<uint64_t, 2>> constantSamplerKeys;
    std::vector<uint64_t> constant_sampler_heap_indices;

    /// The compiler's whole reply, and the offset of the code in it. Only kept for shader debugging.
    std::string debug_image;
    uint64_t debug_text_offset = 0;

    CompileStatistics compile_statistics;

    SpillBytes spillBytes() const { return {total_spill_buffer_bytes, invariantSpillBytes, total_ipr_buffer_bytes}; }
};

}  // namespace ZQV
