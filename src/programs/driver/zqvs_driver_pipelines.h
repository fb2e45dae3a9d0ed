// The driver's own kernels, as compute pipelines. Each is compiled on first use and lives as long as the device. A
// failed compile ends the process.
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
// The patch and range kernels of indirect execution, which the classic and the newer interface share.
const ComputePipeline& getComputePatchExecutionShader(Device& device);
const ComputePipeline& getComputeRangeExecutionShader(Device& device);
/// Also makes the table for fast integer division if the kernel reads it. Ends the process if there is no memory for
/// it.
const ComputePipeline& createTGOptimizationDriverShaderAndBufferIfNeeded(Device& device);

}  // namespace ZQV
