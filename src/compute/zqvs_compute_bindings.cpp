// The bindings of a compute context, and how they reach the open command to the kernel-mode driver.
#include "compute/zqvs_compute_context.h"
#include "programs/driver/zqvs_divide_table.h"
#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/driver/zqvs_emulation_table.h"

namespace ZQV {
namespace {

constexpr ResourceUsage usageForWrite(bool written) {
    return written ? kUsageReadWrite : kUsageRead;
}

}  // namespace

// Makes the pipeline current and fills the driver's slots for it. The pipeline itself reaches the
// open command later, in bindPipelineToCommand(). DriverKernelScope calls this too, to switch to a
// driver kernel and back.
void ComputeContext::setPipelineCommon(const ComputePipeline& pipeline) {
    pipeline_ = &pipeline;
    const DynamicLoader::RuntimeState& state = pipeline.loader_runtime_state;
    const ArgumentMask used = pipeline.variant().esl_state.bufferUnion();
    rayPayload_.merge(state.ray_payload_size_align);

    bindings_.setHeapBlock(kComputeSlotScsConfigTable, &pipeline.scs_per_shader_config_table);
    if (used.test(kComputeSlotFastDivide)) {
        bindFastDivideBuffer();
    }
    if (used.test(kComputeSlotEmulationTable) && state.ray_payload_size_align.hasPayloads() &&
        state.ray_ifb_payload_variants != 0) {
        bindEmulationTable(state.ray_ifb_payload_variants);
    }
    if (pipeline.requires_binary_linking_bindings) {
        bindings_.setHeapBlock(kComputeSlotGlobalOffsetTable, state.got.get());
        bindings_.setHeapBlock(kComputeSlotConstructorTable, state.global_constructors.get());
    }
}

void ComputeContext::bindFastDivideBuffer() {
    // The device keeps the buffer alive, so no command has to.
    const ZQVBuffer* buffer = fastIntegerDivideBuffer(device);
    bindings_.setMemoryToList(kComputeSlotFastDivide, buffer ? buffer->gpuAddress() : 0, buffer);
}

// If there is no table for these groups, the slot gets a handle made from address 0, and
// emulationTable_ becomes null, so that no earlier table stays current.
void ComputeContext::bindEmulationTable(uint32_t groups) {
    const EmulationTable* table = getOrCreateIFBEmulationIFTable(device).tableFor(groups);
    const ZQVBuffer* buffer = table ? table->buffer.get() : nullptr;
    bindings_.setHandle(intersectionTableHandle(buffer ? buffer->gpuAddress() : 0), buffer, kComputeSlotEmulationTable);
    emulationTable_ = table;
    if (table) {
        listWithoutHolding(*buffer, kUsageDriver);
        if (pass_.spill.config.mergeFrom(table->spill)) {
            bindComputeUSCSpillBuffer();
        }
    }
}

// Saves the application's state before the delegating constructor calls setPipelineCommon(), which
// replaces pipeline_. The depth is a counter, so that scopes can nest: with one scope inside
// another it goes 0, 1, 2, 1, 0, and the code that tests it sees a driver kernel until the outer
// scope ends.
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
    // Assigning pipeline_ isn't enough here, as the driver's kernel may have changed the slots
    // that setPipelineCommon() fills. That function takes a reference, so a null pipeline is put
    // back directly.
    if (pipeline_) {
        context_.setPipelineCommon(*pipeline_);
    } else {
        context_.pipeline_ = nullptr;
    }
}

void ComputeContext::setBytes(std::span<const std::byte> bytes, uint32_t slot, uint32_t attributeStride) {
    restartIfListIsNearlyFull();
    const auto copy = allocateDataBuffer<std::byte>(bytes.size());
    std::ranges::copy(bytes, copy.cpu);
    bindings_.setBufferView(copy.gpu, bytes.size(), dataBufferResource(), slot, attributeStride);
}

void ComputeContext::setToolsDispatchBuffer(GpuAddress address, int32_t index) {
    // Negative indexes rely on unsigned wrap-around: -1 becomes 0xFFFFFFFF, and adding
    // kComputeSlotCount - 1 gives kComputeSlotCount - 2, the slot before the last.
    bindings_.setAddress(toolsDispatchSlot(index), address);
}

