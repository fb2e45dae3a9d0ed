/*
 * Tracks what is bound to one shader stage and which of it must be written or made resident again.
 * The setters store a table entry and the resource behind it, then mark the slot in masks and
 * raise a bit in a summary word. setProgram() intersects this with what the program reads, and the
 * residency methods walk the resulting slots. Arguments come either from a table that this class
 * owns, which Classic encoding has from the start, or from the application's argument table, whose
 * changes are found by version. Methods that write textures, samplers or the application's buffer
 * slots use the own table without testing for it, so it must exist first.
 */
#include "bindings/zqvs_stage_bindings.h"

#include "bindings/zqva_argument_table.h"
#include "texture/zqva_family_texture.h"

#include <nyxel/acceleration_structure.h>

namespace ZQV {
namespace {

using BindingType = ResourceGroupBindingType;

constexpr ArgumentMask maskOfSlots(std::initializer_list<uint32_t> slots) {
    ArgumentMask mask;
    for (const uint32_t slot : slots) {
        mask.set(slot);
    }
    return mask;
}

// Indexed by RenderStage, so the rows must keep the order of that enumeration: vertex, fragment,
// tile, object, mesh.
constexpr PerRenderStage<std::pair<BindingType, BindingType>> kBindingTypes{{{
    {BindingType::VertexBuffer, BindingType::VertexTexture},
    {BindingType::FragmentBuffer, BindingType::FragmentTexture},
    {BindingType::TileBuffer, BindingType::TileTexture},
    {BindingType::ObjectBuffer, BindingType::ObjectTexture},
    {BindingType::MeshBuffer, BindingType::MeshTexture},
}}};

// setProgram() drops residency marks still pending for these slots, unless the new program starts
// to read or write them.
constexpr ArgumentMask kPipelineBuffers =
    maskOfSlots({kRenderSlotGlobalOffsetTable, kRenderSlotConstructorTable, kRenderSlotScsConfigTable});

constexpr ArgumentMask kDriverOwnedBuffers =
    kPipelineBuffers |
    maskOfSlots({kRenderSlotTextureReadDescriptors, kRenderSlotTextureWriteDescriptors, kRenderSlotTextureExtraWords,
                 kRenderSlotSamplerHeap, kRenderSlotAccelerationStructures, kRenderSlotVisibleFunctionTables,
                 kRenderSlotIndirectionTable, kRenderSlotIntersectionFunctionTables, kRenderSlotGlobalBindings,
                 kRenderSlotTensors, kRenderSlotIntersectionPipelineSets, kRenderSlotEmulationTable});

// An empty slot in this mask does not get the device's null buffer in its place: see
// bindNullResource().
constexpr ArgumentMask kBuffersThatMayBeEmpty =
    kDriverOwnedBuffers | maskOfSlots({kRenderSlotToolsRecord, kRenderSlotToolsDispatch});

/// The buffer slots at which the tile stage finds tables of the device or of a pipeline.
constexpr ArgumentMask kTileDriverOwnedBuffers =
    (kDriverOwnedBuffers | ArgumentMask::of(kRenderSlotViewMappings)) &
    ~maskOfSlots({kRenderSlotAccelerationStructures, kRenderSlotVisibleFunctionTables, kRenderSlotIndirectionTable,
                  kRenderSlotIntersectionFunctionTables});
// Bit n of the constant stands for slot 47 + n, because the shift by 17 puts slot 64 right after
// slot 63. The lowest set bit is thus slot 47, and the highest, bit 22, is slot 69. Slots below 47
// drop out of the comparison.
static_assert((kTileDriverOwnedBuffers.low >> 47 | kTileDriverOwnedBuffers.high << 17) == 0x6C7833);

// The part that both kinds of encoding share. StageBindingRules::ofCompute() adds exactly one of
// the two masks below.
constexpr ArgumentMask kKernelDriverOwnedBuffers =
    maskOfSlots({kComputeSlotFastDivide, kComputeSlotTextureReadDescriptors, kComputeSlotTextureWriteDescriptors,
                 kComputeSlotIntersectionFunctionTables, kComputeSlotGlobalOffsetTable, kComputeSlotConstructorTable,
                 kComputeSlotAccelerationStructures, kComputeSlotScsConfigTable, kComputeSlotGlobalBindings,
                 kComputeSlotTensors, kComputeSlotIntersectionPipelineSets, kComputeSlotEmulationTable});

constexpr ArgumentMask kClassicDriverOwnedBuffers =
    maskOfSlots({kComputeSlotTextureExtraWords, kComputeSlotSamplerHeap, kComputeSlotDeviceTables,
                 kComputeSlotVisibleFunctionTables});
constexpr ArgumentMask kNewerDriverOwnedBuffers = ArgumentMask::of(kComputeSlotExecutionRecord);

}  // namespace

StageBindingRules StageBindingRules::of(RenderStage stage, const Device& device) {
    const bool isTile = stage == RenderStage::Tile;
    const bool isMeshSide = stage == RenderStage::Object || stage == RenderStage::Mesh;
    // With this option, every slot of the fragment stage may be empty, so bindNullResource() lists
    // nothing for the stage.
    const bool skipsNulls = stage == RenderStage::Fragment && device.options.has(DeviceOption::skipNullFragmentBuffers);
    return {
        .bufferType = kBindingTypes[stage].first,
        .textureType = kBindingTypes[stage].second,
        .readUsage = isFragmentSide(stage) ? kUsageFragmentRead : kUsageRead,
        .recordPool = isFragmentSide(stage) ? Pool::FragmentArguments : Pool::Arguments,
        .driverOwned = isTile ? kTileDriverOwnedBuffers : kDriverOwnedBuffers,
        .mayBeEmpty = skipsNulls ? ArgumentMask::all() : kBuffersThatMayBeEmpty,
        .ofPipeline = kPipelineBuffers,
        .signsIntersectionTableHandles = !isTile && !isMeshSide,
        .copiesBorderColors = !isTile,
        .sameTableIsNoChange = !isMeshSide,
    };
}

StageBindingRules StageBindingRules::ofCompute(CommandEncoding encoding) {
    return {
        .bufferType = BindingType::ComputeBuffer,
        .textureType = BindingType::ComputeTexture,
        .readUsage = kUsageRead,
        .recordPool = Pool::Arguments,
        .driverOwned = kKernelDriverOwnedBuffers |
                       (encoding == CommandEncoding::Classic ? kClassicDriverOwnedBuffers : kNewerDriverOwnedBuffers),
        .mayBeEmpty = ArgumentMask::all(),
        .listsIntersectionFunctionsWhenBound = true,
    };
}

// The driver table and the driver addresses are not copied: both must outlive this object, which
// keeps writing through them. Without Classic encoding, there is no own table until
// createOwnTable() runs.
StageBindings::StageBindings(ContextCommon& context, CommandEncoding encoding, const StageBindingRules& rules,
                             StageMarks marks, void* driverTable, std::span<GpuAddress> driverAddresses)
    : context_(context),
      encoding_(encoding),
      rules_(rules),
      marks_(marks),
      driverTable_(driverTable),
      driverAddresses_(driverAddresses) {
    if (encoding == CommandEncoding::Classic) {
        createOwnTable();
    }
}

// Discards the former table with its bases and texture pointers. The sections refer to the table
// inside own_, so they are built after it. The new table has no textures yet, so the slots that
// the current program may read are filled at once.
[[gnu::noinline]] FixedArgumentTable& StageBindings::createOwnTable() {
    own_.emplace();
    ownSections_ = ArgumentSections::fixedLayout(driverTable_, &own_->table);
    fillTexturesInUse();
    return own_->table;
}

/// Puts the null texture into the slots that the program may read and that have never been set.
void StageBindings::fillTexturesInUse() {
    // The program is described by a count, so gaps are filled too. With a count of 3 and only slot
    // 1 set, slots 0 and 2 get the null texture, and all three then count as filled.
    const ArgumentMask inUse = ArgumentMask::first(use_.textureCount);
    for (const uint32_t slot : inUse & ~own_->filledTextures) {
        own_->table.textures[slot] = TextureArgument::none(context_.device);
    }
    own_->filledTextures |= inUse;
}

// Buffers

void StageBindings::bindMemory(uint32_t slot, const NYQResource* memory, GpuAddress entry, uint32_t stride) {
    // The base is the start of the memory, while entry is what the program finds in the slot: an
    // address with its offset, a handle or an index. Without memory, base and length stay 0.
    GpuAddress base = 0;
    uint64_t length = 0;
    if (memory) {
        base = memory->res().programAddress;
        length = memory->res().length;
        context_.resourceGroupUsage.setResource(memory, rules_.bufferType, slot);
    }
    if (slot < kUserTableBuffers) {
        // Kept without the offset, because setBufferOffset() adds each new offset to this base.
        // Adding it to the entry would accumulate offsets.
        own_->bases[slot] = base;
        // The bounds span the whole memory, not the part after the offset, so a later change of
        // offset leaves them valid.
        own_->table.setBounds(slot, base, length);
        own_->table.attributeStrides[slot] = stride;
    } else if (own_) {
        own_->bases[slot] = base;
    }
    setMemoryToList(slot, entry, memory);
}

[[gnu::flatten]] void StageBindings::setBuffer(const NYQResource* buffer, uint64_t offset, uint32_t slot,
                                               uint32_t stride) {
    // A null buffer gives entry 0 whatever the offset. Otherwise, a buffer at 0x10000 with offset
    // 0x40 gives the entry 0x10040 and the base 0x10000, and setBufferOffset() with 0x80 then
    // gives 0x10080.
    bindMemory(slot, buffer, buffer ? buffer->res().programAddress + offset : 0, stride);
    context_.retainObject(buffer);
}

// Moves the entry within the memory that is already bound. The memory stays the same, so neither
// its bounds nor its resource is recorded again. Needs the own table, which holds the base.
void StageBindings::setBufferOffset(uint64_t offset, uint32_t slot, uint32_t stride) {
    setEntry(slot, own_->bases[slot] + offset);
    if (slot < kUserTableBuffers) {
        own_->table.attributeStrides[slot] = stride;
    }
    markArgument(slot);
}

void StageBindings::setBufferView(GpuAddress address, uint64_t length, const NYQResource* pool, uint32_t slot,
                                  uint32_t stride) {
    setListedMemory(slot, address, pool);
    if (slot < kUserTableBuffers) {
        own_->table.attributeStrides[slot] = stride;
        // Unlike setBuffer(), bounds the slot by the view and not by the whole pool. The view's
        // address also becomes the base, so later offsets count from the start of the view.
        own_->table.setBounds(slot, address, length);
    }
    if (own_) {
        own_->bases[slot] = address;
    }
}

void StageBindings::setHandle(uint64_t handle, const NYQResource* memory, uint32_t slot) {
    bindMemory(slot, memory, handle);
    context_.retainObject(memory);
}

void StageBindings::setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t slot) {
    // Clears the base, the bounds and the stride of the previous binding. For a null table,
    // nothing more is needed.
    bindMemory(slot, nullptr, 0);
    if (!table) {
        return;
    }
    const auto handle = static_cast<uint32_t>(table->gpuHandle());
    // The entry holds the low 32 bits of the handle. If the stage signs handles, bit 31 is copied
    // into the upper half: 0x80000010 becomes 0xFFFFFFFF80000010, and else stays
    // 0x0000000080000010. Handles below 0x80000000 are the same either way.
    const GpuAddress entry =
        rules_.signsIntersectionTableHandles ? static_cast<GpuAddress>(signExtend(handle, 32)) : GpuAddress{handle};
    setListedMemory(slot, entry, table);
    context_.resourceGroupUsage.setResource(table, rules_.bufferType, slot);
    context_.retainObject(table);
    if (rules_.listsIntersectionFunctionsWhenBound) {
        FunctionTableResidency::of(*table)->bindResources(context_.apiResourceList, &context_.resourceList,
                                                          rules_.readUsage);
    }
}

