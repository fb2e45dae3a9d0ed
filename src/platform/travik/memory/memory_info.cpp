#include "platform/travik/memory/memory_info.h"

namespace nyxel {

// Dead entries go whenever the list has doubled, so a resource pays nothing when it is released.
void TravikMemoryInfo::addResource(NYQResource& resource) {
    const std::lock_guard guard(lock_);
    if (resources_.size() >= sweepAt_) {
        std::erase_if(resources_, [](const auto& entry) { return entry.expired(); });
        sweepAt_ = std::max(sweepAt_, 2 * resources_.size());
    }
    resources_.emplace_back(&resource);
}

void TravikMemoryInfo::getAnnotationListAndEmitResourceInfo() {
    std::unique_lock guard(lock_);
    const auto snapshot = resources_;
    guard.unlock();
    for (const auto& entry : snapshot) {
        if (const Ref<NYQResource> resource = entry.lock()) {
            resource->emitResourceInfoTraceEvent();
        }
    }
}

}  // namespace nyxel
