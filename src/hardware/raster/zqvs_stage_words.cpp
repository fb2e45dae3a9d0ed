/*
 * Packs the sizes and flags in the shader compiler's reply into the words that start vertex and
 * mesh programs. The constructor of the config gathers them from either the vertex or the mesh
 * metadata, and the make() functions shift them into their fields. fitsStageWords() works on the
 * raw metadata instead and compares the same sizes with the widths of those fields. Its limits
 * must therefore follow the rounding and the sums used in the make() functions. Program addresses
 * stay 0 here.
 */
#include "hardware/raster/zqvs_stage_words.h"

#include "hardware/zqvs_reply_metadata.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {
namespace {

using Config = VsStateConfig;
using metadata::orEmpty;

constexpr uint32_t flagIf(bool condition, Config::Flag flag) {
    return condition ? uint32_t{flag} : 0;
}

// Rounds up, so 5 bytes take 2 words. The 64-bit type keeps the product of a size and a primitive
// count from wrapping.
constexpr uint64_t wordsOf(uint64_t bytes) {
    return (bytes + 3) / 4;
}

void readVertexOutputs(Config& config, const metadata::VertexInfo& vertex, const metadata::VertexArchInfo& arch) {
    config.outputWords = vertex.output_words();
    config.output_count = vertex.output_count();
    config.amplifiedOutputWords = vertex.amplified_output_words();
    // This assignment replaces all flags, and kPrimitiveId is not among them. setPrimitiveId()
    // must therefore come after the config is read from the reply.
    config.flags = flagIf(vertex.writes_point_size(), Config::kWritesPointSize) |
                   flagIf(arch.output_flag_0(), Config::kFlag0) | flagIf(arch.output_flag_1(), Config::kFlag1) |
                   flagIf(arch.output_flag_2(), Config::kFlag2) | flagIf(arch.output_flag_3(), Config::kFlag3) |
                   flagIf(arch.output_flag_4(), Config::kFlag4) | flagIf(arch.output_flag_5(), Config::kFlag5);
}

void readMeshOutputs(Config& config, const metadata::MeshInfo& mesh, const metadata::ThreadgroupInfo& threadgroup) {
    config.outputWords = mesh.output_words();
    config.output_count = mesh.output_count();
    config.amplifiedOutputWords = mesh.amplified_output_words();
    config.primitiveBytes = mesh.primitive_bytes();
    config.amplifiedPrimitiveBytes = mesh.amplified_primitive_bytes();
    config.firstMemoryBytes = mesh.first_memory_bytes();
    config.secondMemoryBytes = mesh.second_memory_bytes();
    // The metadata counts this memory in words, but the other memory sizes are in bytes, and
    // MeshStageWords::make() adds them together.
    config.threadgroupMemoryBytes = 4 * threadgroup.memory_words();
    // Mesh programs leave kFlag4 and kFlag5 clear, and only they can set kFlag8 to kFlag10.
    config.flags = flagIf(mesh.writes_point_size(), Config::kWritesPointSize) |
                   flagIf(mesh.output_flag_0(), Config::kFlag0) | flagIf(mesh.output_flag_1(), Config::kFlag1) |
                   flagIf(mesh.output_flag_2(), Config::kFlag2) | flagIf(mesh.output_flag_3(), Config::kFlag3) |
                   flagIf(mesh.output_flag_8(), Config::kFlag8) | flagIf(mesh.output_flag_9(), Config::kFlag9) |
                   flagIf(mesh.output_flag_10(), Config::kFlag10);
}

// The comparison adds 1 to the total if there is a spill buffer: 10 output words and 4 amplified
// ones then give a total of 15.
uint32_t outputSizesWord(const Config& config) {
    using Word = OutputSizesWord;
    return Word::kOutputWords(config.outputWords) | Word::kAmplifiedOutputWords(config.amplifiedOutputWords) |
           Word::kTotalWords(config.outputWords + config.amplifiedOutputWords + (config.spill_buffer_bytes != 0));
}

// Each word takes three counts of 8 bits and leaves its top byte 0. Counts of 4, 2 and 1 become
// 0x00010204.
std::array<uint32_t, 2> varyingWords(const metadata::VaryingCounts& counts) {
    constexpr BitField<0, 8> kLow{};
    constexpr BitField<8, 8> kMiddle{};
    constexpr BitField<16, 8> kHigh{};
    return {kLow(counts.first_low()) | kMiddle(counts.first_middle()) | kHigh(counts.first_high()),
            kLow(counts.second_low()) | kMiddle(counts.second_middle()) | kHigh(counts.second_high())};
}

// The combined value exceeds 255 exactly if at least one count has a bit above the low eight, so
// one comparison covers all six.
bool varyingsFit(const metadata::VaryingCounts* varyings) {
    const metadata::VaryingCounts& counts = orEmpty(varyings);
    return (counts.first_low() | counts.first_middle() | counts.first_high() | counts.second_low() |
            counts.second_middle() | counts.second_high()) <= UINT8_MAX;
}

/// The number of output words must stay below the maximum, as outputSizesWord() adds a word if the program spills
/// registers.
template <class Info>
bool outputsFit(const Info& info) {
    // The sum is made in 64 bits, so two large counts cannot wrap to a small one. As it may be at
    // most 254, each of the two counts fits its own 8-bit field too.
    return uint64_t{info.output_words()} + info.amplified_output_words() < OutputSizesWord::kTotalWords.max &&
           varyingsFit(info.varyings()) && varyingsFit(info.amplified_varyings());
}

bool meshSizesFit(const metadata::MeshInfo& mesh, const metadata::ThreadgroupInfo& threadgroup) {
    // This is the same limit as in MeshStageWords::make(), so the products tested here are the
    // ones packed there.
    const uint64_t primitives = std::min(mesh.max_primitives(), MeshStageWords::kMaxPrimitives);
    // A primitive's size is stored twice: for one primitive in MeshSizeWord, and for all together
    // in MeshStageWords. With 64 bytes and 512 primitives, the 16 words for one fit 8 bits, but
    // the 8192 words for all are one too many for 13 bits.
    const auto primitivesFit = [&](uint64_t bytes) {
        return MeshSizeWord::kPrimitiveWords.fits(wordsOf(bytes)) &&
               MeshStageWords::kPrimitiveWords.fits(wordsOf(bytes * primitives));
    };
    const auto memoryFits = [](uint64_t bytes) {
        return MeshStageWords::kFirstMemory.fits(divideRoundingUp(bytes, MeshStageWords::kMemoryUnit));
    };
    // Threadgroup memory has no field of its own. It shares the first memory field, so the two
    // sizes must fit as a sum.
    return primitivesFit(mesh.primitive_bytes()) && primitivesFit(mesh.amplified_primitive_bytes()) &&
           memoryFits(mesh.first_memory_bytes() + 4 * uint64_t{threadgroup.memory_words()}) &&
           memoryFits(mesh.second_memory_bytes());
}

}  // namespace

