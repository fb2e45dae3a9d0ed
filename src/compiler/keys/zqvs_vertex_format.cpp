#include "compiler/keys/zqvs_vertex_format.h"

#include <nyxel/pipeline_descriptor.h>

#include <bitset>

#include "hardware/zqvs_pipeline_script_generated.h"

namespace ZQV {

namespace {

using BufferSet = std::bitset<kNYQMaxStageBuffers>;

template <typename... Values>
void pack(std::vector<uint8_t>& bytes, Values... values) {
    const auto append = [&](const auto& value) {
        const auto* first = reinterpret_cast<const uint8_t*>(&value);
        bytes.insert(bytes.end(), first, first + sizeof value);
    };
    (append(values), ...);
}

bool contains(BufferSet buffers, uint32_t index) {
    return index < buffers.size() && buffers[index];
}

uint32_t layoutCount(const PipelineScript::VertexDescriptor& vertices) {
    return narrow<uint32_t>(std::min<size_t>(flatbuffers::VectorLength(vertices.layouts()), kNYQMaxStageBuffers));
}

BufferSet activeBuffers(const PipelineScript::VertexDescriptor& vertices) {
    BufferSet active;
    if (!vertices.attributes()) {
        return active;
    }
    for (const auto* attribute : *vertices.attributes()) {
        if (attribute->format() != 0 && attribute->buffer_index() < active.size()) {
            active.set(attribute->buffer_index());
        }
    }
    for (uint32_t index = 0; index < layoutCount(vertices); ++index) {
        if (vertices.layouts()->Get(index)->stride() == 0) {
            active.reset(index);
        }
    }
    return active;
}

void packAttributes(std::vector<uint8_t>& bytes, const PipelineScript::VertexDescriptor& vertices, BufferSet active) {
    for (uint32_t index = 0; const auto* attribute : *vertices.attributes()) {
        if (attribute->format() != 0 && contains(active, attribute->buffer_index())) {
            pack(bytes, index, uint32_t{attribute->format()}, attribute->buffer_index(), attribute->offset());
        }
        ++index;
    }
}

/// Packs the layouts of the active vertex buffers. Returns whether any of them steps per control point.
bool packLayouts(std::vector<uint8_t>& bytes, const PipelineScript::VertexDescriptor& vertices, BufferSet active) {
    bool perControlPoint = false;
    for (uint32_t index = 0; index < layoutCount(vertices); ++index) {
        if (!active[index]) {
            continue;
        }
        const auto* layout = vertices.layouts()->Get(index);
        pack(bytes, index, layout->stride(), uint32_t{layout->step_function()}, layout->step_rate());
        perControlPoint |= NYQStepFunction{layout->step_function()} == NYQStepFunction::PerPatchControlPoint;
    }
    return perControlPoint;
}

std::nullopt_t fail(std::string* errorText, const char* text) {
    if (errorText) {
        *errorText = text;
    }
    return std::nullopt;
}

}  // namespace

std::optional<std::vector<uint8_t>> GetSerializedVertexFormat(std::span<const uint8_t> script, std::string* errorText) {
    flatbuffers::Verifier verifier(script.data(), script.size());
    if (!PipelineScript::VerifyPipelineBuffer(verifier)) {
        return std::nullopt;
    }

    const auto* pipeline = PipelineScript::GetPipeline(script.data());
    const auto kind = pipeline->descriptor_type();
    if (kind != PipelineScript::Descriptor::Render && kind != PipelineScript::Descriptor::Compute) {
        return fail(errorText, "Error: pipeline must be render or compute");
    }
    const auto* render = pipeline->descriptor_as_Render() ? pipeline->descriptor_as_Render()->state() : nullptr;
    const auto* compute =
        pipeline->descriptor_as_Compute() ? pipeline->descriptor_as_Compute()->stage_input() : nullptr;
    const auto* vertices = render ? render->vertex_descriptor() : compute ? compute->vertex_descriptor() : nullptr;
    if (!vertices) {
        return std::nullopt;
    }

    const BufferSet active = activeBuffers(*vertices);
    if (active.none()) {
        return fail(errorText, "No active buffer found ");
    }

    std::vector<uint8_t> bytes;
    packAttributes(bytes, *vertices, active);
    const bool perControlPoint = packLayouts(bytes, *vertices, active);
    if (render && perControlPoint && render->control_point_index_type() != 0) {
        pack(bytes, uint16_t{render->control_point_index_type()});
    }
    if (compute && (vertices->index_type() != 0 || vertices->index_buffer_index() != 0)) {
        pack(bytes, uint16_t{vertices->index_type()}, vertices->index_buffer_index());
    }
    return bytes;
}

NYQHash functionIdentifier(const ProgramKey& key, const NYQData& script) {
    sys::Sha256 digest;
    key.addToDigest(digest);
    if (const auto format = GetSerializedVertexFormat(bytesOf(script))) {
        digest.update(format->data(), format->size());
    }
    return digest.finish();
}

}  // namespace ZQV
