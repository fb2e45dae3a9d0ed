// The largest needs of all of a device's pipelines that indirect command buffers can run. An encoder does not know
// which of them a command will use, so it allows for all.
#pragma once

#include "bindings/zqvs_render_stage.h"
#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_argument_mask.h"
#include "hardware/shader/zqvs_ray_payload.h"

namespace ZQV {

class IndirectPipelineNeeds {
public:
    static constexpr auto kSlot = DeviceSlot::IndirectState;

    struct Figures {
        SpillInfoGen3 compute, vertex, objectAndMesh, fragment;
        SpillParamsFragment fragmentPrograms{};  ///< Spills of the programs, without the pass's tile memory.
        RayPayloadSizeAlignImpl computePayload{}, geometryPayload{}, fragmentPayload{};
        ArgumentMask buffersWrittenByKernels{};
        PerRenderStage<ArgumentMask> buffersWritten{};
    };

    static IndirectPipelineNeeds& of(Device& device) {
        return device.slots.getOrCreate<IndirectPipelineNeeds>(SpillInfoGen3(device.spillFigures));
    }

    explicit IndirectPipelineNeeds(const SpillInfoGen3& none) : figures_{none, none, none, none} {}

    /// Calls `access` with the figures, which it may read or raise, under their lock.
    template <class Access>
    auto with(Access access) {
        const std::lock_guard guard(lock_);
        return access(figures_);
    }

    // Each flag is set once a pipeline that indirect command buffers can run has the property.
    std::atomic<bool> ifbEmulationInUse = false;  ///< Emulates intersection function buffers.
    std::atomic<bool> hasObjectPayload = false;
    std::atomic<bool> hasVisibilityGroup = false;
    std::atomic<bool> firstGeometryFlag = false;  ///< The `firstCommandFlag` of a program before the rasteriser.
    // Properties of fragment variants.
    std::atomic<bool> hasDepthFeedback = false;
    std::atomic<bool> firstCommandFlag = false;
    std::atomic<bool> secondCommandFlag = false;
    std::atomic<bool> setsFragmentFlag = false;
    std::atomic<bool> accessesMemory = false;
    std::atomic<bool> writesResources = false;
    std::atomic<bool> hasImageBlock = false;
    std::atomic<bool> lacksImageBlock = false;

private:
    sys::UnfairLock lock_;
    Figures figures_;
};

}  // namespace ZQV
