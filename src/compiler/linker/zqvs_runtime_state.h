// The result of linking an entry point: what a launch must provide, and two tables that the linked code reads.
#pragma once

#include "hardware/shader/zqvs_argument_mask.h"
#include "hardware/shader/zqvs_ray_payload.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "memory/zqvs_heap.h"

#include <array>
#include <memory>

namespace ZQV {

using HeapBuffer = HeapAllocation;

namespace DylibBuiltinState {

/// The start of a global offset table: the pipeline state that a fragment stage's libraries read.
struct MainBuiltinPsoState {
    std::array<uint32_t, 2> fragmentState{};
    std::array<uint64_t, 16> functionAddresses{};
    std::array<uint16_t, 8> drawBufferOffsets{};
};
static_assert(sizeof(MainBuiltinPsoState) == 152 && offsetof(MainBuiltinPsoState, drawBufferOffsets) == 136);

}  // namespace DylibBuiltinState

namespace DynamicLoader {

struct RuntimeState {
    static constexpr uint32_t kMaxIprBytes = 16323;

    // The address of `got` or `global_constructors`, or 0 if the linked code needs no such table.
    GpuAddress gotAddress() const { return got ? got->gpuAddress() : 0; }
    GpuAddress constructorsAddress() const { return global_constructors ? global_constructors->gpuAddress() : 0; }

    /// The stack size of a thread with everything that it may call.
    uint32_t stackBytes() const { return saturate<uint32_t>(uint64_t{tls_alloc_size} + total_spill_buffer_bytes); }

    std::shared_ptr<HeapBuffer> got;
    /// 64-bit slots: the size of the thread-local storage in 32-bit words, the constructors' addresses, and a 0.
    std::shared_ptr<HeapBuffer> global_constructors;
    uint64_t got_size = 0;
    uint32_t global_constructor_count = 0;
    bool uses_indirect_heaps = false;

    uint32_t max_temporary_register_count = 0;

    // The memory that a launch must provide for spills and interface registers (`ipr`). A `base_` size is what the
    // entry program itself needs. A `total_` size adds the most that any linked function needs, for each of the
    // `max_call_stack_depth` levels of calls. Until functions are linked, `total_ipr_buffer_bytes` also adds the
    // `base_` size once more for each level.
    uint32_t total_spill_buffer_bytes = 0;
    uint32_t base_spill_buffer_bytes = 0;
    uint32_t total_ipr_buffer_bytes = 0;
    uint32_t base_ipr_buffer_bytes = 0;
    uint32_t max_call_stack_depth = 0;
    uint32_t max_spill_per_function_bytes = 0;
    uint32_t max_spill_per_builtin_function_bytes = 0;  ///< Needed once per thread, as built-in functions don't nest.
    uint32_t max_ipr_per_function_bytes = 0;
    uint32_t max_lm_spill_size = 0;
    uint32_t max_sgpr_lm_size = 0;
    uint32_t max_lm_spill_per_function_bytes = 0;  ///< `max_lm_spill_size` includes this for each level of calls.
    uint32_t max_sgpr_lm_per_function_bytes = 0;

    uint32_t tls_alloc_size = 0;  ///< The size of the linked images' thread-local storage.
    uint32_t total_tls_size = 0;  ///< `tls_alloc_size` plus the entry program's thread-local storage.

    RayPayloadSizeAlignImpl ray_payload_size_align;
    uint32_t ray_ifb_payload_variants = 0;

    bool has_side_effects = false;
    bool reads_tgsrs = false;
    bool uses_pso_state = false;  ///< Whether any function reads the pipeline state in the global offset table.
    bool has_texture_stores = false;

    uint32_t max_tptg_from_dylibs = kMaxThreadsPerThreadgroup;
    GlobalBindingBlock global_binding_table_layout;
};

}  // namespace DynamicLoader
}  // namespace ZQV
