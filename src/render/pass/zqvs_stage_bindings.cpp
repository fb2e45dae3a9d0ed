/*
 * Records what is bound to one render stage and works out what a draw must list for the GPU.
 * Binding calls write an entry into the classic table or the driver's table, remember the resource
 * behind it, and set slot marks plus stage bits in state shared with the rest of the encoder.
 * setVariant() then narrows this to what the current program uses, and the residency functions
 * walk marks and use together to list resources in the context. With an argument table instead of
 * the classic one, the application's slots come from that table, and setVariant() leaves its
 * buffers out of residency.
 */
#include "render/pass/zqvs_stage_bindings.h"

#include "bindings/zqva_argument_table.h"
#include "texture/zqva_family_texture.h"

#include <nyxel/acceleration_structure.h>

namespace ZQV {
namespace {

using BindingType = ResourceGroupBindingType;

// The constructor looks up a stage's row here, so the rows must stay in the order of the
// RenderStage values. Buffers come first in each pair, textures second.
constexpr PerRenderStage<std::pair<BindingType, BindingType>> kBindingTypes{{{
    {BindingType::VertexBuffer, BindingType::VertexTexture},
    {BindingType::FragmentBuffer, BindingType::FragmentTexture},
    {BindingType::TileBuffer, BindingType::TileTexture},
    {BindingType::ObjectBuffer, BindingType::ObjectTexture},
    {BindingType::MeshBuffer, BindingType::MeshTexture},
}}};

constexpr ArgumentMask maskOfIndices(std::initializer_list<RenderBufferIndex> indices) {
    ArgumentMask mask;
    for (const RenderBufferIndex index : indices) {
        mask.set(index);
    }
    return mask;
}

// setVariant() drops pending residency marks on these, so a mark left from the previous variant
// survives only if the new variant newly uses or writes that index.
constexpr ArgumentMask kPipelineBuffers =
    maskOfIndices({kBufferGlobalOffsetTable, kBufferConstructorTable, kBufferScsConfigTable});

/// Tables of the device's or a pipeline's, in which no program writes.
constexpr ArgumentMask kDriverOwnedBuffers =
    kPipelineBuffers |
    maskOfIndices({kBufferTextureReadDescriptors, kBufferTextureWriteDescriptors, kBufferTextureExtraWords,
                   kBufferSamplerHeap, kBufferAccelerationStructures, kBufferVisibleFunctionTables,
                   kBufferIndirectionTable, kBufferIntersectionFunctionTables, kBufferGlobalBindings, kBufferTensors,
                   kBufferIntersectionPipelineSets, kBufferEmulationTable});

// With nothing bound at one of these, bindBufferResource() lists no null buffer, even if the
// caller asks for NullResources::Bind.
constexpr ArgumentMask kBuffersThatMayBeEmpty =
    kDriverOwnedBuffers | maskOfIndices({kBufferToolsRecord, kBufferToolsDispatch});

/// The tile stage draws that line a little differently.
constexpr ArgumentMask kTileDriverOwnedBuffers =
    (kDriverOwnedBuffers | ArgumentMask::of(kBufferViewMappings)) &
    ~maskOfIndices({kBufferAccelerationStructures, kBufferVisibleFunctionTables, kBufferIndirectionTable,
                    kBufferIntersectionFunctionTables});
// Bit n of the constant stands for buffer index 47 + n: the low word supplies bits 0 to 16, the
// high word the bits from 17 up. The lowest bits, 0x33, are thus indices 47, 48, 51 and 52.
// Renumbering an index in the mask breaks the build here.
static_assert((kTileDriverOwnedBuffers.low >> 47 | kTileDriverOwnedBuffers.high << 17) == 0x6C7833);

// The tile stage has no bits in the shared word. With zeros, the setters can OR their bits in
// without testing the stage, while the slot marks still build up.
uint64_t unlessTile(RenderStage stage, uint64_t bits) {
    return stage == RenderStage::Tile ? 0 : bits;
}

}  // namespace

StageBindings::StageBindings(ContextCommon& context, RenderDirtyBits& dirty, RenderStage stage,
                             CommandEncoding encoding, void* driverTable, DriverBufferTable& driverBuffers)
    : context_(context),
      marks_(dirty[stage]),
      renderStateBits_(dirty.renderStateBits),
      argumentsChanged_(unlessTile(stage, dirtyBitsOf(stage).argumentsChanged())),
      buffersNeedResidency_(unlessTile(stage, dirtyBitsOf(stage).buffersNeedResidency())),
      texturesNeedResidency_(unlessTile(stage, dirtyBitsOf(stage).texturesNeedResidency())),
      stage_(stage),
      readUsage_(isFragmentSide(stage) ? kUsageFragmentRead : kUsageRead),
      bufferType_(kBindingTypes[stage].first),
      textureType_(kBindingTypes[stage].second),
      driverTable_(driverTable),
      driverBuffers_(driverBuffers) {
    // The default initializer of sections_ ran before this table existed and was given null. The
    // sections must be located again once the table has its final address inside classic_.
    if (encoding == CommandEncoding::Classic) {
        classic_.emplace(context.device);
        locateSections();
    }
}

// An argument table takes precedence over the fixed layout. Call this again whenever configurable_
// changes or the classic table is created, or programs would gather from the former sections.
void StageBindings::locateSections() {
    sections_ = configurable_ ? configurable_->sections(driverTable_)
                              : ArgumentSections::fixedLayout(driverTable_, classic_ ? &classic_->table : nullptr);
}

// Buffers

void StageBindings::bindMemory(uint32_t index, const NYQResource* memory, GpuAddress entry, uint64_t cpuOffset) {
    // Stays zero for null memory, which clears the base and the bounds left by an earlier binding.
    BufferBase base;
    uint64_t length = 0;
    if (memory) {
        const _TravikNyxelResource& record = memory->res();
        base = {record.programAddress, static_cast<const std::byte*>(record.cpuAddress)};
        length = record.length;
        context_.resourceGroupUsage.setResource(memory, bufferType_, index);
    }
    // The offset is added only to a real CPU address, so that memory without one yields null and
    // not a small bogus pointer.
    setResidentDriverBuffer(index, entry, memory, base.cpu ? base.cpu + cpuOffset : nullptr);
    if (classic_) {
        // The base excludes the offset, so setBufferOffset() replaces an offset and does not add
        // to it. With a base of 0x1000, binding at 0x40 gives the entry 0x1040; a later offset of
        // 0x80 gives 0x1080. The bounds likewise cover the whole resource.
        classic_->bases[index] = base;
        if (index < kUserBufferSlots) {
            classic_->table.setBounds(index, base.gpu, length);
        }
    }
}

[[gnu::flatten]] void StageBindings::setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index,
                                               uint32_t stride) {
    // The offset counts only with a buffer, so unbinding writes 0 whatever offset is passed.
    bindMemory(index, buffer, buffer ? buffer->res().programAddress + offset : 0, offset);
    if (index < kUserBufferSlots) {
        classic_->table.attributeStrides[index] = stride;
    }
    context_.retainObject(buffer);
}

