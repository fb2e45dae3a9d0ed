/*
 * Carries mesh draws from the check of their arguments to commands in the stream. A draw checks
 * its threadgroup sizes, binds the grid and its scale for the object stage, flushes changed state
 * and only then writes its draw command; a failure on the way drops the draw. The flush reserves
 * room before it consumes dirty bits and writes records. Without an object function, a single
 * threadgroup of the driver's object program is launched, which finds the grid in the bound slot.
 * The base class declares what indirect commands need and crashes where a method is not
 * overridden.
 */
#include "render/context/zqvs_geometry_context.h"

#include "hardware/isa/zqvs_state_instructions.h"
#include "hardware/shader/zqvs_dispatch_checks.h"
#include "platform/system/log.h"

#include <cinttypes>

namespace ZQV {
namespace {

// Object and mesh programs share one state record, so a change to either stage emits both again.
// prepareMeshDraw() and the flush must test this same mask, or programs would be emitted without
// reserved space.
constexpr uint64_t kEmitGeometry = RenderStateBit::kObjectProgram | RenderStateBit::kMeshProgram |
                                   kObjectDirtyBits.reemitMask() | kMeshDirtyBits.reemitMask();

// Being noreturn, this lets the base class methods below end without a return value, even those
// that return references.
[[noreturn]] void reportMissingOverride(const char* operation) {
    sys::crash("GeometryPipelineContext::%s() unsupported, this should have been overridden by child class", operation);
}

// Returns false in every case, so that a check can report and fail in one expression.
[[gnu::cold]] bool refuseThreadgroup(const char* stage, NYQSize group, uint32_t limit) {
    sys::reportFailure("A mesh draw with %s threadgroups of %" PRIu64 " x %" PRIu64 " x %" PRIu64
                       " threads has no effect: the pipeline allows 1 to %u",
                       stage, group.width, group.height, group.depth, limit);
    return false;
}

// The limit holds for each extent and for the product. With a limit of 1024, 32 x 32 x 1 passes,
// but 32 x 32 x 2 makes 2048 and fails.
bool checkThreadgroup(const char* stage, NYQSize group, uint32_t limit) {
    // Subtracting 1 makes an extent of 0 fail, too. The product of three extents within the limit cannot overflow.
    const bool fits = group.width - 1 < limit && group.height - 1 < limit && group.depth - 1 < limit &&
                      group.width * group.height * group.depth <= limit;
    return fits || refuseThreadgroup(stage, group, limit);
}

/// The depth of a mesh threadgroup has one bit less in the hardware's words than the width and height.
bool checkMeshDepth(uint64_t depth) {
    constexpr uint32_t kLimit = MeshStageWords::kThreadsZ.max;
    if (depth > kLimit) {
        sys::reportFailure("A mesh draw with mesh threadgroups of a depth of %" PRIu64
                           " has no effect: the limit is %u",
                           depth, kLimit);
    }
    return depth <= kLimit;
}

// Empty extents, as in the flush for indirect commands, give 0.
uint32_t threadsIn(const VDM::Extent& extent) {
    return extent[0] * extent[1] * extent[2];
}

}  // namespace

const ObjectDriverArgumentTable& GeometryPipelineContext::getObjectDriverArguments() const {
    reportMissingOverride(__func__);
}
const MeshDriverArgumentTable& GeometryPipelineContext::getMeshDriverArguments() const {
    reportMissingOverride(__func__);
}
const StageBindings& GeometryPipelineContext::getObjectArguments() const {
    reportMissingOverride(__func__);
}
const StageBindings& GeometryPipelineContext::getMeshArguments() const {
    reportMissingOverride(__func__);
}
bool GeometryPipelineContext::emitICBRenderState() {
    reportMissingOverride(__func__);
}
void GeometryPipelineContext::checkSpill() {
    reportMissingOverride(__func__);
}

// The bindings are created with references to the two tables. The tables must stay declared before
// the bindings in the class, so that they are constructed first.
HWGeometryPipelineContext::HWGeometryPipelineContext(RenderContext& context)
    : context_(context),
      object_(context.newBindings(RenderStage::Object, objectTable_)),
      mesh_(context.newBindings(RenderStage::Mesh, meshTable_)) {
    meshTable_.isLayered = context.framebuffer.layerCount > 1;
}

void HWGeometryPipelineContext::setAmplificationCount(uint32_t count,
                                                      const NYQVertexAmplificationViewMapping* mappings) {
    // `mappings` must point to at least `count` entries. Only the mesh stage receives them, while
    // the count goes to the tables of both stages.
    context_.setBytes(RenderStage::Mesh, std::as_bytes(std::span(mappings, count)), kRenderSlotViewMappings);
    objectTable_.amplificationCount = meshTable_.amplificationCount = count;
    context_.dirty.markValue(RenderStage::Object, RenderStateValue::Amplification);
    context_.dirty.markValue(RenderStage::Mesh, RenderStateValue::Amplification);
}

bool HWGeometryPipelineContext::accepts(NYQSize objectGroup, NYQSize meshGroup) const {
    // The variants are tested first because the later terms dereference them; without a pipeline,
    // the draw is dropped without a message. Evaluation stops at the first failure, so at most one
    // problem is reported. The object group is ignored when the pipeline has no object function,
    // so callers may pass zeros.
    return objectVariant() && meshVariant() && checkThreadgroup("mesh", meshGroup, meshVariant()->max_threads) &&
           checkMeshDepth(meshGroup.depth) &&
           (!hasObjectStage() || checkThreadgroup("object", objectGroup, objectVariant()->max_threads));
}

bool HWGeometryPipelineContext::bindExtent(RenderSlot index, const Extent& extent) {
    // Each call allocates a new record instead of overwriting the last one, which an earlier draw
    // may still refer to. This has to happen before the flush, which prepares the object stage's
    // arguments. On failure nothing is bound and the caller drops the draw.
    const auto record = context_.allocateBetweenDraws<Extent>(Pool::Arguments);
    if (record) {
        *record.cpu = extent;
        object_.setListedMemory(index, record.gpu, context_.pools[Pool::Arguments].resource);
    }
    return bool(record);
}

void HWGeometryPipelineContext::drawMeshThreadgroups(NYQSize grid) {
    if (const RenderPipeline* pipeline = context_.pipeline()) {
        // Without explicit sizes, those declared by the pipeline apply. With no pipeline bound,
        // the call does nothing.
        const auto sizeOf = [](const Extent& extent) { return NYQSize{extent[0], extent[1], extent[2]}; };
        const GeometryPipelineState& declared = pipeline->geometry_pipeline_state;
        drawMeshThreadgroups(grid, sizeOf(declared.object_tg_dims), sizeOf(declared.mesh_tg_dims));
    }
}

void HWGeometryPipelineContext::drawMeshThreadgroups(NYQSize grid, NYQSize objectGroup, NYQSize meshGroup) {
    // The checks come before the bindings, so a refused draw allocates no memory.
    if (accepts(objectGroup, meshGroup) && checkGrid(grid, objectGroup, "A mesh draw") &&
        bindExtent(kRenderSlotMeshGrid, toExtent(grid)) &&
        bindExtent(kRenderSlotMeshGridScale, toExtentOrZeros(objectGroup))) {
        // The draw command counts threads, not threadgroups. A grid of 4 x 2 x 1 with object
        // groups of 8 x 1 x 1 becomes 32 x 2 x 1 threads, while the bound grid stays 4 x 2 x 1.
        const NYQSize threads{grid.width * objectGroup.width, grid.height * objectGroup.height,
                              grid.depth * objectGroup.depth};
        drawDirect(toExtent(threads), toExtentOrZeros(objectGroup), toExtent(meshGroup));
    }
}

void HWGeometryPipelineContext::drawMeshThreads(NYQSize grid, NYQSize objectGroup, NYQSize meshGroup) {
    if (!accepts(objectGroup, meshGroup) || !checkGrid(grid, {1, 1, 1}, "A mesh draw")) {
        return;
    }
    Extent record = toExtent(grid);
    const Extent meshThreads = toExtent(meshGroup);
    if (!hasObjectStage()) {
        // The driver's object program needs the grid in mesh threadgroups: 64 threads in groups of
        // 32 make 2. accepts() has refused extents of 0, so the division is defined.
        std::ranges::transform(record, meshThreads, record.begin(), std::divides());
    }
    // The scale is 1 in each dimension because the grid is not multiplied by a group size here.
    if (bindExtent(kRenderSlotMeshGrid, record) && bindExtent(kRenderSlotMeshGridScale, {1, 1, 1})) {
        drawDirect(toExtent(grid), toExtentOrZeros(objectGroup), meshThreads);
    }
}

void HWGeometryPipelineContext::drawMeshThreadgroupsWithIndirectBuffer(BufferPosition indirect, NYQSize objectGroup,
                                                                       NYQSize meshGroup) {
    if (!accepts(objectGroup, meshGroup)) {
        return;
    }
    // The indirect buffer itself is bound as the grid, so the object stage reads the values that
    // the GPU finds there. With a resource, the slot takes an offset: a base of 0x1000 and an
    // address of 0x1040 give 0x40. With a bare address, there is no resource to add to the pass.
    if (indirect.resource) {
        object_.setBuffer(indirect.resource, indirect.address - indirect.resource->res().hardwareAddress,
                          kRenderSlotMeshGrid);
        context_.addResource(*indirect.resource, kUsageRead);
    } else {
        object_.setListedMemory(kRenderSlotMeshGrid, indirect.address, nullptr);
    }
    if (!bindExtent(kRenderSlotMeshGridScale, toExtentOrZeros(objectGroup))) {
        return;
    }
    if (!hasObjectStage()) {
        // The pipeline has no object stage, so the driver's own object program runs. It reads the grid's size from the
        // indirect buffer, so none is passed here.
        return drawDirect({}, {}, toExtent(meshGroup));
    }
    // From here on, the draw command reads the buffer too, not just the object program.
    context_.useIndirectBuffer(indirect);
    if (beginDraw(toExtentOrZeros(objectGroup), toExtent(meshGroup))) {
        context_.stream().put(VDM::IndirectMeshDraw::make(VDM::meshPrimitiveOf(topology()), indirect.address,
                                                          toExtentOrZeros(objectGroup)));
    }
}

void HWGeometryPipelineContext::drawDirect(const Extent& threads, Extent objectGroup, const Extent& meshGroup) {
    if (!hasObjectStage()) {
        // Threads and group size are then equal in the command below, so exactly one threadgroup
        // of the driver's program runs. It takes the real grid from kRenderSlotMeshGrid.
        objectGroup = objectVariant()->threadsPerThreadgroup;
    }
    if (beginDraw(objectGroup, meshGroup)) {
        context_.stream().put(VDM::MeshDraw::make(VDM::meshPrimitiveOf(topology()),
                                                  hasObjectStage() ? threads : objectGroup, objectGroup));
    }
}

bool HWGeometryPipelineContext::beginDraw(const Extent& objectGroup, const Extent& meshGroup) {
    // Must precede the flush, because it can mark records as dirty. topology() dereferences the
    // mesh variant, so accepts() must have succeeded before.
    context_.encodeISPPrimitiveType(topology());
    if (!encodeAndEmitMeshRenderState(objectGroup, meshGroup, RenderContext::FlushKind::Draw)) {
        return false;
    }
    context_.countDrawOfUnknownSize();
    return true;
}

bool HWGeometryPipelineContext::encodeAndEmitMeshRenderState(const Extent& objectGroup, const Extent& meshGroup,
                                                             RenderContext::FlushKind kind) {
    RenderContext::PendingDraw draw{kind};
    const ProgramView& object = objectVariant()->view();
    const ProgramView& mesh = meshVariant()->view();
    // Laid out again at each flush, since the pipeline or a buffer's length may have changed. The
    // check below needs the new total.
    layOutThreadgroupMemory(object);
    // Indirect commands don't use this length of threadgroup memory, but set their own.
    if (!draw.isIndirect() && objectTable_.threadgroupBytes > SpecLM::kMaxLocalMemory) [[unlikely]] {
        sys::reportFailure("A mesh draw with %u bytes of threadgroup memory has no effect: there are %u",
                           objectTable_.threadgroupBytes, SpecLM::kMaxLocalMemory);
        return false;
    }

    uint64_t& bits = context_.dirty.renderStateBits;
    context_.totals_.hasWork = true;
    context_.barriers.stages.work |= kStageObject | kStageMesh;
    // The size is part of the geometry state, so a new one emits that state again. A flush for
    // indirect commands stores zeros here. Since accepts() refuses zeros, the next direct draw
    // differs and writes its own size.
    if (std::exchange(meshThreadgroupSize_, meshGroup) != meshGroup) {
        bits |= kMeshDirtyBits.reemitMask();
    }
    if (draw.isIndirect()) {
        // For indirect commands, both programs count as changed even if the pipeline is the same
        // as before.
        bits |= RenderStateBit::kObjectProgram | RenderStateBit::kMeshProgram;
    }

    // Everything that can run out of space is reserved here, before consumeDirtyState(). A draw
    // that fails at this point leaves its dirty state for a later one.
    if (!context_.withRoom([&] { return prepareMeshDraw(draw, object, mesh); })) {
        return false;
    }

    const uint64_t changed =
        context_.consumeDirtyState(draw, {RenderStage::Object, RenderStage::Mesh, RenderStage::Fragment});
    context_.allowForMeshDraw(
        {context_.pipeline(), objectTable_.threadgroupBytes, threadsIn(objectGroup), threadsIn(meshGroup)});
    // Indirect commands can need all other state without the programs, so the kind of flush has a
    // say as well as the dirty bits.
    if ((changed & kEmitGeometry) && draw.emitsPrograms()) {
        emitGeometryState(object, mesh);
    }
    // Narrower than the condition above: a new threadgroup size alone emits the geometry state
    // again, but not this address.
    if (changed & RenderStateBit::kMeshProgram) {
        context_.stream().put(meshVariant()->esl_state.state_record_address());
    }
    context_.emitFragmentProgram(changed, draw);
    if (changed & RenderStateBit::kVertexOutput) {
        context_.updateVertexOutputs();
    }
    context_.emitFixedFunctionState(changed, draw, Pool::RenderState);
    return true;
}

bool HWGeometryPipelineContext::prepareMeshDraw(RenderContext::PendingDraw& draw, const ProgramView& object,
                                                const ProgramView& mesh) {
    RenderContext& context = context_;
    if (!context.prepareSharedArguments(draw) || !context.prepareStage(RenderStage::Object, draw) ||
        !context.prepareStage(RenderStage::Mesh, draw) || !context.prepareStage(RenderStage::Fragment, draw)) {
        return false;
    }
    RenderUSCStateLoader& loader = context.loader_;
    // Runs after the stages are prepared. Its result joins the dirty bits in deciding whether the
    // programs will be emitted, and so whether they need space.
    draw.groups = loader.extractProgramVariantArgumentDirtyBits(objectVariant(), meshVariant(),
                                                                context.fragmentVariant(), context.dirty);
    const bool emitsGeometry = (context.dirty.renderStateBits | draw.groups) & kEmitGeometry;
    // Both programs draw on the same pools. The mesh program's reservation extends the object
    // program's, so that the two fit together.
    return (!emitsGeometry || (loader.reserveProgram(object, kGeometryProgramPools) &&
                               loader.reserveProgram(mesh, kGeometryProgramPools, kReserveExtend))) &&
           context.reserveSharedSpace(draw);
}

void HWGeometryPipelineContext::layOutThreadgroupMemory(const ProgramView& object) {
    // Buffers follow the program's own threadgroup memory, in the order in which the program lists
    // them. With 64 bytes of its own and lengths of 32 and 16, the offsets are 64 and 96, and the
    // total is 112. The table stores each offset combined with a flag bit, but the running total
    // stays a plain byte count.
    uint32_t bytes = objectVariant()->threadgroupBytes();
    for (const uint32_t index : object.threadgroupBuffers) {
        objectTable_.threadgroupOffsets[index] = bytes | kThreadgroupOffsetFlag;
        bytes += objectTable_.threadgroupLengths[index];
    }
    objectTable_.threadgroupBytes = bytes;
    meshTable_.threadgroupOffset = meshVariant()->threadgroupBytes();
}

void HWGeometryPipelineContext::checkSpill() {
    // Needs a bound pipeline, since the object variant is dereferenced. The total for indirect
    // commands replaces that of the last layout, because such commands set their own lengths.
    context_.allowForMeshDraw({context_.pipeline(), objectVariant()->indirectThreadgroupBytes()});
}

void HWGeometryPipelineContext::emitGeometryState(const ProgramView& object, const ProgramView& mesh) {
    RenderUSCStateLoader& loader = context_.loader_;
    // The size of threadgroup memory is emitted along with the object program. That is why
    // setObjectThreadgroupMemoryLength() marks the program as dirty, although its code is the
    // same.
    const uint64_t localMemory = SpecLM{}.setLocalMemory(objectTable_.threadgroupBytes).encode();
    const GpuAddress objectProgram =
        loader.emitProgram(*objectVariant(), object, kGeometryProgramPools, object_.sections(),
                           {context_.allocationOf(RenderStage::Object), localMemory}, ProgramVariantType::Object);
    const GpuAddress meshProgram =
        loader.emitProgram(*meshVariant(), mesh, kGeometryProgramPools, mesh_.sections(),
                           {context_.allocationOf(RenderStage::Mesh)}, ProgramVariantType::Mesh);

    // The variants supply words prepared in advance. Only what is known at the flush is filled in
    // afterwards: amplification, program addresses and the mesh threadgroup size.
    auto state =
        VDM::GeometryState::make(objectVariant()->stageWords, meshVariant()->mesh_load_record, context_.rasterizes(),
                                 context_.pipeline()->geometry_pipeline_state.payload_size);
    state.amplification = VDM::amplificationField(meshTable_.amplificationCount);
    state.objectProgram = state.objectProgram.withAddress(objectProgram);
    state.meshProgram = state.meshProgram.withAddress(meshProgram);
    // The flush has already stored this draw's size in the member, so it must not call this method
    // before that update.
    state.threads = MeshStageWords::threadsWord(meshThreadgroupSize_);
    context_.stream().put(state);
}

}  // namespace ZQV
