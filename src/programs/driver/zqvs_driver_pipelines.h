// The driver's kernels. Each is compiled on first use and lives as long as the device. A failed compile is fatal.
#pragma once

#include "compiler/keys/zqvs_driver_keys.h"
#include "programs/driver/zqvs_divide_table.h"

namespace ZQV {

class ComputePipeline;

const ComputePipeline& findOrCreateUberBlitPipeline(Device& device, const UberBlitProgramKey& key);
const ComputePipeline& findOrCreateComputeFastClearPipeline(Device& device, const BlitFastClearProgramKey& key);
const ComputePipeline& findOrCreateBVHBuilderPipeline(Device& device, const BVHBuilderProgramKey& key);
const ComputePipeline& findOrCreateTensorBlitPipeline(Device& device, const TensorBlitProgramKey& key);

const ComputePipeline& createComputeProgressMarkerDriverShaderIfNeeded(Device& device);
// The kernels that execute indirect command buffers, for both generations of the programming interface.
const ComputePipeline& getComputePatchExecutionShader(Device& device);
const ComputePipeline& getComputeRangeExecutionShader(Device& device);
/// Returns the kernel that optimises threadgroup sizes, and makes the table for fast division if the kernel reads it.
const ComputePipeline& createTGOptimizationDriverShaderAndBufferIfNeeded(Device& device);

}  // namespace ZQV
