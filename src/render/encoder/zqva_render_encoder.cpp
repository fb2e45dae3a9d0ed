/*
 * Turns the calls made on a render encoder into work on `_impl`, the context that encodes the
 * pass. begin() builds `_impl` over a framebuffer, the binding and draw methods check their
 * arguments and forward to it, and deferredEndEncoding() settles the undecided store actions
 * before it closes the pass and destroys `_impl`. A sub-encoder can also be made without `_impl`;
 * its arguments then wait in `due_` until beginsNow() uses them or endEncoding() drops them. For
 * other encoders, endEncoding() may leave the pass open and hand this object to the command
 * buffer, so `_impl` has to outlive that call.
 */
#include "render/encoder/zqva_render_encoder.h"

#include "platform/nyxel/texture_images.h"
#include "platform/system/fork.h"
#include "render/context/zqvs_tessellation_context.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

/// Whether `texture` is an attachment of `pass`, of the same kind as `attachment`: colour, depth or stencil.
bool passUsesAttachment(const NYQRenderPassDescriptor& pass, uint32_t attachment, const NYQResource* texture) {
    // Compares addresses, so another texture object over the same storage does not count as the
    // same attachment.
    const auto holdsIt = [&](const NYQRenderPassAttachmentDescriptor& other) { return other.texture.get() == texture; };
    // A number that is neither depth nor stencil is taken as a colour attachment, and all colour
    // attachments of `pass` are searched, since a texture may change its index between passes. A
    // texture at colour 0 here and colour 2 in `pass` is a match; a depth texture that `pass`
    // binds as a colour is not.
    return attachment == kDepthAttachment     ? holdsIt(pass.depthAttachment)
           : attachment == kStencilAttachment ? holdsIt(pass.stencilAttachment)
                                              : std::ranges::any_of(pass.colorAttachments, holdsIt);
}

/// Converts `usage` to the kernel's flags. By their convention, a resource that both geometry and fragment stages write
/// has only the flag for fragment writes.
ResourceUsage kernelUsageOf(NYQResourceUsage usage, NYQRenderStages stages) {
    // The conversion to bool makes each side 0 or 1, so the multiplications below give either the
    // whole flag or nothing.
    const bool geometry = stages & kGeometrySideStages;
    const bool fragment = stages & kFragmentSideStages;
    ResourceUsage flags = 0;
    // Writing implies reading here: a write by the fragment stage alone gives kUsageFragmentRead |
    // kUsageFragmentWrite.
    if (usage & (NYQResourceUsageRead | NYQResourceUsageWrite | NYQResourceUsageSample)) {
        flags |= geometry * kUsageRead | fragment * kUsageFragmentRead;
    }
    if (usage & NYQResourceUsageWrite) {
        // Fragment is tested first to keep the convention. Read and write usage by both sides
        // gives kUsageRead | kUsageFragmentRead | kUsageFragmentWrite, without kUsageWrite. If
        // neither side takes part, the product is 0 and no flag is added.
        flags |= fragment ? ResourceUsage{kUsageFragmentWrite} : geometry * kUsageWrite;
    }
    return flags;
}

/// Keeps one encoder's memory per thread for reuse. Global, not part of the device, since the last encoder's memory may
/// be released after the device.
struct SpareEncoderMemory : sys::Stock<void*, sys::ProcessLock<sys::UnfairLock>> {
    SpareEncoderMemory() : Stock(1) {}
};

}  // namespace

// Takes the spare block if there is one and falls back to the global heap. The size test matters
// because a derived class inherits this operator and may ask for more bytes than the spare block
// has.
void* ZQVQ7TFamilyRenderContext::operator new(size_t size) {
    const std::optional<void*> spare =
        size == sizeof(ZQVQ7TFamilyRenderContext) ? sys::onlyOne<SpareEncoderMemory>().take() : std::nullopt;
    return spare ? *spare : ::operator new(size);
}