void StageBindings::setAccelerationStructure(const NYQAccelerationStructure* structure, uint32_t slot) {
    // The program gets an index, not an address, and 0 stands for no structure. The structure's
    // buffer is what gets tracked as the slot's memory, whereas the structure itself is retained.
    bindMemory(slot, structure ? &structure->buffer() : nullptr, structure ? structure->resourceIndex() : 0);
    context_.retainObject(structure);
}

// Textures and samplers

void StageBindings::setTextureArgument(uint32_t slot, const TextureArgument& argument, const NYQResource* resource,
                                       bool isCompressed) {
    own_->table.textures[slot] = argument;
    // Also set for the null texture, so that fillTexturesInUse() leaves the slot alone.
    own_->filledTextures.set(slot);
    own_->textures[slot] = resource;
    // Must agree with the pointer stored above: the residency methods dereference the pointer of
    // each slot in this mask without testing it.
    resource ? boundTextures_.set(slot) : boundTextures_.clear(slot);
    isCompressed ? compressedTextures_.set(slot) : compressedTextures_.clear(slot);

    marks_.slots.arguments.textures.set(slot);
    // Read by makeMarkedTexturesResident(). The mark for arguments alone would update the
    // descriptor but not make the texture resident.
    marks_.slots.residencyTextures.set(slot);
    marks_.slots.markValue(RenderStateValue::TextureBindings);
    marks_.summary |= marks_.argumentsChanged | marks_.texturesNeedResidency;
}

