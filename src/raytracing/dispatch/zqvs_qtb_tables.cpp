/*
 * Builds the QTB tables at compile time and uploads them once for each device. The record starts
 * with a directory of byte offsets to the tables behind it, so the order of its members, the order
 * in writeQtbOffsets and the order of kFieldCounts have to agree. QtbTables::of fetches the
 * device's slot, whose first use runs the constructor and with it the allocation and the copy.
 */
#include "raytracing/dispatch/zqvs_qtb_tables.h"

#include "device/zqvs_device.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

/// Where each field of a leaf block lies: the index of its 64-bit word, and the field's lowest bit in that word.
template <size_t Fields>
struct QtbFieldTables {
    uint8_t wordOffsets[Fields];
    uint8_t bitOffsets[Fields];
};

struct QtbTablesRecord {
    static constexpr size_t kFixedTables = 6;
    // Field count of each QtbFieldTables member below, in the order of the members.
    static constexpr size_t kFieldCounts[] = {63, 54, 36, 48, 54, 45, 36, 36, 33, 27, 24, 20, 24, 12};

    // One offset for each fixed table and two for each pair of field tables: 6 + 2 * 14 = 34
    // words, or 136 bytes.
    uint32_t offsets[kFixedTables + 2 * std::size(kFieldCounts)];
    uint8_t qtbMinCountTable[4][16];
    uint8_t qtbIndexedTriangleEncodingTable[48][16];
    uint8_t qtbIndexedTrianglePairEncodingTable[64][16];
    uint8_t qtbIndexedMotionTriangleEncodingTable[48][16];
    uint8_t qtbIndexedMotionTrianglePairEncodingTable[64][16];
    uint32_t qtbEncodingProperties[14][12];
    QtbFieldTables<kFieldCounts[0]> qtb7bTri_Vertex;
    QtbFieldTables<kFieldCounts[1]> qtb8bTri_Vertex;
    QtbFieldTables<kFieldCounts[2]> qtb10bTri_Vertex;
    QtbFieldTables<kFieldCounts[3]> qtb8bTriPair_Vertex;
    QtbFieldTables<kFieldCounts[4]> qtb7bIndexed_Vertex;
    QtbFieldTables<kFieldCounts[5]> qtb8bIndexed_Vertex;
    QtbFieldTables<kFieldCounts[6]> qtb10bIndexed_Vertex;
    QtbFieldTables<kFieldCounts[7]> qtb7bIndexedTri_Index;
    QtbFieldTables<kFieldCounts[8]> qtb8bIndexedTri_Index;
    QtbFieldTables<kFieldCounts[9]> qtb10bIndexedTri_Index;
    QtbFieldTables<kFieldCounts[10]> qtb8bIndexedTriPair_Index;
    QtbFieldTables<kFieldCounts[11]> qtb10bIndexedTriPair_Index;
    QtbFieldTables<kFieldCounts[12]> qtb7bIndexedMotionTri_Index;
    QtbFieldTables<kFieldCounts[13]> qtb7bIndexedMotionTriPair_Index;
};
static_assert(offsetof(QtbTablesRecord, qtb7bIndexedTri_Index) == 5128 && sizeof(QtbTablesRecord) == 5480);

constexpr void writeQtbOffsets(QtbTablesRecord& tables) {
    uint32_t* next = tables.offsets;
    uint32_t offset = sizeof tables.offsets;
    // Stores the current offset and then moves it past the table. The first table begins at 136,
    // right behind the directory, the second at 136 + 64 = 200, and the first field table at 4456.
    // This holds only while the record has no padding between members.
    const auto add = [&](size_t size) { *next++ = std::exchange(offset, offset + narrow<uint32_t>(size)); };
    add(sizeof tables.qtbMinCountTable);
    add(sizeof tables.qtbIndexedTriangleEncodingTable);
    add(sizeof tables.qtbIndexedTrianglePairEncodingTable);
    add(sizeof tables.qtbIndexedMotionTriangleEncodingTable);
    add(sizeof tables.qtbIndexedMotionTrianglePairEncodingTable);
    add(sizeof tables.qtbEncodingProperties);
    for (const size_t fields : QtbTablesRecord::kFieldCounts) {
        // Added twice because a pair holds the word offsets first and then as many bit offsets.
        add(fields);
        add(fields);
    }
}

/// Entries whose values depend on the kernels' code stay 0, since that code is not in this repository.
constexpr QtbTablesRecord kQtbTables = [] {
    QtbTablesRecord tables{};
    writeQtbOffsets(tables);
    for (uint8_t column = 0; column < 16; ++column) {
        // Columns 0 to 2 give 1, columns 3 to 5 give 2, and column 15 gives 6.
        tables.qtbMinCountTable[3][column] = column / 3 + 1;
    }
    std::ranges::copy(std::array<uint32_t, 12>{0, 7, 1, 21, 7, 0, 1, ~0u, ~0u, ~0u, ~0u, 1},
                      tables.qtbEncodingProperties[0]);
    // Nine coordinates of seven bits in each word, from the highest bit down.
    for (uint32_t field = 0; field < std::size(tables.qtb7bTri_Vertex.wordOffsets); ++field) {
        // Word 0 holds no coordinates. Field 0 lies at bit 57 of word 1, field 8 at bit 1 of it,
        // field 9 at bit 57 of word 2, and the last, field 62, at bit 1 of word 7. Bit 0 of these
        // words is left over.
        tables.qtb7bTri_Vertex.wordOffsets[field] = 1 + field / 9;
        tables.qtb7bTri_Vertex.bitOffsets[field] = narrow<uint8_t>(57 - 7 * (field % 9));
    }
    // 4-bit indices, packed from bit 80 of the block on.
    for (uint32_t field = 0; field < std::size(tables.qtb7bIndexedTri_Index.wordOffsets); ++field) {
        // Field 0 lies at bit 16 of word 1, field 11 at bit 60 of it, and field 12 at bit 0 of
        // word 2. No index straddles two words, since both 80 and 64 are multiples of 4.
        tables.qtb7bIndexedTri_Index.wordOffsets[field] = narrow<uint8_t>((80 + 4 * field) / 64);
        tables.qtb7bIndexedTri_Index.bitOffsets[field] = (80 + 4 * field) % 64;
    }
    return tables;
}();

Ref<NYQBuffer> newQtbTablesBuffer(Device& device) {
    // Shared storage gives the CPU a pointer to write through, so the tables need no copy pass on
    // the GPU.
    Ref<NYQBuffer> buffer = device.object.newBufferWithLength(sizeof kQtbTables, NYQResourceStorageModeShared);
    if (!buffer) {
        ZQV_FATAL("Failed to allocate the QTB tables of the acceleration-structure builder");
    }
    buffer->disownDevice();
    storeUnaligned(buffer->contents(), kQtbTables);
    return buffer;
}

}  // namespace

NYQBuffer& QtbTables::of(Device& device) {
    // The reference stays usable only as long as the device's slot holds the QtbTables object,
    // which owns the buffer.
    return *device.slots.getOrCreate<QtbTables>(device).buffer_;
}

QtbTables::QtbTables(Device& device) : buffer_(newQtbTablesBuffer(device)) {}

}  // namespace ZQV
