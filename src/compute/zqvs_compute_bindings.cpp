// Binding only records what is in a slot and marks it dirty. The dispatch that uses a dirty slot lists its resource.
#include "compute/zqvs_compute_context.h"
#include "programs/driver/zqvs_divide_table.h"
#include "programs/driver/zqvs_emulation_table.h"
#include "programs/function_tables/zqva_intersection_function_table.h"
#include "texture/zqva_family_texture.h"

namespace ZQV {
namespace {

constexpr ArgumentMask slotMask(std::initializer_list<uint32_t> slots) {
    ArgumentMask mask;
    for (const uint32_t slot : slots) {
        mask.set(slot);
    }
    return mask;
}

/// The slots whose memory the kernel only has to keep resident, without tracking its use.
constexpr ArgumentMask untrackedSlots(CommandEncoding encoding) {
    constexpr ArgumentMask kShared = slotMask(
        {kSlotFastDivide, kSlotTextureReadDescriptors, kSlotTextureWriteDescriptors, kSlotIntersectionFunctionTables,
         kSlotGlobalOffsetTable, kSlotConstructorTable, kSlotAccelerationStructures, kSlotScsConfigTable,
         kSlotGlobalBindings, kSlotTensors, kSlotIntersectionPipelineSets, kSlotEmulationTable});
    constexpr ArgumentMask kClassic =
        slotMask({kSlotTextureExtraWords, kSlotSamplerHeap, kSlotDeviceTables, kSlotVisibleFunctionTables});
    return kShared | (encoding == CommandEncoding::Classic ? kClassic : ArgumentMask::of(kSlotExecutionRecord));
}

constexpr ResourceUsage usageForWrite(bool written) {
    return written ? kUsageReadWrite : kUsageRead;
}

}  // namespace

// Pipelines

void ComputeContext::setPipelineCommon(const ComputePipeline& pipeline) {
    pipeline_ = &pipeline;
    const DynamicLoader::RuntimeState& state = pipeline.loader_runtime_state;
    const ArgumentMask used = pipeline.variant().esl_state.bufferUnion();
    rayPayload_.merge(state.ray_payload_size_align);

    bindHeapBlock(kSlotScsConfigTable, &pipeline.scs_per_shader_config_table);
    if (used.test(kSlotFastDivide)) {
        bindFastDivideBuffer();
    }
    if (used.test(kSlotEmulationTable) && state.ray_payload_size_align.hasPayloads() &&
        state.ray_ifb_payload_variants != 0) {
        bindEmulationTable();
    }
    if (pipeline.requires_binary_linking_bindings) {
        bindHeapBlock(kSlotGlobalOffsetTable, state.got.get());
        bindHeapBlock(kSlotConstructorTable, state.global_constructors.get());
    }
}

void ComputeContext::bindHeapBlock(uint32_t slot, const HeapAllocation* block) {
    const bool exists = block && *block;
    bindAddress(slot, exists ? block->gpuAddress() : nullBufferAddress, exists ? block->resource() : nullptr);
    arguments_.cpuAddresses[slot - kSlotFirstDriver] = exists ? block->cpuAddress() : nullptr;
}

void ComputeContext::bindFastDivideBuffer() {
    setBuffer_impl(fastIntegerDivideBuffer(device), 0, kSlotFastDivide);
}

void ComputeContext::bindEmulationTable() {
    if (const EmulationTable* table = getOrCreateIFBEmulationIFTable(device).current()) {
        emulationTable_ = table;
        setHandle(kSlotEmulationTable, intersectionTableHandle(table->buffer->gpuAddress()), table->buffer.get());
        addToKernelList(table->buffer->res().info, kUsageDriver);
    }
}

ComputeContext::DriverKernelScope::DriverKernelScope(ComputeContext& context)
    : context_(context),
      pipeline_(context.pipeline_),
      imageblockSize_(context.imageblockSize_),
      threadgroupLengths_(context.arguments_.threadgroupLengths) {
    ++context.driverScopeDepth_;
}

ComputeContext::DriverKernelScope::~DriverKernelScope() {
    --context_.driverScopeDepth_;
    context_.imageblockSize_ = imageblockSize_;
    context_.arguments_.threadgroupLengths = threadgroupLengths_;
    if (pipeline_) {
        context_.setPipelineCommon(*pipeline_);
    } else {
        context_.pipeline_ = nullptr;
    }
}

// Buffers

[[gnu::noinline]] FixedArgumentTable& ComputeContext::createOwnTable() {
    ownSections_ = ArgumentSections::fixedLayout(&arguments_, &userTable_.emplace(device));
    return *userTable_;
}

void ComputeContext::setSlotBase(uint32_t slot, GpuAddress base, const void* cpuBase, uint64_t length) {
    slots_[slot] = {
        .resource = nullptr, .secondary = nullptr, .base = base, .cpuBase = static_cast<const std::byte*>(cpuBase)};
    if (slot < kSlotFirstDriver) {
        ownTable().setBounds(slot, base, length);
    }
}

void ComputeContext::setBufferOffset(uint64_t offset, uint32_t slot, uint32_t attributeStride) {
    const BufferSlot& bound = slots_[slot];
    const void* cpuAddress = bound.cpuBase ? bound.cpuBase + offset : nullptr;
    setSlotAddress(slot, bound.base + offset);
    if (slot < kSlotFirstDriver) {
        userTable_->cpuAddresses[slot] = cpuAddress;
        userTable_->attributeStrides[slot] = attributeStride;
    } else {
        arguments_.cpuAddresses[slot - kSlotFirstDriver] = cpuAddress;
    }
}

void ComputeContext::attachResource(uint32_t slot, const TravikNyxelResource* resource) {
    slots_[slot].resource = resource;
    dirtyBuffers_.set(slot);
    resourceGroupUsage.setResource(resource, ResourceGroupBindingType::ComputeBuffer, slot);
    retainObject(resource);
}

[[gnu::flatten]] void ComputeContext::setBuffer_impl(const NYQBuffer* buffer, uint64_t offset, uint32_t slot,
                                                     uint32_t attributeStride) {
    if (!buffer) {
        setSlotBase(slot, nullBufferAddress, nullptr, 0);
        return setBufferOffset(0, slot, attributeStride);
    }
    const _TravikNyxelResource& record = buffer->res();
    setSlotBase(slot, record.programAddress, record.cpuAddress, record.length);
    setBufferOffset(offset, slot, attributeStride);
    attachResource(slot, buffer);
}

void ComputeContext::setBuffers_impl(std::span<NYQBuffer* const> buffers, std::span<const uint64_t> offsets,
                                     uint32_t firstSlot, std::span<const uint64_t> attributeStrides) {
    for (uint32_t index = 0; index < buffers.size(); ++index) {
        const auto stride = static_cast<uint32_t>(attributeStrides.empty() ? 0 : attributeStrides[index]);
        setBuffer_impl(buffers[index], offsets[index], firstSlot + index, stride);
        dirtyBuffers_.set(firstSlot + index);
    }
}

void ComputeContext::setBytes(std::span<const std::byte> bytes, uint32_t slot, uint32_t attributeStride) {
    restartIfListIsNearlyFull();
    const auto copy = allocateDataBuffer<std::byte>(bytes.size());
    std::ranges::copy(bytes, copy.cpu);
    setSlotBase(slot, copy.gpu, copy.cpu, bytes.size());
    setBufferOffset(0, slot, attributeStride);
    bindAddress(slot, copy.gpu, dataBufferResource());
}

void ComputeContext::setHandle(uint32_t slot, uint64_t handle, const TravikNyxelResource* backing) {
    if (!backing) {
        return setBuffer_impl(nullptr, 0, slot);
    }
    const _TravikNyxelResource& record = backing->res();
    setSlotBase(slot, record.programAddress, record.cpuAddress, record.length);
    setBufferOffset(0, slot);
    setSlotAddress(slot, handle);
    attachResource(slot, backing);
}

void ComputeContext::setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t slot) {
    setBuffer_impl(nullptr, 0, slot);
    attachResource(slot, table);
    if (table) {
        const auto& impl = static_cast<const ZQVQ7TFamilyUserIntersectionFunctionTable&>(*table);
        setSlotAddress(slot, static_cast<uint64_t>(static_cast<int32_t>(table->resourceIndex())));
        slots_[slot].secondary = &impl.bufferBlock();
        impl.bindResources(apiResourceList, &resourceList, kUsageRead);
    }
}

