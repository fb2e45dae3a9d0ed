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

/// Whether the null resource is listed for a slot that a program uses but that has nothing bound.
enum class NullResources : bool { Skip, Bind };

/// What distinguishes the bindings of one stage from another's.
struct StageBindingRules {
    static StageBindingRules of(RenderStage stage, const Device& device);
    static StageBindingRules ofCompute(CommandEncoding encoding);

    ResourceGroupBindingType bufferType;
    ResourceGroupBindingType textureType;
    ResourceUsage readUsage;
    Pool recordPool;            ///< Where small records of the stage are allocated.
    ArgumentMask driverOwned;   ///< Slots with tables of the device or a pipeline, which no program writes.
    ArgumentMask mayBeEmpty;    ///< Slots for which the null resource is never listed.
    ArgumentMask ofPipeline{};  ///< Slots that every new pipeline binds.
    /// Whether the 32-bit handles of intersection function tables are sign-extended.
    bool signsIntersectionTableHandles = true;
    bool copiesBorderColors = true;
    bool sameTableIsNoChange = true;  ///< Whether binding the bound argument table again does nothing.
    bool listsIntersectionFunctionsWhenBound = false;
};

/// The slots of a stage that have changed since the last draw or dispatch.
struct StageDirtyState {
    ArgumentSet arguments;  ///< `renderState` holds RenderStateValue bits.
    ArgumentMask residencyBuffers;
    ArgumentMask residencyTextures;

    void markValue(RenderStateValue value) { arguments.renderState.set(toUnderlying(value)); }
};

/// Where the setters of a stage mark what has changed.
struct StageMarks {
    StageDirtyState& slots;
    uint64_t& summary;  ///< Gets the bits below for what has changed. Several stages may share it.
    uint64_t argumentsChanged = 0;
    uint64_t buffersNeedResidency = 0;
    uint64_t texturesNeedResidency = 0;
};

