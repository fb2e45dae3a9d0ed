// Residency sets. The driver passes the resources of each allocation to the kernel's resource group. It counts the
// users of memory that pipelines and function tables share, so that this stays resident until the last user is removed.
#pragma once

#include "platform/system/callable.h"
#include "platform/travik/memory/residency_set.h"
#include "support/zqvs_base.h"

#include <unordered_map>

namespace ZQV {

using ResourceVisitor = sys::FunctionRef<void(TravikNyxelResource&)>;

/// A second base class of pipelines and intersection function tables, which use internal resources.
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
