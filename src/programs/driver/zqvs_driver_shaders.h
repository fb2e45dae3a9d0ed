// The programs that a device gets in its deferred setup, because no render pass can do without them.
#pragma once

#include "compiler/linker/zqvs_dynamic_library.h"
#include "device/zqvs_device.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "programs/variants/zqvs_driver_variants.h"

#include <mutex>

namespace ZQV {

/// The programs of the draw that makes the GPU wait for its depth stores, which works around an erratum.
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

    /// A pipeline that is made with the first render encoder of the classic or of the newer interface.
    struct PipelineOnDemand {
        std::once_flag made;
        std::unique_ptr<const RenderPipeline> pipeline;
    };
    // Each array has one pipeline for the classic interface, and one for the newer interface.
    std::array<PipelineOnDemand, 2> execute_indirect_pipeline;
    std::array<PipelineOnDemand, 2> range_execution_pipeline;
};

/// The pipeline's vertex function prepares an indirect command buffer's command. IndirectPipelineNeeds covers its
/// spills.
const RenderPipeline& getVDMPatchUpVariant(Device& device, bool newerInterface);
/// The pipeline's vertex function reads from a buffer which commands to execute.
const RenderPipeline& getRangeExecutionVariant(Device& device, bool newerInterface);

/// Fills DriverRenderObjects, and makes the kernel that optimises threadgroup sizes.
void compileDriverShaders(Device& device);

/// Code that fragment programs call to order their accesses. Only some render-target modes have it.
struct FragmentSyncLibrary {
    static constexpr auto kSlot = DeviceSlot::FragmentSyncLibrary;

    static void setupIfNeeded(Device& device);

    DynamicLibrary::Use library;
};

}  // namespace ZQV
