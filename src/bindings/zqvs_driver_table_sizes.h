// The sizes of the tables in which the driver keeps arguments for GPU programs.
#pragma once

#include <cstdint>

namespace ZQV {

/// The minimum sizes of the argument tables for one of the driver's own programs.
struct DriverProgramTables {
    uint32_t driverTableBytes;
    uint32_t programTableBytes;
};
inline constexpr DriverProgramTables kBackgroundObjectTables{440, 808};
inline constexpr DriverProgramTables kBlitFragmentTables{52, 128};
inline constexpr DriverProgramTables kBlitVertexTables{44, 72};
inline constexpr DriverProgramTables kBlitComputeTables{124, 184};
inline constexpr DriverProgramTables kBlitFastClearVertexTables{0, 16};
inline constexpr DriverProgramTables kPassthroughVertexTables{8, 8};
inline constexpr DriverProgramTables kClearVisibilityTables{8, 0};
inline constexpr DriverProgramTables kTileDispatchVertexTables{72, 0};
inline constexpr DriverProgramTables kIntersectionTables{8, 808};
/// An end-of-tile program has one table for all its arguments, so both sizes are the size of this table.
inline constexpr DriverProgramTables kEndOfTileTables{2536, 2536};

/// The sizes of the tables that hold the driver's arguments for an application's programs.
constexpr uint32_t kVertexDriverTableBytes = 8 * 94;
constexpr uint32_t kObjectDriverTableBytes = 8 * 119;
constexpr uint32_t kMeshDriverTableBytes = 8 * 85;
constexpr uint32_t kFragmentDriverTableBytes = 8 * 243;
constexpr uint32_t kTileDriverTableBytes = 8 * 233;
constexpr uint32_t kComputeDriverTableBytes = 8 * 272;

}  // namespace ZQV
