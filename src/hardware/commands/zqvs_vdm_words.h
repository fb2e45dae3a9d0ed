// The commands in the control stream of the vertex data master (VDM). `pool.put(command)` appends one to the stream.
#pragma once

#include "hardware/raster/zqvs_stage_words.h"

#include <nyxel/attribute_format.h>
#include <nyxel/render_types.h>

namespace ZQV::VDM {

// The value goes into the top three bits of a command's first word, so the order is part of the
// encoding: Draw is 3, which makes a first word of 0x60000000.
enum class Block : uint32_t { StatePointer, Barrier, State, Draw, Link, PatchDraw, End };

/// The type of a command, in its first word.
constexpr BitField<29, 3> kBlock{};

constexpr uint32_t kEndWord = kBlock(Block::End);

/// The addresses in the control stream's jumps and state pointers are lower by this amount than the addresses at which
/// GPU programs see the same memory.
constexpr GpuAddress kProgramAddressBias = bit(36);

constexpr BitField<0, 8> kAddressByte4{};

constexpr uint32_t addressLow(GpuAddress address) {
    return static_cast<uint32_t>(address);
}

constexpr uint32_t addressByte5(GpuAddress address) {
    return BitField<40, 8>::get(address);
}

/// Joins the pieces of an address that a draw command holds in three of its words.
constexpr GpuAddress addressInDraw(uint32_t header, uint32_t low, uint32_t high) {
    // For 0xAB123456789A the header ends in 0x12, `low` is 0x3456789A and `high` is 0xAB. The
    // pieces are widened before they are shifted, or their bits would be lost.
    return GpuAddress{static_cast<uint8_t>(high)} << 40 | GpuAddress{kAddressByte4.get(header)} << 32 | low;
}

// Holds only 40 bits of the target: eight in the header and 32 in the second word. Bits 40 and up
// are dropped by to(), so target() gives the address back only if it lies below 2^40.
struct Link {
    static constexpr BitField<28> kCall{};

    uint32_t header = kBlock(Block::Link);
    uint32_t targetLow = 0;

    static constexpr Link to(GpuAddress target) {
        return {kBlock(Block::Link) | kAddressByte4.low(target >> 32), addressLow(target)};
    }
    /// Calls another control stream, which returns with kReturnWord.
    static constexpr Link call(GpuAddress target) { return {to(target).header | kCall(1), addressLow(target)}; }

    constexpr GpuAddress target() const { return GpuAddress{kAddressByte4.get(header)} << 32 | targetLow; }
};

struct BarrierWord {
    /// The effects of kAliasCaches, kFence and kCommandWrites are unknown. The driver sets kAliasCaches if resources
    /// share memory, and to wait for earlier encoders.
    static constexpr BitField<1, 4> kAliasCaches{};
    static constexpr BitField<5, 4> kFence{};
    static constexpr BitField<11> kCommandWrites{};
    static constexpr BitField<24> kWaitForGeometry{};
    static constexpr BitField<27> kReturn{};

