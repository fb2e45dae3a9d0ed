// The record through which indirect command buffers switch to a pipeline.

#include "device/zqvs_device.h"
#include "hardware/isa/zqvs_flow_instructions.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"

namespace ZQV {
namespace {

using IndirectRecord = RenderExecuteIndirectRecord;

// Writes into the slot an instruction that carries the address of the variant's indirect program,
// so the record itself holds the code that leads there.
void branchToStateLoad(IndirectRecord::Branch& slot, const ProgramVariant& variant) {
    ZQVUvraInstruction_B_0{variant.esl_state.indirectProgramAddress()}.emit(slot);
}

/// `geometry` is the variant of the vertex or the mesh stage.
template <class Variant>
IndirectRecord::PppState pppStateOf(const RenderPipeline& pipeline, const Variant& geometry, ISPObjectType objects) {
    const ISPFragmentRecord& isp = pipeline.isp_state;
    const VaryingStateRecord varyings = geometry.esl_state.stateRecord();
    const VertexOutputRecord outputs = VertexOutputRecord::of(geometry.output_state);
    // Gathers the header bits of the cull, varying and output state. The fragment ISP header is
    // joined separately below, outside the value that `with` builds.
    const uint32_t present = pipeline.cull_state.header | varyings.header | outputs.header;
    // Two fields are finished later: writeMeshPath sets meshPrimitiveOutput, and writeFragment
    // adds its bits to outputSelects. Both faces get the same object type, and triangle merging is
    // disabled for anything but triangles.
    return {
        .header = StateRecordHeader::PresVsAmplifyCtrl.with(present, 0) | isp.header,
        .ispControl = isp.control | ISPControlWord::UscEsl2(1) |
                      ISPControlWord::TriMergeDisable(objects != ISPObjectType::Triangle),
        .frontFace = ISPFaceWord::Objtype.with(isp.frontFace, objects),
        .backFace = ISPFaceWord::Objtype.with(isp.backFace, objects),
        .wClamp = pipeline.cull_state.clampW,
        .outputSelects = outputs.outputs,
        .varyings = varyings.varyings,
        .meshPrimitiveOutput = 0,
        .pppControl = pipeline.cull_state.control,
        .visQueryTagFlush = isp.passMask,
        .outputSizes = outputs.outputSizes,
        .amplifiedVaryings = varyings.amplifiedVaryings,
    };
}

// Fills the part of the record for a pipeline with a vertex program. The caller must have checked
// that there is one, since the pointer is dereferenced at once.
void writeVertexPath(IndirectRecord& record, const RenderPipeline& pipeline) {
    const VertexProgramVariant& vertex = *pipeline.vertex_variant();
    const VertexShaderWords& words = vertex.shaderWords(pipeline.rasterization_enabled);
    branchToStateLoad(record.vertexBranch, vertex);
    record.ppp = pppStateOf(pipeline, vertex, ISPObjectType::Triangle);
    record.vertex = IndirectRecord::VertexState::of(words);
    // Must follow the assignment above, which sets the whole vertex state and would overwrite this
    // word.
    record.vertex.program = IndirectRecord::forIndirectExecution(words.program);

    // Without tessellation these fields and the flag keep the zeros the record started with.
    if (vertex.tessellation.postTessellation != 0) {
        const VDM::TessellationSettings settings = pipeline.tessellationSettings();
        record.flags |= IndirectRecord::kTessellates;
        record.tessellation = VDM::TessellationState::make(settings);
        // Packs patch type, step function and factor format into one byte, so the three fields
        // together must fit in eight bits.
        record.tessellationFactorLayout =
            static_cast<uint8_t>(IndirectRecord::kQuadFactors(settings.patchType) |
                                 IndirectRecord::kFactorStepFunction(settings.stepFunction) |
                                 IndirectRecord::kFactorFormat(settings.factorFormat));
    }
}

// Fills the part of the record for a pipeline with a mesh program, which must exist. The object
// program is optional.
void writeMeshPath(IndirectRecord& record, const RenderPipeline& pipeline) {
    const MeshProgramVariant& mesh = *pipeline.mesh_variant();
    const ObjectProgramVariant* object = pipeline.object_variant();
    const NYQPrimitiveType type{mesh.isp_primitive_type};
    // Derived once from the mesh's primitive type, so that the ISP words and the record's own
    // meshObjectType cannot disagree.
    const ISPObjectType objects = meshObjectTypeOf(type);
    branchToStateLoad(record.meshBranch, mesh);
    record.flags |= IndirectRecord::kHasMesh;
    record.ppp = pppStateOf(pipeline, mesh, objects);
    // Replaces the zero from pppStateOf, so it has to come after the line that assigns the whole
    // of ppp.
    record.ppp.meshPrimitiveOutput = mesh.mesh_size_word;
    record.meshPrimitiveType = static_cast<uint8_t>(VDM::meshPrimitiveOf(type));
    record.meshObjectType = static_cast<uint8_t>(objects);
    record.meshThreadgroupBytes = mesh.threadgroupBytes();
    // Without an object program, the branch, the pass-through mark and the threadgroup size stay
    // zero.
    if (object) {
        branchToStateLoad(record.objectBranch, *object);
        record.objectIsPassThrough = object->isPassThrough;
        record.objectThreadgroupBytes = object->threadgroupBytes();
    }

    // A missing object program is passed as default stage words, so the geometry state is built
    // the same way in both cases.
    const auto state =
        VDM::GeometryState::make(object ? object->stageWords : ObjectStageWords{}, mesh.mesh_load_record,
                                 pipeline.rasterization_enabled, pipeline.geometry_pipeline_state.payload_size);
    // Copies the geometry state with two changes: the amplification bits are cleared from the
    // header, and the thread count is zero. Both programs are converted for indirect execution, as
    // the vertex program is in writeVertexPath.
    record.mesh = {
        .header = state.header & ~uint32_t{VDM::kAmplification},
        .outputSizes = state.outputSizes,
        .control = state.control,
        .sizes = state.sizes,
        .objectProgram = IndirectRecord::forIndirectExecution(state.objectProgram),
        .meshProgram = IndirectRecord::forIndirectExecution(state.meshProgram),
        .payload = state.payload,
        .primitives = state.primitives,
        .threads = 0,
        .primitiveWords = state.primitiveWords,
        .memory = state.memory,
    };
}

// Must run after the vertex or mesh path. Those assign ppp as a whole, which would discard the
// bits added here to outputSelects.
void writeFragment(IndirectRecord& record, const RenderPipeline& pipeline) {
    const FragmentProgramVariant& fragment = *pipeline.fragment_variant();
    branchToStateLoad(record.fragmentBranch, fragment);
    fragment.view().indirectLoadShader.emit(record.fragmentLoadShader);
    record.flags |= IndirectRecord::kHasFragment;
    // The mask lets only the fragment input bits through, so the selects chosen by the geometry
    // stage keep their other bits.
    record.ppp.outputSelects |= fragment.fragment_input_word & VertexOutputRecord::kFragmentInputBits;
    record.fragment = fragment.fragmentStateWords.withAddresses(pipeline.varyingTable().blockAddress(0), 0);
    // The feedback flags are recorded only for pipelines whose masks are derived late, together
    // with the masks from writeLateMasks.
    if (pipeline.must_derive_mrt_masks_late) {
        record.flags |= (fragment.pass.passFeedbackFlag ? IndirectRecord::kPassFeedback : 0) |
                        (fragment.hasDepthFeedback ? IndirectRecord::kDepthFeedback : 0);
    }
}

// Stores the logical masks for a later decision. The multisampled flag depends on the count being
// above one: 1 sample leaves it clear, 4 samples set it.
void writeLateMasks(IndirectRecord& record, const RenderPipeline& pipeline) {
    record.flags |= IndirectRecord::kDerivesMasksLate | (pipeline.sample_count > 1 ? IndirectRecord::kMultisampled : 0);
    record.logical_input_mrt_mask = pipeline.logical_input_mrt_mask;
    record.logical_output_mrt_mask = pipeline.logical_output_mrt_mask;
}

// Reads all four stages whether or not they have a program, so an unused stage contributes
// whatever address its empty tables report.
void writeStageTables(IndirectRecord& record, const RenderPipeline& pipeline) {
    const LinkedStage& vertex = pipeline.stage(RenderStage::Vertex);
    const LinkedStage& fragment = pipeline.stage(RenderStage::Fragment);
    const LinkedStage& object = pipeline.stage(RenderStage::Object);
    const LinkedStage& mesh = pipeline.stage(RenderStage::Mesh);
    // Takes a getter of the loader state and calls it on each stage. The results are in the order
    // fragment, vertex, object, mesh, which StageAddresses expects and which differs from the
    // order of the declarations above.
    const auto addresses = [&](GpuAddress (DynamicLoader::RuntimeState::*table)() const) {
        const auto of = [&](const LinkedStage& stage) { return (stage.loader_runtime_state.*table)(); };
        return IndirectRecord::StageAddresses{of(fragment), of(vertex), of(object), of(mesh)};
    };
    record.got = addresses(&DynamicLoader::RuntimeState::gotAddress);
    record.global_constructors = addresses(&DynamicLoader::RuntimeState::constructorsAddress);
    record.vertexScsTable = vertex.scs_per_shader_config_table.gpuAddress();
    record.fragmentScsTable = fragment.scs_per_shader_config_table.gpuAddress();
    record.objectScsTable = object.scs_per_shader_config_table.gpuAddress();
    record.meshScsTable = mesh.scs_per_shader_config_table.gpuAddress();
}

}  // namespace

// Joins two sources: the pipeline supplies partitioning, winding and factor settings, and the
// vertex program supplies the patch type and control flag. A vertex variant is required.
VDM::TessellationSettings RenderPipeline::tessellationSettings() const {
    const TessellationProperties& program = vertex_variant()->tessellation;
    return {.partitionMode = tess_partition_mode,
            .winding = tess_winding,
            .maxFactor = max_tessellation_factor,
            .patchType = static_cast<uint32_t>(program.patchType),
            .factorFormat = tess_factor_format,
            .stepFunction = tess_factor_step_function,
            .programFlag = program.controlFlag};
}

// Builds the record in local memory and then stores it in one go. It holds addresses and state as
// they are now, so links and state must be final, and later changes do not reach it until this is
// called again.
void RenderPipeline::createExecuteIndirectState(Device& device) {
    // Start from zeros, since `{}` would set the header of the tessellation state even without tessellation.
    auto record = std::bit_cast<IndirectRecord>(std::array<uint8_t, sizeof(IndirectRecord)>{});
    record.isp = isp_state;
    // A mesh program takes precedence over a vertex program. With neither, ppp stays zero apart
    // from what writeFragment may add.
    if (mesh_variant()) {
        writeMeshPath(record, *this);
    } else if (vertex_variant()) {
        writeVertexPath(record, *this);
    }
    if (rasterization_enabled) {
        record.flags |= IndirectRecord::kRasterizes;
        if (fragment_variant()) {
            writeFragment(record, *this);
        }
    }
    // Stands outside the test for rasterization, so the masks are recorded without it too.
    if (must_derive_mrt_masks_late) {
        writeLateMasks(record, *this);
    }
    writeStageTables(record, *this);

    // Allocated from the indirect code heap because the record contains branch instructions as
    // well as data. Assigning replaces the block of an earlier call.
    ei_state = ProgramBlock(device.heaps, device.heaps.indirectCode, sizeof record);
    storeUnaligned(ei_state.data(), record);
}

}  // namespace ZQV
