// Treats the tiles of a pass as the GPU's programs would, and tells what its images hold in the end: not which pixels,
// but where they come from.
#pragma once

#include "tests/render/render_fixture.h"
#include "tests/support/blit_decoder.h"
#include "tests/support/stored_image.h"

#include <ostream>

namespace ZQV {

/// A fast clear draws to memory.
inline bool drawsTiles(const KernelCommand& command) {
    // The kind is compared first, so that the record is read as a render command only if it is
    // one.
    return command.head().kind == SegmentKind::Render && !recordOf(command).tiling.isFastClear;
}

inline bool dispatchesTiles(const RenderStep& draw) {
    return VDM::DrawWord::kPrimitive.get<VDM::Primitive>(draw.words[0]) == VDM::Primitive::TileDispatch;
}

/// The application's draws, known by their first vertex.
inline Words drawnSteps(const KernelCommand& command) {
    // Commands that draw no tiles go through an empty list and give no steps. Draws that start at
    // vertices 3 and 4, with a visibility clear between them, give {3, 4}.
    Words steps;
    for (const RenderStep& draw : drawsTiles(command) ? test::drawsOf(command) : test::RenderSteps()) {
        if (!clearsVisibility(draw) && !dispatchesTiles(draw)) {
            steps.push_back(draw.as<VDM::Draw>().vertexStart);
        }
    }
    return steps;
}

/// What an image holds: how it began, and the draws that have changed it since.
struct Contents {
    // Has a meaning only in a promise, where it matches every beginning. The draws must still
    // agree.
    static constexpr const char* kAnything = "anything";

    Contents resolved() const { return {start, draws, true}; }
    bool keeps(const Contents& promise) const {
        // As string views the two are compared by their text. Comparing the pointers would depend
        // on where the literals are stored.
        const std::string_view promised = promise.start, found = start;
        // All samples of a cleared image are alike.
        const bool isFlat = draws.empty() && (found == "cleared" || promised == kAnything);
        // A cleared image without draws meets a promise whether resolved or not. Once draw 3 has
        // changed it, an unresolved image no longer meets a resolved promise with the same draws.
        return (promised == kAnything || promised == found) && draws == promise.draws &&
               (isFlat || isResolved == promise.isResolved);
    }
    // GoogleTest finds this by argument-dependent lookup and uses it in failure messages, for
    // example "resolved: cleared, 3, 4".
    friend void PrintTo(const Contents& contents, std::ostream* out) {
        *out << (contents.isResolved ? "resolved: " : "") << contents.start;
        for (const uint32_t draw : contents.draws) {
            *out << ", " << draw;
        }
    }

    // The default stands for memory that no played command has written, since the map creates such
    // entries on first use. Only the pointer is kept, so it should be given string literals.
    const char* start = "old";
    Words draws{};
    bool isResolved = false;
};

/// The tiles of one layer of a pass, and the memory behind them, by the address of an image's pixels.
class TilePlayer {
public:
    /// Tells whether a draw changes an attachment.
    using Changes = std::function<bool(uint32_t draw, uint32_t attachment)>;

    /// All images are squares of this size.
    TilePlayer(const BlitDecoder& decoder, uint32_t side, uint32_t layer, Changes changes, bool runsOutOfMemory)
        : decoder_(decoder),
          side_(side),
          layer_(layer),
          changes_(std::move(changes)),
          runsOutOfMemory_(runsOutOfMemory) {}

    // Takes Render and FastRender segments, in the order of submission, because memory_ carries
    // the result of each one over to the next. A pass is played as load, draws, store. tile_ is
    // refilled by the loads, so nothing passes from one command to another except through memory.
    void play(const KernelCommand& command) {
        command_ = &command;
        // Such a segment has no draws to apply here: depth and stencil are loaded and stored
        // again, which is enough to follow a copy or a resolve.
        if (command.head().kind == SegmentKind::FastRender) {
            const DepthStencilWords words = command.record<ZQVFastRenderCommandRec>().common.depthStencil;
            loadDepthAndStencil(words);
            return storeDepthAndStencil(words);
        }
        const ZQV3DCommandRec render = recordOf(command).render;
        // A fast clear has no tile programs to decode. The image that a draw clears is found
        // through the pointer at register 2 of its vertex state, and its former contents are
        // dropped.
        if (!drawsTiles(command)) {
            for (const RenderStep& draw : test::drawsOf(command)) {
                if (!clearsVisibility(draw)) {
                    memory_[registersAt(command, draw.state->vertexProgram()).pointer(2)] = {"cleared"};
                }
            }
            return;
        }
        // A partial render differs from the full one only in its background and end-of-tile
        // programs, so these are replaced in a copy of the common part.
        ZQV3DCommandCommonRec partial = render.common;
        partial.background = render.partialBackground;
        partial.endOfTile = render.partialEndOfTile;
        const DecodedTiles tiles = decoder_.decodeTiles(command, render.common, render.target);
        const DecodedTiles partialTiles = decoder_.decodeTiles(command, partial, render.target);
        loadColors(tiles);
        loadDepthAndStencil(tiles.depthStencil);
        for (const uint32_t draw : drawnSteps(command)) {
            for (uint32_t attachment = 0; attachment < kAttachmentCount; ++attachment) {
                if (changes_(draw, attachment)) {
                    tile_[attachment].draws.push_back(draw);
                }
            }
            // Acts as if memory ran out after every draw. Colors go out and come back through the
            // partial programs, so one that they fail to store or reload shows up as wrong
            // contents at the end. Depth and stencil stay in tile_ meanwhile.
            if (runsOutOfMemory_ && !render.cannotSplit) {
                storeColors(partialTiles);
                loadColors(partialTiles);
            }
        }
        storeColors(tiles);
        storeDepthAndStencil(tiles.depthStencil);
    }