    // Works out to 0x20000160. The words below build on this one, directly or through each other,
    // so a change here spreads to all of them.
    static constexpr uint32_t kAfterRatePatches = kBlock(Block::Barrier) | kFence(0xB);
    static constexpr uint32_t kAfterRanges = kAfterRatePatches | kWaitForGeometry(1);
    static constexpr uint32_t kBetweenGeometryStages = kAfterRanges | kCommandWrites(1);
    static constexpr uint32_t kQueueStages = kAfterRanges | kAliasCaches(0xF);
    static constexpr uint32_t kAliasedEncoderStages = kBetweenGeometryStages | kAliasCaches(0xF);
};

// A barrier with kReturn as its only flag, 0x28000000. It ends a stream that was entered through
// Link::call().
constexpr uint32_t kReturnWord = kBlock(Block::Barrier) | BarrierWord::kReturn(1);

/// The low bits of a state command's first word. They say which items follow, in this order.
enum StateItem : uint32_t {
    kRestartIndex = 1 << 0,
    kVertexProgram = 1 << 1,
    kOutputSizes = 1 << 2,
    kGeometryControl = 1 << 3,
    kTessellationControl = 1 << 4,
    kAmplification = 1 << 5,
    kVertexProgramAddress = 1 << 6,
    kTessellationScale = 1 << 7,
    kMeshPrograms = 1 << 8,
    kMeshProgramAddresses = 1 << 9,
    kObjectPayload = 1 << 10,
    kMeshOutputs = 1 << 11,
};
/// The number of words in each item, indexed by the item's bit.
constexpr std::array<uint32_t, 12> kStateItemWords{1, 3, 1, 1, 1, 1, 2, 1, 5, 4, 1, 4};

// A struct that starts with this header must hold the items in the order of their bits, each with
// the number of words in kStateItemWords. For kRestartIndex | kAmplification, two words follow:
// the restart index and then the count.
constexpr uint32_t stateHeader(uint32_t items) {
    return kBlock(Block::State) | items;
}

// The count is stored less one in three bits, so it must be 1 to 8. A count of 2 is stored as 1,
// and 0 would wrap round.
constexpr uint32_t amplificationField(uint32_t count) {
    return BitField<0, 3>{}(count - 1);
}

/// Precedes every indexed draw.
struct IndexState {
    uint32_t header = stateHeader(kRestartIndex);
    uint32_t restartIndex = UINT16_MAX;

    static constexpr IndexState make(NYQIndexType type, uint32_t restartIndex) {
        // A 16-bit index can't exceed 0xFFFF, so a larger restart index is lowered to that. With
        // 32-bit indices the value passes through unchanged.
        return {.restartIndex = type == NYQIndexType::UInt16 && restartIndex > UINT16_MAX ? UINT16_MAX : restartIndex};
    }
};

struct AmplificationState {
    uint32_t header = stateHeader(kAmplification);
    uint32_t countLessOne = 0;
};

struct VertexProgramAddressState {
    uint32_t header = stateHeader(kVertexProgramAddress);
    StageProgramWords program;
};

struct MeshProgramAddressState {
    uint32_t header = stateHeader(kMeshProgramAddresses);
    StageProgramWords object;
    StageProgramWords mesh;
};

struct TessellationSettings {
    static constexpr uint32_t kFractionalOddPartition = 2;

    uint32_t partitionMode = 0;
    uint32_t winding = 0;
    uint32_t maxFactor = 0;
    uint32_t patchType = 0;  ///< 0 for triangles, 1 for quads.
    uint32_t factorFormat = 0;
    uint32_t stepFunction = 0;
    bool programFlag = false;

    bool operator==(const TessellationSettings&) const = default;

    /// The size of one patch's tessellation factors, or 0 for an unknown type of patch.
    constexpr uint32_t factorRecordBytes() const {
        // Triangles have three edge factors and one inside factor, quads four and two. With 2-byte
        // factors that makes 8 and 12 bytes a patch, with 4-byte factors 16 and 24.
        const uint32_t factors = patchType == 0 ? 4 : patchType == 1 ? 6 : 0;
        return factors * (factorFormat == 0 ? 2 : 4);
    }
};

struct TessellationState {
    static constexpr BitField<16> kProgramFlag{};
    static constexpr BitField<17, 2> kStepFunction{};
    static constexpr BitField<19> kFactorFormat{};
    static constexpr BitField<20> kPatchType{};
    static constexpr BitField<21> kEnable{};
    static constexpr BitField<23, 6> kMaxFactorLessOne{};
    static constexpr BitField<29> kWinding{};
    static constexpr BitField<30, 2> kPartitionMode{};
    static constexpr uint16_t kUnitScale = 0x3C00;

    uint32_t header = stateHeader(kTessellationControl | kTessellationScale);
    uint32_t control = 0;
    uint32_t factorScale = kUnitScale;  ///< A half-precision number.

