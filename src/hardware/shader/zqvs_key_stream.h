// The format of a program key in a compile request. It begins with a 32-bit word that gives the kind of program.
// Records follow, and then a 32-bit end word. A record is a 32-bit header and a payload, padded with zeros to a
// multiple of 8 bytes.
#pragma once

#include <cstddef>
#include <cstdint>

namespace ZQV {

enum class _ZQKStreamToken : uint8_t {
    // Kinds of program. A program key begins with one of these.
    Vertex = 3,
    Fragment = 4,
    Tile = 5,
    Compute = 6,
    UserIntersection = 7,
    DynamicLibrary = 8,
    Object = 9,
    Mesh = 10,
    BackgroundObject = 13,
    BlitFragment = 14,
    BlitVertex = 15,
    BlitCompute = 16,
    BlitSparse = 17,
    BlitFastClear = 18,
    EndOfTile = 19,
    RenderPatchExecution = 20,
    RenderRangeExecution = 21,
    ComputeRangeExecution = 22,  // Assumed: this and the next may be exchanged.
    ComputePatchExecution = 23,
    BVHBuilder = 24,
    TileDispatchVertex = 25,
    PassthroughObject = 26,
    ClearVisibilityVertex = 28,
    PassthroughVertex = 29,
    ThreadgroupSizeOptimization = 40,
    ComputeProgressMarker = 41,
    ComputeControlFlowPredicate = 42,
    DummyFeedbackFragment = 50,
    DriverIntersection = 52,
    RateMapPatchVertex = 94,
    BlitVertexFastClear = 95,
    StatelessPSODynamicLibrary = 98,
    UberBlit = 101,
    TensorBlit = 103,
    TessellationObject = 104,
    DriverIFBEmulation = 107,

    // Kinds of record in a program key.
    VertexState = 60,
    ObjectState = 61,
    MeshState = 62,
    FragmentState = 63,
    DrawBufferState = 66,
    TileState = 67,
    BackgroundObjectConfig = 68,
    EndOfTileConfig = 69,
    BlitFragmentConfig = 70,
    BlitVertexConfig = 71,
    BlitComputeConfig = 72,
    BlitSparseConfig = 73,
    FastClearConfig = 74,
    VaryingSemantics = 75,
    VaryingTypes = 76,
    ComputeState = 78,
    DynamicLibraryConfig = 79,
    DriverIntersectionConfig = 83,
    UserIntersectionConfig = 84,
    BVHBuilderConfig = 85,
    ControlFlowPredicateConfig = 86,
    TileDispatchVertexConfig = 87,
    PassthroughObjectConfig = 88,
    End = 96,
    StatelessPSOConfig = 99,
    UberBlitConfig = 100,
    TensorBlitConfig = 102,
    TessellationObjectConfig = 105,
    IFBEmulationConfig = 108,
};

/// A word that begins a program key, begins one of the key's records or, if `streamWords` is 0, ends the key.
struct KeyStreamHeader {
    _ZQKStreamToken token : 8;
    uint32_t streamWords : 24;  ///< The distance from the program key's start to this record's end.
};
static_assert(sizeof(KeyStreamHeader) == 4);

/// The size of a record in words, including its header.
constexpr size_t keyRecordWords(size_t payloadBytes) {
    return 2 * ((sizeof(KeyStreamHeader) + payloadBytes + 7) / 8);
}

}  // namespace ZQV