bool fitsStageWords(const metadata::ProgramRoot& root, const metadata::LinkerRoot& linker) {
    const metadata::ProgramInfo& program = orEmpty(root.program());
    // The limit for interface registers is strict because InvariantSizes::fromBytes() rounds up to
    // an even number: 4095 words would become 4096, which does not fit 12 bits. Programs without a
    // vertex or mesh part skip the tests for it.
    return wordsOf(program.invariant_spill_bytes()) <= StageProgramWords::kSpillWords.max &&
           wordsOf(program.invariant_ipr_bytes()) < FragmentStateWords::kIprWords.max &&
           (!linker.vertex() || outputsFit(*linker.vertex())) &&
           (!linker.mesh() ||
            (outputsFit(*linker.mesh()) && meshSizesFit(*linker.mesh(), orEmpty(root.threadgroup()))));
}

VsStateConfigGen3::VsStateConfigGen3(const metadata::ProgramRoot& root, const metadata::LinkerRoot& linker,
                                     const metadata::VertexArchRoot& arch) {
    const metadata::ProgramInfo& program = orEmpty(root.program());
    spill_buffer_bytes = program.spill_bytes();
    hasStores = program.has_buffer_stores() || program.has_texture_stores() || program.has_other_stores();
    // If the linker data has both parts, the vertex part wins. With neither, the output sizes and
    // flags stay 0.
    if (linker.vertex()) {
        readVertexOutputs(*this, *linker.vertex(), orEmpty(arch.vertex()));
    } else if (linker.mesh()) {
        readMeshOutputs(*this, *linker.mesh(), orEmpty(root.threadgroup()));
    }
}

uint64_t OutputState::make(const VsStateConfig& config) {
    constexpr uint64_t kCountedBits = 0x7CFBFFFF;
    // kCountedBits leaves out bits 18, 24 and 25, so the output count cannot set them and they
    // depend on the config's flags alone.
    uint64_t state = (kCountedBits & lowBits(config.output_count & 0xFF)) |
                     kPointSize(config.has(Config::kWritesPointSize)) | kFlag24(config.has(Config::kFlag2)) |
                     kFlag25(config.has(Config::kFlag3));
    // These four bits can also come from the output count. Without kFlag9 the config's flags
    // overwrite them, and with it they keep the value from the count.
    if (!config.has(Config::kFlag9)) {
        // Either flag sets bit 19, but only kFlag1 sets bit 20, so kFlag1 alone sets both.
        kFlag19.set(state, config.has(Config::kFlag0 | Config::kFlag1));
        kFlag20.set(state, config.has(Config::kFlag1));
        kFlag26.set(state, config.has(Config::kFlag4));
        kFlag27.set(state, config.has(Config::kFlag5));
    }
    return state | kOutputWords(config.outputWords) | kAmplifiedOutputWords(config.amplifiedOutputWords);
}

