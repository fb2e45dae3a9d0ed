#include "memory/zqvs_heap.h"

#include "memory/zqvs_resource_signpost.h"
#include "platform/system/log.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

constexpr uint64_t kBlockGranule = 64;
/// Each size class has a list of free blocks. The size doubles every 16 classes. Requests are rounded up to a class, so
/// any block in its list is large enough. Only the last class has no upper limit, and must be searched.
constexpr unsigned kClassesPerDoubling = 16;
constexpr unsigned kClassCount = 256;
constexpr uint64_t kDefaultHeaderSize = 32;
constexpr uint64_t kLargeChunkGranule = 16 * KiB;
/// The largest heap chunk that is kept for later requests when its last block is freed.
constexpr uint64_t kMostKeptBytes = 64 * KiB;
/// Larger requests count as this size. No chunk can be so large, and adding a header to it cannot overflow.
constexpr uint64_t kImpossibleSize = uint64_t{1} << 62;

/// The distance between neighbouring size classes near the size `granules`, as a binary logarithm. Sizes are in units
/// of kBlockGranule.
constexpr unsigned classStep(uint64_t granules) {
    return floorLog2(granules / kClassesPerDoubling);
}

constexpr unsigned sizeClass(uint64_t blockSize) {
    const uint64_t granules = blockSize / kBlockGranule;
    const unsigned step = classStep(granules);
    return static_cast<unsigned>(std::min<uint64_t>(kClassesPerDoubling * step + (granules >> step), kClassCount - 1));
}

/// Rounds a block's size up to the next size class.
constexpr uint64_t blockSizeFor(uint64_t size) {
    return alignUp(size, kBlockGranule << classStep(divideRoundingUp(size, kBlockGranule)));
}

constexpr uint64_t nextChunkSize(uint64_t size) {
    return std::min(size * (size < 4 * MiB ? 4 : 2), 16 * MiB);
}

const char* chunkLabel(bool hasGuard, bool isLarge) {
    if (isLarge) {
        return hasGuard ? "ZQVHeap with guard (large)" : "ZQVHeap without guard (large)";
    }
    return hasGuard ? "ZQVHeap with guard" : "ZQVHeap without guard";
}

void emitZQVHeapResourceInfoSignpost(const char* action, const TravikNyxelBuffer& chunk) {
    constexpr uint64_t kIsDedicated = false;
    if (!signpostEnabled(kResourceInfoLog)) {
        return;
    }
    sys::emitSignpost(kResourceInfoLog, "ZQV Heap Resource",
                      "GlobalID=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "Label=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t  "
                      "Size=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "ZQVHeapInfoPacked1=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "ZQVHeapInfoPacked2=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t  "
                      "ObjectPtr=%{public,signpost.description:attribute}llu\t\t\t\t\t\t\t  "
                      "GPUVA=%{public,signpost.description:attribute}llu\t\t\t\t\t\t\t  "
                      "Action=%{public,signpost.description:attribute}s",
                      chunk._res.globalID, chunk.label().c_str(), chunk.resourceSize(), packedResourceInfo(chunk._res),
                      kIsDedicated, reinterpret_cast<uint64_t>(&chunk), chunk.gpuAddress(), action);
}

}  // namespace

/// The bookkeeping of a block, at the start of the block itself or, without inline headers, in an OutOfLineBlock.
struct Heap::Block {
    uint64_t size;
    // The neighbours in the chunk, if any. Two free blocks never touch.
    Block* before = nullptr;
    Block* after = nullptr;
    bool isFree = false;

    // The links in the list of free blocks of one size class. In a used block, the user's bytes may begin here.
    Block** link = nullptr;
    Block* nextFree = nullptr;
};

struct Heap::OutOfLineBlock : Block {
    std::byte* start;
};

struct Heap::Chunk {
    std::byte* start() const { return static_cast<std::byte*>(buffer->contents()); }

    /// Adds the block to the free list of its size class, and returns that class.
    unsigned push(Block* block) {
        const unsigned number = sizeClass(block->size);
        Block*& list = classes[number];
        classMask[number / 64] |= bit(number % 64);
        block->isFree = true;
        block->link = &list;
        block->nextFree = list;
        if (list) {
            list->link = &block->nextFree;
        }
        list = block;
        freeBytes += block->size;
        return number;
    }

