// The live resources of a device, for traces that begin after they were made, and for tests.
#pragma once

#include <nyxel/resource.h>

#include <mutex>
#include <vector>

namespace nyxel {

class TravikMemoryInfo {
public:
    void addResource(NYQResource& resource);
    std::vector<Ref<NYQResource>> liveResources();
    /// Has every live resource announce itself again.
    void getAnnotationListAndEmitResourceInfo();

private:
    std::mutex lock_;
    std::vector<WeakRef<NYQResource>> resources_;
    size_t sweepAt_ = 64;
};

}  // namespace nyxel
