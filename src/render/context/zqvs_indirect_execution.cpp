// Executing a range of an indirect command buffer. The encoder's state is copied to memory, a prologue for each stage
// passes the copies' addresses to the commands' programs, and the control stream calls the commands.
#include "hardware/isa/zqvs_abi_state_load.h"
#include "hardware/shader/zqvs_driver_intersection_functions.h"
#include "indirect/zqva_indirect_command_buffer.h"
#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/pipelines/zqvs_indirect_needs.h"
#include "render/context/zqvs_geometry_context.h"
#include "render/context/zqvs_tessellation_context.h"

namespace ZQV {

/// Executes a range of commands. prepare() makes resources resident, and reserves memory for all that emit() writes.
class IndirectRenderExecution {
public:
    // Builds stages_ in the order in which prologues are emitted. Commands with both vertex and
    // mesh draws give Vertex, Object, Mesh and Fragment, which fills the vector's four places.
    IndirectRenderExecution(RenderContext& context, const ZQVQ7TFamilyIndirectCommandBuffer& commands,
                            const IndirectExecutionRange& range)
        : context_(context), commands_(commands), range_(range) {
        if (hasVertexDraws()) {
            stages_.push_back(RenderStage::Vertex);
        }
        if (hasMeshDraws()) {
            // Called for its effect, not its result: it creates the geometry context and the
            // bindings of the object and mesh stages. bindingsOf() and driverTableOf() dereference
            // these without a test.
            context.geometry();
            stages_.push_back(RenderStage::Object);
            stages_.push_back(RenderStage::Mesh);
        }
        // The fragment stage is present whatever the commands draw. reserve() relies on this when
        // it counts one program for the fragment pool and stages_.size() - 1 for the other.
        stages_.push_back(RenderStage::Fragment);
    }

    // Tries prepare() at most twice, since a second failure in a new hardware pass would not be
    // cured by a third. Nothing that belongs to the execution itself is emitted until memory and
    // residency are certain. An attempt that fails can still have changed bindings and dirty bits,
    // which is why the encoder's state is restored on both paths.
    void run() {
        if (!inheritsPipeline() && (context_.dirty.renderPassBits & RenderPassBit::kDefaultAmplification)) {
            context_.setVertexAmplificationCount(1, nullptr);  // A command's own pipeline may need view mappings.
        }
        context_.encodeISPPrimitiveType(NYQPrimitiveType::Triangle);
        // Taken before prepare(), so that it holds the encoder's state as the application left it.
        // The same description is tested against the batch here, and added to it once the
        // execution is certain.
        const PreparedRenderCommands prepared = describePrepared();
        if (context_.indirectBatch_.excludes(prepared)) {
            context_.emitBarrierWord(VDM::BarrierWord::kBetweenGeometryStages);
        }
        Outcome outcome = prepare();
        // After PassRestarted a new pass has already begun, so the split is asked for only after
        // NoRoom. If the pass cannot be split, the outcome stays NoRoom and the pass is dropped
        // below.
        if (outcome == Outcome::PassRestarted || (outcome == Outcome::NoRoom && context_.splitIfPossible())) {
            outcome = prepare();
        }
        if (outcome == Outcome::Ready) {
            // Added only when Ready, so that the batch does not hold a description of commands
            // that were never emitted.
            context_.indirectBatch_.add(prepared);
            emit();
        } else {
            context_.dropPass();
        }
        restoreEncoderState();
    }

private:
    /// The result of prepare(). Unless it is Ready, prepare() must be repeated in a new hardware pass.
    enum class Outcome { Ready, PassRestarted, NoRoom };

