// The words that start a render stage's program, prepared once for each variant. A draw adds addresses.
#pragma once

#include "support/zqvs_bits.h"

#include <array>

namespace ZQV {

namespace metadata {
struct LinkerRoot;
struct ProgramRoot;
struct VaryingCounts;
struct VertexArchRoot;
}  // namespace metadata

/// How much spill memory and how many interface registers (IPR) a program needs to compute its constants, which are the
/// same for all threads. In 32-bit words.
struct InvariantSizes {
    uint32_t spillWords = 0;
    uint32_t iprWords = 0;  ///< Always even, as interface registers come in pairs.

    static constexpr InvariantSizes fromBytes(uint32_t spillBytes, uint32_t iprBytes) {
        return {(spillBytes + 3) / 4, ((iprBytes + 3) / 4 + 1) & ~1u};
    }
};

/// The two words with which every stage refers to its state-load program.
struct StageProgramWords {
    static constexpr BitField<3, 18> kSpillWords{};
    static constexpr BitField<22, 10> kAddressHigh{};

    uint32_t countAndAddressHigh = 0;
    uint32_t addressDiv64 = 0;

    static constexpr StageProgramWords make(InvariantSizes sizes) { return {kSpillWords(sizes.spillWords), 0}; }

    [[nodiscard]] constexpr StageProgramWords withAddress(GpuAddress program) const {
        return {kAddressHigh.with(countAndAddressHigh, program >> 38), static_cast<uint32_t>(program >> 6)};
    }
    constexpr GpuAddress address() const {
        return GpuAddress{kAddressHigh.get(countAndAddressHigh)} << 38 | GpuAddress{addressDiv64} << 6;
    }
};

/// Whether a program's output and memory sizes in the shader compiler's reply fit their fields in the hardware words.
bool fitsStageWords(const metadata::ProgramRoot& program, const metadata::LinkerRoot& linker);

/// The control-stream word that makes the GPU read a state record.
struct StateRecordPointer {
    static constexpr BitField<0, 8> kAddressHigh{};
    static constexpr BitField<8, 8> kWordCount{};
    static constexpr BitField<34, 30> kAddressDiv4{};

    static constexpr uint64_t make(GpuAddress record, size_t recordBytes) {
        return kAddressHigh(record >> 32) | kWordCount(recordBytes / 4) | kAddressDiv4.low(record >> 2);
    }
    static constexpr GpuAddress address(uint64_t word) {
        return GpuAddress{kAddressHigh.get(word)} << 32 | GpuAddress{kAddressDiv4.get(word)} << 2;
    }
};

/// The first word of every state record. Its fields say which words follow, and have the same order as these words.
struct StateRecordHeader {
    static constexpr BitField<2> PresFrgFaceCtlF{};
    static constexpr BitField<3> PresFrgFaceCtlFPso{};
    static constexpr BitField<4> PresFrgFaceStencilF{};
    static constexpr BitField<5> PresFrgFaceCtlB{};
    static constexpr BitField<6> PresFrgFaceCtlBPso{};
    static constexpr BitField<7> PresFrgFaceStencilB{};
    static constexpr BitField<8> PresFrgDbsc{};
    static constexpr BitField<10> PresRegionClip{};
    static constexpr BitField<11> PresViewport{};
    static constexpr BitField<12, 4> ViewportCount{};  ///< Stored minus one.
    static constexpr BitField<16> PresWclamp{};
    static constexpr BitField<17> PresOutselects{};
    static constexpr BitField<18> PresVaryingWords{};
    static constexpr BitField<19> PresMsPrimOutput{};
    static constexpr BitField<20> PresFrgUscOptEsl{};
    static constexpr BitField<21> PresPppctrl{};
    static constexpr BitField<22> PresPppctrlPso{};
    static constexpr BitField<23> PresFrgShaderWords{};
    static constexpr BitField<24> PresFrgVisQueryTagFlush{};
    static constexpr BitField<25> PresFrgVisQueryTagFlushPso{};
    static constexpr BitField<26> PresVsAmplifyCtrl{};
    static constexpr BitField<27> PresVsOutputSize{};
    static constexpr BitField<28> PresAmplifyVaryingWords{};
};

/// What the hardware words of a vertex or mesh program are made from: sizes of its outputs and memory, and flags.
struct VsStateConfigGen3 {
    /// The numbered flags are only copied into hardware words. Their meaning is unknown.
    enum Flag : uint32_t {
        kFlag0 = 1 << 0,
        kFlag1 = 1 << 1,
        kFlag2 = 1 << 2,
        kFlag3 = 1 << 3,
        kFlag4 = 1 << 4,
        kFlag5 = 1 << 5,
        kPrimitiveId = 1 << 6,  ///< Set if the fragment program reads the primitive ID.
        kWritesPointSize = 1 << 7,
        kFlag8 = 1 << 8,
        kFlag9 = 1 << 9,
        kFlag10 = 1 << 10,
    };

