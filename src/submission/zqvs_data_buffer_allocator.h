// An encoder's bump allocators for GPU memory, one for each pool. Hot paths reserve once, then write without checks.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"
#include "hardware/commands/zqvs_context_switch.h"
#include "platform/travik/memory/storage.h"
#include "submission/zqvs_data_buffer_pools.h"

namespace ZQV {

struct ZQVComputeCommandRec;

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
    /// Memory from here on is kept free for a control stream's jump to the next buffer, or for its last word.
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

    /// Before you call take(), put() or words(), call DataBufferAllocator::reserve().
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

    /// Returns false if a new buffer is needed and the resource list is full. `size` must fit in an empty buffer.
    [[nodiscard]] bool tryReserve(Pool pool, size_t size, Growth growth = Growth::Fresh) {
        DataBuffer& buffer = (*this)[pool];
        if (!buffer.fits(size) && !growFor(pool, size, growth)) [[unlikely]] {
            return false;
        }
        buffer.reservedEnd = buffer.cursor + size;
        return true;
    }

    /// Like tryReserve(), but extends the last reservation by `size` bytes instead of replacing it.
    [[nodiscard]] bool tryReserveMore(Pool pool, size_t size) {
        const DataBuffer& buffer = (*this)[pool];
        return tryReserve(pool,
                          size + static_cast<size_t>(std::max(buffer.reservedEnd, buffer.cursor) - buffer.cursor));
    }

    template <class T = uint8_t>
    PoolRecord<T> allocate(Pool pool, size_t size = sizeof(T), size_t alignment = alignof(T)) {
        return reserve(pool, size + alignment - 1).template take<T>(size, alignment);
    }
    /// Returns null if the pool needs a new buffer and the command buffer's resource list is full.
    template <class T = uint8_t>
    PoolRecord<T> tryAllocate(Pool pool, size_t size = sizeof(T), size_t alignment = alignof(T)) {
        return tryReserve(pool, size + alignment - 1) ? (*this)[pool].template take<T>(size, alignment)
                                                      : PoolRecord<T>{};
    }
    template <class T>
    GpuAddress put(Pool pool, const T& value, size_t alignment = 1) {
        return reserve(pool, sizeof value + alignment - 1).put(value, alignment);
    }

    /// Returns the pool's buffer, and sets it up at the pool's first use.
    DataBuffer& initialized(Pool pool) {
        if (!(*this)[pool].cursor) [[unlikely]] {
            initializeOnDemandDataBufferSlow(pool);
        }
        return (*this)[pool];
    }
    GpuAddress getGPUAddress(Pool pool) { return initialized(pool).gpuAddress(); }
    uint8_t* getPointer(Pool pool) { return initialized(pool).cursor; }
    uint8_t* getBasePointer(Pool pool) { return initialized(pool).base; }

    /// Gives the pool a new buffer, or returns false if the command buffer's resource list is full.
    [[nodiscard]] bool grow(Pool pool, Growth growth = Growth::Fresh);
    /// Gives the pool a new buffer, and doubles the size of this and all later ones.
    [[nodiscard]] bool resize(Pool pool);

    /// After this call, reserve() no longer ends the process if the resource list is full. Instead, it takes memory
    /// that the GPU cannot read.
    void allowUnlistedMemory() { allowsUnlistedMemory_ = true; }
    /// Whether the current command must be skipped, since some of its data is in memory that the GPU cannot read.
    bool hasUnlistedMemory() const { return hasUnlistedMemory_; }
    /// Uses a buffer that the resource list has no room for. Ends the process unless allowUnlistedMemory() was called.
    void moveToUnlistedBuffer(Pool pool, size_t size);

    /// Gives up the pool's buffer, so that later encoders take a new one. Call this only between commands.
    void retire(Pool pool);

    /// Sets up all pools, except unused ones that get a buffer only at their first use.
    void beginCommand();
    /// Tells the command buffer's storage how much of each buffer is used.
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
    /// The buffers of Pool::CpuOnly, the current one last. Earlier ones may hold records that are still needed.
    std::vector<std::unique_ptr<uint8_t[]>> cpuOnlyBuffers_;
};

enum eZQVDataBufferReserveFlags : uint32_t {
    kReserveAtCursor = 0,
    /// Extends the last reservation instead of replacing it.
    kReserveExtend = 1,
};

/// How a compute control stream continues in a new buffer.
struct CDMLinkStyle {
    bool withCpuPointer = false;
    /// No substream may be selected at a jump, so this one is selected again in the new buffer.
    uint32_t substream = CDM::kNoSubstream;
};

void zqvaSwitchCDMBuffer(Pool pool, DataBufferAllocator& allocator, size_t size, CDMLinkStyle link);

/// Reserves `size` bytes of a compute control stream. If its buffer is full, the stream jumps to a new one.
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