    static constexpr TessellationState make(const TessellationSettings& settings, uint16_t scale = kUnitScale) {
        // The maximum factor is stored less one, and less one more for the fractional odd
        // partition: 64 becomes 63, or 62 if `odd` is true. So `maxFactor` must be at least 1, or
        // 2 if `odd` is true, for the subtraction not to wrap.
        const bool odd = settings.partitionMode == TessellationSettings::kFractionalOddPartition;
        return {.control = kPartitionMode(settings.partitionMode) | kWinding(settings.winding) |
                           kMaxFactorLessOne(settings.maxFactor - 1 - odd) | kEnable(1) |
                           kPatchType(settings.patchType) | kFactorFormat(settings.factorFormat) |
                           kStepFunction(settings.stepFunction) | kProgramFlag(settings.programFlag),
                .factorScale = scale};
    }
};

/// Sets up the object program and the mesh program.
struct GeometryState {
    static constexpr BitField<5> kRasterizationDisabled{};  ///< A field of `control`.
    static constexpr BitField<0, 7> kPayloadKiB{};          ///< A field of `payload`.

    // These items take 13 words: one each for output sizes, control, amplification and payload,
    // five for the programs with `sizes`, and four from `primitives` on. The fields must stay in
    // this order.
    uint32_t header =
        stateHeader(kOutputSizes | kGeometryControl | kAmplification | kMeshPrograms | kObjectPayload | kMeshOutputs);
    uint32_t outputSizes = 0;
    uint32_t control = 0;
    uint32_t amplification = 0;
    uint32_t sizes = 0;
    StageProgramWords objectProgram;
    StageProgramWords meshProgram;
    uint32_t payload = 0;
    uint32_t primitives = 0;
    uint32_t threads = 0;
    uint32_t primitiveWords = 0;
    uint32_t memory = 0;

