// Memory that the driver's kernels reach through records, and not through a slot. The pass may restart before it
// launches such a kernel, so each new command lists the memory again.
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
    bool isTracked;  ///< Whether resource groups track the resource. They ignore the driver's own records.

    bool operator==(const HeldResource&) const = default;
};

class HeldResources {
public:
    void add(const HeldResource& resource) {
        // Records alternate between a few buffers, so a short look back removes nearly all repeats.
        constexpr size_t kLookBack = 4;
        const auto recent = std::span(held_).last(std::min(held_.size(), kLookBack));
        if (std::ranges::find(recent, resource) == recent.end()) {
            held_.push_back(resource);
        }
    }
    void clear() { held_.clear(); }

    std::span<const HeldResource> all() const { return held_; }

    /// Removes at its end the resources that were added during its lifetime. Don't call clear() in the meantime.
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
