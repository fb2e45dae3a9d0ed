// A ProgramRow for each kind of program. The DriverArgumentOffsets of driver constants count 32-bit words, and those of
// textures, samplers and buffers 64-bit words.
#include "programs/arguments/zqvs_program_row.h"

#include "bindings/zqvs_compute_driver_table.h"
#include "bindings/zqvs_render_driver_tables.h"
#include "bindings/zqvs_user_argument_table.h"
#include "compiler/remap/zqvs_binding_remap.h"
#include "hardware/blit/zqvs_blit_programs.h"
#include "hardware/indirect/zqvs_indirect_command_layout.h"
#include "hardware/zqvs_reply_metadata.h"

// Builds, at compile time, a constant row for each kind of GPU program, saying in which argument
// table section, and at which offset, its textures, samplers, buffers and driver constants lie.
// WORD and ENTRY turn struct members into offsets, the DriverConstant arrays collect those offsets
// per stage, and userRow, plainRow and endOfTileRow join an array with section sizes, slot masks
// and functions that map a slot to an offset. The exported rows at the end are the result; they
// hold no mutable state. A row's offsets follow the layout of the table structs, so moving a
// struct member moves the offset with it, while literal word counts and slot factors have to be
// kept in step by hand.
#define WORD(Table, member) static_cast<uint32_t>(offsetof(Table, member) / sizeof(uint32_t))
// The division drops any remainder, so the member has to start on an 8-byte boundary: byte offset
// 24 gives entry 3, but byte offset 28 would give 3 as well. WORD has the same limit at 4 bytes.
#define ENTRY(Table, member) static_cast<uint32_t>(offsetof(Table, member) / sizeof(uint64_t))

