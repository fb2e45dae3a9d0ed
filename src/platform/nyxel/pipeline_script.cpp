/*
 * Encodes the input fetching of a pipeline as a FlatBuffers message. Each newPipelineScript()
 * overload fills a builder of its own from the innermost tables outwards, since FlatBuffers cannot
 * nest the construction of tables. finish() then wraps the compute or render table in the root
 * Pipeline table and turns the bytes into NYQData.
 */
#include "platform/nyxel/pipeline_script.h"

#include "hardware/zqvs_pipeline_script_generated.h"

namespace nyxel {

namespace {

using namespace ZQV::PipelineScript;
using flatbuffers::FlatBufferBuilder;
using flatbuffers::Offset;

// The tables get no index of their own, so the order of attributes and layouts must be kept:
// position alone tells them apart. Render pipelines leave the index arguments at 0 and put their
// control-point index type into the render state instead.
Offset<VertexDescriptor> addVertices(FlatBufferBuilder& builder, const NYQVertexDescriptor& vertices,
                                     uint16_t indexBufferIndex = 0, uint8_t indexType = 0) {
    std::vector<Offset<Attribute>> attributes;
    attributes.reserve(vertices.attributes.size());
    for (const auto& attribute : vertices.attributes) {
        attributes.push_back(
            CreateAttribute(builder, static_cast<uint8_t>(attribute.format), attribute.offset, attribute.bufferIndex));
    }
    std::vector<Offset<BufferLayout>> layouts;
    layouts.reserve(vertices.layouts.size());
    for (const auto& layout : vertices.layouts) {
        layouts.push_back(
            CreateBufferLayout(builder, static_cast<uint8_t>(layout.stepFunction), layout.stepRate, layout.stride));
    }
    return CreateVertexDescriptorDirect(builder, &attributes, &layouts, indexBufferIndex, indexType);
}

// The union's tag is derived from the type of the table, so that tag and content cannot disagree.
template <typename Table>
NYQData finish(FlatBufferBuilder& builder, Offset<Table> descriptor) {
    builder.Finish(CreatePipeline(builder, DescriptorTraits<Table>::enum_value, descriptor.Union()));
    return makeData(builder.GetBufferPointer(), builder.GetSize());
}

}  // namespace

NYQData newPipelineScript(const NYQComputePipelineDescriptor& descriptor) {
    FlatBufferBuilder builder;
    // An offset that stays null makes the builder leave the field out, so a script without stage
    // input is still well formed.
    Offset<StageInput> stageInput;
    if (const auto& input = descriptor.stageInputDescriptor) {
        stageInput = CreateStageInput(builder, addVertices(builder, *input, input->indexBufferIndex, input->indexType));
    }
    return finish(builder, CreateCompute(builder, stageInput));
}

NYQData newPipelineScript(const NYQRenderPipelineDescriptor& descriptor) {
    FlatBufferBuilder builder;
    Offset<VertexDescriptor> vertices;
    if (descriptor.vertexDescriptor) {
        vertices = addVertices(builder, *descriptor.vertexDescriptor);
    }
    const auto state = CreateRenderState(builder, vertices, descriptor.tessellationControlPointIndexType);
    return finish(builder, CreateRender(builder, state));
}

// Unlike the render overload, which writes a render state even without vertices, this one leaves
// the state out.
NYQData newPipelineScript(const NYQPipelineDescriptor&) {
    FlatBufferBuilder builder;
    return finish(builder, CreateRender(builder));
}

}  // namespace nyxel
