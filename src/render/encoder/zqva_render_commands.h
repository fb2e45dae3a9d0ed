// The calls that both application interfaces' render encoders share. They check arguments and call a RenderContext.
#pragma once

#include "bindings/zqvs_user_slots.h"
#include "device/objects/zqva_depth_stencil_state.h"
#include "indirect/zqva_indirect_command_buffer.h"
#include "platform/travik/commands/command_encoder.h"
#include "programs/pipelines/render/zqva_render_pipeline.h"
#include "render/context/zqvs_geometry_context.h"
#include "render/encoder/zqvs_sampled_render_context.h"

namespace ZQV {

/// Returns null if the pass is invalid or there is no memory. If `storeActions` is set, moves the pass's store actions
/// into it.
template <class Blocks, class Owner>
auto newFramebuffer(Blocks& blocks, Owner& commandBuffer, const NYQRenderPassDescriptor& descriptor,
                    eZQVLoadStorePatchMode patchMode, PassDecisions* storeActions = nullptr) {
    Device& core = commandBuffer.core();
    // A lambda, so that the configuration is built only after the descriptor has passed its
    // checks. If they fail, `storeActions` is left untouched.
    const auto makeConfig = [&] {
        FramebufferDriverConfig config(descriptor, patchMode);
        // The actions must leave the configuration before the framebuffer is made from it. The
        // caller then has to pass them to the context.
        if (storeActions) {
            *storeActions = config.takeStoreActions();
        }
        return config;
    };
    uint64_t width = 0;
    uint64_t height = 0;
    // validate() also fills in the width and height, so it must run before they are used. The
    // conditional guarantees that, and it skips the texture check and the allocation if validation
    // fails.
    return descriptor.validate(core.object, width, height) && checkPassTextures(descriptor)
               ? blocks.template make<Framebuffer>(core, commandBuffer.commandBufferStorage().driverObjects,
                                                   makeConfig(), narrow<uint32_t>(width), narrow<uint32_t>(height))
               : nullptr;
}

/// `Platform` is the platform's encoder class, `Owned` the smart pointer to the framebuffer and the render context.
template <class Platform, template <class> class Owned>
class RenderCommands : public Platform {
public:
    /// Null once the pass has ended.
    RenderContext* getImpl() const { return _impl.get(); }
    // The context goes first, as it refers to the framebuffer. A second call has no effect.
    void destroyImpl() {
        _impl.reset();
        _framebuffer.reset();
    }

    void setRenderPipelineState(NYQRenderPipelineState* pipeline) final {
        if (!this->acceptsPipeline(pipeline)) {
            return;
        }
        // Setting a pipeline that needs no new binding is skipped, which saves both the retain and
        // the state changes.
        if (const RenderPipeline& impl = ZQVQ7TFamilyRenderPipeline::implOf(*pipeline); _impl->needsBinding(impl)) {
            // Later draws still read `impl`, which belongs to the pipeline object, so the
            // application's release must not free it during the pass.
            _impl->retainObject(pipeline);
            _impl->setRenderPipelineStateCommon(impl);
        }
    }
    void setColorAttachmentMap(const NYQLogicalToPhysicalColorAttachmentMap* map) final {
        // A null map restores the identity map, in which each logical attachment is the physical
        // one of the same index.
        this->whileEncoding(
            [&] { _impl->setColorAttachmentMap(map ? map->physicalIndices : kIdentityRenderTargetMap); });
    }
    void setVertexAmplificationCount(uint64_t count, const NYQVertexAmplificationViewMapping* mappings) final {
        this->whileEncoding([&] { _impl->setVertexAmplificationCount(count, mappings); });
    }
    void setVertexAmplificationMode(NYQVertexAmplificationMode mode, uint64_t value) final {
        this->whileEncoding([&] { _impl->setVertexAmplificationMode(mode, value); });
    }
    // The length has no effect here, only the offset. Slot and offset are checked before they are
    // narrowed to 32 bits.
    void setThreadgroupMemoryLength(uint64_t, uint64_t offset, uint64_t index) final {
        if (this->isEncoding() && checkSlot(kThreadgroupMemorySlots, index) &&
            checkByteCount(offset, SpecLM::kMaxLocalMemory)) {
            _impl->setThreadgroupMemoryOffset(narrow<uint32_t>(offset), narrow<uint32_t>(index));
        }
    }
    // Here the length counts, and there is no offset. Unlike a mesh draw, this does not require a
    // mesh pipeline to be bound.
    void setObjectThreadgroupMemoryLength(uint64_t length, uint64_t index) final {
        if (this->isEncoding() && checkSlot(kThreadgroupMemorySlots, index) &&
            checkByteCount(length, SpecLM::kMaxLocalMemory)) {
            _impl->geometry().setObjectThreadgroupMemoryLength(narrow<uint32_t>(length), narrow<uint32_t>(index));
        }
    }