namespace ZQV {
namespace {

using enum SectionType;
using Type = ProgramVariantType;
using Kind = ConstantKind;
using Value = RenderStateValue;
using SamplerEntries = std::array<uint32_t, 3>;

// Marks a binding that has no place in the tables. It is passed through entry() like an ordinary
// offset, so the result still carries a section.
constexpr uint32_t kNone = DriverArgumentOffset::kNone;

// Packs a section and an offset into one number without converting units. The caller picks the
// unit: WORD offsets for driver constants, ENTRY offsets for textures, samplers and buffers.
// Mixing them up compiles and points to the wrong place, because 64-bit entry 3 begins at 32-bit
// word 6.
constexpr uint32_t entry(SectionType section, uint32_t offset) {
    return DriverArgumentOffset::make(section, offset);
}

/// Returns `constant` with another place for indirect execution: the DriverEIOffset `indirectFirst`.
constexpr DriverConstant moved(DriverConstant constant, uint32_t indirectFirst) {
    // The parameter is a copy, so a shared constant such as kAttributeStride can be moved for one
    // array and still be used with its original place in another.
    constant.indirectFirst = indirectFirst;
    return constant;
}

// Where each of an indirect command's argument tables starts, as a DriverEIOffset.
constexpr uint32_t kPerCommandRecord = DriverEIOffset::kRecord(DriverEIOffset::Record::PerCommand);
// This record and the next are used without a word ORed in, because the constants placed there
// begin at the record's first word. The per-command record is instead combined with a WORD offset,
// which must not reach into the bits that name the record.
constexpr uint32_t kCommandThreadgroupOffsets = DriverEIOffset::kRecord(DriverEIOffset::Record::ThreadgroupOffsets);
constexpr uint32_t kCommandAttributeStrides = DriverEIOffset::kRecord(DriverEIOffset::Record::AttributeStrides);

// ---- User stages ----

constexpr DriverConstant ofTexture(Kind kind, uint32_t word, uint32_t count = 1) {
    // The size of one texture's argument in words is the slot factor, so the value for slot n lies
    // at n * kWords + word. If an argument took 64 bytes, kWords would be 16 and word 3 of slot 2
    // would be word 35 of the Textures section.
    constexpr uint32_t kWords = sizeof(TextureArgument) / sizeof(uint32_t);
    return {kind, {}, entry(Textures, word), count, kWords, 1, true};
}

// Starts at the sampler's handle whatever the kind; just the count differs. SamplerHandle
// therefore takes both words of the handle and SamplerWord takes the first of them alone.
constexpr DriverConstant ofSampler(Kind kind, uint32_t count) {
    constexpr uint32_t kWords = sizeof(SamplerArgument) / sizeof(uint32_t);
    return {kind, {}, entry(Samplers, WORD(SamplerArgument, handle)), count, kWords, 1, true};
}

// Adds a special rule to an ordinary texture constant. For a slot that BindingWord classes as
// constant, the rule answers word 0; for other slots it answers nothing, which leaves the place
// that ofTexture worked out.
constexpr DriverConstant textureHeapSlot() {
    DriverConstant constant = ofTexture(Kind::TextureHeapSlot, WORD(TextureArgument, heapSlot));
    constant.special = [](uint32_t slot, ConstantMapping) {
        return BindingWord::isConstant(slot) ? std::optional(0u) : std::nullopt;
    };
    return constant;
}

// One word per slot in the AttributeStrides section: slot 5 has its stride at word 5. The shared
// binding constants use it with an indirect place added, and the fragment constants list it
// without one.
constexpr DriverConstant kAttributeStride{Kind::AttributeStride, {}, entry(AttributeStrides, 0), 1, 1};

// Constants that depend on what is bound rather than on the stage; userRow attaches them to each
// row it builds. Counts above one need adjacent struct members: TextureExtent reads the four words
// from state.width on. A buffer size takes two words per slot, so slot 3 has its low half at word
// 6 and its high half at word 7. The last two entries have a count of 0: they occupy no words and
// just name the render state value that changes them.
constexpr DriverConstant kBindingConstants[] = {
    ofTexture(Kind::TextureExtent, WORD(TextureArgument, state.width), 4),
    ofTexture(Kind::TextureAddressAndSlices, WORD(TextureArgument, state.gpuAddress), 4),
    ofTexture(Kind::TextureFormatFlags, WORD(TextureArgument, state.formatFlags)),
    ofTexture(Kind::TextureLevelCount, WORD(TextureArgument, state.levelCount)),
    ofTexture(Kind::TextureSampleCount, WORD(TextureArgument, state.sampleCount)),
    ofTexture(Kind::TextureBaseLevel, WORD(TextureArgument, state.baseLevel)),
    textureHeapSlot(),
    ofTexture(Kind::TextureHandle, WORD(TextureArgument, identifier), 2),
    ofSampler(Kind::SamplerHandle, 2),
    ofSampler(Kind::SamplerWord, 1),
    {Kind::BufferSizeLow, {}, entry(BufferSizes, 0), 1, 2},
    {Kind::BufferSizeHigh, {}, entry(BufferSizes, 1), 1, 2},
    moved(kAttributeStride, kCommandAttributeStrides),
    {Kind::TextureBindings, Value::TextureBindings, 0, 0},
    {Kind::Constant120, Value::Reserved13, 0, 0},
};

/// Returns where a vertex program finds the draw parameter that `slot` selects, such as the patches per instance.
std::optional<uint32_t> vertexDrawValue(uint32_t slot, ConstantMapping mapping) {
    using Table = VertexDriverArgumentTable;
    // These two numbers are positions in kWords below. If entries are inserted or reordered there,
    // they have to change too, or an indirect draw would redirect the wrong parameter.
    constexpr uint32_t kPatchIndexSlot = 3, kControlPointSlot = 5;
    // Both members are arrays of words that the table below addresses one element at a time.
    constexpr uint32_t kReserved172 = WORD(Table, reserved172), kReserved180 = WORD(Table, reserved180);
    // The index is the draw value's slot, so the order is the contract. There are 17 entries,
    // slots 0 to 16. The first word of reserved172 comes last: slot 10 maps to its second word,
    // slot 15 to its seventh and slot 16 back to its first.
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
    // Under indirect execution this parameter belongs to the individual command, so it is read
    // from the per-command record and not from the driver table. Slots other than this one and the
    // control point slot have the same place under both mappings.
    if (mapping == ConstantMapping::ExecuteIndirect && slot == kPatchIndexSlot) {
        return kPerCommandRecord | WORD(IndirectStageArguments, hasPatchIndexBuffer);
    }
    // Here the member names differ between the two structs: slot 5 is controlPointsPerPatch in the
    // driver table and patchControlPoints in the command's arguments.
    if (mapping == ConstantMapping::ExecuteIndirect && slot == kControlPointSlot) {
        return kPerCommandRecord | WORD(IndirectStageArguments, patchControlPoints);
    }
    // A slot of 17 or more yields word 0 instead of an empty optional, so this function gives a
    // place for whatever slot it is asked about.
    return slot < std::size(kWords) ? kWords[slot] : 0;
}

// The first entry has no fixed place: its `first` of 0 is a filler and vertexDrawValue computes
// the word from the slot. The other entries are plain words of the driver table. Those with a
// RenderStateValue change with that state; those with `{}` are not tied to one. A count of 2
// covers a 64-bit value such as an address.
constexpr DriverConstant kVertexConstants[] = {
    {.kind = Kind::VertexDrawValue, .changedBy = Value::DrawValues, .first = 0, .special = vertexDrawValue},
    {Kind::Constant61, Value::DrawValues, WORD(VertexDriverArgumentTable, reserved166)},
    {Kind::ConstantsSelfAddress, {}, WORD(VertexDriverArgumentTable, head.driverConstants), 2},
    {Kind::Constant74, {}, WORD(VertexDriverArgumentTable, head.reserved0)},
    {Kind::AmplificationCount, Value::Amplification, WORD(VertexDriverArgumentTable, amplificationCount)},
    {Kind::ViewMask, Value::Amplification, WORD(VertexDriverArgumentTable, viewMask)},
    {Kind::IsLayered, Value::ViewMappings, WORD(VertexDriverArgumentTable, isLayered)},
    {Kind::Constant118, Value::Reserved11, WORD(VertexDriverArgumentTable, head.reserved24), 2},
    {Kind::Constant119, Value::Reserved12, WORD(VertexDriverArgumentTable, head.reserved32), 2},
};

// The threadgroup offset steps one word per slot, so slot 2 is the third word of
// threadgroupOffsets. For indirect execution the same steps apply from the start of the command's
// threadgroup offset record.
constexpr DriverConstant kObjectConstants[] = {
    moved({Kind::ThreadgroupBufferOffset, {}, WORD(ObjectDriverArgumentTable, threadgroupOffsets), 1, 1},
          kCommandThreadgroupOffsets),
    {Kind::ConstantsSelfAddress, {}, WORD(ObjectDriverArgumentTable, head.driverConstants), 2},
    {Kind::AmplificationCount, Value::Amplification, WORD(ObjectDriverArgumentTable, amplificationCount)},
    {Kind::LocalMemoryBytes, Value::LocalMemoryBytes, WORD(ObjectDriverArgumentTable, threadgroupBytes)},
    {Kind::Constant118, Value::Reserved11, WORD(ObjectDriverArgumentTable, head.reserved24), 2},
    {Kind::Constant119, Value::Reserved12, WORD(ObjectDriverArgumentTable, head.reserved32), 2},
};

// Unlike the object stage, a mesh program has a single threadgroup offset, so no slot factor is
// given. Its indirect place is a member of the per-command record, not the separate record of
// offsets.
constexpr DriverConstant kMeshConstants[] = {
    moved({Kind::ThreadgroupBufferOffset, {}, WORD(MeshDriverArgumentTable, threadgroupOffset)},
          kPerCommandRecord | WORD(IndirectStageArguments, staticThreadgroupBytes)),
    {Kind::ConstantsSelfAddress, {}, WORD(MeshDriverArgumentTable, head.driverConstants), 2},
    {Kind::AmplificationCount, Value::Amplification, WORD(MeshDriverArgumentTable, amplificationCount)},
    {Kind::IsLayered, Value::ViewMappings, WORD(MeshDriverArgumentTable, isLayered)},
    {Kind::Constant118, Value::Reserved11, WORD(MeshDriverArgumentTable, head.reserved24), 2},
    {Kind::Constant119, Value::Reserved12, WORD(MeshDriverArgumentTable, head.reserved32), 2},
};

// SamplePositions passes the marker kPerSample where others give a fixed count. The spill
// constants come from the table's head, at the same member names that the tile table uses.
// AttachmentSlabIndices covers 256 consecutive words, so the array in the table must be at least
// that long.
constexpr DriverConstant kFragmentConstants[] = {
    {Kind::Constant24, Value::Reserved2, WORD(FragmentDriverArgumentTable, reserved226)},
    {Kind::AlphaTestReference, Value::AlphaTestReference, WORD(FragmentDriverArgumentTable, alphaTestReference)},
    {Kind::BlendColor, Value::BlendColor, WORD(FragmentDriverArgumentTable, blendColor), 4},
    {Kind::SampleCoverage, Value::SampleCoverage, WORD(FragmentDriverArgumentTable, sampleCoverage), 2},
    {Kind::ThreadgroupBufferOffset, {}, WORD(FragmentDriverArgumentTable, threadgroupOffsets), 1, 1},
    {Kind::TilesX, {}, WORD(FragmentDriverArgumentTable, reserved227)},
    {Kind::ConstantsSelfAddress, {}, WORD(FragmentDriverArgumentTable, head.driverConstants), 2},
    {Kind::SamplePositions, Value::SamplePositions, WORD(FragmentDriverArgumentTable, samplePositions),
     DriverConstant::kPerSample},
    {Kind::SpillAddress, {}, WORD(FragmentDriverArgumentTable, head.spill.address), 2},
    {Kind::SpillBytesPerTile, {}, WORD(FragmentDriverArgumentTable, head.spill.bytesPerTile)},
    {Kind::SpillTilesInFlight, {}, WORD(FragmentDriverArgumentTable, head.spill.tilesInFlight)},
    {Kind::LocalMemoryBytes, Value::LocalMemoryBytes, WORD(FragmentDriverArgumentTable, threadgroupMemoryBytes)},
    {Kind::LastVertexProvokes, Value::ProvokingVertex, WORD(FragmentDriverArgumentTable, lastVertexProvokes)},
    kAttributeStride,
    {Kind::SpillBytesPerPixel, {}, WORD(FragmentDriverArgumentTable, head.spill.bytesPerPixel)},
    {Kind::AttachmentSlabIndices, {}, WORD(FragmentDriverArgumentTable, reserved228), 256},
};

// Used by a row of type Fragment, but with offsets from the tile table. The extent of the
// dispatch, in threads per tile and in tiles, comes from its `dispatch` member. The threadgroup
// offset ends in the same `1, true` as the texture and sampler constants, which the fragment
// stage's version leaves out.
constexpr DriverConstant kTileConstants[] = {
    {Kind::ThreadgroupBufferOffset, {}, WORD(TileDriverArgumentTable, threadgroupOffsets), 1, 1, 1, true},
    {Kind::TileThreadsX, {}, WORD(TileDriverArgumentTable, dispatch.threadsPerTileWidth)},
    {Kind::TileThreadsY, {}, WORD(TileDriverArgumentTable, dispatch.threadsPerTileHeight)},
    {Kind::TilesX, {}, WORD(TileDriverArgumentTable, dispatch.tilesX)},
    {Kind::TilesY, {}, WORD(TileDriverArgumentTable, dispatch.tilesY)},
    {Kind::ConstantsSelfAddress, {}, WORD(TileDriverArgumentTable, head.driverConstants), 2},
    {Kind::SpillAddress, {}, WORD(TileDriverArgumentTable, head.spill.address), 2},
    {Kind::SpillBytesPerTile, {}, WORD(TileDriverArgumentTable, head.spill.bytesPerTile)},
    {Kind::SpillTilesInFlight, {}, WORD(TileDriverArgumentTable, head.spill.tilesInFlight)},
    {Kind::LocalMemoryBytes, Value::LocalMemoryBytes, WORD(TileDriverArgumentTable, threadgroupMemoryBytes)},
    {Kind::SpillBytesPerPixel, {}, WORD(TileDriverArgumentTable, head.spill.bytesPerPixel)},
    {Kind::AttachmentSlabIndices, {}, WORD(TileDriverArgumentTable, reserved203), 256},
};

// Describes a constant that exists twice: at `word` in the driver table for direct execution and
// at `commandWord` in the per-command record for indirect execution. The count and slot factor
// apply to both places, so the member needs the same shape in both structs.
constexpr DriverConstant ofCommand(Kind kind, std::optional<Value> changedBy, uint32_t word, uint32_t commandWord,
                                   uint32_t count = 1, uint32_t slotFactor = 0) {
    return moved({kind, changedBy, word, count, slotFactor}, kPerCommandRecord | commandWord);
}

/// Expands to the member's word offsets in ComputeDriverArgumentTable and in IndirectKernelArguments.
#define BOTH_WORDS(member, element) \
    WORD(ComputeDriverArgumentTable, member) + element, WORD(IndirectKernelArguments, member) + element

// BOTH_WORDS supplies two arguments at once, the direct word and the command word; for
// threadsPerGrid with element 2 these are the third word of that member in each struct. A member
// has to exist under the same name in both structs for this to compile. The entries written
// without ofCommand have just a driver table place, so an indirect command cannot carry its own
// value for them.
constexpr DriverConstant kComputeConstants[] = {
    ofCommand(Kind::GridWidth, {}, BOTH_WORDS(dispatch.threadsPerGrid, 0)),
    ofCommand(Kind::GridHeight, {}, BOTH_WORDS(dispatch.threadsPerGrid, 1)),
    ofCommand(Kind::GridDepth, {}, BOTH_WORDS(dispatch.threadsPerGrid, 2)),
    ofCommand(Kind::ThreadgroupWidth, {}, BOTH_WORDS(dispatch.threadsPerThreadgroup, 0)),
    ofCommand(Kind::ThreadgroupHeight, {}, BOTH_WORDS(dispatch.threadsPerThreadgroup, 1)),
    ofCommand(Kind::ThreadgroupDepth, {}, BOTH_WORDS(dispatch.threadsPerThreadgroup, 2)),
    ofCommand(Kind::ThreadgroupsAcross, {}, BOTH_WORDS(dispatch.threadgroupsPerGrid, 0)),
    ofCommand(Kind::ThreadgroupsDown, {}, BOTH_WORDS(dispatch.threadgroupsPerGrid, 1)),
    ofCommand(Kind::ThreadgroupsDeep, {}, BOTH_WORDS(dispatch.threadgroupsPerGrid, 2)),
    ofCommand(Kind::Constant42, {}, BOTH_WORDS(constant42, 0)),
    ofCommand(Kind::ThreadgroupBufferOffset, {}, BOTH_WORDS(threadgroupOffsets, 0), 1, 1),
    ofCommand(Kind::Constant44, {}, BOTH_WORDS(constant44, 0), 2),
    ofCommand(Kind::TotalThreads, {}, BOTH_WORDS(dispatch.totalThreads, 0)),
    ofCommand(Kind::DivideByLayer, {}, BOTH_WORDS(dispatch.divideByLayer, 0)),
    ofCommand(Kind::DivideByRow, {}, BOTH_WORDS(dispatch.divideByRow, 0)),
    {Kind::ImageblockBytes, {}, WORD(ComputeDriverArgumentTable, imageblockBytes)},
    {Kind::ConstantsSelfAddress, {}, WORD(ComputeDriverArgumentTable, driverConstants), 2},
    ofCommand(Kind::StageInOrigin, {}, BOTH_WORDS(stageInOrigin, 0), 3),
    ofCommand(Kind::StageInSize, {}, BOTH_WORDS(stageInSize, 0), 3),
    {Kind::AmplificationCount, Value::Amplification, WORD(ComputeDriverArgumentTable, constant84)},
    ofCommand(Kind::Constant94, {}, BOTH_WORDS(constant94, 0)),
    ofCommand(Kind::LocalMemoryBytes, Value::LocalMemoryBytes, BOTH_WORDS(threadgroupMemoryBytes, 0)),
    {Kind::Constant118, Value::Reserved11, WORD(ComputeDriverArgumentTable, constant118), 2},
    {Kind::Constant119, Value::Reserved12, WORD(ComputeDriverArgumentTable, constant119), 2},
};
#undef BOTH_WORDS

// Finds a descriptor of a user texture in 64-bit entries. If an argument took 64 bytes, kEntries
// would be 8 and slot 2 would start at entry 16, to which the position of its read or write
// descriptor is added. The size has to be a multiple of 8 bytes, since the division is done before
// the multiplication.
constexpr uint32_t userTexture(uint32_t slot, bool writable) {
    constexpr uint32_t kEntries = sizeof(TextureArgument) / sizeof(uint64_t);
    return entry(Textures, slot * kEntries + (writable ? ENTRY(TextureArgument, writeDescriptor)
                                                       : ENTRY(TextureArgument, readDescriptor)));
}

// Returns the sampler word's place first and then the two consecutive entries of its border
// colour. driverSampler fills the array in the same order, so code using samplerEntries can treat
// user and driver programs alike.
constexpr SamplerEntries userSampler(uint32_t slot) {
    const uint32_t first = slot * sizeof(SamplerArgument) / sizeof(uint64_t);
    const uint32_t borderColor = first + ENTRY(SamplerArgument, borderColor);
    return {entry(Samplers, first + ENTRY(SamplerArgument, word)), entry(Samplers, borderColor),
            entry(Samplers, borderColor + 1)};
}

/// The DriverArgumentOffset of a buffer's address. Buffers from slot kUserTableBuffers on have their addresses in the
/// driver's table, from its entry `FirstDriverBuffer` on.
template <uint32_t FirstDriverBuffer>
constexpr uint32_t userBuffer(uint32_t slot) {
    // FirstDriverBuffer is a template parameter so that each instance is a plain function of the
    // slot, as ProgramRow::bufferEntry requires. The slot count restarts in the driver's table:
    // slot kUserTableBuffers maps to FirstDriverBuffer itself and slot kUserTableBuffers + 2 to
    // FirstDriverBuffer + 2.
    return slot < kUserTableBuffers ? entry(Buffers, slot)
                                    : entry(Driver, slot - kUserTableBuffers + FirstDriverBuffer);
}

// Copies the four bind points in the order the aggregate expects: textures, writable textures,
// samplers, global table. They are all slot numbers, so a swapped pair would not be noticed by the
// compiler.
constexpr ProgramRow::BlockBindPoints blockBindPointsOf(bool compute) {
    const SpecialBindPoints points = SpecialBindPoints::of(compute);
    return {points.indirectTextures, points.indirectWriteTextures, points.indirectSamplers, points.globalBindingTable};
}

// The initialisers are positional: global offset table, constructor table, config table. Compute
// and render programs use different slot constants for the same three tables, and userRow picks
// the set by program type.
constexpr ProgramRow::LinkTableSlots kComputeLinkTables{kComputeSlotGlobalOffsetTable, kComputeSlotConstructorTable,
                                                        kComputeSlotScsConfigTable};
constexpr ProgramRow::LinkTableSlots kRenderLinkTables{kRenderSlotGlobalOffsetTable, kRenderSlotConstructorTable,
                                                       kRenderSlotScsConfigTable};

// Shared builder for user stages. Compute or not decides the slot constants; the stage's own
// differences come in as the driver table size, the buffer function, the constants and the dirty
// bits. Using textures implies the read descriptor, write descriptor and sampler heap slots, while
// using samplers implies the sampler heap alone. The constants are kept as a span, so the array
// passed in must outlive the row, which the namespace-level arrays here do.
constexpr ProgramRow userRow(Type type, uint32_t driverTableBytes, uint32_t (*bufferEntry)(uint32_t),
                             std::span<const DriverConstant> constants, std::optional<StageDirtyBits> dirtyBits = {}) {
    const bool isCompute = type == Type::Compute;
    // User stages share one fixed layout; just the driver section's size depends on the stage, so
    // that element is replaced in a copy.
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
        .linkTables = isCompute ? kComputeLinkTables : kRenderLinkTables,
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

constexpr DriverConstant kIntersectionConstants[] = {{Kind::ConstantsSelfAddress, {}, 0, 2}};

// Several members are reachable in two ways, for one attachment and as a whole.
// AttachmentTransform takes 6 words with slot factor 6, so attachment 2 starts at word 12, and
// AttachmentTransforms takes all 48 words, enough for 8 attachments. Likewise ClearValue uses 4 of
// the 32 words of ClearValues. If the attachment count changes, both forms need to agree with the
// struct again.
constexpr DriverConstant kBackgroundObjectConstants[] = {
    {Kind::ClearValue, {}, WORD(BackgroundObjectDriverArgumentTable, clearValues), 4, 4},
    {Kind::Constant1, {}, WORD(BackgroundObjectDriverArgumentTable, reserved102), 1, 1},
    {Kind::AttachmentTransform, {}, WORD(BackgroundObjectDriverArgumentTable, transforms), 6, 6},
    {Kind::ConstantsSelfAddress, {}, WORD(BackgroundObjectDriverArgumentTable, driverConstants), 2},
    {Kind::SpillAddress, {}, WORD(BackgroundObjectDriverArgumentTable, spill.address), 2},
    {Kind::SpillBytesPerTile, {}, WORD(BackgroundObjectDriverArgumentTable, spill.bytesPerTile)},
    {Kind::SpillTilesInFlight, {}, WORD(BackgroundObjectDriverArgumentTable, spill.tilesInFlight)},
    {Kind::ClearValues, {}, WORD(BackgroundObjectDriverArgumentTable, clearValues), 32},
    {Kind::Constant122, {}, WORD(BackgroundObjectDriverArgumentTable, reserved102), 8},
    {Kind::AttachmentTransforms, {}, WORD(BackgroundObjectDriverArgumentTable, transforms), 48},
    {Kind::DrawBuffers, {}, WORD(BackgroundObjectDriverArgumentTable, drawBuffers), 10},
    {Kind::BackgroundActions, {}, WORD(BackgroundObjectDriverArgumentTable, actions), 2},
    {Kind::SpillBytesPerPixel, {}, WORD(BackgroundObjectDriverArgumentTable, spill.bytesPerPixel)},
};

// Positions refer to the blit fragment driver table and none of them is tied to a render state
// value. BlitDestinationSize is the one indexed constant: slot 0 is destinationWidth and slot 1
// the word after it, so the height has to follow the width directly.
constexpr DriverConstant kBlitFragmentConstants[] = {
    {Kind::BlitExtent, {}, WORD(BlitFragmentDriverTable, regionExtent)},
    {Kind::BlitLinearExtent, {}, WORD(BlitFragmentDriverTable, linearExtent)},
    {Kind::BlitElementsPerRow, {}, WORD(BlitFragmentDriverTable, elementsPerRow)},
    {Kind::BlitDivisor, {}, WORD(BlitFragmentDriverTable, divisor)},
    {Kind::BlitSourceOrigin, {}, WORD(BlitFragmentDriverTable, textureOrigin)},
    {Kind::BlitPixelsPerRow, {}, WORD(BlitFragmentDriverTable, pixelsPerRow)},
    {Kind::BlitSourceLevel, {}, WORD(BlitFragmentDriverTable, baseLevel)},
    {Kind::BlitDestinationLevel, {}, WORD(BlitFragmentDriverTable, destinationLevel)},
    {Kind::BlitDestinationSize, {}, WORD(BlitFragmentDriverTable, destinationWidth), 1, 1},
    {Kind::BlitFurtherLevels, {}, WORD(BlitFragmentDriverTable, furtherLevels)},
    {Kind::BlitFirstSlice, {}, WORD(BlitFragmentDriverTable, firstSlice)},
    {Kind::BlitSliceCount, {}, WORD(BlitFragmentDriverTable, sliceCount)},
};

// Source and destination addresses take two words each; the remaining constants leave the count at
// its default.
constexpr DriverConstant kBlitVertexConstants[] = {
    {Kind::BlitSourceAddress, {}, WORD(BlitVertexDriverTable, sourceAddress), 2},
    {Kind::BlitDestinationAddress, {}, WORD(BlitVertexDriverTable, destinationAddress), 2},
    {Kind::BlitElementsPerRow, {}, WORD(BlitVertexDriverTable, elementsPerRow)},
    {Kind::BlitSourceOrigin, {}, WORD(BlitVertexDriverTable, sourceOrigin)},
    {Kind::BlitSourceSlice, {}, WORD(BlitVertexDriverTable, sourceSlice)},
    {Kind::BlitSourceIndex, {}, WORD(BlitVertexDriverTable, sourceIndex)},
    {Kind::BlitDestinationIndex, {}, WORD(BlitVertexDriverTable, destinationIndex)},
};

// A kind has no fixed place across rows: TextureFormatFlags comes from the texture argument in
// user programs but from offsetInPage here. The threadgroup size and the scale are three-word
// members split into one constant per axis by adding 1 and 2. LocalMemoryBytes is the one entry
// tied to a render state value.
constexpr DriverConstant kBlitComputeConstants[] = {
    {Kind::TextureFormatFlags, {}, WORD(BlitComputeDriverTable, offsetInPage)},
    {Kind::ThreadgroupWidth, {}, WORD(BlitComputeDriverTable, threadsPerThreadgroup)},
    {Kind::ThreadgroupHeight, {}, WORD(BlitComputeDriverTable, threadsPerThreadgroup) + 1},
    {Kind::ThreadgroupDepth, {}, WORD(BlitComputeDriverTable, threadsPerThreadgroup) + 2},
    {Kind::ThreadgroupBufferOffset, {}, WORD(BlitComputeDriverTable, threadgroupMemoryOffset)},
    {Kind::BlitSourceAddress, {}, WORD(BlitComputeDriverTable, sourceAddress), 2},
    {Kind::BlitDestinationAddress, {}, WORD(BlitComputeDriverTable, destinationAddress), 2},
    {Kind::BlitElementsPerRow, {}, WORD(BlitComputeDriverTable, elementsPerRow)},
    {Kind::BlitSourceOrigin, {}, WORD(BlitComputeDriverTable, sourceOrigin)},
    {Kind::BlitSourceSlice, {}, WORD(BlitComputeDriverTable, sourceSlice)},
    {Kind::BlitSourceLevel, {}, WORD(BlitComputeDriverTable, sourceLevel)},
    {Kind::BlitDestinationOrigin, {}, WORD(BlitComputeDriverTable, destinationOrigin)},
    {Kind::BlitDestinationSlice, {}, WORD(BlitComputeDriverTable, destinationSlice)},
    {Kind::BlitRegionExtent, {}, WORD(BlitComputeDriverTable, regionExtent)},
    {Kind::BlitScaleX, {}, WORD(BlitComputeDriverTable, scale)},
    {Kind::BlitScaleY, {}, WORD(BlitComputeDriverTable, scale) + 1},
    {Kind::BlitScaleZ, {}, WORD(BlitComputeDriverTable, scale) + 2},
    {Kind::BlitDestinationExtent, {}, WORD(BlitComputeDriverTable, destinationExtent)},
    {Kind::BlitOffsetInGrid, {}, WORD(BlitComputeDriverTable, offsetInGrid)},
    {Kind::LocalMemoryBytes, Value::LocalMemoryBytes, WORD(BlitComputeDriverTable, threadgroupMemoryBytes)},
};

// The place is in the Buffers section, so entry() is needed; the other driver programs give their
// constants as bare words.
constexpr DriverConstant kBlitFastClearVertexConstants[] = {{Kind::BufferAddress, {}, entry(Buffers, 0), 2, 1}};

// Two words at offset 0, with the zero value of Kind rather than a named one. The two rows that
// use this array are the two for which plainRow sets mapsOnlyFirstConstant.
constexpr DriverConstant kOneAddress[] = {{Kind{}, {}, 0, 2}};

// The members of `regions` are read two words at a time, without a slot factor, so a pair is one
// constant of count 2 and not two indexed ones. Tile width, tile height and layer are single
// words.
constexpr DriverConstant kTileDispatchVertexConstants[] = {
    {Kind::Constant53, {}, WORD(TileDispatchVertexDriverTable, reserved15)},
    {Kind::TileThreadsX, {}, WORD(TileDispatchVertexDriverTable, regions.xExtent), 2},
    {Kind::TileThreadsY, {}, WORD(TileDispatchVertexDriverTable, regions.yExtent), 2},
    {Kind::TilesX, {}, WORD(TileDispatchVertexDriverTable, regions.tilesX), 2},
    {Kind::TilesY, {}, WORD(TileDispatchVertexDriverTable, regions.tilesY), 2},
    {Kind::ConstantsSelfAddress, {}, WORD(TileDispatchVertexDriverTable, driverConstants), 2},
    {Kind::TileWidth, {}, WORD(TileDispatchVertexDriverTable, tileWidth)},
    {Kind::TileHeight, {}, WORD(TileDispatchVertexDriverTable, tileHeight)},
    {Kind::FirstTileX, {}, WORD(TileDispatchVertexDriverTable, regions.firstTileX), 2},
    {Kind::FirstTileY, {}, WORD(TileDispatchVertexDriverTable, regions.firstTileY), 2},
    {Kind::TileLayer, {}, WORD(TileDispatchVertexDriverTable, layer)},
};

// Shared by the hardware and software end-of-tile rows. As for the background program, members
// appear per attachment and as a whole: attachment 3 has its back end state from word 24 (3 * 8)
// and its patch record at words 6 and 7 (3 * 2). The whole-table forms of the two-word members
// reserved70 and baseAddresses have count 16, slot factor 0 and a final 2, matching the factor of
// their per-attachment forms.
constexpr DriverConstant kEndOfTileConstants[] = {
    {Kind::Constant1, {}, WORD(EndOfTileDriverArgumentTable, reserved130), 1, 1},
    {Kind::AttachmentTransform, {}, WORD(EndOfTileDriverArgumentTable, transforms), 6, 6},
    {Kind::AttachmentBackEndState, {}, WORD(EndOfTileDriverArgumentTable, backEndStates), 8, 8},
    {Kind::AttachmentPixelOffset, {}, WORD(EndOfTileDriverArgumentTable, pixelOffsets), 1, 1},
    {Kind::ConstantsSelfAddress, {}, WORD(EndOfTileDriverArgumentTable, driverConstants), 2},
    {Kind::AttachmentAddress, {}, WORD(EndOfTileDriverArgumentTable, baseAddresses), 2, 2},
    {Kind::Constant100, {}, WORD(EndOfTileDriverArgumentTable, reserved70), 2, 2},
    {Kind::SpillAddress, {}, WORD(EndOfTileDriverArgumentTable, spill.address), 2},
    {Kind::SpillBytesPerTile, {}, WORD(EndOfTileDriverArgumentTable, spill.bytesPerTile)},
    {Kind::SpillTilesInFlight, {}, WORD(EndOfTileDriverArgumentTable, spill.tilesInFlight)},
    {Kind::Constant122, {}, WORD(EndOfTileDriverArgumentTable, reserved130), 16},
    {Kind::AttachmentPixelOffsets, {}, WORD(EndOfTileDriverArgumentTable, pixelOffsets), 16},
    {Kind::Constant127, {}, WORD(EndOfTileDriverArgumentTable, reserved70), 16, 0, 2},
    {Kind::AttachmentAddresses, {}, WORD(EndOfTileDriverArgumentTable, baseAddresses), 16, 0, 2},
    {Kind::StoreState, {}, WORD(EndOfTileDriverArgumentTable, storeState), 20},
    {Kind::AttachmentLevelAndSlice, {}, WORD(EndOfTileDriverArgumentTable, levelsAndSlices), 1, 1},
    {Kind::Constant133, {}, WORD(EndOfTileDriverArgumentTable, reserved146), 1, 1},
    {Kind::Constant134, {}, WORD(EndOfTileDriverArgumentTable, reserved162), 1, 1},
    {Kind::Constant135, {}, WORD(EndOfTileDriverArgumentTable, reserved210), 1, 1},
    {Kind::Constant136, {}, WORD(EndOfTileDriverArgumentTable, reserved226), 1, 1},
    {Kind::AttachmentPatchRecord, {}, WORD(EndOfTileDriverArgumentTable, patchRecords), 2, 2},
    {Kind::Constant138, {}, WORD(EndOfTileDriverArgumentTable, reserved178), 1, 1},
    {Kind::SpillBytesPerPixel, {}, WORD(EndOfTileDriverArgumentTable, spill.bytesPerPixel)},
    {Kind::AttachmentSlabIndex, {}, WORD(EndOfTileDriverArgumentTable, slabIndices), 1, 1},
    {Kind::AttachmentSlabIndices, {}, WORD(EndOfTileDriverArgumentTable, slabIndices), 16},
};
// The store mask is kept out of the shared constants because its kind is the same for both
// end-of-tile variants while its place is not. This variant reads hardwareStoreMask.
constexpr DriverConstant kHardwareEndOfTileConstants[] = {
    {Kind::StoreMask, {}, WORD(EndOfTileDriverArgumentTable, hardwareStoreMask)},
};
// Counterpart for the software variant: the same kind, resolved to softwareStoreMask.
constexpr DriverConstant kSoftwareEndOfTileConstants[] = {
    {Kind::StoreMask, {}, WORD(EndOfTileDriverArgumentTable, softwareStoreMask)},
};

// Lists three of the four bind points; the global table's is left at its default, unlike in the
// rows that userRow builds.
constexpr ProgramRow::BlockBindPoints kRenderBlockSlots{kRenderSlotBlockTextures, kRenderSlotBlockWritableTextures,
                                                        kRenderSlotBlockSamplers};

// Answers with the kNone offset for whatever slot and access it is asked about, so rows without
// textures still have a function to call and need no null check.
constexpr uint32_t noTexture(uint32_t, bool) {
    return entry(Textures, kNone);
}

/// The DriverArgumentOffsets for a driver program's sampler, which has no border colour.
constexpr SamplerEntries driverSampler(uint32_t offset) {
    // The absence of a border colour shows in the second element alone. The third is offset 0,
    // which looks like a real place, so a reader should test the second.
    return {entry(Samplers, offset), entry(Samplers, kNone), entry(Samplers, 0)};
}

// Turns a fixed offset into a function of the slot, because samplerEntries is a function pointer
// and cannot capture a value. The slot is ignored. Offset is a bare 64-bit entry; driverSampler
// adds the section.
template <uint32_t Offset>
constexpr SamplerEntries oneSampler(uint32_t) {
    return driverSampler(Offset);
}

// Also ignores the slot, but here the argument must be a complete offset made with entry(), since
// a buffer may be in the Buffers or the Driver section.
template <uint32_t Entry>
constexpr uint32_t oneBuffer(uint32_t) {
    return Entry;
}

// A driver program has one argument table of its own, and the sections for textures, samplers and
// buffers are all views of it, which is why they get the same size and why offsets into one struct
// appear under different sections. The fill has to come first: Driver and Zero are exceptions
// written over it. With tables of 96 and 64 bytes, Driver would be 64, Zero 0 and the others 96.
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
    // bit(0) is the mask of slot 0, not an empty mask. Block bind points, link tables, shared
    // constants and dirty bits stay at their defaults. mapsOnlyFirstConstant is derived from the
    // type, so a new type that needs it has to be added to the test.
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

// Takes a finished row by value and replaces its sizes, constants and shared constants. The type,
// the slot functions, the implied slots and the dirty bits stay those of the row passed in, which
// is where the two end-of-tile variants differ.
constexpr ProgramRow endOfTileRow(ProgramRow row, std::span<const DriverConstant> constants) {
    row.sectionSizes = sizesOf(kEndOfTileTables);
    row.constants = constants;
    row.sharedConstants = kEndOfTileConstants;
    row.isEndOfTile = true;
    return row;
}

// Common base of the fragment, tile and software end-of-tile rows. Buffers beyond the user table
// are located through FragmentTableHead, so a driver table used with this function must have its
// buffers where that head has them.
constexpr ProgramRow fragmentRow(uint32_t driverTableBytes, std::span<const DriverConstant> constants) {
    return userRow(Type::Fragment, driverTableBytes, userBuffer<ENTRY(FragmentTableHead, buffers)>, constants,
                   kFragmentDirtyBits);
}

}  // namespace

// constinit makes the compiler reject a row that is not a constant expression, so rows are ready
// before any dynamic initialiser runs. Vertex, object and mesh programs share GeometryTableHead
// for their driver-held buffers, so their three tables must agree on where those start.
constinit const ProgramRow kVertexRow =
    userRow(Type::Vertex, kVertexDriverTableBytes, userBuffer<ENTRY(GeometryTableHead, buffers)>, kVertexConstants,
            kVertexDirtyBits);
// Passes no dirty bits, so the optional stays empty; the vertex and mesh rows have their own set.
constinit const ProgramRow kObjectRow =
    userRow(Type::Object, kObjectDriverTableBytes, userBuffer<ENTRY(GeometryTableHead, buffers)>, kObjectConstants);
// The mesh type also makes userRow set alwaysReloads, which vertex and object rows do not get.
constinit const ProgramRow kMeshRow = userRow(
    Type::Mesh, kMeshDriverTableBytes, userBuffer<ENTRY(GeometryTableHead, buffers)>, kMeshConstants, kMeshDirtyBits);
constinit const ProgramRow kFragmentRow = fragmentRow(kFragmentDriverTableBytes, kFragmentConstants);
// The row's type is Fragment, not a tile type of its own, so it also takes the fragment dirty bits
// and alwaysReloads. Its driver table size and constants are what set it apart.
constinit const ProgramRow kTileRow = fragmentRow(kTileDriverTableBytes, kTileConstants);
// Buffers are located in the compute table directly, as there is no common head here. The Compute
// type switches userRow to the compute slot constants and link tables.
constinit const ProgramRow kComputeRow = userRow(
    Type::Compute, kComputeDriverTableBytes, userBuffer<ENTRY(ComputeDriverArgumentTable, buffers)>, kComputeConstants);

// Uses literal slots and entries rather than named ones, so they must be kept in step with the
// program's table by hand. A buffer slot is added to the first buffer entry: slot 0 gives entry 51
// and slot 3 gives entry 54. There are no direct textures or samplers, and of the block bind
// points just the samplers' is set.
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

// Textures lie one after another, kTextureEntries apart, so slot 2 reads at 2 * kTextureEntries; a
// writable texture gets entry 0 whatever its slot. Samplers are single consecutive entries from
// the `samplers` member on.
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
            // The tools record is the one buffer held in the driver table. For the rest, the
            // comparison is used as a number: the block texture slot adds 0 and any other slot
            // adds 1, so slots that are not special-cased share the second block address.
            return slot == kRenderSlotToolsRecord
                       ? entry(Driver, ENTRY(BackgroundObjectDriverArgumentTable, privateData))
                       : entry(Buffers, ENTRY(BackgroundObjectArgumentTable, blockAddresses) +
                                            (slot != kRenderSlotBlockTextures));
        },
    .constants = kBackgroundObjectConstants,
};

