// The driver's NYQ4ArgumentTable. Its setters look up the descriptors of textures and samplers.
#pragma once

#include "bindings/zqvs_configurable_argument_table.h"

#include <nyxel/argument_table.h>

namespace ZQV {

// Puts the application's interface in front of a ConfigurableLayoutUserArgumentTable, whose
// private members the setters write as its friend. noteChange() reads and then stores the version
// in separate steps, so calls that change the same table must not overlap.
class ZQVQ7TFamilyArgumentTable_nyqnext final : public NYQ4ArgumentTable {
public:
    // The cast is unchecked: `table` must be an object of this class.
    static const ConfigurableLayoutUserArgumentTable& implOf(const NYQ4ArgumentTable& table) {
        return static_cast<const ZQVQ7TFamilyArgumentTable_nyqnext&>(table)._impl;
    }

    void initWithDescriptor(const NYQ4ArgumentTableDescriptor& descriptor, NYQDevice& device);

    void setAddress(uint64_t gpuAddress, uint32_t index) override;
    void setAddress(uint64_t gpuAddress, uint32_t attributeStride, uint32_t index) override;
    void setTexture(uint64_t resourceID, uint32_t index) override;
    void setSamplerState(uint64_t resourceID, uint32_t index) override;

    // Counts come from the sections' full sizes and can exceed the number of slots that the
    // setters accept.
    uint32_t bufferBindingCount() const override { return narrow<uint32_t>(_impl.buffers().size()); }
    uint32_t textureBindingCount() const override { return narrow<uint32_t>(_impl.textures().size()); }
    uint32_t samplerBindingCount() const override { return narrow<uint32_t>(_impl.samplers().size()); }
    void getBufferBindings(std::span<uint64_t> addresses) const override;
    void getTextureBindings(std::span<uint64_t> resourceIDs) const override;
    const uint64_t* bufferBindings() const override { return nullptr; }
    // Identifiers lie inside larger records, not side by side, so callers copy them out with
    // getTextureBindings().
    const uint64_t* textureBindings() const override { return nullptr; }
    const uint64_t* samplerBindings() const override { return nullptr; }

private:
    ConfigurableLayoutUserArgumentTable _impl;
};

}  // namespace ZQV
