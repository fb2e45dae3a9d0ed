// Blits by a vertex program, which draws nothing. Each run of it writes one pixel or indirect command to memory.
#include "bindings/zqvs_device_pool_bindings.h"
#include "bindings/zqvs_driver_table_sizes.h"
#include "blit/legacy/zqvs_blit_framebuffer.h"
#include "blit/legacy/zqvs_legacy_blit_context.h"
#include "blit/legacy/zqvs_render_blits.h"
#include "hardware/commands/zqvs_vdm_words.h"
#include "hardware/raster/zqvs_raster_token.h"
#include "programs/driver/zqvs_driver_programs.h"

namespace ZQV {
namespace {

// The tables filled in here must be at least as large as those the vertex program declares, or it
// would read past their end.
static_assert(sizeof(BlitVertexDriverTable) >= kBlitVertexTables.driverTableBytes);
static_assert(sizeof(BlitVertexArgumentTable) >= kBlitVertexTables.programTableBytes);

// Everything that tells one vertex blit from another. The two public functions fill it in and
// drawVertexBlit does the rest. The program runs vertexCount * instanceCount times.
struct VertexBlit {
    BlitResources destination;
    BlitResources source;
    // Selects the program variant, so it must agree with the tables that are filled in below.
    uint32_t key = 0;
    // The source texture and its sampler. A blit of indirect commands leaves it zeroed, as it
    // works from addresses alone.
    BlitVertexArgumentTable arguments{};
    BlitVertexDriverTable driver{};
    uint32_t vertexCount = 0;
    // One suffices for indirect commands, which form a single row. A texture copy uses an instance
    // for each row of pixels.
    uint32_t instanceCount = 1;
    /// Whether the blit copies or resets indirect commands, whose pipelines must then be resident.
    bool touchesCommands = false;
};

/// A render command must have a render target, even if it draws nothing.
Texture makeDummyTarget(ContextCommon& context) {
    constexpr uint32_t kSide = 2;
    Texture target(context.device,
                   {.requestedOrder = ZQVHardwareTextureMemoryOrder::Twiddled,
                    .pixelFormat = NYQPixelFormat::R8UI,
                    .width = kSide,
                    .height = kSide},
                   Texture::SlotUse::None);
    // One byte for each of the 4 pixels, taken from the command's own pools, so no resource has to
    // be bound for it.
    target.bind(nullptr, context.pools.allocate(Pool::FragmentState, kSide * kSide, 16).gpu);
    return target;
}

/// Fills in the record. False if the command's resource list is full.
bool startTAHardwareCommand(BlitDispatchContext& commands, ZQVRenderCommandRec& record, BlitFramebuffer& target) {
    constexpr size_t kFixedBlockBytes = 32;
    ContextCommon& context = commands.context;
    ZQVTACommandRec& tiling = record.tiling;
    ZQV3DCommandRec& render = record.render;
    // Must be read before encodeTADraw writes to the stream, so that it points at the first word
    // of this command.
    tiling.controlStream = context.pools.getGPUAddress(Pool::DrawStream);
    tiling.fixedBlock = context.pools.allocate(Pool::GeometryState, kFixedBlockBytes, kFixedBlockBytes).gpu;
    tiling.fixed560 = 1;
    tiling.rayTracing.traversalDepth = ZQVRayTracingStackRec::kIdleTraversalDepth;
    tiling.isBlitPass = 1;
    tiling.skipRender = context.skipRender();

    const ContextSwitcherGen3::RenderAreas areas = commands.contextSwitcher.setupRenderCommand(context.pools);
    tiling.contextSwitchUpperArea = areas.geometryUpper;
    tiling.contextSwitchArea = areas.geometry;
    render.common.contextSwitchArea = areas.fragment;

    // If the first step fails, the second is not tried. The registers below are still assigned, so
    // the record is filled in either way and the caller only leaves out the draw.
    const bool hasRoom =
        target.setupBlitCommand(render.common) && target.framebuffer.allocateDatabufferResources(context.pools);
    target.framebuffer.assignRenderRegisters(tiling, render, true, true, nullptr);
    target.framebuffer.assignSampleConfiguration(render);
    // Must follow setupBlitCommand, which is given the common part that this background is copied
    // from.
    render.partialBackground = render.common.background;
    // The work is finished once the vertices have run, so the fragment half of the command is
    // skipped.
    render.common.skipRender = 1;
    return hasRoom;
}

void encodeTACommonDrawState(DataBufferAllocator& pools) {
    constexpr DriverDrawRecords kState = DriverDrawRecords::forFastClear();
    emitStateRecord(pools, kState.fragment);
    emitStateRecord(pools, kState.main);

    PPPEncoderGen6::RasterToken onePixel;
    // Maps the clip range onto the single pixel of the target: x runs from 0.5 - 0.5 = 0 to 0.5 +
    // 0.5 = 1, and the negative scale turns y upside down.
    onePixel.transforms[0] = {0.5f, 0.5f, 0.5f, -0.5f, 0, 0.0078125f};
    std::array<uint32_t, PPPEncoderGen6::RasterToken::byteSizeFor(1) / sizeof(uint32_t)> viewport;
    onePixel.emit(viewport.data());
    emitStateRecord(pools, viewport);

    emitStateRecord(pools, kState.raster);
    emitStateRecord(pools, kState.winding);
}

// Writes the state, then the program and its tables, then the draw, since the draw uses whatever
// state precedes it in the stream.
void encodeTADraw(BlitDispatchContext& commands, BlitFramebuffer& target, const BlitVertexProgramVariant& variant,
                  VertexBlit& blit) {
    constexpr size_t kStreamBytes = 48 + 60;
    constexpr size_t kStateBytes = 588;
    DataBufferAllocator& pools = commands.context.pools;
    // Reserves all the space before the first word is written. If any part does not fit, the draw
    // is dropped whole, and the stream is not left with state that lacks its draw.
    if (!reserveDrawStream(pools, Pool::DrawStream, kStreamBytes) ||
        !pools.tryReserve(Pool::RenderState, kStateBytes) ||
        !target.loader.reserveProgram(variant.view(), kGeometryProgramPools)) {
        return;
    }
    encodeTACommonDrawState(pools);
    pools[Pool::DrawStream].put(variant.esl_state.state_record_address());
    target.loader.emitVertexProgramVariantAndArguments(variant,
                                                       ArgumentSections::twoTables(&blit.driver, &blit.arguments));
    emitStateRecord(pools, VertexOutputRecord::of(variant.output_state));
    // With points, each vertex stands alone, so any count is valid and none is lost to an
    // incomplete primitive.
    pools[Pool::DrawStream].put(VDM::Draw::make(VDM::Primitive::Point, blit.vertexCount, blit.instanceCount));
    ++commands.context.commandTokens.running;
    // Widened before multiplying, because 65536 vertices in 65536 instances would wrap to zero in
    // 32 bits. endTAHardwareCommand reads the total.
    commands.drawnVertices += uint64_t{blit.vertexCount} * blit.instanceCount;
}

void endTAHardwareCommand(BlitDispatchContext& commands, ZQVRenderCommandRec& record) {
    constexpr uint64_t kFewVertices = 5;
    // Written even if the draw was dropped, because the GPU needs an end to the stream in either
    // case.
    commands.context.pools[Pool::DrawStream].put(VDM::kEndWord);
    // A copy of 2 by 2 pixels has 4 vertices and counts as light. One of 5 by 1 does not.
    record.render.common.passFlags |= commands.drawnVertices < kFewVertices ? PassFlagsWord::kLightPass : 0;
    if (commands.willRun()) {
        record.render.trace = commands.context.trace;
        // Counters are sampled on the tiling half, where the vertices run. The fragment half is
        // given none.
        commands.samplesOfDraw = &record.tiling.counters;
        record.render.common.counters = CounterSampleRec::none();
        record.render.common.reserved916 = CounterSampleRec::kNone;
    }
}

// Runs a vertex blit as a render command of its own. The command is begun first, as the later
// steps fill in its record, and it is ended even if there was no room for the draw.
void drawVertexBlit(BlitDispatchContext& commands, VertexBlit blit) {
    ContextCommon& context = commands.context;
    const BlitTraceScope trace(context);
    ZQVRenderCommandRec& record = commands.beginCommand<ZQVRenderCommandRec>(SegmentKind::Render);
    context.barriers.stages.work |= commands.stage;
    context.barriers.stages.pass |= commands.stage;
    // The attachment points at this texture and the framebuffer takes a span of the attachment, so
    // both must outlive `target`.
    const Texture dummy = makeDummyTarget(context);
    const AttachmentImage attachment{.texture = &dummy};
    BlitFramebuffer target(commands, {std::span(&attachment, 1), 0, false, false, true}, {1, 1});
    const bool hasRoom = startTAHardwareCommand(commands, record, target);

    commands.bindResources(blit.destination, blit.source, kKernelBlitUsages);
    if (blit.touchesCommands) {
        // The commands refer to pipelines that the blit's own resources do not list, so the heaps
        // that hold them are added here.
        DevicePoolBindings(context.device).listIndirectHeaps(context.storage);
    }
    const BlitVertexProgramVariant& variant =
        findOrCreateBlitProgramVariant(context.device, BlitVertexProgramKey(blit.key));
    commands.bindProgramResources(variant);
    // Spill memory is set up only if the variant's parameters call for it, and it belongs to the
    // tiling half, where the program runs.
    if (SpillInfoGen3 spill(context.device.spillFigures); spill.checkSpillParamsForVertex(variant.spill_params)) {
        spill.allocateUSCSpillBuffer(record.tiling.spill, true);
    }
    if (hasRoom) {
        encodeTADraw(commands, target, variant, blit);
    }
    endTAHardwareCommand(commands, record);
}

}  // namespace

// Each vertex is a column and each instance a row, so a region of 640 by 480 runs the program
// 307200 times, once per pixel.
void blitTextureToBufferWithTA(BlitDispatchContext& commands, const BufferImages& destination, const BlitImage& source,
                               const BlitRegion& region, _ZQKBlitTextureFormat format) {
    using Key = BlitVertexKey;
    const Texture& view = source.view;
    // The key holds sizes as logarithms: 8-byte pixels give 3 and four samples give 2. Texture
    // types count from Type2D, which becomes 0. The row length is passed in elements, so 1024
    // bytes of 4-byte elements give 256, and `narrow` guards the conversion to 32 bits.
    drawVertexBlit(
        commands,
        {.destination = *destination.first.resource,
         .source = source.resources,
         .key = Key::kFormat(format) | Key::kHasSourceOrigin(region.hasSourceOrigin()) |
                Key::kTextureType(toUnderlying(view.type) - toUnderlying(NYQTextureType::Type2D)) |
                Key::kPixelBytesLog2(ceilLog2(view.elementBytes())) | Key::kSampleCountLog2(ceilLog2(view.sampleCount)),
         .arguments = {.source = sourceDescriptorOf(source, region.sourceZ),
                       .sampler = blitSamplerWord(BlitFilter::None)},
         .driver = {.destinationAddress = destination.first.address,
                    .sourceOrigin = PackedPair::of(region.sourceX, region.sourceY),
                    .elementsPerRow = narrow<uint32_t>(destination.bytesPerRow / source.bytesPerElement()),
                    .sourceSlice = region.sourceZ},
         .vertexCount = region.width,
         .instanceCount = region.height});
}

void blitICBWithTA(BlitDispatchContext& commands, const CommandBlit& blit) {
    using Key = BlitVertexKey;
    // Each vertex handles one indirect command, counted from the two start indices. A reset has no
    // source, so it binds an empty resource list in its place.
    drawVertexBlit(commands, {.destination = *blit.destination.resource,
                              .source = blit.isCopy() ? BlitResources(*blit.source.resource) : BlitResources(),
                              .key = Key::kOperation(blit.isCopy() ? Key::kCopyCommands : Key::kResetCommands) |
                                     Key::kComputeCommands(blit.isCompute),
                              .driver = {.sourceAddress = blit.source.address,
                                         .destinationAddress = blit.destination.address,
                                         .sourceIndex = blit.sourceIndex,
                                         .destinationIndex = blit.destinationIndex},
                              .vertexCount = blit.count,
                              .touchesCommands = true});
}

}  // namespace ZQV
