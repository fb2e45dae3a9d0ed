// What the compute and the render commands of an indirect command buffer share.
#pragma once

#include "hardware/shader/zqvs_dispatch_checks.h"
#include "indirect/zqva_indirect_command_buffer.h"
#include "platform/system/log.h"
#include "support/zqvs_misuse.h"

#include <nyxel/indirect_command.h>

namespace ZQV {

template <class Interface, class Layout>
class IndirectCommandBase : public Interface {
public:
    /// `layout` must be a member of `buffer`, which the command keeps alive.
    IndirectCommandBase(const ZQVQ7TFamilyIndirectCommandBuffer& buffer, const Layout& layout, uint32_t index)
        : buffer_(&buffer), layout_(layout), command_(buffer.command(index)) {}

protected:
    // Why a call has no effect.
    static constexpr char kInheritsPipeline[] = "the command inherits its pipeline";
    static constexpr char kOtherTypes[] = "the buffer was made for other commandTypes";

    static NYQSize sizeOf(const CDM::Extent& extent) { return {extent[0], extent[1], extent[2]}; }
    static CDM::Extent threadsOf(const CDM::Extent& groups, const CDM::Extent& groupSize) {
        return {groups[0] * groupSize[0], groups[1] * groupSize[1], groups[2] * groupSize[2]};
    }
    /// How many whole threadgroups `threads` contains along each axis; 0 along an axis on which `groupSize` is 0.
    static CDM::Extent groupsOf(const CDM::Extent& threads, const CDM::Extent& groupSize) {
        const auto along = [&](size_t axis) { return groupSize[axis] != 0 ? threads[axis] / groupSize[axis] : 0; };
        return {along(0), along(1), along(2)};
    }

    /// Does nothing if the commands lack the stage.
    void bindBuffer(IndirectSection<GpuAddress> section, const NYQBuffer* buffer, uint64_t offset, uint32_t index,
                    const char* call = __builtin_FUNCTION()) const {
        const std::span<GpuAddress> table = command_.table(section);
        if (!section.exists()) {
            checkAllowed(!layout_.flags.inheritsBuffers(), "the command inherits its buffers", call);
        } else if (checkIndex(index, table.size(), "buffer slots", call)) {
            table[index] = (buffer ? buffer->res().programAddress : 0) + offset;
        }
    }
    int64_t attributeStrideAt(uint32_t index) const {
        const uint32_t stride = command_.slot(layout_.attributeStrides, index, kStaticAttributeStride);
        return stride != kStaticAttributeStride ? int64_t{stride} : -1;
    }
    /// Lets profiling tools overwrite the 64-bit word `index` of the arguments that the driver passes to a shader.
    template <class Arguments>
    void setDriverArgument(IndirectSection<Arguments> section, uint32_t index, uint64_t value) const {
        command_.setSlot(IndirectSection<uint64_t>{section.offset, section.stride}, index, value);
    }

    const Ref<const ZQVQ7TFamilyIndirectCommandBuffer> buffer_;
    const Layout& layout_;
    const IndirectCommandView command_;
};

}  // namespace ZQV