    // Fixed-function state.

    void setViewports(std::span<const NYQViewport> viewports) final {
        this->whileEncoding([&] { _impl->setViewports(viewports); });
    }
    void setScissorRects(std::span<const NYQScissorRect> rects) final {
        this->whileEncoding([&] { _impl->setScissorRects(rects); });
    }
    void setFrontFacingWinding(NYQWinding winding) final {
        this->whileEncoding([&] { state().setFrontFacingWinding(winding); });
    }
    void setCullMode(NYQCullMode mode) final {
        this->whileEncoding([&] { state().setCullMode(mode); });
    }
    void setDepthClipMode(NYQDepthClipMode mode) final {
        this->whileEncoding([&] { _impl->setDepthClipMode(mode); });
    }
    void setLineWidth(float width) final {
        this->whileEncoding([&] { state().setLineWidth(width); });
    }
    void setDepthBias(float depthBias, float slopeScale, float clamp) final {
        // The result of setDepthBias() goes to telemetry together with the usage, so the state has
        // to be set first.
        this->whileEncoding(
            [&] { _impl->telemetryUsage.set(Usage::DepthBias, state().setDepthBias({depthBias, slopeScale, clamp})); });
    }
    void setTriangleFillMode(NYQTriangleFillMode mode) final {
        this->whileEncoding([&] {
            state().setTriangleFillMode(mode);
            // Only line mode is reported. Any other mode is passed as Usage::Unreported.
            _impl->telemetryUsage.set(mode == NYQTriangleFillMode::Lines ? Usage::FillModeLines : Usage::Unreported);
        });
    }
    void setBlendColor(float red, float green, float blue, float alpha) final {
        this->whileEncoding([&] { _impl->setBlendColor({red, green, blue, alpha}); });
    }
    void setDepthStencilState(NYQDepthStencilState* depthStencil) final {
        // Null does not keep the previous state but selects a default-constructed one.
        this->whileEncoding([&] {
            _impl->setDepthStencilState(depthStencil ? static_cast<ZQVQ7TFamilyDepthStencilState*>(depthStencil)->_impl
                                                     : DepthStencilState());
        });
    }
    void setStencilFrontReferenceValue(uint32_t front, uint32_t back) final {
        this->whileEncoding([&] { state().setStencilReferences(front, back); });
    }
    void setVisibilityResultMode(NYQVisibilityResultMode mode, uint64_t offset) final {
        this->whileEncoding([&] { _impl->setVisibilityResultMode(mode, offset); });
    }
    // Reports the call and changes no state, so encoding can go on.
    void setDepthTestMinBound(float, float) final {
        sys::reportFailure("setDepthTestMinBound:maxBound: is not supported on this device");
    }

    void setColorStoreAction(NYQStoreAction action, uint64_t index) final {
        // The index is checked before it is narrowed, so a bad index changes no attachment.
        this->whileEncoding([&] {
            if (checkIndex(index, kColorAttachmentCount, "color attachments", "setColorStoreAction")) {
                setStoreAction(narrow<uint32_t>(index), action);
            }
        });
    }
    void setDepthStoreAction(NYQStoreAction action) final {
        this->whileEncoding([&] { setStoreAction(kDepthAttachment, action); });
    }
    void setStencilStoreAction(NYQStoreAction action) final {
        this->whileEncoding([&] { setStoreAction(kStencilAttachment, action); });
    }

    // Draws.

