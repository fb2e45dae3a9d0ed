// The newer interface's command allocator. Beside the memory of command buffers it keeps the state blocks of their
// encoders, and it counts as activity of the device from its first command buffer until its reset.
#pragma once

#include "platform/system/lock.h"
#include "platform/travik/commands/command_queue4.h"
#include "support/zqvs_base.h"

#include <memory>

namespace ZQV {

class Device;
class StateBlockCache;

/// Destroys a lent object and returns its block. Until then it keeps the block's allocator alive.
struct LentDeleter {
    StateBlockCache* cache = nullptr;
    void* block = nullptr;
    size_t size = 0;
    void (*destroy)(void* block) = nullptr;
    Ref<NYQObject> allocator{};

    void operator()(const void*);
};

/// An object in a block of a command allocator. It converts to Lent<void>, for an owner that cannot name its class.
template <class T>
using Lent = std::unique_ptr<T, LentDeleter>;

/// Blocks for one kind of state. Objects are constructed in place; a block is never cleared. They come back on the
/// thread that commits, while another may encode with the allocator.
class StateBlockCache {
public:
    static constexpr std::align_val_t kAlignment{64};

    explicit StateBlockCache(NYQObject& allocator) : allocator_(allocator) {}
    ~StateBlockCache();

    /// Null when the host has no memory.
    template <class T, class... Arguments>
    Lent<T> make(Arguments&&... arguments) {
        static_assert(alignof(T) <= static_cast<size_t>(kAlignment));
        const Block block = take(sizeof(T));
        if (!block.bytes) {
            return nullptr;
        }
        const auto destroy = [](void* object) { static_cast<T*>(object)->~T(); };
        return {new (block.bytes) T(std::forward<Arguments>(arguments)...),
                {this, block.bytes, block.size, destroy, &allocator_}};
    }

    uint64_t allocatedBytes() const {
        const std::lock_guard guard(lock_);
        return allocatedBytes_;
    }

private:
    friend LentDeleter;

    struct Block {
        void* bytes = nullptr;
        size_t size = 0;
    };

    Block take(size_t size);
    void giveBack(Block block);
    void free(Block block);

    NYQObject& allocator_;
    mutable sys::UnfairLock lock_;
    std::vector<Block> idle_;
    uint64_t allocatedBytes_ = 0;
};

class ZQVQ7TFamilyCommandAllocator_nyqnext final : public TravikNyxel4CommandAllocator {
public:
    ~ZQVQ7TFamilyCommandAllocator_nyqnext() override { endActivity(); }

    bool initWithDevice(Device& device, const NYQ4CommandAllocatorDescriptor& descriptor);
    bool initWithDeviceAndAliasToDevicePools(Device& device);

    uint64_t allocatedSize() const override;
    void reset() override;
    void alertCommandBufferActivityStart();

    // One encoder is open at a time, so each of these three holds a single block.
    StateBlockCache encoderBlock{*this};
    StateBlockCache framebufferBlock{*this};
    StateBlockCache auxiliaryBlock{*this};
    // Mergeable render encoders keep theirs until their command buffers are committed.
    StateBlockCache renderChunks{*this};
    StateBlockCache framebufferChunks{*this};

private:
    void initResourcePools();
    void endActivity();

    Device* device_ = nullptr;
    bool commandBufferActivity_ = false;
};

}  // namespace ZQV