[[gnu::flatten]] void StageBindings::setTexture(const NYQTexture* texture, uint32_t slot) {
    context_.resourceGroupUsage.setResource(texture, rules_.textureType, slot);
    if (!texture) {
        return setTextureArgument(slot, TextureArgument::none(context_.device), nullptr, false);
    }
    const Texture& impl = ZQVQ7TFamilyTexture::implOf(*texture);
    setTextureArgument(slot, TextureArgument::of(impl), texture, impl.hasMetadata());
    (impl.hardware.isLinear() ? hasLinearTextures : hasTiledTextures) = true;
    context_.retainResource(texture);
}

// Recomputes both flags from the textures bound now. setTexture() only raises them, so replacing
// the last linear texture leaves hasLinearTextures set until this runs.
void StageBindings::noteTextureOrders() {
    hasLinearTextures = hasTiledTextures = false;
    for (const uint32_t slot : boundTextures_) {
        // The descriptor tells whether the texture is linear or tiled. Don't read this from the texture object, which
        // may have been destroyed if no draw uses it.
        const uint64_t order = SurfaceWords::kOrder.get(own_->table.textures[slot].readDescriptor[0]);
        (order == toUnderlying(ZQVHardwareTextureMemoryOrder::Linear) ? hasLinearTextures : hasTiledTextures) = true;
    }
}

