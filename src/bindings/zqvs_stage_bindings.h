// What is bound to one programmable stage of a render or compute pass. A setter writes the tables that programs gather
// from, notes the resource behind the entry, and marks the slot; a draw or dispatch then makes resident what its
// program uses of the marked slots.
#pragma once

#include "bindings/zqvs_configurable_argument_table.h"
#include "bindings/zqvs_driver_buffers.h"
#include "bindings/zqvs_render_stage.h"
#include "bindings/zqvs_user_slots.h"
#include "device/zqvs_command_encoding.h"
#include "submission/zqva_context.h"

#include <nyxel/argument_table.h>
#include <nyxel/function_table.h>

namespace ZQV {

/// Whether a slot that a program uses, and at which nothing is bound, lists the null resource.
enum class NullResources : bool { Skip, Bind };

/// What distinguishes the bindings of one stage from another's.
struct StageBindingRules {
    static StageBindingRules of(RenderStage stage, const Device& device);
    static StageBindingRules ofCompute(CommandEncoding encoding);

    ResourceGroupBindingType bufferType;
    ResourceGroupBindingType textureType;
    ResourceUsage readUsage;
    Pool recordPool;                            ///< For the stage's small records.
    ArgumentMask driverOwned;                   ///< Tables of the device's or a pipeline's, in which no program writes.
    ArgumentMask mayBeEmpty;                    ///< Never replaced by the null resource.
    ArgumentMask ofPipeline{};                  ///< Those that a new program's pipeline binds again.
    bool signsIntersectionTableHandles = true;  ///< Extends their 32 bits by their sign.
    bool copiesBorderColors = true;
    bool sameTableIsNoChange = true;  ///< Whether binding the bound argument table again does nothing.
    bool listsIntersectionFunctionsWhenBound = false;
};

/// What has been bound to a stage since the last draw or dispatch.
struct StageDirtyState {
    ArgumentSet arguments;  ///< Its `renderState` holds RenderStateValue bits.
    ArgumentMask residencyBuffers;
    ArgumentMask residencyTextures;

    void markValue(RenderStateValue value) { arguments.renderState.set(toUnderlying(value)); }
};

/// Where a stage's setters leave their marks.
struct StageMarks {
    StageDirtyState& slots;
    uint64_t& summary;  ///< Gains these bits. Stages may share it.
    uint64_t argumentsChanged = 0;
    uint64_t buffersNeedResidency = 0;
    uint64_t texturesNeedResidency = 0;
};

/// Is told what a stage makes resident, except for the driver's tables and the companions of textures.
class ResidencyObserver {
public:
    virtual void noteResident(const NYQResource& resource, ResourceUsage usage) = 0;

protected:
    ~ResidencyObserver() = default;
};

class StageBindings {
public:
    template <class DriverTable, uint32_t SlotCount>
    StageBindings(ContextCommon& context, CommandEncoding encoding, const StageBindingRules& rules, StageMarks marks,
                  DriverTable& driverTable, DriverBuffers<SlotCount>& driverBuffers)
        : StageBindings(context, encoding, rules, marks, &driverTable, driverBuffers.gpuAddresses) {}
    StageBindings(const StageBindings&) = delete;

    // The application's bindings. Null unbinds. Without the encoder's own table, only the driver's slots can be set.