    /// The caller must then set the programs' addresses, the amplification count and the threadgroup size.
    static constexpr GeometryState make(const ObjectStageWords& object, const MeshStageWords& mesh, bool rasterizes,
                                        uint32_t payloadBytes) {
        // The two stages share the word `sizes`, and each supplies just the bits under its own
        // kIprWords mask. The payload is rounded up to whole KiB, so 1024 bytes give 1 and 1025
        // give 2; seven bits allow up to 127. Without a payload the object stage's word is kept as
        // it is.
        return {
            .outputSizes = mesh.outputSizes,
            .control = kRasterizationDisabled.with(mesh.control | MeshStageWords::kAlwaysSet(1), !rasterizes),
            .sizes = static_cast<uint32_t>((mesh.sizes & MeshStageWords::kIprWords.mask) |
                                           (object.sizes & ObjectStageWords::kIprWords.mask)),
            .objectProgram = object.program,
            .meshProgram = mesh.program,
            .payload = payloadBytes ? kPayloadKiB.with(object.payload, (payloadBytes + 1023) / 1024) : object.payload,
            .primitives = mesh.primitives,
            .primitiveWords = mesh.primitiveWords,
            .memory = mesh.memory};
    }
};
static_assert(sizeof(GeometryState) == 56 && offsetof(GeometryState, threads) == 44);

enum class Primitive : uint32_t {
    Point = 0,
    Line = 1,
    LineStrip = 3,
    LineLoop = 5,
    Triangle = 6,
    TriangleStrip = 9,
    TriangleFan = 11,
    Patch = 12,
    TileDispatch = 13,
    Quad = 14,
    QuadStrip = 15,
};

// Indexed by NYQPrimitiveType, so the entries must keep that enumeration's order. It isn't the
// order of the codes: the line loop stands after both triangle types.
inline constexpr Primitive kPrimitiveOfType[] = {
    Primitive::Point,    Primitive::Line,        Primitive::LineStrip, Primitive::Triangle, Primitive::TriangleStrip,
    Primitive::LineLoop, Primitive::TriangleFan, Primitive::Quad,      Primitive::QuadStrip};

/// Unknown types are drawn as points.
constexpr Primitive primitiveOf(NYQPrimitiveType type) {
    return type <= NYQPrimitiveType::QuadStrip ? kPrimitiveOfType[toUnderlying(type)] : Primitive::Point;
}

constexpr uint32_t primitiveCount(NYQPrimitiveType type, uint32_t vertices) {
    switch (type) {
        using enum NYQPrimitiveType;
        case Triangle: return vertices / 3;
        case Line: return vertices / 2;
        // The lower limit keeps an empty draw from wrapping below zero: 0 vertices give 0 lines,
        // and 4 give 3.
        case LineStrip: return std::max(vertices, 1u) - 1;
        case TriangleStrip:
        case TriangleFan: return std::max(vertices, 2u) - 2;
        case Quad: return vertices / 4;
        // Each pair of vertices after the first adds a quad, so 6 vertices make 2, and an odd last
        // vertex is ignored.
        case QuadStrip: return std::max(vertices, 2u) / 2 - 1;
        // Right for points, and for line loops too, where the closing line makes up for the first
        // vertex.
        default: return vertices;
    }
}

constexpr bool isStrip(NYQPrimitiveType type) {
    using enum NYQPrimitiveType;
    return type == LineStrip || type == TriangleStrip || type == QuadStrip;
}

struct DrawWord {
    static constexpr BitField<8, 4> kPrimitive{};
    static constexpr BitField<16> kRestartEnable{};
    static constexpr BitField<17, 3> kIndexSize{};  ///< The binary logarithm of the index size in bytes.
    static constexpr BitField<20> kHasIndexBound{};
    static constexpr BitField<21> kHasIndices{};
    /// One bit each for whether the draw has a first vertex, an instance count and a vertex count.
    static constexpr BitField<22, 3> kHasCounts{};
    static constexpr BitField<25> kMeshIndirect{};
    static constexpr BitField<26> kIndirect{};
    static constexpr BitField<28> kMesh{};

    // A direct draw has all three counts, hence the 7, and starts as 0x61C00000. The indirect form
    // leaves these bits clear, as an address follows in place of the counts.
    static constexpr uint32_t kDirectForm = kBlock(Block::Draw) | kHasCounts(7);
    static constexpr uint32_t kIndirectForm = kBlock(Block::Draw) | kIndirect(1);

    static constexpr uint32_t plain(uint32_t form, Primitive primitive) {
        // The index size is set to 2 even though the draw has no indices. A direct draw of
        // triangles gets 0x61C40600.
        return form | kIndexSize(2) | kPrimitive(primitive);
    }
};

struct IndirectAddress {
    uint32_t high = 0;
    uint32_t low = 0;

    static constexpr IndirectAddress of(GpuAddress address) {
        // Keeps 48 bits of the address and clears the lowest two, so the arguments must lie on a
        // multiple of 4 bytes; otherwise the command would point up to 3 bytes before them.
        return {BitField<32, 16>::get(address), addressLow(address) & ~3u};
    }
    constexpr GpuAddress address() const { return GpuAddress{high} << 32 | low; }
};

struct Indices {
    NYQIndexType type = NYQIndexType::UInt16;
    GpuAddress address = 0;
    uint32_t bound = 0;  ///< How many 32-bit words of indices may be read, minus one. UINT32_MAX means no limit.
    bool restartEnabled = false;

