// Follows a call through an intersection function buffer as the GPU's programs make it, and reads only what the command
// lets them reach: from what the caller has loaded, through the driver's table and the function's record, to the
// function's own code. A step that leads nowhere fails the test.
#pragma once

#include "hardware/shader/zqvs_ray_payload.h"
#include "hardware/shader/zqvs_spill_info.h"
#include "tests/support/state_load_decoder.h"
#include "tests/support/submission_decoder.h"

namespace nyxel::test {

struct FunctionBufferCaller {
    KernelCommand command;
    /// Its first buffers are the functions' records and the driver's table.
    StateLoadTrace registers;
    /// Of the side of the command that it runs on.
    ZQV::ZQVRayTracingStackRec rays;
    ZQV::ZQVUMADescRec spill;
};

struct FunctionBufferCall {
    uint64_t driverProgram = 0;       ///< Its code, which calls the function.
    uint32_t stackBytes = 0;          ///< What each thread of it may use.
    uint32_t reservedStackBytes = 0;  ///< What the command has memory for.
    uint32_t constant = 0;            ///< The first word of the function's `constant_data`.
};

/// `function` is the `gpuResourceID` that the application has written to its buffer.
FunctionBufferCall followFunctionBufferCall(const FunctionBufferCaller& caller, uint64_t function);

}  // namespace nyxel::test