void StageBindings::setBufferOffset(uint64_t offset, uint32_t index, uint32_t stride) {
    const BufferBase& base = classic_->bases[index];
    setEntry(index, base.gpu + offset, base.cpu ? base.cpu + offset : nullptr);
    if (index < kUserBufferSlots) {
        classic_->table.attributeStrides[index] = stride;
    }
    // The resource behind the index is unchanged, so its argument needs to be written again but no
    // residency mark is set.
    markArgument(index);
}

void StageBindings::setBufferView(GpuAddress address, uint64_t length, const NYQResource* pool, uint32_t index,
                                  uint32_t stride) {
    setDriverBuffer(index, address, pool);
    if (index < kUserBufferSlots) {
        classic_->table.attributeStrides[index] = stride;
        // Unlike in bindMemory(), the bounds are those of the view itself, not of the pool that
        // holds it.
        classic_->table.setBounds(index, address, length);
    }
}

void StageBindings::setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t index) {
    // The entry is the table's 32-bit index, not an address; the base and the length still come
    // from the table's own memory.
    bindMemory(index, table, table ? static_cast<uint32_t>(table->resourceIndex()) : 0);
    context_.retainObject(table);
}

void StageBindings::setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t index) {
    // This must come first, since it empties the entry and the resource that are set below. It
    // also leaves the index marked for residency, which setDriverBuffer() does not do, so a later
    // draw can list the new table.
    bindMemory(index, nullptr, 0);
    if (!table) {
        return;
    }
    const auto handle = static_cast<uint32_t>(table->gpuHandle());
    const bool signExtends = stage_ == RenderStage::Vertex || stage_ == RenderStage::Fragment;
    // A handle of 0x80000001 becomes 0xFFFFFFFF80000001 for vertex and fragment programs, and
    // 0x0000000080000001 for the other stages.
    const GpuAddress entry = signExtends ? static_cast<GpuAddress>(signExtend(handle, 32)) : handle;
    setDriverBuffer(index, entry, table);
    context_.resourceGroupUsage.setResource(table, bufferType_, index);
    context_.retainObject(table);
}

