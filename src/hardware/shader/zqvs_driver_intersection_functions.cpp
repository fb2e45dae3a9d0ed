/*
 * Maps function kinds to rows of the driver's table and lists the programs that fill it; the row,
 * with a program's column and entry, goes into driverTableIndex() to give a position.
 */
#include "hardware/shader/zqvs_driver_intersection_functions.h"

namespace ZQV {

using namespace RaytracingConstantsCommon;

std::optional<uint32_t> RaytracingConstantsCommon::driverTableRow(DriverIntersectionFunction function) {
    // Indexed by kind: kind 2 gives row 0, while kinds 6 to 8 have no row. A kind past the end
    // also gives nullopt.
    constexpr std::optional<uint32_t> kRows[] = {13, 12, 0, 1, 7, 8, {}, {}, {}, 9, 10, 11, 14};
    return toUnderlying(function) < std::size(kRows) ? kRows[toUnderlying(function)] : std::nullopt;
}

std::vector<DriverIntersectionShaderInfo> RaytracingConstantsGen1::getCommonDriverIntersectionShaderInfos() {
    // The default program and its 7 repeats cover 8 entries, as many as a column has.
    std::vector<DriverIntersectionShaderInfo> infos{{.secondEntryField = 4, .isDefault = true, .repeatCount = 7}};
    const auto add = [&](uint8_t kind, uint8_t entry, uint8_t column, uint8_t secondEntryField, bool entryFlag) {
        infos.push_back({DriverIntersectionFunction{kind}, entry, column, 0, secondEntryField, false, entryFlag});
    };

    for (uint8_t column = 0; column < kDriverTableColumns; ++column) {
        for (uint8_t entry = 0; entry < 6; ++entry) {
            add(2, entry, column, 2, true);
            add(1, entry, column, 0, true);
        }
        for (const uint8_t kind : {5, 3}) {
            add(kind, 0, column, 2, true);
            add(kind, 1, column, 2, true);
        }
    }
    for (uint8_t column = 0; column < kDriverTableColumns; ++column) {
        for (const auto& [kind, entries] : {std::pair<uint8_t, uint8_t>{9, 2}, {10, 4}, {11, 4}}) {
            for (uint8_t entry = 0; entry < entries; ++entry) {
                // Kind 11 has the flag in every entry, kinds 9 and 10 only in entries 0 and 2.
                add(kind, entry, column, 0, kind == 11 || entry % 2 == 0);
            }
        }
    }
    add(4, 0, 0, 2, false);
    add(4, 1, 0, 2, false);
    return infos;
}

}  // namespace ZQV
