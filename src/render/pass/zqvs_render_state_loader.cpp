#include "render/pass/zqvs_render_state_loader.h"

namespace ZQV {
namespace {

/// The vertices (x, y, z) of a StallBlock's draw: a triangle that covers the whole target.
constexpr std::array<float, 9> kStallTriangle{-1, 1, 0, 3, 1, 0, -1, -3, 0};

constexpr Framebuffer::PassProgram startingType(bool firstSegment) {
    return firstSegment ? Framebuffer::PassProgram::Main : Framebuffer::PassProgram::Partial;
}

}  // namespace

RenderUSCStateLoader::RenderUSCStateLoader(const Framebuffer& framebuffer, DataBufferAllocator& pools,
                                           TravikResourceList& resourceList, StateLoaderProgramsTracker* tracker)
    : framebuffer_(framebuffer),
      pools_(pools),
      resourceList_(resourceList),
      tracker_(tracker),
      tileMemory_(LdShdrTransformFragment(framebuffer.bytesPerPixel, framebuffer.storageSampleCount,
                                          framebuffer.tileWidth, framebuffer.tileHeight,
                                          framebuffer.threadgroupMemoryLength)
                      .specLM) {}

void RenderUSCStateLoader::addProgramResources(const ProgramVariant& variant) {
    variant.esl_state.forEachResource([&](const TravikNyxelResource* resource) {
        TravikResourceListAddResource(&resourceList_, resource, kUsageDriver);
    });
}

inline RenderUSCStateLoader::PlacedProgram RenderUSCStateLoader::place(const ProgramView& view, ProgramPools where) {
    const uint32_t argumentBytes = view.argumentBytes();
    return {argumentBytes ? pools_[where.arguments].take(argumentBytes, ArgumentLayout::kAlignment) : PoolRecord<>{},
            pools_[where.program].take(view.programBytes(), kStateLoadAlignment)};
}

inline void RenderUSCStateLoader::track(const ProgramVariant& variant, const ProgramView& view, PoolRecord<> program,
                                        ProgramVariantType type) {
    if (tracker_) [[unlikely]] {
        tracker_->record({type, program.gpu, {program.cpu, view.programBytes()}, variant.function_id});
    }
}

GpuAddress RenderUSCStateLoader::emitProgram(const ProgramVariant& variant, const ProgramView& view, ProgramPools where,
                                             const ArgumentSections& sections, const LdShdrTransform& transform,
                                             ProgramVariantType type) {
    const auto [arguments, program] = place(view, where);
    if (arguments) {
        view.arguments.assemble(arguments.cpu, arguments.gpu, sections);
    }
    view.emitStateLoad(program.cpu, arguments.gpu, sections, transform);
    track(variant, view, program, type);
    return program.gpu;
}

// The programs that load and store tiles

GpuAddress RenderUSCStateLoader::emitBackgroundObjectArguments(const BackgroundObjectProgramVariant& variant,
                                                               const BackgroundObjectProgramKey* key) {
    addProgramResources(variant);
    if (!reserveProgram(variant.view(), kTileProgramPools)) {
        return 0;
    }
    BackgroundObjectArgumentTable table = framebuffer_.backgroundArguments();
    BackgroundObjectDriverArgumentTable driverTable = framebuffer_.backgroundDriverArguments();
    if (key && variant.is_uber_variant) {
        driverTable.drawBuffers = key->ds;
        driverTable.actions = key->config;
    }
    return emitProgram(variant, variant.view(), kTileProgramPools, ArgumentSections::twoTables(&driverTable, &table),
                       fragmentLoadTransform(), ProgramVariantType::Background);
}

bool RenderUSCStateLoader::emitEndOfTileArgumentsEarly(const EndOfTileProgramVariant& variant, PlacedProgram& placed,
                                                       EndOfTileRec& record) {
    const ProgramView& view = variant.view();
    addProgramResources(variant);
    if (!reserveProgram(view, kTileProgramPools)) {
        return false;
    }
    placed = place(view, kTileProgramPools);
    view.encoder.emitUscStateLoad(placed.program.cpu, placed.arguments.gpu, nullptr, nullptr, fragmentLoadTransform());
    record.setProgram(variant.program_words.with(placed.program.gpu));
    return true;
}

void RenderUSCStateLoader::emitEndOfTileArgumentsLate(const EndOfTileProgramVariant& variant,
                                                      Framebuffer::PassProgram type, const PlacedProgram& placed) {
    if (placed.arguments) {
        EndOfTileDriverArgumentTable table = framebuffer_.endOfTileArguments(type);
        variant.view().arguments.assemble(placed.arguments.cpu, placed.arguments.gpu,
                                          ArgumentSections::driverOnly(&table));
    }
    if (placed.program) {
        track(variant, variant.view(), placed.program, ProgramVariantType::EndOfTile);
    }
}

bool RenderUSCStateLoader::setupRenderCommand(ZQVRenderCommandRec& record, bool firstSegment) {
    ZQV3DCommandRec& render = record.render;
    mainBackgroundProgramAddress_ = 0;
    mainEndOfTile_ = partialEndOfTile_ = {};

    partialBackgroundProgramAddress_ =
        emitBackgroundObjectArguments(framebuffer_.getBGOProgramVariant(Framebuffer::PassProgram::Partial));
    if (partialBackgroundProgramAddress_ == 0) {
        return false;
    }
    if (firstSegment && framebuffer_.needsReloadProgram()) {
        mainBackgroundProgramAddress_ = emitBackgroundObjectArguments(
            framebuffer_.getBGOProgramVariant(Framebuffer::PassProgram::Main), &framebuffer_.backgroundKey(true));
        if (mainBackgroundProgramAddress_ == 0) {
            return false;
        }
    }

    if (!emitEndOfTileArgumentsEarly(framebuffer_.getEOTProgramVariant(Framebuffer::PassProgram::Partial),
                                     partialEndOfTile_, render.partialEndOfTile)) {
        return false;
    }
    render.common.endOfTile = render.partialEndOfTile;
    return !framebuffer_.needsOwnMainStoreProgram() ||
           emitEndOfTileArgumentsEarly(framebuffer_.getEOTProgramVariant(Framebuffer::PassProgram::Main),
                                       mainEndOfTile_, render.common.endOfTile);
}

void RenderUSCStateLoader::emitDriverProgramArguments(ZQVRenderCommandRec& record, bool firstSegment, bool fixedIndex,
                                                      uint32_t maxTileProgramRegisters) {
    ZQV3DCommandRec& render = record.render;
    const PassControlMaskType maskType = fixedIndex ? PassControlMaskType::None : backgroundWordIndex;
    const auto backgroundWords = [&](bool isFirst, GpuAddress program) {
        return framebuffer_.getBGOProgramVariant(startingType(isFirst))
            .calculateBackgroundObjectBits(program, maskType, framebuffer_.backgroundKey(isFirst));
    };
    render.partialBackground.program = backgroundWords(false, partialBackgroundProgramAddress_);
    render.common.background.program = firstSegment && mainBackgroundProgramAddress_ != 0
                                           ? backgroundWords(true, mainBackgroundProgramAddress_)
                                           : render.partialBackground.program;

    emitEndOfTileArgumentsLate(framebuffer_.getEOTProgramVariant(Framebuffer::PassProgram::Partial),
                               Framebuffer::PassProgram::Partial, partialEndOfTile_);
    emitEndOfTileArgumentsLate(framebuffer_.getEOTProgramVariant(Framebuffer::PassProgram::Main),
                               Framebuffer::PassProgram::Main, mainEndOfTile_);
    render.common.endOfTile.programCopy = render.common.endOfTile.program;

    constexpr uint32_t kRegistersPerUnit = 8;
    render.common.tileWord = framebuffer_.tileWord() | PassTileWord::kTileProgramUnits(divideRoundingUp(
                                                           maxTileProgramRegisters, kRegistersPerUnit));
}

bool RenderUSCStateLoader::setupFastRenderPrograms(ZQV3DCommandCommonRec& record, Framebuffer::PassProgram type) {
    const BackgroundObjectProgramVariant& background = framebuffer_.getBGOProgramVariant(type);
    const EndOfTileProgramVariant& endOfTile = framebuffer_.getEOTProgramVariant(type);
    const GpuAddress program = emitBackgroundObjectArguments(background);
    PlacedProgram placed;
    if (program == 0 || !emitEndOfTileArgumentsEarly(endOfTile, placed, record.endOfTile)) {
        return false;
    }
    emitEndOfTileArgumentsLate(endOfTile, type, placed);
    record.background.program = background.calculateBackgroundObjectBits(program, PassControlMaskType::RenderTargets,
                                                                         framebuffer_.backgroundKey(true));
    raiseSpillBytes(fastRenderSpillBytes, background);
    raiseSpillBytes(fastRenderSpillBytes, endOfTile);
    return true;
}

bool RenderUSCStateLoader::setupResolveCommand(ZQV3DCommandCommonRec& record) {
    return setupFastRenderPrograms(record, Framebuffer::PassProgram::Empty);
}

bool RenderUSCStateLoader::setupBlitCommand(ZQV3DCommandCommonRec& record) {
    record.tileWord = framebuffer_.tileWord();
    return setupFastRenderPrograms(record, Framebuffer::PassProgram::Main);
}

// Draws

[[gnu::flatten]] void RenderUSCStateLoader::emitVertexProgramVariantAndArguments(const VertexProgramVariant& variant,
                                                                                 const ProgramView& view,
                                                                                 const ArgumentSections& sections,
                                                                                 const VertexDraw& draw) {
    const GpuAddress program =
        emitProgram(variant, view, kGeometryProgramPools, sections, {}, ProgramVariantType::Vertex);
    DataBuffer& stream = pools_[draw.stream];
    writeVertexWords(*stream.take<VertexShaderWords>().cpu, variant.shaderWords(draw.rasterizes, draw.provokingVertex),
                     program, draw.amplificationCount);
    if (draw.withStateRecord) {
        stream.put(variant.esl_state.state_record_address());
    }
}

void RenderUSCStateLoader::emitVertexProgramVariantAndArguments(const DriverVertexProgramVariant& variant,
                                                                const ArgumentSections& sections) {
    const ProgramVariantType type = variant.row().type;
    VertexShaderWords words = variant.vertex_state_words;
    words.program =
        words.program.withAddress(emitProgram(variant, variant.view(), kGeometryProgramPools, sections, {}, type));
    DataBuffer& stream = pools_[Pool::DrawStream];
    if (type == ProgramVariantType::TileDispatchVertex) {
        stream.put(variant.esl_state.state_record_address());
    }
    stream.put(words);
}

void RenderUSCStateLoader::emitPatchingProgram(const VertexProgramVariant& program, const ProgramView& view,
                                               std::array<GpuAddress, 2> arguments, Pool stream) {
    const std::array<GpuAddress, kUserTableBuffers> buffers{arguments[0], arguments[1]};
    VertexDriverArgumentTable driverTable;
    addProgramResources(program);
    emitVertexProgramVariantAndArguments(
        program, view, ArgumentSections::configurableLayout(&driverTable, buffers.data(), nullptr, nullptr, nullptr),
        {.rasterizes = false, .withStateRecord = true, .stream = stream});
    emitDriverDrawState(pools_, DriverDrawRecords::forPatching(program.output_state), stream);
    pools_[stream].put(VDM::IndexState{});
}

void RenderUSCStateLoader::emitFragmentProgramVariantAndArguments(
    const ProgramVariant& variant, const ProgramView& view, const FragmentStateWords& words, GpuAddress varyingTable,
    const ArgumentSections& sections, const LdShdrTransform& transform, ProgramVariantType type) {
    const GpuAddress program = emitProgram(variant, view, fragmentPools(), sections, transform, type);
    emitStateRecord(pools_, words.withAddresses(varyingTable, program));
}

bool RenderUSCStateLoader::reserveBatchingDrawDataBufferSpace(const ProgramView& vertex) {
    constexpr size_t kStreamBytes = 212;
    constexpr size_t kStateBytes = 636;
    return reserveDrawStream(pools_, Pool::DrawStream, kStreamBytes, kReserveExtend) &&
           pools_.tryReserveMore(Pool::RenderState, kStateBytes) &&
           reserveProgram(vertex, kGeometryProgramPools, kReserveExtend);
}

bool RenderUSCStateLoader::reserveStallZStoreWA(const PassthroughVertexProgramVariant& vertex,
                                                const DummyFeedbackFragmentProgramVariant& fragment) {
    constexpr size_t kStreamBytes = 116;
    constexpr size_t kStateBytes = 635;
    return pools_.tryReserve(Pool::Arguments, sizeof kStallTriangle + alignof(float) - 1) &&
           reserveProgram(vertex.view(), kGeometryProgramPools, kReserveExtend) &&
           reserveProgram(fragment.view(), fragmentPools(), kReserveExtend) &&
           pools_.tryReserveMore(Pool::RenderState, kStateBytes) &&
           pools_.tryReserveMore(Pool::DrawStream, kStreamBytes);
}

void RenderUSCStateLoader::setupForceStallZStoreWAShaders(const PassthroughVertexProgramVariant& vertex,
                                                          const DummyFeedbackFragmentProgramVariant& fragment) {
    addProgramResources(vertex);
    addProgramResources(fragment);
    GpuAddress noData = 0;
    emitFragmentProgramVariantAndArguments(fragment, fragment.view(), fragment.state_words, 0,
                                           ArgumentSections::driverOnly(&noData), fragmentLoadTransform(),
                                           ProgramVariantType::DummyFeedbackFragment);

    GpuAddress triangle = pools_[Pool::Arguments].put(kStallTriangle, alignof(float));
    GpuAddress driverConstants = triangle;
    emitVertexProgramVariantAndArguments(vertex, ArgumentSections::twoTables(&driverConstants, &triangle));
    pools_[Pool::DrawStream].put(vertex.esl_state.state_record_address());
    emitStateRecord(pools_, VertexOutputRecord::of(vertex.output_state));
}

}  // namespace ZQV
