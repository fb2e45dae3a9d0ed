// What is bound to one programmable stage of a render pass. A setter writes the tables that programs gather from, notes
// the resource behind the entry, and marks the slot; a draw then makes resident what its program uses of the marked
// slots.
#pragma once

#include "bindings/zqvs_command_encoding.h"
#include "bindings/zqvs_configurable_argument_table.h"
#include "bindings/zqvs_render_driver_tables.h"
#include "bindings/zqvs_user_argument_table.h"
#include "programs/variants/zqvs_program_variant.h"
#include "render/pass/zqvs_render_dirty_bits.h"
#include "submission/zqva_context.h"

#include <nyxel/argument_table.h>
#include <nyxel/function_table.h>

namespace ZQV {

/// Whether an index that a program uses, and at which nothing is bound, lists the null resource.
enum class NullResources : bool { Skip, Bind };

class StageBindings {
public:
    template <class DriverTable>
    StageBindings(ContextCommon& context, RenderDirtyBits& dirty, RenderStage stage, CommandEncoding encoding,
                  DriverTable& driverTable)
        : StageBindings(context, dirty, stage, encoding, &driverTable, driverTable.head.buffers) {}
    StageBindings(const StageBindings&) = delete;

    // The application's bindings. Null unbinds. Without the classic table, only the driver's indices can be set.

    void setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index, uint32_t stride = 0);
    void setBufferOffset(uint64_t offset, uint32_t index, uint32_t stride = 0);
    /// Bytes in a pool of the open command, which therefore need no residency.
    void setBufferView(GpuAddress address, uint64_t length, const NYQResource* pool, uint32_t index,
                       uint32_t stride = 0);
    void setTexture(const NYQTexture* texture, uint32_t slot);
    void setSampler(const NYQSamplerState* sampler, uint32_t slot);
    void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t index);
    void setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t index);
    void setAccelerationStructure(const NYQAccelerationStructure* structure, uint32_t index);

    void setArgumentTable(NYQ4ArgumentTable* table);
    /// Marks all of the argument table's slots if it has been written since the last call.
    void pollArgumentTable() {
        if (configurable_ && configurable_->captureIfChanged(argumentTableVersion_)) {
            markArgumentTable();
        }
    }

    // The driver's.

    /// Memory that is listed already.
    void setDriverBuffer(uint32_t index, GpuAddress address, const NYQResource* resource, const void* cpu = nullptr) {
        setEntry(index, address, cpu);
        resources_[index] = resource;
        markArgument(index);
    }
    /// Memory that a draw lists if its program uses it.
    void setResidentDriverBuffer(uint32_t index, GpuAddress address, const NYQResource* resource,
                                 const void* cpu = nullptr) {
        setDriverBuffer(index, address, resource, cpu);
        markResidency(index);
    }
    GpuAddress driverBuffer(uint32_t index) const { return driverBuffers_.gpu(index); }
    std::span<const GpuAddress> driverBuffers() const { return driverBuffers_.gpuAddresses; }
    /// `which` is signed: a tool reaches the application's slots with a negative one.
    void setToolsDispatchBuffer(GpuAddress address, uint32_t which) {
        const uint32_t index = kBufferToolsDispatch + which;
        if (classic_ || index >= kUserBufferSlots) {
            setEntry(index, address, nullptr);
        }
        toolsRecordPending |= index >= kUserBufferSlots;
    }

    // Programs and residency.

    /// Marks for residency what the variant uses or writes and the one before did not. It may be null.
    void setVariant(const ProgramVariant* variant);
    bool usesBuffer(uint32_t index) const { return use_.buffers.test(index); }
    ArgumentMask usedBuffers() const { return use_.buffers; }

    /// The marked buffers and textures that the program uses.
    void makeMarkedBuffersResident();
    void makeMarkedTexturesResident();
    /// All that it uses: for a new command, or a tile dispatch.
    void makeAllResident(NullResources nulls);
    void bindBufferResource(uint32_t index, bool written, NullResources nulls);
    void bindTextureResources(uint32_t slot, bool written);
    bool writesCompressedTexture() const {
        return ((configurable_ ? configurable_->compressedTextures() : compressedTextures_) & use_.writtenTextures)
            .any();
    }

    const ArgumentSections& sections() const { return sections_; }
    /// The application's buffer addresses and strides, in either generation.
    std::span<const GpuAddress> userBuffers() const;
    std::span<const uint32_t> attributeStrides() const;
    const NYQResource* resourceAt(uint32_t index) const { return resources_[index]; }
    /// For the stage's small records.
    Pool pool() const { return isFragmentSide(stage_) ? Pool::FragmentArguments : Pool::Arguments; }

    /// A tools buffer has been set, and no draw has written its record yet.
    bool toolsRecordPending = false;
    /// `depthAttachmentSampled` is set when a texture in this allocation is made resident.
    uint32_t depthAttachmentID = 0;
    bool depthAttachmentSampled = false;
    /// Which memory orders setTexture() has been given. A new command counts only what is still bound.
    void noteTextureOrders();
    bool hasLinearTextures = false;
    bool hasTiledTextures = false;

