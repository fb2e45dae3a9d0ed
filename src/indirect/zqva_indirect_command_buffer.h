// An indirect command buffer: a GPU buffer with compute or render commands.
#pragma once

#include "hardware/indirect/zqvs_indirect_command_layout.h"
#include "memory/zqva_buffer.h"
#include "memory/zqva_mempool.h"

#include <nyxel/indirect_command_buffer.h>

#include <optional>
#include <variant>

namespace ZQV {

class Device;

class ZQVQ7TFamilyIndirectCommandBuffer final : public TravikResource<NYQIndirectCommandBuffer> {
public:
    enum class Type : uint32_t { Compute, Render };

    static const ZQVQ7TFamilyIndirectCommandBuffer& of(const NYQIndirectCommandBuffer& buffer) {
        return static_cast<const ZQVQ7TFamilyIndirectCommandBuffer&>(buffer);
    }

    static Ref<ZQVQ7TFamilyIndirectCommandBuffer> create(Device& device,
                                                         const NYQIndirectCommandBufferDescriptor& descriptor,
                                                         uint64_t commandCount, NYQResourceOptions options);

    uint64_t size() const override { return backingSize_; }
    uint64_t resourceIndex() const override { return slot_.first(); }
    uint64_t uniqueIdentifier() const override { return programAddress(); }
    Ref<NYQIndirectComputeCommand> indirectComputeCommandAtIndex(uint32_t index) override;
    Ref<NYQIndirectRenderCommand> indirectRenderCommandAtIndex(uint32_t index) override;
    void resetWithRange(NYQRange range) override;

    Type type() const { return static_cast<Type>(layout_.index()); }
    const ComputeIndirectLayout& computeLayout() const { return std::get<ComputeIndirectLayout>(layout_); }
    const RenderIndirectLayout& renderLayout() const { return std::get<RenderIndirectLayout>(layout_); }
    IndirectLayoutFlags flags() const {
        return std::visit([](const auto& layout) { return layout.flags; }, layout_);
    }
    uint32_t commandCount() const {
        return std::visit([](const auto& layout) { return layout.commandCount; }, layout_);
    }
    NYQIndirectCommandType commandTypes() const { return commandTypes_; }
    bool supportsRayTracing() const { return supportsRayTracing_; }

    ZQVBuffer& buffer() const { return *_buffer; }
    /// The address for programs and for compute streams. The words of render streams hold it less 2^36.
    GpuAddress programAddress() const { return _res.programAddress; }
    bool isInAperture() const { return programAddress() != _buffer->gpuAddress(); }
    IndirectCommandView command(uint32_t index) const {
        return {static_cast<std::byte*>(_res.cpuAddress), programAddress(), index};
    }

private:
    bool layOut(Device& device, const NYQIndirectCommandBufferDescriptor& descriptor, uint64_t commandCount);
    bool allocateBackingBuffer(Device& device, NYQResourceOptions options);
    void writeInitialContents();
    void resetCommands(NYQRange range);
    template <class Command, class Layout>
    Ref<Command> commandAt(uint32_t index, const char* call) const;

    std::variant<ComputeIndirectLayout, RenderIndirectLayout> layout_;  ///< Its index() is also the type().
    NYQIndirectCommandType commandTypes_ = 0;
    bool supportsRayTracing_ = false;
    uint64_t backingSize_ = 0;  ///< The buffer's size in bytes before rounding up to pages.
    Ref<ZQVQ7TFamilyBuffer> _buffer;
    Mempool::RangeAllocation slot_;
};

/// Whether the buffer exists and contains the commands in `range`. Reports an error if not.
bool checkCommands(const NYQIndirectCommandBuffer* buffer, NYQRange range, const char* call = __builtin_FUNCTION());
/// Whether the buffer's commands are of this type. Reports an error if not.
bool checkCommandType(const NYQIndirectCommandBuffer& buffer, ZQVQ7TFamilyIndirectCommandBuffer::Type type,
                      const char* call = __builtin_FUNCTION());
/// Whether a pass of this type can execute the buffer's commands. `pipelineSupport` tells whether the pipeline that
/// commands can inherit supports indirect command buffers. Empty if the pass has no such pipeline.
bool checkExecution(const ZQVQ7TFamilyIndirectCommandBuffer& buffer, ZQVQ7TFamilyIndirectCommandBuffer::Type type,
                    std::optional<bool> pipelineSupport);

}  // namespace ZQV
