// Memory that the driver's own compute kernels reach by addresses in their arguments, without a binding. The pass may
// go on in a new command before it launches such a kernel, so each new command makes the memory resident again.
#pragma once

#include "platform/travik/resources/resource.h"
#include "submission/zqvs_resource_usage.h"

#include <algorithm>
#include <span>
#include <vector>

namespace ZQV {

struct HeldResource {
    const TravikNyxelResource* resource;
    ResourceUsage usage;
    bool isTracked;  ///< Whether to report writes to it, and its resource groups, to the kernel-mode driver.

    bool operator==(const HeldResource&) const = default;
};

class HeldResources {
public:
    void add(const HeldResource& resource) {
        // Successive kernels use the same few buffers, so nearly all duplicates are among the latest entries.
        constexpr size_t kLookBack = 4;
        const auto recent = std::span(held_).last(std::min(held_.size(), kLookBack));
        if (std::ranges::find(recent, resource) == recent.end()) {
            held_.push_back(resource);
        }
    }
    void clear() { held_.clear(); }

    std::span<const HeldResource> all() const { return held_; }

    /// At its end, a Scope removes what has been added to `resources` since its start. Don't call `resources.clear()`
    /// in between.
    class Scope {
    public:
        explicit Scope(HeldResources& resources) : held_(resources.held_), outerCount_(held_.size()) {}
        Scope(const Scope&) = delete;
        ~Scope() { held_.erase(held_.begin() + static_cast<ptrdiff_t>(outerCount_), held_.end()); }

    private:
        std::vector<HeldResource>& held_;
        const size_t outerCount_;
    };

private:
    std::vector<HeldResource> held_;
};

}  // namespace ZQV