    uint32_t spill_buffer_bytes = 0;
    bool hasStores = false;
    uint32_t outputWords = 0;
    uint32_t output_count = 0;
    uint32_t amplifiedOutputWords = 0;
    uint32_t primitiveBytes = 0;
    uint32_t amplifiedPrimitiveBytes = 0;
    uint32_t firstMemoryBytes = 0;
    uint32_t secondMemoryBytes = 0;
    uint32_t threadgroupMemoryBytes = 0;
    uint32_t flags = 0;

    VsStateConfigGen3() = default;
    VsStateConfigGen3(const metadata::ProgramRoot& program, const metadata::LinkerRoot& linker,
                      const metadata::VertexArchRoot& arch);
    template <class Reply>
        requires requires(const Reply& reply) { reply.programRoot(); }
    explicit VsStateConfigGen3(const Reply& reply)
        : VsStateConfigGen3(reply.programRoot(), reply.linkerRoot(), reply.vertexArchRoot()) {}

    constexpr bool has(uint32_t anyOfFlags) const { return (flags & anyOfFlags) != 0; }
    constexpr void setPrimitiveId(bool needed) { flags = needed ? flags | kPrimitiveId : flags & ~kPrimitiveId; }
};
using VsStateConfig = VsStateConfigGen3;

/// 64 bits: the low half says which outputs a vertex or mesh program has, and the high half how large they are.
struct OutputState {
    static constexpr BitField<18> kPointSize{};
    static constexpr BitField<19> kFlag19{};
    static constexpr BitField<20> kFlag20{};
    static constexpr BitField<24> kFlag24{};
    static constexpr BitField<25> kFlag25{};
    static constexpr BitField<26> kFlag26{};
    static constexpr BitField<27> kFlag27{};
    static constexpr BitField<32, 8> kOutputWords{};
    static constexpr BitField<48, 8> kAmplifiedOutputWords{};
    /// The bits of VertexOutputRecord::outputs that depend on the vertex or mesh program, not on the fragment program.
    static constexpr uint32_t kGeometryBits = 0x0F1C00FF;

    static uint64_t make(const VsStateConfig& config);
};

/// The state record with the varying counts of a vertex or mesh program.
struct VaryingStateRecord {
    uint32_t header = StateRecordHeader::PresVaryingWords(1) | StateRecordHeader::PresAmplifyVaryingWords(1);
    std::array<uint32_t, 2> varyings{};
    std::array<uint32_t, 2> amplifiedVaryings{};

    /// Null stands for counts of 0.
    static VaryingStateRecord make(const metadata::VaryingCounts* varyings, const metadata::VaryingCounts* amplified);
};
static_assert(sizeof(VaryingStateRecord) == 20);

struct OutputSizesWord {
    static constexpr BitField<0, 8> kOutputWords{};
    static constexpr BitField<8, 8> kTotalWords{};
    static constexpr BitField<16, 8> kAmplifiedOutputWords{};
};

struct VertexShaderWords {
    static constexpr uint32_t kHeader = 0x4000002E;
    static constexpr BitField<8, 12> kIprWords{};
    static constexpr BitField<31> kFlag31{};

