#include "hardware/raster/zqvs_stage_words.h"

#include "hardware/zqvs_reply_metadata.h"

namespace ZQV {
namespace {

using Config = VsStateConfig;
using metadata::orEmpty;

constexpr uint32_t flagIf(bool condition, Config::Flag flag) {
    return condition ? uint32_t{flag} : 0;
}

constexpr uint32_t wordsOf(uint32_t bytes) {
    return (bytes + 3) / 4;
}

void readVertexOutputs(Config& config, const metadata::VertexInfo& vertex, const metadata::StageArchInfo& arch) {
    config.outputWords = vertex.output_words();
    config.output_count = vertex.output_count();
    config.amplifiedOutputWords = vertex.amplified_output_words();
    // Vertex programs and kernels share one table, whose first two fields are named for what they mean to a kernel.
    config.flags = flagIf(vertex.writes_point_size(), Config::kWritesPointSize) |
                   flagIf(arch.imageblock_bytes_per_thread() != 0, Config::kWritesLayer) |
                   flagIf(arch.allows_threadgroup_size_optimization(), Config::kWritesViewport) |
                   flagIf(arch.amplifies_layer(), Config::kAmplifiesLayer) |
                   flagIf(arch.amplifies_viewport(), Config::kAmplifiesViewport) |
                   flagIf(arch.amplifies_position(), Config::kAmplifiesPosition) |
                   flagIf(arch.amplifies_clip_distances(), Config::kAmplifiesClipDistances);
}

void readMeshOutputs(Config& config, const metadata::MeshInfo& mesh, const metadata::ThreadgroupInfo& threadgroup) {
    config.outputWords = mesh.output_words();
    config.output_count = mesh.output_count();
    config.amplifiedOutputWords = mesh.amplified_output_words();
    config.primitiveBytes = mesh.primitive_bytes();
    config.amplifiedPrimitiveBytes = mesh.amplified_primitive_bytes();
    config.sharedMemoryBytes = mesh.shared_memory_bytes();
    config.viewMemoryBytes = mesh.view_memory_bytes();
    config.indexMemoryBytes = mesh.index_memory_bytes();
    config.threadgroupMemoryBytes = 4 * threadgroup.memory_words();
    config.flags = flagIf(mesh.writes_point_size(), Config::kWritesPointSize) |
                   flagIf(mesh.writes_layer(), Config::kWritesLayer) |
                   flagIf(mesh.writes_viewport(), Config::kWritesViewport) |
                   flagIf(mesh.amplifies_layer(), Config::kAmplifiesLayer) |
                   flagIf(mesh.amplifies_viewport(), Config::kAmplifiesViewport) |
                   flagIf(mesh.writes_primitive_id(), Config::kWritesPrimitiveId) |
                   flagIf(mesh.has_primitive_outputs(), Config::kHasPrimitiveOutputs) |
                   flagIf(mesh.culls_primitives(), Config::kCullsPrimitives);
}

/// A program that spills takes one more output word.
uint32_t outputSizesWord(const Config& config) {
    using Word = OutputSizesWord;
    return Word::kOutputWords(config.outputWords) | Word::kAmplifiedOutputWords(config.amplifiedOutputWords) |
           Word::kTotalWords(config.outputWords + config.amplifiedOutputWords + (config.spill_buffer_bytes != 0));
}

std::array<uint32_t, 2> varyingWords(const metadata::VaryingCounts& counts) {
    constexpr BitField<0, 8> kLow{};
    constexpr BitField<8, 8> kMiddle{};
    constexpr BitField<16, 8> kHigh{};
    return {kLow(counts.first_low()) | kMiddle(counts.first_middle()) | kHigh(counts.first_high()),
            kLow(counts.second_low()) | kMiddle(counts.second_middle()) | kHigh(counts.second_high())};
}

}  // namespace

VsStateConfigGen3::VsStateConfigGen3(const metadata::ProgramRoot& root, const metadata::LinkerRoot& linker,
                                     const metadata::ArchRoot& arch) {
    const metadata::ProgramInfo& program = orEmpty(root.program());
    uniformRegisters = program.uniform_registers();
    spill_buffer_bytes = program.spill_bytes();
    hasStores = program.has_buffer_stores() || program.has_texture_stores() || program.has_other_stores();
    if (linker.vertex()) {
        readVertexOutputs(*this, *linker.vertex(), orEmpty(arch.stage()));
    } else if (linker.mesh()) {
        readMeshOutputs(*this, *linker.mesh(), orEmpty(root.threadgroup()));
    }
}

uint64_t OutputState::make(const VsStateConfig& config) {
    constexpr uint64_t kCountedBits = 0x7CFBFFFF;
    uint64_t state = (kCountedBits & lowBits(config.output_count & 0xFF)) |
                     kPointSize(config.has(Config::kWritesPointSize)) |
                     kAmplifiesLayer(config.has(Config::kAmplifiesLayer)) |
                     kAmplifiesViewport(config.has(Config::kAmplifiesViewport));
    // With outputs for each primitive, these come from the mesh size word instead.
    if (!config.has(Config::kHasPrimitiveOutputs)) {
        kLayer.set(state, config.has(Config::kWritesLayer | Config::kWritesViewport));
        kViewport.set(state, config.has(Config::kWritesViewport));
        kAmplifiesPosition.set(state, config.has(Config::kAmplifiesPosition));
        kAmplifiesClipDistances.set(state, config.has(Config::kAmplifiesClipDistances));
    }
    return state | kOutputWords(config.outputWords) | kAmplifiedOutputWords(config.amplifiedOutputWords);
}

VaryingStateRecord VaryingStateRecord::make(const metadata::VaryingCounts* varyings,
                                            const metadata::VaryingCounts* amplified) {
    return {.varyings = varyingWords(orEmpty(varyings)), .amplifiedVaryings = varyingWords(orEmpty(amplified))};
}

VertexShaderWords VertexShaderWords::make(const VsStateConfig& config, InvariantSizes sizes, bool rasterizes,
                                          uint32_t mode) {
    const bool amplifies =
        config.has(Config::kAmplifiesLayer | Config::kAmplifiesViewport | Config::kAmplifiesPosition);
    return {
        .header = kHeader,
        .sizes = kIprWords(sizes.iprWords) | kAmplifies(amplifies),
        .program = StageProgramWords::make(sizes),
        .outputSizes = outputSizesWord(config),
        .control = kMode(mode) | kHasStores(config.hasStores) | kDiscardsOutput(rasterizes ? 0 : kDiscardsOutput.max) |
                   kPrimitiveId(config.has(Config::kPrimitiveId)),
    };
}

VertexShaderWordSets makeVertexShaderWordSets(const VsStateConfig& config, InvariantSizes sizes) {
    VertexShaderWordSets sets;
    for (uint32_t index = 0; index < sets.size(); ++index) {
        sets[index] = VertexShaderWords::make(config, sizes, index % 2 != 0, index / 2);
    }
    return sets;
}

MeshStageWords MeshStageWords::make(const VsStateConfig& config, InvariantSizes sizes, uint32_t maxPrimitives,
                                    const std::array<uint32_t, 3>& threadgroupSize) {
    const uint32_t primitiveWords = kPrimitiveWords(wordsOf(config.primitiveBytes * maxPrimitives)) |
                                    kAmplifiedPrimitiveWords(wordsOf(config.amplifiedPrimitiveBytes * maxPrimitives));
    return {
        .outputSizes = outputSizesWord(config),
        .control = kEnable(1) | kPrimitiveId(config.has(Config::kPrimitiveId)) | kHasPrimitiveData(primitiveWords != 0),
        .sizes = kIprWords(sizes.iprWords),
        .program = StageProgramWords::make(sizes),
        .primitives = kMaxPrimitivesLessOne(maxPrimitives ? maxPrimitives - 1 : 0) |
                      kPrimitiveGroupsLessOne((maxPrimitives - 1) / 16) |
                      kHasPrimitiveOutputs(config.has(Config::kHasPrimitiveOutputs)) |
                      kCullsPrimitives(config.has(Config::kCullsPrimitives)),
        .threads = threadsWord(threadgroupSize),
        .primitiveWords = primitiveWords,
        .memory = kSharedMemory((config.sharedMemoryBytes + config.threadgroupMemoryBytes + 15) / 16) |
                  kViewMemory((config.viewMemoryBytes + 15) / 16),
    };
}

uint32_t MeshSizeWord::make(const VsStateConfig& config) {
    return kPrimitiveWords(wordsOf(config.primitiveBytes)) |
           kAmplifiedPrimitiveWords(wordsOf(config.amplifiedPrimitiveBytes)) |
           kCullsPrimitives(config.has(Config::kCullsPrimitives)) |
           kPrimitiveId(config.has(Config::kWritesPrimitiveId)) | kViewport(config.has(Config::kWritesViewport)) |
           kLayer(config.has(Config::kWritesLayer));
}

}  // namespace ZQV