void ComputeContext::setToolsDispatchBuffer(GpuAddress address, int32_t index) {
    const uint32_t slot = toolsDispatchSlot(index);
    if (slot >= kComputeSlotCount) {
        return;
    }
    setSlotAddress(slot, address);
    (slot < kSlotFirstDriver ? userTable_->cpuAddresses[slot] : arguments_.cpuAddresses[slot - kSlotFirstDriver]) =
        nullptr;
}

void ComputeContext::setStageInRegion(const NYQRegion& region) {
    const NYQSize origin{region.origin.x, region.origin.y, region.origin.z};
    arguments_.stageInOrigin = toExtent(origin);
    arguments_.stageInSize = toExtent(region.size);
    bindRecord(kSlotStageInRegion, StageInRegionRecord{arguments_.stageInOrigin, arguments_.stageInSize, {}});
}

void ComputeContext::encodeIndirectComputeParameters(const NYQBuffer& buffer, uint64_t offset, uint32_t slot) {
    setBuffer_impl(&buffer, offset, slot);
    listIndirectArguments({.resource = &buffer});
}

// Textures and samplers

void ComputeContext::setTextureInternal(uint32_t slot, const TextureArgument& argument,
                                        const TravikNyxelResource* resource, bool flushesOnWrite) {
    ownTable().textures[slot] = argument;
    textures_[slot] = resource;
    flushesOnWrite ? flushOnWriteTextures_.set(slot) : flushOnWriteTextures_.clear(slot);
    dirtyTextures_.set(slot);
}