    // Rounds up to whole words: 6 bytes take two words, so the bound is 1. This assumes indices
    // that start on a word boundary; boundAt() allows for others.
    static constexpr uint32_t boundOfLength(uint32_t bytes) { return ((bytes + 3) >> 2) - 1; }
    static constexpr uint32_t boundAt(GpuAddress address, uint64_t bytes) {
        // The word with the first index counts in full: from an address that ends in 2, 8 bytes
        // touch three words, so the bound is 2, where boundOfLength(8) gives 1. Zero bytes need
        // their own case, as the formula would give 0 at such an address.
        return bytes == 0 ? UINT32_MAX : saturate<uint32_t>((((address & 3) + bytes + 3) >> 2) - 1);
    }
    static constexpr uint32_t boundInBuffer(uint64_t bufferLength, uint64_t offset) {
        // Rounded down so that the bound covers the whole word in which the first index lies. With
        // a length of 100 and an offset of 6 the start is 4, which leaves 24 words and a bound of
        // 23.
        const uint64_t start = offset & ~uint64_t{3};
        return bufferLength > start ? saturate<uint32_t>(((bufferLength - start + 3) >> 2) - 1) : UINT32_MAX;
    }

    constexpr uint32_t header(uint32_t form, Primitive primitive) const {
        // Both kinds of indexed draw send a bound, even if it means no limit. Only byte 4 of the
        // address fits in here, so the caller must store the low word and byte 5 itself.
        return form | DrawWord::kHasIndices(1) | DrawWord::kHasIndexBound(1) |
               DrawWord::kIndexSize(toUnderlying(type) + 1) | DrawWord::kRestartEnable(restartEnabled) |
               DrawWord::kPrimitive(primitive) | kAddressByte4.low(address >> 32);
    }
};

struct Draw {
    uint32_t header;
    uint32_t vertexCount;
    uint32_t instanceCount;
    uint32_t vertexStart;

    static constexpr Draw make(Primitive primitive, uint32_t vertexCount, uint32_t instanceCount = 1,
                               uint32_t vertexStart = 0) {
        return {DrawWord::plain(DrawWord::kDirectForm, primitive), vertexCount, instanceCount, vertexStart};
    }
};

struct IndirectDraw {
    uint32_t header;
    IndirectAddress arguments;

    static constexpr IndirectDraw make(Primitive primitive, GpuAddress arguments) {
        return {DrawWord::plain(DrawWord::kIndirectForm, primitive), IndirectAddress::of(arguments)};
    }
};

// The index address is spread over three words: byte 4 in the header, the low 32 bits after it and
// byte 5 at the end. addressInDraw() joins them again.
struct IndexedDraw {
    uint32_t header;
    uint32_t indicesLow;
    uint32_t indexCount;
    uint32_t instanceCount;
    uint32_t baseVertex;
    uint32_t indexBound;
    uint32_t indicesHigh;

    static constexpr IndexedDraw make(Primitive primitive, const Indices& indices, uint32_t indexCount,
                                      uint32_t instanceCount = 1, uint32_t baseVertex = 0) {
        return {indices.header(DrawWord::kDirectForm, primitive),
                addressLow(indices.address),
                indexCount,
                instanceCount,
                baseVertex,
                indices.bound,
                addressByte5(indices.address)};
    }
};

struct IndexedIndirectDraw {
    uint32_t header;
    uint32_t indicesLow;
    IndirectAddress arguments;
    uint32_t indexBound;
    uint32_t indicesHigh;

    static constexpr IndexedIndirectDraw make(Primitive primitive, const Indices& indices, GpuAddress arguments) {
        return {indices.header(DrawWord::kIndirectForm, primitive), addressLow(indices.address),
                IndirectAddress::of(arguments), indices.bound, addressByte5(indices.address)};
    }
};

using Extent = std::array<uint32_t, 3>;

constexpr Primitive meshPrimitiveOf(NYQPrimitiveType topology) {
    return topology == NYQPrimitiveType::Line || topology == NYQPrimitiveType::Triangle ? primitiveOf(topology)
                                                                                        : Primitive::Point;
}

struct MeshDraw {
    static constexpr uint32_t kForm = kBlock(Block::Draw) | DrawWord::kMesh(1);

    uint32_t header;
    Extent objectThreads;
    Extent objectThreadgroupSize;