// Residency follows the buffer that backs the structure, the entry is the structure's index, and
// the structure itself is what gets retained.
void StageBindings::setAccelerationStructure(const NYQAccelerationStructure* structure, uint32_t index) {
    bindMemory(index, structure ? &structure->buffer() : nullptr, structure ? structure->resourceIndex() : 0);
    context_.retainObject(structure);
}

// Textures and samplers

void StageBindings::setTexture(const NYQTexture* texture, uint32_t slot) {
    // Both bits are cleared first, so that neither unbinding nor an uncompressed successor
    // inherits them. The pointer array is meaningful only where boundTextures_ has a bit.
    boundTextures_.clear(slot);
    compressedTextures_.clear(slot);
    classic_->textures[slot] = texture;
    if (texture) {
        const Texture& impl = ZQVQ7TFamilyTexture::implOf(*texture);
        classic_->table.textures[slot] = TextureArgument::of(impl);
        boundTextures_.set(slot);
        if (const TextureResidency* residency = TextureResidency::of(*texture); residency && residency->isCompressed) {
            compressedTextures_.set(slot);
        }
        (impl.hardware.isLinear() ? hasLinearTextures : hasTiledTextures) = true;
        context_.retainObject(texture);
    } else {
        classic_->table.textures[slot] = TextureArgument::none(context_.device);
    }
    context_.resourceGroupUsage.setResource(texture, textureType_, slot);

    // Unbinding marks the slot too, because the empty descriptor must reach the program.
    // makeMarkedTexturesResident() later leaves such slots out through boundTextures_.
    marks_.arguments.textures.set(slot);
    marks_.residencyTextures.set(slot);
    marks_.markValue(RenderStateValue::TextureBindings);
    renderStateBits_ |= argumentsChanged_ | texturesNeedResidency_;
}

void StageBindings::noteTextureOrders() {
    hasLinearTextures = hasTiledTextures = false;
    // Without the classic table boundTextures_ stays empty, so the loop body never touches
    // classic_.
    for (const uint32_t slot : boundTextures_) {
        // A texture that no draw uses need not live any more.
        const uint64_t order = SurfaceWords::kOrder.get(classic_->table.textures[slot].readDescriptor[0]);
        (order == toUnderlying(ZQVHardwareTextureMemoryOrder::Linear) ? hasLinearTextures : hasTiledTextures) = true;
    }
}

