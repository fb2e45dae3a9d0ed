// Residency sets, and the kernel's resource groups behind them.
#pragma once

#include "platform/travik/resources/resource.h"

#include <nyxel/residency_set.h>

#include <map>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace nyxel {

/// Allocations that the kernel keeps resident together. An allocation that was added twice must be removed twice.
class TravikResourceGroup {
public:
    /// In ascending order.
    std::vector<uint32_t> resourceIDs() const;

private:
    friend int TravikResourceGroupUpdateResources(TravikResourceGroup&, std::span<const uint32_t>,
                                                  std::span<const uint64_t>);

    mutable std::mutex lock_;
    std::map<uint32_t, uint32_t> additions_;  ///< The number of additions, keyed by resource identifier.
};

/// The kernel takes the `resourceID` of each added resource, but the `globalID` of each removed resource. It uses only
/// the lower half of the `globalID`, which is the `resourceID`. Returns 0 or an `errno` value.
int TravikResourceGroupUpdateResources(TravikResourceGroup& group, std::span<const uint32_t> added,
                                       std::span<const uint64_t> removed);

/// Thread-safe. Keeps an allocation alive until its removal is committed.
class TravikNyxelResidencySet : public NYQResidencySet {
public:
    bool initWithDevice(TravikDevice& device, const NYQResidencySetDescriptor& descriptor,
                        const TravikResourceArgs& args);

    void addAllocation(NYQAllocation* allocation) override;
    void removeAllocation(NYQAllocation* allocation) override;
    bool containsAllocation(const NYQAllocation* allocation) const override;
    uint64_t allocationCount() const override;
    bool commit() override;

    TravikResourceGroup _groupRef;

protected:
    /// Passes the changes to the kernel. Called by commit(), which holds the set's lock.
    virtual bool _commitAddedAllocations(std::span<NYQAllocation* const> added,
                                         std::span<NYQAllocation* const> removed) = 0;

private:
    struct Member {
        Ref<NYQAllocation> allocation;
        bool wanted = false;
        bool committed = false;
    };

    mutable std::mutex lock_;
    std::unordered_map<const NYQAllocation*, Member> members_;
    std::vector<NYQAllocation*> changed_;  ///< Added or removed since the last commit, in order, with possible repeats.
};

/// A list of residency sets, without duplicates.
class TravikNyxelResidencySetList {
public:
    void add(NYQResidencySet* set);
    void add(const TravikNyxelResidencySetList& other);
    /// Returns the removed set. Hold no lock when you release it, as its destructor may call the application.
    Ref<TravikNyxelResidencySet> remove(const NYQResidencySet* set);
    void clear() { sets_.clear(); }
    std::span<const Ref<TravikNyxelResidencySet>> sets() const { return sets_; }

private:
    std::vector<Ref<TravikNyxelResidencySet>> sets_;
};

}  // namespace nyxel
