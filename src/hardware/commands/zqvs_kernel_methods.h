// The methods of the kernel-mode driver: their selectors, and the records that they exchange.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

namespace ZQV {

enum KernelMethod : uint32_t {
    kKernelMethodCoreConfig = 256,
    kKernelMethodDriverInfo = 258,
    kKernelMethodProfileControl = 261,
    kKernelMethodRegisterNotifications = 263,
    kKernelMethodPerformanceState = 265,
    kKernelMethodCreateDeadlineProfile = 267,
    kKernelMethodDestroyDeadlineProfile = 268,
    kKernelMethodPerformanceAssertion = 269,
    kKernelMethodPoolStatistics = 271,
    kKernelMethodTlbStatistics = 274,
};

enum class KernelNotification : uint64_t { SamplerPatch = 0, ProfileControlChanged = 1 };

enum class GpuRevision : uint32_t { Unknown, A0, A1, B0, B1, C0, C1 };
inline constexpr std::array kGpuRevisionNames{"UnknownRev", "A0", "A1", "B0", "B1", "C0", "C1"};
static_assert(kGpuRevisionNames.size() == static_cast<size_t>(GpuRevision::C1) + 1);

/// One bit for each shader core, low word first: core c of cluster k is bit k * coresPerCluster + c.
using CoreMask = std::array<uint64_t, 2>;

/// The GPU's configuration. The initial values are used if the kernel does not answer.
struct ZQVGPUCoreConfig {
    CoreMask coreMask{};
    CoreMask coreMaskAlternate{};
    uint32_t coreVariant = 0;
    GpuRevision revision = GpuRevision::Unknown;
    uint32_t reserved40[2]{};
    uint32_t gpuCoreCount = 0;
    uint32_t reserved52[2]{};
    uint32_t corePairCount = 0;
    uint32_t reserved64[9]{0, 0, 1, 1, 1, 1, 1, 1, 0};
    uint32_t clusterCount = 1;
    uint32_t reserved104[4]{1, 1, 0, 0};
    uint32_t coresPerCluster = 0;
    uint8_t reserved124[10]{};
    uint8_t coreCountFromMask = 0;
    uint8_t reserved135[17]{0, 1, 0, 0, 0, 0, 0, 1};

    const CoreMask& maskInUse() const { return coreMask == CoreMask{} ? coreMaskAlternate : coreMask; }
    uint32_t enabledCoreCount() const;
    uint32_t maxCoresInCluster() const;
    /// For memory with room for every core, since `gpuCoreCount` may be lower or higher than the enabled cores.
    uint32_t largestCoreCount() const { return std::max(gpuCoreCount, enabledCoreCount()); }
    uint32_t reportedCoreCount() const { return coreCountFromMask == 1 ? enabledCoreCount() : gpuCoreCount; }
    /// True if the GPU doesn't have erratum GIN-1087, so that state-load programs need no extra wait instructions.
    bool needsNoStateLoadWaits() const;
};
static_assert(sizeof(ZQVGPUCoreConfig) == 152);
static_assert(offsetof(ZQVGPUCoreConfig, coreVariant) == 32);
static_assert(offsetof(ZQVGPUCoreConfig, revision) == 36);
static_assert(offsetof(ZQVGPUCoreConfig, gpuCoreCount) == 48);
static_assert(offsetof(ZQVGPUCoreConfig, corePairCount) == 60);
static_assert(offsetof(ZQVGPUCoreConfig, clusterCount) == 100);
static_assert(offsetof(ZQVGPUCoreConfig, coresPerCluster) == 120);
static_assert(offsetof(ZQVGPUCoreConfig, coreCountFromMask) == 134);

struct KernelDriverInfo {
    uint8_t reserved[232]{};
    char features[224]{};  ///< The kernel driver's features as text. It has no final NUL if it fills the array.
};
static_assert(sizeof(KernelDriverInfo) == 456);

/// Asks for the shader-core settings that GPU programs apply when they start. Also holds the kernel driver's answer.
struct KernelProfileControl {
    static constexpr uint32_t kReadState = 11;

    uint32_t request = 0;
    uint32_t reserved4 = 0;
    std::array<uint16_t, 16> branchMasks{};
    uint64_t branchMasksValid = 0;
    uint16_t settings = 0;
    uint8_t reserved50[22]{};
};
static_assert(sizeof(KernelProfileControl) == 72);
static_assert(offsetof(KernelProfileControl, branchMasks) == 8);
static_assert(offsetof(KernelProfileControl, branchMasksValid) == 40);
static_assert(offsetof(KernelProfileControl, settings) == 48);

inline constexpr uint8_t kPerformanceLevelCount = 3;

struct KernelPerformanceRequest {
    enum class Operation : uint8_t { SwitchConsistentMode, SetLevel, ReadState, ReadMapping };

    Operation operation{};
    /// For SwitchConsistentMode, whether to keep the GPU at one performance level. For SetLevel, the level at which to
    /// keep it. For ReadState, whether to reset KernelPerformanceState::maintained after reading it.
    uint8_t argument = 0;
    uint8_t reserved[6]{};
};
static_assert(sizeof(KernelPerformanceRequest) == 8);

struct KernelPerformanceState {
    uint8_t reserved0[2]{};
    uint8_t consistentMode = 0;
    uint8_t maintained = 0;  ///< Whether the GPU's performance level has not changed since this was last reset.
    uint8_t level = 0;
    uint8_t reserved5[3]{};
};
static_assert(sizeof(KernelPerformanceState) == 8 && offsetof(KernelPerformanceState, level) == 4);

struct KernelPerformanceMapping {
    uint8_t reserved0 = 0;
    uint8_t minimum = 0;
    uint8_t middle = 0;
    uint8_t maximum = 0;
    uint8_t reserved4[4]{};
};
static_assert(sizeof(KernelPerformanceMapping) == 8);

/// A request to hold or release a performance level. The kernel writes its answer into the same record.
struct KernelPerformanceAssertion {
    static constexpr uint8_t kRelease = 4;

    uint8_t version = 1;
    uint8_t level = 0;  ///< The performance level at which to keep the GPU, or kRelease to stop keeping it there.
    uint8_t reserved[6]{};
};
static_assert(sizeof(KernelPerformanceAssertion) == 8);

/// Creates or destroys an NYQDeadlineProfile in the kernel driver. When it creates a profile, the kernel driver sets
/// `identifier`, which later names the profile to destroy. The unit of `executionSize` is unknown.
struct KernelDeadlineProfile {
    uint64_t token = 0;
    uint32_t executionSize = 0;
    uint32_t identifier = 0;
};
static_assert(sizeof(KernelDeadlineProfile) == 16 && offsetof(KernelDeadlineProfile, identifier) == 12);

struct KernelPoolStatistics {
    uint64_t renderPoolSize = 0;
    uint64_t renderPoolRequest = 0;
    uint64_t computePoolSize = 0;
    uint64_t computePoolRequest = 0;
};
static_assert(sizeof(KernelPoolStatistics) == 32);

struct KernelTlbStatistics {
    static constexpr size_t kGroupCount = 6;
    static constexpr size_t kBucketCount = 9;

    std::array<std::array<uint64_t, kBucketCount>, kGroupCount> buckets{};
};
static_assert(sizeof(KernelTlbStatistics) == 432);

}  // namespace ZQV
