// GPU programs start by calling the profile-control program, which applies the kernel driver's settings to the shader
// core. The program has a 16-byte entry for each core. The entry branches to one of the two SETPROFILECTL instructions
// of the core's cluster.
#pragma once

#include "hardware/commands/zqvs_kernel_methods.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace ZQV {

/// For each cluster, the shader cores that use the second of the kernel driver's two profile-control settings.
using BranchBlockMasks = std::array<uint16_t, 16>;

/// The operands of the SETPROFILECTL instruction.
struct ProfileSetting {
    uint8_t mode = 2;
    uint8_t second = 0;
    uint8_t third = 0;

    bool operator==(const ProfileSetting&) const = default;
};

/// The shader cores' profile-control settings, and the functions that write them into the profile-control program.
class USCProfileControlGen1 {
public:
    static constexpr size_t kEntryBytes = 16;
    static constexpr size_t kBlockBytes = 16 * kEntryBytes;

    USCProfileControlGen1(uint32_t clusterCount, uint32_t coresPerCluster)
        : blockCount_(clusterCount), configurationIndex_(coresPerCluster) {}

    void initializeWithKernelState(const KernelProfileControl& record);
    void initializeWithDefaults();
    /// Uses a pipeline's own setting instead of the kernel driver's.
    void initializeWithSetting(ProfileSetting setting) {
        settings_ = {setting, setting};
        initialized_ = true;
    }

    bool initialized() const { return initialized_; }
    bool masksValid() const { return masksValid_; }
    const BranchBlockMasks& masks() const { return masks_; }
    const ProfileSetting& setting() const { return settings_[0]; }

    /// Writes the profile-control program. No shader core may run `program` yet. Set `clearSecond` for the copy that
    /// vertex and intersection programs call, which needs 0 for ProfileSetting::second.
    void emitGlobalConfigurationInit(bool clearSecond, uint8_t* program) const;
    /// Shader cores may be running `program`. Align it to 16 bytes, as blocks of that size are replaced atomically.
    void emitGlobalConfigurationUpdate(bool clearSecond, uint8_t* program) const;
    /// Makes the shader cores in `masks` use the first or the second setting in the profile-control program.
    void atomicWriteBranchBlocks(const BranchBlockMasks& masks, uint8_t* program, bool toFirst) const;

private:
    int64_t distanceToConfiguration(uint32_t entry) const;

    uint32_t blockCount_;
    uint32_t configurationIndex_;
    BranchBlockMasks masks_{};
    bool masksValid_ = false;
    bool initialized_ = false;
    std::array<ProfileSetting, 2> settings_{};
};

/// The device's two copies of the profile-control program. Vertex and intersection programs call the second.
struct ProfileControlProgram {
    static constexpr size_t kMaxStepSize = 48;

    std::array<uint64_t, 2> groupAddress{};
    /// Set if the boot argument `zqv_disable_per_usc_profilectl` is 1. All shader cores then use the entry with this
    /// index in the profile-control program.
    std::optional<uint32_t> sharedEntryIndex;

    /// Writes a call of the profile-control program or, if `perProgram` is initialised, a SETPROFILECTL instead.
    uint8_t* emitStep(const USCProfileControlGen1* perProgram, uint32_t group, uint8_t* out) const;
};

}  // namespace ZQV