void StageBindings::setSampler(const NYQSamplerState* sampler, uint32_t slot) {
    SamplerArgument& argument = own_->table.samplers[slot];
    // Setting the sampler may replace the border colour as well. Stages that don't copy border
    // colours get the previous value back.
    const auto borderColor = argument.borderColor;
    argument.set(sampler ? &ZQVQ7TFamilySampler::implOf(*sampler) : nullptr);
    if (!rules_.copiesBorderColors) {
        argument.borderColor = borderColor;
    }
    context_.retainObject(sampler);
    marks_.slots.arguments.samplers.set(slot);
    marks_.summary |= marks_.argumentsChanged;
}

void StageBindings::setClampedSampler(const NYQSamplerState* sampler, float lodMinClamp, float lodMaxClamp,
                                      uint32_t slot) {
    // Stays empty for a null sampler, which makes the call at the end clear the slot. This
    // reference ends with the method, so the copy needs another owner if it is to live longer.
    Ref<NYQSamplerState> clamped;
    if (sampler) {
        clamped = context_.device.samplers.findOrCreateSamplerWithOverride(*sampler, lodMinClamp, lodMaxClamp);
        // The application doesn't know this copy of its sampler, so the command buffer must keep the copy alive. This
        // holds even if the application keeps all other objects alive itself.
        if (!context_.apiResourceList) {
            context_.storage.driverObjects.add(clamped.get());
        }
    }
    setSampler(clamped.get(), slot);
}

// Lists of buffers or samplers

void StageBindings::setBuffers(std::span<NYQBuffer* const> buffers, std::span<const uint64_t> offsets,
                               std::span<const uint64_t> strides, uint64_t first, const char* call) {
    // A failure here binds nothing, whereas a bad stride below skips only its own slot. With first
    // = 4 and three buffers of which the second has a bad stride, slots 4 and 6 are set and slot 5
    // keeps its binding.
    if (!checkSlots(kBufferSlots, first, buffers.size(), call) ||
        !checkBufferLists(buffers.size(), offsets, strides, call)) {
        return;
    }
    for (size_t each = 0; each < buffers.size(); ++each) {
        const uint64_t stride = strides.empty() ? 0 : strides[each];
        // Checked at 64 bits, before the cast below could cut off the upper half.
        if (checkStride(stride, call)) {
            setBuffer(buffers[each], offsets[each], narrow<uint32_t>(first + each), static_cast<uint32_t>(stride));
        }
    }
}

void StageBindings::setClampedSamplers(std::span<NYQSamplerState* const> samplers, std::span<const float> lodMinClamps,
                                       std::span<const float> lodMaxClamps, uint64_t first, const char* call) {
    // Checked before the loop, so either every sampler in the list is set or none is.
    if (!checkSlots(kSamplerSlots, first, samplers.size(), call) ||
        !checkClamps(samplers.size(), lodMinClamps, lodMaxClamps, call)) {
        return;
    }
    for (size_t each = 0; each < samplers.size(); ++each) {
        setClampedSampler(samplers[each], lodMinClamps[each], lodMaxClamps[each], narrow<uint32_t>(first + each));
    }
}

