// Derives a part of a program's metadata: the function's identity, and what its stage's fixed-function state needs.
#include "hardware/zqvs_reply_metadata.h"
#include "platform/compiler_service/core/derived_metadata.h"
#include "platform/system/digest.h"

namespace nyxel::core {
namespace {

using namespace ZQV::metadata;
using flatbuffers::FlatBufferBuilder;
using flatbuffers::Offset;

constexpr uint32_t kPositionWords = 4;
constexpr uint8_t kFlatInterpolation = 1;
constexpr uint8_t kTriangles = 2;
constexpr uint32_t kMeshVertices = 48;
constexpr uint32_t kMeshPrimitives = 16;
constexpr const char* kStageNames[] = {"vertex", "object", "mesh",         "fragment",
                                       "tile",   "kernel", "intersection", "visible"};

struct Varyings {
    Varyings(FlatBufferBuilder& builder, const Function& function) {
        std::vector<Offset<VertexShaderOutIterator>> records(ZQV::kBuiltinVertexOutputs,
                                                             CreateVertexShaderOutIterator(builder));
        std::string names;
        std::string typeNames;
        for (const description::Varying* varying : items(function.varyings())) {
            records.push_back(CreateVertexShaderOutIteratorDirect(
                builder, false, 2 * words, varying->flat() ? kFlatInterpolation : 0, cString(varying->name())));
            indices.push_back(ZQV::narrow<uint32_t>(indices.size()));
            words += varying->components();
            names.append(text(varying->name())).append(";");
            typeNames.append(varying->flat() ? "flat " : "")
                .append("float" + std::to_string(varying->components()) + ";");
        }
        outputs = builder.CreateVector(records);
        semantics = builder.CreateString(names);
        types = builder.CreateString(typeNames);
        VaryingCountsBuilder table(builder);
        table.add_first_low(words);
        counts = table.Finish();
    }

    uint32_t words = 0;
    std::vector<uint32_t> indices;
    Offset<flatbuffers::Vector<Offset<VertexShaderOutIterator>>> outputs;
    Offset<flatbuffers::String> semantics;
    Offset<flatbuffers::String> types;
    Offset<VaryingCounts> counts;
};

class LinkerRootWriter {
public:
    LinkerRootWriter(FlatBufferBuilder& builder, const Program& program)
        : builder_(builder), program_(program), function_(program.function), varyings_(builder, function_) {}

    Offset<LinkerRoot> write(uint32_t entryOffset, std::span<const PlacedFunction> visibleFunctions) {
        // A vertex function that runs after tessellation has a mesh description, and the metadata of a mesh program.
        const Stage stage = program_.stage == Stage::Vertex && function_.mesh() ? Stage::Mesh : program_.stage;
        const bool hasOutputs = stage == Stage::Vertex || stage == Stage::Mesh;

        const auto linker = linkerInfo(entryOffset, visibleFunctions);
        const auto vertex = stage == Stage::Vertex ? vertexInfo() : 0;
        const auto pass = stage == Stage::Fragment ? passInfo() : 0;
        const auto compute = stage == Stage::Compute ? computeInfo() : 0;
        const auto outputs = hasOutputs ? CreateVaryingsInfo(builder_, varyings_.semantics, varyings_.types) : 0;
        const auto inputs = stage == Stage::Fragment ? fragmentLinkInfo() : 0;
        const auto intersection = stage == Stage::Intersection && !function_.emulation() ? intersectionInfo() : 0;
        const auto object = stage == Stage::Object ? objectInfo() : 0;
        const auto mesh = stage == Stage::Mesh ? meshInfo() : 0;
        return CreateLinkerRoot(builder_, linker, vertex, pass, compute, outputs, inputs, 0, intersection, object,
                                mesh);
    }

private:
    Offset<LinkerInfo> linkerInfo(uint32_t entryOffset, std::span<const PlacedFunction> visibleFunctions) {
        std::vector<Offset<VisibleFunction>> visible;
        for (const PlacedFunction& function : visibleFunctions) {
            visible.push_back(CreateVisibleFunctionDirect(builder_, function.name.c_str(), function.offset));
        }
        std::vector<Offset<ConstantSampler>> samplers;
        std::vector<uint64_t> samplerKeys;
        for (const ConstantSampler* sampler : items(function_.constant_samplers())) {
            const Bytes bytes = description::copyOf(*sampler);
            samplers.push_back(embed<ConstantSampler>(bytes));
            samplerKeys.push_back(ZQV::loadUnaligned<uint64_t>(sys::Sha256::of(bytes.data(), bytes.size()).data()));
        }
        const auto visibleList = builder_.CreateVector(visible);
        const auto samplerList = builder_.CreateVector(samplers);
        const auto keyList = builder_.CreateVector(samplerKeys);
        const auto calculationOffsets = builder_.CreateVector(std::vector<uint32_t>{0});
        const auto name = builder_.CreateString(cString(function_.name()));
        const auto type = builder_.CreateString(kStageNames[ZQV::toUnderlying(program_.stage)]);
        const auto hash = builder_.CreateString(sys::toHex(program_.requestHash));

        LinkerInfoBuilder info(builder_);
        info.add_has_debug_info(program_.settings.common.debugInfoEnabled);
        info.add_function_id(ZQV::loadUnaligned<uint32_t>(program_.requestHash.data()));
        info.add_function_name(name);
        info.add_function_type(type);
        info.add_request_hash(hash);
        info.add_entry_offset(entryOffset);
        info.add_constant_calculation_offsets(calculationOffsets);
        info.add_visible_functions(visibleList);
        info.add_constant_samplers(samplerList);
        info.add_constant_sampler_keys(keyList);
        info.add_ray_user_payload_alignment(1);
        return info.Finish();
    }

