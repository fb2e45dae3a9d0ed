/*
 * Gives each pool of an encoder its current buffer and replaces it when it runs full.
 * beginCommand() adopts the storage's buffers where the previous command stopped, reservations
 * that no longer fit go through growFor() to grow(), and endCommand() writes the cursors back;
 * without that, the next command would overwrite data. A new GPU buffer must also go on the
 * resource list: if that is full, grow() fails, and the caller gives up or goes on in an unlisted
 * buffer. Compute control streams are linked with jumps as well, and ContextSwitcherGen3 takes its
 * save areas from the same pools.
 */
#include "submission/zqvs_data_buffer_allocator.h"

#include "hardware/commands/zqvs_compute_command.h"
#include "hardware/commands/zqvs_kernel_methods.h"
#include "platform/system/fork.h"
#include "platform/system/lock.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

/// The pools that get no buffer before their first use, as a bit for each storagePoolIndex().
constexpr uint64_t kOnDemandPools =
    poolSet(Pool::DepthBias, Pool::ComputeState, Pool::IndirectRender, Pool::Bounce, Pool::Proxy, Pool::ProgressMarkers,
            Pool::SparseRequests, Pool::CpuOnly, Pool::SubstreamStream) |
    ~lowBits(kLogicalPoolCount);

constexpr char kBufferTooSmall[] = "a buffer of the pool is smaller";

// Reserves `alignment - 1` extra bytes because the cursor may lie anywhere: for 128, up to 127
// bytes are skipped. Rounding the taken size down, such as 1030 to 1028, keeps the cursor on a
// word boundary.
GpuAddress allocateArea(DataBufferAllocator& allocator, Pool pool, size_t size, size_t alignment) {
    return allocator.reserve(pool, size + alignment - 1).take(alignDown(size, 4), alignment).gpu;
}

}  // namespace

// Tests the storage index, not the pool's own number. The mask has every bit from
// kLogicalPoolCount up set, so pools stored there also wait for their first use.
bool DataBufferAllocator::isOnDemand(Pool pool) const {
    return testBit(kOnDemandPools, storageIndexOf(pool));
}

void DataBufferAllocator::exhausted(Pool pool, size_t size, const char* cause) {
    ZQV_FATAL("Unable to reserve %zu bytes in data buffer pool %u: %s", size, toUnderlying(pool), cause);
}

void DataBufferAllocator::moveToUnlistedBuffer(Pool pool, size_t size) {
    if (!allowsUnlistedMemory_) {
        exhausted(pool, size, "the resource list is full");
    }
    // The failed grow() has already put a fresh buffer into the storage, so it only needs to be
    // adopted here.
    useStorageBuffer(pool);
    DataBuffer& buffer = (*this)[pool];
    if (!buffer.fits(size)) {
        exhausted(pool, size, kBufferTooSmall);
    }
    buffer.reservedEnd = buffer.cursor + size;
    hasUnlistedMemory_ = true;
}

void DataBufferAllocator::beginCommand() {
    hasUnlistedMemory_ = false;
    for (uint8_t index = 0; index < kLogicalPoolCount; ++index) {
        const Pool pool{index};
        // An on-demand pool that has a cursor was used by an earlier command, so it is set up
        // again.
        if (configOf(pool).resourceUsageFlags != 0 && (pools_[index].cursor || !isOnDemand(pool))) {
            initializeDataBuffer(pool);
        }
    }
}

void DataBufferAllocator::endCommand() {
    for (uint8_t index = 0; index < kLogicalPoolCount; ++index) {
        // Pool::CpuOnly has no resource and is skipped. Its next setup starts again at the
        // beginning of the newest buffer.
        if (const DataBuffer& buffer = pools_[index]; buffer.resource) {
            TravikNyxelCommandBufferResourceInfo& info = storage_.resourceInfo[storageIndexOf(Pool{index})];
            // After a failed grow(), `info` has a new buffer already, but `buffer.cursor` still lies in the old one.
            if (info.resource == buffer.resource) {
                info.current = buffer.cursor;
            }
        }
    }
}

void DataBufferAllocator::retire(Pool pool) {
    // With the storage entry cleared too, the next initializeDataBuffer() finds no resource and
    // takes a fresh buffer instead of adopting the old one again.
    if (std::exchange((*this)[pool], {}).resource) {
        storage_.resourceInfo[storageIndexOf(pool)] = {};
    }
}

/// Ends the process if there is no memory: callers would mistake a failure for a full resource list, and skip work.
void DataBufferAllocator::takeFreshBuffer(Pool pool) {
    TravikNyxelCommandBufferStorageAllocResourceAtIndex(storage_, storageIndexOf(pool));
    if (!storage_.resourceInfo[storageIndexOf(pool)].resource) {
        exhausted(pool, configOf(pool).minimumBytes, "there is no memory");
    }
}

