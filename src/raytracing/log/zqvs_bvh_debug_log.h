// The log in which the builder's kernels record failed assertions and their progress.
#pragma once

#include "support/zqvs_base.h"

#include <array>

namespace ZQV {

/// The values that the lanes of a SIMD group logged in one call.
struct BVHDebugLogEntry {
    static constexpr unsigned kLaneCount = 32;

    uint32_t dispatch = 0;
    std::array<uint32_t, 3> threadgroup{};
    uint32_t wave = 0;
    uint32_t logID = 0;
    uint32_t mask = 0;  ///< The lanes that hold a value.
    uint32_t padding = 0;
    std::array<uint64_t, kLaneCount> values{};
};
static_assert(offsetof(BVHDebugLogEntry, wave) == 16 && offsetof(BVHDebugLogEntry, values) == 32);
static_assert(sizeof(BVHDebugLogEntry) == 288);

/// A default-constructed log is empty, and ready for kernels to write to.
struct BVHDebugLog {
    static constexpr uint32_t kNoLine = 0xFFFFFFFF;
    static constexpr size_t kSlotCount = 16384;

    uint64_t kernelPrivate = 0;
    uint8_t preparedMarker = 1;
    std::array<uint8_t, 3> markerPadding{};
    uint32_t assertLine0 = kNoLine;
    uint32_t assertLine1 = kNoLine;
    std::array<char, 256> assertFile{};
    uint32_t assertDispatch = 0;
    std::array<uint32_t, 3> assertThreadgroup{};
    std::array<uint32_t, 3> assertThreadInThreadgroup{};
    uint32_t assertSimdInThreadgroup = 0;
    uint32_t contextPadding = 0;
    std::array<uint64_t, 10> assertContext{};
    uint32_t entryCount = 0;
    uint32_t nontemporalCount = 0;
    std::array<BVHDebugLogEntry, kSlotCount> entries{};
};
static_assert(offsetof(BVHDebugLog, assertLine0) == 12 && offsetof(BVHDebugLog, assertDispatch) == 276);
static_assert(offsetof(BVHDebugLog, assertContext) == 312 && offsetof(BVHDebugLog, entries) == 400);
static_assert(sizeof(BVHDebugLog) == 4718992);

/// If an assertion failed in a kernel, prints it, with all log entries of the same threadgroup. `label` may be null.
/// Only kernels that are built with assertions write a log, and this repository has no such kernels.
void bvhPrintDebugBufferContents(const BVHDebugLog* log, const char* label);

}  // namespace ZQV