/// Learns what a stage makes resident, except for the driver's tables and the companions of textures.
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

    // The application's bindings. Null unbinds. In the newer interface, call ownTable() first.

    void setBuffer(const NYQResource* buffer, uint64_t offset, uint32_t slot, uint32_t stride = 0);
    void setBufferOffset(uint64_t offset, uint32_t slot, uint32_t stride = 0);
    /// Binds bytes in a pool buffer that the open command lists already. Later calls of setBufferOffset() count from
    /// `address`.
    void setBufferView(GpuAddress address, uint64_t length, const NYQResource* pool, uint32_t slot,
                       uint32_t stride = 0);
    void setTexture(const NYQTexture* texture, uint32_t slot);
    void setSampler(const NYQSamplerState* sampler, uint32_t slot);
    /// Binds a copy of the sampler that has these LOD clamps instead of its own.
    void setClampedSampler(const NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp, uint32_t slot);
    void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t slot) {
        setHandle(table ? narrow<uint32_t>(table->resourceIndex()) : 0, table, slot);
    }
    void setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t slot);
    void setAccelerationStructure(const NYQAccelerationStructure* structure, uint32_t slot);
    /// Binds an object by its handle. `memory` is made resident for each command whose programs use the slot.
    void setHandle(uint64_t handle, const NYQResource* memory, uint32_t slot);

    // Binds lists to the slots from `first` on. A list that is too long is reported, and binds nothing.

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

    // The driver's own bindings.

    /// Binds memory, but leaves it to the caller to mark the slot as changed.
    void placeMemory(uint32_t slot, GpuAddress address, const NYQResource* resource) {
        setEntry(slot, address);
        resources_[slot] = resource;
    }
    /// Binds memory that the open command lists already.
    void setListedMemory(uint32_t slot, GpuAddress address, const NYQResource* resource) {
        placeMemory(slot, address, resource);
        markArgument(slot);
    }
    /// Binds memory that a draw or dispatch must list if its program uses the slot.
    void setMemoryToList(uint32_t slot, GpuAddress address, const NYQResource* resource) {
        placeMemory(slot, address, resource);
        markBuffer(slot);
    }
    /// Binds the block. Without one, clears the slot, which may still hold the last pipeline's block.
    void setHeapBlock(uint32_t slot, const HeapAllocation* block) {
        const bool exists = block && *block;
        setMemoryToList(slot, exists ? block->gpuAddress() : 0, exists ? block->resource() : nullptr);
    }
    /// Binds an address for a profiling tool. Marks nothing, and ignores a slot that the stage lacks.
    void setAddress(uint32_t slot, GpuAddress address) {
        if (slot < kUserTableBuffers ? own_.has_value() : slot - kUserTableBuffers < driverAddresses_.size()) {
            setEntry(slot, address);
        }
    }
    /// `resource` may be null if the texture's memory is resident already.
    void setTextureArgument(uint32_t slot, const TextureArgument& argument, const NYQResource* resource,
                            bool isCompressed);
    GpuAddress driverBuffer(uint32_t slot) const { return driverAddresses_[slot - kUserTableBuffers]; }
    std::span<const GpuAddress> driverBuffers() const { return driverAddresses_; }

    /// The encoder's own table. In the newer interface, only the driver's kernels need one.
    FixedArgumentTable& ownTable() { return own_ ? own_->table : createOwnTable(); }

    // Programs and residency.

    /// Marks the slots that the program uses or writes and the previous one did not, so that their resources are made
    /// resident. In the newer interface, marks only the driver's buffers, unless the program is the driver's own.
    void setProgram(const ProgramUse& use, bool isDrivers = false);
    bool usesBuffer(uint32_t slot) const { return use_.buffers.test(slot); }
    ArgumentMask usedBuffers() const { return use_.buffers; }

    void makeMarkedBuffersResident();
    void makeMarkedTexturesResident();
    /// Lists all that the program uses, for a new command or a tile dispatch.
    void makeAllResident(NullResources nulls);
    void bindBufferResource(uint32_t slot, bool written, NullResources nulls);
    bool writesCompressedTexture() const {
        const ArgumentMask compressed = readsOwnTable_  ? compressedTextures_
                                        : configurable_ ? configurable_->compressedTextures()
                                                        : ArgumentMask();
        return (compressed & use_.writtenTextures).any();
    }
    /// Tells the tracker of resource groups again what is bound, since it forgets that when a command ends.
    void restoreResourceGroups();
    /// Unbinds all that the application can bind.
    void unbindAll();

    /// The tables from which the program's arguments are gathered.
    const ArgumentSections& sections() const { return readsOwnTable_ ? ownSections_ : tableSections_; }
    /// The application's buffers, in either interface. Empty if there is no table of them.
    std::span<const GpuAddress> userBuffers() const;
    std::span<const uint32_t> attributeStrides() const;
    const NYQResource* resourceAt(uint32_t slot) const { return resources_[slot]; }
    Pool recordPool() const { return rules_.recordPool; }

    ResidencyObserver* observer = nullptr;
    /// The kernel's ID of the depth attachment's memory. Making a texture in that memory resident sets
    /// `depthAttachmentSampled`.
    uint32_t depthAttachmentID = 0;
    bool depthAttachmentSampled = false;
    /// Sets `hasLinearTextures` and `hasTiledTextures` for a new command, by what is bound.
    void noteTextureOrders();
    bool hasLinearTextures = false;
    bool hasTiledTextures = false;

private:
    struct OwnBindings {
        OwnBindings() {}  // If this were defaulted, emplace() would clear all members first.

        FixedArgumentTable table;
        ArgumentMask filledTextures;                       ///< The texture slots of the table that are initialised.
        std::array<GpuAddress, kRenderSlotCount> bases{};  ///< The address to which setBufferOffset() adds.
        /// Only valid for slots in `boundTextures_`.
        std::array<const NYQResource*, FixedArgumentTable::kTextures> textures;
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
    /// `memory` has the base address and the length that programs check accesses against. Null clears the slot.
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
    const ConfigurableLayoutUserArgumentTable* configurable_ = nullptr;  ///< The contents of `argumentTable_`.
    uint64_t argumentTableVersion_ = 0;  ///< The version of the argument table whose changes were marked last.
    ArgumentSet tableReads_;             ///< The slots of an argument table that the program reads.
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
