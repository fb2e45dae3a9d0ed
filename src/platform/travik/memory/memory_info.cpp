/*
 * Tracks resources through weak references, so a listed resource can still be released. New
 * entries go to the caller's own list, while the other methods visit all lists. Expired entries
 * stay until a sweep drops them.
 */
#include "platform/travik/memory/memory_info.h"

namespace nyxel {

// Removes the entries of released resources whenever the list has doubled, so that a release needs no search.
void TravikMemoryInfo::addResource(NYQResource& resource) {
    WeakRef<NYQResource> entry(&resource);
    lists_.withOwn([&](List& list) {
        if (list.resources.size() >= list.sweepAt) {
            list.sweep();
            // Only prune() lowers the threshold. At 1000 entries and a threshold of 1000, 700
            // survivors raise it to 1400, but 300 leave it at 1000.
            list.sweepAt = std::max(list.sweepAt, 2 * list.resources.size());
        }
        list.resources.push_back(std::move(entry));
    });
}

void TravikMemoryInfo::List::sweep() {
    std::erase_if(resources, [](const auto& entry) { return entry.expired(); });
}

std::pair<size_t, size_t> TravikMemoryInfo::prune() {
    std::pair<size_t, size_t> counts;
    lists_.forEach([&](List& list) {
        list.sweep();
        counts.first += list.resources.size();
        // The second count adds up half of each old threshold, not the number of entries removed
        // now.
        counts.second += std::exchange(list.sweepAt, std::max(List::kFirstSweep, 2 * list.resources.size())) / 2;
        if (list.resources.capacity() > 2 * list.sweepAt) {
            list.resources.shrink_to_fit();
        }
    });
    return counts;
}

std::vector<Ref<NYQResource>> TravikMemoryInfo::liveResources() {
    std::vector<Ref<NYQResource>> live;
    lists_.forEach([&](const List& list) {
        for (const auto& entry : list.resources) {
            if (Ref<NYQResource> resource = entry.lock()) {
                live.push_back(std::move(resource));
            }
        }
    });
    return live;
}

void TravikMemoryInfo::getAnnotationListAndEmitResourceInfo() {
    // The strong references keep the resources alive until their events are emitted.
    for (const Ref<NYQResource>& resource : liveResources()) {
        resource->emitResourceInfoTraceEvent();
    }
}

}  // namespace nyxel
