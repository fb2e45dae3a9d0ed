// Follows a call through an intersection function buffer, from the caller's registers to the function's code.
#pragma once

#include "hardware/shader/zqvs_ray_payload.h"
#include "hardware/shader/zqvs_spill_info.h"
#include "tests/support/state_load_decoder.h"
#include "tests/support/submission_decoder.h"

namespace nyxel::test {

struct FunctionBufferCaller {
    KernelCommand command;
    /// First the address of the device's list of intersection functions, then an intersection function table's handle.
    StateLoadTrace registers;
    /// The command's ray-tracing record for the stage in which the caller runs.
    ZQV::ZQVRayTracingStackRec rays;
    ZQV::ZQVUMADescRec spill;
};

struct FunctionBufferCall {
    uint64_t driverProgram = 0;       ///< The code address of the driver program that calls the application's function.
    uint32_t stackBytes = 0;          ///< How much stack each thread of `driverProgram` may use.
    uint32_t reservedStackBytes = 0;  ///< How much stack the command provides for each thread.
    uint32_t constant = 0;            ///< The first word of the function's `constant_data`.
};

/// `function` is the `gpuResourceID` that the application has written to the intersection function buffer.
FunctionBufferCall followFunctionBufferCall(const FunctionBufferCaller& caller, uint64_t function);

}  // namespace nyxel::test