// Offers the block to the stock first. An empty `surplus` means that the stock kept it; otherwise
// the block goes back to the global heap. Blocks of another size skip the stock, so that operator
// new can rely on the size of what it takes.
void ZQVQ7TFamilyRenderContext::operator delete(void* memory, size_t size) {
    const std::optional<void*> surplus =
        size == sizeof(ZQVQ7TFamilyRenderContext) ? sys::onlyOne<SpareEncoderMemory>().give(memory) : memory;
    if (surplus) {
        ::operator delete(*surplus);
    }
}

// Life cycle

bool ZQVQ7TFamilyRenderContext::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                      const NYQRenderPassDescriptor& descriptor,
                                                      uint64_t subEncoderIndex, Framebuffer* framebuffer) {
    // The base class joins the command buffer before begin() runs, so a failure in begin() has to
    // undo that step.
    if (!TravikCommandEncoder::initWithCommandBuffer(commandBuffer)) {
        return false;
    }
    const bool hasBegun = begin({&commandBuffer, &descriptor, subEncoderIndex, framebuffer});
    // Without this, an encoder that has no `_impl` would still count as open in its command
    // buffer.
    if (!hasBegun) {
        leaveCommandBuffer();
    }
    return hasBegun;
}

// Joins the command buffer through the base class and leaves it again at once, so the encoder does
// not count as encoding yet. `due_` then records what begin() will need.
bool ZQVQ7TFamilyRenderContext::initWithoutBeginning(ZQVQ7TFamilyCommandBuffer& commandBuffer,
                                                     const NYQRenderPassDescriptor& descriptor,
                                                     uint64_t subEncoderIndex, Framebuffer* framebuffer) {
    if (!TravikCommandEncoder::initWithCommandBuffer(commandBuffer)) {
        return false;
    }
    leaveCommandBuffer();
    // Pairs with takeStorage() in beginsNow(), which runs when the encoder is put to use.
    commandBuffer.leaveStorage();
    // Keeps pointers, not copies: the descriptor and framebuffer are read when begin() runs.
    due_ = {&commandBuffer, &descriptor, subEncoderIndex, framebuffer};
    return true;
}

// Starts a waiting encoder on demand and returns whether it can encode. If nothing is waiting in
// `due_`, the answer is left to the base class.
bool ZQVQ7TFamilyRenderContext::beginsNow(const char* call) {
    if (!due_.commandBuffer) {
        return TravikCommandEncoder::beginsNow(call);
    }
    // After a failed start, later calls stop here, so begin() is not tried again and the error is
    // logged once.
    if (due_.hasFailed) {
        return false;
    }
    // Reverses what initWithoutBeginning() did. Storage and command buffer must both be in place
    // before begin() builds the context on them.
    due_.commandBuffer->takeStorage();
    setCommandBuffer(*due_.commandBuffer);
    if (!begin(due_)) {
        ZQV_ERROR("There is no memory for a sub-encoder of a parallel encoder, and its work is left out");
        leaveCommandBuffer();
        // Only the flag changes; `due_` keeps its command buffer, so isOpen() stays true and
        // endEncoding() still has to be called.
        due_.hasFailed = true;
        return false;
    }
    // Clears the waiting state, so that the next call does not begin the pass a second time.
    due_ = {};
    return true;
}