private:
    struct BufferBase {
        GpuAddress gpu = 0;
        const std::byte* cpu = nullptr;
    };

    struct ClassicBindings {
        explicit ClassicBindings(const Device& device) : table(device) {}

        FixedArgumentTable table;
        std::array<BufferBase, kRenderBufferIndexCount> bases{};                ///< What a later offset is added to.
        std::array<const NYQTexture*, FixedArgumentTable::kTextures> textures;  ///< Of the bound slots only.
    };

    struct ProgramUse {
        ArgumentMask buffers, writtenBuffers, textures, writtenTextures;
    };

    StageBindings(ContextCommon& context, RenderDirtyBits& dirty, RenderStage stage, CommandEncoding encoding,
                  void* driverTable, DriverBufferTable& driverBuffers);

    void setEntry(uint32_t index, GpuAddress gpu, const void* cpu) {
        if (index < kUserBufferSlots) {
            classic_->table.buffers[index] = gpu;
            classic_->table.cpuAddresses[index] = cpu;
        } else {
            driverBuffers_.gpu(index) = gpu;
            driverBuffers_.cpu(index) = cpu;
        }
    }
    void markArgument(uint32_t index) {
        marks_.arguments.buffers.set(index);
        renderStateBits_ |= argumentsChanged_;
    }
    void markResidency(uint32_t index) {
        marks_.residencyBuffers.set(index);
        renderStateBits_ |= buffersNeedResidency_;
    }
    void markArgumentTable();
    void locateSections();
    /// `memory` gives the base, the length and the resource. Null empties the index.
    void bindMemory(uint32_t index, const NYQResource* memory, GpuAddress entry, uint64_t cpuOffset = 0);
    ResourceUsage usageFor(bool written) const { return written ? readUsage_ | readUsage_ << 1 : readUsage_; }

    ContextCommon& context_;
    StageDirtyState& marks_;
    uint64_t& renderStateBits_;
    // The stage's bits in that word; none for the tile stage.
    const uint64_t argumentsChanged_;
    const uint64_t buffersNeedResidency_;
    const uint64_t texturesNeedResidency_;
    const RenderStage stage_;
    const ResourceUsage readUsage_;
    const ResourceGroupBindingType bufferType_;
    const ResourceGroupBindingType textureType_;
    void* const driverTable_;
    DriverBufferTable& driverBuffers_;

    ArgumentSections sections_ = ArgumentSections::fixedLayout(driverTable_, nullptr);
    ProgramUse use_;
    ArgumentMask boundTextures_;
    ArgumentMask compressedTextures_;
    Ref<NYQ4ArgumentTable> argumentTable_;
    const ConfigurableLayoutUserArgumentTable* configurable_ = nullptr;
    uint64_t argumentTableVersion_ = ConfigurableLayoutUserArgumentTable::kAlwaysChanged;
    std::array<const NYQResource*, kRenderBufferIndexCount> resources_{};
    std::optional<ClassicBindings> classic_;
};

}  // namespace ZQV
