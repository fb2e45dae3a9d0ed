// Fast clears. A pass without draws that only clears compressed attachments runs no tiles: vertex programs write the
// macroblocks' headers, and then their texels.
#include "programs/driver/zqvs_driver_programs.h"
#include "render/pass/zqvs_render_pass_context.h"
#include "render/pass/zqvs_render_trace.h"
#include "texture/zqvs_texture.h"

namespace ZQV {
/// The clear of one image: an attachment, or its resolve target.
struct RenderPassContext::FastClearImage {
    // Breaks ties when the images are sorted by texel size.
    uint32_t attachment;
    uint32_t texelSize;
    // The header draw and the texel draw of the image share this one argument block.
    GpuAddress arguments;
    GpuAddress headers;
    // The vertex count of the point draw that writes the headers. texelThreads is its counterpart
    // for the texels.
    uint32_t headerThreads;
    GpuAddress texels;
    uint32_t texelThreads;
};

// Appends the clearing draws and the end word to the draw stream, then marks the open command
// record as a fast clear. If room runs out, the command is dropped, but the stream is still ended
// and the record still filled.
void RenderPassContext::convertToFastClear() {
    traceEvent(kRenderTraceFastClear);
    if (device.telemetry.isCapturing()) {
        device.telemetry.count(Counter::FastClearRenderReplacement);
    }
    barriers.stages.work |= kStageFragment;
    // Adding a resource returns no failure to prepareFastClear(), so a full list is detected here,
    // after all images have been added.
    if (!emitFastClearDraws() || resourceList.isFull()) {
        dropCommandWithoutRoom();
    }
    stream().put(VDM::kEndWord);

    auto& [tiling, render] = *pass_.record;
    // The fragment phase is skipped. tiling.skipRender keeps its value, since the clears
    // themselves are vertex work.
    tiling.isFastClear = render.common.skipRender = render.loadsAndStores = 1;
    tiling.rayTracing.traversalDepth = render.common.rayTracing.traversalDepth =
        ZQVRayTracingStackRec::kIdleTraversalDepth;

    // A fast clear runs only vertex programs, so the tiling phase takes over all fences.
    totals_.geometry.waits.merge(totals_.fragment.waits);
    // The encoder below receives just the geometry lists, so both merges must come before it, or
    // fences of the fragment side would be lost.
    totals_.geometry.updates.merge(totals_.fragment.updates);
    telemetryUsage.set(Usage::Fences, FenceEncoder::encode(sideband, FenceEncoder::AfterEncoding::Keep, command(),
                                                           &totals_.geometry.waits, &totals_.geometry.updates));
}

// Prepares all images before writing any draw, then draws the headers of all images, and then
// their texels. It stops at the first lack of room, possibly with some draws already written, and
// leaves it to the caller to drop the command.
bool RenderPassContext::emitFastClearDraws() {
    FastClearConfig config;
    framebuffer.populateFastClearConfig(config);
    // The capacity allows two images for each attachment: the attachment itself and its resolve
    // target.
    StaticVector<FastClearImage, 2 * kAttachmentCount> images;
    for (const FastClearConfig::Entry& entry : config.entries) {
        for (const AttachmentImage& image : entry.images) {
            if (!image) {
                continue;
            }
            images.push_back({});
            if (!prepareFastClear(entry, image, images.back())) {
                return false;
            }
        }
    }

    if (!reserveDrawStream(pools, Pool::DrawStream, DriverDrawRecords::kPointerBytes) ||
        !pools.tryReserve(Pool::RenderState, sizeof(DriverDrawRecords))) {
        return false;
    }
    // Written once for all draws below. emitFastClearDraw() reserves and writes just a program and
    // a draw, and relies on this state.
    emitDriverDrawState(pools, DriverDrawRecords::forFastClear());

    const auto& headerProgram = useFastClearProgram(FastClearWord::kCommon);
    for (const FastClearImage& image : images) {
        if (!emitFastClearDraw(headerProgram, image.headers, image.arguments, image.headerThreads)) {
            return false;
        }
    }

    // Images of the same texel size share a program, which is then made resident only once.
    std::stable_sort(images.begin(), images.end(), [](const FastClearImage& left, const FastClearImage& right) {
        // The attachments are swapped between the two sides, so equal texel sizes sort by
        // descending attachment. For example, (size 4, attachment 0), (8, 1), (4, 2) becomes (4,
        // 2), (4, 0), (8, 1).
        return std::tie(left.texelSize, right.attachment) < std::tie(right.texelSize, left.attachment);
    });
    return std::all_of(images.begin(), images.end(), [this](const FastClearImage& image) {
        return emitFastClearDraw(useFastClearProgram(FastClearWord::forTexelSize(image.texelSize)), image.texels,
                                 image.arguments, image.texelThreads);
    });
}

// Lists the image's resources, writes its clear arguments and computes the thread counts of its
// two draws. Returns false if the argument pool has no room.
bool RenderPassContext::prepareFastClear(const FastClearConfig::Entry& entry, const AttachmentImage& image,
                                         FastClearImage& prepared) {
    const Texture& texture = *image.texture;
    addResource(*image.resource, kUsageReadWrite);
    for (const NYQResource* companion : texture.companionResources()) {
        if (companion) {
            addResource(*companion, kUsageReadWrite);
        }
    }
    const auto arguments = pools.tryAllocate<FastClearArguments>(Pool::Arguments);
    if (!arguments) {
        return false;
    }

    const uint32_t level = image.storageLevel();
    const uint32_t plane = entry.getTexturePlane(image);
    const BlockSize macroblock = texture.getMacroblockDimensions(plane);
    // Rounding up includes macroblocks that the level covers in part: a level 50 texels wide with
    // macroblocks 16 wide has 4 columns.
    const uint32_t columns = divideRoundingUp(levelExtent(texture.width, level), macroblock.width);
    const uint32_t rows = divideRoundingUp(levelExtent(texture.height, level), macroblock.height);

    // Starts as zeros, so bytes that makeClearBytes() leaves alone have a defined value.
    std::array<uint8_t, 16> value{};
    entry.makeClearBytes(value);
    // The plan is dereferenced without a test, so a pass may be converted only if its images have
    // one.
    const FastClearPlan plan = *image.planFastClear(entry.attachment);
    BlitDispatchParametersGen2_2::setupFastClearArguments(*arguments.cpu, value.data(), plan.target, 0, 0, columns,
                                                          rows);

    // Both factors are made even, so the product divides by 4 without remainder: 5 columns by 3
    // rows become 6 by 4, and with one header thread that is 24 / 4 = 6 vertices. The minimum of 1
    // below keeps the draw from being empty.
    const uint32_t headers = alignUp(columns, 2u) * alignUp(rows, 2u) * plan.headerThreads;
    // The values follow the field order of FastClearImage. For the texels of 15 macroblocks, a
    // texelThreads of 3 gives 45 / 3 = 15 vertices, and a texelThreads of 1 gives 15 / 4, rounded
    // up to 4.
    prepared = {entry.attachment,
                plan.texelSize,
                arguments.gpu,
                texture.getMetadataGPUAddress(image.slice, level, image.depthPlane, plane),
                std::max(headers / 4, 1u),
                texture.getGPUVirtualAddress(image.slice, level, image.depthPlane, plane),
                divideRoundingUp(columns * rows * plan.texelThreads, plan.texelThreads == 3 ? 3u : 4u)};
    return true;
}

// Compares the program just with the last one used, so callers must ask for equal keys in a row.
// Otherwise a program would be listed again and take another place in fastClearPrograms_, whose
// capacity is one header program plus one for each usual texel size.
const DriverVertexProgramVariant& RenderPassContext::useFastClearProgram(uint32_t key) {
    const DriverVertexProgramVariant& program =
        findOrCreateBlitProgramVariant(device, BlitVertexFastClearProgramKey(key));
    if (fastClearPrograms_.empty() || fastClearPrograms_.back() != &program) {
        fastClearPrograms_.push_back(&program);
        listProgram(program);
        // The spill need goes into the command record again only if the check reports that this
        // program requires it.
        if (pass_.geometry.spill.checkSpillParamsForVertex(program.spill_params)) {
            pass_.writeSpill(pass_.geometry);
        }
    }
    return program;
}

bool RenderPassContext::emitFastClearDraw(const DriverVertexProgramVariant& program, GpuAddress destination,
                                          GpuAddress arguments, uint32_t threads) {
    if (!reserveDrawStream(pools, Pool::DrawStream, sizeof(VertexShaderWords) + sizeof(VDM::Draw)) ||
        !loader_.reserveProgram(program.view(), kGeometryProgramPools)) {
        return false;
    }
    // Header and texel programs take the same layout: the arguments first, then the address to
    // write.
    GpuAddress table[] = {arguments, destination};
    loader_.emitVertexProgramVariantAndArguments(program, ArgumentSections::twoTables(nullptr, table));
    // A point has one vertex, so the vertex count equals the number of threads, and also the
    // primitive count passed to countDraw().
    stream().put(VDM::Draw::make(VDM::Primitive::Point, threads));
    countDraw(threads);
    return true;
}

}  // namespace ZQV