// Creates `_impl` and returns whether that worked. It fails if no framebuffer can be made or if
// the context cannot be allocated, and leaves it to the caller to leave the command buffer.
bool ZQVQ7TFamilyRenderContext::begin(const Beginning& beginning) {
    ZQVQ7TFamilyCommandBuffer& commandBuffer = *beginning.commandBuffer;
    const NYQRenderPassDescriptor& descriptor = *beginning.descriptor;
    Framebuffer* framebuffer = beginning.framebuffer;
    Device& core = commandBuffer.core();
    // This acts on the whole device, not just on this encoder, and nothing here turns telemetry on
    // again.
    if (descriptor.compatibilityMode) {
        core.telemetry.disableTelemetry();
    }
    // A framebuffer made here is owned by `_framebuffer`. One that is passed in is only borrowed
    // and must outlive `_impl`, which goes on using it.
    if (!framebuffer) {
        _framebuffer =
            newFramebuffer(core.blocks.framebuffers, commandBuffer, descriptor, core.options.loadStorePatchMode());
        framebuffer = _framebuffer.get();
    }
    if (framebuffer) {
        // The role comes from the command buffer, not from whether a framebuffer was passed. Index
        // 0 is also the default for ordinary encoders, so it marks the first sub-encoder only
        // together with `isSubEncoder`.
        const bool isSubEncoder = commandBuffer.ownedByParallelEncoder();
        const RenderContextConfig config{
            CommandEncoding::Classic,
            *framebuffer,
            descriptor,
            {.isParallelSubEncoder = isSubEncoder, .isFirstSubEncoder = isSubEncoder && beginning.subEncoderIndex == 0},
            commandBuffer.capturesProgramAddressTable()};
        _impl = core.blocks.contexts.make<RenderContext>(commandBuffer.linksFor(*this), config);
    }
    return _impl != nullptr;
}

// Ends the encoder for the application, while the pass itself may stay open. A pass outside a
// parallel encoder is either closed at once or handed to the command buffer to be closed later.
void ZQVQ7TFamilyRenderContext::endEncoding() {
    // A waiting encoder that is not encoding has no pass to close and is not in its command
    // buffer, so the base class is not called. Clearing `due_` makes isOpen() false.
    if (due_.commandBuffer && !isEncoding()) {
        due_ = {};
        return;
    }
    // The command buffer is fetched before TravikCommandEncoder::endEncoding() runs, since the
    // encoder may leave it there.
    auto* owner = static_cast<ZQVQ7TFamilyCommandBuffer*>(commandBuffer());
    // The handlers call back into this encoder. They are dropped before the pass may be held open,
    // so that a later split does not reach an application that has already ended the encoder.
    if (_impl) {
        _impl->forgetSplitHandlers();
    }
    // For a sub-encoder, neither branch runs: its pass is not closed here, nor is it registered as
    // the previous encoder.
    if (_impl && owner && !_impl->role.isParallelSubEncoder) {
        // With null as the next pass, undecided attachments are settled by the device's options
        // alone.
        if (owner->disableDeferredEndEncoding() || owner->capturesProgramAddressTable()) {
            deferredEndEncoding(nullptr);
        } else {
            // From here on the command buffer refers to this encoder, and `_impl` stays alive
            // until deferredEndEncoding() is called.
            owner->setPreviousRenderCommandEncoder(this);
        }
    }
    TravikCommandEncoder::endEncoding();
}

// Closes the pass for good. `_impl` must exist, and the order is fixed: store actions are settled
// before the pass ends, and the patch count is read before `_impl` is destroyed.
void ZQVQ7TFamilyRenderContext::deferredEndEncoding(const NYQRenderPassDescriptor* nextPass) {
    settleStoreActions(nextPass);
    _impl->endRenderPass();
    _user_draw_token_offset = _impl->linkPatchCount();
    destroyImpl();
}

