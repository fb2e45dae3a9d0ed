// The programs that a device gets in its deferred setup, because no render pass can do without them.
#pragma once

#include "compiler/linker/zqvs_dynamic_library.h"
#include "device/zqvs_device.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "programs/variants/zqvs_driver_variants.h"

namespace ZQV {

/// The stages that a render pass supplies when a draw of its own has none.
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
};

/// Fills DriverRenderObjects, and makes the kernel that optimises threadgroup sizes.
void compileDriverShaders(Device& device);

/// Code that fragment programs call to order their accesses. Only some render-target modes have it.
struct FragmentSyncLibrary {
    static constexpr auto kSlot = DeviceSlot::FragmentSyncLibrary;

    static void setupIfNeeded(Device& device);

    DynamicLibrary::Use library;
};

}  // namespace ZQV
