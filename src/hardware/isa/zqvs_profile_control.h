// The shader cores' profile control: a setting that the kernel driver owns and that every state-load program applies
// before its shader runs, by calling into a global program that the driver keeps current.
//
// The global program has a block for each cluster, and in it a 16-byte entry for each core. A core's entry branches to
// one of the two configuration entries that follow the last core's.
#pragma once

#include "hardware/commands/zqvs_kernel_methods.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace ZQV {

/// For each block, the entries that take the second configuration.
using BranchBlockMasks = std::array<uint16_t, 16>;

/// The operands of one SETPROFILECTL.
struct ProfileSetting {
    uint8_t mode = 2;
    uint8_t second = 0;
    uint8_t third = 0;

    bool operator==(const ProfileSetting&) const = default;
};

/// One reading of the setting, and the writer of the global program. As constructed it holds the default setting.
class USCProfileControlGen1 {
public:
    static constexpr size_t kEntryBytes = 16;
    static constexpr size_t kBlockBytes = 16 * kEntryBytes;

    USCProfileControlGen1(uint32_t clusterCount, uint32_t coresPerCluster)
        : blockCount_(clusterCount), configurationIndex_(coresPerCluster) {}

    void initializeWithKernelState(const KernelProfileControl& record);
    void initializeWithDefaults();
    /// For a pipeline that brings a setting of its own.
    void initializeWithSetting(ProfileSetting setting) {
        settings_ = {setting, setting};
        initialized_ = true;
    }

    bool initialized() const { return initialized_; }
    bool masksValid() const { return masksValid_; }
    const BranchBlockMasks& masks() const { return masks_; }
    const ProfileSetting& setting() const { return settings_[0]; }

    /// Writes a program that no core runs yet. `clearSecond` forces the second operand to 0, for group 1.
    void emitGlobalConfigurationInit(bool clearSecond, uint8_t* program) const;
    /// Rewrites a live program, each entry in one atomic store. It must lie at a multiple of 16.
    void emitGlobalConfigurationUpdate(bool clearSecond, uint8_t* program) const;
    /// Points the entries of `masks` at the first configuration, or else at the second.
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

/// Where a device's two copies of the global program lie: all that a state-load program needs to call them.
struct ProfileControlProgram {
    static constexpr size_t kMaxStepSize = 48;

    std::array<uint64_t, 2> groupAddress{};
    /// Set when the boot argument `zqv_disable_per_usc_profilectl` is 1: every core then calls this entry.
    std::optional<uint32_t> sharedEntryIndex;

    /// Writes the profile-control step of a state-load program. An initialised `perProgram` setting is applied
    /// directly.
    uint8_t* emitStep(const USCProfileControlGen1* perProgram, uint32_t group, uint8_t* out) const;
};

}  // namespace ZQV
