// Where each kind of program finds its arguments in its encoder's tables, and which bind points the driver manages.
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
    DeferredAttributes = 20,  ///< Loads the compiler's deferred attributes into registers, but starts no shader.
};

/// Whether a driver constant's place is a DriverArgumentOffset or, for indirect execution, a DriverEIOffset.
enum class ConstantMapping { Direct, ExecuteIndirect };

/// Where an encoder's tables hold a driver constant: `count` words, `step` apart, from `first + slotFactor * slot`.
struct DriverConstant {
    /// A value of `count` that stands for two words for each sample.
    static constexpr uint32_t kPerSample = ~0u;

    ConstantKind kind;
    /// The render-state value, if any, on which the constant depends. If the value changes, the next draw loads the
    /// constant again.
    std::optional<RenderStateValue> changedBy;
    uint32_t first;  ///< The DriverArgumentOffset of the first word.
    uint32_t count = 1;
    uint32_t slotFactor = 0;
    uint32_t step = 1;
    /// The constant's slot says what the constant describes, such as a texture or an attachment. If true, the slot is a
    /// BindingWord, which can also refer to a member of an argument buffer. If false, the slot is a plain index.
    bool slotIsBindingWord = false;
    /// Replaces the offset in `first` for indirect execution.
    std::optional<uint32_t> indirectFirst{};
    /// The first word's offset for a slot to which `first` and `slotFactor` don't apply. Nothing for all other slots.
    std::optional<uint32_t> (*special)(uint32_t slot, ConstantMapping mapping) = nullptr;
};

struct ProgramRow {
    static constexpr uint32_t kNoBindPoint = ~0u;

    /// The bind points to which the driver binds parts of the argument block.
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

    /// The buffers, such as the device's texture tables, that a program needs for textures in argument buffers.
    uint64_t impliedByTextures = 0;
    uint64_t impliedBySamplers = 0;
    BlockBindPoints blockBindPoints{};
    LinkTableSlots linkTables{};

    /// The DriverArgumentOffset of the first of a texture's four 64-bit words.
    uint32_t (*textureEntry)(uint32_t slot, bool writable);
    /// The DriverArgumentOffsets of a sampler and of the two words of its border colour.
    std::array<uint32_t, 3> (*samplerEntries)(uint32_t slot);
    /// The DriverArgumentOffset of a buffer's address.
    uint32_t (*bufferEntry)(uint32_t slot);

    /// The program's driver constants. They take precedence over `sharedConstants`.
    std::span<const DriverConstant> constants{};
    std::span<const DriverConstant> sharedConstants{};
    /// Whether the program has a single driver constant, which findConstant() then returns for every kind.
    bool mapsOnlyFirstConstant = false;
    bool isEndOfTile = false;

    /// The program's bits in RenderDirtyBits::renderStateBits.
    std::optional<StageDirtyBits> dirtyBits{};
    /// Whether the first draw after binding the program always loads its registers, even if it has no arguments.
    bool alwaysReloads = false;

    /// Whether the driver binds textures or samplers of the argument block to this bind point. Encoders never mark such
    /// a bind point as changed.
    constexpr bool isUntracked(uint32_t bindPoint) const {
        return bindPoint == blockBindPoints.textures || bindPoint == blockBindPoints.writableTextures ||
               bindPoint == blockBindPoints.samplers;
    }

    ProgramType remapType() const;

    const DriverConstant* findConstant(ConstantKind kind) const;

    /// Writes the offsets of a driver constant's words to `words`, from `index` on. Does nothing if the program lacks
    /// the constant.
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
