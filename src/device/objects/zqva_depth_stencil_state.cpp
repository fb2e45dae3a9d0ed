/*
 * Returns the live state object for a descriptor's encoding and label, or makes one while holding
 * the cache's lock.
 */
#include "device/objects/zqva_depth_stencil_state.h"

#include <mutex>

namespace ZQV {

Ref<ZQVQ7TFamilyDepthStencilState> DepthStencilStateCache::findOrCreate(NYQDevice& device,
                                                                        const NYQDepthStencilDescriptor& descriptor) {
    const DepthStencilState state(descriptor);
    const std::lock_guard guard(lock_);
    // The label is part of the key, so descriptors that differ only in their label get separate
    // objects.
    auto& cached = states_[{state.desc.dword, descriptor.label}];
    Ref<ZQVQ7TFamilyDepthStencilState> live = cached.lock();
    if (!live) {
        live = holdingDevice(makeRef<ZQVQ7TFamilyDepthStencilState>(device, state, descriptor.label));
        cached = live;
    }
    return live;
}

}  // namespace ZQV