    bool inheritsPipeline() const { return commands_.flags().inheritsPipeline(); }
    bool inheritsBuffers() const { return commands_.flags().inheritsBuffers(); }
    bool hasVertexDraws() const { return commands_.commandTypes() & NYQIndirectCommandTypesOfVertices; }
    bool hasMeshDraws() const { return commands_.commandTypes() & NYQIndirectCommandTypesOfMeshes; }
    // Null both when the commands bring their own pipelines and when the encoder has none set, so
    // one test covers the two cases.
    const RenderPipeline* inheritedPipeline() const { return inheritsPipeline() ? context_.pipeline_ : nullptr; }
    bool inheritsMeshPipeline() const { return inheritedPipeline() && inheritedPipeline()->mesh_variant(); }
    // The size of one prologue, of which the kind that calls on to another program is the longer.
    // It must agree with the ABI that emitPrologue() chooses, because reserve() and emitPrologue()
    // both take the size from here.
    size_t prologueBytes() const { return inheritsPipeline() ? 156 : 112; }
    StageBindings& bindingsOf(RenderStage which) const { return *context_.stages_[which]; }
    static ProgramPools poolsOf(RenderStage which) {
        return isFragmentSide(which) ? kTileProgramPools : kGeometryProgramPools;
    }
    std::span<const std::byte> driverTableOf(RenderStage which) const;

    PreparedRenderCommands describePrepared() const;
    Outcome prepare();
    // splitIfPossible() raises the context's count, so a difference means that some step since the
    // start of prepare() has split the pass. What was listed before that step belongs to the pass
    // that ended.
    bool passHasRestarted() const { return context_.hardwarePassCount_ != hardwarePass_; }
    bool listAndReserve();
    void listCommands();
    ArgumentMask buffersWrittenBy(RenderStage which) const;
    void listInheritedBuffers(StageBindings& bindings, const ArgumentMask& written);
    void allowForRayTracing();
    bool flush();
    bool reserve();

    void emit();
    GpuAddress emitPatchUpParameters();
    void describeInheritedPipeline(RenderPatchUpParameters::InheritedPipeline& record, const RenderPipeline& pipeline);
    GpuAddress emitPrologue(RenderStage which);
    ABIBufferAddresses copyArguments(RenderStage which);
    void emitInheritedPipelineWords(const RenderPipeline& pipeline, const PerRenderStage<GpuAddress>& prologues);
    void emitPrologueWords(const PerRenderStage<GpuAddress>& prologues);
    GpuAddress appendToBatch(GpuAddress parameters);
    void restoreEncoderState();

