// Places the state-load programs of a render pass with their arguments: those that load and store its tiles, and
// those of each draw. Draws reserve first and then emit without checks; the rest reserves for itself. Whatever returns
// false has written nothing more, because the resource list refused a fresh buffer.
#pragma once

#include "hardware/raster/zqvs_ppp_records.h"
#include "programs/profiling/zqvs_programs_tracker.h"
#include "programs/variants/zqvs_driver_variants.h"
#include "programs/variants/zqvs_geometry_variants.h"
#include "render/pass/zqvs_framebuffer.h"
#include "render/pass/zqvs_render_dirty_bits.h"
#include "submission/zqvs_data_buffer_allocator.h"

namespace ZQV {

/// Where a program's two parts go.
struct ProgramPools {
    Pool arguments;
    Pool program;
};
inline constexpr ProgramPools kGeometryProgramPools{Pool::Arguments, Pool::StateLoad};
/// For the driver's programs of the fragment side.
inline constexpr ProgramPools kTileProgramPools{Pool::FragmentArguments, Pool::FragmentStateLoad};

/// Reserves in one of the three draw streams. When it must move, the old buffer ends with a link to the new one.
[[nodiscard]] inline bool reserveDrawStream(DataBufferAllocator& pools, Pool stream, size_t size,
                                            eZQVDataBufferReserveFlags flags = kReserveAtCursor) {
    const DataBuffer& buffer = pools[stream];
    uint8_t* const oldCursor = buffer.cursor;
    if (!(flags & kReserveExtend ? pools.tryReserveMore(stream, size) : pools.tryReserve(stream, size))) [[unlikely]] {
        return false;
    }
    if (buffer.cursor != oldCursor && oldCursor) [[unlikely]] {
        storeUnaligned(oldCursor, VDM::Link::to(buffer.gpuAddress()));
    }
    return true;
}

/// Writes a state record and points the stream at it. Both are reserved.
template <class Record>
void emitStateRecord(DataBufferAllocator& pools, const Record& record, Pool recordPool = Pool::RenderState,
                     Pool stream = Pool::DrawStream) {
    pools[stream].put(StateRecordPointer::make(pools[recordPool].put(record), sizeof record));
}

/// All that one of the driver's own draws sets.
inline void emitDriverDrawState(DataBufferAllocator& pools, const DriverDrawRecords& records,
                                Pool stream = Pool::DrawStream) {
    records.forEach([&](const auto& record) { emitStateRecord(pools, record, Pool::RenderState, stream); });
}

class RenderUSCStateLoader {
public:
    /// `tracker` is null unless tools capture program addresses.
    RenderUSCStateLoader(const Framebuffer& framebuffer, DataBufferAllocator& pools, TravikResourceList& resourceList,
                         StateLoaderProgramsTracker* tracker = nullptr);

    // The programs that load and store tiles.

    /// When a command begins. `firstSegment` is false for one that reloads what an earlier one stored.
    [[nodiscard]] bool setupRenderCommand(ZQVRenderCommandRec& record, bool firstSegment);
    /// When it ends, and its store actions are final. With `fixedIndex`, the background has no pass control mask.
    /// `maxTileProgramRegisters` is the most that one of its tile programs has.
    void emitDriverProgramArguments(ZQVRenderCommandRec& record, bool firstSegment, bool fixedIndex,
                                    uint32_t maxTileProgramRegisters);
    /// For a fast render command that only moves depth and stencil. Both raise `fastRenderSpillBytes`.
    [[nodiscard]] bool setupResolveCommand(ZQV3DCommandCommonRec& record);
    /// For one that loads and stores the framebuffer, whose store actions are final. Also writes the tile word.
    [[nodiscard]] bool setupBlitCommand(ZQV3DCommandCommonRec& record);

    // Any program. Take a variant's view once, for both the reservation and the emission.

    void addProgramResources(const ProgramVariant& variant);
    [[nodiscard]] bool reserveProgram(const ProgramView& view, ProgramPools where,
                                      eZQVDataBufferReserveFlags flags = kReserveAtCursor) {
        const size_t arguments = view.argumentBytes() + ArgumentLayout::kAlignment - 1;
        const size_t program = view.programBytes() + kStateLoadAlignment - 1;
        return flags & kReserveExtend
                   ? pools_.tryReserveMore(where.arguments, arguments) && pools_.tryReserveMore(where.program, program)
                   : pools_.tryReserve(where.arguments, arguments) && pools_.tryReserve(where.program, program);
    }
    /// Assembles the arguments, writes the state-load program and returns its address.
    GpuAddress emitProgram(const ProgramVariant& variant, const ProgramView& view, ProgramPools where,
                           const ArgumentSections& sections, const LdShdrTransform& transform, ProgramVariantType type);

    /// For an application's fragment and tile programs.
    ProgramPools fragmentPools() const {
        return {pools_.protectionOptions() ? Pool::FragmentArguments : Pool::FragmentState, Pool::FragmentStateLoad};
    }
    /// With a pipeline's own needs, when it has them, in place of the variant's.
    LdShdrTransform fragmentLoadTransform(std::optional<ShaderAllocation> allocation = {}) const {
        return {allocation, tileMemory_};
    }

    // Draws.

    /// The argument groups that the changes since the last draw make stale. Null variants contribute nothing.
    uint64_t extractProgramVariantArgumentDirtyBits(const VertexProgramVariant* vertex,
                                                    const FragmentProgramVariant* fragment,
                                                    const RenderDirtyBits& dirty) {
        return dirtyGroups(vertex, RenderStage::Vertex, dirty) | dirtyFragmentGroups(fragment, dirty);
    }
    uint64_t extractProgramVariantArgumentDirtyBits(const ObjectProgramVariant* object, const MeshProgramVariant* mesh,
                                                    const FragmentProgramVariant* fragment,
                                                    const RenderDirtyBits& dirty) {
        return dirtyGroups(object, RenderStage::Object, dirty) | dirtyGroups(mesh, RenderStage::Mesh, dirty) |
               dirtyFragmentGroups(fragment, dirty);
    }

