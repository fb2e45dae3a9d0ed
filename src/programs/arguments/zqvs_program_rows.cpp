// The rows of all programs. In the lists of driver constants, the first number is the compiler's kind and the second a
// 32-bit word of the program's driver table. The entries of textures, samplers and buffers count 64-bit words.
#include "programs/arguments/zqvs_program_row.h"

#include "bindings/zqvs_compute_driver_table.h"
#include "bindings/zqvs_render_driver_tables.h"
#include "bindings/zqvs_user_argument_table.h"
#include "compiler/remap/zqvs_binding_remap.h"
#include "hardware/blit/zqvs_blit_programs.h"
#include "hardware/indirect/zqvs_indirect_command_layout.h"
#include "hardware/zqvs_reply_metadata.h"

#define WORD(Table, member) static_cast<uint32_t>(offsetof(Table, member) / sizeof(uint32_t))
#define ENTRY(Table, member) static_cast<uint32_t>(offsetof(Table, member) / sizeof(uint64_t))

namespace ZQV {
namespace {

using enum SectionType;
using Type = ProgramVariantType;
using SamplerEntries = std::array<uint32_t, 3>;

constexpr uint32_t kNone = DriverArgumentOffset::kNone;

constexpr uint32_t entry(SectionType section, uint32_t offset) {
    return DriverArgumentOffset::make(section, offset);
}

/// A row whose words indirect execution finds somewhere else.
constexpr DriverConstant moved(DriverConstant constant, uint32_t indirectFirst) {
    constant.indirectFirst = indirectFirst;
    return constant;
}

// The ABI buffers of an indirect command that a DriverEIOffset can name, beside the inherited driver table.
constexpr uint32_t kPerCommandRecord = DriverEIOffset::kRecord(DriverEIOffset::Record::PerCommand);
constexpr uint32_t kCommandThreadgroupOffsets = DriverEIOffset::kRecord(DriverEIOffset::Record::ThreadgroupOffsets);
constexpr uint32_t kCommandAttributeStrides = DriverEIOffset::kRecord(DriverEIOffset::Record::AttributeStrides);

// ---- User stages ----

constexpr DriverConstant ofTexture(ConstantKind kind, uint32_t word, uint32_t count = 1) {
    return {toUnderlying(kind), entry(Textures, word), count, sizeof(TextureArgument) / sizeof(uint32_t), 1, true};
}

constexpr DriverConstant ofSampler(ConstantKind kind, uint32_t count) {
    return {toUnderlying(kind),
            entry(Samplers, WORD(SamplerArgument, handle)),
            count,
            sizeof(SamplerArgument) / sizeof(uint32_t),
            1,
            true};
}

constexpr DriverConstant textureHeapSlot() {
    DriverConstant constant = ofTexture(ConstantKind::TextureHeapSlot, WORD(TextureArgument, heapSlot));
    constant.special = [](uint32_t slot, ConstantMapping) {
        return BindingWord::isConstant(slot) ? std::optional(0u) : std::nullopt;
    };
    return constant;
}

constexpr DriverConstant kAttributeStride{toUnderlying(ConstantKind::AttributeStride), entry(AttributeStrides, 0), 1,
                                          1};

constexpr DriverConstant kBindingConstants[] = {
    ofTexture(ConstantKind::TextureExtent, WORD(TextureArgument, state.width), 4),
    ofTexture(ConstantKind::TextureAddressAndSlices, WORD(TextureArgument, state.gpuAddress), 4),
    ofTexture(ConstantKind::TextureFormatFlags, WORD(TextureArgument, state.formatFlags)),
    ofTexture(ConstantKind::TextureLevelCount, WORD(TextureArgument, state.levelCount)),
    ofTexture(ConstantKind::TextureSampleCount, WORD(TextureArgument, state.sampleCount)),
    ofTexture(ConstantKind::TextureBaseLevel, WORD(TextureArgument, state.baseLevel)),
    textureHeapSlot(),
    ofTexture(ConstantKind::TextureHandle, WORD(TextureArgument, identifier), 2),
    ofSampler(ConstantKind::SamplerHandle, 2),
    ofSampler(ConstantKind::SamplerWord, 1),
    {toUnderlying(ConstantKind::BufferSizeLow), entry(BufferSizes, 0), 1, 2},
    {toUnderlying(ConstantKind::BufferSizeHigh), entry(BufferSizes, 1), 1, 2},
    moved(kAttributeStride, kCommandAttributeStrides),
};

/// The slot selects one of a draw's values. Two of them belong to each indirect command.
std::optional<uint32_t> vertexDrawValue(uint32_t slot, ConstantMapping mapping) {
    using Table = VertexDriverArgumentTable;
    constexpr uint32_t kPatchIndexSlot = 3, kControlPointSlot = 5;
    constexpr uint32_t kReserved172 = WORD(Table, reserved172), kReserved180 = WORD(Table, reserved180);
    constexpr uint32_t kWords[] = {WORD(Table, reserved167),
                                   WORD(Table, reserved169),
                                   WORD(Table, fixed183),
                                   WORD(Table, hasPatchIndexBuffer),
                                   WORD(Table, patchesPerInstance),
                                   WORD(Table, controlPointsPerPatch),
                                   WORD(Table, patchBaseInstance),
                                   kReserved180,
                                   kReserved180 + 1,
                                   kReserved180 + 2,
                                   kReserved172 + 1,
                                   kReserved172 + 2,
                                   kReserved172 + 3,
                                   kReserved172 + 4,
                                   kReserved172 + 5,
                                   kReserved172 + 6,
                                   kReserved172};
    if (mapping == ConstantMapping::ExecuteIndirect && slot == kPatchIndexSlot) {
        return kPerCommandRecord | WORD(IndirectStageArguments, hasPatchIndexBuffer);
    }
    if (mapping == ConstantMapping::ExecuteIndirect && slot == kControlPointSlot) {
        return kPerCommandRecord | WORD(IndirectStageArguments, patchControlPoints);
    }
    return slot < std::size(kWords) ? kWords[slot] : 0;
}

constexpr DriverConstant kVertexConstants[] = {
    {.kind = toUnderlying(ConstantKind::VertexDrawValue), .first = 0, .special = vertexDrawValue},
    {61, WORD(VertexDriverArgumentTable, reserved166)},
    {64, WORD(VertexDriverArgumentTable, head.driverConstants), 2},
    {74, WORD(VertexDriverArgumentTable, head.reserved0)},
    {84, WORD(VertexDriverArgumentTable, amplificationCount)},
    {85, WORD(VertexDriverArgumentTable, viewMask)},
    {108, WORD(VertexDriverArgumentTable, isLayered)},
    {118, WORD(VertexDriverArgumentTable, head.reserved24), 2},
    {119, WORD(VertexDriverArgumentTable, head.reserved32), 2},
};

constexpr DriverConstant kObjectConstants[] = {
    moved({43, WORD(ObjectDriverArgumentTable, threadgroupOffsets), 1, 1}, kCommandThreadgroupOffsets),
    {64, WORD(ObjectDriverArgumentTable, head.driverConstants), 2},
    {84, WORD(ObjectDriverArgumentTable, amplificationCount)},
    {111, WORD(ObjectDriverArgumentTable, threadgroupBytes)},
    {118, WORD(ObjectDriverArgumentTable, head.reserved24), 2},
    {119, WORD(ObjectDriverArgumentTable, head.reserved32), 2},
};

constexpr DriverConstant kMeshConstants[] = {
    moved({43, WORD(MeshDriverArgumentTable, threadgroupOffset)},
          kPerCommandRecord | WORD(IndirectStageArguments, staticThreadgroupBytes)),
    {64, WORD(MeshDriverArgumentTable, head.driverConstants), 2},
    {84, WORD(MeshDriverArgumentTable, amplificationCount)},
    {108, WORD(MeshDriverArgumentTable, isLayered)},
    {118, WORD(MeshDriverArgumentTable, head.reserved24), 2},
    {119, WORD(MeshDriverArgumentTable, head.reserved32), 2},
};

constexpr DriverConstant kFragmentConstants[] = {
    {24, WORD(FragmentDriverArgumentTable, reserved226)},
    {25, WORD(FragmentDriverArgumentTable, alphaTestReference)},
    {27, WORD(FragmentDriverArgumentTable, blendColor), 4},
    {28, WORD(FragmentDriverArgumentTable, sampleCoverage), 2},
    {43, WORD(FragmentDriverArgumentTable, threadgroupOffsets), 1, 1},
    {56, WORD(FragmentDriverArgumentTable, reserved227)},
    {64, WORD(FragmentDriverArgumentTable, head.driverConstants), 2},
    {75, WORD(FragmentDriverArgumentTable, samplePositions), DriverConstant::kPerSample},
    {105, WORD(FragmentDriverArgumentTable, head.spill.address), 2},
    {106, WORD(FragmentDriverArgumentTable, head.spill.bytesPerTile)},
    {107, WORD(FragmentDriverArgumentTable, head.spill.tilesInFlight)},
    {111, WORD(FragmentDriverArgumentTable, imageBlockBytes)},
    {112, WORD(FragmentDriverArgumentTable, lastVertexProvokes)},
    kAttributeStride,
    {140, WORD(FragmentDriverArgumentTable, head.spill.bytesPerPixel)},
    {142, WORD(FragmentDriverArgumentTable, reserved228), 256},
};

constexpr DriverConstant kTileConstants[] = {
    {43, WORD(TileDriverArgumentTable, threadgroupOffsets), 1, 1, 1, true},
    {54, WORD(TileDriverArgumentTable, dispatch.threadsPerTileWidth)},
    {55, WORD(TileDriverArgumentTable, dispatch.threadsPerTileHeight)},
    {56, WORD(TileDriverArgumentTable, dispatch.tilesX)},
    {57, WORD(TileDriverArgumentTable, dispatch.tilesY)},
    {64, WORD(TileDriverArgumentTable, head.driverConstants), 2},
    {105, WORD(TileDriverArgumentTable, head.spill.address), 2},
    {106, WORD(TileDriverArgumentTable, head.spill.bytesPerTile)},
    {107, WORD(TileDriverArgumentTable, head.spill.tilesInFlight)},
    {111, WORD(TileDriverArgumentTable, imageBlockBytes)},
    {140, WORD(TileDriverArgumentTable, head.spill.bytesPerPixel)},
    {142, WORD(TileDriverArgumentTable, reserved203), 256},
};

constexpr DriverConstant ofCommand(uint8_t kind, uint32_t word, uint32_t commandWord, uint32_t count = 1,
                                   uint32_t slotFactor = 0) {
    return moved({kind, word, count, slotFactor}, kPerCommandRecord | commandWord);
}

/// A word of the encoder's table, and of an indirect command's own arguments.
#define BOTH_WORDS(member, element) \
    WORD(ComputeDriverArgumentTable, member) + element, WORD(IndirectKernelArguments, member) + element

constexpr DriverConstant kComputeConstants[] = {
    ofCommand(32, BOTH_WORDS(dispatch.threadsPerGrid, 0)),
    ofCommand(33, BOTH_WORDS(dispatch.threadsPerGrid, 1)),
    ofCommand(34, BOTH_WORDS(dispatch.threadsPerGrid, 2)),
    ofCommand(35, BOTH_WORDS(dispatch.threadsPerThreadgroup, 0)),
    ofCommand(36, BOTH_WORDS(dispatch.threadsPerThreadgroup, 1)),
    ofCommand(37, BOTH_WORDS(dispatch.threadsPerThreadgroup, 2)),
    ofCommand(38, BOTH_WORDS(dispatch.threadgroupsPerGrid, 0)),
    ofCommand(39, BOTH_WORDS(dispatch.threadgroupsPerGrid, 1)),
    ofCommand(40, BOTH_WORDS(dispatch.threadgroupsPerGrid, 2)),
    ofCommand(42, BOTH_WORDS(constant42, 0)),
    ofCommand(43, BOTH_WORDS(threadgroupOffsets, 0), 1, 1),
    ofCommand(44, BOTH_WORDS(constant44, 0), 2),
    ofCommand(45, BOTH_WORDS(dispatch.totalThreads, 0)),
    ofCommand(46, BOTH_WORDS(dispatch.divideByLayer, 0)),
    ofCommand(47, BOTH_WORDS(dispatch.divideByRow, 0)),
    {58, WORD(ComputeDriverArgumentTable, imageblockBytes)},
    {64, WORD(ComputeDriverArgumentTable, driverConstants), 2},
    ofCommand(72, BOTH_WORDS(stageInOrigin, 0), 3),
    ofCommand(73, BOTH_WORDS(stageInSize, 0), 3),
    {84, WORD(ComputeDriverArgumentTable, constant84)},
    ofCommand(94, BOTH_WORDS(constant94, 0)),
    ofCommand(111, BOTH_WORDS(threadgroupMemoryBytes, 0)),
    {118, WORD(ComputeDriverArgumentTable, constant118), 2},
    {119, WORD(ComputeDriverArgumentTable, constant119), 2},
};
#undef BOTH_WORDS

constexpr uint32_t userTexture(uint32_t slot, bool writable) {
    constexpr uint32_t kEntries = sizeof(TextureArgument) / sizeof(uint64_t);
    return entry(Textures, slot * kEntries + (writable ? ENTRY(TextureArgument, writeDescriptor)
                                                       : ENTRY(TextureArgument, readDescriptor)));
}

constexpr SamplerEntries userSampler(uint32_t slot) {
    const uint32_t first = slot * sizeof(SamplerArgument) / sizeof(uint64_t);
    const uint32_t borderColor = first + ENTRY(SamplerArgument, borderColor);
    return {entry(Samplers, first + ENTRY(SamplerArgument, word)), entry(Samplers, borderColor),
            entry(Samplers, borderColor + 1)};
}

/// The driver's buffers follow each other in the driver table.
template <uint32_t FirstDriverBuffer>
constexpr uint32_t userBuffer(uint32_t slot) {
    return slot < kUserBufferSlots ? entry(Buffers, slot) : entry(Driver, slot - kUserBufferSlots + FirstDriverBuffer);
}

constexpr ProgramRow::BlockBindPoints blockBindPointsOf(bool compute) {
    const SpecialBindPoints points = SpecialBindPoints::of(compute);
    return {points.indirectTextures, points.indirectWriteTextures, points.indirectSamplers, points.globalBindingTable};
}

constexpr ProgramRow userRow(Type type, uint32_t driverTableBytes, uint32_t (*bufferEntry)(uint32_t),
                             std::span<const DriverConstant> constants, std::optional<StageDirtyBits> dirtyBits = {}) {
    const bool isCompute = type == Type::Compute;
    SectionSizes sizes = FixedLayoutSections::kSizes;
    sizes[toUnderlying(Driver)] = driverTableBytes;
    return {
        .type = type,
        .sectionSizes = sizes,
        .impliedByTextures = isCompute ? bit(kComputeSlotTextureReadDescriptors) |
                                             bit(kComputeSlotTextureWriteDescriptors) | bit(kComputeSlotSamplerHeap)
                                       : bit(kRenderSlotTextureReadDescriptors) |
                                             bit(kRenderSlotTextureWriteDescriptors) | bit(kRenderSlotSamplerHeap),
        .impliedBySamplers = isCompute ? bit(kComputeSlotSamplerHeap) : bit(kRenderSlotSamplerHeap),
        .blockBindPoints = blockBindPointsOf(isCompute),
        .deferralBits = isCompute ? bit(kComputeSlotGlobalOffsetTable) | bit(kComputeSlotConstructorTable)
                                  : bit(kRenderSlotGlobalOffsetTable) | bit(kRenderSlotConstructorTable),
        .textureEntry = userTexture,
        .samplerEntries = userSampler,
        .bufferEntry = bufferEntry,
        .constants = constants,
        .sharedConstants = kBindingConstants,
        .dirtyBits = dirtyBits,
        .alwaysReloads = type == Type::Mesh || type == Type::Fragment,
    };
}

// ---- Driver programs ----

constexpr DriverConstant kIntersectionConstants[] = {{64, 0, 2}};

constexpr DriverConstant kBackgroundObjectConstants[] = {
    {0, WORD(BackgroundObjectDriverArgumentTable, clearValues), 4, 4},
    {1, WORD(BackgroundObjectDriverArgumentTable, reserved102), 1, 1},
    {2, WORD(BackgroundObjectDriverArgumentTable, transforms), 6, 6},
    {64, WORD(BackgroundObjectDriverArgumentTable, driverConstants), 2},
    {105, WORD(BackgroundObjectDriverArgumentTable, spill.address), 2},
    {106, WORD(BackgroundObjectDriverArgumentTable, spill.bytesPerTile)},
    {107, WORD(BackgroundObjectDriverArgumentTable, spill.tilesInFlight)},
    {121, WORD(BackgroundObjectDriverArgumentTable, clearValues), 32},
    {122, WORD(BackgroundObjectDriverArgumentTable, reserved102), 8},
    {123, WORD(BackgroundObjectDriverArgumentTable, transforms), 48},
    {124, WORD(BackgroundObjectDriverArgumentTable, drawBuffers), 10},
    {125, WORD(BackgroundObjectDriverArgumentTable, actions), 2},
    {140, WORD(BackgroundObjectDriverArgumentTable, spill.bytesPerPixel)},
};

constexpr DriverConstant kBlitFragmentConstants[] = {
    {65, WORD(BlitFragmentDriverTable, regionExtent)},
    {66, WORD(BlitFragmentDriverTable, linearExtent)},
    {67, WORD(BlitFragmentDriverTable, elementsPerRow)},
    {68, WORD(BlitFragmentDriverTable, divisor)},
    {69, WORD(BlitFragmentDriverTable, textureOrigin)},
    {70, WORD(BlitFragmentDriverTable, pixelsPerRow)},
    {77, WORD(BlitFragmentDriverTable, baseLevel)},
    {78, WORD(BlitFragmentDriverTable, destinationLevel)},
    {79, WORD(BlitFragmentDriverTable, destinationWidth), 1, 1},
    {80, WORD(BlitFragmentDriverTable, furtherLevels)},
    {81, WORD(BlitFragmentDriverTable, firstSlice)},
    {82, WORD(BlitFragmentDriverTable, sliceCount)},
};

constexpr DriverConstant kBlitVertexConstants[] = {
    {51, WORD(BlitVertexDriverTable, sourceAddress), 2},  {52, WORD(BlitVertexDriverTable, destinationAddress), 2},
    {67, WORD(BlitVertexDriverTable, elementsPerRow)},    {69, WORD(BlitVertexDriverTable, sourceOrigin)},
    {71, WORD(BlitVertexDriverTable, sourceSlice)},       {103, WORD(BlitVertexDriverTable, sourceIndex)},
    {104, WORD(BlitVertexDriverTable, destinationIndex)},
};

constexpr DriverConstant kBlitComputeConstants[] = {
    {13, WORD(BlitComputeDriverTable, offsetInPage)},
    {35, WORD(BlitComputeDriverTable, threadsPerThreadgroup)},
    {36, WORD(BlitComputeDriverTable, threadsPerThreadgroup) + 1},
    {37, WORD(BlitComputeDriverTable, threadsPerThreadgroup) + 2},
    {43, WORD(BlitComputeDriverTable, threadgroupMemoryOffset)},
    {51, WORD(BlitComputeDriverTable, sourceAddress), 2},
    {52, WORD(BlitComputeDriverTable, destinationAddress), 2},
    {67, WORD(BlitComputeDriverTable, elementsPerRow)},
    {69, WORD(BlitComputeDriverTable, sourceOrigin)},
    {71, WORD(BlitComputeDriverTable, sourceSlice)},
    {77, WORD(BlitComputeDriverTable, sourceLevel)},
    {86, WORD(BlitComputeDriverTable, destinationOrigin)},
    {87, WORD(BlitComputeDriverTable, destinationSlice)},
    {88, WORD(BlitComputeDriverTable, regionExtent)},
    {89, WORD(BlitComputeDriverTable, scale)},
    {90, WORD(BlitComputeDriverTable, scale) + 1},
    {91, WORD(BlitComputeDriverTable, scale) + 2},
    {101, WORD(BlitComputeDriverTable, destinationExtent)},
    {102, WORD(BlitComputeDriverTable, offsetInGrid)},
    {111, WORD(BlitComputeDriverTable, threadgroupMemoryBytes)},
};

constexpr DriverConstant kBlitFastClearVertexConstants[] = {{22, entry(Buffers, 0), 2, 1}};

constexpr DriverConstant kOneAddress[] = {{0, 0, 2}};

constexpr DriverConstant kTileDispatchVertexConstants[] = {
    {53, WORD(TileDispatchVertexDriverTable, reserved15)},
    {54, WORD(TileDispatchVertexDriverTable, regions.xExtent), 2},
    {55, WORD(TileDispatchVertexDriverTable, regions.yExtent), 2},
    {56, WORD(TileDispatchVertexDriverTable, regions.tilesX), 2},
    {57, WORD(TileDispatchVertexDriverTable, regions.tilesY), 2},
    {64, WORD(TileDispatchVertexDriverTable, driverConstants), 2},
    {95, WORD(TileDispatchVertexDriverTable, tileWidth)},
    {96, WORD(TileDispatchVertexDriverTable, tileHeight)},
    {115, WORD(TileDispatchVertexDriverTable, regions.firstTileX), 2},
    {116, WORD(TileDispatchVertexDriverTable, regions.firstTileY), 2},
    {117, WORD(TileDispatchVertexDriverTable, layer)},
};

constexpr DriverConstant kEndOfTileConstants[] = {
    {1, WORD(EndOfTileDriverArgumentTable, reserved130), 1, 1},
    {2, WORD(EndOfTileDriverArgumentTable, transforms), 6, 6},
    {3, WORD(EndOfTileDriverArgumentTable, backEndStates), 8, 8},
    {5, WORD(EndOfTileDriverArgumentTable, pixelOffsets), 1, 1},
    {64, WORD(EndOfTileDriverArgumentTable, driverConstants), 2},
    {99, WORD(EndOfTileDriverArgumentTable, baseAddresses), 2, 2},
    {100, WORD(EndOfTileDriverArgumentTable, reserved70), 2, 2},
    {105, WORD(EndOfTileDriverArgumentTable, spill.address), 2},
    {106, WORD(EndOfTileDriverArgumentTable, spill.bytesPerTile)},
    {107, WORD(EndOfTileDriverArgumentTable, spill.tilesInFlight)},
    {122, WORD(EndOfTileDriverArgumentTable, reserved130), 16},
    {126, WORD(EndOfTileDriverArgumentTable, pixelOffsets), 16},
    {127, WORD(EndOfTileDriverArgumentTable, reserved70), 16, 0, 2},
    {128, WORD(EndOfTileDriverArgumentTable, baseAddresses), 16, 0, 2},
    {129, WORD(EndOfTileDriverArgumentTable, storeState), 20},
    {132, WORD(EndOfTileDriverArgumentTable, levelsAndSlices), 1, 1},
    {133, WORD(EndOfTileDriverArgumentTable, reserved146), 1, 1},
    {134, WORD(EndOfTileDriverArgumentTable, reserved162), 1, 1},
    {135, WORD(EndOfTileDriverArgumentTable, reserved210), 1, 1},
    {136, WORD(EndOfTileDriverArgumentTable, reserved226), 1, 1},
    {137, WORD(EndOfTileDriverArgumentTable, patchRecords), 2, 2},
    {138, WORD(EndOfTileDriverArgumentTable, reserved178), 1, 1},
    {140, WORD(EndOfTileDriverArgumentTable, spill.bytesPerPixel)},
    {141, WORD(EndOfTileDriverArgumentTable, slabIndices), 1, 1},
    {142, WORD(EndOfTileDriverArgumentTable, slabIndices), 16},
};
constexpr DriverConstant kHardwareEndOfTileConstants[] = {
    {63, WORD(EndOfTileDriverArgumentTable, hardwareStoreMask)},
};
constexpr DriverConstant kSoftwareEndOfTileConstants[] = {
    {63, WORD(EndOfTileDriverArgumentTable, softwareStoreMask)},
};

constexpr ProgramRow::BlockBindPoints kRenderBlockSlots{kRenderSlotBlockTextures, kRenderSlotBlockWritableTextures,
                                                        kRenderSlotBlockSamplers};

constexpr uint32_t noTexture(uint32_t, bool) {
    return entry(Textures, kNone);
}

/// A driver program's sampler has no border colour.
constexpr SamplerEntries driverSampler(uint32_t offset) {
    return {entry(Samplers, offset), entry(Samplers, kNone), entry(Samplers, 0)};
}

template <uint32_t Offset>
constexpr SamplerEntries oneSampler(uint32_t) {
    return driverSampler(Offset);
}

template <uint32_t Entry>
constexpr uint32_t oneBuffer(uint32_t) {
    return Entry;
}

constexpr SectionSizes sizesOf(DriverProgramTables tables) {
    SectionSizes sizes{};
    sizes.fill(tables.programTableBytes);
    sizes[toUnderlying(Driver)] = tables.driverTableBytes;
    sizes[toUnderlying(Zero)] = 0;
    return sizes;
}

/// A program without textures and samplers.
constexpr ProgramRow plainRow(Type type, DriverProgramTables tables, uint32_t (*bufferEntry)(uint32_t),
                              std::span<const DriverConstant> constants = {}) {
    return {
        .type = type,
        .sectionSizes = sizesOf(tables),
        .impliedByTextures = bit(0),
        .impliedBySamplers = bit(0),
        .textureEntry = noTexture,
        .samplerEntries = oneSampler<kNone>,
        .bufferEntry = bufferEntry,
        .constants = constants,
        .mapsOnlyFirstConstant = type == Type::PassthroughVertex || type == Type::ClearVisibilityVertex,
    };
}

constexpr ProgramRow endOfTileRow(ProgramRow row, std::span<const DriverConstant> constants) {
    row.sectionSizes = sizesOf(kEndOfTileTables);
    row.constants = constants;
    row.sharedConstants = kEndOfTileConstants;
    row.isEndOfTile = true;
    return row;
}

constexpr ProgramRow fragmentRow(uint32_t driverTableBytes, std::span<const DriverConstant> constants) {
    return userRow(Type::Fragment, driverTableBytes, userBuffer<ENTRY(FragmentTableHead, buffers)>, constants,
                   kFragmentDirtyBits);
}

}  // namespace

constinit const ProgramRow kVertexRow =
    userRow(Type::Vertex, kVertexDriverTableBytes, userBuffer<ENTRY(GeometryTableHead, buffers)>, kVertexConstants,
            kVertexDirtyBits);
constinit const ProgramRow kObjectRow =
    userRow(Type::Object, kObjectDriverTableBytes, userBuffer<ENTRY(GeometryTableHead, buffers)>, kObjectConstants);
constinit const ProgramRow kMeshRow = userRow(
    Type::Mesh, kMeshDriverTableBytes, userBuffer<ENTRY(GeometryTableHead, buffers)>, kMeshConstants, kMeshDirtyBits);
constinit const ProgramRow kFragmentRow = fragmentRow(kFragmentDriverTableBytes, kFragmentConstants);
constinit const ProgramRow kTileRow = fragmentRow(kTileDriverTableBytes, kTileConstants);
constinit const ProgramRow kComputeRow = userRow(
    Type::Compute, kComputeDriverTableBytes, userBuffer<ENTRY(ComputeDriverArgumentTable, buffers)>, kComputeConstants);

constinit const ProgramRow kIntersectionRow{
    .type = Type::Intersection,
    .sectionSizes = sizesOf(kIntersectionTables),
    .impliedByTextures = bit(0) | bit(41),
    .impliedBySamplers = bit(41),
    .blockBindPoints = {.samplers = 42},
    .textureEntry = noTexture,
    .samplerEntries = oneSampler<kNone>,
    .bufferEntry = [](uint32_t slot) { return entry(Buffers, 51 + slot); },
    .constants = kIntersectionConstants,
};

constinit const ProgramRow kBackgroundObjectRow{
    .type = Type::Background,
    .sectionSizes = sizesOf(kBackgroundObjectTables),
    .impliedByTextures = bit(0) | bit(kRenderSlotSamplerHeap),
    .impliedBySamplers = bit(kRenderSlotSamplerHeap),
    .blockBindPoints = kRenderBlockSlots,
    .textureEntry = [](uint32_t slot,
                       bool writable) { return entry(Textures, writable ? 0 : metadata::kTextureEntries * slot); },
    .samplerEntries =
        [](uint32_t slot) { return driverSampler(ENTRY(BackgroundObjectArgumentTable, samplers) + slot); },
    .bufferEntry =
        [](uint32_t slot) {
            return slot == kRenderSlotToolsRecord
                       ? entry(Driver, ENTRY(BackgroundObjectDriverArgumentTable, privateData))
                       : entry(Buffers, ENTRY(BackgroundObjectArgumentTable, blockAddresses) +
                                            (slot != kRenderSlotBlockTextures));
        },
    .constants = kBackgroundObjectConstants,
};

constinit const ProgramRow kBlitFragmentRow{
    .type = Type::BlitFragment,
    .sectionSizes = sizesOf(kBlitFragmentTables),
    .impliedByTextures = bit(0) | bit(kRenderSlotSamplerHeap),
    .impliedBySamplers = bit(kRenderSlotSamplerHeap),
    .blockBindPoints = kRenderBlockSlots,
    .textureEntry =
        [](uint32_t, bool writable) {
            return entry(Textures, writable ? ENTRY(BlitFragmentArgumentTable, destination)
                                            : ENTRY(BlitFragmentArgumentTable, source));
        },
    .samplerEntries = oneSampler<ENTRY(BlitFragmentArgumentTable, sampler)>,
    .bufferEntry =
        [](uint32_t slot) {
            constexpr uint32_t kBlock = ENTRY(BlitFragmentArgumentTable, blockAddresses);
            return entry(Buffers, slot == kRenderSlotBlockTextures           ? kBlock
                                  : slot == kRenderSlotBlockWritableTextures ? kBlock + 1
                                  : slot == kRenderSlotBlockSamplers         ? kBlock + 2
                                                                     : ENTRY(BlitFragmentArgumentTable, buffer));
        },
    .constants = kBlitFragmentConstants,
};

constinit const ProgramRow kBlitVertexRow{
    .type = Type::BlitVertex,
    .sectionSizes = sizesOf(kBlitVertexTables),
    .impliedByTextures = bit(0) | bit(kRenderSlotSamplerHeap),
    .impliedBySamplers = bit(kRenderSlotSamplerHeap),
    .blockBindPoints = kRenderBlockSlots,
    .textureEntry = [](uint32_t, bool) { return entry(Textures, ENTRY(BlitVertexArgumentTable, source)); },
    .samplerEntries = oneSampler<ENTRY(BlitVertexArgumentTable, sampler)>,
    .bufferEntry =
        [](uint32_t slot) {
            constexpr uint32_t kBlock = ENTRY(BlitVertexArgumentTable, blockAddresses);
            return slot == kRenderSlotBlockTextures   ? entry(Buffers, kBlock)
                   : slot == kRenderSlotBlockSamplers ? entry(Buffers, kBlock + 1)
                                                      : entry(Driver, kNone);
        },
    .constants = kBlitVertexConstants,
};

constinit const ProgramRow kBlitComputeRow{
    .type = Type::BlitCompute,
    .sectionSizes = sizesOf(kBlitComputeTables),
    .impliedByTextures = bit(0) | bit(kComputeSlotSamplerHeap),
    .impliedBySamplers = bit(kComputeSlotSamplerHeap),
    .blockBindPoints = {kComputeSlotBlockTextures, kComputeSlotBlockWritableTextures, kComputeSlotBlockSamplers},
    .textureEntry =
        [](uint32_t slot, bool writable) {
            return entry(Textures, writable    ? ENTRY(BlitComputeArgumentTable, destination)
                                   : slot != 0 ? ENTRY(BlitComputeArgumentTable, destinationRead)
                                               : ENTRY(BlitComputeArgumentTable, source));
        },
    .samplerEntries = oneSampler<ENTRY(BlitComputeArgumentTable, sampler)>,
    .bufferEntry =
        [](uint32_t slot) {
            constexpr uint32_t kBlock = ENTRY(BlitComputeArgumentTable, blockAddresses);
            return entry(Buffers, slot == kComputeSlotBlockTextures           ? kBlock
                                  : slot == kComputeSlotBlockWritableTextures ? kBlock + 1
                                  : slot == kComputeSlotBlockSamplers
                                      ? kBlock + 2
                                      : ENTRY(BlitComputeArgumentTable, buffers) + slot);
        },
    .constants = kBlitComputeConstants,
};

constinit const ProgramRow kBlitFastClearVertexRow{
    .type = Type::BlitFastClearVertex,
    .sectionSizes = sizesOf(kBlitFastClearVertexTables),
    .impliedByTextures = bit(0) | bit(kRenderSlotSamplerHeap),
    .impliedBySamplers = bit(kRenderSlotSamplerHeap),
    .textureEntry = noTexture,
    .samplerEntries = oneSampler<kNone>,
    .bufferEntry = [](uint32_t slot) { return entry(Buffers, slot); },
    .constants = kBlitFastClearVertexConstants,
    .dirtyBits = kVertexDirtyBits,
};

constinit const ProgramRow kPassthroughVertexRow =
    plainRow(Type::PassthroughVertex, kPassthroughVertexTables, oneBuffer<entry(Buffers, 0)>, kOneAddress);
constinit const ProgramRow kClearVisibilityRow =
    plainRow(Type::ClearVisibilityVertex, kClearVisibilityTables, oneBuffer<entry(Driver, 0)>, kOneAddress);
constinit const ProgramRow kDummyFeedbackFragmentRow =
    plainRow(Type::DummyFeedbackFragment, kClearVisibilityTables, oneBuffer<entry(Driver, 0)>);
constinit const ProgramRow kTileDispatchVertexRow = plainRow(
    Type::TileDispatchVertex, kTileDispatchVertexTables, oneBuffer<entry(Driver, kNone)>, kTileDispatchVertexConstants);

constinit const ProgramRow kEndOfTileRow = endOfTileRow(
    plainRow(Type::EndOfTile, kEndOfTileTables, oneBuffer<entry(Driver, kNone)>), kHardwareEndOfTileConstants);
constinit const ProgramRow kSoftwareEndOfTileRow = endOfTileRow(fragmentRow(0, {}), kSoftwareEndOfTileConstants);

}  // namespace ZQV

#undef ENTRY
#undef WORD
