// The newer interface's command allocator. Beside the memory of command buffers it keeps the state blocks of their
// encoders, and it counts as activity of the device from its first command buffer until its reset.
#pragma once

#include "memory/zqvs_pooled_allocator.h"
#include "platform/travik/commands/command_queue4.h"
#include "support/zqvs_base.h"

#include <memory>

namespace ZQV {

class Device;

/// Destroys a lent object and returns its block. Until then it keeps the block's allocator alive.
struct LentDeleter {
    PooledAllocator* blocks = nullptr;
    void* object = nullptr;
    void (*destroy)(PooledAllocator& blocks, void* object) = nullptr;
    Ref<NYQObject> allocator{};

    void operator()(const void*) {
        destroy(*blocks, object);
        allocator.reset();
    }
};

/// An object in a block of a command allocator. It converts to Lent<void>, for an owner that cannot name its class.
template <class T>
using Lent = std::unique_ptr<T, LentDeleter>;

/// A command allocator's blocks for one kind of state. They come back on the thread that commits, while another may
/// encode with the allocator.
class StateBlockCache : private PooledAllocator {
public:
    explicit StateBlockCache(NYQObject& allocator) : PooledAllocator(SIZE_MAX, 0), allocator_(allocator) {}

    /// Null when the host has no memory.
    template <class T, class... Arguments>
    Lent<T> make(Arguments&&... arguments) {
        T* const object = PooledAllocator::make<T>(std::forward<Arguments>(arguments)...).release();
        if (!object) {
            return nullptr;
        }
        const auto destroy = [](PooledAllocator& blocks, void* lent) { PooledDeleter{&blocks}(static_cast<T*>(lent)); };
        return {object, {this, object, destroy, &allocator_}};
    }
    using PooledAllocator::allocatedBytes;

private:
    NYQObject& allocator_;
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
    std::atomic<bool> commandBufferActivity_ = false;
};

}  // namespace ZQV