    static constexpr MeshDraw make(Primitive primitive, const Extent& threads, const Extent& threadgroupSize) {
        return {kForm | DrawWord::kPrimitive(primitive), threads, threadgroupSize};
    }
};

struct IndirectMeshDraw {
    // Mesh draws have their own bit for this and leave DrawWord::kIndirect clear. The threadgroup
    // size stays in the command, while `arguments` takes the place of the thread counts.
    static constexpr uint32_t kForm = MeshDraw::kForm | DrawWord::kMeshIndirect(1);

    uint32_t header;
    IndirectAddress arguments;
    Extent objectThreadgroupSize;

    static constexpr IndirectMeshDraw make(Primitive primitive, GpuAddress arguments, const Extent& threadgroupSize) {
        return {kForm | DrawWord::kPrimitive(primitive), IndirectAddress::of(arguments), threadgroupSize};
    }
};

/// The tessellation factors of a patch draw.
struct Factors {
    static constexpr BitField<0, 19> kInstanceStrideDiv4{};
    static constexpr uint32_t kMaxInstanceStride = 4 * kInstanceStrideDiv4.max;

    GpuAddress address = 0;
    uint32_t words = 0;  ///< The size of the application's factor buffer in 32-bit words.
    uint32_t instanceStride = 0;

    // The field counts in units of 4 bytes, so the stride has to be a multiple of 4, or its lowest
    // bits are lost, and at most kMaxInstanceStride, which is 2097148.
    constexpr uint32_t strideWord() const { return kInstanceStrideDiv4(instanceStride >> 2); }
    bool operator==(const Factors&) const = default;
};

struct PatchDraw {
    // The top three bits are already 5, the value of Block::PatchDraw, so kBlock isn't added.
    static constexpr uint32_t kForm = 0xB2F00000 | DrawWord::kPrimitive(Primitive::Patch);

    uint32_t header;
    uint32_t factorsLow;
    uint32_t patchCount;
    uint32_t instanceCount;
    uint32_t patchStart;
    uint32_t baseInstance;
    uint32_t instanceStride;
    // The number of factor words less one, so Factors::words must be at least 1; 0 would wrap to
    // UINT32_MAX.
    uint32_t factorBound;
    uint32_t factorsHigh;

    static constexpr PatchDraw make(const Factors& factors, const NYQDrawPatchIndirectArguments& patches) {
        return {kForm | kAddressByte4.low(factors.address >> 32),
                addressLow(factors.address),
                patches.patchCount,
                patches.instanceCount,
                patches.patchStart,
                patches.baseInstance,
                factors.strideWord(),
                factors.words - 1,
                addressByte5(factors.address)};
    }
};

struct IndirectPatchDraw {
    static constexpr uint32_t kForm = 0xB4300000 | DrawWord::kPrimitive(Primitive::Patch);

    uint32_t header;
    uint32_t factorsLow;
    IndirectAddress arguments;
    uint32_t instanceStride;
    uint32_t factorBound;
    uint32_t factorsHigh;

    static constexpr IndirectPatchDraw make(const Factors& factors, GpuAddress arguments) {
        return {kForm | kAddressByte4.low(factors.address >> 32),
                addressLow(factors.address),
                IndirectAddress::of(arguments),
                factors.strideWord(),
                factors.words - 1,
                addressByte5(factors.address)};
    }
};

// The structs mirror the words of the stream, so they must have no padding. The indirect command
// buffer's layout reserves space for the direct draws by these sizes, so a longer command needs a
// larger block there.
static_assert(sizeof(Draw) == 16 && sizeof(IndirectDraw) == 12);
static_assert(sizeof(IndexedDraw) == 28 && sizeof(IndexedIndirectDraw) == 24);
static_assert(sizeof(MeshDraw) == 28 && sizeof(IndirectMeshDraw) == 24);
static_assert(sizeof(PatchDraw) == 36 && sizeof(IndirectPatchDraw) == 28);

}  // namespace ZQV::VDM