    // None of the three references is owned. The object is a temporary that lives for one call of
    // run(), so what they refer to outlasts it.
    RenderContext& context_;
    const ZQVQ7TFamilyIndirectCommandBuffer& commands_;
    const IndirectExecutionRange& range_;
    StaticVector<RenderStage, 4> stages_;
    uint32_t hardwarePass_ = 0;  ///< The number of the hardware pass in which prepare() began.
};

// Checks the commands against the encoder's pipeline, then runs them. The tokens for the user
// command are written in pairs, even if the check fails or the range is empty.
void RenderContext::executeCommandsInBufferCommon(const NYQIndirectCommandBuffer& buffer,
                                                  const IndirectExecutionRange& range) {
    const auto& commands = ZQVQ7TFamilyIndirectCommandBuffer::of(buffer);
    const NYQIndirectCommandType types = commands.commandTypes();
    // The pipeline counts only if it draws in a way that the commands do. With a mesh pipeline and
    // commands that have only vertex draws, both halves are false, and the check below gets no
    // value instead of that pipeline's setting.
    const bool hasPipeline = pipeline_ && ((types & NYQIndirectCommandTypesOfVertices && vertexVariant()) ||
                                           (types & NYQIndirectCommandTypesOfMeshes && pipeline_->mesh_variant()));
    const auto support = hasPipeline ? std::optional(pipeline_->supports_indirect_command_buffers) : std::nullopt;
    commandTokens.beginUserCommand();
    // The range is tested last, so an empty one still goes through the checks, but emits nothing.
    if (checkExecution(commands, ZQVQ7TFamilyIndirectCommandBuffer::Type::Render, support) && !range.empty()) {
        IndirectRenderExecution(*this, commands, range).run();
    }
    commandTokens.endUserCommand();
}

// Gives the bytes of a stage's driver arguments in place, without a copy. reserve() uses just the
// size, and copyArguments() the contents, so both see the same table. The default case serves the
// fragment stage, the only other one that stages_ can hold.
std::span<const std::byte> IndirectRenderExecution::driverTableOf(RenderStage which) const {
    const auto bytesOf = [](const auto& table) { return std::as_bytes(std::span(&table, 1)); };
    switch (which) {
        case RenderStage::Vertex: return bytesOf(context_.vertexTable_);
        case RenderStage::Object: return bytesOf(context_.geometry_->getObjectDriverArguments());
        case RenderStage::Mesh: return bytesOf(context_.geometry_->getMeshDriverArguments());
        default: return bytesOf(context_.fragmentTable_);
    }
}

PreparedRenderCommands IndirectRenderExecution::describePrepared() const {
    InheritedRenderState state{.colorAttachmentMap = context_.colorAttachmentMap_,
                               .blendColor = context_.fragmentTable_.blendColor};
    // Commands with their own pipelines do not use the encoder's, so the pipeline and its
    // fixed-function words stay at their defaults for them. The attachment map and the blend
    // colour are recorded in both cases.
    if (inheritsPipeline()) {
        state.pipeline = context_.pipeline_;
        // bit_cast compiles only if the fragment words take exactly 20 bytes, the size of five
        // 32-bit words. A field added to them must come with a change here.
        state.isp = std::bit_cast<std::array<uint32_t, 5>>(context_.fixedFunction.fragment);
    }
    return {commands_, range_, state};
}

// The restart is tested before the result. Even if every reservation succeeded, a pass that
// restarted halfway lacks the resources listed earlier, so the outcome is PassRestarted and the
// whole sequence is repeated.
IndirectRenderExecution::Outcome IndirectRenderExecution::prepare() {
    hardwarePass_ = context_.hardwarePassCount_;
    const bool isReady = listAndReserve();
    return passHasRestarted() ? Outcome::PassRestarted : isReady ? Outcome::Ready : Outcome::NoRoom;
}

// Lists resources first, then flushes state, and reserves memory last. It stops at the first step
// that fails and undoes nothing, since the caller then repeats everything in another pass or drops
// the pass.
bool IndirectRenderExecution::listAndReserve() {
    RenderIndirectExecutionContextGen4& batch = context_.indirectBatch_;
    if (!context_.pass_.isSetUp || !batch.placeLinkSlot()) {
        return false;
    }
    listCommands();
    // The commands may set pipelines that are not known here, so the pass must allow for every one
    // of them. An inherited mesh pipeline needs only its spill memory checked.
    if (!inheritsPipeline()) {
        context_.allowForEveryPipeline(hasVertexDraws(), hasMeshDraws());
    } else if (inheritsMeshPipeline()) {
        context_.geometry_->checkSpill();
    }
    if (commands_.supportsRayTracing()) {
        allowForRayTracing();
    }
    // With commands that set their own pipelines, this call and the next leave bindings that do
    // not suit the encoder's own draws. restoreEncoderState() makes both calls again with other
    // arguments.
    context_.updateVirtualMapping(/*usesPipelineMap=*/inheritsPipeline());
    context_.bindStatelessPsoMetadataArgumentBuffer(/*forAnyProgram=*/true);
    // A flush can succeed and still have split the pass on the way, so its result alone is not
    // enough. Going on would reserve memory for an attempt that has to be repeated.
    if (!flush() || passHasRestarted()) {
        return false;
    }
    // setUpRangeRecords() cannot fail: the flush has made sure that the resource list has room.
    if (range_.inBuffer) {
        batch.setUpRangeRecords();
    }
    // The list is tested last, so that the answer covers everything that the steps above have
    // added to it.
    return reserve() && batch.reserve(range_.inBuffer.has_value()) && !context_.resourceList.isFull();
}

// Makes resident what the commands may touch: the command buffer, the buffer that holds the range,
// an inherited pipeline's resources, and the buffers bound to each stage. It must run again in
// each new hardware pass, as residency does not carry over.
void IndirectRenderExecution::listCommands() {
    // Indirect commands may read any of the device's resource pools. After forgetPools(), the next flush treats all
    // pools as new, and makes them resident.
    if (!std::exchange(context_.pass_.executesIndirectCommands, true)) {
        context_.devicePools.forgetPools();
    }
    context_.devicePools.restoreIntersectionTables();
    context_.pass_.mayBeLight = false;
    context_.retainObject(&commands_);
    context_.addResource(commands_.buffer(), kUsageIndirectCommands | kUsageIndirect | kUsageFragmentRead);
    if (range_.inBuffer) {
        context_.listBuffer(range_.inBuffer->resource, kUsageIndirectArguments);
    }
    if (const RenderPipeline* pipeline = inheritedPipeline()) {
        pipeline->bindResources(context_.resourceList);
    }
    for (const RenderStage which : stages_) {
        // These buffers may have been bound in an earlier hardware pass, and not be resident in this one.
        for (const uint32_t index : {kRenderSlotViewMappings, kRenderSlotPipelineMetadata, kRenderSlotEmulationTable}) {
            bindingsOf(which).bindBufferResource(index, false, NullResources::Skip);
        }
        // The application's buffers are walked one by one only with the classic encoding, and only
        // if the commands take them from the encoder. Commands with their own buffers do not read
        // these bind points.
        if (inheritsBuffers() && context_.encoding == CommandEncoding::Classic) {
            listInheritedBuffers(bindingsOf(which), buffersWrittenBy(which));
        }
    }
}

/// The buffers that the commands' programs may write.
ArgumentMask IndirectRenderExecution::buffersWrittenBy(RenderStage which) const {
    // An inherited pipeline gives the exact mask of its program, or an empty mask if it has no
    // program for this stage.
    if (inheritsPipeline()) {
        const ProgramVariant* program = context_.pipeline_->variant(which);
        return program ? program->writtenBuffers : ArgumentMask();
    }
    // The programs are unknown here, so the figures kept for the device's indirect pipelines stand
    // for them. The mask may therefore name buffers that these commands do not write.
    return IndirectPipelineNeeds::of(context_.device).with([&](const IndirectPipelineNeeds::Figures& figures) {
        return figures.buffersWritten[which];
    });
}

// Covers the application's bind points only, since those from kFirstDriverBindPoint up belong to
// the driver. Empty ones are skipped. The mask decides which buffers are bound as written.
void IndirectRenderExecution::listInheritedBuffers(StageBindings& bindings, const ArgumentMask& written) {
    constexpr ResourceUsage kUsage = kUsageRead | kUsageFragmentRead;
    for (uint32_t index = 0; index < kFirstDriverBindPoint; ++index) {
        if (const NYQResource* resource = bindings.resourceAt(index)) {
            bindings.bindBufferResource(index, written.test(index), NullResources::Skip);
            context_.addResource(*resource, kUsage);
            // A function table refers to further resources that no bind point shows, so these are
            // listed along with it.
            if (const FunctionTableResidency* table = FunctionTableResidency::of(*resource)) {
                table->bindResources(context_.apiResourceList, &context_.resourceList, kUsage);
            }
        }
    }
}

// Widens the pass's ray payloads to the device's figures for indirect pipelines, even if the
// pipeline is inherited. The totals are merged, not replaced, so what earlier draws needed is
// kept.
void IndirectRenderExecution::allowForRayTracing() {
    IndirectPipelineNeeds& needs = IndirectPipelineNeeds::of(context_.device);
    needs.with([this](const IndirectPipelineNeeds::Figures& figures) {
        context_.totals_.geometry.rayPayload.merge(figures.geometryPayload);
        context_.totals_.fragment.rayPayload.merge(figures.fragmentPayload);
    });
    if (context_.tracesRays()) {
        listDriverIntersectionTable(context_);
    }
    // Only for commands that set their own pipelines. Which groups their programs use is not
    // known, so the table is bound for all emulated groups in every stage of the execution.
    if (!inheritsPipeline() && context_.tracesRays() && needs.ifbEmulationInUse) {
        for (const RenderStage which : stages_) {
            context_.bindEmulationTable(which, RaytracingConstantsCommon::kAllEmulatedGroups);
        }
    }
}

/// Emits all fixed-function state, since the driver's own draws that prepare the indirect commands overwrite it.
bool IndirectRenderExecution::flush() {
    // The bits that would make the flush emit programs and their arguments. The prologues and the
    // words that emit() writes take their place.
    constexpr uint64_t kProgramBits = RenderStateBit::kEmitVertex | kVertexDirtyBits.argumentsChanged() |
                                      RenderStateBit::kEmitFragment | kFragmentDirtyBits.argumentsChanged() |
                                      RenderStateBit::kVertexOutput;
    uint64_t& bits = context_.dirty.renderStateBits;
    // The bits are set first and cleared second, so that any program bits within
    // kAfterTileDispatch are cleared as well. For an inherited pipeline, two vertex bits are then
    // set again. kVertexOutput is one of them, although the mask has just removed it.
    bits = (bits | RenderStateBit::kAfterTileDispatch) & ~kProgramBits;
    if (inheritsPipeline()) {
        bits |= RenderStateBit::kVertexProgram | RenderStateBit::kVertexOutput;
    }
    // Read before the flush, which may clear these bits. The code below needs to know whether the
    // pass's type was still undecided, and may have to put the bits back.
    const uint32_t passType = context_.dirty.renderPassBits & RenderPassBit::kPassType;
    const bool isFlushed =
        inheritsMeshPipeline()
            ? context_.geometry_->emitICBRenderState()
            : context_.encodeAndEmitRenderState(inheritsPipeline() ? RenderContext::FlushKind::CommandsOfPipeline
                                                                   : RenderContext::FlushKind::Commands);
    if (!inheritsPipeline() && passType != 0) {
        // How the GPU loads tiles depends on whether the pass's first fragment program has an image block. Here, that
        // program is unknown, since indirect commands set it. If all programs that the commands can set have an image
        // block, the first one has, too. If not, the program of the next draw decides.
        const IndirectPipelineNeeds& needs = IndirectPipelineNeeds::of(context_.device);
        // True only if programs with an image block exist and none without one does. If both kinds
        // exist, the result is false, and the pass type bits are set again, so that the question
        // stays open for the next draw.
        const bool hasImageBlock = needs.hasImageBlock && !needs.lacksImageBlock;
        context_.loader_.backgroundWordIndex =
            hasImageBlock ? PassControlMaskType::AboveExplicitLIB : PassControlMaskType::RenderTargets;
        context_.dirty.renderPassBits = (context_.dirty.renderPassBits & ~passType) | (hasImageBlock ? 0 : passType);
    }
    return isFlushed;
}

// Asks for the most that emit() can take, pool by pool, so that emit() needs no path for failure.
// Whatever emit() takes in addition must be added here.
bool IndirectRenderExecution::reserve() {
    constexpr size_t kStreamBytes = 128;
    // The start of the free memory may be unaligned, so up to kStateLoadAlignment - 1 bytes can be
    // lost before the program. An inherited pipeline thus needs 156 bytes plus that padding for
    // each stage.
    const size_t programBytes = prologueBytes() + kStateLoadAlignment - 1;

    size_t geometryBytes = sizeof(RenderPatchUpParameters) + alignof(RenderPatchUpParameters) - 1;
    for (const RenderStage which : stages_) {
        // The fragment stage adds nothing here, because its arguments are copied to a pool of
        // their own, which is reserved below.
        geometryBytes += isFragmentSide(which) ? 0 : inheritedArgumentBytes(driverTableOf(which).size());
    }
    DataBufferAllocator& pools = context_.pools;
    // The first pool without room ends the chain. With vertex and fragment stages, one program is
    // reserved outside the fragment pool. With all four stages, there are three.
    return pools.tryReserve(Pool::Arguments, geometryBytes) &&
           pools.tryReserve(Pool::StateLoad, (stages_.size() - 1) * programBytes) &&
           pools.tryReserve(Pool::FragmentArguments, inheritedArgumentBytes(sizeof(FragmentDriverArgumentTable))) &&
           pools.tryReserve(Pool::FragmentStateLoad, programBytes) &&
           pools.tryReserve(Pool::RenderState, sizeof(FragmentStateWords)) &&
           reserveDrawStream(pools, Pool::DrawStream, kStreamBytes);
}

void IndirectRenderExecution::emit() {
    // Set this only once all memory is reserved. Reserving may have to split the pass, which is impossible once the
    // pass has a pipeline with an explicitVisibilityGroupID.
    context_.totals_.hasVisibilityGroups |=
        !inheritsPipeline() && IndirectPipelineNeeds::of(context_.device).hasVisibilityGroup;
    // The batch needs the parameters' address, so they are written first. The address that it
    // returns is called only at the end, when the stream already holds the words that point to the
    // prologues.
    const GpuAddress target = appendToBatch(emitPatchUpParameters());
    PerRenderStage<GpuAddress> prologues{};
    for (const RenderStage which : stages_) {
        prologues[which] = emitPrologue(which);
    }
    if (!inheritsPipeline()) {
        emitPrologueWords(prologues);
    } else if (context_.pipeline_) {
        emitInheritedPipelineWords(*context_.pipeline_, prologues);
    }
    context_.stream().put(VDM::Link::call(target));
}

/// Returns the address that the pass's control stream must call to run the commands.
GpuAddress IndirectRenderExecution::appendToBatch(GpuAddress parameters) {
    RenderIndirectExecutionContextGen4& batch = context_.indirectBatch_;
    // The GPU reads this range from memory, so its first command is not known here, and the batch
    // supplies the address to call.
    if (range_.inBuffer) {
        return batch.appendRangeInBuffer(commands_.programAddress(), parameters, range_.inBuffer->address);
    }
    // A direct range enters the command program at its first command. For a range of five commands
    // from index 3, the batch gets a count of 5, and the call goes to the offset of entry 3. The
    // address is given less the bias that VDM calls expect.
    batch.appendDirectRange(commands_.programAddress(), parameters, range_.count);
    const auto entry = narrow<uint32_t>(commands_.renderLayout().entries.offsetOf(range_.first));
    return commands_.programAddress() + entry - VDM::kProgramAddressBias;
}

GpuAddress IndirectRenderExecution::emitPatchUpParameters() {
    using Parameters = RenderPatchUpParameters;
    const auto record = context_.pools[Pool::Arguments].take<Parameters>(sizeof(Parameters), alignof(Parameters));
    record->isDirectRange = !range_.inBuffer;
    // Either the address of the range or the range itself, as isDirectRange tells. A direct range
    // has its first index in the low half and its last in the high half: 2 and 5 give 0x500000002.
    // The last index is widened before the shift, as shifting a 32-bit value by 32 is undefined.
    record->range = range_.inBuffer ? range_.inBuffer->address : range_.first | uint64_t{range_.last()} << 32;
    record->inheritsBuffers = inheritsBuffers();
    record->fixed44 = 0;
    record->fixed48 = record->fixed64 = 0;
    record->vertexStateBytes = sizeof(VertexShaderWords);
    record->pipeline = inheritsPipeline() ? Parameters::Pipeline::Inherited : Parameters::Pipeline::Own;
    record->colorAttachmentMap = context_.colorAttachmentMap_;
    record->drawBuffers = context_.framebuffer.drawBufferState;
    record->blendColor = context_.fragmentTable_.blendColor;
    if (const RenderPipeline* pipeline = inheritedPipeline()) {
        describeInheritedPipeline(record->inherited, *pipeline);
    }

    // Depends on the encoder's pipeline alone, so the mesh fields are filled even if the commands
    // set their own pipelines. A pipeline with a mesh program must also have an object program,
    // which is dereferenced without a test and may be a pass-through.
    if (const MeshProgramVariant* mesh = context_.pipeline_ ? context_.pipeline_->mesh_variant() : nullptr) {
        const ObjectProgramVariant& object = *context_.pipeline_->object_variant();
        const NYQPrimitiveType topology{mesh->isp_primitive_type};
        record->meshPrimitives = mesh->mesh_load_record.primitives;
        record->meshPrimitiveWords = mesh->mesh_load_record.primitiveWords;
        record->meshMemory = mesh->mesh_load_record.memory;
        record->meshThreadgroupBytes = mesh->threadgroupBytes();
        record->meshPrimitiveType = static_cast<uint8_t>(VDM::meshPrimitiveOf(topology));
        record->meshObjectType = static_cast<uint8_t>(meshObjectTypeOf(topology));
        record->objectIsPassThrough = object.isPassThrough;
        record->objectThreadgroupBytes = object.threadgroupBytes();
    }
    return record.gpu;
}

// Records the parts of the encoder's pipeline by stage. The part of a stage without a program is
// left as it is. Each branch leads to the address at which its program expects to be entered by
// indirect commands.
void IndirectRenderExecution::describeInheritedPipeline(RenderPatchUpParameters::InheritedPipeline& record,
                                                        const RenderPipeline& pipeline) {
    record.isp = context_.fixedFunction.fragment;
    if (const VertexProgramVariant* vertex = pipeline.vertex_variant()) {
        record.vertex =
            RenderExecuteIndirectRecord::VertexState::of(vertex->shaderWords(pipeline.rasterization_enabled));
        ZQVUvraInstruction_B_0{vertex->esl_state.indirectProgramAddress()}.emit(record.vertexBranch);
    }
    if (const FragmentProgramVariant* fragment = pipeline.fragment_variant()) {
        // The second address is 0 in this record. The state that emitInheritedPipelineWords()
        // emits has the fragment prologue's address in the same place.
        record.fragment = fragment->fragmentStateWords.withAddresses(pipeline.varyingTable().blockAddress(0), 0);
        fragment->view().indirectLoadShader.emit(record.fragmentLoadShader);
        ZQVUvraInstruction_B_0{fragment->esl_state.indirectProgramAddress()}.emit(record.fragmentBranch);
    }
}

// Copies one stage's arguments to the pool that its bindings use for records. The copies keep the
// values of this moment, so later changes to the encoder's bindings do not reach these commands.
ABIBufferAddresses IndirectRenderExecution::copyArguments(RenderStage which) {
    const StageBindings& bindings = bindingsOf(which);
    InheritedParts parts{.buffers = inheritsBuffers(), .attributeStrides = which == RenderStage::Vertex};
    // The stage must belong to the inherited pipeline's kind. With a mesh pipeline, Object gives
    // true == true and passes, while Vertex gives false == true and does not. With a vertex
    // pipeline it is the other way round. The fragment stage passes with either.
    if (inheritsPipeline() && (isFragmentSide(which) || (which != RenderStage::Vertex) == inheritsMeshPipeline())) {
        parts.pipelineResources = {bindings.driverBuffer(kRenderSlotGlobalOffsetTable),
                                   bindings.driverBuffer(kRenderSlotConstructorTable),
                                   bindings.driverBuffer(kRenderSlotScsConfigTable)};
    }
    return copyInheritedArguments(bindings, driverTableOf(which), parts, context_.pools[bindings.recordPool()]);
}

/// Writes the prologue, a program that loads the encoder's arguments for the stage. A second program loads an indirect
/// command's own arguments. If the pipeline is inherited, the prologue calls the second program. If not, the second
/// program calls the prologue.
GpuAddress IndirectRenderExecution::emitPrologue(RenderStage which) {
    using Common = IndirectExecutionCommonGen4;
    constexpr uint64_t kNoFragmentProgram = kNoContinuation - 1;
    const bool isFragment = which == RenderStage::Fragment;
    // Stays at kNoContinuation if the commands bring their own pipelines. With an inherited
    // pipeline, it becomes the address of the stage's program. A pipeline without a fragment
    // program gets a marker of its own, so that the case can be told from the first.
    uint64_t continuation = kNoContinuation;
    if (inheritsPipeline() && context_.variants_[which]) {
        continuation = context_.variants_[which]->esl_state.indirectProgramAddress();
    } else if (inheritsPipeline() && isFragment) {
        continuation = kNoFragmentProgram;
    }

    const Framebuffer& tile = context_.framebuffer;
    // Describes the tile's layout, which only the fragment prologue receives. The image block is
    // counted in units of four bytes, so 16 bytes per pixel are passed as 4.
    SpecLM tileMemory;
    tileMemory.setLocalMemory(tile.threadgroupMemoryLength)
        .setImageBlock(tile.bytesPerPixel / 4, tile.storageSampleCount, tile.tileWidth, tile.tileHeight);
    const ABIBufferAddresses addresses = copyArguments(which);
    // Uses the same size and alignment as reserve(). The program is written through the CPU
    // address, and callers get the GPU address.
    const auto program = context_.pools[poolsOf(which).program].take(prologueBytes(), kStateLoadAlignment);
    Common::emitABIStateLoadProgram(inheritsPipeline() ? Common::ABI::WithCall : Common::ABI::Plain, program.cpu,
                                    addresses, isFragment ? &tileMemory : nullptr, continuation);
    return program.gpu;
}

// Emits the pipeline's usual words, but with the prologues in place of the programs. The tests for
// the kinds of draw are needed because only stages in stages_ have a prologue, and the address of
// any other is zero.
void IndirectRenderExecution::emitInheritedPipelineWords(const RenderPipeline& pipeline,
                                                         const PerRenderStage<GpuAddress>& prologues) {
    using Record = RenderExecuteIndirectRecord;
    DataBuffer& stream = context_.stream();
    const uint32_t views = context_.vertexTable_.amplificationCount;
    const VertexProgramVariant* vertex = pipeline.vertex_variant();
    if (vertex && hasVertexDraws()) {
        VertexShaderWords words;
        RenderUSCStateLoader::writeVertexWords(words, vertex->shaderWords(pipeline.rasterization_enabled),
                                               prologues[RenderStage::Vertex], views);
        // Changes the program word that writeVertexWords() has just filled in, so it must come
        // after that call and before the words go to the stream.
        words.program = Record::forIndirectExecution(words.program);
        stream.put(words);
    }
    if (pipeline.mesh_variant() && hasMeshDraws()) {
        auto state =
            VDM::GeometryState::make(pipeline.object_variant()->stageWords, pipeline.mesh_variant()->mesh_load_record,
                                     pipeline.rasterization_enabled, pipeline.geometry_pipeline_state.payload_size);
        state.amplification = VDM::amplificationField(views);
        state.objectProgram =
            Record::forIndirectExecution(state.objectProgram).withAddress(prologues[RenderStage::Object]);
        state.meshProgram = Record::forIndirectExecution(state.meshProgram).withAddress(prologues[RenderStage::Mesh]);
        stream.put(state);
    }
    if (const FragmentProgramVariant* fragment = pipeline.fragment_variant()) {
        emitStateRecord(context_.pools, fragment->fragmentStateWords.withAddresses(
                                            pipeline.varyingTable().blockAddress(0), prologues[RenderStage::Fragment]));
    }
    if (vertex && vertex->tessellation.postTessellation) {
        stream.put(VDM::TessellationState::make(pipeline.tessellationSettings()));
    }
}

// For commands that set their own pipelines. The stream gets only the prologues' addresses and the
// amplification, and the commands supply the rest of the program state.
void IndirectRenderExecution::emitPrologueWords(const PerRenderStage<GpuAddress>& prologues) {
    const auto wordsOf = [&](RenderStage which) { return StageProgramWords{}.withAddress(prologues[which]); };
    const uint32_t amplification = VDM::amplificationField(context_.vertexTable_.amplificationCount);
    DataBuffer& stream = context_.stream();
    stream.put(VDM::AmplificationState{.countLessOne = amplification});
    if (hasVertexDraws()) {
        stream.put(VDM::VertexProgramAddressState{.program = wordsOf(RenderStage::Vertex)});
    }
    if (hasMeshDraws()) {
        stream.put(
            VDM::MeshProgramAddressState{.object = wordsOf(RenderStage::Object), .mesh = wordsOf(RenderStage::Mesh)});
    }
    emitStateRecord(context_.pools,
                    IndirectInheritedPipelineState::Fragment{.program = wordsOf(RenderStage::Fragment)});
    // The amplification goes out a second time as a state record, in addition to the words in the
    // stream. Both hold the same field, so they must be changed together.
    emitStateRecord(context_.pools, AmplificationRecord{.countLessOne = amplification});
}

// Makes the next draw emit its state again, since the flush, the driver's draws and the commands
// have replaced what the GPU held. The bindings are put back only for commands with their own
// pipelines, as prepare() chose them for programs that it did not know.
void IndirectRenderExecution::restoreEncoderState() {
    context_.markAllStateDirty();
    if (context_.tessellation_) {
        context_.tessellation_->forgetWords();
    }
    if (!inheritsPipeline()) {
        context_.updateVirtualMapping();
        context_.bindStatelessPsoMetadataArgumentBuffer(/*forAnyProgram=*/false);
    }
}

}  // namespace ZQV
