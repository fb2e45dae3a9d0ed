/*
 * Gathers programs from pipelines, single variants and the state-load tracker into one table.
 * Their address mappings go to the open scope, or to the encoder's list if there is none, while
 * their binaries go to the internal mappings either way. Closing the outermost scope turns its
 * mappings into one group.
 */
#include "programs/profiling/zqvs_program_address_capture.h"

#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "programs/pipelines/zqvs_compute_pipeline.h"

namespace ZQV {

[[gnu::noinline]] void ProgramAddressCapture::appendProgramAddressTables(const ComputePipeline& pipeline) {
    const std::string name(label.empty() ? "compute" : label);
    for (auto& [kind, binaries] : pipeline.getPipelineBinariesMap(name)) {
        for (_NYQPipelineStateBinary& binary : binaries) {
            keepBinary(kind, std::move(binary));
        }
    }
    pipeline.appendProgramAddressTables(openMappings(), name);
    appendStateLoads();
}

void ProgramAddressCapture::appendProgramAddressTables(const RenderPipeline& pipeline) {
    pipeline.appendProgramAddressTables(openMappings());
}

void ProgramAddressCapture::appendProgram(const ProgramVariant& variant, std::string_view type) {
    keepBinary(std::string(type), binaryOf(variant));
    openMappings().push_back(mappingOf(variant, type));
}

void ProgramAddressCapture::appendStateLoads() {
    // The tracker empties itself here, so each program is listed once. A label "fill" gives
    // "fill-sl"; an empty one lets each program use its type's name.
    tracker.appendProgramAddressTables(openMappings(), table_->internalMappings,
                                       label.empty() ? "" : std::string(label) + "-sl");
}

void ProgramAddressCapture::appendProfileControl() {
    // Goes to the encoder's list even while a scope is open.
    device_.profileControl().appendProgramAddressTables(table_->encoderMappings, table_->internalMappings);
}

void ProgramAddressCapture::appendDriverIntersectionTable() {
    if (!std::exchange(hasDriverIntersectionTable_, true)) {
        setupDriverIntersectionTableIfNeeded(device_).appendProgramAddressTables(table_->encoderMappings,
                                                                                 table_->internalMappings);
    }
}

void ProgramAddressCapture::keepBinary(const std::string& kind, _NYQPipelineStateBinary binary) {
    // A pipeline that is used repeatedly adds its mappings every time, but a binary with a known
    // identifier is dropped.
    if (listedBinaries_.insert(binary.uniqueIdentifier).second) {
        table_->internalMappings[kind].push_back(std::move(binary));
    }
}

Ref<_NYQProgramAddressTable> ProgramAddressCapture::copyProgramAddressTable() const {
    return makeRef<_NYQProgramAddressTable>(table_->encoderMappings, table_->perInvocationMappings,
                                            table_->internalMappings);
}

void ProgramAddressCapture::openScope(std::string_view scopeLabel) {
    // Only the outermost scope sets the label; a nested one just raises the depth.
    if (scopeDepth_++ == 0) {
        label = scopeLabel;
    }
}

void ProgramAddressCapture::closeScope() {
    if (--scopeDepth_ == 0) {
        // The exchange leaves an empty list for the next scope. A scope that captured nothing
        // still adds a group.
        table_->perInvocationMappings.push_back(std::exchange(scopeMappings_, {}));
        label = {};
    }
}

}  // namespace ZQV
