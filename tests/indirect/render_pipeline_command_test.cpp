/*
 * Checks what setting a render pipeline writes into an indirect command, by reading the command's
 * memory back and comparing it with the record the pipeline prepared. The fixture keeps one
 * command together with a view of its bytes, and tests set a pipeline, often draw, then read the
 * entry words and the pipeline state. Stage programs are checked apart from the rest, because each
 * command has its own program that branches to the variant's. The remaining tests cover refused
 * pipelines, argument buffers and function tables made for a stage.
 */
#include "hardware/indirect/zqvs_indirect_render_state.h"
#include "hardware/isa/zqvs_flow_instructions.h"
#include "platform/system/recorder.h"
#include "programs/function_tables/zqva_visible_function_table.h"
#include "tests/indirect/command_fixture.h"
#include "tests/programs/render_pipeline_fixture.h"

#include <nyxel/argument_encoder.h>

namespace ZQV {
namespace {

constexpr char kTessellating[] = "tessellation: {post_tessellation: 2}";

template <class Record>
std::vector<uint32_t> wordsOf(const Record& record) {
    // `std::bit_cast` demands equal sizes, so a record whose size is not a multiple of 4 fails to
    // compile instead of losing its tail.
    const auto words = std::bit_cast<std::array<uint32_t, sizeof record / 4>>(record);
    return {words.begin(), words.end()};
}

class CommandPipeline : public RenderPipelineTest {
protected:
    std::vector<uint32_t> entryWords(size_t first, size_t count) const {
        const auto words = at.table(layout.entries).subspan(first, count);
        return {words.begin(), words.end()};
    }
    // Returns a copy, so it has to be called again after each change to the command.
    IndirectOwnPipelineState state() const {
        return loadUnaligned<IndirectOwnPipelineState>(&at.at(layout.pipelineState));
    }

    /// `words` name the command's program, which ends in a branch to the variant's.
    void expectStage(IndirectStage stage, StageProgramWords words, const ProgramVariant* variant) const {
        const IndirectStageSections sections = layout.stage(stage);
        // The tail starts out as zeros and the branch is written at its front, so bytes left over
        // after the branch must be zero in the command too.
        std::vector<uint8_t> tail(sections.programs.stride - sections.branchOffset);
        ZQVUvraInstruction_B_0{variant->esl_state.indirectProgramAddress()}.emit(tail.data());
        EXPECT_THAT(at.table(sections.programs).last(tail.size()), testing::ElementsAreArray(tail));
        EXPECT_EQ(words.address(), at.addressIn(sections.programs));
    }

