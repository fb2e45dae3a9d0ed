// Lists the memory that a framebuffer's commands use, and puts its addresses into the commands.
#include "device/objects/zqva_rasterization_rate_map.h"
#include "platform/travik/trace.h"
#include "render/pass/zqvs_framebuffer.h"
#include "submission/zqva_context.h"
#include "submission/zqva_resource_group_usage.h"
#include "texture/zqvs_texture.h"

namespace ZQV {
namespace {

/// A block that the GPU reads. There are two kinds: one has a bit set for each layer of the pass, and the other has a
/// flag that is set if the rate map has several layers.
using FramebufferDataBlock = std::array<uint64_t, 32>;

enum FramebufferTraceCode : uint32_t {
    kTraceConvertedFormats = 322,
    kTraceColorActions = 323,
    kTraceDepthStencilActions = 324,
};

/// Calls `visit` with each image and its Framebuffer::ResourceMask bit.
template <class Visit>
void forEachImage(const Attachments& attachments, AttachmentMask present, Visit&& visit) {
    for (const unsigned index : SetBits(present)) {
        // The bit for a resolve target is found by shifting the attachment's bit by one, so in
        // ResourceMask each of these bits must be directly followed by the one for its resolve
        // target.
        const uint32_t group = index == kStencilAttachment ? Framebuffer::kStencil
                               : index == kDepthAttachment ? Framebuffer::kDepth
                                                           : Framebuffer::kColor;
        visit(attachments[index].image, group);
        if (attachments[index].resolveTarget) {
            visit(attachments[index].resolveTarget, group << 1);
        }
    }
}

}  // namespace

// Returns false if a pool has no room. Blocks that were already placed keep their address, so a
// repeated call places just the missing ones. It has to succeed before registers are assigned,
// because those take the addresses from here.
bool Framebuffer::allocateDatabufferResources(DataBufferAllocator& pools) {
    const auto place = [&](PlacedData& placed, Pool pool, const FramebufferDataBlock& block) {
        // A block is 256 bytes long and aligned to its own size. Alignment can skip up to 255
        // bytes, so 511 must be available.
        if (placed.address == 0 && pools.tryReserve(pool, 2 * sizeof block - 1)) {
            placed = {pools[pool].put(block, sizeof block), pools[pool].resource};
        }
        return placed.address != 0;
    };
    if (rateMap) {
        constexpr BitField<1> kIsLayered{};
        const FramebufferDataBlock flags{kIsLayered(rateMap->layerCount() > 1)};
        if (!place(tilingRateData_, Pool::RenderState, flags) ||
            !place(renderRateData_, Pool::FragmentArguments, flags)) {
            return false;
        }
    }
    if (layerCount > 1) {
        FramebufferDataBlock layers{};
        // Each word covers 64 layers. For 70 layers, the first word is full and the second has its
        // lowest 6 bits set. The 32 words suffice for 2048 layers.
        for (uint32_t first = 0; first < layerCount; first += 64) {
            layers[first / 64] = lowBits(layerCount - first);
        }
        return place(layerMask_, Pool::FragmentArguments, layers);
    }
    return true;
}

// Only keeps the resources alive, without saying how the GPU uses them. It takes no resource mask,
// so addGPUResources() retains even those images that it then leaves out of its list.
void Framebuffer::addAPIResources(ContextCommon& context) const {
    forEachImage(attachments_, masks_.attachmentMask,
                 [&](const AttachmentImage& image, uint32_t) { context.retainResource(image.resource); });
    context.retainObject(visibilityBuffer);
}

void Framebuffer::addGPUResources(ContextCommon& context, uint32_t resourceMask) const {
    addAPIResources(context);
    forEachImage(attachments_, masks_.attachmentMask, [&](const AttachmentImage& image, uint32_t group) {
        if (!(resourceMask & group) || image.texture->isMemoryless() || !image.resource) {
            return;
        }
        context.addResource(*image.resource, kUsageFragmentReadWrite);
        // Companions are listed for reading, although the image itself is also written. Entries
        // can be null.
        for (const NYQResource* companion : image.texture->companionResources()) {
            if (companion) {
                context.addResource(*companion, kUsageFragmentRead);
            }
        }
    });
    // This compares the whole mask instead of testing a bit, so a mask with a higher bit set lists
    // the buffer as well.
    if (resourceMask >= kVisibilityBuffer && visibilityBuffer) {
        constexpr ResourceUsage kUsage = kUsageReadWrite | kUsageFragmentReadWrite;
        context.addResource(*visibilityBuffer, kUsage);
        // The visibility buffer is reported to the tracker right here, whereas attachments are
        // reported by updateResourceGroupUsage().
        context.resourceGroupUsage.setAndBindResource(*visibilityBuffer, kUsage);
    }
    if (spillBuffer_) {
        context.addDriverResource(*spillBuffer_, kUsageFragmentRead);
    }
    // Takes no references: the context keeps the rate map alive, and the command buffer keeps its pools alive.
    const auto list = [&](const NYQResource* resource, ResourceUsage usage) {
        if (resource) {
            context.listWithoutHolding(*resource, usage);
        }
    };
    list(rateMap ? rateMap->resource() : nullptr, kUsageDriver);
    list(tilingRateData_.resource, kUsagePipelineState);
    list(renderRateData_.resource, kUsageFragmentRead);
    list(layerMask_.resource, kUsageFragmentRead);
}

void Framebuffer::updateResourceGroupUsage(ResourceGroupUsage& tracker) const {
    forEachImage(attachments_, masks_.attachmentMask,
                 [&](const AttachmentImage& image, uint32_t) { image.track(tracker); });
}

RenderTargetRec Framebuffer::renderTargetRec() const {
    return {0, 0, width, height, rasterSampleCount, samplePositions, bytesPerPixel, tileWidth, tileHeight};
}

void Framebuffer::assignSampleConfiguration(ZQV3DCommandRec& record) const {
    record.target = renderTargetRec();
    record.layerCount = layerCount;
    record.hasPhysicalSize = rateMap != nullptr;
    if (rateMap) {
        // The rate map has two horizontal functions, whose sizes can differ, and one vertical
        // function. The larger width has room for both.
        record.physicalWidth = std::max(rateMap->horizontal(0).physicalSize, rateMap->horizontal(1).physicalSize);
        record.physicalHeight = rateMap->vertical().physicalSize;
    }
}

void Framebuffer::assignRateMapRegisters(ZQVTACommandRec& tiling, ZQV3DCommandRec& render) const {
    if (!rateMap) {
        return;
    }
    const WarpGpuTables& tables = rateMap->gpuTables();
    // Finds a table's GPU address from its offset in the CPU's view, so both must have the same
    // layout. The argument must be a reference into `tables`: a copy would have an unrelated
    // address.
    const auto addressOf = [&](const auto& table) {
        return rateMap->gpuTablesAddress() +
               (reinterpret_cast<uintptr_t>(&table) - reinterpret_cast<uintptr_t>(&tables));
    };
    // If the pass has smaller tiles than the rate map, the GPU needs the table that also has the midpoints of the rate
    // map's tiles.
    const std::pair<uint32_t, uint32_t> axes[] = {{0, tileWidth}, {WarpGpuTables::kVerticalAxis, tileHeight}};
    // Horizontal comes first, then vertical. The tiling command takes its table addresses reduced
    // by a bias, while the render command takes them as they are. The finer table is chosen for
    // each axis by itself, so tiles that are smaller in one direction affect just that direction.
    for (size_t index = 0; index < std::size(axes); ++index) {
        const auto [axis, tileSize] = axes[index];
        render.rateTables[index] = addressOf(tables.functions[axis]);
        tiling.rateTables[index] = render.rateTables[index] - ZQVTACommandRec::kRateTableBias;
        tiling.rateTileTables[index] = addressOf((tileSize < kWarpTileSize ? tables.positions : tables.tiles)[axis]) -
                                       ZQVTACommandRec::kRateTableBias;
    }
    // Both data addresses come from allocateDatabufferResources(), which places these blocks only
    // for passes with a rate map.
    tiling.rateData = tilingRateData_.address;
    tiling.rateMapControl = rateMap->minificationLimit();
    render.rateData = renderRateData_.address;
}

void Framebuffer::traceFramebufferEvents(uint64_t commandBufferTraceID, uint64_t encoderTraceID) const {
    if (!TravikTraceEnabled()) {
        return;
    }
    const auto trace = [&](FramebufferTraceCode code, uint64_t first, uint64_t second = 0) {
        // Events without any bit set are left out, so a pass that neither loads nor stores colour
        // has no event for colour actions.
        if ((first | second) != 0) {
            TravikDeviceTraceEvent(nullptr, kTravikTraceClassDriver, code, commandBufferTraceID, encoderTraceID, first,
                                   second);
        }
    };
    // These bits show the actions the pass asks for. They can differ from transfersOf(), which
    // also considers what draws use and where the pass is split.
    uint16_t transfers = 0;
    for (const uint32_t index : {kDepthAttachment, kStencilAttachment}) {
        transfers |= (testBit(masks_.loadMask, index) ? DepthStencilTransfer::load(index) : 0) |
                     (testBit(masks_.storeMask, index) ? DepthStencilTransfer::store(index) : 0);
    }
    trace(kTraceColorActions, masks_.loadMask & kColorAttachmentMask, masks_.storeMask & kColorAttachmentMask);
    trace(kTraceDepthStencilActions, transfers);
    trace(kTraceConvertedFormats, convertedFormatMask);
}

}  // namespace ZQV