// Argument tables

void StageBindings::setArgumentTable(NYQ4ArgumentTable* table) {
    // Setting the same table again can be ignored because markTableChanges() finds changes to its
    // contents. Object and mesh stages don't take this shortcut and mark everything anew.
    if (argumentTable_.get() == table && rules_.sameTableIsNoChange) {
        return;
    }
    argumentTable_ = table;
    configurable_ = table ? &ZQVQ7TFamilyArgumentTable_nyqnext::implOf(*table) : nullptr;
    tableSections_ =
        configurable_ ? configurable_->sections(driverTable_) : ArgumentSections::fixedLayout(driverTable_, nullptr);
    // Everything is marked below, so markTableChanges() need only look for changes after this
    // version.
    argumentTableVersion_ = configurable_ ? configurable_->version() : 0;

    ArgumentSet& marked = marks_.slots.arguments;
    // The contents of the two tables are not compared, so every slot that a table can supply
    // counts as changed. Buffer slots from kUserTableBuffers on are left out, as they don't come
    // from the table.
    marked.buffers |= ArgumentMask::first(kUserTableBuffers);
    marked.textures = marked.samplers = ArgumentMask::all();
    marks_.summary |= marks_.argumentsChanged | marks_.texturesNeedResidency;
}

// Marks the slots that changed since the last look and that the current program reads. An argument
// table must be set. If the version went from 7 to 9, since is 7 and 9 is remembered, so the next
// call starts from there.
void StageBindings::markTableChanges() {
    const uint64_t since = std::exchange(argumentTableVersion_, configurable_->version());
    // The member pointer picks the same kind of slot from the program's reads and from the marks,
    // so the two can't be mixed up.
    const auto mark = [&](const SlotVersions& section, ArgumentMask ArgumentSet::* slots, uint64_t summary) {
        if (section.anySince(since)) {
            if (const ArgumentMask changed = section.changedSince(since, tableReads_.*slots); changed.any()) {
                marks_.slots.arguments.*slots |= changed;
                marks_.summary |= summary;
            }
        }
    };
    mark(configurable_->bufferVersions(), &ArgumentSet::buffers, marks_.argumentsChanged);
    mark(configurable_->textureVersions(), &ArgumentSet::textures,
         marks_.argumentsChanged | marks_.texturesNeedResidency);
    mark(configurable_->samplerVersions(), &ArgumentSet::samplers, marks_.argumentsChanged);
}

// Empty if the encoding is not Classic and no argument table is set, so check the size before
// indexing. Ignores readsOwnTable_: while one of the driver's programs is set, this still returns
// the application's buffers.
std::span<const GpuAddress> StageBindings::userBuffers() const {
    return encoding_ == CommandEncoding::Classic ? own_->table.buffers
           : configurable_                       ? configurable_->buffers()
                                                 : std::span<const GpuAddress>();
}

std::span<const uint32_t> StageBindings::attributeStrides() const {
    return encoding_ == CommandEncoding::Classic ? own_->table.attributeStrides
           : configurable_                       ? configurable_->attributeStrides()
                                                 : std::span<const uint32_t>();
}

// Leaves an own table behind even if there was none before. Only the application's share of the
// driver addresses and of the resources is cleared; the driver's own bindings stay.
void StageBindings::unbindAll() {
    createOwnTable();
    std::ranges::fill(driverAddresses_.first(kUserBuffersInDriverTable), GpuAddress{});
    std::ranges::fill(std::span(resources_).first(kFirstDriverBindPoint), nullptr);
    // The new table has lost the texture pointers, so a bit left here would make the residency
    // methods dereference a pointer that is no longer set.
    boundTextures_ = compressedTextures_ = {};
}

// Residency

