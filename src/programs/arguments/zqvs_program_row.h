// What distinguishes one kind of program from another, as data: where its bindings and driver constants lie in the
// tables that its encoder fills, and which bind points the driver manages for it.
#pragma once

#include "bindings/zqvs_argument_assembly.h"
#include "compiler/remap/zqvs_bind_points.h"
#include "hardware/shader/zqvs_argument_mask.h"
#include "hardware/shader/zqvs_buffer_slots.h"
#include "hardware/shader/zqvs_program_bindings.h"
#include "hardware/shader/zqvs_shader_limits.h"

namespace ZQV {

enum class ProgramVariantType : uint32_t {
    Vertex = 0,
    Fragment = 1,
    TileDispatchVertex = 2,
    Object = 4,
    Mesh = 6,
    Compute = 8,
    Background = 9,
    EndOfTile = 10,
    Intersection = 12,
    BlitVertex = 13,
    BlitFragment = 14,
    BlitCompute = 15,
    BlitFastClearVertex = 16,
    ClearVisibilityVertex = 17,
    PassthroughVertex = 18,
    DummyFeedbackFragment = 19,
    DeferredAttributes = 20,  ///< Only loads registers: its state-load program doesn't start a shader.
};

/// Direct programs take a driver constant from a gather entry; those of indirect execution from a DriverEIOffset.
enum class ConstantMapping { Direct, ExecuteIndirect };

/// The words of one kind of driver constant: `count` of them, `step` apart, from `first + slotFactor * slot`.
struct DriverConstant {
    /// A value of `count` that stands for two words for each sample.
    static constexpr uint32_t kPerSample = ~0u;

    ConstantKind kind;
    /// The render-state value on which the words depend. When a setter changes it, the next draw loads the words again.
    /// None for words that only change with a binding, a pass, a program or a dispatch.
    std::optional<RenderStateValue> changedBy;
    uint32_t first;  ///< The gather entry of the first word.
    uint32_t count = 1;
    uint32_t slotFactor = 0;
    uint32_t step = 1;
    /// The slot is a binding word, of which only the index counts.
    bool slotIsBindingWord = false;
    /// The first word for indirect execution, if it is not the offset in `first`.
    std::optional<uint32_t> indirectFirst{};
    /// Returns the word for a slot to which `first` and `slotFactor` don't apply, and nothing for other slots.
    std::optional<uint32_t> (*special)(uint32_t slot, ConstantMapping mapping) = nullptr;
};

struct ProgramRow {
    static constexpr uint32_t kNoBindPoint = ~0u;

    /// The bind points at which the driver binds parts of the argument block itself.
    struct BlockBindPoints {
        uint32_t textures = kNoBindPoint;
        uint32_t writableTextures = kNoBindPoint;
        uint32_t samplers = kNoBindPoint;
        uint32_t globalBindings = kNoBindPoint;
    };
    /// The bind points of the tables that a pipeline makes for its linked code.
    struct LinkTableSlots {
        uint32_t globalOffsets = kNoBindPoint;
        uint32_t constructors = kNoBindPoint;
        uint32_t scsConfig = kNoBindPoint;
    };

    ProgramVariantType type;
    SectionSizes sectionSizes;

    /// Masks of the buffers that a program also uses if it uses a texture, or a sampler, inside an argument buffer.
    uint64_t impliedByTextures = 0;
    uint64_t impliedBySamplers = 0;
    BlockBindPoints blockBindPoints{};
    LinkTableSlots linkTables{};

    /// The first of a texture's four entries.
    uint32_t (*textureEntry)(uint32_t slot, bool writable);
    /// A sampler's entry, and the two of its border colour.
    std::array<uint32_t, 3> (*samplerEntries)(uint32_t slot);
    /// A buffer's entry, which also names the buffer in state-load programs.
    uint32_t (*bufferEntry)(uint32_t slot);

    /// The program's driver constants. The first one of a kind counts, and `constants` is searched before
    /// `sharedConstants`.
    std::span<const DriverConstant> constants{};
    std::span<const DriverConstant> sharedConstants{};
    /// The program has one driver constant, and its kind is not examined.
    bool mapsOnlyFirstConstant = false;
    /// An end-of-tile program has a layout of its own, places only its code and constants, and has no samplers.
    bool isEndOfTile = false;

    /// The stage's dirty bits, if each variant records which of them a change of its arguments sets.
    std::optional<StageDirtyBits> dirtyBits{};
    /// Whether every variant records the stage's state-load bits, whatever arguments it uses.
    bool alwaysReloads = false;

    /// Whether the driver binds the buffer itself, so that no encoder marks it as changed.
    constexpr bool isUntracked(uint32_t bindPoint) const {
        return bindPoint == blockBindPoints.textures || bindPoint == blockBindPoints.writableTextures ||
               bindPoint == blockBindPoints.samplers;
    }

    /// The kind of program, as a binding remap tells them apart.
    ProgramType remapType() const;

    const DriverConstant* findConstant(ConstantKind kind) const;

    /// Writes a driver constant's words from `index` on, as far as `words` reaches. A kind that the program does not
    /// know, and a texture or sampler inside an argument buffer, write nothing.
    void offsetForConstantType(std::span<uint32_t> words, uint32_t index, ConstantKind kind, uint32_t slot,
                               ConstantMapping mapping = ConstantMapping::Direct, uint32_t sampleCount = 1) const;
};

extern const ProgramRow kVertexRow;
extern const ProgramRow kObjectRow;
extern const ProgramRow kMeshRow;
extern const ProgramRow kFragmentRow;
extern const ProgramRow kTileRow;
extern const ProgramRow kComputeRow;
extern const ProgramRow kIntersectionRow;
extern const ProgramRow kBackgroundObjectRow;
extern const ProgramRow kBlitFragmentRow;
extern const ProgramRow kBlitVertexRow;
extern const ProgramRow kBlitComputeRow;
extern const ProgramRow kBlitFastClearVertexRow;
extern const ProgramRow kPassthroughVertexRow;
extern const ProgramRow kClearVisibilityRow;
extern const ProgramRow kDummyFeedbackFragmentRow;
extern const ProgramRow kTileDispatchVertexRow;
extern const ProgramRow kEndOfTileRow;
extern const ProgramRow kSoftwareEndOfTileRow;

}  // namespace ZQV