// The default header announces both groups of counts, so both are filled even if one pointer is
// null.
VaryingStateRecord VaryingStateRecord::make(const metadata::VaryingCounts* varyings,
                                            const metadata::VaryingCounts* amplified) {
    return {.varyings = varyingWords(orEmpty(varyings)), .amplifiedVaryings = varyingWords(orEmpty(amplified))};
}

// Without rasterisation, both bits of kDiscardsOutput are set. `amplification` and the program
// address stay 0.
VertexShaderWords VertexShaderWords::make(const VsStateConfig& config, InvariantSizes sizes, bool rasterizes,
                                          uint32_t provokingVertexCode) {
    return {
        .header = kHeader,
        .sizes = kIprWords(sizes.iprWords) | kFlag31(config.has(Config::kFlag2 | Config::kFlag3 | Config::kFlag4)),
        .program = StageProgramWords::make(sizes),
        .outputSizes = outputSizesWord(config),
        .control = kProvokingVertex(provokingVertexCode) | kHasStores(config.hasStores) |
                   kDiscardsOutput(rasterizes ? 0 : kDiscardsOutput.max) |
                   kPrimitiveId(config.has(Config::kPrimitiveId)),
    };
}

VertexShaderWordSets makeVertexShaderWordSets(const VsStateConfig& config, InvariantSizes sizes) {
    VertexShaderWordSets sets;
    // The set for a given choice is at 2 * code + rasterizes: index 0 is code 0 without
    // rasterisation, and index 5 is code 2 with it.
    for (uint32_t index = 0; index < sets.size(); ++index) {
        sets[index] = VertexShaderWords::make(config, sizes, index % 2 != 0, index / 2);
    }
    return sets;
}

MeshStageWords MeshStageWords::make(const VsStateConfig& config, InvariantSizes sizes, uint32_t maxPrimitives,
                                    const std::array<uint32_t, 3>& threadgroupSize) {
    // Clamping is safe, as a program with more primitives is refused later, with its pipeline.
    const uint64_t primitives = std::min(maxPrimitives, kMaxPrimitives);
    // Rounding happens once, after the multiplication: 3 primitives of 6 bytes take 18 bytes, so 5
    // words and not 6.
    const uint32_t primitiveWords = kPrimitiveWords(wordsOf(config.primitiveBytes * primitives)) |
                                    kAmplifiedPrimitiveWords(wordsOf(config.amplifiedPrimitiveBytes * primitives));
    // Counts are stored minus one: 100 primitives give 99, and 99 / 16 = 6 for their 7 groups of
    // 16. With no primitives, subtracting would wrap, so the first field is 0 and the group field
    // takes its maximum. The first memory and the threadgroup memory are added before rounding, as
    // in meshSizesFit(): 20 + 8 bytes take 2 units.
    return {
        .outputSizes = outputSizesWord(config),
        .control =
            kAlwaysSet(1) | kPrimitiveId(config.has(Config::kPrimitiveId)) | kHasPrimitiveData(primitiveWords != 0),
        .sizes = kIprWords(sizes.iprWords),
        .program = StageProgramWords::make(sizes),
        .primitives = kMaxPrimitivesLessOne(primitives ? primitives - 1 : 0) |
                      kPrimitiveGroupsLessOne(primitives ? (primitives - 1) / 16 : kPrimitiveGroupsLessOne.max) |
                      kFlag30(config.has(Config::kFlag9)) | kFlag31(config.has(Config::kFlag10)),
        // 0 if the threadgroup is too deep for kThreadsZ. Draws ignore this word and set their own threadgroup size.
        .threads = threadgroupSize[2] <= kThreadsZ.max ? threadsWord(threadgroupSize) : 0,
        .primitiveWords = primitiveWords,
        .memory =
            kFirstMemory((config.firstMemoryBytes + config.threadgroupMemoryBytes + kMemoryUnit - 1) / kMemoryUnit) |
            kSecondMemory((config.secondMemoryBytes + kMemoryUnit - 1) / kMemoryUnit),
    };
}

// These sizes are for one primitive, so they are rounded without the primitive count. The flags
// change order on the way: kFlag0 goes to bit 31 and kFlag1 to bit 30.
uint32_t MeshSizeWord::make(const VsStateConfig& config) {
    return kPrimitiveWords(wordsOf(config.primitiveBytes)) |
           kAmplifiedPrimitiveWords(wordsOf(config.amplifiedPrimitiveBytes)) | kFlag26(config.has(Config::kFlag10)) |
           kFlag29(config.has(Config::kFlag8)) | kFlag30(config.has(Config::kFlag1)) |
           kFlag31(config.has(Config::kFlag0));
}

}  // namespace ZQV