    /// Fields of `control`.
    static constexpr BitField<0, 2> kProvokingVertex{};
    static constexpr BitField<2> kHasStores{};
    static constexpr BitField<4, 2> kDiscardsOutput{};
    static constexpr BitField<6> kPrimitiveId{};

    uint32_t header = 0;
    uint32_t sizes = 0;
    StageProgramWords program;
    uint32_t outputSizes = 0;
    uint32_t control = 0;
    uint32_t amplification = 0;

    static VertexShaderWords make(const VsStateConfig& config, InvariantSizes sizes, bool rasterizes,
                                  uint32_t provokingVertexCode = 0);
};
static_assert(sizeof(VertexShaderWords) == 28 && offsetof(VertexShaderWords, outputSizes) == 16);

/// A vertex program's words. For each choice of the provoking vertex, there is a set without rasterisation, followed by
/// one with rasterisation.
using VertexShaderWordSets = std::array<VertexShaderWords, 6>;
VertexShaderWordSets makeVertexShaderWordSets(const VsStateConfig& config, InvariantSizes sizes);

struct ObjectStageWords {
    static constexpr BitField<0, 12> kIprWords{};
    static constexpr BitField<16> kStageFlag{};

    uint32_t sizes = 0;
    StageProgramWords program;
    uint32_t payload = 0;

    static constexpr ObjectStageWords make(InvariantSizes sizes, bool stageFlag) {
        return {kIprWords(sizes.iprWords), StageProgramWords::make(sizes), kStageFlag(stageFlag)};
    }
};
static_assert(sizeof(ObjectStageWords) == 16);

struct MeshStageWords {
    /// Fields of `control`.
    static constexpr BitField<4> kAlwaysSet{};
    static constexpr BitField<6> kPrimitiveId{};
    static constexpr BitField<7> kHasPrimitiveData{};
    /// A field of `sizes`.
    static constexpr BitField<16, 12> kIprWords{};
    /// Fields of `primitives`.
    static constexpr BitField<0, 9> kMaxPrimitivesLessOne{};
    static constexpr uint32_t kMaxPrimitives = kMaxPrimitivesLessOne.max + 1;
    static constexpr BitField<16, 5> kPrimitiveGroupsLessOne{};
    static constexpr BitField<30> kFlag30{};
    static constexpr BitField<31> kFlag31{};
    /// Fields of `threads`.
    static constexpr BitField<0, 11> kThreadsX{};
    static constexpr BitField<11, 11> kThreadsY{};
    static constexpr BitField<22, 10> kThreadsZ{};
    /// Fields of the member `primitiveWords`: the size of the outputs for all primitives together, in 32-bit words.
    static constexpr BitField<0, 13> kPrimitiveWords{};
    static constexpr BitField<16, 13> kAmplifiedPrimitiveWords{};
    /// Fields of `memory`: two sizes in units of kMemoryUnit bytes.
    static constexpr uint32_t kMemoryUnit = 16;
    static constexpr BitField<0, 14> kFirstMemory{};
    static constexpr BitField<14, 14> kSecondMemory{};

    uint32_t outputSizes = 0;
    uint32_t control = 0;
    uint32_t sizes = 0;
    StageProgramWords program;
    uint32_t primitives = 0;
    uint32_t threads = 0;
    uint32_t primitiveWords = 0;
    uint32_t memory = 0;

