// Resource groups. A device numbers its groups from 0 to 255, and a resource has a bit for each group that it is in.
#pragma once

#include "platform/travik/resources/resource.h"
#include "support/zqvs_base.h"

#include <nyxel/resource_group.h>

#include <optional>
#include <vector>

namespace ZQV {

class Device;

class ZQVQ7TFamilyResourceGroup final : public NYQResourceGroup {
public:
    /// Null if there are no resources, or all identifiers are in use.
    static Ref<ZQVQ7TFamilyResourceGroup> create(Device& device, std::span<NYQResource* const> resources);

    uint16_t groupIndex() const override { return _resourceGroup; }
    bool containsResource(const NYQResource* resource) const override;

private:
    ZQVQ7TFamilyResourceGroup(Device& device, uint16_t identifier, std::span<NYQResource* const> resources);
    ~ZQVQ7TFamilyResourceGroup() override;

    const uint16_t _resourceGroup;
    const std::vector<Ref<NYQResource>> _resources;
    Device& _device;
};

}  // namespace ZQV
