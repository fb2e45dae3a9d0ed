// The sizes of the tables from which programs gather the driver's own arguments.
#pragma once

#include <cstdint>

namespace ZQV {

/// The least sizes, in bytes, of the two tables from which a driver program's arguments are gathered.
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
/// An end-of-tile program has a single table, which is both its driver table and its program table.
inline constexpr DriverProgramTables kEndOfTileTables{2536, 2536};

/// The sizes of the user stages' driver tables, in bytes.
constexpr uint32_t kVertexDriverTableBytes = 8 * 94;
constexpr uint32_t kObjectDriverTableBytes = 8 * 119;
constexpr uint32_t kMeshDriverTableBytes = 8 * 85;
constexpr uint32_t kFragmentDriverTableBytes = 8 * 243;
constexpr uint32_t kTileDriverTableBytes = 8 * 233;
constexpr uint32_t kComputeDriverTableBytes = 8 * 272;

}  // namespace ZQV
