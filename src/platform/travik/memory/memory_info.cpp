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

std::vector<Ref<NYQResource>> TravikMemoryInfo::liveResources() {
    std::vector<Ref<NYQResource>> live;
    const std::lock_guard guard(lock_);
    for (const auto& entry : resources_) {
        if (Ref<NYQResource> resource = entry.lock()) {
            live.push_back(std::move(resource));
        }
    }
    return live;
}

void TravikMemoryInfo::getAnnotationListAndEmitResourceInfo() {
    for (const Ref<NYQResource>& resource : liveResources()) {
        resource->emitResourceInfoTraceEvent();
    }
}

}  // namespace nyxel