void ComputeContext::setTexture(const NYQTexture* texture, uint32_t slot) {
    if (!texture) {
        return setTextureInternal(slot, TextureArgument::none(device), nullptr, false);
    }
    const Texture& impl = ZQVQ7TFamilyTexture::implOf(*texture);
    setTextureInternal(slot, TextureArgument::of(impl), texture, impl.hasMetadata());
    resourceGroupUsage.setResource(texture, ResourceGroupBindingType::ComputeTexture, slot);
    retainObject(texture);
}

void ComputeContext::setSampler(uint32_t slot, const SamplerGen3* sampler) {
    ownTable().samplers[slot].set(sampler);
}

// Other state

void ComputeContext::setImageblockSize(uint32_t width, uint32_t height, uint32_t depth) {
    imageblockSize_ = {width, height, depth};
    telemetryUsage.set(Usage::ComputeImageBlock);
}

void ComputeContext::setArgumentTable(const ConfigurableLayoutUserArgumentTable* table) {
    argumentTable_ = table;
    tableSections_ = table ? table->sections(&arguments_) : ArgumentSections::fixedLayout(&arguments_, nullptr);
}

void ComputeContext::declareResource(const TravikNyxelResource& resource, NYQResourceUsage apiUsage) {
    constexpr NYQResourceUsage kAnyUse = NYQResourceUsageRead | NYQResourceUsageWrite | NYQResourceUsageSample;
    const ResourceUsage usage = apiUsage & kAnyUse ? usageForWrite(apiUsage & NYQResourceUsageWrite) : 0;
    ContextCommon::declareResource(resource, usage, usage);
    listResource(resource, usage);
    restartIfListIsNearlyFull();
}

void ComputeContext::declareHeap(const NYQHeap& heap) {
    ContextCommon::declareHeap(heap, kUsageRead);
    heap.forEachResource([&](const TravikNyxelResource& member) { trackForSeam(member, kUsageRead); });
    restartIfListIsNearlyFull();
}

// From the bound state to the open command