    /// Copies a finished FlatBuffer into the one that `builder_` builds, and returns its root there.
    template <class Table>
    Offset<Table> embed(const Bytes& buffer) {
        builder_.PreAlign(buffer.size(), sizeof(uint64_t));
        builder_.PushBytes(buffer.data(), buffer.size());
        return builder_.GetSize() - ZQV::loadUnaligned<flatbuffers::uoffset_t>(buffer.data());
    }

    Offset<VertexInfo> vertexInfo() {
        VertexInfoBuilder info(builder_);
        info.add_output_words(kPositionWords + varyings_.words);
        info.add_varyings(varyings_.counts);
        info.add_outputs(varyings_.outputs);
        return info.Finish();
    }

    Offset<MeshInfo> meshInfo() {
        MeshInfoBuilder info(builder_);
        info.add_max_vertices(kMeshVertices);
        info.add_max_primitives(kMeshPrimitives);
        info.add_topology(kTriangles);
        info.add_output_words(kPositionWords + varyings_.words);
        info.add_varyings(varyings_.counts);
        info.add_outputs(varyings_.outputs);
        info.add_max_threads_per_threadgroup(program_.settings.maxThreads);
        return info.Finish();
    }

    Offset<ObjectInfo> objectInfo() {
        ObjectInfoBuilder info(builder_);
        info.add_payload_bytes(program_.settings.payloadBytes);
        info.add_max_threads_per_threadgroup(program_.settings.maxThreads);
        return info.Finish();
    }

    Offset<FragmentPassInfo> passInfo() {
        return CreateFragmentPassInfo(builder_, false, program_.settings.combinedComponents,
                                      program_.settings.writtenComponents);
    }

    Offset<FragmentLinkInfo> fragmentLinkInfo() {
        const auto indices = builder_.CreateVector(varyings_.indices);
        return CreateFragmentLinkInfo(builder_, varyings_.semantics, varyings_.types, indices, varyings_.outputs);
    }

    Offset<ComputeInfo> computeInfo() {
        ComputeInfoBuilder info(builder_);
        info.add_any_threadgroup_size(true);
        info.add_max_threads_per_threadgroup(program_.settings.maxThreads);
        return info.Finish();
    }

    Offset<IntersectionInfo> intersectionInfo() {
        IntersectionInfoBuilder info(builder_);
        info.add_user_payload_alignment(1);
        return info.Finish();
    }

    FlatBufferBuilder& builder_;
    const Program& program_;
    const Function& function_;
    const Varyings varyings_;
};

}  // namespace

Bytes linkerMetadata(const Program& program, uint32_t entryOffset, std::span<const PlacedFunction> visibleFunctions) {
    FlatBufferBuilder builder;
    const auto root = LinkerRootWriter(builder, program).write(entryOffset, visibleFunctions);
    const Bytes bytes = finishWith(builder, root, &program.function);
    return description::merge(flatbuffers::GetRoot<LinkerRoot>(bytes.data()), program.function.linker_root());
}

Bytes archMetadata(const Program& program, const Bytes& linkerMetadata) {
    FlatBufferBuilder builder;
    if (flatbuffers::GetRoot<LinkerRoot>(linkerMetadata.data())->vertex()) {
        const auto vertex = CreateVertexArchInfo(builder);
        return finishWith(builder, CreateVertexArchRoot(builder, vertex), program.function.vertex_arch());
    }
    const auto compute = CreateComputeArchInfo(builder);
    const auto fragment = program.stage == Stage::Fragment ? CreateFragmentArchInfo(builder) : 0;
    Offset<TileArchInfo> tile;
    if (program.stage == Stage::Tile && program.settings.maxThreads != 0) {
        TileArchInfoBuilder info(builder);
        info.add_max_threads_per_threadgroup(program.settings.maxThreads);
        tile = info.Finish();
    }
    return finishWith(builder, CreateArchRoot(builder, compute, fragment, tile), program.function.arch());
}

}  // namespace nyxel::core