void StageBindings::setSampler(const NYQSamplerState* sampler, uint32_t slot) {
    SamplerArgument& argument = classic_->table.samplers[slot];
    // Read before set() so that the tile stage can put the slot's former border color back
    // afterwards.
    const auto borderColor = argument.borderColor;
    argument.set(sampler ? &ZQVQ7TFamilySampler::implOf(*sampler) : nullptr);
    if (stage_ == RenderStage::Tile) {
        argument.borderColor = borderColor;
    }
    context_.retainObject(sampler);
    marks_.arguments.samplers.set(slot);
    renderStateBits_ |= argumentsChanged_;
}

// Argument tables

void StageBindings::setArgumentTable(NYQ4ArgumentTable* table) {
    // The object and mesh stages take the same table again as a change.
    const bool ignoresRepeats = stage_ != RenderStage::Object && stage_ != RenderStage::Mesh;
    // Skipping a repeat loses no writes made to the table since, because pollArgumentTable()
    // detects those by version.
    if (argumentTable_.get() == table && ignoresRepeats) {
        return;
    }
    if (configurable_) {
        markArgumentTable();  // The slots that the next one lacks change too.
    }
    argumentTable_ = table;
    configurable_ = table ? &ZQVQ7TFamilyArgumentTable_nyqnext::implOf(*table) : nullptr;
    // Forces the next pollArgumentTable() to mark the new table's slots. If the old table had 8
    // buffers and the new one has 4, slots 0 to 7 are marked now and 0 to 3 again then.
    argumentTableVersion_ = ConfigurableLayoutUserArgumentTable::kAlwaysChanged;
    locateSections();
}

// Needs a table in configurable_. It marks slots from 0 up to each section's size, whether or not
// a slot's content differs.
void StageBindings::markArgumentTable() {
    const auto slotsOf = [](auto slots) { return ArgumentMask::first(static_cast<uint32_t>(slots.size())); };
    marks_.arguments.buffers |= slotsOf(configurable_->buffers());
    marks_.arguments.textures |= slotsOf(configurable_->textures());
    marks_.arguments.samplers |= slotsOf(configurable_->samplers());
    renderStateBits_ |= argumentsChanged_ | texturesNeedResidency_;
}

// The span refers to the table's own storage, so don't keep it across setArgumentTable(). It is
// empty if the stage has neither kind of table.
std::span<const GpuAddress> StageBindings::userBuffers() const {
    return classic_        ? classic_->table.buffers
           : configurable_ ? configurable_->buffers()
                           : std::span<const GpuAddress>();
}

std::span<const uint32_t> StageBindings::attributeStrides() const {
    return classic_        ? classic_->table.attributeStrides
           : configurable_ ? configurable_->attributeStrides()
                           : std::span<const uint32_t>();
}

// Residency

void StageBindings::setVariant(const ProgramVariant* variant) {
    // Null leaves an empty use, so nothing is made resident, and the next variant is compared with
    // nothing and marks all that it uses.
    const ProgramUse old = std::exchange(use_, {});
    if (!variant) {
        return;
    }
    // Without the classic table, resources_ holds nothing for the application's slots, so they are
    // taken out here.
    const ArgumentMask bindable =
        ArgumentMask::first(kRenderBufferIndexCount) & ~ArgumentMask::first(classic_ ? 0 : kUserBufferSlots);
    const ArgumentMask writtenTextures = variant->view().needs.writtenTextures;
    use_ = {variant->usedOrWrittenBuffers() & bindable, variant->writtenBuffers & bindable,
            variant->esl_state.textureUnion() | writtenTextures, writtenTextures};

    // A slot that was only read and is now written counts as new, since its usage changes. If the
    // old variant used 1 and 2 and wrote none, and the new one uses 1, 2 and 3 and writes 2, then
    // 2 and 3 are marked.
    const ArgumentMask buffers = (use_.buffers & ~old.buffers) | (use_.writtenBuffers & ~old.writtenBuffers);
    const ArgumentMask textures = (use_.textures & ~old.textures) | (use_.writtenTextures & ~old.writtenTextures);
    marks_.residencyBuffers = (marks_.residencyBuffers & ~kPipelineBuffers) | buffers;
    marks_.residencyTextures |= textures;
    renderStateBits_ |= (buffers.any() ? buffersNeedResidency_ : 0) | (textures.any() ? texturesNeedResidency_ : 0);
}