    void setBuffer(const NYQResource* buffer, uint64_t offset, uint32_t slot, uint32_t stride = 0);
    void setBufferOffset(uint64_t offset, uint32_t slot, uint32_t stride = 0);
    /// Bytes in a pool of the open command, which therefore need no residency. Later offsets count from them.
    void setBufferView(GpuAddress address, uint64_t length, const NYQResource* pool, uint32_t slot,
                       uint32_t stride = 0);
    void setTexture(const NYQTexture* texture, uint32_t slot);
    void setSampler(const NYQSamplerState* sampler, uint32_t slot);
    /// Binds the device's sampler that differs from it in these.
    void setClampedSampler(const NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp, uint32_t slot);
    void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t slot) {
        setHandle(table ? narrow<uint32_t>(table->resourceIndex()) : 0, table, slot);
    }
    void setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t slot);
    void setAccelerationStructure(const NYQAccelerationStructure* structure, uint32_t slot);
    /// For what programs name by a handle. `memory` is what is behind it.
    void setHandle(uint64_t handle, const NYQResource* memory, uint32_t slot);

    // Lists for the slots from `first` on. One that does not fit them is reported, and binds nothing.

    template <class Object>
    void setEach(const UserSlots& slots, void (StageBindings::*set)(const Object*, uint32_t),
                 std::span<Object* const> objects, uint64_t first, const char* call = __builtin_FUNCTION()) {
        if (checkSlots(slots, first, objects.size(), call)) {
            for (const Object* object : objects) {
                (this->*set)(object, narrow<uint32_t>(first++));
            }
        }
    }
    /// Unless `strides` is empty, a buffer whose stride is too large is left out.
    void setBuffers(std::span<NYQBuffer* const> buffers, std::span<const uint64_t> offsets,
                    std::span<const uint64_t> strides, uint64_t first, const char* call = __builtin_FUNCTION());
    void setClampedSamplers(std::span<NYQSamplerState* const> samplers, std::span<const float> lodMinClamps,
                            std::span<const float> lodMaxClamps, uint64_t first,
                            const char* call = __builtin_FUNCTION());

    void setArgumentTable(NYQ4ArgumentTable* table);
    NYQ4ArgumentTable* argumentTable() const { return argumentTable_.get(); }
    /// Marks the slots of the argument table that the program reads and that have changed since the last call.
    void pollArgumentTable() {
        if (configurable_ && configurable_->version() != argumentTableVersion_) {
            markTableChanges();
        }
    }

    // What the calls above come to, and the driver's own bindings.

    /// Leaves the marks to the caller.
    void placeMemory(uint32_t slot, GpuAddress address, const NYQResource* resource) {
        setEntry(slot, address);
        resources_[slot] = resource;
    }
    /// Memory that is listed already.
    void setListedMemory(uint32_t slot, GpuAddress address, const NYQResource* resource) {
        placeMemory(slot, address, resource);
        markArgument(slot);
    }
    /// Memory that a draw or dispatch lists if its program uses it.
    void setMemoryToList(uint32_t slot, GpuAddress address, const NYQResource* resource) {
        placeMemory(slot, address, resource);
        markBuffer(slot);
    }
    /// Without a block, the program finds none, and not the last pipeline's.
    void setHeapBlock(uint32_t slot, const HeapAllocation* block) {
        const bool exists = block && *block;
        setMemoryToList(slot, exists ? block->gpuAddress() : 0, exists ? block->resource() : nullptr);
    }
    /// For tools: leaves no mark, and passes over a slot that the stage lacks.
    void setAddress(uint32_t slot, GpuAddress address) {
        if (slot < kUserTableBuffers ? own_.has_value() : slot - kUserTableBuffers < driverAddresses_.size()) {
            setEntry(slot, address);
        }
    }
    /// The resource may be null, if somebody else keeps it resident.
    void setTextureArgument(uint32_t slot, const TextureArgument& argument, const NYQResource* resource,
                            bool isCompressed);
    GpuAddress driverBuffer(uint32_t slot) const { return driverAddresses_[slot - kUserTableBuffers]; }
    std::span<const GpuAddress> driverBuffers() const { return driverAddresses_; }

    /// In the newer interface, kernels of the driver's read a table of the encoder's own. The first that needs it
    /// makes it.
    FixedArgumentTable& ownTable() { return own_ ? own_->table : createOwnTable(); }

    // Programs and residency.

    /// Marks for residency what the program uses or writes and the one before did not. In the newer interface, only
    /// the driver's kernels have anything but the driver's buffers made resident.
    void setProgram(const ProgramUse& use, bool isDrivers = false);
    bool usesBuffer(uint32_t slot) const { return use_.buffers.test(slot); }
    ArgumentMask usedBuffers() const { return use_.buffers; }

    /// The marked buffers and textures that the program uses.
    void makeMarkedBuffersResident();
    void makeMarkedTexturesResident();
    /// All that it uses: for a new command, or a tile dispatch.
    void makeAllResident(NullResources nulls);
    void bindBufferResource(uint32_t slot, bool written, NullResources nulls);
    bool writesCompressedTexture() const {
        const ArgumentMask compressed = readsOwnTable_  ? compressedTextures_
                                        : configurable_ ? configurable_->compressedTextures()
                                                        : ArgumentMask();
        return (compressed & use_.writtenTextures).any();
    }
    /// After the end of a command, which makes the tracker forget the groups of what is bound.
    void restoreResourceGroups();
    /// As in a new encoder. What only the driver can bind stays.
    void unbindAll();

    /// What the program reads.
    const ArgumentSections& sections() const { return readsOwnTable_ ? ownSections_ : tableSections_; }
    /// What the application has bound, in either generation. Empty without an argument table.
    std::span<const GpuAddress> userBuffers() const;
    std::span<const uint32_t> attributeStrides() const;
    const NYQResource* resourceAt(uint32_t slot) const { return resources_[slot]; }
    Pool recordPool() const { return rules_.recordPool; }

    ResidencyObserver* observer = nullptr;
    /// `depthAttachmentSampled` is set when a texture in this allocation is made resident.
    uint32_t depthAttachmentID = 0;
    bool depthAttachmentSampled = false;
    /// Which memory orders setTexture() has been given. A new command counts only what is still bound.
    void noteTextureOrders();
    bool hasLinearTextures = false;
    bool hasTiledTextures = false;

