// Has the GPU rewrite the page tables of sparse textures: mapping, unmapping and moving tiles, and reading their access
// counters. Requests of one kind that cannot disturb one another are gathered into a single dispatch.
#pragma once

#include "blit/zqvs_blit_types.h"
#include "hardware/blit/zqvs_blit_programs.h"
#include "memory/zqvs_pooled_allocator.h"

#include <nyxel/blit_encoder.h>
#include <nyxel/command_queue4.h>

namespace ZQV {

class BlitComputeProgramVariant;
class BlitDispatchContext;

using eZQVSparseTextureMappingMode = NYQSparseTextureMappingMode;

enum class eZQVSparseTextureDispatchType : uint32_t { None, AccessCounters, Map, Unmap, Move };

/// As an application makes it.
struct SparseRequest {
    /// One side of it.
    struct Place {
        const NYQTexture* texture = nullptr;
        NYQOrigin origin{};  ///< In tiles.
        uint64_t level = 0;
        uint64_t slice = 0;

        const Texture& impl() const { return ZQVQ7TFamilyTexture::implOf(*texture); }
    };

    static SparseRequest update(const NYQTexture& texture, eZQVSparseTextureMappingMode mode, const NYQRegion& region,
                                uint64_t level, uint64_t slice) {
        return {.source = {&texture, region.origin, level, slice}, .size = region.size, .mode = mode};
    }
    /// Makes it a request for the heap's pages from `firstPage` on. The heap is needed only to map.
    SparseRequest placedIn(NYQHeap* heap, uint64_t firstPage) const;

    eZQVSparseTextureDispatchType type() const;

    Place source;
    NYQSize size{};
    eZQVSparseTextureMappingMode mode = eZQVSparseTextureMappingMode::Map;
    Place destination{};  ///< With a texture, the request is a move.
    bool resetCounters = false;
    BufferPosition counters{};
    /// The application chooses the pages, instead of the heap's queue. Such a request is never gathered.
    bool isPlaced = false;
    // What a placed map takes its pages from.
    NYQHeap* heap = nullptr;
    uint64_t firstHeapPage = 0;
};

class SparseMapper {
public:
    using Updates = std::span<const NYQ4UpdateSparseTextureMappingOperation>;
    using Copies = std::span<const NYQ4CopySparseTextureMappingOperation>;

    explicit SparseMapper(BlitDispatchContext& commands) : commands_(commands) {}

    void sparseTexture(const SparseRequest& request);
    void sparseTextureIndirect(const NYQTexture& texture, BufferPosition arguments, eZQVSparseTextureMappingMode mode);
    // The newer interface's requests, which are always placed.
    void updatePlaced(const NYQTexture& texture, NYQHeap* heap, Updates operations);
    void copyPlaced(const NYQTexture& source, const NYQTexture& destination, Copies operations);

    void dispatchCoalescedSparseTextureShaderBatch();
    /// Before a blit of textures: makes it see the mappings that were changed before it.
    void setupSparseStateForCompute(bool touchesSparseTexture);
    void willEndPass();
    bool hasDispatched() const { return hasDispatched_; }

private:
    /// What a request asks of one level of one slice.
    struct Piece {
        SparseRequest::Place source;
        SparseRequest::Place destination;
        NYQSize size;
        uint32_t depthIndex = 0;
        bool isTailFollowUp = false;
        uint64_t firstPage = 0;   ///< The pages that the request has mapped before it.
        bool onlyCounts = false;  ///< Nothing is encoded.
    };

    using Record = PoolRecord<ZQVSparseTextureConstInputs>;
    using Type = eZQVSparseTextureDispatchType;

    struct SparseRangeTracker {
        RangeTree<32> counters;
        RangeTree<32> pageEntries;
    };

    /// Its records follow one another in memory.
    struct Batch {
        const BlitComputeProgramVariant* program = nullptr;  ///< Null while no batch is open.
        Type type = Type::None;
        Record first{};
        GpuAddress heapQueue = 0;
        uint32_t count = 0;
        BlockSize extent{};
        PoolRecord<uint32_t> countSlot{};
        PoolRecord<SparseTileTotal> tileTotal{};
    };

    // zqvs_sparse_requests.cpp

    static ZQVSparseTextureConstInputs describeTiles(const SparseRequest& request, const Piece& piece,
                                                     const SparseRequest::Place& place);
    static GpuAddress auxiliaryAddressOf(const SparseRequest& request, const Piece& piece, uint32_t tileCount);

    // These return the pages that a placed map takes from its heap.
    uint64_t issueLevel(const SparseRequest& request, Piece piece, bool wholeDepth);
    uint64_t issuePlacedTail(const SparseRequest& request, const Piece& piece);
    uint64_t sparseTextureImpl(const SparseRequest& request, const Piece& piece);

    void issuePlacedPages(const SparseRequest& request, Piece piece, uint64_t first, uint64_t count);
    void bindSparseTexturePerSubDispatchResources(const SparseRequest& request);
    void dispatchPlaced(const SparseRequest& request, const Piece& piece, const BlitComputeProgramVariant& program,
                        ZQVSparseTextureConstInputs& inputs, const ZQVSparseTextureConstInputs& target);
    void moveCompressionMetadata(const SparseRequest& request, const Piece& piece);
    void moveHeaders(const SparseRequest& request, const Piece& piece, const Subresource& toLevel,
                     const Subresource& fromLevel);

    // zqvs_sparse_batch.cpp

    void enqueue(Type type, const BlitComputeProgramVariant& program, ZQVSparseTextureConstInputs& inputs,
                 const ZQVSparseTextureConstInputs& target);
    void startSparseTextureCoalescedDispatch(Type type, const BlitComputeProgramVariant& program);
    bool mayJoin(Type type, const ZQVSparseTextureConstInputs& inputs) const;
    bool claimRanges(const ZQVSparseTextureConstInputs& inputs, const ZQVSparseTextureConstInputs& target);

    BlitDispatchContext& commands_;
    Batch batch_;
    Pooled<SparseRangeTracker> sparseRangeTracker_;
    bool sparseStateActive_ = false;  ///< The pass has touched a sparse texture.
    bool sparseWordPending_ = false;  ///< It has changed mappings, which later work does not see yet.
    bool hasDispatched_ = false;
};

}  // namespace ZQV
