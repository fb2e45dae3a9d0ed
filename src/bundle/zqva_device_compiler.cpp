// The device object's compiler, and its answers about the GPU that the compiler builds for.
#include "bundle/zqva_device.h"
#include "compiler/zqva_compiler.h"
#include "compiler/zqva_compiler_target.h"
#include "device/zqvs_process_settings.h"
#include "programs/driver/zqvs_driver_programs.h"
#include "programs/factory/render/zqva_tile_shader_factory.h"

namespace ZQV {

// Chooses the compiler's target for an architecture, sets up the compiler with what depends on it,
// and answers compatibility questions from the same target record. setupCompiler() has to succeed
// before the other methods are of use, because it fills targetDeviceInfo_ and installs the
// Compiler that compiler() fetches. Its order matters: the common factory takes the installed
// compiler, and the tile factory takes the common factory. If no compiler can be created, it
// returns false with the target record filled but none of these slots set.
bool ZQVQ7TFamilyDevice::setupCompiler(ZQKTargetArch architecture) {
    targetDeviceInfo_ = ZQV::targetDeviceInfo(architecture);
    std::unique_ptr<Compiler> compiler = Compiler::create(getBundle(), targetDeviceInfo_, &_telemetry);
    if (!compiler) {
        return false;
    }
    const Compiler& installed = core().slots.install(std::move(compiler));
    const auto& common = core().slots.emplace<UserCommonShaderFactory>(core(), installed, shouldUseVIRNTInterfaces());
    core().slots.emplace<UserTileShaderFactory>(common, shouldUseVIRNTInterfaces());
    setupDriverProgramCaches(core());
    return true;
}

NYQCompiler& ZQVQ7TFamilyDevice::compiler() const {
    return core().slots.get<Compiler>().service();
}

NYQArchitecture ZQVQ7TFamilyDevice::architecture() const {
    return {kNYQGpuCpuType, targetDeviceInfo_.subType, gpuRevisionName()};
}

NYQTargetDeviceArchitecture ZQVQ7TFamilyDevice::targetDeviceArchitecture() const {
    return {kNYQGpuCpuType, targetDeviceInfo_.subType, targetDeviceInfo_.driverVersion, targetDeviceInfo_.version};
}

uint64_t ZQVQ7TFamilyDevice::indirectArgumentBufferCapabilities() const {
    constexpr uint32_t kLimitedProfile = 10000;
    return ZQKTargetArchToFeatureProfile(targetDeviceInfo_.targetArchitecture) == kLimitedProfile ? 6 : 7;
}

// Picks the candidate with the highest profile that this device can still run. With a device
// profile of 11 and candidates of 9, 12 and 10, it takes 9, skips 12 and then replaces 9 with 10.
// The comparison is strict, so the first of two equals stays. If nothing fits, the result is a
// default-constructed architecture.
NYQArchitecture ZQVQ7TFamilyDevice::getMostCompatibleArchitecture(std::span<const NYQArchitecture> candidates) const {
    NYQArchitecture choice;
    std::optional<uint32_t> bestProfile;
    for (const NYQArchitecture& candidate : candidates) {
        const std::optional<ZQKTargetArch> target = targetArchitectureOfSubType(candidate.cpuSubtype);
        // An unknown subtype has to be dropped here, since the optional is dereferenced just
        // below.
        if (candidate.cpuType != kNYQGpuCpuType || !target) {
            continue;
        }
        const uint32_t profile = ZQKTargetArchToFeatureProfile(*target);
        if (profile <= featureProfile() && (!bestProfile || profile > *bestProfile)) {
            bestProfile = profile;
            choice = candidate;
        }
    }
    return choice;
}

bool ZQVQ7TFamilyDevice::isVendorSliceCompatibleWithDeploymentTarget(uint32_t deploymentTarget, uint32_t platform,
                                                                     [[maybe_unused]] uint32_t sdkVersion,
                                                                     uint32_t compilerPluginVersion) const {
    // The oldest deployment target on each `platform`: 8 bits for the major version, then 4 each for minor and patch.
    constexpr std::array<uint32_t, 5> kOldestTargets = {0, 0x1000, 0x1300, 0x1300, 0x0C00};
    const auto byte = [&](unsigned index) { return deploymentTarget >> 8 * index & 0xFF; };
    // Packs the version into the table's layout: 0x000D0300 has the bytes 13, 3 and 0 and becomes
    // 0xD30, which is below 0x1000 and so too old for platform 1. A target of 0 or a platform
    // beyond the table skips the age test, but the plugin version must still match.
    const uint32_t folded = byte(2) << 8 | byte(1) << 4 | byte(0);
    const bool tooOld = folded != 0 && platform < kOldestTargets.size() && folded < kOldestTargets[platform];
    return !tooOld && compilerPluginVersion == targetDeviceInfo_.driverVersion;
}

}  // namespace ZQV