    /// In place, since copying a record whose fields have just been stored stalls the processor.
    static void writeVertexWords(VertexShaderWords& words, const VertexShaderWords& ofVariant, GpuAddress program,
                                 uint32_t amplificationCount) {
        words = ofVariant;
        words.program = ofVariant.program.withAddress(program);
        if (amplificationCount != BitField<0, 3>::get(ofVariant.amplification) - 1) {
            words.amplification = VDM::amplificationField(amplificationCount);
        }
    }

    struct VertexDraw {
        bool rasterizes = true;
        uint32_t provokingVertex = 0;
        uint32_t amplificationCount = 1;
        bool withStateRecord = false;  ///< The word that names the variant's varying counts follows.
        Pool stream = Pool::DrawStream;
    };
    void emitVertexProgramVariantAndArguments(const VertexProgramVariant& variant, const ProgramView& view,
                                              const ArgumentSections& sections, const VertexDraw& draw);
    /// For the fast clear, the visibility clear and, after its state-record word, the tile dispatch.
    void emitVertexProgramVariantAndArguments(const DriverVertexProgramVariant& variant,
                                              const ArgumentSections& sections);
    /// All of a draw but its draw word, for a program that has `arguments` as its two buffers. Lists the program.
    void emitPatchingProgram(const VertexProgramVariant& program, const ProgramView& view,
                             std::array<GpuAddress, 2> arguments, Pool stream);
    /// For any program of the fragment stage. `varyingTable` is the address of the version that the draw needs.
    void emitFragmentProgramVariantAndArguments(const ProgramVariant& variant, const ProgramView& view,
                                                const FragmentStateWords& words, GpuAddress varyingTable,
                                                const ArgumentSections& sections, const LdShdrTransform& transform,
                                                ProgramVariantType type = ProgramVariantType::Fragment);

    // Reservations, on top of what is reserved already unless they say otherwise.

    [[nodiscard]] bool reserveVertexBarrier(Pool stream = Pool::DrawStream,
                                            eZQVDataBufferReserveFlags flags = kReserveAtCursor) {
        return reserveDrawStream(pools_, stream, sizeof(uint32_t), flags);
    }
    [[nodiscard]] bool reserveBatchingDrawDataBufferSpace(const ProgramView& vertex);
    /// Before the command's stream begins, so it needs no link. Covers the caller's records and draw too.
    [[nodiscard]] bool reserveStallZStoreWA(const PassthroughVertexProgramVariant& vertex,
                                            const DummyFeedbackFragmentProgramVariant& fragment);
    /// Lists and emits both programs, with their state words.
    void setupForceStallZStoreWAShaders(const PassthroughVertexProgramVariant& vertex,
                                        const DummyFeedbackFragmentProgramVariant& fragment);

    const Framebuffer& framebuffer() const { return framebuffer_; }
    DataBufferAllocator& pools() const { return pools_; }
    TravikResourceList& resourceList() const { return resourceList_; }

    PassControlMaskType backgroundWordIndex = PassControlMaskType::RenderTargets;
    SpillBytes fastRenderSpillBytes;

private:
    struct PlacedProgram {
        PoolRecord<> arguments;
        PoolRecord<> program;
    };

    static uint64_t dirtyGroups(const ProgramVariant* variant, RenderStage stage, const RenderDirtyBits& dirty) {
        return variant ? dirty.reemitBits(stage, variant->esl_state.groups()) : 0;
    }
    uint64_t dirtyFragmentGroups(const FragmentProgramVariant* fragment, const RenderDirtyBits& dirty) {
        if (fragment && (dirty.renderPassBits & RenderPassBit::kPassType)) {
            backgroundWordIndex = fragment->passControlMaskType();
        }
        return dirtyGroups(fragment, RenderStage::Fragment, dirty);
    }

    PlacedProgram place(const ProgramView& view, ProgramPools where);
    void track(const ProgramVariant& variant, const ProgramView& view, PoolRecord<> program, ProgramVariantType type);
    /// 0 when there is no room. An uber program is told `key`, if there is one, instead of the table's own.
    GpuAddress emitBackgroundObjectArguments(const BackgroundObjectProgramVariant& variant,
                                             const BackgroundObjectProgramKey* key = nullptr);
    /// The program is placed when the command begins, and its arguments are filled in when it ends.
    bool emitEndOfTileArgumentsEarly(const EndOfTileProgramVariant& variant, PlacedProgram& placed,
                                     EndOfTileRec& record);
    void emitEndOfTileArgumentsLate(const EndOfTileProgramVariant& variant, Framebuffer::PassProgram type,
                                    const PlacedProgram& placed);
    bool setupFastRenderPrograms(ZQV3DCommandCommonRec& record, Framebuffer::PassProgram type);

    const Framebuffer& framebuffer_;
    DataBufferAllocator& pools_;
    TravikResourceList& resourceList_;
    StateLoaderProgramsTracker* const tracker_;
    const std::optional<uint64_t> tileMemory_;  ///< The instruction that declares the tile's memory.

    // Of the open command. The main ones are empty where the partial ones serve for both.
    GpuAddress mainBackgroundProgramAddress_ = 0;
    GpuAddress partialBackgroundProgramAddress_ = 0;
    PlacedProgram mainEndOfTile_;
    PlacedProgram partialEndOfTile_;
};

}  // namespace ZQV