// The program has one source and one destination, so the texture function looks at the access and
// not at the slot. The sampler is likewise a single fixed entry.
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
            // The three block addresses are consecutive, in the order textures, writable textures,
            // samplers. A slot that is none of these falls through to the program's single buffer.
            constexpr uint32_t kBlock = ENTRY(BlitFragmentArgumentTable, blockAddresses);
            return entry(Buffers, slot == kRenderSlotBlockTextures           ? kBlock
                                  : slot == kRenderSlotBlockWritableTextures ? kBlock + 1
                                  : slot == kRenderSlotBlockSamplers         ? kBlock + 2
                                                                     : ENTRY(BlitFragmentArgumentTable, buffer));
        },
    .constants = kBlitFragmentConstants,
};

// Read and write access both lead to the source texture, as the table entry used here is the same
// for either.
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
            // Two block addresses are stored, so samplers come directly after textures. The
            // writable texture slot, though listed in kRenderBlockSlots, has no address and gets
            // kNone like any other slot.
            constexpr uint32_t kBlock = ENTRY(BlitVertexArgumentTable, blockAddresses);
            return slot == kRenderSlotBlockTextures   ? entry(Buffers, kBlock)
                   : slot == kRenderSlotBlockSamplers ? entry(Buffers, kBlock + 1)
                                                      : entry(Driver, kNone);
        },
    .constants = kBlitVertexConstants,
};