    using Platform::drawMeshThreadgroups;
    using Platform::drawPrimitives;
    void drawPrimitives(NYQPrimitiveType type, uint64_t vertexStart, uint64_t vertexCount, uint64_t instanceCount,
                        uint64_t baseInstance) final {
        // One check covers four numbers, since their OR has a bit above the low 32 exactly if one
        // of them has. A vertex count of 3 with a base instance of 2^32 gives 0x100000003, and the
        // draw is dropped.
        if (!checkNumbers(vertexCount | instanceCount | vertexStart | baseInstance)) {
            return;
        }
        // Both counts come before both starts here, an order that differs from that of the
        // parameters.
        const NYQDrawPrimitivesIndirectArguments draw{narrow<uint32_t>(vertexCount), narrow<uint32_t>(instanceCount),
                                                      narrow<uint32_t>(vertexStart), narrow<uint32_t>(baseInstance)};
        // `draw` can be captured by reference because invoke() runs the lambda before it returns.
        invoke([this, type, &draw] { _impl->drawPrimitives(type, draw); });
    }
    void drawMeshThreadgroups(NYQSize grid, NYQSize objectGroup, NYQSize meshGroup) final {
        invokeMesh(
            [&](HWGeometryPipelineContext& geometry) { geometry.drawMeshThreadgroups(grid, objectGroup, meshGroup); });
    }
    void drawMeshThreads(NYQSize grid, NYQSize objectGroup, NYQSize meshGroup) final {
        invokeMesh(
            [&](HWGeometryPipelineContext& geometry) { geometry.drawMeshThreads(grid, objectGroup, meshGroup); });
    }
    using Platform::executeCommandsInBuffer;
    void executeCommandsInBuffer(NYQIndirectCommandBuffer& commands, NYQRange range) final {
        // Does not go through invoke(), so no command token or sample is taken here for the whole
        // range.
        if (this->isEncoding() && checkCommands(&commands, range)) {
            _impl->executeCommandsInBufferCommon(commands, IndirectExecutionRange::of(range));
        }
    }

    uint64_t tileWidth() const final {
        // Reads the framebuffer through the context, because `_framebuffer` is null in a
        // sub-encoder.
        return this->whileEncoding([&] { return _impl->framebuffer.tileWidth; });
    }
    uint64_t tileHeight() const final {
        return this->whileEncoding([&] { return _impl->framebuffer.tileHeight; });
    }
    void dispatchThreadsPerTile(NYQSize threadsPerTile) final {
        // The stage argument makes a sampled encoder look up the tile pipeline instead of the
        // vertex stage's.
        invoke<RenderStage::Tile>([&] { _impl->dispatchThreadsPerTile(threadsPerTile); });
    }
    void dispatchThreadsPerTile(NYQSize threadsPerTile, NYQRegion region) final {
        // Without an array index from the caller, std::nullopt is passed, which the context can
        // tell from index 0.
        invoke<RenderStage::Tile>([&] { _impl->dispatchWarpedThreads(threadsPerTile, region, std::nullopt); });
    }
    void dispatchThreadsPerTile(NYQSize threadsPerTile, NYQRegion region, uint32_t renderTargetArrayIndex) final {
        invoke<RenderStage::Tile>(
            [&] { _impl->dispatchWarpedThreads(threadsPerTile, region, renderTargetArrayIndex); });
    }

    // For profilers and debuggers.

    bool isMemorylessRender() const final {
        return this->whileEncoding([&] { return _impl->framebuffer.anyMemoryless(); });
    }
    void setToolsDispatchBufferSPI(uint64_t gpuAddress, uint64_t index, NYQRenderStages stages) final {
        this->whileEncoding([&] { _impl->setToolsDispatchBuffer(gpuAddress, static_cast<uint32_t>(index), stages); });
    }
    /// No effect: this GPU has no such mode.
    void setCommandDataCorruptModeSPI(uint64_t) final {}
    void filterCounterRangeWithFirstBatch(uint32_t firstBatch, uint32_t lastBatch, uint32_t) final {
        this->whileEncoding([&] { _impl->filterCounters(firstBatch, lastBatch); });
    }
    bool commandBatchIdRangeMin(uint32_t* min, uint32_t* max) final {
        // Tests the context itself rather than isEncoding(). Once the context is gone, the result
        // is false and `min` and `max` are not written.
        return _impl && _impl->userDrawTokenIndex(min, max);
    }
    // Zero until the end of the pass stores the value, so it is only meaningful after
    // endEncoding().
    uint32_t commandBatchIdOffset() const final { return _user_draw_token_offset; }
    // Ends the pass and has no table to return. Not final, so an encoder that captures a table can
    // override it.
    Ref<_NYQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable() override {
        this->endEncoding();
        return nullptr;
    }

protected:
    // Needs a context, so call it only inside whileEncoding() or after a check that the pass is
    // open.
    FixedFunctionState& state() const { return _impl->fixedFunction; }

