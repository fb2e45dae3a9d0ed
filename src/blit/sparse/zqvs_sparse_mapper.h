// Maps, unmaps and moves tiles of sparse textures, and reads their access counters. GPU programs do this work in the
// textures' page tables. Requests of one kind that don't overlap are gathered into a single dispatch.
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

/// An application's request to map, unmap or move tiles, or to read or reset their access counters.
struct SparseRequest {
    /// Where the request's region begins in a texture.
    struct Place {
        const NYQTexture* texture = nullptr;
        NYQOrigin origin{};  ///< In sparse tiles.
        uint64_t level = 0;
        uint64_t slice = 0;

        const Texture& impl() const { return ZQVQ7TFamilyTexture::implOf(*texture); }
    };

    static SparseRequest update(const NYQTexture& texture, eZQVSparseTextureMappingMode mode, const NYQRegion& region,
                                uint64_t level, uint64_t slice) {
        return {.source = {&texture, region.origin, level, slice}, .size = region.size, .mode = mode};
    }
    /// Returns a copy that maps the heap's pages from `firstPage` on. A request to unmap needs no heap.
    SparseRequest placedIn(NYQHeap* heap, uint64_t firstPage) const;

    eZQVSparseTextureDispatchType type() const;

    Place source;
    NYQSize size{};
    eZQVSparseTextureMappingMode mode = eZQVSparseTextureMappingMode::Map;
    Place destination{};  ///< The target of a move. Without a texture, the request is not a move.
    bool resetCounters = false;
    BufferPosition counters{};
    /// Whether the application chooses the heap's pages, and not the GPU. Placed requests are never batched.
    bool isPlaced = false;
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
    // For the NYQ4 interface, where the application always chooses the heap's pages.
    void updatePlaced(const NYQTexture& texture, NYQHeap* heap, Updates operations);
    void copyPlaced(const NYQTexture& source, const NYQTexture& destination, Copies operations);

    void dispatchCoalescedSparseTextureShaderBatch();
    /// Call this before each blit of textures, so that the blit sees earlier changes to sparse mappings.
    void setupSparseStateForCompute(bool touchesSparseTexture);
    void willEndPass();
    bool hasDispatched() const { return hasDispatched_; }

private:
    /// The part of a request that concerns one level of one slice.
    struct Piece {
        SparseRequest::Place source;
        SparseRequest::Place destination;
        NYQSize size;
        uint32_t depthIndex = 0;
        bool isTailFollowUp = false;
        uint64_t firstPage = 0;   ///< How many pages the request's earlier pieces have mapped.
        bool onlyCounts = false;  ///< Whether to only count the tiles, and encode nothing.
    };

    using Record = PoolRecord<ZQVSparseTextureConstInputs>;
    using Type = eZQVSparseTextureDispatchType;

    struct SparseRangeTracker {
        RangeTree<32> counters;
        RangeTree<32> pageEntries;
    };

    /// Requests that a single dispatch handles. The GPU program reads them as an array.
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

    static ZQVSparseTextureConstInputs describeTiles(const SparseRequest& request, const Piece& piece,
                                                     const SparseRequest::Place& place);
    static GpuAddress auxiliaryAddressOf(const SparseRequest& request, const Piece& piece, uint32_t tileCount);

    // These functions return how many heap pages an `isPlaced` request maps or, with Piece::onlyCounts, how many tiles
    // the request covers.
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

    void enqueue(Type type, const BlitComputeProgramVariant& program, ZQVSparseTextureConstInputs& inputs,
                 const ZQVSparseTextureConstInputs& target);
    void startSparseTextureCoalescedDispatch(Type type, const BlitComputeProgramVariant& program);
    bool mayJoin(Type type, const ZQVSparseTextureConstInputs& inputs) const;
    bool claimRanges(const ZQVSparseTextureConstInputs& inputs, const ZQVSparseTextureConstInputs& target);

    BlitDispatchContext& commands_;
    Batch batch_;
    Pooled<SparseRangeTracker> sparseRangeTracker_;
    bool sparseStateActive_ = false;  ///< Whether the open pass has touched a sparse texture.
    bool sparseWordPending_ = false;  ///< Whether mappings have changed that later work doesn't see yet.
    bool hasDispatched_ = false;
};

}  // namespace ZQV
