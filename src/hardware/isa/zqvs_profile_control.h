// The shader cores' profile control, a setting of the kernel driver. Every state-load program applies it by calling a
// global program that the driver keeps up to date.
//
// The global program has a block for each cluster, with a 16-byte entry for each core. The entries branch to one of the
// two configuration entries at the end of the block.
#pragma once

#include "hardware/commands/zqvs_kernel_methods.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace ZQV {

/// For each cluster's block of the global program, a bit for each entry that branches to the second configuration.
using BranchBlockMasks = std::array<uint16_t, 16>;

/// The operands of one SETPROFILECTL.
struct ProfileSetting {
    uint8_t mode = 2;
    uint8_t second = 0;
    uint8_t third = 0;

    bool operator==(const ProfileSetting&) const = default;
};

/// The profile-control setting at one moment, and the code that writes the global program.
class USCProfileControlGen1 {
public:
    static constexpr size_t kEntryBytes = 16;
    static constexpr size_t kBlockBytes = 16 * kEntryBytes;

    USCProfileControlGen1(uint32_t clusterCount, uint32_t coresPerCluster)
        : blockCount_(clusterCount), configurationIndex_(coresPerCluster) {}

    void initializeWithKernelState(const KernelProfileControl& record);
    void initializeWithDefaults();
    /// For a pipeline that has its own setting.
    void initializeWithSetting(ProfileSetting setting) {
        settings_ = {setting, setting};
        initialized_ = true;
    }

    bool initialized() const { return initialized_; }
    bool masksValid() const { return masksValid_; }
    const BranchBlockMasks& masks() const { return masks_; }
    const ProfileSetting& setting() const { return settings_[0]; }

    /// Writes a global program that no core runs yet. `clearSecond` sets the second operand of SETPROFILECTL to 0, as
    /// the device's second copy of the program needs.
    void emitGlobalConfigurationInit(bool clearSecond, uint8_t* program) const;
    /// Updates a global program that cores may be running. Each entry is stored atomically, so the program must be
    /// aligned to 16 bytes.
    void emitGlobalConfigurationUpdate(bool clearSecond, uint8_t* program) const;
    /// Makes the entries in `masks` branch to the program's first or second configuration.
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

/// The device's two copies of the global program, which state-load programs call.
struct ProfileControlProgram {
    static constexpr size_t kMaxStepSize = 48;

    std::array<uint64_t, 2> groupAddress{};
    /// The entry that all cores call if the boot argument `zqv_disable_per_usc_profilectl` is 1.
    std::optional<uint32_t> sharedEntryIndex;

    /// Writes the profile-control step of a state-load program: a call of the global program or, if `perProgram` is
    /// initialised, an instruction with that setting.
    uint8_t* emitStep(const USCProfileControlGen1* perProgram, uint32_t group, uint8_t* out) const;
};

}  // namespace ZQV