    // Declared first because the members below are taken from it. They use command 1, so its
    // sections lie one stride in and a wrong offset shows up.
    const Commands commands = newCommands(*device, kEveryDrawType, kDynamicStrides);
    const RenderIndirectLayout& layout = commands->renderLayout();
    const IndirectCommandView at = commands->command(1);
    const Ref<NYQIndirectRenderCommand> command = commands->indirectRenderCommandAtIndex(1);
};

TEST_F(CommandPipeline, AVertexPipelineLeavesThePrimitiveClassToTheDraw) {
    const State pipeline = make(indirect(render("", "")));
    const RenderExecuteIndirectRecord& record = impl(pipeline).executeIndirectRecord();
    command->setRenderPipelineState(*pipeline);

    auto vertex = loadUnaligned<RenderExecuteIndirectRecord::VertexState>(entryWords(5, 6).data());
    expectStage(IndirectStage::Vertex, vertex.program, impl(pipeline).vertex_variant());
    expectStage(IndirectStage::Fragment, state().fragment.program, impl(pipeline).fragment_variant());
    // The address is the command's own, while the record holds 0 there; it is cleared so that the
    // other bits can be compared.
    vertex.program = vertex.program.withAddress(0);
    EXPECT_EQ(wordsOf(vertex), wordsOf(record.vertex));
    EXPECT_EQ(wordsOf(state().ppp), wordsOf(record.ppp));
    const ISPFragmentRecord& isp = impl(pipeline).isp_state;
    EXPECT_EQ(std::pair(record.ppp.frontFace, record.ppp.backFace), std::pair(isp.frontFace, isp.backFace));
    const GpuAddress records = commands->buffer().gpuAddress() + layout.pipelineState.offsetOf(1);
    // Each pair of words holds an address, with the upper half sharing its word with fixed bits.
    // The second pair points 28 bytes further into the same pipeline state.
    EXPECT_THAT(entryWords(1, 4), testing::ElementsAre(0x700 | records >> 32, static_cast<uint32_t>(records),
                                                       0xE00 | records >> 32, static_cast<uint32_t>(records + 28)));

    command->drawPrimitives(NYQPrimitiveType::Line, 0, 2, 1, 0);
    EXPECT_EQ(state().ppp.ispControl, record.ppp.ispControl | 1 << 26);
    // The line draw is still in the command, so setting the pipeline again must apply its
    // primitive type to the fresh state rather than restore the plain record.
    command->setRenderPipelineState(*pipeline);
    EXPECT_EQ(state().ppp.backFace, record.ppp.backFace | 1 << 28);

    const State derived = pipeline->newRenderPipelineStateWithAdditionalBinaryFunctions({}, &error);
    command->setRenderPipelineState(*derived);
    // A derived pipeline reports the identity of its source, here the address of the source's
    // implementation.
    EXPECT_EQ(command->getPipelineStateUniqueIdentifier(), reinterpret_cast<uintptr_t>(&impl(pipeline)));
}

TEST_F(CommandPipeline, OnlyTrianglesMergeAndOnlyWhereThePipelineLetsThem) {
    using enum NYQPrimitiveType;
    // One command serves all rounds, so the bit has to be cleared as well as set. The last
    // triangle follows a point, and the last pipeline follows one that forbids merging.
    for (const bool forbids : {false, true, false}) {
        const State pipeline =
            make(indirect(render("", forbids ? "fragment_pass: {disables_triangle_merge: true}" : "")));
        command->setRenderPipelineState(*pipeline);
        for (const NYQPrimitiveType type : {Triangle, Line, TriangleStrip, Point, Triangle}) {
            command->drawPrimitives(type, 0, 3, 1, 0);
            EXPECT_EQ(ISPControlWord::TriMergeDisable.get(state().ppp.ispControl),
                      forbids || type == Line || type == Point);
        }
    }
}

TEST_F(CommandPipeline, ATessellationPipelineWithoutAFragmentStage) {
    NYQRenderPipelineDescriptor descriptor = render("tessellation: {post_tessellation: 2, patch_type: 1}");
    descriptor.tessellationFactorStepFunction = 2;
    descriptor.tessellationFactorFormat = 1;
    const State pipeline = make(indirect(descriptor));
    const auto factors = device->newBufferWithLength(256);
    command->setRenderPipelineState(*pipeline);
    command->drawPatches({.tessellationFactorBuffer = factors.get(), .tessellationFactorBufferScale = 2});
    // Without a fragment stage the first address pair turns into padding, and the fragment part of
    // the state is all zeros.
    EXPECT_THAT(entryWords(1, 2), testing::Each(kIndirectPaddingWord));
    EXPECT_THAT(wordsOf(state().fragment), testing::Each(0));
    EXPECT_THAT(entryWords(11, 6),
                testing::ElementsAre(0x40000090, 0x07BC0000, 0x3C00, 0x40000080, 0x4000, kIndirectPaddingWord));
    EXPECT_EQ(at.at(layout.tessellation).factorLayout, 0xD);
}

TEST_F(CommandPipeline, AMeshPipelineStartsBothOfItsStages) {
    // A null `Fields` means no object function. It stands between two pipelines that have one, so
    // the pass-through flag must switch on and off again in the same command.
    for (const Fields object : {"", static_cast<Fields>(nullptr), ""}) {
        const State pipeline = make(indirect(meshRender(object)));
        const RenderExecuteIndirectRecord& record = impl(pipeline).executeIndirectRecord();
        command->setRenderPipelineState(*pipeline);
        command->drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {1, 1, 1});

        auto mesh = loadUnaligned<RenderExecuteIndirectRecord::MeshState>(entryWords(5, 13).data());
        expectStage(IndirectStage::Object, mesh.objectProgram, impl(pipeline).object_variant());
        expectStage(IndirectStage::Mesh, mesh.meshProgram, impl(pipeline).mesh_variant());
        mesh.objectProgram = mesh.objectProgram.withAddress(0);
        mesh.meshProgram = mesh.meshProgram.withAddress(0);
        EXPECT_EQ(wordsOf(mesh), wordsOf(record.mesh));
        EXPECT_EQ(wordsOf(state().ppp), wordsOf(record.ppp));
        // Without an object function, the driver's passes the grid on.
        EXPECT_EQ(at.at(layout.meshDispatches).objectIsPassThrough, !object);
    }
}

TEST_F(CommandPipeline, APipelineOfAnotherKindChangesNothing) {
    const State vertex = make(indirect(render("", ""))), patches = make(indirect(render(kTessellating))),
                mesh = make(indirect(meshRender()));
    // The first three rows pair a pipeline with draw types of another kind; the last uses commands
    // that inherit their pipeline.
    for (const auto& [pipeline, types, shape] : {std::tuple{vertex, 128, kOwnState},
                                                 {patches, 3, kOwnState},
                                                 {mesh, 15, kOwnState},
                                                 {vertex, 1, kInheritPipeline}}) {
        const Commands other = newCommands(*device, types, shape);
        // The snapshot covers all the commands, so a stray write to a neighbouring command is
        // caught too.
        const auto before = bytesOf(other);
        const sys::Recorder log;
        other->indirectRenderCommandAtIndex(1)->setRenderPipelineState(*pipeline);
        EXPECT_EQ(log.failures().size(), 1u);
        // Comparing inside `EXPECT_TRUE` makes a failure print the draw types instead of both byte
        // arrays.
        EXPECT_TRUE(bytesOf(other) == before) << types;
    }
}

TEST_F(CommandPipeline, ArgumentBuffersNameARenderPipeline) {
    const State pipeline = make(indirect(render()));
    const auto fields =
        device->newIndirectArgumentBufferLayoutWithStructType({{{0, 0, {NYQDataType::RenderPipeline}}}});
    const auto encoder = device->newArgumentEncoderWithLayout(*fields);
    const auto buffer = device->newBufferWithLength(8);
    // The encoder needs its destination before the pipeline is set, since the identifier is
    // written into that buffer and read back below.
    encoder->setArgumentBuffer(buffer.get(), 0);
    encoder->setRenderPipelineState(pipeline.get(), 0);
    EXPECT_EQ(fields->uniqueIdentifierForRenderPipelineAtIndex(0, *buffer, 0), pipeline->uniqueIdentifier());
}

TEST_F(CommandPipeline, AFunctionTableServesOneStage) {
    const State pipeline = make(render());
    const auto table = pipeline->newVisibleFunctionTableWithDescriptor({{1}}, NYQRenderStageMesh);
    EXPECT_EQ(static_cast<ZQVQ7TFamilyVisibleFunctionTable&>(*table).stage(), FunctionTableStage{5});
    // The stage argument must name exactly one stage: 3 has two bits set and is refused. A single
    // bit is not enough either, as 32 shows.
    EXPECT_FALSE(pipeline->newVisibleFunctionTableWithDescriptor({{1}}, 3));
    EXPECT_TRUE(pipeline->newIntersectionFunctionTableWithDescriptor({{1}}, NYQRenderStageVertex));
    EXPECT_FALSE(pipeline->newIntersectionFunctionTableWithDescriptor({{1}}, 32));
}

}  // namespace
}  // namespace ZQV
