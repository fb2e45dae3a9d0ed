// The driver's own heaps, which hold machine code, state-load programs and small records. A heap carves blocks out of
// large GPU buffers, its chunks. Freed blocks are kept by size, and joined with those that they touch, so that a
// program which goes on replacing its blocks needs no more chunks; a chunk goes back when it is all free. A block is
// found in the same time however many chunks there are. Threads that allocate at the same time do so from chunks of
// their own.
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
    /// Its size is that of the first chunk. With 0, a request for which no chunk has room gets one to fit. Such a chunk
    /// goes back with the last block in it, but for a small one that is kept for the next request.
    TravikResourceArgs args;
    uint64_t guardSize = 0;     ///< Bytes at the end of a chunk that are never handed out: code is fetched ahead.
    uint64_t headerSize = 0;    ///< Bytes in front of every address handed out; 0 stands for 32.
    bool inlineHeaders = true;  ///< Whether the heap keeps its bookkeeping there, or never writes to its chunks.
    AtomicVersion* version = nullptr;  ///< Of the snapshots that show the chunks, if any do.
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
    /// Calls `visit` with the buffer of each chunk, oldest first. It must not call back into the heap.
    void forEachChunk(sys::FunctionRef<void(TravikNyxelResource&)> visit);

private:
    struct Place {
        Chunk* chunk = nullptr;
        Block* block = nullptr;
    };

    void deallocateImpl(Chunk& chunk, Block* block);
    Block* makeBlock(std::byte* start, uint64_t size);
    std::byte* startOf(Block* block) const;
    /// Leaves the block `size` bytes, and the rest free.
    void split(Chunk& chunk, Block* block, uint64_t size);
    /// Gives the block the next one's bytes.
    void join(Block* block, Block* next);
    /// Locked for the caller.
    Part& takePart();
    /// Nothing when no chunk of the part has room.
    Place takeBlock(Part& part, uint64_t blockSize);
    /// The place is the whole chunk.
    Place addChunk(Part& part, uint64_t blockSize);
    static void addFree(Chunk& chunk, Block* block);
    static void noteLargest(Chunk& chunk, unsigned sizeClass);
    /// The chunk that goes now that this one is all free, if any does. Only for chunks that were made to fit.
    static Chunk* unneeded(Chunk& chunk);
    /// For a chunk that no part has any more.
    void release(Chunk& unused);
    void disposeOfRecords(Chunk& chunk);

    /// A thread stays with its part until it finds another thread there, and then moves to one that is free.
    struct alignas(64) Part {
        sys::UnfairLock lock;
        /// By the class of their largest free block, or of one that they had: a search puts right what it finds.
        std::multimap<unsigned, std::unique_ptr<Chunk>> chunks;
        Chunk* kept = nullptr;   ///< The one that was all free last, though it need not be so still.
        uint64_t chunkSize = 0;  ///< Of the last ordinary one; 0 before that.
        size_t liveBlocks = 0;
    };
    /// For when the first chunk that may have room has none. It is apart as that is rare, and takes more registers.
    static Place searchChunks(Part& part, decltype(Part::chunks)::iterator next, uint64_t blockSize);

    TravikDevice& device_;
    HeapConfig config_;
    std::array<Part, 8> parts_;
    std::array<std::atomic<uint8_t>, 32> partOfThread_{};

    /// Of all parts, in the order that they were added. Taken after a part's lock.
    sys::ReadMostlyLock buffersLock_;
    std::list<Ref<TravikNyxelBuffer>> buffers_;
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
    /// As requested.
    uint64_t size() const { return state_.size; }
    std::span<std::byte> bytes() const { return {state_.cpuAddress, state_.size}; }
    /// The chunk's buffer, which a command that uses the block must list.
    TravikNyxelResource* resource() const { return state_.resource; }
    Heap* heap() const { return state_.heap; }

    /// The same block, which stays this allocation's. This one must outlive the borrower.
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

/// How the memory of intersection function tables is asked for.
constexpr TravikResourceArgs intersectionTableArgs(uint64_t size) {
    return TravikResourceArgs::linear(size, 0x58000000);
}

/// The heaps of a device.
struct HeapSet {
    /// The chunks of the indirect code heap are seen a second time at this distance.
    static constexpr GpuAddress kApertureOffset = uint64_t{1} << 36;

    HeapSet(TravikDevice& device, AtomicVersion& version);

    Heap& dataFor(bool indirectCommands) { return indirectCommands ? indirectGeneric : generic; }
    Heap& codeFor(bool indirectCommands) { return indirectCommands ? indirectCode : code; }
    /// Of all but the intersection function tables' heap, which gives back its chunks by itself.
    void shrink();
    size_t liveBlockCount();

    Heap generic;
    Heap code;
    Heap indirectGeneric;
    Heap indirectCode;
    Heap intersectionFunctionTables;
};

}  // namespace ZQV
