// Residency sets. The driver turns allocations into what the kernel's group understands, and counts the memory that
// pipelines and function tables use inside, so that a shared piece stays until the last of its users has gone.
#pragma once

#include "platform/system/callable.h"
#include "platform/travik/memory/residency_set.h"
#include "support/zqvs_base.h"

#include <unordered_map>

namespace ZQV {

using ResourceVisitor = sys::FunctionRef<void(TravikNyxelResource&)>;

/// A second base of the pipeline and intersection-function-table objects.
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