// A compute program, so the sampler heap and block bind points use the compute slot numbers in
// place of kRenderBlockSlots.
constinit const ProgramRow kBlitComputeRow{
    .type = Type::BlitCompute,
    .sectionSizes = sizesOf(kBlitComputeTables),
    .impliedByTextures = bit(0) | bit(kComputeSlotSamplerHeap),
    .impliedBySamplers = bit(kComputeSlotSamplerHeap),
    .blockBindPoints = {kComputeSlotBlockTextures, kComputeSlotBlockWritableTextures, kComputeSlotBlockSamplers},
    .textureEntry =
        [](uint32_t slot, bool writable) {
            // Access is tested before the slot: a writable texture is the destination whatever its
            // number. When reading, slot 0 is the source and a higher slot reads the destination
            // through its separate read entry.
            return entry(Textures, writable    ? ENTRY(BlitComputeArgumentTable, destination)
                                   : slot != 0 ? ENTRY(BlitComputeArgumentTable, destinationRead)
                                               : ENTRY(BlitComputeArgumentTable, source));
        },
    .samplerEntries = oneSampler<ENTRY(BlitComputeArgumentTable, sampler)>,
    .bufferEntry =
        [](uint32_t slot) {
            // The block slots have to be tested first, because the last branch adds the slot
            // number to the first buffer entry and would turn a block slot into an offset far from
            // the block addresses. For an ordinary buffer, slot 1 is the second entry of
            // `buffers`.
            constexpr uint32_t kBlock = ENTRY(BlitComputeArgumentTable, blockAddresses);
            return entry(Buffers, slot == kComputeSlotBlockTextures           ? kBlock
                                  : slot == kComputeSlotBlockWritableTextures ? kBlock + 1
                                  : slot == kComputeSlotBlockSamplers
                                      ? kBlock + 2
                                      : ENTRY(BlitComputeArgumentTable, buffers) + slot);
        },
    .constants = kBlitComputeConstants,
};