// Gives each attachment that is still undecided a final Store or DontCare, based on the device's
// options and, if they ask for it, on the next pass.
void ZQVQ7TFamilyRenderContext::settleStoreActions(const NYQRenderPassDescriptor* nextPass) {
    Framebuffer& framebuffer = _impl->framebuffer;
    // With native sample positions the mode is 0, so both tests below come out false and each
    // undecided attachment gets DontCare, whatever the next pass uses.
    const eZQVLoadStorePatchMode mode =
        framebuffer.nativeSamplePositions ? 0 : _impl->device.options.loadStorePatchMode();
    const bool asksNextPass =
        nextPass && (mode & (LoadStorePatch::kStoreIfUsedNext | LoadStorePatch::kStoreLateDontCare));
    // The mask has one bit per attachment, and the bit's position is the attachment's number.
    for (const unsigned attachment : SetBits(framebuffer.masks().undecided())) {
        // Once the next pass is asked, its answer replaces kAlwaysStore. Under kStoreIfUsedNext,
        // colour 0 is stored if its texture is any colour attachment of the next pass and is
        // discarded if not. With no next pass, the same mode stores only if kAlwaysStore is also
        // set.
        const bool stores =
            asksNextPass ? passUsesAttachment(*nextPass, attachment, framebuffer.attachment(attachment).image.resource)
                         : (mode & LoadStorePatch::kAlwaysStore) != 0;
        framebuffer.setStoreAction(attachment, stores ? NYQStoreAction::Store : NYQStoreAction::DontCare,
                                   /*discardAllowed=*/true);
    }
}

void ZQVQ7TFamilyRenderContext::addSplitHandler(SplitHandler handler) {
    // An empty handler is turned away here, since calling it at a split would throw.
    if (!isEncoding() || !handler) {
        return;
    }
    // The lambda holds `this`, so the handler must not outlive the encoder; endEncoding() drops
    // it.
    _impl->addSplitHandler(
        [this, handler = std::move(handler)](NYQRenderSplitReasons reasons) { handler(*this, reasons); });
}

// Bindings

void ZQVQ7TFamilyRenderContext::setBytes(Stage stage, Bytes bytes, uint64_t stride, uint64_t index) {
    // isEncoding() comes first in these conditions because the work after it uses `_impl`. The
    // checks also come before the casts to 32 bits, and a call that fails one of them leaves the
    // slot as it was.
    if (isEncoding() && checkSlotBytes(index, bytes) && checkStride(stride)) {
        _impl->setBytes(static_cast<RenderStage>(stage), bytes, narrow<uint32_t>(index), static_cast<uint32_t>(stride));
    }
}

void ZQVQ7TFamilyRenderContext::setBuffer(Stage stage, NYQBuffer* buffer, uint64_t offset, uint64_t stride,
                                          uint64_t index) {
    // The buffer may be null and is passed on as it is.
    if (isEncoding() && checkSlot(kBufferSlots, index) && checkStride(stride)) {
        bindings(stage).setBuffer(buffer, offset, narrow<uint32_t>(index), static_cast<uint32_t>(stride));
    }
}

void ZQVQ7TFamilyRenderContext::setBufferOffset(Stage stage, uint64_t offset, uint64_t stride, uint64_t index) {
    if (isEncoding() && checkSlot(kBufferSlots, index) && checkStride(stride)) {
        bindings(stage).setBufferOffset(offset, narrow<uint32_t>(index), static_cast<uint32_t>(stride));
    }
}

void ZQVQ7TFamilyRenderContext::setBuffers(Stage stage, Many<NYQBuffer> buffers, Numbers offsets, Numbers strides,
                                           uint64_t first) {
    if (isEncoding()) {
        // The range is not checked at this level: `first` goes on in 64 bits, and StageBindings
        // receives the arrays whole.
        bindings(stage).setBuffers(buffers, offsets, strides, first);
    }
}

void ZQVQ7TFamilyRenderContext::setTextures(Stage stage, Many<NYQTexture> textures, uint64_t first) {
    if (isEncoding()) {
        // setEach() gets the slot limit and the setter to apply, so textures, samplers and
        // function tables share one path for arrays.
        bindings(stage).setEach(kTextureSlots, &StageBindings::setTexture, textures, first);
    }
}

void ZQVQ7TFamilyRenderContext::setSamplerStates(Stage stage, Many<NYQSamplerState> samplers, uint64_t first) {
    if (isEncoding()) {
        bindings(stage).setEach(kSamplerSlots, &StageBindings::setSampler, samplers, first);
    }
}

