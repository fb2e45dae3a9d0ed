#include "programs/driver/zqvs_driver_shaders.h"

#include "hardware/isa/zqvs_flow_instructions.h"
#include "programs/driver/zqvs_driver_compile.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "programs/pipelines/zqvs_indirect_needs.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

using Token = _ZQKStreamToken;

template <class Variant>
std::unique_ptr<Variant> compileBareProgram(Device& device, Token program) {
    const BareProgramKey key(program);
    std::unique_ptr<Variant> variant;
    compileDriverProgram(device, key, [&](const ZQKDeserializedReply& reply) {
        variant = makeDriverVariant<Variant>(device, reply, key);
    });
    return variant;
}

std::unique_ptr<VertexProgramVariant> compileRateMapPatchVertex(Device& device) {
    std::unique_ptr<VertexProgramVariant> variant;
    const auto handler = [&](const ZQKDeserializedReply& reply, NYQCompilerError error, const std::string&) {
        constexpr auto NYQCompilerErrorNoError = NYQCompilerError::NoError;
        ZQV_ASSERT(error == NYQCompilerErrorNoError);
        const VsStateConfig config(reply);
        variant = std::make_unique<VertexProgramVariant>(device, reply, config);
    };
    device.slots.get<Compiler>().compileProgram(BareProgramKey(Token::RateMapPatchVertex), {}, handler, false);
    return variant;
}

std::unique_ptr<RenderPipeline> compileIndirectExecutionPipeline(Device& device, Token program) {
    std::unique_ptr<VertexProgramVariant> variant;
    compileDriverProgram(device, BareProgramKey(program), [&](const ZQKDeserializedReply& reply) {
        variant = std::make_unique<VertexProgramVariant>(device, reply, VsStateConfig(reply));
    });
    return std::make_unique<RenderPipeline>(device, std::move(variant));
}

/// Returns four tables of routines that fragment programs call to synchronise with each other. Routine i of a table
/// runs the table's instruction with the operand i, and returns.
std::vector<uint8_t> fragmentSyncCode() {
    struct Table {
        uint16_t opcode;
        uint16_t selector;
    };
    constexpr Table kTables[] = {{0x0287, 0xC}, {0x0287, 0x8}, {0x0207, 0}, {0x0207, 0}};
    constexpr uint32_t kRoutines = 1024;
    constexpr BitField<16, 8> kFixedOperand{};
    constexpr BitField<24, 10> kIndex{};
    constexpr BitField<32, 16> kSelector{};
    constexpr size_t kInstructionBytes = 6;
    constexpr size_t kRoutineBytes = kInstructionBytes + kReturnInstruction.size;

    std::vector<uint8_t> code((std::size(kTables) * kRoutines + 1) * kRoutineBytes);
    uint8_t* out = code.data();
    for (const Table& table : kTables) {
        for (uint32_t index = 0; index < kRoutines; ++index) {
            const FixedInstruction instruction{
                table.opcode | kFixedOperand(0x54) | kIndex(index) | kSelector(table.selector), kInstructionBytes};
            out = kReturnInstruction.emit(instruction.emit(out));
        }
    }
    kReturnInstruction.emit(out);
    return code;
}

}  // namespace

DeviceUSCStateLoader::DeviceUSCStateLoader(Device& device)
    : passthroughVertex(compileBareProgram<PassthroughVertexProgramVariant>(device, Token::PassthroughVertex)),
      dummyFeedbackFragment(
          compileBareProgram<DummyFeedbackFragmentProgramVariant>(device, Token::DummyFeedbackFragment)) {}

void compileDriverShaders(Device& device) {
    DriverRenderObjects& objects = device.slots.emplace<DriverRenderObjects>();
    objects.clearVisibilityVertex =
        compileBareProgram<ClearVisibilityVertexProgramVariant>(device, Token::ClearVisibilityVertex);
    createTGOptimizationDriverShaderAndBufferIfNeeded(device);
    objects.rateMapPatchPipeline = std::make_unique<RenderPipeline>(device, compileRateMapPatchVertex(device));
}

const RenderPipeline& getVDMPatchUpVariant(Device& device, bool newerInterface) {
    auto& entry = device.slots.get<DriverRenderObjects>().execute_indirect_pipeline[newerInterface];
    std::call_once(entry.made, [&] {
        entry.pipeline = compileIndirectExecutionPipeline(device, Token::RenderPatchExecution);
        IndirectPipelineNeeds::of(device).with([&](IndirectPipelineNeeds::Figures& figures) {
            figures.vertex.checkSpillParamsForVertex(entry.pipeline->vertex_spill_params);
            figures.objectAndMesh.checkSpillParamsForVertex(entry.pipeline->vertex_spill_params);
        });
    });
    return *entry.pipeline;
}

const RenderPipeline& getRangeExecutionVariant(Device& device, bool newerInterface) {
    auto& entry = device.slots.get<DriverRenderObjects>().range_execution_pipeline[newerInterface];
    std::call_once(entry.made,
                   [&] { entry.pipeline = compileIndirectExecutionPipeline(device, Token::RenderRangeExecution); });
    return *entry.pipeline;
}

void FragmentSyncLibrary::setupIfNeeded(Device& device) {
    constexpr uint32_t kDebugId = 0x0BADF00D;
    if (device.switches.renderTargetVariants.needsFragmentSyncLibrary()) {
        device.slots.emplace<FragmentSyncLibrary>(DynamicLibrary::Use(
            std::make_shared<DynamicLibrary>(device, fragmentSyncCode(), "driver-fragment-sync", "driver", kDebugId)));
    }
}

}  // namespace ZQV
