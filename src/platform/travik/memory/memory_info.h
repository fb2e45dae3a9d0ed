// Lists a device's live resources, for tests, and for traces that begin after the resources were made.
#pragma once

#include "platform/system/per_thread.h"

#include <nyxel/resource.h>

#include <vector>

namespace nyxel {

class TravikMemoryInfo {
public:
    void addResource(NYQResource& resource);
    /// Removes released resources. Returns the number of live ones, and roughly the highest number since the last call.
    std::pair<size_t, size_t> prune();
    std::vector<Ref<NYQResource>> liveResources();
    /// Emits the trace event of every live resource again, for a trace that has just begun.
    void getAnnotationListAndEmitResourceInfo();

private:
    /// The resources that one thread has made.
    struct List {
        static constexpr size_t kFirstSweep = 64;

        void sweep();

        std::vector<WeakRef<NYQResource>> resources;
        size_t sweepAt = kFirstSweep;
    };

    sys::PerThread<List> lists_;
};

}  // namespace nyxel
