// What is bound to one programmable stage of a render or compute pass. Setters mark the slots that they change. The
// next draw or dispatch makes the resources in marked slots resident, if its program uses them.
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

/// Whether to make the null texture's memory resident for a slot that a program uses but that has nothing bound.
enum class NullResources : bool { Skip, Bind };

struct StageBindingRules {
    static StageBindingRules of(RenderStage stage, const Device& device);
    static StageBindingRules ofCompute(CommandEncoding encoding);

    ResourceGroupBindingType bufferType;
    ResourceGroupBindingType textureType;
    ResourceUsage readUsage;
    Pool recordPool;            ///< Gives memory for `setBytes` and other small data.
    ArgumentMask driverOwned;   ///< Slots with tables of the device or a pipeline, which no program writes.
    ArgumentMask mayBeEmpty;    ///< Buffer slots for which NullResources::Bind does nothing.
    ArgumentMask ofPipeline{};  ///< Slots for tables of the bound pipeline.
    /// Whether handles of intersection function tables are sign-extended from 32 to 64 bits.
    bool signsIntersectionTableHandles = true;
    bool copiesBorderColors = true;
    bool sameTableIsNoChange = true;  ///< Whether binding the bound argument table again does nothing.
    bool listsIntersectionFunctionsWhenBound = false;
};

/// The slots of a stage that have changed since the last draw or dispatch.
struct StageDirtyState {
    ArgumentSet arguments;  ///< Its `renderState` has a bit for each RenderStateValue.
    ArgumentMask residencyBuffers;
    ArgumentMask residencyTextures;

    void markValue(RenderStateValue value) { arguments.renderState.set(toUnderlying(value)); }
};

struct StageMarks {
    StageDirtyState& slots;
    /// The dirty flags of all the pass's stages. The masks below tell which of these flags to set for each kind of
    /// change in this stage.
    uint64_t& summary;
    uint64_t argumentsChanged = 0;
    uint64_t buffersNeedResidency = 0;
    uint64_t texturesNeedResidency = 0;
};

/// Learns what a stage makes resident, except for the driver's tables and the buffers behind sparse textures.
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

    // These setters bind objects, or null, in ownTable(). In an NYQ4 encoder, call ownTable() before them, since only
    // that call creates the table.

    void setBuffer(const NYQResource* buffer, uint64_t offset, uint32_t slot, uint32_t stride = 0);
    void setBufferOffset(uint64_t offset, uint32_t slot, uint32_t stride = 0);
    /// Binds bytes in the buffer `pool`, which must be resident already. setBufferOffset() then counts from `address`.
    void setBufferView(GpuAddress address, uint64_t length, const NYQResource* pool, uint32_t slot,
                       uint32_t stride = 0);
    void setTexture(const NYQTexture* texture, uint32_t slot);
    void setSampler(const NYQSamplerState* sampler, uint32_t slot);
    /// Binds a copy of `sampler` with `lodMinClamp` and `lodMaxClamp` in place of the sampler's own clamps.
    void setClampedSampler(const NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp, uint32_t slot);
    void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t slot) {
        setHandle(table ? narrow<uint32_t>(table->resourceIndex()) : 0, table, slot);
    }
    void setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t slot);
    void setAccelerationStructure(const NYQAccelerationStructure* structure, uint32_t slot);
    /// Binds an object by its handle. `memory` is made resident for each command whose programs use the slot.
    void setHandle(uint64_t handle, const NYQResource* memory, uint32_t slot);

    // These functions bind objects to the slots from `first` on. If there are too many objects, they report an error
    // and bind none.

    template <class Object>
    void setEach(const UserSlots& slots, void (StageBindings::*set)(const Object*, uint32_t),
                 std::span<Object* const> objects, uint64_t first, const char* call = __builtin_FUNCTION()) {
        if (checkSlots(slots, first, objects.size(), call)) {
            for (const Object* object : objects) {
                (this->*set)(object, narrow<uint32_t>(first++));
            }
        }
    }
    /// A buffer whose stride is too large is not bound. `strides` may be empty.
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
    /// Binds memory that is already resident for the command being encoded.
    void setListedMemory(uint32_t slot, GpuAddress address, const NYQResource* resource) {
        placeMemory(slot, address, resource);
        markArgument(slot);
    }
    /// Binds memory that a draw or dispatch must make resident if its program uses the slot.
    void setMemoryToList(uint32_t slot, GpuAddress address, const NYQResource* resource) {
        placeMemory(slot, address, resource);
        markBuffer(slot);
    }
    /// Binds memory of a pipeline. If the pipeline has none for this slot, clears what the last pipeline bound there.
    void setHeapBlock(uint32_t slot, const HeapAllocation* block) {
        const bool exists = block && *block;
        setMemoryToList(slot, exists ? block->gpuAddress() : 0, exists ? block->resource() : nullptr);
    }
    /// Binds an address for a profiling tool, without marking the slot as changed. Ignores slots that the stage lacks.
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

    /// What the encoder's setters have bound. In an NYQ4 encoder, only the driver's own programs use it.
    FixedArgumentTable& ownTable() { return own_ ? own_->table : createOwnTable(); }

    /// Sets the stage's program. Marks the slots that this program uses or writes, but the last program did not, so
    /// that their resources become resident. `isDrivers` is set for the driver's own programs, which read ownTable()
    /// even in an NYQ4 encoder.
    void setProgram(const ProgramUse& use, bool isDrivers = false);
    bool usesBuffer(uint32_t slot) const { return use_.buffers.test(slot); }
    ArgumentMask usedBuffers() const { return use_.buffers; }

    void makeMarkedBuffersResident();
    void makeMarkedTexturesResident();
    /// Makes resident every resource that the program uses, for a new command or a tile dispatch.
    void makeAllResident(NullResources nulls);
    void bindBufferResource(uint32_t slot, bool written, NullResources nulls);
    bool writesCompressedTexture() const {
        const ArgumentMask compressed = readsOwnTable_  ? compressedTextures_
                                        : configurable_ ? configurable_->compressedTextures()
                                                        : ArgumentMask();
        return (compressed & use_.writtenTextures).any();
    }
    /// Tells ResourceGroupUsage again what is bound, since it forgets that when a command ends.
    void restoreResourceGroups();
    /// Unbinds all that the application can bind.
    void unbindAll();

    const ArgumentSections& sections() const { return readsOwnTable_ ? ownSections_ : tableSections_; }
    /// The addresses of the application's buffers. Empty if an NYQ4 encoder has no argument table.
    std::span<const GpuAddress> userBuffers() const;
    std::span<const uint32_t> attributeStrides() const;
    const NYQResource* resourceAt(uint32_t slot) const { return resources_[slot]; }
    Pool recordPool() const { return rules_.recordPool; }

    ResidencyObserver* observer = nullptr;
    /// The `resourceID` of the depth attachment's memory. If a bound texture lies in the same memory,
    /// `depthAttachmentSampled` gets set.
    uint32_t depthAttachmentID = 0;
    bool depthAttachmentSampled = false;
    /// For a new command, sets `hasLinearTextures` and `hasTiledTextures` from the textures that are bound.
    void noteTextureOrders();
    bool hasLinearTextures = false;
    bool hasTiledTextures = false;

private:
    struct OwnBindings {
        OwnBindings() {}  // If this were defaulted, emplace() would clear all members first.

        FixedArgumentTable table;
        ArgumentMask filledTextures;                       ///< The initialised elements of `table.textures`.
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
    /// Programs read `entry` from the slot, and check their accesses against the bounds of `memory`, if any.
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
