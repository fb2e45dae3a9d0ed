// The variants of the programs with which the driver itself draws: loading and storing tiles, blits, clears, and the
// vertex stage of tile dispatches. They never change after construction, so any thread may read them.
#pragma once

#include "compiler/keys/zqvs_driver_keys.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "programs/variants/zqvs_fragment_variants.h"

namespace ZQV {

class DriverVertexProgramVariant : public DriverProgramVariant {
public:
    VertexShaderWords vertex_state_words;
    uint64_t output_state;
    SpillParamsVertex spill_params;

protected:
    /// Whether the program's output is rasterised. A program whose output is discarded only stores to memory.
    enum class Output { Discarded, Rasterized };
    enum class Varyings { None, FromReply };

    DriverVertexProgramVariant(const ProgramRow& row, Device& device, const ZQKDeserializedReply& reply, Output output,
                               Varyings varyings);
};

class BlitVertexProgramVariant final : public DriverVertexProgramVariant {
public:
    BlitVertexProgramVariant(Device& device, const ZQKDeserializedReply& reply)
        : DriverVertexProgramVariant(kBlitVertexRow, device, reply, Output::Discarded, Varyings::FromReply) {}
};

class BlitVertexFastClearProgramVariant final : public DriverVertexProgramVariant {
public:
    BlitVertexFastClearProgramVariant(Device& device, const ZQKDeserializedReply& reply)
        : DriverVertexProgramVariant(kBlitFastClearVertexRow, device, reply, Output::Discarded, Varyings::None) {}
};

class PassthroughVertexProgramVariant final : public DriverVertexProgramVariant {
public:
    PassthroughVertexProgramVariant(Device& device, const ZQKDeserializedReply& reply)
        : DriverVertexProgramVariant(kPassthroughVertexRow, device, reply, Output::Rasterized, Varyings::FromReply) {}
};

/// Assumed: the program's words must say that its output is discarded.
class ClearVisibilityVertexProgramVariant final : public DriverVertexProgramVariant {
public:
    ClearVisibilityVertexProgramVariant(Device& device, const ZQKDeserializedReply& reply)
        : DriverVertexProgramVariant(kClearVisibilityRow, device, reply, Output::Discarded, Varyings::None) {}
};

class TileDispatchVertexProgramVariant final : public DriverVertexProgramVariant {
public:
    TileDispatchVertexProgramVariant(Device& device, const ZQKDeserializedReply& reply)
        : DriverVertexProgramVariant(kTileDispatchVertexRow, device, reply, Output::Rasterized, Varyings::None) {}
};

class BlitFragmentProgramVariant final : public DriverProgramVariant {
public:
    /// Not used. The low half is a FragmentInputWord, the high half the second word of a VertexOutputRecord.
    static constexpr uint64_t pass_constant_word = 0x40000010000;

    BlitFragmentProgramVariant(Device& device, const ZQKDeserializedReply& reply, const BlitFragmentProgramKey& key);

    /// Includes the address of the varying table.
    FragmentStateWords state_words;
    SpillParamsFragment spill_params;
    uint64_t pass_word = 0;  ///< FragmentControlBits.
};

/// An empty program. RenderPassContext::emitStallBlock() draws with it to make the GPU stall.
class DummyFeedbackFragmentProgramVariant final : public DriverProgramVariant {
public:
    static constexpr uint64_t isp_control_bits = FragmentControlBits::kPasstype(PassType::TranslucentFeedback);
    static constexpr uint32_t fragment_input_word = FragmentInputWord::kHasInputs(1);

    DummyFeedbackFragmentProgramVariant(Device& device, const ZQKDeserializedReply& reply);

    FragmentStateWords state_words;
};

/// Loads a tile at the start of a pass.
class BackgroundObjectProgramVariant final : public DriverProgramVariant {
public:
    BackgroundObjectProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                   const BackgroundObjectProgramKey& key);

    /// What a render command needs to run the program. `passKey` describes the pass, and only matters to uber variants.
    TileProgramWords calculateBackgroundObjectBits(GpuAddress stateLoad, PassControlMaskType type,
                                                   const BackgroundObjectProgramKey& passKey) const;

    TileProgramWords program_words;
    std::array<uint32_t, 3> passControlMasks;  ///< Which components the program writes, by PassControlMaskType.
    bool is_uber_variant;
    /// The program that loads the tile again after a partial render. Null until a pass has looked it up.
    mutable std::atomic<const BackgroundObjectProgramVariant*> reloadVariant = nullptr;
};

/// Stores a finished tile. All of its arguments come from the driver's table (see ArgumentSections::driverOnly()).
class EndOfTileProgramVariant final : public DriverProgramVariant {
public:
    EndOfTileProgramVariant(Device& device, const ZQKDeserializedReply& reply, const EndOfTileProgramKey& key);

    TileProgramWords program_words;
    bool is_uber;
    /// The program that stores tiles in partial renders, if it isn't this one. Null until a pass has looked it up.
    mutable std::atomic<const EndOfTileProgramVariant*> secondVariant = nullptr;
};

/// A tile program that stores the attachments which an EndOfTileProgramVariant can't.
class SWEndOfTileProgramVariant final : public DriverProgramVariant, public FragmentStageState {
public:
    static constexpr uint32_t max_total_threads_per_threadgroup = kMaxThreadsPerThreadgroup;

    SWEndOfTileProgramVariant(Device& device, const ZQKDeserializedReply& reply, const EndOfTileProgramKey& key);

    uint16_t storeMask;
    uint16_t undecidedMask;
};

}  // namespace ZQV
