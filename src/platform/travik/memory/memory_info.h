// The live resources of a device, for traces that begin after they were made, and for tests.
#pragma once

#include "platform/system/per_thread.h"

#include <nyxel/resource.h>

#include <vector>

namespace nyxel {

class TravikMemoryInfo {
public:
    void addResource(NYQResource& resource);
    /// Forgets those that have gone. The result is how many there are, and roughly the most that there have been since
    /// the last time.
    std::pair<size_t, size_t> prune();
    std::vector<Ref<NYQResource>> liveResources();
    /// Has every live resource announce itself again.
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
