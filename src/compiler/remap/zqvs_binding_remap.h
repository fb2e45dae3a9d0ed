// For every entry of a compiled program's binding tables, where the state loader finds its value: in the arguments
// that the encoder gathers, in an argument buffer, in a record of an indirect command, or in the shader constant space.
#pragma once

#include "compiler/remap/zqvs_bind_points.h"
#include "compiler/reply/zqvs_compiler_reply.h"
#include "hardware/shader/zqvs_argument_layout.h"
#include "hardware/shader/zqvs_argument_mask.h"

namespace ZQV {

/// The class of a remapped word (a BindingWord) that does not lie in an argument buffer.
enum class RemapClass : uint32_t {
    Gathered = 0,
    CommandBuffers = 2,
    PerCommand = 3,
    Constant = 4,
    PerPipeline = 5,
    Inherited = 6,
    ConstantsSelfAddress = 8,
    ConstantSpace = 9,
    ThreadgroupOffsets = 10,
    AttributeStrides = 11,
    GlobalBindings = 12,
};

enum class RemapStyle : uint32_t { Direct, ExecuteIndirect, Intersection };

/// Where an indirectly executed command keeps one word of a program's driver constants.
struct DriverEIOffset {
    enum class Record : uint32_t { Inherited, PerCommand, ThreadgroupOffsets, AttributeStrides };
    static constexpr BitField<0, 30> kWord{};
    static constexpr BitField<30, 2> kRecord{};
    /// In `kWord`: nowhere.
    static constexpr uint32_t kNone = kWord.max;
};

struct RemapOptions {
    /// A sampler takes three words, as it does with custom border colours.
    bool extendedSamplers = false;
    /// By the bind point of the argument buffer. An entry may be null.
    std::span<const IndirectArgumentLayout* const> layouts{};
    /// Reads the bindings from the reply's extra metadata section.
    bool useExtraMetadata = false;
    RemapStyle style = RemapStyle::Direct;
    /// For `ExecuteIndirect`: a DriverEIOffset for every word of the driver constants.
    std::span<const uint32_t> driverOffsets{};
};

struct ProgramBindingRemap {
    struct Range {
        uint32_t first = 0;
        uint32_t end = 0;

        uint32_t size() const { return end - first; }
        bool operator==(const Range&) const = default;
    };

    /// Four lists that would go into the program's data, in front of its constant samplers.
    struct BindingTable {
        std::vector<uint32_t> firstWords, secondWords;
        std::vector<uint16_t> firstHalves, secondHalves;
    };
    struct GatherEntry {
        uint16_t descriptor;
        uint16_t value;
    };

    /// A program without bindings.
    ProgramBindingRemap() = default;
    ProgramBindingRemap(const ZQKDeserializedReply& reply, ProgramType type, const RemapOptions& options = {});

    /// Whether the program can run from an indirect command buffer, which binds no textures and no samplers.
    static bool isShaderExecuteIndirectCompatible(const ZQKDeserializedReply& reply, bool compute);

    // A remapped word for each entry of a table: 8 bytes, or 4 of the driver constants.
    std::vector<uint32_t> textureWords;
    std::vector<uint32_t> samplerWords;
    std::vector<uint32_t> bufferWords;
    std::vector<uint32_t> driverConstantWords;
    /// Beside `textureWords`: the word belongs to a texture's writable descriptor.
    std::vector<bool> writableTextureWords;

    // The 8-byte entries that do not lie in argument buffers.
    Range textureRange;
    Range samplerRange;
    Range bufferRange;

    // Slots that the program indexes at run time, and their 8-byte entries in the gathered arguments.
    ArgumentMask gatheredTextures;  ///< Those of `gatheredWriteTextures` too.
    ArgumentMask gatheredWriteTextures;
    ArgumentMask gatheredSamplers;
    uint32_t gatheredTextureEntries = 0;
    uint32_t gatheredSamplerEntries = 0;
    uint32_t constantSamplerEntries = 0;
    /// The program reads the readable descriptors of `gatheredTextures`.
    bool usesIndirectArguments = false;

    bool extendedSamplers = false;
    bool intersection = false;
    bool usesGlobalBindingTable = false;

    // The state-load state honours the rest, but no reply fills it.
    std::optional<BindingTable> bindingTable;
    std::vector<GatherEntry> firstGatherList, secondGatherList;
    ArgumentMask extraDirectBuffers;
    ArgumentMask extraLoadedBuffers;
    bool texturesElsewhere = false;
    bool samplersElsewhere = false;
    bool buffersElsewhere = false;

private:
    void readGatheredSlots(const metadata::LinkerInfo& linker);
    void remapTextures(const metadata::ProgramInfo& program, std::span<const IndirectArgumentLayout* const> layouts);
    void remapSamplers(const metadata::ProgramInfo& program);
    void remapBuffers(const metadata::ProgramInfo& program, ProgramType type, RemapStyle style);
    void remapIndirectConstants(const metadata::ProgramInfo& program, ProgramType type,
                                std::span<const uint32_t> offsets);
};

}  // namespace ZQV