// Looks at the storage's buffer, not the pool's current one, so that grow() can try the list
// before it lets go of the old buffer.
bool DataBufferAllocator::listBuffer(Pool pool) {
    const TravikNyxelBuffer* buffer = storage_.resourceInfo[storageIndexOf(pool)].resource;
    return TravikResourceListAddResource(&storage_.resourceList, buffer->_res.info,
                                         configOf(pool).resourceUsageFlags) != kTravikResourceListFull;
}

void DataBufferAllocator::useStorageBuffer(Pool pool) {
    const TravikNyxelCommandBufferResourceInfo& info = storage_.resourceInfo[storageIndexOf(pool)];
    // Without std::min, a buffer smaller than its reserve would get a limit before its start. With
    // 8192 bytes and a reserve of 12, the limit lies at byte 8180.
    const auto size = static_cast<uint64_t>(info.end - info.start);
    (*this)[pool] = {.cursor = info.current,
                     .limit = info.end - std::min(size, configOf(pool).reservedBytes()),
                     .reservedEnd = info.current,
                     .gpuOffset = info.gpuAddress - reinterpret_cast<uintptr_t>(info.start),
                     .base = info.current,
                     .resource = info.resource};
}

// For a buffer that starts at 0x120000010, the offset is -0x100000000, so a record at 0x120000050
// gets the address 0x20000050.
void DataBufferAllocator::useCPUOnlyBuffer(size_t usableSize) {
    // Records in Pool::CpuOnly have no GPU address. PoolRecord::gpu is the low half of their CPU address instead.
    uint8_t* start = cpuOnlyBuffers_.back().get();
    (*this)[Pool::CpuOnly] = {.cursor = start,
                              .limit = start + usableSize,
                              .reservedEnd = start,
                              .gpuOffset = -(reinterpret_cast<uintptr_t>(start) & ~lowBits(32)),
                              .base = start};
}

void DataBufferAllocator::initializeDataBufferCPUOnly() {
    const DataBufferConfig& config = configOf(Pool::CpuOnly);
    if (cpuOnlyBuffers_.empty()) {
        cpuOnlyBuffers_.push_back(
            std::make_unique_for_overwrite<uint8_t[]>(config.minimumBytes + config.reservedBytes()));
    }
    // Holds for a larger buffer from grow() too, since none is smaller than the minimum plus the
    // reserve.
    useCPUOnlyBuffer(config.minimumBytes);
}

void DataBufferAllocator::initializeDataBuffer(Pool pool) {
    if (pool == Pool::CpuOnly) {
        return initializeDataBufferCPUOnly();
    }
    const DataBufferConfig& config = configOf(pool);
    const TravikNyxelCommandBufferResourceInfo& info = storage_.resourceInfo[storageIndexOf(pool)];
    // The room must cover the reserve as well: with a minimum of 8192 and a reserve of 12, a
    // buffer with 8203 bytes left is replaced.
    if (!info.resource ||
        static_cast<uint64_t>(info.end - info.current) < config.minimumBytes + config.reservedBytes()) {
        takeFreshBuffer(pool);
    }
    useStorageBuffer(pool);
    listBuffer(pool);
}

void DataBufferAllocator::initializeOnDemandDataBufferSlow(Pool pool) {
    if (isOnDemand(pool)) {
        initializeDataBuffer(pool);
    }
}

bool DataBufferAllocator::grow(Pool pool, Growth growth) {
    // A copy, since the pool's entry is overwritten below while the old cursor and base are still
    // needed.
    const DataBuffer old = (*this)[pool];
    if (pool == Pool::CpuOnly) {
        const DataBufferConfig& config = configOf(pool);
        const uint64_t size = std::max(storage_.pool(storageIndexOf(pool)).resourceArgs().size,
                                       config.minimumBytes + config.reservedBytes());
        cpuOnlyBuffers_.push_back(std::make_unique_for_overwrite<uint8_t[]>(size));
        useCPUOnlyBuffer(size - config.reservedBytes());
    } else {
        takeFreshBuffer(pool);
        // Must come before useStorageBuffer(): on failure the pool still describes the old buffer,
        // whose end a control stream needs for its jump.
        if (!listBuffer(pool)) {
            return false;
        }
        useStorageBuffer(pool);
    }

    // Moves what the command has written since `base`, so that its data stays contiguous. Pointers
    // and GPU addresses handed out earlier still refer to the old buffer.
    if (growth == Growth::CopyCommandData && old.cursor != old.base) {
        DataBuffer& buffer = (*this)[pool];
        const auto size = static_cast<size_t>(old.cursor - old.base);
        if (!buffer.fits(size)) {
            exhausted(pool, size, kBufferTooSmall);
        }
        std::memcpy(buffer.take(size).cpu, old.base, size);
        buffer.reservedEnd = buffer.cursor;
    }
    return true;
}