    void remove(Block* block) {
        if (block->nextFree) {
            block->nextFree->link = block->link;
        }
        *block->link = block->nextFree;
        const unsigned number = sizeClass(block->size);
        classMask[number / 64] &= classes[number] ? ~uint64_t{0} : ~bit(number % 64);
        block->isFree = false;
        freeBytes -= block->size;
    }

    /// Takes a free block of at least `size` bytes from the smallest size class that has one. Null if there is none.
    Block* pop(uint64_t size) {
        const unsigned smallest = sizeClass(size);
        unsigned word = smallest / 64;
        uint64_t fitting = classMask[word] & ~lowBits(smallest % 64);
        while (fitting == 0 && ++word < classMask.size()) {
            fitting = classMask[word];
        }
        Block* block = fitting != 0 ? classes[word * 64 + std::countr_zero(fitting)] : nullptr;
        // Only the last size class holds blocks that may be too small.
        while (block && block->size < size) {
            block = block->nextFree;
        }
        if (block) {
            remove(block);
        }
        return block;
    }

    bool isUnused() const { return freeBytes == usableBytes; }

    /// The size class of the chunk's largest free block, or 0 if none is free.
    unsigned largestClass() const {
        for (auto word = narrow<unsigned>(classMask.size()); word-- > 0;) {
            if (classMask[word] != 0) {
                return word * 64 + floorLog2(classMask[word]);
            }
        }
        return 0;
    }

    Ref<TravikNyxelBuffer> buffer;
    decltype(buffers_)::iterator listed;
    Part* part = nullptr;
    decltype(Part::chunks)::iterator place;
    /// The chunk's key in `part->chunks`: the size class of its largest free block. The key may be too high.
    unsigned largestNoted = 0;
    uint64_t usableBytes = 0;
    uint64_t freeBytes = 0;
    std::array<uint64_t, kClassCount / 64> classMask{};  ///< The size classes that have free blocks.
    std::array<Block*, kClassCount> classes{};
};

Heap::Heap(TravikDevice& device, const HeapConfig& config) : device_(device), config_(config) {
    config_.guardSize = alignUp(config.guardSize, kBlockGranule);
    config_.headerSize = config.headerSize != 0 ? config.headerSize : kDefaultHeaderSize;
}

Heap::~Heap() {
    for (Part& part : parts_) {
        std::ranges::for_each(part.chunks, [this](auto& each) { disposeOfRecords(*each.second); });
    }
}

Heap::Block* Heap::makeBlock(std::byte* start, uint64_t size) {
    static_assert(offsetof(Block, link) <= kDefaultHeaderSize && sizeof(Block) <= kBlockGranule);
    return config_.inlineHeaders ? new (start) Block{size} : new OutOfLineBlock{{size}, start};
}

std::byte* Heap::startOf(Block* block) const {
    return config_.inlineHeaders ? reinterpret_cast<std::byte*>(block) : static_cast<OutOfLineBlock*>(block)->start;
}

void Heap::split(Chunk& chunk, Block* block, uint64_t size) {
    Block* rest = makeBlock(startOf(block) + size, block->size - size);
    rest->before = block;
    rest->after = std::exchange(block->after, rest);
    if (rest->after) {
        rest->after->before = rest;
    }
    block->size = size;
    addFree(chunk, rest);
}

void Heap::addFree(Chunk& chunk, Block* block) {
    if (const unsigned number = chunk.push(block); number > chunk.largestNoted) {
        noteLargest(chunk, number);
    }
}

void Heap::noteLargest(Chunk& chunk, unsigned sizeClass) {
    auto node = chunk.part->chunks.extract(chunk.place);
    node.key() = chunk.largestNoted = sizeClass;
    chunk.place = chunk.part->chunks.insert(std::move(node));
}

void Heap::join(Block* block, Block* next) {
    block->size += next->size;
    block->after = next->after;
    if (block->after) {
        block->after->before = block;
    }
    if (!config_.inlineHeaders) {
        delete static_cast<OutOfLineBlock*>(next);
    }
}

