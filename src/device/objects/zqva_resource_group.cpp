/*
 * Gives each resource group a free identifier of its device and marks the members by setting that
 * bit in their records. Creation and destruction run on one serial queue, so two groups cannot
 * claim the same identifier or disturb one another's updates. Identifiers are reused, which is why
 * the destructor also clears the members' bits. containsResource() reads the bit directly, without
 * the queue.
 */
#include "device/objects/zqva_resource_group.h"

#include "device/zqvs_device.h"
#include "platform/system/fork.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_misuse.h"

namespace ZQV {
namespace {

constexpr uint16_t kGroupCount = 256;
constexpr uint64_t kSmallestMemberAllocation = 129;

/// The serial queue on which resource groups get and lose their identifiers and members.
struct ResourceGroupQueue {
    static Ref<sys::WorkQueue> make() { return sys::WorkQueue::serial("zqv.resource-groups"); }

    Ref<sys::WorkQueue> queue = make();
    /// A forked process needs a new queue, as the old one may wait for a thread that only the parent process has.
    const sys::InForkedProcess renewal{[] { std::construct_at(&sys::onlyOne<ResourceGroupQueue>().queue, make()); }};
};

sys::WorkQueue& resourceGroupQueue() {
    const Ref<sys::WorkQueue>& queue = sys::onlyOne<ResourceGroupQueue>().queue;
    ZQV_VERIFY(queue);
    return *queue;
}

// The set is an array of 64-bit words: group 130 is bit 2 of word 2.
bool contains(const TravikGroupSet& set, uint16_t group) {
    return testBit(set[group / 64], group % 64);
}

void assign(TravikGroupSet& set, uint16_t group, bool member) {
    set[group / 64] = member ? set[group / 64] | bit(group % 64) : set[group / 64] & ~bit(group % 64);
}

/// The record that stores the resource's `groupMembership`. For a view, this is the record of the viewed resource.
_TravikNyxelResource& backingRecord(NYQResource& resource) {
    _TravikNyxelResource& record = resource.backingResource()->res();
    return record.parent ? record.parent->object->res() : record;
}

// Resources of 128 bytes or less are passed over without an error. They get no bit, so
// containsResource() does not find them in the group.
void join(_TravikNyxelResource& record, uint16_t group) {
    if (record.info.resourceSize >= kSmallestMemberAllocation) {
        record.groupMembership.set(group, true);
    }
}

}  // namespace

Ref<ZQVQ7TFamilyResourceGroup> ZQVQ7TFamilyResourceGroup::create(Device& device,
                                                                 std::span<NYQResource* const> resources) {
    const auto exists = [](const NYQResource* resource) {
        return checkObject(resource, "resource", "newResourceGroupFromResources");
    };
    // Checked before entering the queue, as the constructor dereferences every pointer.
    if (!std::ranges::all_of(resources, exists)) {
        return nullptr;
    }
    // The search and the constructor's claim of the identifier must share one turn on the queue.
    // Otherwise another creation could find the same identifier free.
    return resourceGroupQueue().sync([&]() -> Ref<ZQVQ7TFamilyResourceGroup> {
        uint16_t identifier = 0;
        // Takes the lowest free identifier. Reaching kGroupCount means that none is left.
        while (identifier < kGroupCount && contains(device.resourceGroupIdentifiers, identifier)) {
            ++identifier;
        }
        if (resources.empty() || identifier == kGroupCount) {
            return nullptr;
        }
        return Ref<ZQVQ7TFamilyResourceGroup>::adopt(new ZQVQ7TFamilyResourceGroup(device, identifier, resources));
    });
}

// Must run on the resource group queue, as it changes the device's identifiers and the members'
// records. The references in _resources keep the members alive, so the destructor can still reach
// their records.
ZQVQ7TFamilyResourceGroup::ZQVQ7TFamilyResourceGroup(Device& device, uint16_t identifier,
                                                     std::span<NYQResource* const> resources)
    : _resourceGroup(identifier), _resources(resources.begin(), resources.end()), _device(device) {
    setDevice(&device.object);
    assign(device.resourceGroupIdentifiers, identifier, true);
    for (NYQResource* resource : resources) {
        join(backingRecord(*resource), identifier);
    }
}

ZQVQ7TFamilyResourceGroup::~ZQVQ7TFamilyResourceGroup() {
    resourceGroupQueue().sync([this] {
        // Identifier and bits are released in the same turn on the queue. A new group with this
        // number thus cannot start out with the old group's members.
        assign(_device.resourceGroupIdentifiers, _resourceGroup, false);
        for (const Ref<NYQResource>& resource : _resources) {
            backingRecord(*resource).groupMembership.set(_resourceGroup, false);
        }
    });
}

bool ZQVQ7TFamilyResourceGroup::containsResource(const NYQResource* resource) const {
    // The cast serves only to reach the record, and nothing is written. A view counts as a member
    // if the resource it views is one.
    return checkObject(resource, "resource") &&
           contains(backingRecord(const_cast<NYQResource&>(*resource)).groupMembership.groups(), _resourceGroup);
}

}  // namespace ZQV