// Marks on indices that the program doesn't use are passed over, and no mark is cleared here.
[[gnu::flatten]] void StageBindings::makeMarkedBuffersResident() {
    for (const uint32_t index : marks_.residencyBuffers & use_.buffers) {
        bindBufferResource(index, use_.writtenBuffers.test(index), NullResources::Skip);
    }
}

void StageBindings::makeMarkedTexturesResident() {
    for (const uint32_t slot : marks_.residencyTextures & use_.textures & boundTextures_) {
        bindTextureResources(slot, use_.writtenTextures.test(slot));
    }
}

// Ignores the marks, since a new command's lists start without what earlier draws added.
void StageBindings::makeAllResident(NullResources nulls) {
    for (const uint32_t index : use_.buffers) {
        bindBufferResource(index, use_.writtenBuffers.test(index), nulls);
    }
    for (const uint32_t slot : use_.textures& boundTextures_) {
        bindTextureResources(slot, use_.writtenTextures.test(slot));
    }
}

void StageBindings::bindBufferResource(uint32_t index, bool written, NullResources nulls) {
    const ResourceUsage usage = usageFor(written);
    const NYQResource* resource = resources_[index];
    if (!resource) {
        const Device& device = context_.device;
        const bool skipped =
            nulls == NullResources::Skip || kBuffersThatMayBeEmpty.test(index) ||
            (stage_ == RenderStage::Fragment && device.options.has(DeviceOption::skipNullFragmentBuffers));
        if (!skipped && device.nullTexture.buffer) {
            context_.addToKernelList(device.nullTexture.buffer->res().info, usage);
        }
    } else if ((stage_ == RenderStage::Tile ? kTileDriverOwnedBuffers : kDriverOwnedBuffers).test(index)) {
        // Driver tables get one fixed usage, whatever `written` says, and bypass the resource
        // group tracking.
        context_.addToKernelList(resource->res().info, kUsageDriver);
    } else {
        context_.resourceGroupUsage.bindResource(resource->res(), bufferType_, index, usage);
        context_.addToKernelList(resource->res().info, usage);
        // A function table brings further resources with it: those it refers to and its companion
        // must be listed along with it.
        if (const FunctionTableResidency* table = FunctionTableResidency::of(*resource)) [[unlikely]] {
            table->bindResources(context_.apiResourceList, &context_.resourceList, usage);
            context_.resourceGroupUsage.setAndBindResource(table->companionResource(), usage);
            context_.addToKernelList(table->companionResource().res().info, usage);
        }
    }
}

void StageBindings::bindTextureResources(uint32_t slot, bool written) {
    const auto list = [this](const NYQResource& resource, ResourceUsage usage) {
        const TravikResourceInfo& info = resource.res().info;
        context_.addToKernelList(info, usage);
        // Accumulates over textures and their companions, so one match is enough. An ID of 0 turns
        // the test off.
        depthAttachmentSampled |= depthAttachmentID != 0 && info.resourceID == depthAttachmentID;
    };
    // The slot must be in boundTextures_, as both callers here ensure; elsewhere the pointer may
    // be null or unset.
    const NYQTexture& texture = *classic_->textures[slot];
    context_.resourceGroupUsage.bindResource(texture.res(), textureType_, slot, usageFor(written));
    list(texture, usageFor(written));
    for (const NYQResource* companion : ZQVQ7TFamilyTexture::implOf(texture).companionResources()) {
        if (companion) {
            list(*companion, readUsage_);
        }
    }
}

}  // namespace ZQV
