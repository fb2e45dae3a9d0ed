// How compiled GPU code says which GPU it is for.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace nyxel {

/// The NYQArchitecture::cpuType of every GPU. GPUs differ in `cpuSubtype`.
inline constexpr uint32_t kNYQGpuCpuType = 0x01000013;

struct NYQArchitecture {
    uint32_t cpuType = 0;
    uint32_t cpuSubtype = 0;
    std::string revision{};

    bool operator==(const NYQArchitecture&) const = default;
};

struct NYQTargetDeviceArchitecture {
    uint32_t cpuType = 0;
    uint32_t subType = 0;
    uint32_t driverVersion = 0;
    uint32_t version = 0;

    bool operator==(const NYQTargetDeviceArchitecture&) const = default;
};

/// The GPU and the driver that programs are compiled for.
struct NYQTargetDeviceInfo {
    uint32_t subType = 0;
    uint32_t reserved = 0;
    uint32_t driverVersion = 0;
    const char* targetName = nullptr;
    uint32_t version = 0;
    uint32_t targetArchitecture = 0;
};
static_assert(sizeof(NYQTargetDeviceInfo) == 32 && offsetof(NYQTargetDeviceInfo, version) == 24);

}  // namespace nyxel
