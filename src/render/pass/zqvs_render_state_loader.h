// Writes the state-load programs of a render pass and their arguments. For draws, the caller must reserve room first.
// For the programs that load and store tiles, the functions reserve room themselves, and return false if the resource
// list is full.
#pragma once

#include "hardware/raster/zqvs_ppp_records.h"
#include "programs/profiling/zqvs_programs_tracker.h"
#include "programs/variants/zqvs_driver_variants.h"
#include "programs/variants/zqvs_geometry_variants.h"
#include "render/pass/zqvs_framebuffer.h"
#include "render/pass/zqvs_render_dirty_bits.h"
#include "submission/zqvs_data_buffer_allocator.h"

namespace ZQV {

/// The pools for a program's arguments and for its state-load program.
struct ProgramPools {
    Pool arguments;
    Pool program;
};
inline constexpr ProgramPools kGeometryProgramPools{Pool::Arguments, Pool::StateLoad};
/// For programs of the fragment phase. Direct draws and tile dispatches use fragmentPools() instead.
inline constexpr ProgramPools kTileProgramPools{Pool::FragmentArguments, Pool::FragmentStateLoad};

/// Reserves room in a control stream of draws. If that takes a new buffer, the old one ends with a link to it.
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

/// Writes a state record, and a pointer to it into the stream. Room for both must be reserved.
template <class Record>
void emitStateRecord(DataBufferAllocator& pools, const Record& record, Pool recordPool = Pool::RenderState,
                     Pool stream = Pool::DrawStream) {
    pools[stream].put(StateRecordPointer::make(pools[recordPool].put(record), sizeof record));
}

inline void emitDriverDrawState(DataBufferAllocator& pools, const DriverDrawRecords& records,
                                Pool stream = Pool::DrawStream) {
    records.forEach([&](const auto& record) { emitStateRecord(pools, record, Pool::RenderState, stream); });
}

class RenderUSCStateLoader {
public:
    /// `tracker` is null unless tools capture program addresses.
    RenderUSCStateLoader(const Framebuffer& framebuffer, DataBufferAllocator& pools, TravikResourceList& resourceList,
                         StateLoaderProgramsTracker* tracker = nullptr);

    /// Writes the programs that load and store tiles. Without `firstSegment`, they load what an earlier command stored.
    [[nodiscard]] bool setupRenderCommand(ZQVRenderCommandRec& record, bool firstSegment);
    /// Writes the arguments of the programs that load and store tiles. The command's store actions must be final. Also
    /// writes the pass control mask, a mask of the render targets that the tile-loading programs write. Set
    /// `fixedIndex` if a pipeline has an explicitVisibilityGroupID: the pass control mask is then always 0.
    void emitDriverProgramArguments(ZQVRenderCommandRec& record, bool firstSegment, bool fixedIndex,
                                    uint32_t maxTileProgramRegisters);
    /// For a command without draws that only copies or resolves depth and stencil.
    [[nodiscard]] bool setupResolveCommand(ZQV3DCommandCommonRec& record);
    /// For a command without draws that loads and stores the framebuffer. The store actions must be final.
    [[nodiscard]] bool setupBlitCommand(ZQV3DCommandCommonRec& record);

    void addProgramResources(const ProgramVariant& variant);
    [[nodiscard]] bool reserveProgram(const ProgramView& view, ProgramPools where,
                                      eZQVDataBufferReserveFlags flags = kReserveAtCursor) {
        const size_t arguments = view.argumentBytes() + ArgumentLayout::kAlignment - 1;
        const size_t program = view.programBytes() + kStateLoadAlignment - 1;
        return flags & kReserveExtend
                   ? pools_.tryReserveMore(where.arguments, arguments) && pools_.tryReserveMore(where.program, program)
                   : pools_.tryReserve(where.arguments, arguments) && pools_.tryReserve(where.program, program);
    }
    /// Writes the arguments and the state-load program, and returns the program's address.
    GpuAddress emitProgram(const ProgramVariant& variant, const ProgramView& view, ProgramPools where,
                           const ArgumentSections& sections, const LdShdrTransform& transform, ProgramVariantType type);