    /// Encodes one draw or tile dispatch of the application.
    template <RenderStage kFirstStage = RenderStage::Vertex, class Encode>
    void invoke(Encode encode, const char* call = __builtin_FUNCTION()) {
        // The default argument is evaluated at the call site, so `call` is the name of the method
        // that called invoke().
        if (!this->isEncoding(call)) {
            return;
        }
        if (_sampled_impl) [[unlikely]] {
            const Encode copy = encode;  // Passing `encode` itself would keep it out of registers below.
            // The pipeline is looked up once, before encoding, so that the sampler gets the same
            // one before and after the draw.
            return sample(_impl->pipelineOf(kFirstStage), copy);
        }
        // These two calls must enclose encode(), so that all it emits belongs to one application
        // command.
        _impl->commandTokens.beginUserCommand();
        encode();
        _impl->commandTokens.endUserCommand();
    }
    template <class Encode>
    void invokeMesh(Encode encode, const char* call = __builtin_FUNCTION()) {
        // Null covers both an ended pass and a missing mesh pipeline. The draw is then dropped
        // without reaching telemetry.
        if (HWGeometryPipelineContext* geometry = geometryForDraw(call)) {
            _impl->telemetryUsage.set(geometry->hasObjectStage() ? Usage::ObjectDispatch : Usage::MeshDispatch);
            invoke([&] { encode(*geometry); });
        }
    }
    /// Reports a failure and returns null if no mesh pipeline is bound.
    HWGeometryPipelineContext* geometryForDraw(const char* call) const {
        if (!this->isEncoding(call)) {
            return nullptr;
        }
        // A pipeline can be bound and still have no mesh variant, as one with a vertex stage, so
        // both cases are tested.
        if (const RenderPipeline* pipeline = _impl->pipeline(); !pipeline || !pipeline->mesh_variant()) {
            sys::reportFailure("%s without a mesh pipeline has no effect", call);
            return nullptr;
        }
        // Does not create the geometry context. If there is none, the result is null and
        // invokeMesh() drops the draw.
        return _impl->geometryIfCreated();
    }

    void encodeIndexedDraw(NYQPrimitiveType type, const IndexBuffer& indices, uint64_t indexCount,
                           uint64_t instanceCount, int64_t baseVertex, uint64_t baseInstance,
                           const char* call = __builtin_FUNCTION()) {
        // Any signed or unsigned 32-bit base vertex is valid, since the GPU adds it modulo 2^32. For others, UINT64_MAX
        // makes checkNumbers() reject the draw.
        const uint64_t wideBase = fitsBits(baseVertex, 32) ? 0 : UINT64_MAX;
        // A base vertex of -1 fits 32 bits and adds 0 to the OR. One of 2^33 does not fit and sets
        // every bit, which fails the check whatever the other numbers are.
        if (!checkNumbers(indexCount | instanceCount | baseInstance | wideBase, call)) {
            return;
        }
        // The index start is 0 because `indices` already begins at the first index to draw. The
        // cast keeps the low 32 bits, so a base vertex of 4294967295 becomes -1, which is the same
        // modulo 2^32.
        const NYQDrawIndexedPrimitivesIndirectArguments draw{
            narrow<uint32_t>(indexCount), narrow<uint32_t>(instanceCount), 0, static_cast<int32_t>(baseVertex),
            narrow<uint32_t>(baseInstance)};
        // `call` is passed on, as the default would name this helper instead of the application's
        // call.
        invoke([&] { _impl->drawIndexedPrimitives(type, indices, draw); }, call);
    }

    Owned<Framebuffer> _framebuffer;  ///< Null in a sub-encoder, which uses the parallel encoder's.
    // Declared after the framebuffer so that it is destroyed before it, as in destroyImpl().
    Owned<RenderContext> _impl;
    /// Null unless a profiling tool samples the encoder. Shared, as the context may outlive the encoder.
    std::shared_ptr<SampledRenderContext> _sampled_impl;
    // Kept outside the context because it is read after the context is gone.
    uint32_t _user_draw_token_offset = 0;

private:
    // Kept out of line so that the sampling code is not repeated in each draw. The FunctionRef
    // does not own the callable, which must live until this returns, as the copy in invoke() does.
    [[gnu::noinline]] void sample(const RenderPipeline* pipeline, sys::FunctionRef<void()> encode) {
        _sampled_impl->beforeInvocation(pipeline);
        encode();
        _sampled_impl->afterInvocation(pipeline);
    }
    // Goes straight to the context, whereas the parallel encoder collects its store actions until
    // the parts are joined.
    void setStoreAction(uint32_t attachment, NYQStoreAction action) { _impl->setStoreAction(attachment, action); }
};

}  // namespace ZQV
