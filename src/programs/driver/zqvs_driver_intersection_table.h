// The table of the driver's own intersection functions. Commands that trace rays name it, and an application's tables
// copy entries from it. It never changes once it is built.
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
    /// What a command must list besides the buffer, each once.
    std::span<TravikNyxelResource* const> resources() const { return resources_; }
    const SpillConfig& spillConfig() const { return spillConfig_; }
    /// In the order of getCommonDriverIntersectionShaderInfos().
    std::span<const IntersectionPipeline> pipelines() const { return pipelineSet_->pipelines(); }

    /// Lists the programs for tools, each under "driver-intersection-<row>-<entry>".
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

/// Builds the table on the first call, for which later callers wait. A failed compile ends the process.
const DriverIntersectionFunctionTableGen1& setupDriverIntersectionTableIfNeeded(Device& device);

/// Lists the table for a command that traces rays. By the command's end its list may be full, so whoever binds a
/// program that does so calls this, too. False when the list has no room.
bool listDriverIntersectionTable(ContextCommon& context);
/// Tells a command's record, at its end, of the rays that one side of it traces. If they are too large, the command is
/// dropped. True if the spill memory has to be written again.
bool finishRayTracing(ContextCommon& context, const RayPayloadSizeAlignImpl& payload, ZQVRayTracingStackRec& record,
                      SpillInfoGen3& spill);

/// One of the driver's own intersection programs, those that emulate function buffers included.
std::shared_ptr<IntersectionProgramVariant> compileDriverIntersectionProgram(Device& device, const ProgramKey& key);

}  // namespace ZQV
