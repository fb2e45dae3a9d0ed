// What indirect commands may need: the maximum over all pipelines that they can use, as encoders don't know which.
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
        SpillParamsFragment fragmentPrograms{};  ///< Doesn't include a pass's spilled tile memory.
        RayPayloadSizeAlignImpl computePayload{}, geometryPayload{}, fragmentPayload{};
        ArgumentMask buffersWrittenByKernels{};
        PerRenderStage<ArgumentMask> buffersWritten{};
    };

    static IndirectPipelineNeeds& of(Device& device) {
        return device.slots.getOrCreate<IndirectPipelineNeeds>(SpillInfoGen3(device.spillFigures));
    }

    explicit IndirectPipelineNeeds(const SpillInfoGen3& none) : figures_{none, none, none, none} {}

    /// Calls `access` with the Figures, the most that any pipeline needs. It may read or raise them under their lock.
    template <class Access>
    auto with(Access access) {
        const std::lock_guard guard(lock_);
        return access(figures_);
    }

    // Each flag is set once a pipeline that indirect command buffers can run has the property.
    std::atomic<bool> ifbEmulationInUse = false;  ///< Some pipeline emulates intersection function buffers.
    std::atomic<bool> hasObjectPayload = false;
    std::atomic<bool> hasVisibilityGroup = false;
    /// `sets_command_flag` of vertex, object or mesh programs, for the kernel-mode driver. Its meaning is unknown.
    std::atomic<bool> firstGeometryFlag = false;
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
