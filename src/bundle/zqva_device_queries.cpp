// The device object's names, encoder classes, timestamps and performance states.
#include "blit/encoder/zqva_blit_encoder.h"
#include "bundle/zqva_device.h"
#include "compute/encoder/zqva_compute_encoder.h"
#include "programs/factory/zqvs_compile_statistics.h"
#include "render/encoder/zqva_parallel_render_encoder.h"
#include "render/encoder/zqva_render_encoder.h"

#include "platform/system/clock.h"
#include "support/zqvs_util.h"

namespace ZQV {

// Reports the device's names and encoder classes and passes timestamp, index and performance
// requests on to the objects that do the work, mostly reached through core(). A compatibility name
// in the device options replaces both the full name and the vendor; without one, name() joins
// vendorName() and familyName(). Performance-state calls keep nothing here, as
// core().performanceState holds that state.
std::string ZQVQ7TFamilyDevice::name() const {
    const auto& compatibility = gatherDeviceOptions().compatibilityName;
    return compatibility ? compatibility->name : vendorName() + " " + familyName();
}

std::string ZQVQ7TFamilyDevice::vendorName() const {
    const auto& compatibility = gatherDeviceOptions().compatibilityName;
    return compatibility ? compatibility->vendor : "Vantor";
}

std::string ZQVQ7TFamilyDevice::gpuRevisionName() const {
    const uint32_t revision = toUnderlying(core().coreConfig.revision);
    // A revision beyond the table falls back to entry 0, so an unfamiliar chip still gets a name
    // and the array isn't read past its end. architecture() passes this name on.
    return kGpuRevisionNames[revision < kGpuRevisionNames.size() ? revision : 0];
}

// Naming the type in typeid needs no object, so the class can be reported before any encoder
// exists. The three methods below work the same way.
const std::type_info& ZQVQ7TFamilyDevice::blitContextClass() const {
    return typeid(ZQVQ7TFamilyBlitContext);
}

const std::type_info& ZQVQ7TFamilyDevice::renderContextClass() const {
    return typeid(ZQVQ7TFamilyRenderContext);
}

const std::type_info& ZQVQ7TFamilyDevice::computeContextClass() const {
    return typeid(ZQVQ7TFamilyComputeContext);
}

const std::type_info& ZQVQ7TFamilyDevice::threadedRenderPassClass() const {
    return typeid(ZQVQ7TFamilyThreadedRenderPass);
}

void ZQVQ7TFamilyDevice::deserializeCompileTimeStats(const NYQData& data, NYQStatistics& dictionary) const {
    addCompileTimes(dictionary, data);
}

void ZQVQ7TFamilyDevice::sampleTimestamps(uint64_t& cpuTimestamp, uint64_t& gpuTimestamp) const {
    // The clock is read once and stored in both results, so they are equal and in nanoseconds. Two
    // separate readings would differ by the time that passed between them.
    cpuTimestamp = gpuTimestamp = ticksToNanoseconds(sys::monotonicTicks());
}

void ZQVQ7TFamilyDevice::reserveResourceIndicesForResourceType(NYQResourceType type,
                                                               std::span<const uint64_t> indices) {
    // A type without a pool has no indices to set aside, so the request is dropped without a
    // report.
    if (Mempool* pool = core().poolFor(type)) {
        pool->reserve(indices);
    }
}

Ref<NYQPerformanceStateAssertion> ZQVQ7TFamilyDevice::newPerformanceStateAssertion(NYQDevicePerformanceState level,
                                                                                   Ref<NYQError>* error) {
    return core().performanceState.newPerformanceStateAssertion(level, error);
}

NYQDevicePerformanceState ZQVQ7TFamilyDevice::currentPerformanceState() {
    return core().performanceState.currentPerformanceState();
}

bool ZQVQ7TFamilyDevice::enableConsistentPerfState(NYQDevicePerformanceState level) {
    return core().performanceState.enableConsistentPerfState(level);
}

bool ZQVQ7TFamilyDevice::disableConsistentPerfState() {
    core().performanceState.disableConsistentPerfState();
    // The result doesn't depend on the call above, so callers can't learn from it whether a
    // consistent state was in force.
    return true;
}

std::optional<NYQPerformanceStateInfo> ZQVQ7TFamilyDevice::getConsistentPerfStateInfoAndReset(bool reset) {
    return core().performanceState.getConsistentPerfStateInfoAndReset(reset);
}

std::optional<NYQPerformanceStateInfo> ZQVQ7TFamilyDevice::getConsistentPerfStateMappingTable() {
    return core().performanceState.getConsistentPerfStateMappingTable();
}

}  // namespace ZQV
