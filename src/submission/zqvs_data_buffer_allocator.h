// An encoder's bump allocators for GPU memory, one for each data-buffer pool. A hot path reserves once, which takes a
// compare and an add, and then writes without further checks.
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

/// The current buffer of a pool. Everything is null until the pool is set up.
struct DataBuffer {
    uint8_t* cursor = nullptr;
    /// The end of usable memory. The tail behind it always has room for a link or a closing word.
    uint8_t* limit = nullptr;
    uint8_t* reservedEnd = nullptr;
    uint64_t gpuOffset = 0;   ///< The GPU address minus the CPU address.
    uint8_t* base = nullptr;  ///< Where the current command's data begins.
    TravikNyxelBuffer* resource = nullptr;

    GpuAddress gpuAddressOf(const void* bytes) const { return reinterpret_cast<uintptr_t>(bytes) + gpuOffset; }
    GpuAddress gpuAddress() const { return gpuAddressOf(cursor); }
    bool fits(size_t size) const { return fitsBehind(cursor, size); }
    bool fitsBehind(const uint8_t* position, size_t size) const {
        return size <= PTRDIFF_MAX && static_cast<ptrdiff_t>(size) <= limit - position;
    }

    // Writing into memory that has been reserved.

    template <class T = uint8_t>
    PoolRecord<T> take(size_t size = sizeof(T), size_t alignment = 1) {
        uint8_t* start = cursor + (-reinterpret_cast<uintptr_t>(cursor) & (alignment - 1));
        cursor = start + size;
        return {reinterpret_cast<T*>(start), gpuAddressOf(start)};
    }

    /// `alignment` may be less than the type's.
    template <class T>
    GpuAddress put(const T& value, size_t alignment = 1) {
        const PoolRecord<> record = take(sizeof value, alignment);
        storeUnaligned(record.cpu, value);
        return record.gpu;
    }

    /// For functions that write words and return the new end: `pool.advanceTo(writeJump(pool.words(), target))`.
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

    /// Makes `size` bytes writable at the cursor, in a new buffer if necessary. Ends the process if that fails.
    DataBuffer& reserve(Pool pool, size_t size) {
        if (!tryReserve(pool, size)) [[unlikely]] {
            moveToUnlistedBuffer(pool, size);
        }
        return (*this)[pool];
    }

    /// Returns false, with the pool unchanged, if it needs a new buffer and the resource list is full. Ends the process
    /// if the request exceeds a buffer. A changed `resource` shows that the pool has a new buffer.
    [[nodiscard]] bool tryReserve(Pool pool, size_t size, Growth growth = Growth::Fresh) {
        DataBuffer& buffer = (*this)[pool];
        if (!buffer.fits(size) && !growFor(pool, size, growth)) [[unlikely]] {
            return false;
        }
        buffer.reservedEnd = buffer.cursor + size;
        return true;
    }

    /// Like tryReserve(), but adds to what is reserved and not yet taken.
    [[nodiscard]] bool tryReserveMore(Pool pool, size_t size) {
        const DataBuffer& buffer = (*this)[pool];
        return tryReserve(pool,
                          size + static_cast<size_t>(std::max(buffer.reservedEnd, buffer.cursor) - buffer.cursor));
    }

    /// Reserves memory in the pool and takes it.
    template <class T = uint8_t>
    PoolRecord<T> allocate(Pool pool, size_t size = sizeof(T), size_t alignment = alignof(T)) {
        return reserve(pool, size + alignment - 1).template take<T>(size, alignment);
    }
    /// Returns null if the resource list is full.
    template <class T = uint8_t>
    PoolRecord<T> tryAllocate(Pool pool, size_t size = sizeof(T), size_t alignment = alignof(T)) {
        return tryReserve(pool, size + alignment - 1) ? (*this)[pool].template take<T>(size, alignment)
                                                      : PoolRecord<T>{};
    }
    template <class T>
    GpuAddress put(Pool pool, const T& value, size_t alignment = 1) {
        return reserve(pool, sizeof value + alignment - 1).put(value, alignment);
    }

    /// Returns the pool, and sets up an on-demand one at its first use.
    DataBuffer& initialized(Pool pool) {
        if (!(*this)[pool].cursor) [[unlikely]] {
            initializeOnDemandDataBufferSlow(pool);
        }
        return (*this)[pool];
    }
    GpuAddress getGPUAddress(Pool pool) { return initialized(pool).gpuAddress(); }
    uint8_t* getPointer(Pool pool) { return initialized(pool).cursor; }
    uint8_t* getBasePointer(Pool pool) { return initialized(pool).base; }

    /// Gives the pool a new buffer. Returns false, with the pool unchanged, if the resource list is full.
    [[nodiscard]] bool grow(Pool pool, Growth growth = Growth::Fresh);
    /// Like grow(), but doubles the size of this and all later buffers of the pool.
    [[nodiscard]] bool resize(Pool pool);

    /// For contexts that can skip a command. With a full resource list, reserve() then takes memory that the GPU cannot
    /// read.
    void allowUnlistedMemory() { allowsUnlistedMemory_ = true; }
    /// Whether the open command has data in memory that the GPU cannot read, and must be skipped.
    bool hasUnlistedMemory() const { return hasUnlistedMemory_; }
    /// Takes the buffer that the resource list has just refused, or ends the process.
    void moveToUnlistedBuffer(Pool pool, size_t size);

    /// Only between commands. Gives the pool's buffer up, so that no later encoder shares it.
    void retire(Pool pool);

    /// Sets up all pools that are not on demand, or are in use.
    void beginCommand();
    /// Tells the storage how much of each buffer is used.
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
    /// The buffers of Pool::CpuOnly, the current one last. Records in earlier buffers may still wait to be scheduled.
    std::vector<std::unique_ptr<uint8_t[]>> cpuOnlyBuffers_;
};

enum eZQVDataBufferReserveFlags : uint32_t {
    kReserveAtCursor = 0,
    /// Adds to what is reserved and not yet taken.
    kReserveExtend = 1,
};

/// How a compute control stream continues in a new buffer.
struct CDMLinkStyle {
    bool withCpuPointer = false;
    /// The substream to select again after the link, as a link must not lie within a substream.
    uint32_t substream = CDM::kNoSubstream;
};

void zqvaSwitchCDMBuffer(Pool pool, DataBufferAllocator& allocator, size_t size, CDMLinkStyle link);

/// Reserves `size` bytes of a compute control stream, or ends the process. A full buffer ends with a jump to the new
/// one.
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

/// Allocates the memory where the GPU saves a command's state when it switches to another context.
class ContextSwitcherGen3 {
public:
    struct RenderAreas {
        GpuAddress geometryUpper;
        GpuAddress geometry;
        GpuAddress fragment;
    };

    explicit ContextSwitcherGen3(const ZQVGPUCoreConfig& core);

    void setupComputeCommand(ZQVComputeCommandRec& record, DataBufferAllocator& allocator) const;
    /// Reserves room for the state of a render or fast render command. Returns false if the resource list is full.
    [[nodiscard]] bool reserveRenderAreas(DataBufferAllocator& allocator) const;
    RenderAreas setupRenderCommand(DataBufferAllocator& allocator) const;
    GpuAddress setupFastRenderCommand(DataBufferAllocator& allocator) const;

private:
    ContextSwitchSizes sizes_;
};

}  // namespace ZQV