void Heap::disposeOfRecords(Chunk& chunk) {
    while (Block* block = config_.inlineHeaders ? nullptr : chunk.pop(kBlockGranule)) {
        delete static_cast<OutOfLineBlock*>(block);
    }
}

Heap::Part& Heap::takePart() {
    std::atomic<uint8_t>& own = partOfThread_[sys::threadNumber() % partOfThread_.size()];
    const uint8_t first = own.load(std::memory_order_relaxed);
    for (size_t i = 0; i < parts_.size(); ++i) {
        const auto index = static_cast<uint8_t>((first + i) % parts_.size());
        if (parts_[index].lock.try_lock()) {
            if (index != first) {
                own.store(index, std::memory_order_relaxed);
            }
            return parts_[index];
        }
    }
    parts_[first].lock.lock();
    return parts_[first];
}

Heap::Allocation Heap::allocateImpl(uint64_t size) {
    const uint64_t blockSize = blockSizeFor(config_.headerSize + std::min(size, kImpossibleSize));
    Part& part = takePart();
    const std::lock_guard guard(part.lock, std::adopt_lock);
    Place place = takeBlock(part, blockSize);
    if (!place.block) {
        place = addChunk(part, blockSize);
    }
    const auto [chunk, block] = place;
    if (block->size > blockSize) {
        split(*chunk, block, blockSize);
    }
    ++part.liveBlocks;

    std::byte* bytes = startOf(block) + config_.headerSize;
    Allocation allocation;
    allocation.state_ = {
        chunk->buffer->gpuAddress() + (bytes - chunk->start()), bytes, size, chunk->buffer.get(), this, chunk, block};
    return allocation;
}

Heap::Place Heap::takeBlock(Part& part, uint64_t blockSize) {
    const auto first = part.chunks.lower_bound(sizeClass(blockSize));
    if (first == part.chunks.end()) {
        return {};
    }
    Block* const block = first->second->pop(blockSize);
    return block ? Place{first->second.get(), block} : searchChunks(part, first, blockSize);
}

Heap::Place Heap::searchChunks(Part& part, decltype(Part::chunks)::iterator next, uint64_t blockSize) {
    while (next != part.chunks.end()) {
        Chunk& chunk = *next->second;
        if (Block* block = chunk.pop(blockSize)) {
            return {&chunk, block};
        }
        ++next;  // Must come before noteLargest(), which moves the chunk's node in the map.
        // Don't reinsert a chunk under the same key: it would land behind others with that key, and be searched again.
        if (const unsigned largest = chunk.largestClass(); largest != chunk.largestNoted) {
            noteLargest(chunk, largest);
        }
    }
    return {};
}

Heap::Place Heap::addChunk(Part& part, uint64_t blockSize) {
    TravikResourceArgs args = config_.args;
    args.size = std::max(args.size, part.chunkSize);
    const bool isLarge = config_.guardSize + blockSize > args.size;
    if (isLarge) {
        args.size = alignUp(config_.guardSize + blockSize, kLargeChunkGranule);
    } else if (!part.chunks.empty()) {
        args.size = nextChunkSize(args.size);
    }

    auto buffer = makeRef<TravikNyxelBuffer>();
    if (!buffer->initWithDevice(device_, NYQResourceStorageModeShared, args)) {
        sys::crash("Failed to allocate heap of size %zu, reason: failed to create TravikResourceRef", blockSize);
    }
    part.chunkSize = isLarge ? part.chunkSize : args.size;
    buffer->setLabel(chunkLabel(config_.guardSize != 0, isLarge));
    emitZQVHeapResourceInfoSignpost("Create", *buffer);
    auto chunk = std::make_unique<Chunk>();
    chunk->buffer = buffer;
    chunk->part = &part;
    chunk->usableBytes = buffer->resourceSize() - config_.guardSize;
    {
        const std::lock_guard guard(buffersLock_);
        chunk->listed = buffers_.insert(buffers_.end(), buffer);
    }
    if (config_.version) {
        config_.version->bump();
    }
    const Place whole{chunk.get(), makeBlock(chunk->start(), chunk->usableBytes)};
    whole.chunk->place = part.chunks.emplace(0, std::move(chunk));
    return whole;
}