// Buffer slots map straight to entries of the same number. Unlike the other blit rows, this one
// carries the vertex stage's dirty bits.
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

// Whatever buffer slot is asked for, the answer is the first entry of the Buffers section.
constinit const ProgramRow kPassthroughVertexRow =
    plainRow(Type::PassthroughVertex, kPassthroughVertexTables, oneBuffer<entry(Buffers, 0)>, kOneAddress);
// The buffer is the first entry of the driver section here, where the passthrough program has it
// in Buffers.
constinit const ProgramRow kClearVisibilityRow =
    plainRow(Type::ClearVisibilityVertex, kClearVisibilityTables, oneBuffer<entry(Driver, 0)>, kOneAddress);
// Reuses the table sizes of the clear visibility program but lists no constants, so a size change
// there affects this row too.
constinit const ProgramRow kDummyFeedbackFragmentRow =
    plainRow(Type::DummyFeedbackFragment, kClearVisibilityTables, oneBuffer<entry(Driver, 0)>);
// Has no buffers: any slot gives kNone, and its input comes through the constants.
constinit const ProgramRow kTileDispatchVertexRow = plainRow(
    Type::TileDispatchVertex, kTileDispatchVertexTables, oneBuffer<entry(Driver, kNone)>, kTileDispatchVertexConstants);

// Starts from a plain row, so it has no textures, samplers or buffers and keeps the type
// EndOfTile.
constinit const ProgramRow kEndOfTileRow = endOfTileRow(
    plainRow(Type::EndOfTile, kEndOfTileTables, oneBuffer<entry(Driver, kNone)>), kHardwareEndOfTileConstants);
// Starts from a fragment row and so keeps the type Fragment, the user slot functions, the fragment
// dirty bits and alwaysReloads. The 0 bytes and the empty constants are fillers that endOfTileRow
// overwrites.
constinit const ProgramRow kSoftwareEndOfTileRow = endOfTileRow(fragmentRow(0, {}), kSoftwareEndOfTileConstants);

}  // namespace ZQV

#undef ENTRY
#undef WORD