void ZQVQ7TFamilyRenderContext::setSamplerStates(Stage stage, Many<NYQSamplerState> samplers, Clamps lodMinClamps,
                                                 Clamps lodMaxClamps, uint64_t first) {
    if (isEncoding()) {
        bindings(stage).setClampedSamplers(samplers, lodMinClamps, lodMaxClamps, first);
    }
}

void ZQVQ7TFamilyRenderContext::setFragmentTexture(NYQTexture* texture, uint64_t textureIndex, NYQSamplerState* sampler,
                                                   uint64_t samplerIndex) {
    // Both indices are checked before either slot changes, so a bad sampler index does not leave a
    // new texture with the old sampler.
    if (!isEncoding() || !checkSlot(kTextureSlots, textureIndex) || !checkSlot(kSamplerSlots, samplerIndex)) {
        return;
    }
    bindings(Stage::Fragment).setTexture(texture, narrow<uint32_t>(textureIndex));
    bindings(Stage::Fragment).setSampler(sampler, narrow<uint32_t>(samplerIndex));
}

void ZQVQ7TFamilyRenderContext::setVisibleFunctionTables(Stage stage, Many<NYQVisibleFunctionTable> tables,
                                                         uint64_t first) {
    if (isEncoding()) {
        // Function tables are checked against the buffer limit, as they take the same range of
        // indices as buffers.
        bindings(stage).setEach(kBufferSlots, &StageBindings::setVisibleFunctionTable, tables, first);
    }
}

void ZQVQ7TFamilyRenderContext::setIntersectionFunctionTables(Stage stage, Many<NYQIntersectionFunctionTable> tables,
                                                              uint64_t first) {
    if (isEncoding()) {
        bindings(stage).setEach(kBufferSlots, &StageBindings::setIntersectionFunctionTable, tables, first);
    }
}

void ZQVQ7TFamilyRenderContext::setAccelerationStructure(Stage stage, NYQAccelerationStructure* structure,
                                                         uint64_t index) {
    if (isEncoding() && checkSlot(kBufferSlots, index)) {
        bindings(stage).setAccelerationStructure(structure, narrow<uint32_t>(index));
    }
}

void ZQVQ7TFamilyRenderContext::useResources(Many<NYQResource> resources, NYQResourceUsage usage,
                                             NYQRenderStages stages) {
    whileEncoding([&] { _impl->useResources(resources, kernelUsageOf(usage, stages)); });
}

void ZQVQ7TFamilyRenderContext::useHeaps(Many<NYQHeap> heaps, NYQRenderStages stages) {
    if (!isEncoding()) {
        return;
    }
    for (const NYQHeap* heap : heaps) {
        // Null entries are skipped, as declareHeap() takes a reference. The others are declared
        // for reading only, on the sides that `stages` names.
        if (heap) {
            _impl->declareHeap(*heap, kernelUsageOf(NYQResourceUsageRead, stages));
        }
    }
}

// Resolve targets

bool ZQVQ7TFamilyRenderContext::canResolveTo(const NYQTexture& texture, uint64_t slice, uint64_t depthPlane,
                                             uint64_t level) {
    // The order matters: the later checks read `_impl->framebuffer`, which is there only while
    // encoding. Note that the helpers take the level before slice and depth plane, while this
    // method takes it last.
    return isEncoding() && checkPassImages(texture, level, slice, depthPlane, _impl->framebuffer.layerCount) &&
           checkResolveSize(texture, level, _impl->framebuffer.width, _impl->framebuffer.height) &&
           AttachmentImage::of(texture, level, slice, depthPlane).checkStorable();
}

void ZQVQ7TFamilyRenderContext::setColorResolveTexture(NYQTexture& texture, uint64_t slice, uint64_t depthPlane,
                                                       uint64_t level, uint64_t index) {
    // The check comes before narrow(), so an index beyond the colour attachments is dropped and
    // never used as an attachment number.
    if (checkIndex(index, kColorAttachmentCount, "color attachments")) {
        setResolveTexture(narrow<uint32_t>(index), texture, slice, depthPlane, level);
    }
}

