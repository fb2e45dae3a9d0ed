// Calculates where the state-load program finds the value for each entry of a program's binding tables: in the
// arguments gathered for a draw or dispatch, an argument buffer, a record of an indirect command, or the shader
// constant space.
#pragma once

#include "compiler/remap/zqvs_bind_points.h"
#include "compiler/reply/zqvs_compiler_reply.h"
#include "hardware/shader/zqvs_argument_layout.h"
#include "hardware/shader/zqvs_argument_mask.h"

namespace ZQV {

/// Where the state-load program finds the value of a binding that isn't in an argument buffer.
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
    /// The value of `kWord` for a driver constant that indirect commands don't provide.
    static constexpr uint32_t kNone = kWord.max;
};

struct RemapOptions {
    /// Samplers take three words, to include custom border colours.
    bool extendedSamplers = false;
    /// Indexed by the argument buffer's bind point. Entries may be null.
    std::span<const IndirectArgumentLayout* const> layouts{};
    /// Remaps the bindings in the reply's second metadata section instead of those in the first.
    bool useExtraMetadata = false;
    RemapStyle style = RemapStyle::Direct;
    /// Only for RemapStyle::ExecuteIndirect: a DriverEIOffset for each word of the program's driver constants.
    std::span<const uint32_t> driverOffsets{};
};

struct ProgramBindingRemap {
    struct Range {
        uint32_t first = 0;
        uint32_t end = 0;

        uint32_t size() const { return end - first; }
        bool operator==(const Range&) const = default;
    };

    struct BindingTable {
        std::vector<uint32_t> firstWords, secondWords;
        std::vector<uint16_t> firstHalves, secondHalves;
    };
    struct GatherEntry {
        uint16_t descriptor;
        uint16_t value;
    };

    ProgramBindingRemap() = default;
    ProgramBindingRemap(const ZQKDeserializedReply& reply, ProgramType type, const RemapOptions& options = {});

    /// Whether the program can run from an indirect command buffer, which binds no textures and no samplers.
    static bool isShaderExecuteIndirectCompatible(const ZQKDeserializedReply& reply, bool compute);

    // A BindingWord for each 8-byte entry of the program's texture, sampler and buffer tables, and for each 4-byte
    // driver constant.
    std::vector<uint32_t> textureWords;
    std::vector<uint32_t> samplerWords;
    std::vector<uint32_t> bufferWords;
    std::vector<uint32_t> driverConstantWords;
    /// Parallel to `textureWords`: whether the word is for a writable descriptor.
    std::vector<bool> writableTextureWords;

    // The 8-byte entries of the program's binding tables whose values are not in argument buffers.
    Range textureRange;
    Range samplerRange;
    Range bufferRange;

    // The texture and sampler slots that the program indexes at run time. Each draw or dispatch copies their
    // descriptors into its arguments, in entries of 8 bytes.
    ArgumentMask gatheredTextures;  ///< Includes `gatheredWriteTextures`.
    ArgumentMask gatheredWriteTextures;
    ArgumentMask gatheredSamplers;
    uint32_t gatheredTextureEntries = 0;
    uint32_t gatheredSamplerEntries = 0;
    uint32_t constantSamplerEntries = 0;
    /// Whether the program reads textures by an index that it calculates. False if it only writes to them.
    bool usesIndirectArguments = false;

    bool extendedSamplers = false;
    bool intersection = false;
    bool usesGlobalBindingTable = false;

    // These members always keep their defaults. The driver supports the bindings that they describe, but no compiler's
    // reply has any.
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
