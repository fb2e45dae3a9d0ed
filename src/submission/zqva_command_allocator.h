// The newer interface's command allocator. It owns the memory of command buffers and the state blocks of their
// encoders. From its first command buffer until its reset, the device counts as active and keeps its cached memory.
#pragma once

#include "memory/zqvs_pooled_allocator.h"
#include "platform/travik/commands/command_queue4.h"
#include "support/zqvs_base.h"

#include <memory>

namespace ZQV {

class Device;

/// Keeps the command allocator alive until the object is destroyed and its block returned.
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

/// An object in a block of a command allocator. Lent<void> is for owners that do not know the class.
template <class T>
using Lent = std::unique_ptr<T, LentDeleter>;

/// Memory blocks for one kind of encoder state. Thread-safe, since one thread may commit while another encodes.
class StateBlockCache : private PooledAllocator {
public:
    explicit StateBlockCache(NYQObject& allocator) : PooledAllocator(SIZE_MAX, 0), allocator_(allocator) {}

    /// Returns null if there is no memory.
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

    // Holds a single block, since only one encoder is open at a time.
    StateBlockCache encoderBlock{*this};
    StateBlockCache framebufferBlock{*this};
    StateBlockCache auxiliaryBlock{*this};
    // For render passes that go on in the next command buffer. They keep their blocks until the commit.
    StateBlockCache renderChunks{*this};
    StateBlockCache framebufferChunks{*this};

private:
    void initResourcePools();
    void endActivity();

    Device* device_ = nullptr;
    std::atomic<bool> commandBufferActivity_ = false;
};

}  // namespace ZQV