    // Addresses that were only loaded are included too, with their "old" contents, because at()
    // creates an entry for each address it is asked for.
    const std::map<GpuAddress, Contents>& memory() const { return memory_; }

private:
    // Each access through here also checks that the command lists the memory it uses. It needs
    // command_, so it works only within play().
    Contents& at(GpuAddress address) {
        if (!command_->canReach(address)) {
            test::failDecoding("a tile's memory at 0x%lx is not listed", address);
        }
        return memory_[address];
    }
    Contents& at(const DepthStencilSurfaceWords& surface) {
        // emplace() keeps the first owner and returns it. If headers at 0x9000 were first seen
        // with pixels at 0x1000, a later surface that pairs them with 0x2000 fails the
        // expectation.
        if (surface.metadataAddress) {
            EXPECT_EQ(ownersOfHeaders_.emplace(surface.metadataAddress, surface.address).first->second,
                      surface.address);
        }
        // The stride is stored as a number of units less one. A field of 3 with small units means
        // (3 + 1) * 128 = 512 bytes per layer, so layer 2 begins 1024 bytes after the surface's
        // address.
        const uint64_t unit = DepthStencilSurfaceWords::kLargeUnits.get(surface.layerStride) ? kTileBytes : 128;
        return at(surface.address +
                  layer_ * (DepthStencilSurfaceWords::kLayerUnits.get(surface.layerStride) + 1) * unit);
    }
    GpuAddress addressOf(const StoredImage& image) const {
        // A volume is checked against the depth of the chosen level, as its slices become fewer
        // from level to level. An array has the same number of layers at each level.
        const bool isVolume = image.layout().hardware.is3D();
        if (layer_ >= (isVolume ? image.depth(image.level()) : image.layout().arrayLength)) {
            test::failDecoding("an image has no layer %u", layer_);
        }
        return isVolume ? image.pixelAddress(image.level(), layer_)
                        : image.ofArraySlice(layer_).pixelAddress(image.level(), 0);
    }

    void loadColors(const DecodedTiles& tiles) {
        for (uint32_t slot = 0; slot < kColorAttachmentCount; ++slot) {
            // A load takes precedence over a clear. A slot with neither becomes "undefined" rather
            // than keeping what it held, so a missing load can't go unnoticed.
            tile_[slot] = testBit(tiles.loadMask, slot) ? at(addressOf(StoredImage::readThrough(tiles.sources[slot])))
                          : tiles.isCleared(slot)       ? Contents{"cleared"}
                                                        : Contents{"undefined"};
        }
    }
    void storeColors(const DecodedTiles& tiles) {
        // Bits from kColorAttachmentCount up are resolve targets of the same slots: bit
        // kColorAttachmentCount + 2 writes the tile of slot 2, marked as resolved.
        for (const unsigned slot : SetBits(tiles.storeMask)) {
            const Contents& tile = tile_[slot % kColorAttachmentCount];
            at(addressOf(StoredImage::writtenThrough(tiles.targets[slot]))) =
                slot < kColorAttachmentCount ? tile : tile.resolved();
        }
    }

    void loadDepthAndStencil(const DepthStencilWords& words) {
        for (uint32_t aspect = 0; aspect < std::size(words.aspects); ++aspect) {
            const bool loads = words.control & kDepthStencilAspects[aspect].load;
            tile_[kDepthAttachment + aspect] = loads ? at(words.aspects[aspect].load) : Contents{"cleared"};
        }
        // Remembers how many draws the depth came with, so that the store can tell whether this
        // pass added one.
        loadedDepthDraws_ = tile_[kDepthAttachment].draws.size();
    }
    void storeDepthAndStencil(const DepthStencilWords& words) {
        const bool resolves[] = {DepthStencilWords::kDepthResolveFilter.get(words.control) != 0,
                                 DepthStencilWords::kStencilResolveFilter.get(words.control) != 0};
        for (uint32_t aspect = 0; aspect < std::size(words.aspects); ++aspect) {
            const Contents& tile = tile_[kDepthAttachment + aspect];
            // Only depth can be skipped. If it was loaded with two draws and still has two,
            // nothing is written and memory keeps what it had; a third draw makes the store
            // happen. Depth that was cleared and never drawn to counts as unchanged too, with zero
            // draws on both sides.
            const bool isSkipped = kDepthAttachment + aspect == kDepthAttachment &&
                                   DepthStencilWords::kSkipsCleanDepth.get(words.control) != 0 &&
                                   tile.draws.size() == loadedDepthDraws_;
            if ((words.control & kDepthStencilAspects[aspect].store) && !isSkipped) {
                // Width and height are encoded less one, so a side of 256 must appear as 255 in
                // both fields.
                EXPECT_EQ(words.size, DepthStencilWords::kWidth(side_ - 1) | DepthStencilWords::kHeight(side_ - 1));
                at(words.aspects[aspect].store) = resolves[aspect] ? tile.resolved() : tile;
            }
        }
    }

    // Held by reference, so the decoder must outlive the player.
    const BlitDecoder& decoder_;
    const uint32_t side_;
    const uint32_t layer_;
    const Changes changes_;
    const bool runsOutOfMemory_;
    const KernelCommand* command_ = nullptr;
    // Color slots come first; depth is at kDepthAttachment and stencil right after it.
    std::array<Contents, kAttachmentCount> tile_;
    size_t loadedDepthDraws_ = 0;
    std::map<GpuAddress, Contents> memory_;
    std::map<GpuAddress, GpuAddress> ownersOfHeaders_;  ///< Each image of depth or stencil has headers of its own.
};

}  // namespace ZQV
