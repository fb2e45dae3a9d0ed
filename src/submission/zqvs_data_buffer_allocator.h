// An encoder's bump allocators over GPU memory, one for each data-buffer pool. A hot path reserves once, which is a
// compare and an add, and then takes from the pool without further checks.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"
#include "hardware/commands/zqvs_context_switch.h"
#include "platform/travik/memory/storage.h"
#include "submission/zqvs_data_buffer_pools.h"

namespace ZQV {

struct ZQVComputeCommandRec;

/// A record in a pool, as the CPU and the GPU see it.
template <class T = uint8_t>
struct PoolRecord {
    T* cpu = nullptr;
    GpuAddress gpu = 0;

    T* operator->() const { return cpu; }
    explicit operator bool() const { return cpu != nullptr; }
};

/// Where one pool stands. All is null until the pool is set up.
struct DataBuffer {
    uint8_t* cursor = nullptr;
    /// No record ends beyond it. The configured reserve lies behind it, so a link or a closing word always fits.
    uint8_t* limit = nullptr;
    uint8_t* reservedEnd = nullptr;
    uint64_t gpuOffset = 0;   ///< GPU address minus CPU address.
    uint8_t* base = nullptr;  ///< Where the current command's data in this buffer begins.
    TravikNyxelBuffer* resource = nullptr;

    GpuAddress gpuAddressOf(const void* bytes) const { return reinterpret_cast<uintptr_t>(bytes) + gpuOffset; }
    GpuAddress gpuAddress() const { return gpuAddressOf(cursor); }
    bool fits(size_t size) const { return fitsBehind(cursor, size); }
    bool fitsBehind(const uint8_t* position, size_t size) const {
        return size <= PTRDIFF_MAX && static_cast<ptrdiff_t>(size) <= limit - position;
    }

    // Inside a reservation.

    template <class T = uint8_t>
    PoolRecord<T> take(size_t size = sizeof(T), size_t alignment = 1) {
        uint8_t* start = cursor + (-reinterpret_cast<uintptr_t>(cursor) & (alignment - 1));
        cursor = start + size;
        return {reinterpret_cast<T*>(start), gpuAddressOf(start)};
    }

    /// The value need not be aligned.
    template <class T>
    GpuAddress put(const T& value, size_t alignment = 1) {
        const PoolRecord<> record = take(sizeof value, alignment);
        storeUnaligned(record.cpu, value);
        return record.gpu;
    }

    /// For stream writers: `pool.advanceTo(writeJump(pool.words(), target))`.
    uint32_t* words() const { return reinterpret_cast<uint32_t*>(cursor); }
    void advanceTo(void* position) { cursor = static_cast<uint8_t*>(position); }
};

class DataBufferAllocator {
public:
    enum class Growth : bool { Fresh, CopyCommandData };

    DataBufferAllocator(TravikNyxelCommandBufferStorage& storage, const DataBufferConfigs& configs,
                        uint32_t protectionOptions)
        : storage_(storage), configs_(configs), protectionOptions_(protectionOptions) {}

    DataBuffer& operator[](Pool pool) { return pools_[toUnderlying(pool)]; }
    const DataBuffer& operator[](Pool pool) const { return pools_[toUnderlying(pool)]; }
    uint32_t protectionOptions() const { return protectionOptions_; }

    /// Makes `size` bytes writable at the cursor, in a fresh buffer if need be. Failure ends the process.
    DataBuffer& reserve(Pool pool, size_t size) {
        if (!tryReserve(pool, size)) [[unlikely]] {
            moveToUnlistedBuffer(pool, size);
        }
        return (*this)[pool];
    }

    /// False, with the pool as it was, when the resource list refuses a fresh buffer. A request that a fresh buffer
    /// cannot hold ends the process. The pool has moved if its `resource` has changed.
    [[nodiscard]] bool tryReserve(Pool pool, size_t size, Growth growth = Growth::Fresh) {
        DataBuffer& buffer = (*this)[pool];
        if (!buffer.fits(size) && !growFor(pool, size, growth)) [[unlikely]] {
            return false;
        }
        buffer.reservedEnd = buffer.cursor + size;
        return true;
    }

    /// Like tryReserve(), for `size` bytes on top of what is reserved and not yet taken.
    [[nodiscard]] bool tryReserveMore(Pool pool, size_t size) {
        const DataBuffer& buffer = (*this)[pool];
        return tryReserve(pool,
                          size + static_cast<size_t>(std::max(buffer.reservedEnd, buffer.cursor) - buffer.cursor));
    }

    /// Reserves and takes.
    template <class T = uint8_t>
    PoolRecord<T> allocate(Pool pool, size_t size = sizeof(T), size_t alignment = alignof(T)) {
        return reserve(pool, size + alignment - 1).template take<T>(size, alignment);
    }
    /// Null when the resource list refuses a fresh buffer.
    template <class T = uint8_t>
    PoolRecord<T> tryAllocate(Pool pool, size_t size = sizeof(T), size_t alignment = alignof(T)) {
        return tryReserve(pool, size + alignment - 1) ? (*this)[pool].template take<T>(size, alignment)
                                                      : PoolRecord<T>{};
    }
    template <class T>
    GpuAddress put(Pool pool, const T& value, size_t alignment = 1) {
        return reserve(pool, sizeof value + alignment - 1).put(value, alignment);
    }

