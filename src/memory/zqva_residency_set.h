// Residency sets. The kernel-mode driver keeps the resources of a set's members resident. Memory that pipelines and
// function tables share has a reference count, so that it stays resident until its last user leaves the set.
#pragma once

#include "platform/system/callable.h"
#include "platform/travik/memory/residency_set.h"
#include "support/zqvs_base.h"

#include <unordered_map>

namespace ZQV {

using ResourceVisitor = sys::FunctionRef<void(TravikNyxelResource&)>;

/// Lets residency sets ask a pipeline or an intersection function table which of the driver's own resources it uses.
class InternalResourceOwner {
public:
    /// Visits every resource that the object needs resident besides itself.
    virtual void enumResources(ResourceVisitor visit) const = 0;

protected:
    ~InternalResourceOwner() = default;
};

class ZQVQ7TFamilyResidencySet final : public TravikNyxelResidencySet {
public:
    static Ref<ZQVQ7TFamilyResidencySet> create(TravikDevice& device, const NYQResidencySetDescriptor& descriptor);

private:
    using SubResourceRefCountMap = std::unordered_map<const TravikNyxelResource*, uint32_t>;

    bool _commitAddedAllocations(std::span<NYQAllocation* const> added,
                                 std::span<NYQAllocation* const> removed) override;

    SubResourceRefCountMap _subResourceRefCounts;
};

}  // namespace ZQV