void Heap::deallocateImpl(Chunk& chunk, Block* block) {
    decltype(Part::chunks)::node_type unused;  // Destroyed without the lock, so that no thread waits for it.
    {
        Part& part = *chunk.part;
        const std::lock_guard guard(part.lock);
        Block* free = block;
        if (block->before && block->before->isFree) {
            free = block->before;
            chunk.remove(free);
            join(free, block);
        }
        if (free->after && free->after->isFree) {
            chunk.remove(free->after);
            join(free, free->after);
        }
        addFree(chunk, free);
        --part.liveBlocks;
        if (config_.args.size == 0 && chunk.isUnused()) {
            if (const Chunk* gone = unneeded(chunk)) {
                unused = part.chunks.extract(gone->place);
            }
        }
    }
    if (unused) {
        release(*unused.mapped());
    }
}

Heap::Chunk* Heap::unneeded(Chunk& chunk) {
    if (chunk.usableBytes > kMostKeptBytes) {
        return &chunk;
    }
    Chunk* before = std::exchange(chunk.part->kept, &chunk);
    return before && before != &chunk && before->isUnused() ? before : nullptr;
}

void Heap::shrink() {
    decltype(Part::chunks) unused;  // Destroyed without a lock, so that no thread waits for it.
    for (Part& part : parts_) {
        const std::lock_guard guard(part.lock);
        part.kept = nullptr;
        for (auto next = part.chunks.begin(); next != part.chunks.end();) {
            const auto place = next++;
            if (place->second->isUnused()) {
                unused.insert(part.chunks.extract(place));
            }
        }
    }
    std::ranges::for_each(unused, [this](const auto& each) { release(*each.second); });
}

void Heap::release(Chunk& unused) {
    {
        const std::lock_guard guard(buffersLock_);
        buffers_.erase(unused.listed);
    }
    if (config_.version) {
        config_.version->dropSnapshot();
    }
    emitZQVHeapResourceInfoSignpost("Destroy", *unused.buffer);
    disposeOfRecords(unused);
}

size_t Heap::liveBlockCount() {
    size_t count = 0;
    for (Part& part : parts_) {
        const std::lock_guard guard(part.lock);
        count += part.liveBlocks;
    }
    return count;
}

void Heap::forEachChunk(sys::FunctionRef<void(TravikNyxelResource&)> visit) {
    const std::shared_lock guard(buffersLock_);
    std::ranges::for_each(buffers_, [&](const auto& buffer) { visit(*buffer); });
}

Heap::Allocation::~Allocation() {
    if (state_.block) {
        state_.heap->deallocateImpl(*state_.chunk, state_.block);
    }
}

namespace {

constexpr uint64_t kFirstChunkSize = 64 * KiB;
constexpr auto kGenericArgs = TravikResourceArgs::linear(kFirstChunkSize, 0x1808000000);
constexpr auto kApertureArgs =
    TravikResourceArgs::linear(kFirstChunkSize, 0x1838000000, TravikResourceArgs::kInAperture);

constexpr HeapConfig codeHeap(const TravikResourceArgs& args, AtomicVersion* version) {
    return {.args = args, .guardSize = 64, .headerSize = 64, .version = version};
}

}  // namespace

HeapSet::HeapSet(TravikDevice& device, AtomicVersion& version)
    : generic(device, {.args = kGenericArgs}),
      code(device, codeHeap(kGenericArgs, nullptr)),
      indirectGeneric(device, {.args = kGenericArgs, .version = &version}),
      indirectCode(device, codeHeap(kApertureArgs, &version)),
      intersectionFunctionTables(device,
                                 {.args = intersectionTableArgs(0), .headerSize = 128, .inlineHeaders = false}) {}

void HeapSet::shrink() {
    for (Heap* heap : {&generic, &code, &indirectGeneric, &indirectCode}) {
        heap->shrink();
    }
}

size_t HeapSet::liveBlockCount() {
    return generic.liveBlockCount() + code.liveBlockCount() + indirectGeneric.liveBlockCount() +
           indirectCode.liveBlockCount() + intersectionFunctionTables.liveBlockCount();
}

}  // namespace ZQV
