// Follows a call through an intersection function buffer, as the GPU's programs make it, from the caller's registers to
// the function's code. Only memory that the command lists is read. An invalid step fails the test.
#pragma once

#include "hardware/shader/zqvs_ray_payload.h"
#include "hardware/shader/zqvs_spill_info.h"
#include "tests/support/state_load_decoder.h"
#include "tests/support/submission_decoder.h"

namespace nyxel::test {

struct FunctionBufferCaller {
    KernelCommand command;
    /// The caller's registers. Its first two buffers are the functions' records and the driver's table.
    StateLoadTrace registers;
    /// The record of the command's stage in which the caller runs.
    ZQV::ZQVRayTracingStackRec rays;
    ZQV::ZQVUMADescRec spill;
};

struct FunctionBufferCall {
    uint64_t driverProgram = 0;       ///< The address of the driver program's code, which calls the function.
    uint32_t stackBytes = 0;          ///< The stack size that the program's threads may use.
    uint32_t reservedStackBytes = 0;  ///< The stack size for which the command has memory.
    uint32_t constant = 0;            ///< The first word of the function's `constant_data`.
};

/// `function` is the `gpuResourceID` in the application's buffer.
FunctionBufferCall followFunctionBufferCall(const FunctionBufferCaller& caller, uint64_t function);

}  // namespace nyxel::test