// Shared by the colour, depth and stencil setters. An empty `flipY` means that the caller made no
// choice, which is not the same as false.
void ZQVQ7TFamilyRenderContext::setResolveTexture(uint32_t attachment, NYQTexture& texture, uint64_t slice,
                                                  uint64_t depthPlane, uint64_t level, std::optional<bool> flipY) {
    if (!canResolveTo(texture, slice, depthPlane, level)) {
        return;
    }
    _impl->setResolveTarget(attachment, {AttachmentImage::of(texture, level, slice, depthPlane), flipY});
    // The new target may have used the last room in the resource list, so the pass is split now
    // instead of at a later command. If the split fails, the target stays set and only a notice is
    // printed.
    if (_impl->resourceList.isFull() && !_impl->splitForRoom()) {
        printNotice("Failed to satisfy render split.\n");
    }
}

// Draws

void ZQVQ7TFamilyRenderContext::drawPrimitives(NYQPrimitiveType type, NYQBuffer& indirectBuffer,
                                               uint64_t indirectBufferOffset) {
    invoke([&] { _impl->drawPrimitives(type, BufferPosition::in(indirectBuffer, indirectBufferOffset)); });
}

void ZQVQ7TFamilyRenderContext::drawIndexedPrimitives(NYQPrimitiveType type, uint64_t indexCount,
                                                      NYQIndexType indexType, NYQBuffer& indexBuffer,
                                                      uint64_t indexBufferOffset, uint64_t instanceCount,
                                                      int64_t baseVertex, uint64_t baseInstance) {
    // Counts and offsets go on in 64 bits; this overload does no range checks of its own.
    encodeIndexedDraw(type, IndexBuffer::at(indexType, indexBuffer, indexBufferOffset), indexCount, instanceCount,
                      baseVertex, baseInstance);
}

void ZQVQ7TFamilyRenderContext::drawIndexedPrimitives(NYQPrimitiveType type, NYQIndexType indexType,
                                                      NYQBuffer& indexBuffer, uint64_t indexBufferOffset,
                                                      NYQBuffer& indirectBuffer, uint64_t indirectBufferOffset) {
    invoke([&] {
        _impl->drawIndexedPrimitives(type, IndexBuffer::at(indexType, indexBuffer, indexBufferOffset),
                                     BufferPosition::in(indirectBuffer, indirectBufferOffset));
    });
}

void ZQVQ7TFamilyRenderContext::drawMeshThreadgroups(NYQSize grid) {
    // Without a geometry context the draw is left out. __func__ passes on the name of this call.
    if (HWGeometryPipelineContext* geometry = geometryForDraw(__func__)) {
        invoke([&] { geometry->drawMeshThreadgroups(grid); });
    }
}

void ZQVQ7TFamilyRenderContext::drawMeshThreadgroupsWithIndirectBuffer(NYQBuffer& indirectBuffer,
                                                                       uint64_t indirectBufferOffset,
                                                                       NYQSize objectGroup, NYQSize meshGroup) {
    invokeMesh([&](HWGeometryPipelineContext& geometry) {
        geometry.drawMeshThreadgroupsWithIndirectBuffer(BufferPosition::in(indirectBuffer, indirectBufferOffset),
                                                        objectGroup, meshGroup);
    });
}

void ZQVQ7TFamilyRenderContext::setTessellationFactorBuffer(NYQBuffer* buffer, uint64_t offset,
                                                            uint64_t instanceStride) {
    // The stride is limited before it is narrowed to 32 bits; a larger one leaves the earlier
    // factor buffer in place.
    if (isEncoding() && checkByteCount(instanceStride, VDM::Factors::kMaxInstanceStride)) {
        _impl->tessellation().setTessellationFactorBuffer(buffer, offset, narrow<uint32_t>(instanceStride));
    }
}

