// Residency sets: allocations that stay resident together, without being named in each pass.
#pragma once

#include <nyxel/device_object.h>

namespace nyxel {

struct NYQResidencySetDescriptor {
    std::string label{};
};

/// Additions and removals take effect at the next commit().
class NYQResidencySet : public NYQDeviceObject {
public:
    virtual void addAllocation(NYQAllocation* allocation) = 0;
    virtual void removeAllocation(NYQAllocation* allocation) = 0;
    virtual bool containsAllocation(const NYQAllocation* allocation) const = 0;
    virtual uint64_t allocationCount() const = 0;

    /// On failure the changes stay pending, and the next commit tries them again.
    virtual bool commit() = 0;
};

}  // namespace nyxel
