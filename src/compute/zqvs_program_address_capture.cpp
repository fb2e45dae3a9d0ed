#include "compute/zqvs_program_address_capture.h"

#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/pipelines/zqvs_compute_pipeline.h"

namespace ZQV {

ProgramAddressCapture::ProgramAddressCapture(Device& device) : tracker(device), device_(device) {
    device.profileControl().appendProgramAddressTables(encoderMappings_, internalMappings_);
}

[[gnu::noinline]] void ProgramAddressCapture::appendProgramAddressTables(const ComputePipeline& pipeline) {
    const std::string name(label.empty() ? "compute" : label);
    for (auto& [key, binaries] : pipeline.getPipelineBinariesMap(name)) {
        for (_NYQPipelineStateBinary& binary : binaries) {
            if (listedBinaries_.insert(binary.uniqueIdentifier).second) {
                internalMappings_[key].push_back(std::move(binary));
            }
        }
    }
    NYQMappedBinaries& mappings = scopeDepth_ != 0 ? scopeMappings_ : encoderMappings_;
    pipeline.appendProgramAddressTables(mappings, name);
    tracker.appendProgramAddressTables(mappings, internalMappings_, label.empty() ? "" : name + "-sl");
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
        perInvocationMappings_.push_back(std::exchange(scopeMappings_, {}));
        label = {};
    }
}

}  // namespace ZQV
