// Depth-stencil state objects, and the device's cache of them. Equal descriptors share one object.
#pragma once

#include "device/zqvs_device_slots.h"
#include "device/zqvs_weak_cache.h"
#include "hardware/raster/zqvs_depth_stencil_words.h"
#include "platform/system/lock.h"

namespace ZQV {

// Wraps the encoded form of a descriptor. It is const, so callers that share one object through
// the cache cannot change it for one another.
class ZQVQ7TFamilyDepthStencilState final : public NYQDepthStencilState {
public:
    ZQVQ7TFamilyDepthStencilState(NYQDevice& device, const DepthStencilState& state, std::string_view label)
        : _impl(state) {
        setDevice(&device);
        setLabel(label);
    }

    // These four only test bits of a mask that is stored with the encoded state, so they need no
    // descriptor.
    bool readsDepth() const override { return _impl.load_store_needs & kReadsDepth; }
    bool writesDepth() const override { return _impl.load_store_needs & kWritesDepth; }
    bool readsStencil() const override { return _impl.load_store_needs & kReadsStencil; }
    bool writesStencil() const override { return _impl.load_store_needs & kWritesStencil; }

    const DepthStencilState _impl;
};

/// Does not keep its states alive.
class DepthStencilStateCache {
public:
    static constexpr auto kSlot = DeviceSlot::DepthStencilStates;

    Ref<ZQVQ7TFamilyDepthStencilState> findOrCreate(NYQDevice& device, const NYQDepthStencilDescriptor& descriptor);

private:
    // Held over lookup and creation together, so that two threads with equal descriptors cannot
    // each make an object.
    sys::UnfairLock lock_;
    WeakCache<std::pair<uint64_t, std::string>, WeakRef<ZQVQ7TFamilyDepthStencilState>> states_;
};

}  // namespace ZQV