void ComputeContext::setStageInRegion(const NYQRegion& region) {
    const NYQSize origin{region.origin.x, region.origin.y, region.origin.z};
    arguments_.stageInOrigin = toExtent(origin);
    arguments_.stageInSize = toExtent(region.size);
    bindRecord(kComputeSlotStageInRegion, StageInRegionRecord{arguments_.stageInOrigin, arguments_.stageInSize, {}});
}

void ComputeContext::encodeIndirectComputeParameters(const NYQBuffer& buffer, uint64_t offset, uint32_t slot) {
    bindings_.setBuffer(&buffer, offset, slot);
    listIndirectArguments(&buffer);
}

void ComputeContext::setImageblockSize(uint32_t width, uint32_t height, uint32_t depth) {
    imageblockSize_ = {width, height, depth};
    telemetryUsage.set(Usage::ComputeImageBlock);
}

void ComputeContext::declareResource(const TravikNyxelResource& resource, NYQResourceUsage apiUsage) {
    constexpr NYQResourceUsage kAnyUse = NYQResourceUsageRead | NYQResourceUsageWrite | NYQResourceUsageSample;
    // Sampling alone counts as a read, and a write as both read and write. With none of the three
    // flags the usage is 0, which adds nothing to the coalescing tracker's masks and so can't
    // cause a conflict.
    const ResourceUsage usage = apiUsage & kAnyUse ? usageForWrite(apiUsage & NYQResourceUsageWrite) : 0;
    ContextCommon::declareResource(resource, usage);
    trackForSeam(resource, usage);
    restartIfListIsNearlyFull();
}

void ComputeContext::declareHeap(const NYQHeap& heap) {
    ContextCommon::declareHeap(heap, kUsageRead);
    // The tracker knows resources by their IDs, so the heap's members are noted one by one. They
    // count as reads, so two encoders that merely declare the same heap don't conflict.
    heap.forEachResource([&](const TravikNyxelResource& member) { trackForSeam(member, kUsageRead); });
    restartIfListIsNearlyFull();
}

void ComputeContext::prepareForEnqueue() {
    // This must precede the early return, as the pass has work even when the pools are unchanged.
    pass_.isEmpty = false;
    if (devicePools_.isCurrent()) [[likely]] {
        return;
    }
    devicePools_.update(storage, *pass_.deviceTables, pass_.listsDevicePools,
                        [this](const DevicePoolSlots& slots, const Mempool::ChunkInfo& chunk) {
                            bindAddress(slots.compute, chunk.gpuAddress, chunk.resource);
                        });
    devicePools_.listIndirectHeaps(storage);
    pass_.record->samplerHeap = devicePools_.addressOf(DevicePool::Samplers);
    pass_.record->samplerCount = devicePools_.samplerCount();
}

[[gnu::noinline]] void ComputeContext::bindPipelineToCommand() {
    if (!pass_.enqueuedPipeline) {
        bindings_.setProgram({});  // Forgets what the resource list contains, so that all is added again.
    }
    bindings_.setProgram(pipeline_->variant().use(), driverScopeDepth_ != 0);
    pass_.enqueuedPipeline = pipeline_;
    // The encoded transform_ is only valid while the needs in localMemory_ stay the same. Clearing
    // them keeps a dispatch of the new pipeline from matching those of the old one.
    localMemory_.reset();
    pipeline_->bindResources(resourceList);
    if (rayPayload_.hasPayloads()) {
        listDriverIntersectionTable(*this);
    }
}

void ComputeContext::bindDirtyResources() {
    // Buffers aren't subject to the test of dirtyBits_ below, because bindAddress() marks its slot
    // in residencyBuffers and doesn't set dirtyBits_ itself. The marks are cleared only after both
    // calls have used them.
    bindings_.makeMarkedBuffersResident();
    if (dirtyBits_ != 0) {
        bindings_.makeMarkedTexturesResident();
    }
    dirtySlots_.residencyBuffers = dirtySlots_.residencyTextures = {};
    dirtyBits_ = 0;
}

/// Assumed: writes to compressed textures need BarrierWord::kTextureWrites, and writes to buffers don't.
bool ComputeContext::writesCompressedTextures() const {
    // There are two ways to write such a texture: through a handle that the kernel reads from
    // memory, or through a bound texture. The first test reads pipeline_, so a pipeline must be
    // set before this is called.
    return (mayWriteCompressedHandles() && pipeline_->loader_runtime_state.has_texture_stores) ||
           bindings_.writesCompressedTexture();
}

}  // namespace ZQV
