/*
 * Compiles the driver's intersection functions, writes their dispatch entries into a device
 * buffer, and connects that table to commands that trace rays. The table is built once for a
 * device and then shared. A command first lists the table's buffer and resources, then has its
 * ray-tracing record filled with the table's address and its spill needs raised to cover the
 * table's programs.
 */
#include "programs/driver/zqvs_driver_intersection_table.h"

#include "compiler/keys/zqvs_driver_keys.h"
#include "programs/driver/zqvs_driver_compile.h"
#include "programs/pipelines/zqvs_linked_stage.h"
#include "submission/zqva_context.h"

namespace ZQV {

using namespace RaytracingConstantsCommon;

// The callback has set `variant` by the time `compileDriverProgram()` returns, so the result is
// not null.
std::shared_ptr<IntersectionProgramVariant> compileDriverIntersectionProgram(Device& device, const ProgramKey& key) {
    std::shared_ptr<IntersectionProgramVariant> variant;
    compileDriverProgram(device, key, [&](const ZQKDeserializedReply& reply) {
        variant = std::make_shared<IntersectionProgramVariant>(device, reply);
    });
    return variant;
}

// Works in two passes, because the pipeline set needs all the variants before it can give the
// state-load address that each entry contains. `infos`, `programs.variants` and the set's programs
// share one order, and the second pass matches them by index.
DriverIntersectionFunctionTableGen1::DriverIntersectionFunctionTableGen1(Device& device)
    : buffer_(*device.driverIntersectionTableBuffer),
      entries_(static_cast<IntersectionDispatchEntry*>(buffer_.contents()), kEntryCount) {
    constexpr uint32_t kNoEmulationSlot = 0xFFFFFFFF;
    const std::vector<DriverIntersectionShaderInfo> infos =
        RaytracingConstantsGen1::getCommonDriverIntersectionShaderInfos();
    IntersectionProgramVariantSet programs;
    for (const DriverIntersectionShaderInfo& info : infos) {
        programs.variants.push_back(
            compileDriverIntersectionProgram(device, DriverIntersectionProgramKey(info.keyWord())));
    }
    pipelineSet_ = std::make_unique<IntersectionPipelineSet>(programs, device, 0, kNoEmulationSlot, false);
    addResource(pipelineSet_->getEslResourceInfo());

    // Gathers the needs of all the programs into one configuration, as a ray may reach any of
    // them. `finishRayTracing()` merges it into each command's own.
    SpillInfoGen3 spill(device.spillFigures);
    for (size_t index = 0; index < infos.size(); ++index) {
        const IntersectionProgramVariant& variant = *programs.variants[index];
        spill.checkSpillParamsForIntersection(variant.spillBytes(), variant.invariantIprBytes);
        writeEntries(infos[index], pipelineSet_->eslData().program(index).gpuAddress, variant);
        variant.esl_state.forEachResource([this](TravikNyxelResource* resource) { addResource(resource); });
    }
    spillConfig_ = spill.config;
}

void DriverIntersectionFunctionTableGen1::writeEntries(const DriverIntersectionShaderInfo& info, GpuAddress stateLoad,
                                                       const IntersectionProgramVariant& variant) {
    const auto entry =
        IntersectionDispatchEntry::make(stateLoad, variant.esl_state.invariantSizes(),
                                        {info.firstEntryField, info.secondEntryField, info.entryFlag, !info.isDefault});
    // The default entry is kept out of the buffer. Commands receive it by value in their
    // ray-tracing record.
    if (info.isDefault) {
        defaultEntry_ = entry;
        return;
    }
    const uint32_t first = driverTableIndex(driverTableRow(info.function).value_or(0), info.column, info.entry);
    // `repeatCount` counts the extra copies, so the bound is inclusive: 0 writes one entry, and 3
    // writes four, from `first` to `first + 3`. The second condition stops a run at the end of the
    // table.
    for (uint32_t index = first; index <= first + info.repeatCount && index < kEntryCount; ++index) {
        entries_[index] = entry;
    }
}

// Programs can share resources, so duplicates are dropped here, once, rather than listed again for
// every command.
void DriverIntersectionFunctionTableGen1::addResource(TravikNyxelResource* resource) {
    if (std::ranges::find(resources_, resource) == resources_.end()) {
        resources_.push_back(resource);
    }
}

// Walks `pipelines()` in step with the infos, which relies on the constructor having compiled them
// in this order. The name has the row, or 255 if the function has none, and the entry, but not the
// column. Functions that differ only in column therefore share a name, and their binaries collect
// under it.
void DriverIntersectionFunctionTableGen1::appendProgramAddressTables(NYQMappedBinaries& tables,
                                                                     NYQPipelineBinaries& binaries) const {
    constexpr uint32_t kNoRow = 255;
    const IntersectionPipeline* pipeline = pipelines().data();
    for (const DriverIntersectionShaderInfo& info : RaytracingConstantsGen1::getCommonDriverIntersectionShaderInfos()) {
        const ProgramVariant& variant = *pipeline++->variant;
        const std::string name =
            sys::format("driver-intersection-%u-%u", driverTableRow(info.function).value_or(kNoRow), info.entry);
        binaries[name].push_back(binaryOf(variant));
        tables.push_back(mappingOf(variant, name));
    }
}

const DriverIntersectionFunctionTableGen1& setupDriverIntersectionTableIfNeeded(Device& device) {
    return device.slots.getOrCreate<DriverIntersectionFunctionTableGen1>(device);
}

bool listDriverIntersectionTable(ContextCommon& context) {
    const DriverIntersectionFunctionTableGen1& table = setupDriverIntersectionTableIfNeeded(context.device);
    bool isListed = context.listWithoutHolding(table.buffer(), kUsageDriver) != kTravikResourceListFull;
    for (const TravikNyxelResource* resource : table.resources()) {
        // `&=` doesn't short-circuit, so the remaining resources are still listed after one has
        // failed.
        isListed &= context.listWithoutHolding(*resource, kUsageDriver) != kTravikResourceListFull;
    }
    return isListed;
}

// The order of the checks matters: the table must be resident before the record points to it, and
// `spill` is changed only once nothing can return false any more.
bool finishRayTracing(ContextCommon& context, const RayPayloadSizeAlignImpl& payload, ZQVRayTracingStackRec& record,
                      SpillInfoGen3& spill) {
    // Without payloads there are no rays to trace, so the idle depth is enough and the table need
    // not be listed.
    if (!payload.hasPayloads()) {
        record.traversalDepth = ZQVRayTracingStackRec::kIdleTraversalDepth;
        return false;
    }
    if (!listDriverIntersectionTable(context)) {
        // Trace no rays, as the command's resource list has no room for the driver's intersection table.
        record.traversalDepth = ZQVRayTracingStackRec::kIdleTraversalDepth;
        return false;
    }
    const DriverIntersectionFunctionTableGen1& table = setupDriverIntersectionTableIfNeeded(context.device);
    record.setIntersectionTable(table.buffer().gpuAddress(), narrow<uint32_t>(table.entries().size_bytes()),
                                table.defaultEntry().low, table.defaultEntry().high);
    // A layout with no cliques marks payloads that are too large. The command is dropped, so the
    // table fields already set in its record don't matter.
    if (payload.scs_layout.num_cliques == 0) {
        context.dropCommandOfLargeRays();
        return false;
    }
    record.setLayout(payload.scs_layout);
    // Two needs are combined: that of the driver's intersection programs and that of this
    // command's payloads.
    spill.config.mergeFrom(table.spillConfig());
    spill.checkSpillParamsForScs(payload.totalScsSize());
    return true;
}

}  // namespace ZQV