private:
    struct OwnBindings {
        OwnBindings() {}  // If it were defaulted, emplace() would clear everything first.

        FixedArgumentTable table;
        ArgumentMask filledTextures;                       ///< Those of the table that have contents.
        std::array<GpuAddress, kRenderSlotCount> bases{};  ///< What a later offset is added to.
        std::array<const NYQResource*, FixedArgumentTable::kTextures> textures;  ///< Of the bound slots only.
    };

    StageBindings(ContextCommon& context, CommandEncoding encoding, const StageBindingRules& rules, StageMarks marks,
                  void* driverTable, std::span<GpuAddress> driverAddresses);

    void setEntry(uint32_t slot, GpuAddress address) {
        (slot < kUserTableBuffers ? own_->table.buffers[slot] : driverAddresses_[slot - kUserTableBuffers]) = address;
    }
    void markArgument(uint32_t slot) {
        marks_.slots.arguments.buffers.set(slot);
        marks_.summary |= marks_.argumentsChanged;
    }
    void markBuffer(uint32_t slot) {
        marks_.slots.arguments.buffers.set(slot);
        marks_.slots.residencyBuffers.set(slot);
        marks_.summary |= marks_.argumentsChanged | marks_.buffersNeedResidency;
    }
    void markTableChanges();
    FixedArgumentTable& createOwnTable();
    void fillTexturesInUse();
    /// `memory` gives the base, the length and the resource. Null empties the slot.
    void bindMemory(uint32_t slot, const NYQResource* memory, GpuAddress entry, uint32_t stride = 0);
    void bindNullResource(uint32_t slot, ResourceUsage usage);
    void bindFunctionTable(const FunctionTableResidency& table, ResourceUsage usage);
    void bindTextureResources(uint32_t slot, bool written);
    void list(const NYQResource& resource, ResourceUsage usage) {
        context_.listWithoutHolding(resource, usage);
        if (observer) [[unlikely]] {
            observer->noteResident(resource, usage);
        }
    }
    ResourceUsage usageFor(bool written) const {
        return written ? rules_.readUsage | rules_.readUsage << 1 : rules_.readUsage;
    }

    ContextCommon& context_;
    const CommandEncoding encoding_;
    const StageBindingRules rules_;
    const StageMarks marks_;
    void* const driverTable_;
    const std::span<GpuAddress> driverAddresses_;

    ArgumentSections ownSections_ = ArgumentSections::fixedLayout(driverTable_, nullptr);
    ArgumentSections tableSections_ = ownSections_;
    ProgramUse use_;
    bool readsOwnTable_ = encoding_ == CommandEncoding::Classic;
    ArgumentMask boundTextures_;
    ArgumentMask compressedTextures_;
    Ref<NYQ4ArgumentTable> argumentTable_;
    const ConfigurableLayoutUserArgumentTable* configurable_ = nullptr;
    uint64_t argumentTableVersion_ = 0;  ///< Whose changes are marked.
    ArgumentSet tableReads_;             ///< What the program would read of one.
    std::array<const NYQResource*, kRenderSlotCount> resources_{};
    std::optional<OwnBindings> own_;
};

inline void StageBindings::bindBufferResource(uint32_t slot, bool written, NullResources nulls) {
    const ResourceUsage usage = usageFor(written);
    const NYQResource* resource = resources_[slot];
    if (!resource) {
        if (nulls == NullResources::Bind) {
            bindNullResource(slot, usage);
        }
    } else if (rules_.driverOwned.test(slot)) {
        context_.listWithoutHolding(*resource, kUsageDriver);
    } else {
        context_.resourceGroupUsage.bindResource(resource->res(), rules_.bufferType, slot, usage);
        list(*resource, usage);
        if (const FunctionTableResidency* table = FunctionTableResidency::of(*resource)) [[unlikely]] {
            bindFunctionTable(*table, usage);
        }
    }
}

inline void StageBindings::makeMarkedBuffersResident() {
    for (const uint32_t slot : marks_.slots.residencyBuffers & use_.buffers) {
        bindBufferResource(slot, use_.writtenBuffers.test(slot), NullResources::Skip);
    }
}

}  // namespace ZQV