    /// For an application's fragment and tile programs.
    ProgramPools fragmentPools() const {
        return {pools_.protectionOptions() ? Pool::FragmentArguments : Pool::FragmentState, Pool::FragmentStateLoad};
    }
    /// The memory sizes to write into the code that starts a shader. Set `allocation` if linking has changed them.
    LdShdrTransform fragmentLoadTransform(std::optional<ShaderAllocation> allocation = {}) const {
        return {allocation, tileMemory_};
    }

    /// The argument groups that have changed since the last draw. Variants may be null.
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

    /// Writes in place: copying a record whose fields have just been stored stalls the processor.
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
        bool withStateRecord = false;  ///< Whether to write a pointer to the variant's VaryingStateRecord.
        Pool stream = Pool::DrawStream;
    };
    void emitVertexProgramVariantAndArguments(const VertexProgramVariant& variant, const ProgramView& view,
                                              const ArgumentSections& sections, const VertexDraw& draw);
    void emitVertexProgramVariantAndArguments(const DriverVertexProgramVariant& variant,
                                              const ArgumentSections& sections);
    /// Begins a draw whose `program` only completes commands or state in GPU memory. The caller adds the VDM::Draw.
    /// `arguments` are the addresses of the program's buffers.
    void emitPatchingProgram(const VertexProgramVariant& program, const ProgramView& view,
                             std::array<GpuAddress, 2> arguments, Pool stream);
    /// Also for tile programs. `varyingTable` is the ProgramVaryingTable::blockAddress() for the provoking vertex.
    void emitFragmentProgramVariantAndArguments(const ProgramVariant& variant, const ProgramView& view,
                                                const FragmentStateWords& words, GpuAddress varyingTable,
                                                const ArgumentSections& sections, const LdShdrTransform& transform,
                                                ProgramVariantType type = ProgramVariantType::Fragment);

    [[nodiscard]] bool reserveVertexBarrier(Pool stream = Pool::DrawStream,
                                            eZQVDataBufferReserveFlags flags = kReserveAtCursor) {
        return reserveDrawStream(pools_, stream, sizeof(uint32_t), flags);
    }
    [[nodiscard]] bool reserveBatchingDrawDataBufferSpace(const ProgramView& vertex);
    /// Reserves room for a StallBlock's draw. Call this before anything is written to the control stream, since it may
    /// move the stream to a new buffer without a link from the old one.
    [[nodiscard]] bool reserveStallZStoreWA(const PassthroughVertexProgramVariant& vertex,
                                            const DummyFeedbackFragmentProgramVariant& fragment);
    void setupForceStallZStoreWAShaders(const PassthroughVertexProgramVariant& vertex,
                                        const DummyFeedbackFragmentProgramVariant& fragment);

    const Framebuffer& framebuffer() const { return framebuffer_; }
    DataBufferAllocator& pools() const { return pools_; }
    TravikResourceList& resourceList() const { return resourceList_; }

    PassControlMaskType backgroundWordIndex = PassControlMaskType::RenderTargets;
    SpillBytes fastRenderSpillBytes;  ///< The spill memory of commands without draws.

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
    /// Returns 0 if the resource list is full. If `key` is set, an uber program takes its load actions from it.
    GpuAddress emitBackgroundObjectArguments(const BackgroundObjectProgramVariant& variant,
                                             const BackgroundObjectProgramKey* key = nullptr);
    /// Writes the program. At the command's end, emitEndOfTileArgumentsLate() writes its arguments.
    bool emitEndOfTileArgumentsEarly(const EndOfTileProgramVariant& variant, PlacedProgram& placed,
                                     EndOfTileRec& record);
    void emitEndOfTileArgumentsLate(const EndOfTileProgramVariant& variant, Framebuffer::PassProgram type,
                                    const PlacedProgram& placed);
    bool setupFastRenderPrograms(ZQV3DCommandCommonRec& record, Framebuffer::PassProgram type);

    const Framebuffer& framebuffer_;
    DataBufferAllocator& pools_;
    TravikResourceList& resourceList_;
    StateLoaderProgramsTracker* const tracker_;
    const std::optional<uint64_t> tileMemory_;

    // Programs that load and store the open command's tiles. The partial programs run when the GPU must render before
    // it has all geometry. A partial program also stands in for the main program if that is unset.
    GpuAddress mainBackgroundProgramAddress_ = 0;
    GpuAddress partialBackgroundProgramAddress_ = 0;
    PlacedProgram mainEndOfTile_;
    PlacedProgram partialEndOfTile_;
};

}  // namespace ZQV
