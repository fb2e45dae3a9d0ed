// Lists a device's live resources, for traces that begin later, and for tests.
#pragma once

#include "platform/system/per_thread.h"

#include <nyxel/resource.h>

#include <vector>

namespace nyxel {

class TravikMemoryInfo {
public:
    void addResource(NYQResource& resource);
    /// Removes released resources. Returns the number of live resources, and roughly their largest number since the
    /// last call.
    std::pair<size_t, size_t> prune();
    std::vector<Ref<NYQResource>> liveResources();
    /// Makes every live resource emit its trace event again.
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