void ComputeContext::prepareForEnqueue(bool force) {
    pass_.isEmpty = false;
    if (!force && pipeline_->variant().esl_state.bufferUnion().test(kSlotDispatchInformation)) [[unlikely]] {
        bindRecord(
            kSlotDispatchInformation,
            DispatchInformationRecord{arguments_.buffer(kSlotIndirectCommand), arguments_.buffer(kSlotGrid),
                                      arguments_.buffer(kSlotThreadgroupSize), arguments_.buffer(kSlotStageInRegion)});
    }
    if (devicePools_.isCurrent()) [[likely]] {
        return;
    }
    devicePools_.update(storage.objectList, [&](DevicePool pool, const Mempool::ChunkInfo& chunk) {
        // The record names the sampler heap for all of the command's kernels, also those before it moved.
        bindDevicePool(pool, chunk, force || pass_.listsDevicePools || pool == DevicePool::Samplers);
    });
    devicePools_.listIndirectHeaps(storage);
    pass_.record->samplerHeap = devicePools_.addressOf(DevicePool::Samplers);
    pass_.record->samplerCount = devicePools_.samplerCount();
}

void ComputeContext::bindDevicePool(DevicePool pool, const Mempool::ChunkInfo& chunk, bool list) {
    if (list && chunk.resource) {
        addToKernelList(chunk.resource->res().info, kUsageDriver);
    }
    const auto bindTo = [&](ComputeSlot slot) { bindAddress(slot, chunk.gpuAddress, chunk.resource); };
    switch (pool) {
        using enum DevicePool;
        case TextureReadDescriptors: return bindTo(kSlotTextureReadDescriptors);
        case TextureWriteDescriptors: return bindTo(kSlotTextureWriteDescriptors);
        case TextureExtraWords: return bindTo(kSlotTextureExtraWords);
        case AccelerationStructures: return bindTo(kSlotAccelerationStructures);
        case IntersectionPipelineSets: return bindTo(kSlotIntersectionPipelineSets);
        case Tensors: return bindTo(kSlotTensors);
        case IntersectionFunctionTables: return bindTo(kSlotIntersectionFunctionTables);
        case VisibleFunctionTables: return bindTo(kSlotVisibleFunctionTables);
        case Samplers: return bindTo(kSlotSamplerHeap);
        case Pipelines: pass_.deviceTables->pipelines = chunk.gpuAddress; break;
        case IndirectCommandBuffers: pass_.deviceTables->indirectCommandBuffers = chunk.gpuAddress; break;
        case Count: break;
    }
}

[[gnu::noinline]] void ComputeContext::bindPipelineToCommand() {
    // What the last kernel used in the same way is listed already.
    const ComputeProgramVariant& variant = pipeline_->variant();
    ArgumentMask used = variant.usedOrWrittenBuffers();
    ArgumentMask written = variant.writtenBuffers;
    ArgumentMask usedTextures = variant.esl_state.textureUnion();
    ArgumentMask writtenTextures = variant.view().needs.writtenTextures;
    if (pass_.enqueuedPipeline) {
        const ComputeProgramVariant& previous = pass_.enqueuedPipeline->variant();
        used &= ~previous.usedOrWrittenBuffers();
        written &= ~previous.writtenBuffers;
        usedTextures &= ~previous.esl_state.textureUnion();
        writtenTextures &= ~previous.view().needs.writtenTextures;
    }
    dirtyBuffers_ |= used | written;
    dirtyTextures_ |= usedTextures | writtenTextures;

    pass_.enqueuedPipeline = pipeline_;
    localMemory_.reset();
    pipeline_->bindResources(resourceList);
    listDriverIntersectionTable();
}

void ComputeContext::bindDirtyResources(const ProgramView& view) {
    const ComputeProgramVariant& variant = pipeline_->variant();
    ArgumentMask buffers = dirtyBuffers_ & variant.usedOrWrittenBuffers() & ArgumentMask::first(kComputeSlotCount);
    if (!readsOwnTable()) {
        buffers &= ~ArgumentMask::first(kSlotFirstDriver);
    } else if (dirtyTextures_.any()) {
        bindDirtyTextures(view);
    }
    for (const uint32_t slot : buffers) {
        bindBufferResourceToCommand(slot, variant.writtenBuffers.test(slot));
    }
    dirtyBuffers_ = dirtyTextures_ = {};
}

