// Residency sets, and the kernel's groups of resources behind them.
#pragma once

#include "platform/travik/resources/resource.h"

#include <nyxel/residency_set.h>

#include <map>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace nyxel {

/// The allocations that the kernel keeps resident together. One that was added twice must be removed twice.
class TravikResourceGroup {
public:
    /// In ascending order.
    std::vector<uint32_t> resourceIDs() const;

private:
    friend int TravikResourceGroupUpdateResources(TravikResourceGroup&, std::span<const uint32_t>,
                                                  std::span<const uint64_t>);

    mutable std::mutex lock_;
    std::map<uint32_t, uint32_t> additions_;  ///< By resource identifier.
};

/// Adds by resource identifier and removes by global identifier. Returns 0, or an error and changes nothing.
int TravikResourceGroupUpdateResources(TravikResourceGroup& group, std::span<const uint32_t> added,
                                       std::span<const uint64_t> removed);

/// Thread-safe. It holds an allocation from its addition until its removal is committed.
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
    /// The driver brings the group up to date. Calls for one set never overlap.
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
    std::vector<NYQAllocation*> changed_;  ///< In the order of the calls; it may name a member twice.
};

/// Each set once.
class TravikNyxelResidencySetList {
public:
    void add(NYQResidencySet* set);
    void add(const TravikNyxelResidencySetList& other);
    /// Gives the set, for the caller to let go of where it holds no lock: the last user of memory may call back.
    Ref<TravikNyxelResidencySet> remove(const NYQResidencySet* set);
    void clear() { sets_.clear(); }
    std::span<const Ref<TravikNyxelResidencySet>> sets() const { return sets_; }

private:
    std::vector<Ref<TravikNyxelResidencySet>> sets_;
};

}  // namespace nyxel
