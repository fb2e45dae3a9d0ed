// RenderStateContext's constructor, and its setters for state that affects more than the fixed-function records.
#include "render/context/zqvs_geometry_context.h"
#include "render/context/zqvs_tessellation_context.h"
#include "texture/zqva_family_texture.h"

namespace ZQV {

// Sets up the first hardware pass and takes in state that is set between draws. The constructor
// has to describe the framebuffer to the stages before beginRenderPass(), which walks stages_ to
// bind the pass arguments. A typical setter stores its value in a stage table, clipRects_ or
// fixedFunction and then marks bits in dirty, in some cases only if the value changed or a program
// reads it. The contexts for mesh draws and tessellation are made on first request.
RenderStateContext::RenderStateContext(const EncoderLinks& links, const RenderContextConfig& config)
    : RenderPassContext(links, config),
      devicePools(device),
      fixedFunction(dirty.renderStateBits, config.descriptor.compatibilityMode),
      clipRects_(framebuffer.width, framebuffer.height, config.descriptor.rasterizationRateMap.get()) {
    // The newer interface's argument tables don't say which textures programs write, so assume that some are
    // compressed.
    declaresCompressedWrites = encoding == CommandEncoding::Newer;
    describeFramebufferToStages();
    retainObject(clipRects_.rateMap.get());

    beginRenderPass();
    // The sub-encoders of a parallel encoder share a framebuffer. Only the first sub-encoder writes the layer data.
    const bool ownsFramebufferData = encoding == CommandEncoding::Newer || role.passLoads();
    // A sub-encoder that does not own the data skips the allocation. If there is no room, the
    // command is dropped, but construction still completes.
    if (ownsFramebufferData && !framebuffer.allocateDatabufferResources(pools)) {
        dropCommandWithoutRoom();
    }
}

RenderStateContext::~RenderStateContext() = default;

void RenderStateContext::describeFramebufferToStages() {
    // Object and mesh have no bindings until geometry() provides them, so loops over kRenderStages
    // must allow for null entries.
    stages_ = {{&vertex_, &fragment_, &tile_}};
    vertexTable_.isLayered = framebuffer.layerCount > 1;
    fragmentTable_.head.spill = tileTable_.head.spill = framebuffer.spillArguments();
    fragmentTable_.threadgroupMemoryBytes = tileTable_.threadgroupMemoryBytes = framebuffer.threadgroupMemoryLength;
    fragmentTable_.samplePositions = framebuffer.samplePositionsInPixels();
    if (const NYQResource* depth = framebuffer.attachment(kDepthAttachment).image.resource) {
        fragment_.depthAttachmentID = depth->res().info.resourceID;
    }
}

RenderContext& RenderStateContext::wholeContext() {
    // The cast is unchecked: it is valid only because this object is the base part of a
    // RenderContext.
    return static_cast<RenderContext&>(*this);
}

// Creates the context on the first call. Code that only wants to update an existing one tests
// geometry_ instead.
HWGeometryPipelineContext& RenderStateContext::geometry() {
    if (!geometry_) {
        geometry_ = device.blocks.geometryContexts.make<HWGeometryPipelineContext>(wholeContext());
        ZQV_ASSERT(geometry_);
        for (const RenderStage which : {RenderStage::Object, RenderStage::Mesh}) {
            stages_[which] = &geometry_->bindings(which);
            // beginRenderPass() passed over these stages while they were null, so they get their
            // pass arguments here.
            bindPassArguments(which);
        }
        devicePools.forgetPools();
        // Hands over the amplification that was set before the context existed.
        geometry_->setAmplificationCount(vertexTable_.amplificationCount, viewMappings_.data());
    }
    return *geometry_;
}

StageBindings& RenderStateContext::createStage(RenderStage which) {
    return geometry().bindings(which);
}

HWTessellationContext& RenderStateContext::tessellation() {
    if (!tessellation_) {
        tessellation_ = device.blocks.tessellationContexts.make<HWTessellationContext>(wholeContext());
        ZQV_ASSERT(tessellation_);
    }
    return *tessellation_;
}

// The bytes are copied, so the caller may reuse its memory at once. The allocation is rounded up
// to 16 bytes, but the view keeps the exact size: 20 bytes take 32 and are bound as 20. If the
// allocation fails, the slot keeps its former binding.
void RenderStateContext::setBytes(RenderStage which, std::span<const std::byte> bytes, uint32_t index,
                                  uint32_t stride) {
    constexpr size_t kAlignment = 16;
    StageBindings& bindings = stage(which);
    const auto copy =
        allocateBetweenDraws<std::byte>(bindings.recordPool(), alignUp(bytes.size(), kAlignment), kAlignment);
    if (copy) {
        std::ranges::copy(bytes, copy.cpu);
        bindings.setBufferView(copy.gpu, bytes.size(), pools[bindings.recordPool()].resource, index, stride);
    }
}

void RenderStateContext::setThreadgroupMemoryOffset(uint32_t offset, uint32_t index) {
    const uint32_t word = offset + kThreadgroupOffsetFlag;
    tileTable_.threadgroupOffsets[index] = word;
    // The exchange stands first, so the fragment table takes the new word even when no fragment
    // program is bound to be marked.
    if (std::exchange(fragmentTable_.threadgroupOffsets[index], word) != word && fragmentVariant()) {
        dirty.renderStateBits |= RenderStateBit::kFragmentProgram;
    }
}

// The index is computed in wrapping unsigned arithmetic: a `which` of -1 arrives as 0xFFFFFFFF and
// selects the slot just before kRenderSlotToolsDispatch.
void RenderStateContext::setToolsDispatchBuffer(GpuAddress address, uint32_t which, NYQRenderStages stages) {
    // Tools pass a negative `which` to set one of the application's buffer slots.
    const uint32_t index = kRenderSlotToolsDispatch + which;
    for (const RenderStage target : kRenderStages) {
        if (testBit(stages, target)) {
            stage(target).setAddress(index, address);
            // Combined with |=, so that setting an application slot does not cancel a record that
            // is still pending.
            toolsRecordPending_[target] |= index >= kUserTableBuffers;
        }
    }
    dirty.renderStateBits |= RenderStateBit::kFullFlush;
}

void RenderStateContext::useResources(std::span<NYQResource* const> resources, ResourceUsage use) {
    const bool declaredBefore = declaresCompressedWrites;
    for (const NYQResource* resource : resources) {
        if (resource) {
            declareResource(*resource, use);
        }
    }
    // declareResource() can change this flag. One comparison after the loop covers the whole list.
    if (declaresCompressedWrites != declaredBefore) {
        dirty.renderStateBits |= RenderStateBit::kFullFlush;
    }
}

void RenderStateContext::listBuffer(const NYQResource* buffer, ResourceUsage use) {
    // Null is accepted because rebindResources() passes the last index and indirect buffers, which
    // may not have been set.
    if (buffer) {
        resourceGroupUsage.setAndBindResource(*buffer, use);
        addResource(*buffer, use);
    }
}

void RenderStateContext::setViewports(std::span<const NYQViewport> viewports) {
    if (viewports.empty()) {
        return sys::reportFailure("%s without a viewport has no effect", __func__);
    }
    if (!checkRange(0, viewports.size(), clipRects_.capacity(), "viewports")) {
        return;
    }
    clipRects_.setViewports(viewports, framebuffer.nativeSamplePositions);
    dirty.renderStateBits |= RenderStateBit::kScissor | RenderStateBit::kRasterToken | RenderStateBit::kDepthRanges;
    telemetryUsage.set(Usage::MultiViewport, viewports.size() > 1);
}

// Unlike setViewports(), this passes an empty list on to clipRects_.
void RenderStateContext::setScissorRects(std::span<const NYQScissorRect> rects) {
    if (!checkRange(0, rects.size(), clipRects_.capacity(), "scissors")) {
        return;
    }
    clipRects_.setScissors(rects);
    dirty.renderStateBits |= RenderStateBit::kScissor;
}

void RenderStateContext::setDepthClipMode(NYQDepthClipMode mode) {
    fixedFunction.setDepthClipMode(mode);
    const bool clamps = mode == NYQDepthClipMode::Clamp;
    // fixedFunction gets the mode in any case, but the scissor and depth range state is marked
    // only when clamping turns on or off.
    if (std::exchange(clipRects_.depthClampEnabled, clamps) != clamps) {
        dirty.renderStateBits |=
            RenderStateBit::kScissor | RenderStateBit::kScissorEntries | RenderStateBit::kDepthRanges;
    }
    telemetryUsage.set(clamps ? Usage::DepthClipClamp : Usage::Unreported);
}

void RenderStateContext::setProvokingVertexMode(NYQProvokingVertexMode mode) {
    fixedFunction.setProvokingVertexMode(mode);
    fragmentTable_.lastVertexProvokes = mode == NYQProvokingVertexMode::Last;
    // Without a fragment program only the table is updated; binding one later marks the program
    // anyway.
    if (fragmentVariant()) {
        dirty.renderStateBits |= RenderStateBit::kFragmentProgram;
        dirty.markValue(RenderStage::Fragment, RenderStateValue::ProvokingVertex);
    }
}

void RenderStateContext::setDepthStencilState(const DepthStencilState& state) {
    fixedFunction.setDepthStencilState(state);
    updateDepthDirection();
    // Keeps the needs of the current state alone, from which beginRenderPass() starts the next
    // hardware pass. The pass's own record below gathers the needs of all states set during it.
    boundDepthStencilUse_ = state.load_store_needs;
    pass_.depthStencilUse |= state.load_store_needs;
}

void RenderStateContext::setBlendColor(const std::array<float, 4>& color) {
    fragmentTable_.blendColor = color;
    dirty.markValue(RenderStage::Fragment, RenderStateValue::BlendColor);
    // The metadata holds its own copy of the colour, read from fragmentTable_, so this must follow
    // the assignment.
    bindStatelessPsoMetadataArgumentBuffer(false);
}

void RenderStateContext::setAlphaTestReferenceValue(float value) {
    fragmentTable_.alphaTestReference = value;
    dirty.markValue(RenderStage::Fragment, RenderStateValue::AlphaTestReference);
}

// `offset` is in bytes, while the hardware state takes the index of an 8-byte result: offset 24
// selects result 3. Disabling needs no buffer and returns before the checks.
void RenderStateContext::setVisibilityResultMode(NYQVisibilityResultMode mode, uint64_t offset) {
    if (mode == NYQVisibilityResultMode::Disabled) {
        return fixedFunction.setVisibilityResultMode(mode, 0);
    }
    const NYQBuffer* results = framebuffer.visibilityBuffer;
    // The limit includes the last result itself. With a maximum offset of 64 it is 72, so the 8
    // bytes at offset 64 still fit.
    const uint64_t limit = device.object.maxVisibilityQueryOffset() + sizeof(uint64_t);
    // The object check stands first because the range check dereferences `results`.
    if (!checkObject(results, "visibility buffer") ||
        !checkRange(offset, sizeof(uint64_t), std::min(limit, results->length()), "bytes of visibility results")) {
        return;
    }
    const auto result = narrow<uint16_t>(offset / sizeof(uint64_t));
    fixedFunction.setVisibilityResultMode(mode, result);
    if (visibilityResetAtPassStart_) {
        telemetryUsage.set(Usage::OcclusionQuery);
        // A result is cleared on its first use only, as clearing it again would lose what earlier
        // draws have counted.
        if (!hasClearedVisibility(result) && withRoom([this] { return reserveVisibilityClear(); })) {
            clearVisibility(result);
        }
    }
    // Must be set before the call below, which does nothing without it.
    totals_.usesVisibility = true;
    listVisibilityBufferIfUsed();
}

void RenderStateContext::listVisibilityBufferIfUsed() {
    // The pass bit means that the buffer still has to be listed. It is cleared afterwards, so
    // repeated calls do not list the buffer again.
    if (totals_.usesVisibility && (dirty.renderPassBits & RenderPassBit::kVisibilityBuffer)) {
        framebuffer.addGPUResources(*this, Framebuffer::kVisibilityBuffer);
        dirty.renderPassBits &= ~RenderPassBit::kVisibilityBuffer;
    }
}

}  // namespace ZQV