[[gnu::noinline]] void ComputeContext::bindDirtyTextures(const ProgramView& view) {
    const ArgumentMask written = view.needs.writtenTextures;
    for (const uint32_t slot : dirtyTextures_&(pipeline_->variant().esl_state.textureUnion() | written)) {
        bindTextureResourceToCommand(slot, written.test(slot));
    }
}

void ComputeContext::bindBufferResourceToCommand(uint32_t slot, bool written) {
    const BufferSlot& bound = slots_[slot];
    if (!bound.resource) {
        return;
    }
    if (slot >= kSlotFirstDriver && untrackedSlots(encoding_).test(slot)) {
        addToKernelList(bound.resource->res().info, kUsageDriver);
        return;
    }
    const ResourceUsage usage = usageForWrite(written);
    resourceGroupUsage.bindResource(bound.resource->res(), ResourceGroupBindingType::ComputeBuffer, slot, usage);
    listResource(*bound.resource, usage);
    if (bound.secondary) [[unlikely]] {
        resourceGroupUsage.setAndBindResource(*bound.secondary, usage);
        listResource(*bound.secondary, usage);
        // The command that the table was bound in may not be this one.
        FunctionTableResidency::of(*bound.resource)->bindResources(nullptr, &resourceList, usage);
    }
}

void ComputeContext::bindTextureResourceToCommand(uint32_t slot, bool written) {
    const TravikNyxelResource* texture = textures_[slot];
    if (!texture) {
        return;
    }
    const ResourceUsage usage = usageForWrite(written);
    resourceGroupUsage.bindResource(texture->res(), ResourceGroupBindingType::ComputeTexture, slot, usage);
    listResource(*texture, usage);
    if (const TextureResidency* residency = TextureResidency::of(*texture)) {
        for (const TravikNyxelResource* auxiliary : residency->auxiliaryResources) {
            if (auxiliary) {
                addToKernelList(auxiliary->res().info, kUsageRead);
            }
        }
    }
}

void ComputeContext::listResource(const TravikNyxelResource& resource, ResourceUsage usage) {
    addToKernelList(resource.res().info, usage);
    trackForSeam(resource, usage);
}

void ComputeContext::trackForSeam(const TravikNyxelResource& resource, ResourceUsage usage) {
    if (isConcurrent() && encoding_ == CommandEncoding::Classic) {
        getComputeCoalescingResourceTrackerImpl().addResource(resource.res().info.resourceID, usage);
    }
}

/// As in a new encoder. What the pass itself has bound stays.
void ComputeContext::unbindAll() {
    pipeline_ = nullptr;
    createOwnTable();
    std::ranges::fill(std::span(slots_).first(kSlotGrid), BufferSlot{});
    std::ranges::fill(std::span(arguments_.buffers).first(kSlotGrid - kSlotFirstDriver), GpuAddress{});
    std::ranges::fill(std::span(arguments_.cpuAddresses).first(kSlotGrid - kSlotFirstDriver), nullptr);
    textures_ = {};
    flushOnWriteTextures_ = {};
    arguments_.threadgroupLengths = {};
    imageblockSize_ = {};
    setStageInRegion({.size = {0, 0, 0}});
}

/// The end of a pass makes the tracker forget which groups the bound resources belong to.
void ComputeContext::retagBoundResources() {
    for (uint32_t slot = 0; slot < slots_.size(); ++slot) {
        resourceGroupUsage.setResource(slots_[slot].resource, ResourceGroupBindingType::ComputeBuffer, slot);
    }
    for (uint32_t slot = 0; slot < textures_.size(); ++slot) {
        resourceGroupUsage.setResource(textures_[slot], ResourceGroupBindingType::ComputeTexture, slot);
    }
}

bool ComputeContext::writesCompressedTextures(const ProgramView& view) const {
    return (mayWriteCompressedHandles() && pipeline_->loader_runtime_state.has_texture_stores) ||
           (flushOnWriteTextures_ & view.needs.writtenTextures).any();
}

void ComputeContext::requireFlush() {
    flushBeforeNextBarrier_ = true;
    pass_.record->needsFlush = 1;
}

}  // namespace ZQV