    static constexpr uint32_t threadsWord(const std::array<uint32_t, 3>& size) {
        return kThreadsX(size[0]) | kThreadsY(size[1]) | kThreadsZ(size[2]);
    }
    static MeshStageWords make(const VsStateConfig& config, InvariantSizes sizes, uint32_t maxPrimitives,
                               const std::array<uint32_t, 3>& threadgroupSize);
};
static_assert(sizeof(MeshStageWords) == 36 && offsetof(MeshStageWords, primitives) == 20);

/// The hardware word with the size of a mesh program's outputs for each primitive.
struct MeshSizeWord {
    static constexpr BitField<0, 8> kPrimitiveWords{};
    static constexpr BitField<10, 8> kAmplifiedPrimitiveWords{};
    static constexpr BitField<26> kFlag26{};
    static constexpr BitField<29> kFlag29{};
    static constexpr BitField<30> kFlag30{};
    static constexpr BitField<31> kFlag31{};

    static uint32_t make(const VsStateConfig& config);
};

/// The state record that starts a fragment program.
struct FragmentStateWords {
    static constexpr uint32_t kHeader = StateRecordHeader::PresFrgShaderWords(1);
    /// Three fields of `varyingCounts`, then one each of `varyingAddress`, `sizes` and `launchFlags`.
    static constexpr BitField<0, 16> kVaryingAddressHigh{};
    static constexpr BitField<16, 7> kLeadingCount{};
    static constexpr BitField<24, 7> kTrailingCount{};
    static constexpr BitField<2, 30> kVaryingAddressDiv4{};
    static constexpr BitField<0, 12> kIprWords{};
    static constexpr BitField<0, 4> kLaunchFlags{};  ///< The low bits of the compiler's `launch_flags` for the program.

    uint32_t header = 0;
    uint32_t varyingCounts = 0;
    uint32_t varyingAddress = 0;
    uint32_t sizes = 0;
    StageProgramWords program;
    uint32_t launchFlags = 0;

    /// `firstVaryings` and `secondVaryings` are the entry counts of the program's two varying tables. In memory, the
    /// second table comes before the first. So kLeadingCount is the second table's count or, if that is 0, the first's.
    static constexpr FragmentStateWords make(InvariantSizes sizes, uint32_t launchFlags, uint32_t firstVaryings = 0,
                                             uint32_t secondVaryings = 0) {
        const uint32_t counts = secondVaryings ? kLeadingCount(secondVaryings) | kTrailingCount(firstVaryings)
                                               : kLeadingCount(firstVaryings);
        return {kHeader,
                counts,
                0,
                kIprWords(sizes.iprWords),
                StageProgramWords::make(sizes),
                kLaunchFlags.low(launchFlags)};
    }

    [[nodiscard]] constexpr FragmentStateWords withAddresses(GpuAddress varyingTable, GpuAddress stateLoad) const {
        FragmentStateWords words = *this;
        kVaryingAddressHigh.set(words.varyingCounts, varyingTable >> 32);
        words.varyingAddress = kVaryingAddressDiv4.low(varyingTable >> 2);
        words.program = program.withAddress(stateLoad);
        return words;
    }
};
static_assert(sizeof(FragmentStateWords) == 28 && offsetof(FragmentStateWords, program) == 16);

/// The two words with which a render command refers to its background or end-of-tile program.
struct TileProgramWords {
    static constexpr BitField<3, 18> kSpillWords{};
    static constexpr BitField<24, 12> kIprWords{};
    static constexpr BitField<47, 17> kPassControlMask{};
    static constexpr BitField<6, 42> kAddressDiv64{};

    uint64_t control = 0;
    uint64_t program = 0;

    static constexpr TileProgramWords make(InvariantSizes sizes) {
        return {kSpillWords(sizes.spillWords) | kIprWords(sizes.iprWords), 0};
    }
    [[nodiscard]] constexpr TileProgramWords with(GpuAddress stateLoad, uint32_t passControlMask = 0) const {
        return {kPassControlMask.with(control, passControlMask), kAddressDiv64.with(program, stateLoad >> 6)};
    }
};
static_assert(sizeof(TileProgramWords) == 16);

}  // namespace ZQV
