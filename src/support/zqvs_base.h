// What every driver file takes for granted: the integer types, the interface's names, and GPU addresses.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nyxel {}

namespace ZQV {

using namespace nyxel;

/// An address as the GPU sees it. It agrees with the CPU's address of the same byte only within a page.
using GpuAddress = uint64_t;

constexpr uint64_t KiB = 1024;
constexpr uint64_t MiB = 1024 * KiB;
constexpr uint64_t GiB = 1024 * MiB;

/// The domain of the driver's error objects.
inline constexpr char kBundleName[] = "ZQVNyxelQ7T_A0";

}  // namespace ZQV
