// Device-wide tables of depth biases and scissor rectangles. Unused on this GPU, whose render passes have their own.
#pragma once

#include "memory/zqvs_device_internal_buffer.h"

#include <map>

namespace nyxel {
class NYQResourceList;
class TravikResourceList;
}  // namespace nyxel

namespace ZQV {

struct SharedTableEntry {
    static constexpr uint32_t kNoIndex = 0xFFFFFFFF;

    bool found() const { return index != kNoIndex; }

    uint32_t index = kNoIndex;
    GpuAddress address = 0;
    std::byte* bytes = nullptr;
    /// Whether the table still has the address that the caller passed. If so, but found() is false, the table is full.
    bool sameBuffer = false;
};

/// The constant, the slope scale and the clamp.
using DepthBiasKey = std::array<float, 3>;

struct scissorMapInfo {
    struct Rectangle {
        uint32_t firstCorner;
        uint32_t secondCorner;
        std::array<uint32_t, 2> depthRange;
        auto operator<=>(const Rectangle&) const = default;
    };

    uint32_t count = 0;
    std::array<Rectangle, 16> rectangles{};
    auto operator<=>(const scissorMapInfo&) const = default;
};

/// A table of 65,535 slots of `kSlotBytes`.
template <class Key, size_t kSlotBytes>
class SharedTable {
public:
    explicit SharedTable(TravikDevice& device) : storage_(device) {}

    /// Adds the table's buffer to both lists and returns its address, or 0 if there is no memory.
    GpuAddress getBuffer(NYQResourceList& apiList, TravikResourceList* kernelList);
    /// Empties the table and invalidates all its indices. Commands that use its old buffer keep it alive.
    void reset();

protected:
    /// Without a key, always takes new slots, which no later request finds.
    SharedTableEntry findOrCreate(const Key* key, uint32_t slotCount, GpuAddress expectedBase);

    sys::UnfairLock lock_;

private:
    std::map<Key, uint32_t> indices_;
    uint32_t nextIndex_ = 0;
    DeviceInternalBuffer storage_;
};

class DepthBiasTable : public SharedTable<DepthBiasKey, sizeof(DepthBiasKey)> {
public:
    using SharedTable::SharedTable;
    SharedTableEntry findOrCreateDepthBiasIndex(const DepthBiasKey& bias, GpuAddress expectedBase);
};

class ScissorTable : public SharedTable<scissorMapInfo, sizeof(scissorMapInfo::Rectangle)> {
public:
    using SharedTable::SharedTable;
    /// Only assigns slots: the caller writes the rectangles into them.
    SharedTableEntry findOrCreateScissorIndex(const scissorMapInfo& scissors, GpuAddress expectedBase);
};

}  // namespace ZQV