    /// The pool, set up first if it is an on-demand one that has not been used yet.
    DataBuffer& initialized(Pool pool) {
        if (!(*this)[pool].cursor) [[unlikely]] {
            initializeOnDemandDataBufferSlow(pool);
        }
        return (*this)[pool];
    }
    GpuAddress getGPUAddress(Pool pool) { return initialized(pool).gpuAddress(); }
    uint8_t* getPointer(Pool pool) { return initialized(pool).cursor; }
    uint8_t* getBasePointer(Pool pool) { return initialized(pool).base; }

    /// Moves the pool to a fresh buffer. False, with the pool as it was, when the resource list refuses that.
    [[nodiscard]] bool grow(Pool pool, Growth growth = Growth::Fresh);
    /// Like grow(), to a buffer twice as large. Every later buffer of the pool has that size too.
    [[nodiscard]] bool resize(Pool pool);

    /// For a context that can leave a command out: reserve() then goes on where the resource list refuses a buffer.
    void allowUnlistedMemory() { allowsUnlistedMemory_ = true; }
    /// Whether the open command has data that the GPU could not read.
    bool hasUnlistedMemory() const { return hasUnlistedMemory_; }
    /// Moves the pool to the buffer that the resource list has just refused, or ends the process.
    void moveToUnlistedBuffer(Pool pool, size_t size);

    /// Between commands: leaves the pool's buffer for good, so that no later encoder shares it.
    void retire(Pool pool);

    /// At the start of a command: sets up each pool that is not on demand, or has been used.
    void beginCommand();
    /// At its end: tells the storage how far each buffer is used.
    void endCommand();

    [[noreturn, gnu::cold]] static void exhausted(Pool pool, size_t size, const char* cause);

private:
    bool growFor(Pool pool, size_t size, Growth growth);
    void initializeDataBuffer(Pool pool);
    void initializeOnDemandDataBufferSlow(Pool pool);
    void initializeDataBufferCPUOnly();
    void takeFreshBuffer(Pool pool);
    bool listBuffer(Pool pool);
    void useStorageBuffer(Pool pool);
    void useCPUOnlyBuffer(size_t usableSize);

    const DataBufferConfig& configOf(Pool pool) const { return configs_[toUnderlying(pool)]; }
    uint32_t storageIndexOf(Pool pool) const { return storagePoolIndex(pool, protectionOptions_); }
    bool isOnDemand(Pool pool) const;

    std::array<DataBuffer, kLogicalPoolCount> pools_{};
    TravikNyxelCommandBufferStorage& storage_;
    const DataBufferConfigs& configs_;
    const uint32_t protectionOptions_;
    bool allowsUnlistedMemory_ = false;
    bool hasUnlistedMemory_ = false;
    /// The last is the current one. The others stay, as records in them may still be waiting to be scheduled.
    std::vector<std::unique_ptr<uint8_t[]>> cpuOnlyBuffers_;
};

enum eZQVDataBufferReserveFlags : uint32_t {
    kReserveAtCursor = 0,
    /// Adds to the pool's current reservation, and carries that into a fresh buffer.
    kReserveExtend = 1,
};

/// How a compute control stream goes on in a fresh buffer.
struct CDMLinkStyle {
    bool withCpuPointer = false;
    /// The link is made outside any substream; this one is selected again behind it.
    uint32_t substream = CDM::kNoSubstream;
};

void zqvaSwitchCDMBuffer(Pool pool, DataBufferAllocator& allocator, size_t size, CDMLinkStyle link);

/// Makes `size` bytes of a compute control stream writable. When the pool must move, the old buffer ends with a jump
/// to the new one. Failure ends the process.
inline DataBuffer& zqvaReserveCDMTokenSpace(Pool pool, DataBufferAllocator& allocator, size_t size,
                                            CDMLinkStyle link = {},
                                            eZQVDataBufferReserveFlags flags = kReserveAtCursor) {
    DataBuffer& stream = allocator[pool];
    if ((flags & kReserveExtend) && stream.reservedEnd > stream.cursor) {
        size += static_cast<size_t>(stream.reservedEnd - stream.cursor);
    }
    if (!stream.fits(size)) [[unlikely]] {
        zqvaSwitchCDMBuffer(pool, allocator, size, link);
    }
    stream.reservedEnd = stream.cursor + size;
    return stream;
}

/// Places the areas in which the GPU saves a command's state when it switches to another context.
class ContextSwitcherGen3 {
public:
    struct RenderAreas {
        GpuAddress geometryUpper;
        GpuAddress geometry;
        GpuAddress fragment;
    };

    explicit ContextSwitcherGen3(const ZQVGPUCoreConfig& core);

    void setupComputeCommand(ZQVComputeCommandRec& record, DataBufferAllocator& allocator) const;
    /// For either kind of render command. False when the resource list refuses a fresh buffer.
    [[nodiscard]] bool reserveRenderAreas(DataBufferAllocator& allocator) const;
    RenderAreas setupRenderCommand(DataBufferAllocator& allocator) const;
    GpuAddress setupFastRenderCommand(DataBufferAllocator& allocator) const;

private:
    ContextSwitchSizes sizes_;
};

}  // namespace ZQV