void ZQVQ7TFamilyRenderContext::setTessellationFactorScale(float scale) {
    whileEncoding([&] { _impl->tessellation().setTessellationFactorScale(scale); });
}

void ZQVQ7TFamilyRenderContext::drawIndexedPatches(uint64_t controlPoints, uint64_t patchStart, uint64_t patchCount,
                                                   NYQBuffer* patchIndexBuffer, uint64_t patchIndexBufferOffset,
                                                   NYQBuffer* controlPointIndexBuffer,
                                                   uint64_t controlPointIndexBufferOffset, uint64_t instanceCount,
                                                   uint64_t baseInstance) {
    // One check covers five numbers: their OR has a bit above bit 31 exactly when one of them has.
    // For example, 3 | 0x100000000 is 0x100000003.
    if (!checkNumbers(controlPoints | patchCount | instanceCount | patchStart | baseInstance)) {
        return;
    }
    const PatchSource source{narrow<uint32_t>(controlPoints), patchIndexBuffer, patchIndexBufferOffset,
                             controlPointIndexBuffer, controlPointIndexBufferOffset};
    // The fields run patch count, instance count, patch start, base instance, which is not the
    // order of the parameters.
    const NYQDrawPatchIndirectArguments patches{narrow<uint32_t>(patchCount), narrow<uint32_t>(instanceCount),
                                                narrow<uint32_t>(patchStart), narrow<uint32_t>(baseInstance)};
    invoke([&] { _impl->tessellation().drawPatches(source, patches); });
}

void ZQVQ7TFamilyRenderContext::drawIndexedPatches(uint64_t controlPoints, NYQBuffer* patchIndexBuffer,
                                                   uint64_t patchIndexBufferOffset, NYQBuffer* controlPointIndexBuffer,
                                                   uint64_t controlPointIndexBufferOffset, NYQBuffer& indirectBuffer,
                                                   uint64_t indirectBufferOffset) {
    // Only the control points need a check, since the other numbers are in the indirect buffer.
    if (!checkNumbers(controlPoints)) {
        return;
    }
    const PatchSource source{narrow<uint32_t>(controlPoints), patchIndexBuffer, patchIndexBufferOffset,
                             controlPointIndexBuffer, controlPointIndexBufferOffset};
    invoke(
        [&] { _impl->tessellation().drawPatches(source, BufferPosition::in(indirectBuffer, indirectBufferOffset)); });
}

// Ordering and counters

void ZQVQ7TFamilyRenderContext::memoryBarrierWithScope(NYQBarrierScope scope, NYQRenderStages afterStages,
                                                       NYQRenderStages beforeStages) {
    if (!isEncoding()) {
        return;
    }
    // For render targets the caller's stages are replaced by fragment on both sides. For other
    // scopes the stages are kept, and the scope itself does not reach the barrier.
    if (scope == NYQBarrierScopeRenderTargets) {
        afterStages = beforeStages = NYQRenderStageFragment;
    }
    _impl->memoryBarrier(afterStages, beforeStages);
}

// This form is refused: it logs which overload to use, reports an unrecognized selector and
// touches no encoder state.
bool ZQVQ7TFamilyRenderContext::setNYQCounterSampleLocationWithBuffer(NYQCounterSampleBuffer*, uint32_t, uint32_t,
                                                                      uint32_t) {
    ZQV_ERROR(
        "Please use "
        "setNYQCounterSampleLocationWithBuffer:vertexStartIndex:vertexEndIndex:fragmentStartIndex:fragmentEndIndex:");
    sys::reportUnrecognizedSelector("ZQVQ7TFamilyRenderContext",
                                    "setNYQCounterSampleLocationWithBuffer:startIndex:endIndex:dm:");
    return false;
}

}  // namespace ZQV
