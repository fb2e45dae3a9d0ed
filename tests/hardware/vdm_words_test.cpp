/*
 * Pins the bit layout of hardware records by comparing them with literal 32-bit words. Records are
 * built through their own make functions and flattened with wordsIn, so a field that moves by a
 * bit shows up as a changed number. The first test covers drawing, linking and barrier commands,
 * the second the state records and the small conversions that feed them. Neither needs a device.
 */
#include "hardware/raster/zqvs_clip_records.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "tests/support/render_stream_walker.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

using nyxel::test::Words;
using nyxel::test::wordsIn;

TEST(VDMWords, CommandsHaveTheirLiteralWords) {
    using namespace VDM;
    // The digits tell where each part of an address lands: in the IndexedIndirectDraw words, 0x12
    // ends the header, 0x34567897 is a word of its own and 0xAB comes last.
    constexpr GpuAddress kHigh = 0xAB1234567897;
    // The bound is the last whole 32-bit word behind the offset: (1000 - 8) / 4 - 1 = 247, the
    // 0xF7 in the IndexedDraw words.
    const Indices indices{NYQIndexType::UInt16, 0x123400008, Indices::boundInBuffer(1000, 8), true};
    const Indices wide{NYQIndexType::UInt32, kHigh, Indices::boundInBuffer(8, 11)};
    // The patch draws store 48 as 12, a quarter of it, and 3 as 2, one less.
    const Factors factors{kHigh, 3, 48};
    const std::pair<Words, Words> cases[] = {
        {wordsIn(Draw::make(Primitive::Triangle, 3, 2, 5)), {0x61C40600, 3, 2, 5}},
        {wordsIn(IndirectDraw::make(Primitive::Line, kHigh)), {0x64040100, 0xAB12, 0x34567894}},
        {wordsIn(IndexState::make(NYQIndexType::UInt16, 0x12345)), {0x40000001, 0xFFFF}},
        {wordsIn(IndexedDraw::make(Primitive::TriangleStrip, indices, 6)), {0x61F30901, 0x23400008, 6, 1, 0, 0xF7, 0}},
        {wordsIn(IndexedIndirectDraw::make(Primitive::Quad, wide, 0x100000010)),
         {0x64340E12, 0x34567897, 1, 0x10, 0xFFFFFFFF, 0xAB}},
        {wordsIn(MeshDraw::make(Primitive::Triangle, {1, 2, 3}, {4, 5, 6})), {0x70000600, 1, 2, 3, 4, 5, 6}},
        {wordsIn(IndirectMeshDraw::make(Primitive::Line, 0x100000010, {4, 5, 6})), {0x72000100, 1, 0x10, 4, 5, 6}},
        {wordsIn(PatchDraw::make(factors, {7, 8, 9, 10})), {0xB2F00C12, 0x34567897, 7, 8, 9, 10, 12, 2, 0xAB}},
        {wordsIn(IndirectPatchDraw::make(factors, 0x100000010)), {0xB4300C12, 0x34567897, 1, 0x10, 12, 2, 0xAB}},
        {wordsIn(TessellationState::make({2, 1, 64, 1, 0, 1, true})), {0x40000090, 0xBF330000, 0x3C00}},
        {wordsIn(Link::to(kHigh)), {0x80000012, 0x34567897}},
        {wordsIn(Link::call(kHigh)), {0x90000012, 0x34567897}},
        {wordsIn(GeometryState::make({}, {}, false, 1025)), {0x40000D2C, 0, 0x30, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0}},
        {{AmplificationState{}.header, VertexProgramAddressState{}.header, MeshProgramAddressState{}.header,
          kReturnWord, kEndWord, TableIndexRecord::kHeader, PipelineRasterRecord::PrimitiveIdPres(1)},
         {0x40000020, 0x40000040, 0x40000200, 0x28000000, 0xC0000000, 0x100, 0x1000}},
        {{BarrierWord::kAfterRatePatches, BarrierWord::kAfterRanges, BarrierWord::kBetweenGeometryStages,
          BarrierWord::kQueueStages, BarrierWord::kAliasedEncoderStages},
         {0x20000160, 0x21000160, 0x21000960, 0x2100017E, 0x2100097E}},
    };
    // 2^34 bytes hold 2^32 words, so the last index is exactly UINT32_MAX. Four bytes more would
    // wrap to 0 in 32 bits, hence the bound has to saturate.
    constexpr uint64_t kMostBytes = uint64_t{1} << 34;
    for (const uint64_t bytes : {kMostBytes, kMostBytes + 4, 4 * kMostBytes}) {
        EXPECT_EQ(Indices::boundInBuffer(bytes, 0), UINT32_MAX);
        EXPECT_EQ(Indices::boundAt(kHigh & ~GpuAddress{3}, bytes), UINT32_MAX);
    }
    for (const auto& [words, expected] : cases) {
        EXPECT_EQ(words, expected);
    }
}

TEST(VDMWords, StateRecordsHaveTheirLiteralWords) {
    // The upper half of the argument appears unchanged as the 17th word, while 0xFFFFFFFF appears
    // nowhere.
    EXPECT_EQ(wordsIn(DriverDrawRecords::forPatching(0x12345678FFFFFFFF)),
              (Words{0x02000048, 0x00200200, 0x17E00000, 0x17E00000, 0,          0x010000B4, 0x00040200, 0x07E00F00,
                     0x0E000000, 0x07E00F00, 0x0E000000, 0,          0x0C0A0000, 0x0F1C00FF, 0,          0,
                     0x12345678, 0x00410000, 0,          0x00020080, 0x00200000, 0x00000480}));
    EXPECT_EQ(DriverDrawRecords::forVisibilityClear(0).fragment.backFace, 0x17200000u);
    EXPECT_EQ(DriverDrawRecords::forFastClear().fragment.frontFace, 0x47200000u);
    EXPECT_EQ(wordsIn(ScissorBits::make({10, 110, 20, 70})), (Words{0x000A006E, 0x00140046, 0, 0x3F800000}));
    // Tiles are 32 pixels wide and the last one is inclusive: 0 to 64 gives tiles 0 to 1, and 32
    // to 96 gives 1 to 2.
    EXPECT_EQ(wordsIn(TileClipWords::make({0, 64, 32, 96})), (Words{0x80000001, 0x00010002}));
    // An empty x range also drops the y range, which would otherwise give 0x00010002 again.
    EXPECT_EQ(wordsIn(TileClipWords::make({40, 40, 32, 96})), (Words{0x80000000, 0}));
    // 0xB84000C0 is -3/65535 as a float, so a bias of -2 becomes three steps of a 16-bit depth.
    EXPECT_EQ(wordsIn(DepthBiasBits{-2, 1, 0}.forUnorm16Depth()), (Words{0xB84000C0, 0x3F800000, 0}));
    // Widths saturate at both ends: 100 is 1600 sixteenths and stops at 1022, and -1 gives 0
    // instead of wrapping.
    EXPECT_EQ(ISPFaceWord::widthField(100, ISPFaceWord::kMaxPointSixteenths), 1022u);
    EXPECT_EQ(ISPFaceWord::widthField(-1, ISPFaceWord::kMaxLineSixteenths), 0u);
}

}  // namespace
}  // namespace ZQV
