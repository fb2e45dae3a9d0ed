// What indirect commands may need. Encoders don't know which pipelines the commands use, so this is the maximum over
// all pipelines that support indirect command buffers.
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

    /// Calls `access` with the Figures, which are the most that any pipeline needs. Their lock is held during the call,
    /// so `access` may read and raise them.
    template <class Access>
    auto with(Access access) {
        const std::lock_guard guard(lock_);
        return access(figures_);
    }

    // Each flag is named for a property of pipelines. It is true if any pipeline that supports indirect command buffers
    // has ever had this property.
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