void StageBindings::setProgram(const ProgramUse& use, bool isDrivers) {
    const ProgramUse old = std::exchange(use_, use);
    // Taken from the full use, since the code below removes from use_ whatever the application's
    // table supplies.
    tableReads_ = {use.buffers & ArgumentMask::first(kUserTableBuffers), use.textures, use.samplers};
    readsOwnTable_ = encoding_ == CommandEncoding::Classic || isDrivers;
    // The slots whose residency this class handles. With 30 table slots and 10 driver addresses,
    // these are slots 0 to 39 if the program reads the own table, and otherwise 30 to 39.
    const ArgumentMask bindable = ArgumentMask::first(kUserTableBuffers + narrow<uint32_t>(driverAddresses_.size())) &
                                  ~ArgumentMask::first(readsOwnTable_ ? 0 : kUserTableBuffers);
    use_.buffers &= bindable;
    use_.writtenBuffers &= bindable;
    if (!readsOwnTable_) {
        use_.textures = {};
    } else if (own_) {
        // The new program may read more texture slots than the last one, and those never set still
        // lack a null texture.
        fillTexturesInUse();
    }

    // A slot that was only read needs residency again once it is written, as the usage differs. If
    // the old program reads 0 and 1, and the new one reads 1 and 2 and writes 1, then slots 1 and
    // 2 are marked.
    const ArgumentMask buffers = (use_.buffers & ~old.buffers) | (use_.writtenBuffers & ~old.writtenBuffers);
    const ArgumentMask textures = (use_.textures & ~old.textures) | (use_.writtenTextures & ~old.writtenTextures);
    // Marks from earlier calls are kept, except for the pipeline's slots, where only the new
    // program's needs count.
    marks_.slots.residencyBuffers = (marks_.slots.residencyBuffers & ~rules_.ofPipeline) | buffers;
    marks_.slots.residencyTextures |= textures;
    marks_.summary |=
        (buffers.any() ? marks_.buffersNeedResidency : 0) | (textures.any() ? marks_.texturesNeedResidency : 0);
}

// Covers slots that are marked, read by the program and not null. Doesn't clear the marks, so this
// is left to the caller.
void StageBindings::makeMarkedTexturesResident() {
    for (const uint32_t slot : marks_.slots.residencyTextures & use_.textures & boundTextures_) {
        bindTextureResources(slot, use_.writtenTextures.test(slot));
    }
}

// Ignores the marks and goes through everything that the program uses. Empty buffer slots are
// visited too, with nulls passed along for them, but null textures are skipped.
void StageBindings::makeAllResident(NullResources nulls) {
    for (const uint32_t slot : use_.buffers) {
        bindBufferResource(slot, use_.writtenBuffers.test(slot), nulls);
    }
    for (const uint32_t slot : use_.textures& boundTextures_) {
        bindTextureResources(slot, use_.writtenTextures.test(slot));
    }
}

// Does nothing if the device has no null buffer or if the slot may be empty, which for compute
// holds for every slot.
void StageBindings::bindNullResource(uint32_t slot, ResourceUsage usage) {
    if (const auto& null = context_.device.nullTexture.buffer; null && !rules_.mayBeEmpty.test(slot)) {
        context_.listWithoutHolding(*null, usage);
    }
}

void StageBindings::bindFunctionTable(const FunctionTableResidency& table, ResourceUsage usage) {
    table.bindResources(context_.apiResourceList, &context_.resourceList, usage);
    context_.resourceGroupUsage.setAndBindResource(table.companionResource(), usage);
    list(table.companionResource(), usage);
}

void StageBindings::bindTextureResources(uint32_t slot, bool written) {
    const auto noteDepth = [this](const NYQResource& resource) {
        // ID 0 means that there is no depth attachment to compare with. The flag is only ever
        // raised here, so one match among many textures is enough.
        depthAttachmentSampled |= depthAttachmentID != 0 && resource.res().info.resourceID == depthAttachmentID;
    };
    // The slot must be in boundTextures_, or this dereferences null.
    const NYQResource& texture = *own_->textures[slot];
    const ResourceUsage usage = usageFor(written);
    context_.resourceGroupUsage.bindResource(texture.res(), rules_.textureType, slot, usage);
    list(texture, usage);
    noteDepth(texture);
    if (const TextureResidency* residency = TextureResidency::of(texture)) {
        for (const NYQResource* companion : residency->auxiliaryResources) {
            if (companion) {
                // Companions are listed for reading even if the texture itself is written. They
                // are also compared with the depth attachment, so a match through a companion
                // counts.
                context_.addResource(*companion, rules_.readUsage);
                noteDepth(*companion);
            }
        }
    }
}

// Reports the bindings to the resource groups again without touching entries or marks. Buffer
// slots are reported even when null, textures only where bound, so the own table isn't accessed if
// no texture is bound.
void StageBindings::restoreResourceGroups() {
    for (uint32_t slot = 0; slot < resources_.size(); ++slot) {
        context_.resourceGroupUsage.setResource(resources_[slot], rules_.bufferType, slot);
    }
    for (const uint32_t slot : boundTextures_) {
        context_.resourceGroupUsage.setResource(own_->textures[slot], rules_.textureType, slot);
    }
}

}  // namespace ZQV
