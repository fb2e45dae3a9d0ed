/*
 * Collects the address mappings and binaries of the programs it is given, and hands them out as
 * one program address table. Mappings go to whichever list openMappings() returns, binaries to
 * internalMappings_. An outermost scope sets the label and files its mappings as one entry when it
 * closes, so openScope() and closeScope() must be called in pairs.
 */
#include "compute/zqvs_program_address_capture.h"

#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/pipelines/zqvs_compute_pipeline.h"

namespace ZQV {

ProgramAddressCapture::ProgramAddressCapture(Device& device) : tracker(device), device_(device) {
    device.profileControl().appendProgramAddressTables(encoderMappings_, internalMappings_);
}

[[gnu::noinline]] void ProgramAddressCapture::appendProgramAddressTables(const ComputePipeline& pipeline) {
    // The fallback serves only the names given out here. The label itself stays empty, and
    // appendStateLoads() then passes an empty name.
    const std::string name(label.empty() ? "compute" : label);
    for (auto& [kind, binaries] : pipeline.getPipelineBinariesMap(name)) {
        for (_NYQPipelineStateBinary& binary : binaries) {
            keepBinary(kind, std::move(binary));
        }
    }
    pipeline.appendProgramAddressTables(openMappings(), name);
    appendStateLoads();
}

void ProgramAddressCapture::appendProgram(const ProgramVariant& variant) {
    const std::string name(label);
    keepBinary(name, binaryOf(variant));
    openMappings().push_back(mappingOf(variant, name));
}

void ProgramAddressCapture::appendStateLoads() {
    tracker.appendProgramAddressTables(openMappings(), internalMappings_,
                                       label.empty() ? "" : std::string(label) + "-sl");
}

void ProgramAddressCapture::keepBinary(const std::string& kind, _NYQPipelineStateBinary binary) {
    // insert() reports false for an identifier already seen, so a binary that several pipelines
    // share stays under the kind it first came with.
    if (listedBinaries_.insert(binary.uniqueIdentifier).second) {
        internalMappings_[kind].push_back(std::move(binary));
    }
}

void ProgramAddressCapture::appendDriverIntersectionTable() {
    if (!std::exchange(hasDriverIntersectionTable_, true)) {
        setupDriverIntersectionTableIfNeeded(device_).appendProgramAddressTables(encoderMappings_, internalMappings_);
    }
}

Ref<_NYQProgramAddressTable> ProgramAddressCapture::newProgramAddressTable() const {
    return makeRef<_NYQProgramAddressTable>(encoderMappings_, perInvocationMappings_, internalMappings_);
}

void ProgramAddressCapture::openScope(std::string_view scopeLabel) {
    if (scopeDepth_++ == 0) {
        label = scopeLabel;
    }
}

void ProgramAddressCapture::closeScope() {
    if (--scopeDepth_ == 0) {
        // The exchange leaves an empty list for the next scope. An entry is added even if the
        // scope mapped nothing.
        perInvocationMappings_.push_back(std::exchange(scopeMappings_, {}));
        label = {};
    }
}

}  // namespace ZQV
