// The driver's programs for render passes. A device compiles most of them in setupDeferred().
#pragma once

#include "compiler/linker/zqvs_dynamic_library.h"
#include "device/zqvs_device.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "programs/variants/zqvs_driver_variants.h"

#include <mutex>

namespace ZQV {

/// The programs of a hardware workaround: if a pass has sampled its own depth attachment, a draw at the end of the pass
/// stalls the GPU before the depth is stored.
struct DeviceUSCStateLoader {
    static constexpr auto kSlot = DeviceSlot::StateLoader;

    static void setup(Device& device) { device.slots.emplace<DeviceUSCStateLoader>(device); }
    explicit DeviceUSCStateLoader(Device& device);

    const std::unique_ptr<const PassthroughVertexProgramVariant> passthroughVertex;
    const std::unique_ptr<const DummyFeedbackFragmentProgramVariant> dummyFeedbackFragment;
};

struct DriverRenderObjects {
    static constexpr auto kSlot = DeviceSlot::DriverRenderObjects;

    std::unique_ptr<const ClearVisibilityVertexProgramVariant> clearVisibilityVertex;
    std::unique_ptr<const RenderPipeline> rateMapPatchPipeline;

    struct PipelineOnDemand {
        std::once_flag made;
        std::unique_ptr<const RenderPipeline> pipeline;
    };
    // Index 0 is for the older programming interface, and index 1 for the newer one.
    std::array<PipelineOnDemand, 2> execute_indirect_pipeline;
    std::array<PipelineOnDemand, 2> range_execution_pipeline;
};

/// The pipeline whose vertex function prepares the commands of an indirect command buffer.
const RenderPipeline& getVDMPatchUpVariant(Device& device, bool newerInterface);
/// The pipeline whose vertex function reads a buffer that says which range of commands to execute.
const RenderPipeline& getRangeExecutionVariant(Device& device, bool newerInterface);

/// Fills DriverRenderObjects, and makes the kernel that optimises threadgroup sizes.
void compileDriverShaders(Device& device);

/// Code that fragment programs call to synchronise with each other. Some devices don't need it.
struct FragmentSyncLibrary {
    static constexpr auto kSlot = DeviceSlot::FragmentSyncLibrary;

    static void setupIfNeeded(Device& device);

    DynamicLibrary::Use library;
};

}  // namespace ZQV