bool DataBufferAllocator::growFor(Pool pool, size_t size, Growth growth) {
    if (!grow(pool, growth)) {
        return false;
    }
    // Returning false would tell the caller that the resource list is full, so a request too large
    // for an empty buffer ends the process instead.
    if (!(*this)[pool].fits(size)) {
        exhausted(pool, size, kBufferTooSmall);
    }
    return true;
}

bool DataBufferAllocator::resize(Pool pool) {
    struct ArgumentLocks : std::array<sys::ProcessLock<sys::UnfairLock>, kTravikResourcePoolCount> {};

    const uint32_t index = storageIndexOf(pool);
    const TravikNyxelCommandBufferResourceInfo& info = storage_.resourceInfo[index];
    const uint64_t newSize = 2 * static_cast<uint64_t>(info.end - info.start);
    {
        // Comparing and storing the size under one lock keeps a smaller value from replacing a
        // larger one: if the pool is already at 128 KiB, doubling a 32 KiB buffer leaves it there.
        const std::lock_guard guard(sys::onlyOne<ArgumentLocks>()[index]);
        TravikResourceArgs args = storage_.pool(index).resourceArgs();
        if (newSize > args.size) {
            args.size = newSize;
            args.width = static_cast<uint16_t>(newSize);
            storage_.pool(index).setResourceArgs(args);
        }
    }
    return grow(pool);
}

void zqvaSwitchCDMBuffer(Pool pool, DataBufferAllocator& allocator, size_t size, CDMLinkStyle link) {
    DataBuffer& stream = allocator.initialized(pool);
    if (!stream.cursor) {
        allocator.reserve(pool, size);  // This is the stream's first buffer, so no earlier one must jump to it.
    }
    if (stream.fits(size)) {
        return;
    }

    // Taken before the switch, because `stream` is a reference and describes the new buffer
    // afterwards. The jump goes here, into the bytes that `limit` keeps free.
    uint32_t* oldEnd = stream.words();
    const bool reselects = !link.withCpuPointer && link.substream != CDM::kNoSubstream;
    const bool moved = pool == Pool::SubstreamStream ? allocator.resize(pool) : allocator.grow(pool);
    if (!moved) {
        allocator.moveToUnlistedBuffer(pool, size);
    }
    // The word that selects the substream again comes on top of the caller's `size` bytes.
    if (!stream.fits(size + (reselects ? sizeof(uint32_t) : 0))) {
        DataBufferAllocator::exhausted(pool, size, kBufferTooSmall);
    }

    if (link.withCpuPointer) {
        CDM::writeJumpWithCpuTarget(oldEnd, stream.gpuAddress(), stream.cursor);
    } else if (reselects) {
        *oldEnd = CDM::selectSubstreamWord(CDM::kNoSubstream);
        // Must be written before put() moves the cursor, or the jump would lead past the word that
        // selects the substream again.
        CDM::writeJump(oldEnd + 1, stream.gpuAddress());
        stream.put(CDM::selectSubstreamWord(link.substream));
    } else {
        CDM::writeJump(oldEnd, stream.gpuAddress());
    }
}

ContextSwitcherGen3::ContextSwitcherGen3(const ZQVGPUCoreConfig& core)
    : sizes_(ContextSwitchSizes::of(core.largestCoreCount(), core.clusterCount)) {}

void ContextSwitcherGen3::setupComputeCommand(ZQVComputeCommandRec& record, DataBufferAllocator& allocator) const {
    // The alignment of 128 leaves bits 0 to 6 zero, so the mask, which keeps 41 bits from bit 7
    // on, cuts off nothing at the low end.
    record.contextSwitchArea = allocateArea(allocator, Pool::ComputeState, sizes_.compute, 128) & BitField<7, 41>::mask;
}

// Reserves exactly what allocateArea() will ask for, with 31 and 127 as the padding for alignments
// of 32 and 128. The setup calls then need no new buffer, as long as nothing else is taken from
// these pools in between.
bool ContextSwitcherGen3::reserveRenderAreas(DataBufferAllocator& allocator) const {
    return allocator.tryReserve(Pool::GeometryState, sizes_.renderSecond + 31) &&
           allocator.tryReserve(Pool::FragmentState, sizes_.fastRender + 127);
}

ContextSwitcherGen3::RenderAreas ContextSwitcherGen3::setupRenderCommand(DataBufferAllocator& allocator) const {
    constexpr uint64_t kAddressMask = BitField<5, 35>::mask;
    // One area serves both geometry addresses: the upper one lies `renderFirst` bytes into it.
    const GpuAddress geometry = allocateArea(allocator, Pool::GeometryState, sizes_.renderSecond, 32);
    return {(geometry + sizes_.renderFirst) & kAddressMask, geometry & kAddressMask, setupFastRenderCommand(allocator)};
}

GpuAddress ContextSwitcherGen3::setupFastRenderCommand(DataBufferAllocator& allocator) const {
    return allocateArea(allocator, Pool::FragmentState, sizes_.fastRender, 128);
}

}  // namespace ZQV
