// The rows of all programs. In the lists of driver constants, the first number is the compiler's kind and the second a
// 32-bit word of the program's driver table.
#include "programs/state_load/zqvs_program_row.h"

#include "compiler/bindings/zqvs_binding_remap.h"

namespace ZQV {
namespace {

using enum SectionType;
using Type = ProgramVariantType;
using SamplerEntries = std::array<uint32_t, 3>;

// Marks a resource that a program has no place for. The section is still given, as in
// `entry(Textures, kNone)`.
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

constexpr uint32_t kTextureWords = 32;
// Both sizes count 32-bit words. userTexture() and userSampler() halve them, because the entries
// of textures, samplers and buffers count 64-bit words.
constexpr uint32_t kSamplerWords = 8;

// `word` is a position within one texture's 32 words and repeats for every slot. The constants use
// words 0 to 15 of them, and the descriptors that userTexture() points to start at word 16.
constexpr DriverConstant ofTexture(uint8_t kind, uint32_t word, uint32_t count = 1) {
    return {kind, entry(Textures, word), count, kTextureWords, 1, true};
}

// Uses the first 64-bit word of a sampler's record, which userSampler() leaves free.
constexpr DriverConstant ofSampler(uint8_t kind, uint32_t count) {
    return {kind, entry(Samplers, 0), count, kSamplerWords, 1, true};
}

// The callback answers 0 for a slot that is a constant and has no answer for others, which leaves
// them word 12 of the texture's record.
constexpr DriverConstant textureWriteState() {
    DriverConstant constant = ofTexture(93, 12);
    constant.special = [](uint32_t slot, ConstantMapping) {
        return BindingWord::isConstant(slot) ? std::optional(0u) : std::nullopt;
    };
    return constant;
}

// Shared by two lists. `kBindingConstants` adds a place for indirect execution, while
// `kFragmentConstants` has it without one.
constexpr DriverConstant kAttributeStride{131, entry(AttributeStrides, 0), 1, 1};

// Used by every row that userRow() makes, next to the stage's own list. Kinds 109 and 110
// alternate in pairs of words: slot 3 has them in words 6 and 7.
constexpr DriverConstant kBindingConstants[] = {
    ofTexture(11, 4, 4),
    ofTexture(12, 0, 4),
    ofTexture(13, 8),
    ofTexture(16, 9),
    ofTexture(17, 10),
    ofTexture(62, 11),
    textureWriteState(),
    ofTexture(97, 14, 2),
    ofSampler(98, 2),
    ofSampler(113, 1),
    {109, entry(BufferSizes, 0), 1, 2},
    {110, entry(BufferSizes, 1), 1, 2},
    moved(kAttributeStride, kCommandAttributeStrides),
};

/// The slot selects one of a draw's values. Two of them belong to each indirect command.
std::optional<uint32_t> vertexDrawValue(uint32_t slot, ConstantMapping mapping) {
    // For an indirect command, slots 3 and 5 are read from words 30 and 31 of its own record. In
    // the other mappings they come from this table like the rest, as words 170 and 179. A slot
    // past the end gives word 0.
    constexpr uint8_t kWords[] = {167, 169, 183, 170, 171, 179, 168, 180, 181, 182, 173, 174, 175, 176, 177, 178, 172};
    if (mapping == ConstantMapping::ExecuteIndirect && (slot == 3 || slot == 5)) {
        return kPerCommandRecord | (slot == 3 ? 30 : 31);
    }
    return slot < std::size(kWords) ? kWords[slot] : 0;
}

// vertexDrawValue() has an answer for every slot, so kind 60 needs no place of its own.
constexpr DriverConstant kVertexConstants[] = {
    {.kind = 60, .first = 0, .special = vertexDrawValue},
    {61, 166},
    {64, 4, 2},
    {74, 0},
    {84, 184},
    {85, 185},
    {108, 186},
    {118, 6, 2},
    {119, 8, 2},
};

// Kinds 64, 118 and 119 have words 4, 6 and 8 in vertex, object and mesh programs alike. Other
// kinds move with the stage: 84 is in word 184, 237 or 167.
constexpr DriverConstant kObjectConstants[] = {
    moved({43, 166, 1, 1}, kCommandThreadgroupOffsets), {64, 4, 2}, {84, 237}, {111, 236}, {118, 6, 2}, {119, 8, 2},
};

constexpr DriverConstant kMeshConstants[] = {
    moved({43, 166}, kPerCommandRecord | 36), {64, 4, 2}, {84, 167}, {108, 168}, {118, 6, 2}, {119, 8, 2},
};

// Kind 142 takes 256 words from 228 to 483, which is why kind 111 comes only at 484. Kind 75 has
// kPerSample in place of a word count.
constexpr DriverConstant kFragmentConstants[] = {
    {24, 226},       {25, 225},        {27, 219, 4}, {28, 223, 2},
    {43, 184, 1, 1}, {56, 227},        {64, 4, 2},   {75, 168, DriverConstant::kPerSample},
    {105, 6, 2},     {106, 8},         {107, 9},     {111, 484},
    {112, 485},      kAttributeStride, {140, 10},    {142, 228, 256},
};

// Words 4 to 10 hold the same kinds as in fragment programs. The range of kind 142 runs from 203
// to 458 here, so kind 111 follows at 459.
constexpr DriverConstant kTileConstants[] = {
    {43, 168, 1, 1, 1, true},
    {54, 464},
    {55, 465},
    {56, 462},
    {57, 463},
    {64, 4, 2},
    {105, 6, 2},
    {106, 8},
    {107, 9},
    {111, 459},
    {140, 10},
    {142, 203, 256},
};

constexpr DriverConstant ofCommand(DriverConstant constant, uint32_t word) {
    return moved(constant, kPerCommandRecord | word);
}

// Each ofCommand() entry has two places: kind 32 is in word 13 of the driver table, but in word 27
// of an indirect command's record. Kinds 58, 64, 84, 118 and 119 have only the first. Words 3 to
// 29 of the driver table are filled without a gap, so a kind that needs more words has to go
// elsewhere or push the later ones along.
constexpr DriverConstant kComputeConstants[] = {
    ofCommand({32, 13}, 27),
    ofCommand({33, 14}, 28),
    ofCommand({34, 15}, 29),
    ofCommand({35, 7}, 21),
    ofCommand({36, 8}, 22),
    ofCommand({37, 9}, 23),
    ofCommand({38, 4}, 18),
    ofCommand({39, 5}, 19),
    ofCommand({40, 6}, 20),
    ofCommand({42, 470}, 32),
    ofCommand({43, 474, 1, 1}, 34),
    ofCommand({44, 16, 2}, 30),
    ofCommand({45, 10}, 24),
    ofCommand({46, 11}, 25),
    ofCommand({47, 12}, 26),
    {58, 471},
    {64, 18, 2},
    ofCommand({72, 20, 3}, 12),
    moved({73, 23, 3}, 15),
    {84, 473},
    ofCommand({94, 3}, 33),
    ofCommand({111, 472}, 69),
    {118, 26, 2},
    {119, 28, 2},
};

// A texture has 16 words of 64 bits, with the descriptor for reading at 8 and the one for writing
// at 12. Slot 2 therefore gives 40 or 44.
constexpr uint32_t userTexture(uint32_t slot, bool writable) {
    return entry(Textures, slot * kTextureWords / 2 + (writable ? 12 : 8));
}

// Slot 3 starts at 64-bit word 12 and gives 13, 14 and 15. Word 12 itself belongs to the constants
// of ofSampler().
constexpr SamplerEntries userSampler(uint32_t slot) {
    const uint32_t first = slot * kSamplerWords / 2;
    return {entry(Samplers, first + 1), entry(Samplers, first + 2), entry(Samplers, first + 3)};
}

/// The driver's buffers follow each other in the driver table, from the 64-bit word `FirstDriverBuffer`.
template <uint32_t FirstDriverBuffer>
constexpr uint32_t userBuffer(uint32_t slot) {
    // With a `FirstDriverBuffer` of 5, the third driver slot is in 64-bit word 7. The start must
    // lie behind the constants at the front of the table: those of vertex programs end with 32-bit
    // word 9, and 64-bit word 5 is 32-bit word 10.
    return slot < kUserBufferSlots ? entry(Buffers, slot) : entry(Driver, slot - kUserBufferSlots + FirstDriverBuffer);
}

constexpr ProgramRow::BlockBindPoints blockBindPointsOf(bool compute) {
    const SpecialBindPoints points = SpecialBindPoints::of(compute);
    return {points.indirectTextures, points.indirectWriteTextures, points.indirectSamplers, points.globalBindingTable};
}

constexpr ProgramRow userRow(Type type, uint32_t driverTableBytes, uint32_t (*bufferEntry)(uint32_t),
                             std::span<const DriverConstant> constants, std::optional<StageDirtyBits> dirtyBits = {}) {
    // Compute programs have their own bit positions, and all other user stages share one set. The
    // bit in `impliedBySamplers` is also part of `impliedByTextures`.
    const bool isCompute = type == Type::Compute;
    // Only the size of the driver table differs between user stages; the other sections keep their
    // fixed sizes.
    SectionSizes sizes = FixedLayoutSections::kSizes;
    sizes[toUnderlying(Driver)] = driverTableBytes;
    return {
        .type = type,
        .sectionSizes = sizes,
        .impliedByTextures = isCompute ? bit(42) | bit(43) | bit(47) : bit(47) | bit(48) | bit(52),
        .impliedBySamplers = isCompute ? bit(47) : bit(52),
        .blockBindPoints = blockBindPointsOf(isCompute),
        .deferralBits = isCompute ? bit(56) | bit(58) : bit(59) | bit(60),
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

// Several ranges can be reached in two ways. Kind 0 picks 4 words per slot from word 2, and kind
// 121 covers the same 32 words, or 8 slots, at once. Kinds 2 and 123 do the same for 8 slots of 6
// words from word 34, and kinds 1 and 122 for 8 single words from word 102. Both entries of a pair
// have to move together.
constexpr DriverConstant kBackgroundObjectConstants[] = {
    {0, 2, 4, 4}, {1, 102, 1, 1}, {2, 34, 6, 6}, {64, 82, 2},   {105, 84, 2},  {106, 86}, {107, 87},
    {121, 2, 32}, {122, 102, 8},  {123, 34, 48}, {124, 90, 10}, {125, 100, 2}, {140, 88},
};

constexpr DriverConstant kBlitFragmentConstants[] = {
    {65, 1}, {66, 2}, {67, 3}, {68, 4}, {69, 0}, {70, 5}, {77, 6}, {78, 7}, {79, 8, 1, 1}, {80, 10}, {81, 11}, {82, 12},
};

constexpr DriverConstant kBlitVertexConstants[] = {
    {51, 0, 2}, {52, 2, 2}, {67, 7}, {69, 6}, {71, 8}, {103, 9}, {104, 10},
};

constexpr DriverConstant kBlitComputeConstants[] = {
    {13, 28}, {35, 3},  {36, 4},  {37, 5},  {43, 30}, {51, 24, 2}, {52, 26, 2}, {67, 15},  {69, 10},  {71, 17},
    {77, 16}, {86, 11}, {87, 18}, {88, 12}, {89, 19}, {90, 20},    {91, 21},    {101, 14}, {102, 13}, {111, 29},
};

// The one constant here lies in the Buffers section and not in the driver table.
constexpr DriverConstant kBlitFastClearVertexConstants[] = {{22, entry(Buffers, 0), 2, 1}};

// Two 32-bit words at the start of the driver table, which make up one 64-bit address.
constexpr DriverConstant kOneAddress[] = {{0, 0, 2}};

// The entries fill words 0 to 17 without gaps or overlaps.
constexpr DriverConstant kTileDispatchVertexConstants[] = {
    {53, 15}, {54, 2, 2}, {55, 4, 2},   {56, 6, 2},   {57, 8, 2}, {64, 16, 2},
    {95, 0},  {96, 1},    {115, 10, 2}, {116, 12, 2}, {117, 14},
};

// Per-slot arrays have room for 16 slots: kind 1 starts at word 130, and the next array, of kind
// 133, at 146. Kinds 99 and 100 have two words per slot from 38 and 70. Kinds 128 and 127 cover
// the same arrays but take every second word, so 128 reads 38, 40 and so on up to 68. Kind 122
// covers the whole array of kind 1, and kind 142 that of kind 141.
constexpr DriverConstant kEndOfTileConstants[] = {
    {1, 130, 1, 1},   {2, 538, 6, 6},   {3, 410, 8, 8},      {5, 114, 1, 1},      {64, 2, 2},
    {99, 38, 2, 2},   {100, 70, 2, 2},  {105, 102, 2},       {106, 104},          {107, 105},
    {122, 130, 16},   {126, 114, 16},   {127, 70, 16, 0, 2}, {128, 38, 16, 0, 2}, {129, 258, 20},
    {132, 194, 1, 1}, {133, 146, 1, 1}, {134, 162, 1, 1},    {135, 210, 1, 1},    {136, 226, 1, 1},
    {137, 6, 2, 2},   {138, 178, 1, 1}, {140, 106},          {141, 242, 1, 1},    {142, 242, 16},
};
// Kind 63 is all that differs between the constants of the two end-of-tile rows. Its two words
// come right after the 20 words of kind 129, which end at 277.
constexpr DriverConstant kHardwareEndOfTileConstants[] = {{63, 278}};
constexpr DriverConstant kSoftwareEndOfTileConstants[] = {{63, 279}};

constexpr uint32_t noTexture(uint32_t, bool) {
    return entry(Textures, kNone);
}

/// A driver program's sampler has no border colour.
constexpr SamplerEntries driverSampler(uint32_t offset) {
    return {entry(Samplers, offset), entry(Samplers, kNone), entry(Samplers, 0)};
}

// Gives the same sampler for every slot. The offset is a template argument because a row stores a
// plain function pointer, which can't carry a captured value.
template <uint32_t Offset>
constexpr SamplerEntries oneSampler(uint32_t) {
    return driverSampler(Offset);
}

// Gives the same place for every slot, with the place as a template argument for the same reason
// as in oneSampler().
template <uint32_t Entry>
constexpr uint32_t oneBuffer(uint32_t) {
    return Entry;
}

constexpr SectionSizes sizesOf(DriverProgramTables tables) {
    SectionSizes sizes{};
    // Textures, samplers and buffers of a driver program are each given the size of the whole
    // program table, so their offsets in a row must not collide. The blit fragment row, for
    // instance, has textures at 0 and 4, its sampler at 8 and buffers from 9 on. The driver table
    // and the Zero section are corrected after the fill.
    sizes.fill(tables.programTableBytes);
    sizes[toUnderlying(Driver)] = tables.driverTableBytes;
    sizes[toUnderlying(Zero)] = 0;
    return sizes;
}

/// A program without textures and samplers.
constexpr ProgramRow plainRow(Type type, DriverProgramTables tables, uint32_t (*bufferEntry)(uint32_t),
                              std::span<const DriverConstant> constants = {}) {
    // The two vertex types named at the end are the ones that use `kOneAddress`.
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

// Replaces the sizes and both constant lists but keeps the type and the rules for textures,
// samplers and buffers. The sizes that the given row was made with therefore don't matter, which
// lets `kSoftwareEndOfTileRow` pass 0.
constexpr ProgramRow endOfTileRow(ProgramRow row, std::span<const DriverConstant> constants) {
    row.sectionSizes = sizesOf(kEndOfTileTables);
    row.constants = constants;
    row.sharedConstants = kEndOfTileConstants;
    row.isEndOfTile = true;
    return row;
}

constexpr ProgramRow fragmentRow(uint32_t driverTableBytes, std::span<const DriverConstant> constants) {
    return userRow(Type::Fragment, driverTableBytes, userBuffer<6>, constants, kFragmentDirtyBits);
}

}  // namespace

// `constinit` makes the compiler reject a row that would need initialisation at run time. Other
// static initialisers can thus read the rows in any order.
constinit const ProgramRow kVertexRow =
    userRow(Type::Vertex, kVertexDriverTableBytes, userBuffer<5>, kVertexConstants, kVertexDirtyBits);
constinit const ProgramRow kObjectRow = userRow(Type::Object, kObjectDriverTableBytes, userBuffer<5>, kObjectConstants);
constinit const ProgramRow kMeshRow =
    userRow(Type::Mesh, kMeshDriverTableBytes, userBuffer<5>, kMeshConstants, kMeshDirtyBits);
constinit const ProgramRow kFragmentRow = fragmentRow(kFragmentDriverTableBytes, kFragmentConstants);
// Has the type Fragment, and with it the dirty bits and reload rule of fragment programs. Just the
// size of the driver table and the stage's constants are different.
constinit const ProgramRow kTileRow = fragmentRow(kTileDriverTableBytes, kTileConstants);
// Driver buffers start at 64-bit word 159, which is 32-bit word 318. That leaves room for 76 of
// them before kind 42 in word 470.
constinit const ProgramRow kComputeRow =
    userRow(Type::Compute, kComputeDriverTableBytes, userBuffer<159>, kComputeConstants);

// Buffers start at 64-bit word 51, so slot 2 is at 53. There are no textures, and samplers appear
// only as a block bind point.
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

// Textures have 4 words each from 0, so 24 of them fit before the samplers at 96, and three
// samplers fit before the buffer at 99. Slot 62 is the driver table's first 64-bit word, which is
// why the constants begin at 32-bit word 2.
constinit const ProgramRow kBackgroundObjectRow{
    .type = Type::Background,
    .sectionSizes = sizesOf(kBackgroundObjectTables),
    .impliedByTextures = bit(0) | bit(52),
    .impliedBySamplers = bit(52),
    .blockBindPoints = {49, 50, 53},
    .textureEntry = [](uint32_t slot, bool writable) { return entry(Textures, writable ? 0 : 4 * slot); },
    .samplerEntries = [](uint32_t slot) { return driverSampler(96 + slot); },
    .bufferEntry = [](uint32_t slot) { return slot == 62 ? entry(Driver, 0) : entry(Buffers, slot == 49 ? 99 : 100); },
    .constants = kBackgroundObjectConstants,
};

constinit const ProgramRow kBlitFragmentRow{
    .type = Type::BlitFragment,
    .sectionSizes = sizesOf(kBlitFragmentTables),
    .impliedByTextures = bit(0) | bit(52),
    .impliedBySamplers = bit(52),
    .blockBindPoints = {49, 50, 53},
    .textureEntry = [](uint32_t, bool writable) { return entry(Textures, writable ? 4 : 0); },
    .samplerEntries = oneSampler<8>,
    .bufferEntry =
        [](uint32_t slot) {
            // Each slot listed in `blockBindPoints` has a place of its own, and all other slots
            // share 9.
            return entry(Buffers, slot == 49 ? 13 : slot == 50 ? 14 : slot == 53 ? 15 : 9);
        },
    .constants = kBlitFragmentConstants,
};

constinit const ProgramRow kBlitVertexRow{
    .type = Type::BlitVertex,
    .sectionSizes = sizesOf(kBlitVertexTables),
    .impliedByTextures = bit(0) | bit(52),
    .impliedBySamplers = bit(52),
    .blockBindPoints = {49, 50, 53},
    .textureEntry = [](uint32_t, bool) { return entry(Textures, 0); },
    .samplerEntries = oneSampler<4>,
    .bufferEntry =
        [](uint32_t slot) {
            // Slot 50 is a block bind point but has no buffer here; it gives kNone like every
            // other slot except 49 and 53.
            return slot == 49 ? entry(Buffers, 7) : slot == 53 ? entry(Buffers, 8) : entry(Driver, kNone);
        },
    .constants = kBlitVertexConstants,
};

// The bind points and implied bits are each 5 lower than in the other blit rows. A writable
// texture is at 4 whatever its slot is, and readable ones are at 0 for slot 0 and at 8 for any
// other.
constinit const ProgramRow kBlitComputeRow{
    .type = Type::BlitCompute,
    .sectionSizes = sizesOf(kBlitComputeTables),
    .impliedByTextures = bit(0) | bit(47),
    .impliedBySamplers = bit(47),
    .blockBindPoints = {44, 45, 48},
    .textureEntry = [](uint32_t slot, bool writable) { return entry(Textures, writable    ? 4
                                                                              : slot != 0 ? 8
                                                                                          : 0); },
    .samplerEntries = oneSampler<12>,
    .bufferEntry =
        [](uint32_t slot) {
            // Slots 0 to 3 fill 16 to 19. A slot 4 would land on 20, the place of slot 44.
            return entry(Buffers, slot == 44 ? 20 : slot == 45 ? 21 : slot == 48 ? 22 : 16 + slot);
        },
    .constants = kBlitComputeConstants,
};

// The one driver program outside the fragment-based rows with dirty bits, which it shares with
// `kVertexRow`.
constinit const ProgramRow kBlitFastClearVertexRow{
    .type = Type::BlitFastClearVertex,
    .sectionSizes = sizesOf(kBlitFastClearVertexTables),
    .impliedByTextures = bit(0) | bit(52),
    .impliedBySamplers = bit(52),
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
// Reuses the table sizes of the clear-visibility program but has no constants.
constinit const ProgramRow kDummyFeedbackFragmentRow =
    plainRow(Type::DummyFeedbackFragment, kClearVisibilityTables, oneBuffer<entry(Driver, 0)>);
constinit const ProgramRow kTileDispatchVertexRow = plainRow(
    Type::TileDispatchVertex, kTileDispatchVertexTables, oneBuffer<entry(Driver, kNone)>, kTileDispatchVertexConstants);

constinit const ProgramRow kEndOfTileRow = endOfTileRow(
    plainRow(Type::EndOfTile, kEndOfTileTables, oneBuffer<entry(Driver, kNone)>), kHardwareEndOfTileConstants);
// Built from a fragment row, so its type is Fragment and it finds textures, samplers and buffers
// like a user program, while `kEndOfTileRow` has none of them. The end-of-tile constants replace
// `kBindingConstants`.
constinit const ProgramRow kSoftwareEndOfTileRow = endOfTileRow(fragmentRow(0, {}), kSoftwareEndOfTileConstants);

}  // namespace ZQV
