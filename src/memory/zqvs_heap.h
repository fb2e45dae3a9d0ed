// The driver's own heaps, which hold machine code, state-load programs and small records. A heap carves blocks out of
// large GPU buffers, its chunks. Threads that allocate at the same time use different chunks.
#pragma once

#include "memory/zqvs_atomic_version.h"
#include "platform/system/lock.h"
#include "platform/travik/resources/buffer.h"
#include "support/zqvs_base.h"

#include <list>
#include <map>
#include <span>

namespace ZQV {

struct HeapConfig {
    /// `args.size` is the first chunk's size. If it is 0, each chunk is made for one request, and usually freed with
    /// its block.
    TravikResourceArgs args;
    uint64_t guardSize = 0;     ///< Bytes at the end of a chunk that are never handed out: the GPU prefetches code.
    uint64_t headerSize = 0;    ///< Bytes for bookkeeping before each address handed out. 0 stands for the least, 32.
    bool inlineHeaders = true;  ///< Whether blocks begin with their bookkeeping. If not, the heap never writes to them.
    AtomicVersion* version = nullptr;  ///< Rises with each new chunk. Null if no PoolSnapshot lists the chunks.
};

class Heap {
    struct Block;
    struct OutOfLineBlock;
    struct Chunk;
    struct Part;

public:
    class Allocation;

    Heap(TravikDevice& device, const HeapConfig& config);
    ~Heap();

    /// Without memory for another chunk, the process ends.
    Allocation allocateImpl(uint64_t size);
    /// Releases the chunks that hold no allocation.
    void shrink();

    size_t liveBlockCount();
    /// Calls `visit` with the buffer of each chunk, oldest first. `visit` must not call the heap's functions.
    void forEachChunk(sys::FunctionRef<void(TravikNyxelResource&)> visit);

private:
    struct Place {
        Chunk* chunk = nullptr;
        Block* block = nullptr;
    };

    void deallocateImpl(Chunk& chunk, Block* block);
    Block* makeBlock(std::byte* start, uint64_t size);
    std::byte* startOf(Block* block) const;
    /// Shortens the block to `size` bytes, and frees the rest.
    void split(Chunk& chunk, Block* block, uint64_t size);
    /// Merges `next`, which follows the block, into it.
    void join(Block* block, Block* next);
    /// Returns a part of the heap, locked. Waits for other threads only if they have locked every part.
    Part& takePart();
    /// Returns nothing if no chunk of the part has room.
    Place takeBlock(Part& part, uint64_t blockSize);
    /// Returns the new chunk, which is one free block. Ends the process if there is no memory for it.
    Place addChunk(Part& part, uint64_t blockSize);
    static void addFree(Chunk& chunk, Block* block);
    static void noteLargest(Chunk& chunk, unsigned sizeClass);
    /// Call this when `chunk` becomes empty. Returns a chunk to free, if any: one small chunk is kept for reuse.
    static Chunk* unneeded(Chunk& chunk);
    /// Frees a chunk's GPU buffer and the bookkeeping of its blocks. No other thread may still find the chunk.
    void release(Chunk& unused);
    void disposeOfRecords(Chunk& chunk);

    /// Some of the heap's chunks, with a lock. A thread changes to another part when it finds its own locked.
    struct alignas(64) Part {
        sys::UnfairLock lock;
        /// Keyed by the size class of a chunk's largest free block. A key may be too high until a search corrects it.
        std::multimap<unsigned, std::unique_ptr<Chunk>> chunks;
        Chunk* kept = nullptr;   ///< The last small chunk that became all free. It may be in use again.
        uint64_t chunkSize = 0;  ///< The size of the last chunk that was not made for a large request.
        size_t liveBlocks = 0;
    };
    /// Takes a block from the first chunk with room, from `next` on. Returns nothing if there is none.
    static Place searchChunks(Part& part, decltype(Part::chunks)::iterator next, uint64_t blockSize);

    TravikDevice& device_;
    HeapConfig config_;
    std::array<Part, 8> parts_;
    std::array<std::atomic<uint8_t>, 32> partOfThread_{};

    sys::ReadMostlyLock buffersLock_;            ///< Guards `buffers_`. Lock order: Part::lock, then this.
    std::list<Ref<TravikNyxelBuffer>> buffers_;  ///< The chunks of all parts, oldest first.
};

/// Owns a block of a heap and gives it back on destruction. Default-constructed, it holds none.
class Heap::Allocation {
public:
    Allocation() = default;
    Allocation(Allocation&& other) noexcept : state_(std::exchange(other.state_, {})) {}
    Allocation& operator=(Allocation other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~Allocation();

    explicit operator bool() const { return state_.heap != nullptr; }
    GpuAddress gpuAddress() const { return state_.gpuAddress; }
    template <class T = std::byte>
    T* cpuAddress() const {
        return reinterpret_cast<T*>(state_.cpuAddress);
    }
    /// The size that was requested.
    uint64_t size() const { return state_.size; }
    std::span<std::byte> bytes() const { return {state_.cpuAddress, state_.size}; }
    /// The chunk's buffer, which must be resident while a command uses the block.
    TravikNyxelResource* resource() const { return state_.resource; }
    Heap* heap() const { return state_.heap; }

    /// Refers to the same block without owning it. This allocation must outlive the result.
    Allocation borrow() const {
        Allocation borrower;
        borrower.state_ = state_;
        borrower.state_.block = nullptr;
        return borrower;
    }

private:
    friend class Heap;

    struct State {
        GpuAddress gpuAddress;
        std::byte* cpuAddress;
        uint64_t size;
        TravikNyxelResource* resource;
        Heap* heap;
        Chunk* chunk;
        Block* block;
    } state_{};
};

using HeapAllocation = Heap::Allocation;

constexpr TravikResourceArgs intersectionTableArgs(uint64_t size) {
    return TravikResourceArgs::linear(size, 0x58000000);
}

struct HeapSet {
    /// GPU programs see memory below 2^32, such as the heap `indirectCode`, at a second address: the first plus this.
    static constexpr GpuAddress kApertureOffset = uint64_t{1} << 36;

    HeapSet(TravikDevice& device, AtomicVersion& version);

    Heap& dataFor(bool indirectCommands) { return indirectCommands ? indirectGeneric : generic; }
    Heap& codeFor(bool indirectCommands) { return indirectCommands ? indirectCode : code; }
    /// Frees the unused chunks of each heap but `intersectionFunctionTables`, which frees a chunk with its last block.
    void shrink();
    size_t liveBlockCount();

    Heap generic;
    Heap code;
    Heap indirectGeneric;
    Heap indirectCode;
    Heap intersectionFunctionTables;
};

}  // namespace ZQV
