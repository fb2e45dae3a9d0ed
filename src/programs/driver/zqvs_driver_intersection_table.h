// The table of the driver's own intersection functions. Commands that trace rays refer to it, and an application's
// tables copy entries from it. It never changes once it is built.
#pragma once

#include "compiler/keys/zqvs_program_key.h"
#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_dispatch_entry.h"
#include "hardware/shader/zqvs_driver_intersection_functions.h"
#include "hardware/shader/zqvs_ray_payload.h"
#include "hardware/shader/zqvs_spill_info.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"

#include <nyxel/pipeline_binaries.h>

namespace ZQV {

class ContextCommon;

class DriverIntersectionFunctionTableGen1 {
public:
    static constexpr auto kSlot = DeviceSlot::DriverIntersectionTable;
    static constexpr uint32_t kEntryCount =
        RaytracingConstantsCommon::driverTableIndex(RaytracingConstantsCommon::kDriverTableRows, 0, 0);

    explicit DriverIntersectionFunctionTableGen1(Device& device);

    std::span<const IntersectionDispatchEntry, kEntryCount> entries() const { return entries_; }
    const IntersectionDispatchEntry& defaultEntry() const { return defaultEntry_; }

    ZQVBuffer& buffer() const { return buffer_; }
    /// What a command that traces rays must have in its resource list besides buffer().
    std::span<TravikNyxelResource* const> resources() const { return resources_; }
    const SpillConfig& spillConfig() const { return spillConfig_; }
    /// The programs, in the order of getCommonDriverIntersectionShaderInfos().
    std::span<const IntersectionPipeline> pipelines() const { return pipelineSet_->pipelines(); }

    /// Adds the code and the GPU addresses of the driver's intersection programs, for tools.
    void appendProgramAddressTables(NYQMappedBinaries& tables, NYQPipelineBinaries& binaries) const;

private:
    void writeEntries(const RaytracingConstantsCommon::DriverIntersectionShaderInfo& info, GpuAddress stateLoad,
                      const IntersectionProgramVariant& variant);
    void addResource(TravikNyxelResource* resource);

    ZQVBuffer& buffer_;
    std::span<IntersectionDispatchEntry, kEntryCount> entries_;
    IntersectionDispatchEntry defaultEntry_;
    std::unique_ptr<IntersectionPipelineSet> pipelineSet_;
    std::vector<TravikNyxelResource*> resources_;
    SpillConfig spillConfig_;
};

/// Builds the table on the first call. A failed compile ends the process.
const DriverIntersectionFunctionTableGen1& setupDriverIntersectionTableIfNeeded(Device& device);

/// Makes the driver's intersection table resident, or returns false if the command's resource list is full. Call this
/// as soon as a program that traces rays is bound, before other resources fill the list.
bool listDriverIntersectionTable(ContextCommon& context);
/// Fills in a command's ray-tracing record, or has the GPU skip the command if its ray payloads are too large. Returns
/// true if `spill`, the command's need for spill memory, has changed. The caller must then write it into the command.
bool finishRayTracing(ContextCommon& context, const RayPayloadSizeAlignImpl& payload, ZQVRayTracingStackRec& record,
                      SpillInfoGen3& spill);

/// Compiles an intersection function of the driver, or a program that emulates intersection function buffers.
std::shared_ptr<IntersectionProgramVariant> compileDriverIntersectionProgram(Device& device, const ProgramKey& key);

}  // namespace ZQV
