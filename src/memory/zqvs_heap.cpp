#include "memory/zqvs_heap.h"

#include "memory/zqvs_resource_signpost.h"
#include "platform/system/fault.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

constexpr uint64_t kBlockGranule = 64;
constexpr unsigned kClassCount = 32;
constexpr uint64_t kLargestClassSize = kClassCount * kBlockGranule;
constexpr uint64_t kDefaultHeaderSize = 32;
constexpr uint64_t kLargeChunkGranule = 16 * KiB;
/// No chunk can be this large, and sums of sizes up to it cannot wrap.
constexpr uint64_t kImpossibleSize = uint64_t{1} << 62;

constexpr unsigned sizeClass(uint64_t blockSize) {
    return narrow<unsigned>(blockSize / kBlockGranule - 1);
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

/// With inline headers this lies at the start of its block. Otherwise it is the start of an OutOfLineBlock.
struct Heap::Block {
    uint64_t size;
    Block* nextFree;
};

struct Heap::OutOfLineBlock : Block {
    std::byte* start;
};

struct Heap::Chunk {
    std::byte* start() const { return static_cast<std::byte*>(buffer->contents()); }

    void push(Block* block) {
        Block** list = &large;
        if (block->size <= kLargestClassSize) {
            list = &classes[sizeClass(block->size)];
            classMask |= bit(sizeClass(block->size));
        }
        block->nextFree = std::exchange(*list, block);
        freeBytes += block->size;
    }

    /// From the smallest class that will do, or else the first large block that fits.
    Block* pop(uint64_t size) {
        if (freeBytes < size) {
            return nullptr;
        }
        if (const uint64_t fitting = size <= kLargestClassSize ? classMask & ~lowBits(sizeClass(size)) : 0) {
            const unsigned chosen = std::countr_zero(fitting);
            classMask &= classes[chosen]->nextFree ? classMask : ~bit(chosen);
            return unlink(classes[chosen]);
        }
        for (Block** link = &large; *link; link = &(*link)->nextFree) {
            if ((*link)->size >= size) {
                return unlink(*link);
            }
        }
        return nullptr;
    }

    Block* unlink(Block*& link) {
        freeBytes -= link->size;
        return std::exchange(link, link->nextFree);
    }

    Ref<TravikNyxelBuffer> buffer;
    uint64_t usableBytes = 0;
    uint64_t freeBytes = 0;
    uint64_t classMask = 0;  ///< The classes that are not empty.
    std::array<Block*, kClassCount> classes{};
    Block* large = nullptr;
};

Heap::Heap(TravikDevice& device, const HeapConfig& config)
    : queue_(sys::WorkQueue::serial(config.label)), device_(device), config_(config) {
    ZQV_VERIFY(queue_);
    config_.guardSize = alignUp(config.guardSize, kBlockGranule);
    config_.headerSize = config.headerSize != 0 ? config.headerSize : kDefaultHeaderSize;
}

Heap::~Heap() {
    queue_->sync([this] {
        std::ranges::for_each(chunks_, [this](Chunk& chunk) { disposeOfRecords(chunk); });
        chunks_.clear();
    });
}

Heap::Block* Heap::makeBlock(std::byte* start, uint64_t size) {
    return config_.inlineHeaders ? new (start) Block{size, nullptr} : new OutOfLineBlock{{size, nullptr}, start};
}

std::byte* Heap::startOf(Block* block) const {
    return config_.inlineHeaders ? reinterpret_cast<std::byte*>(block) : static_cast<OutOfLineBlock*>(block)->start;
}

void Heap::disposeOfRecords(Chunk& chunk) {
    while (Block* block = config_.inlineHeaders ? nullptr : chunk.pop(kBlockGranule)) {
        delete static_cast<OutOfLineBlock*>(block);
    }
}

Heap::Allocation Heap::allocateImpl(uint64_t size) {
    const uint64_t blockSize = alignUp(config_.headerSize + std::min(size, kImpossibleSize), kBlockGranule);
    return queue_->sync([&] {
        const auto [chunk, block] = takeBlock(blockSize);
        if (block->size > blockSize) {
            chunk->push(makeBlock(startOf(block) + blockSize, block->size - blockSize));
            block->size = blockSize;
        }
        ++liveBlocks_;

        std::byte* bytes = startOf(block) + config_.headerSize;
        Allocation allocation;
        allocation.state_ = {chunk->buffer->gpuAddress() + (bytes - chunk->start()),
                             bytes,
                             size,
                             chunk->buffer.get(),
                             this,
                             chunk,
                             block};
        return allocation;
    });
}

std::pair<Heap::Chunk*, Heap::Block*> Heap::takeBlock(uint64_t blockSize) {
    for (Chunk& chunk : chunks_) {
        if (Block* block = chunk.pop(blockSize)) {
            return {&chunk, block};
        }
    }
    Chunk& chunk = addChunk(blockSize);
    return {&chunk, makeBlock(chunk.start(), chunk.usableBytes)};
}

Heap::Chunk& Heap::addChunk(uint64_t blockSize) {
    if (sys::hostAllocationFails()) {
        sys::crash("Failed to allocate heap of size %zu, reason: malloc failed", blockSize);
    }
    const bool isLarge = config_.guardSize + blockSize > config_.args.size;
    if (!isLarge && !chunks_.empty()) {
        config_.args.size = nextChunkSize(config_.args.size);
    }
    TravikResourceArgs args = config_.args;
    if (isLarge) {
        args.size = alignUp(config_.guardSize + blockSize, kLargeChunkGranule);
    }

    auto buffer = makeRef<TravikNyxelBuffer>();
    if (!buffer->initWithDevice(device_, NYQResourceStorageModeShared, args)) {
        sys::crash("Failed to allocate heap of size %zu, reason: failed to create TravikResourceRef", blockSize);
    }
    buffer->setLabel(chunkLabel(config_.guardSize != 0, isLarge));
    emitZQVHeapResourceInfoSignpost("Create", *buffer);
    if (config_.version) {
        config_.version->bump();
    }
    return chunks_.emplace_back(Chunk{.buffer = buffer, .usableBytes = buffer->resourceSize() - config_.guardSize});
}

void Heap::deallocateImpl(Chunk& chunk, Block* block) {
    queue_->sync([&] {
        chunk.push(block);
        --liveBlocks_;
    });
}

void Heap::shrink() {
    queue_->sync([this] {
        chunks_.remove_if([this](Chunk& chunk) {
            if (chunk.freeBytes != chunk.usableBytes) {
                return false;
            }
            emitZQVHeapResourceInfoSignpost("Destroy", *chunk.buffer);
            disposeOfRecords(chunk);
            return true;
        });
    });
}

size_t Heap::liveBlockCount() {
    return queue_->sync([this] { return liveBlocks_; });
}

void Heap::forEachChunk(sys::FunctionRef<void(TravikNyxelResource&)> visit) {
    queue_->sync([&] { std::ranges::for_each(chunks_, [&](const Chunk& chunk) { visit(*chunk.buffer); }); });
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

constexpr HeapConfig codeHeap(const char* label, const TravikResourceArgs& args, AtomicVersion* version) {
    return {.label = label, .args = args, .guardSize = 64, .headerSize = 64, .version = version};
}

}  // namespace

HeapSet::HeapSet(TravikDevice& device, AtomicVersion& version)
    : generic(device, {.label = "zqv.heap.generic", .args = kGenericArgs}),
      code(device, codeHeap("zqv.heap.code", kGenericArgs, nullptr)),
      indirectGeneric(device, {.label = "zqv.heap.indirect-generic", .args = kGenericArgs, .version = &version}),
      indirectCode(device, codeHeap("zqv.heap.indirect-code", kApertureArgs, &version)),
      intersectionFunctionTables(device, {.label = "zqv.heap.intersection-function-tables",
                                          .args = intersectionTableArgs(0),
                                          .headerSize = 128,
                                          .inlineHeaders = false}) {}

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
