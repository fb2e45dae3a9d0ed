// Random copies, fills, clears and mipmap chains. Each is carried out on the live memory and compared with what its
// call promises. BLIT_SEED and BLIT_COUNT choose others than the usual ones; a seed is one call, made in both
// generations.
#include "blit/zqvs_blit_types.h"
#include "platform/system/host.h"
#include "tests/blit/blit_fixture.h"
#include "tests/blit/random_resources.h"
#include "tests/support/blit_player.h"
#include "tests/support/process.h"
#include "tests/support/promised_memory.h"

#include <nyxel/render_encoder.h>
#include <nyxel/render_encoder4.h>
#include <nyxel/render_pass.h>
#include <nyxel/tensor.h>

namespace ZQV {
namespace {

using enum NYQTextureType;
using test::Dice;

std::string describeBox(NYQOrigin origin, NYQSize size) {
    return sys::format("%lu x %lu x %lu at (%lu, %lu, %lu)", size.width, size.height, size.depth, origin.x, origin.y,
                       origin.z);
}

/// Textures can lie in the application's own bytes.
struct InternalHost {
    // The flag stays set: nothing in this class puts it back when the object goes.
    InternalHost() { sys::host().internalBuild = true; }
};

// A seed fixes the dice, the dice fix the resources and the calls, and the calls wait in `calls_`
// until `checkCalls` runs them. A run compares two memories: the promised one, on which the call
// is modelled, and the live one, on which the decoded blits are played. `InternalHost` stands
// before `BlitTest` because bases are constructed in that order, so the host flag is set by the
// time the fixture's constructor runs.
class RandomBlits : InternalHost, public BlitTest {
protected:
    using Bytes = RandomResources::Bytes;

    /// One level of one slice, with its extents in elements.
    struct Place {
        // `slice` and `level` are drawn through `layout`, and members are initialised in the order
        // of their declaration, so `texture` and `layout` have to stay declared first. Swapping
        // `slice` and `level` would change what a seed stands for.
        Place(Dice& dice, NYQTexture& object)
            : texture(&object),
              layout(impl(object)),
              slice(dice.below(layout.sliceCount())),
              level(dice.below(layout.viewLevelCount)) {
            // `level` counts from the view's first level, while the layout's functions count from
            // the texture's own. A view that begins at level 2 finds its level 1 at stored level
            // 3.
            const uint32_t stored = layout.viewBaseLevel + level;
            const BlockSize blocks = layout.levelSizeInBlocks(stored);
            extent = {blocks.width, blocks.height, layout.levelDepth(stored)};
            pixels = {layout.levelWidth(stored), layout.levelHeight(stored), layout.levelDepth(stored)};
        }

        // Compares where the two levels begin and not the texture pointers, so two objects that
        // show the same memory are recognised too.
        bool sharesMemoryWith(const Place& other) const {
            const Subresource own(*texture, slice, level), others(*other.texture, other.slice, other.level);
            return own.position(0).address == others.position(0).address;
        }

        NYQTexture* texture;
        // A reference into the texture. A place copied into a queued call is therefore valid only
        // while the stock holds that texture.
        const Texture& layout;
        uint32_t slice;
        uint32_t level;
        // In blocks for width and height, in planes for depth. Random positions are drawn in this
        // unit, so that they fall on block boundaries.
        NYQSize extent;
        // The same level in pixels, which need not be a multiple of the block. Boxes at the edge
        // are cut to it.
        NYQSize pixels;
    };

    // `check` skips a generation that is not listed here. A derived test narrows the list before
    // it calls `runCalls`.
    std::vector<Generation> generations{Generation::Classic, Generation::Newer};

    /// Makes the calls that a seed stands for: one, or several in one encoder.
    void runCall(uint64_t seed) {
        // Kept for the failure message and for the order of playing, which depends on whether the
        // seed is odd.
        seed_ = seed;
        // The dice live in the stock, so this must come before the first `dice()`. A new stock for
        // each seed lets a single seed be repeated without those before it.
        stock_.emplace(*device, *residency, seed);
        // Counts choices, not queued calls. A choice may add nothing, as when a copy would overlap
        // itself, or two calls, as when a fill is followed by one with a colour. Passes and
        // invalidations are checked at once and do not join the others in their encoder.
        for (uint32_t count = dice().oneIn(3) ? dice().between(2, 5) : 1; count != 0; --count) {
            // Entries that stand here twice get a larger share. Adding, removing or moving an
            // entry gives old seeds another meaning.
            dice().choose([&] { copyBuffer(); }, [&] { fillBuffer(); }, [&] { copyWithBuffer(); },
                          [&] { copyWithBuffer(); }, [&] { copyRegion(); }, [&] { copyRegion(); },
                          [&] { copySubresources(); }, [&] { fillTexture(); }, [&] { fillTexture(); },
                          [&] { changeStorage(); }, [&] { makeMipmaps(); }, [&] { clearInPass(); },
                          [&] { copyTensor(); });
        }
        // The queued calls hold plain pointers to the stock's resources, so they must have run
        // before the stock is reset.
        checkCalls();
        stock_.reset();
    }

    /// Those that the process's variables choose.
    void runCalls(uint64_t count) {
        // With BLIT_SEED=40 and BLIT_COUNT=3 the seeds 40, 41 and 42 run. The loop ends at the
        // first failure, so the message is about one seed.
        const uint64_t first = test::numberFromEnvironment("BLIT_SEED", 1);
        count = test::numberFromEnvironment("BLIT_COUNT", count);
        for (uint64_t seed = first; seed < first + count && !HasFailure(); ++seed) {
            runCall(seed);
            // Submissions recorded for one seed are dropped before the next, so they do not pile
            // up over a long run.
            submissions.clear();
        }
        // Counts checks and not seeds: a seed usually adds one for each generation, none if its
        // calls were dropped, and more if it holds passes.
        std::fprintf(stderr, "%lu calls\n", callCount_);
    }

private:
    static const Texture& impl(const NYQTexture& texture) { return ZQVQ7TFamilyTexture::implOf(texture); }
    // Valid only between `emplace` and `reset` in `runCall`, as it reads through the optional
    // stock.
    Dice& dice() { return stock_->dice; }

    // The check.

    /// A call on any of the three that answer it.
    struct Call {
        std::string description;
        std::function<void(PromisedMemory&)> promise;
        std::function<void(NYQBlitCommandEncoder&)> classic;
        std::function<void(NYQ4ComputeCommandEncoder&)> newer;
    };

    // Queues a call. The one generic lambda is turned into three functions, so its body must
    // compile for the promised memory and for both encoders. The overload that takes a generation
    // does not queue but runs at once.
    void check(const std::string& description, auto call) { calls_.push_back({description, call, call, call}); }

    void checkCalls() {
        // A lossy texture can take only what was chosen for it.
        const std::vector<Call> calls = std::exchange(calls_, {});
        // `calls_` has been emptied by now, so returning here leaves nothing behind for the next
        // seed. The list is empty when the chosen calls were dropped or have checked themselves.
        if (calls.empty() || (calls.size() > 1 && stock_->mayLoseBits())) {
            return;
        }
        std::string description;
        for (const Call& call : calls) {
            description += (description.empty() ? "" : ";\n") + call.description;
        }
        // The promises are applied in the order of the calls, so a later one works on what an
        // earlier one has left.
        const auto promise = [&](PromisedMemory& e) {
            for (const Call& call : calls) {
                call.promise(e);
            }
        };
        check(Generation::Classic, description, promise, [&] {
            return classic([&](NYQBlitCommandEncoder& e) {
                for (const Call& call : calls) {
                    call.classic(e);
                }
            });
        });
        check(Generation::Newer, description, promise, [&] {
            return newer([&](NYQ4ComputeCommandEncoder& e) {
                for (const Call& call : calls) {
                    call.newer(e);
                    // The promise lets each call see the results of those before it. In the newer
                    // encoder this barrier between blit stages asks for that order; the classic
                    // path makes its calls without one.
                    e.barrierAfterEncoderStages(NYQStageBlit, NYQStageBlit, 0);
                }
            });
        });
    }

    /// `promise` makes the call on the promised memory, `play` on the device.
    void check(Generation generation, const std::string& description, auto promise, auto play) {
        // After a failure nothing more is run, so the second generation adds no message of its own
        // to that of the first.
        if (HasFailure() || std::ranges::count(generations, generation) == 0) {
            return;
        }
        // Filled for each generation, because the run before has written to the same resources. It
        // has to come before both the promise and the play, which start from these contents.
        stock_->fill();
        PromisedMemory expected(*device);
        std::string outcome;
        // A stream that cannot be decoded becomes the outcome of this call, so it is reported with
        // its seed and description instead of ending the test by an exception.
        try {
            // Made before the player writes: the promise needs the sources as they were before the
            // call, and source and destination may be one resource.
            promise(expected);
            const DecodedBlits blits = play();
            BlitPlayer player(*device);
            // Odd seeds play the late ones first and even seeds play in the usual order, and both
            // are held to the same promise. Since the choice hangs on the seed, repeating a seed
            // repeats its order.
            seed_ % 2 != 0 ? player.playLateOnesFirst(blits) : player.play(blits);
            // A write to a resource that the promise does not name would not show up as a
            // difference in a named one, so it is looked for separately. If there are several, the
            // last one found is reported.
            for (const NYQResource* resource : player.writtenResources()) {
                outcome = expected.expects(resource)
                              ? outcome
                              : sys::format("%lu bytes of kind %u are written, which the call does not name",
                                            resource->res().allocatedSize, toUnderlying(resource->res().kind));
            }
            // Contents are compared only if there was no stray write, which is the more telling
            // message.
            outcome = outcome.empty() ? expected.firstDifference() : outcome;
            // Checked last, so this message replaces one that was found before it.
            if (generation == Generation::Classic && !listsAsWritten(player.writtenResources())) {
                outcome = "what is written is listed as if it were only read";
            }
        } catch (const test::DecodeError& error) {
            outcome = error.what();
        }
        ++callCount_;
        // An empty outcome means that the promise was kept. The message begins with the settings
        // that repeat just this seed.
        EXPECT_EQ(outcome, "") << "BLIT_SEED=" << seed_ << " BLIT_COUNT=1, "
                               << (generation == Generation::Classic ? "classic: " : "newer: ") << description;
    }

    /// The newer interface's residency sets say nothing of writes.
    bool listsAsWritten(const std::set<const NYQResource*>& written) const {
        // One command that lists the resource with the write bit is enough, whichever command did
        // the writing. A command that does not list the resource counts as usage 0, and an empty
        // set passes.
        const std::vector<test::KernelCommand> commands = segments();
        return std::ranges::all_of(written, [&](const NYQResource* resource) {
            return std::ranges::any_of(commands, [&](const test::KernelCommand& command) {
                return (command.usageOf(*resource).value_or(0) & kUsageShaderWrites) != 0;
            });
        });
    }

    /// A part of a length, and often all of it.
    std::pair<uint64_t, uint64_t> anyPart(uint64_t length) {
        // The length must be at least 1, and the part is then not empty. For a length of 10 and a
        // first of 7, the part is either the 3 that remain or between 1 and 3.
        const uint64_t first = dice().flip() ? 0 : dice().below(length);
        return {first, dice().flip() ? length - first : dice().between(1, length - first)};
    }
    /// A box in pixels. At the level's edge, it may cut a block.
    NYQRegion anyBox(const Place& place) {
        const BlockSize block = place.layout.block;
        // Drawn in elements and multiplied by the block afterwards, so the origin is aligned to
        // blocks as it stands.
        const auto [x, width] = anyPart(place.extent.width);
        const auto [y, height] = anyPart(place.extent.height);
        const auto [z, depth] = anyPart(place.extent.depth);
        const NYQOrigin origin{x * block.width, y * block.height, z};
        // A level 10 pixels wide with blocks of 4 has 3 elements. For x = 1 and a width of 2 the
        // origin is 4 and the width is min(8, 10 - 4) = 6, which ends at the level's edge in the
        // middle of a block.
        return {origin,
                {std::min(width * block.width, place.pixels.width - origin.x),
                 std::min(height * block.height, place.pixels.height - origin.y), depth}};
    }

    // The calls.

    void copyBuffer() {
        NYQBuffer* source = stock_->newBuffer(dice().upTo(dice().oneIn(4) ? 200'000 : 5'000));
        // Half of the copies stay within one buffer, and nothing here keeps their ranges apart, so
        // they may overlap.
        NYQBuffer* destination = dice().flip() ? source : stock_->newBuffer(dice().upTo(50'000));
        const uint64_t size = dice().upTo(std::min(source->length(), destination->length()));
        // The added 1 allows the last possible start and keeps the range from being empty: if the
        // size is the whole length, `below(1)` leaves only 0.
        const uint64_t from = dice().below(source->length() - size + 1),
                       to = dice().below(destination->length() - size + 1);
        check(sys::format("%lu bytes from %lu to %lu, %s", size, from, to,
                          source == destination ? "in one buffer" : "between buffers"),
              [=](auto& e) { e.copyFromBuffer(source, from, destination, to, size); });
    }

    void fillBuffer() {
        NYQBuffer* buffer = stock_->newBuffer(dice().upTo(5'000));
        const auto [start, length] = anyPart(buffer->length());
        const bool isLong = dice().flip();
        check(sys::format("fill %lu bytes from %lu with %u", length, start, isLong ? 4 : 1), [=](auto& e) {
            // The four bytes of the pattern differ, so a pattern begun at the wrong byte shows.
            // Neither start nor length is rounded to four.
            isLong ? e.fillBufferWithPattern4(buffer, {start, length}, 0x04030201)
                   : e.fillBuffer(buffer, {start, length}, 7);
        });
    }

    void copyWithBuffer() {
        const Place place(dice(), *stock_->newTextureOfAnyType());
        const Texture& texture = place.layout;
        // A format with a stencil plane has that plane copied half of the time. The size of an
        // element then comes from plane 1, and the options further down must say the same.
        const bool isStencil = texture.format->hasStencilPlane() && dice().flip();
        const uint64_t elementBytes = texture.elementBytes(isStencil ? 1 : 0);
        const auto [origin, size] = anyBox(place);
        // The box may cut a block at the edge, but the buffer holds whole ones: 6 pixels with
        // blocks of 4 take 2 elements.
        const uint64_t width = divideRoundingUp<uint64_t>(size.width, texture.block.width);
        const uint64_t height = divideRoundingUp<uint64_t>(size.height, texture.block.height);

        // Offset, rows and gaps between images are multiples of this. For a stock that may lose
        // bits it is at least 16, so 3 elements of 4 bytes make rows of 16 bytes instead of 12.
        const uint64_t unit = stock_->mayLoseBits() ? std::max<uint64_t>(16, elementBytes) : elementBytes;
        uint64_t offset = unit * dice().below(4), bytesPerRow = alignUp(width * elementBytes, unit);
        // Rows are left as tight as the unit allows, aligned to 16 elements, widened by up to 19
        // units, or made very long.
        dice().choose([] {}, [&] { bytesPerRow = alignUp(bytesPerRow, 16 * elementBytes); },
                      [&] { bytesPerRow += unit * dice().below(20); },
                      [&] {
                          // The added stride is between 2^18 and 2^21 bytes, or a little more by
                          // rounding. With at most 8 rows in the whole box, the buffer stays near
                          // 16 MiB at worst.
                          if (height * size.depth <= 8) {  // As a part of a very wide picture.
                              bytesPerRow += roundUp(uint64_t{1} << dice().between(18, 21), unit);
                          }
                      });
        // The gap is in units and not in rows, so an image need not be a whole number of rows
        // long.
        const uint64_t bytesPerImage = bytesPerRow * height + unit * dice().below(3);
        // Room for the last image in full, with its padding, and up to 99 bytes behind it. With an
        // offset of 8, rows of 12, 2 rows, a gap of 4 and a depth of 2, that is 8 + 28 * 2 = 64
        // bytes and the tail.
        NYQBuffer* buffer = stock_->newBuffer(offset + bytesPerImage * size.depth + dice().below(100));
        const NYQBlitOptions options = isStencil ? NYQBlitOptionStencilFromDepthStencil : NYQBlitOptionNone;
        const bool toTexture = dice().flip();
        check(sys::format("%s %s, slice %u, level %u of %s, rows of %lu, images of %lu, offset %lu, options %lu",
                          toTexture ? "buffer to" : "to buffer from", describeBox(origin, size).c_str(), place.slice,
                          place.level, describe(*place.texture).c_str(), bytesPerRow, bytesPerImage, offset, options),
              [=](auto& e) {
                  toTexture ? e.copyFromBuffer(buffer, offset, bytesPerRow, bytesPerImage, size, place.texture,
                                               place.slice, place.level, origin, options)
                            : e.copyFromTexture(place.texture, place.slice, place.level, origin, size, buffer, offset,
                                                bytesPerRow, bytesPerImage, options);
              });
    }

    void copyRegion() {
        NYQTexture* source = stock_->newTextureOfAnyType();
        // One in five copies goes to the same texture, where the two places can turn out to be the
        // same level.
        NYQTexture* destination = dice().oneIn(5) ? source : stock_->newPartnerOf(*source);
        Place from(dice(), *source), to(dice(), *destination);
        // The rows of a box lie one behind the other in a texture buffer.
        const auto fold = [&](Place& place, const Place& other) {
            // For a texture buffer of 100 elements and a partner 8 high, a drawn height of 8
            // leaves a width of 100 / 8 = 12. The box then takes at most 96 elements and cannot
            // run past the end.
            if (place.layout.isTextureBuffer() && !other.layout.isTextureBuffer()) {
                place.extent.height = dice().upTo(std::min(place.extent.width, other.extent.height));
                place.extent.width /= place.extent.height;
                place.pixels = place.extent;
            }
        };
        // At most one of these two does anything, since each needs its own side to be a texture
        // buffer and the other side not to be one.
        fold(from, to);
        fold(to, from);
        // Draws a count that fits both sides, then a start on each. Lengths of 10 and 6 with a
        // count of 4 allow starts 0 to 6 and 0 to 2. The braces are evaluated from left to right,
        // which keeps a seed's draws in order.
        const auto pick = [&](uint64_t fromLength, uint64_t toLength) {
            const uint64_t count =
                dice().flip() ? std::min(fromLength, toLength) : dice().upTo(std::min(fromLength, toLength));
            return std::array<uint64_t, 3>{dice().below(fromLength - count + 1), dice().below(toLength - count + 1),
                                           count};
        };
        const auto [fromX, toX, width] = pick(from.extent.width, to.extent.width);
        auto [fromY, toY, height] = pick(from.extent.height, to.extent.height);
        // A texture buffer has no second row to start in. The folded height serves only to limit
        // how many rows follow one another.
        fromY = from.layout.isTextureBuffer() ? 0 : fromY;
        toY = to.layout.isTextureBuffer() ? 0 : toY;
        const auto [fromZ, toZ, depth] = pick(from.extent.depth, to.extent.depth);
        const bool isOneLevel = from.sharesMemoryWith(to);
        const auto isApart = [](uint64_t a, uint64_t b, uint64_t length) { return a + length <= b || b + length <= a; };
        // Two boxes overlap only if they do so on all three axes, so being apart on one is enough.
        // With a width of 4, x = 0 and x = 4 are apart because 0 + 4 <= 4. An overlapping copy is
        // dropped, and this choice queues nothing.
        if (isOneLevel && !isApart(fromX, toX, width) && !isApart(fromY, toY, height) && !isApart(fromZ, toZ, depth)) {
            return;
        }
        // The destination's pixels count, on both sides.
        const BlockSize block = to.layout.block;
        // If the destination has blocks of 4 x 4 and the source has single pixels as elements,
        // element 2 of the source is given as 8.
        const NYQOrigin sourceOrigin{fromX * block.width, fromY * block.height, fromZ};
        const NYQOrigin origin{toX * block.width, toY * block.height, toZ};
        // Cut to the destination's level, whose last block may be incomplete, by the same
        // reckoning as in `anyBox`.
        const NYQSize size{std::min(width * block.width, to.pixels.width - origin.x),
                           std::min(height * block.height, to.pixels.height - origin.y), depth};
        check(sys::format("%s, slice %u, level %u of %s to (%lu, %lu, %lu), slice %u, level %u of %s",
                          describeBox(sourceOrigin, size).c_str(), from.slice, from.level, describe(*source).c_str(),
                          origin.x, origin.y, origin.z, to.slice, to.level,
                          source == destination ? "itself" : describe(*destination).c_str()),
              [=](auto& e) {
                  e.copyFromTexture(source, from.slice, from.level, sourceOrigin, size, destination, to.slice, to.level,
                                    origin);
              });
    }

    /// The newer encoder has a short form for all that two textures share, from where they are equally large.
    void copyWhole() {
        NYQTexture* source = stock_->newTexture();
        // How many times the sides are halved, from 0 to 3. A source of 64 x 16 halved twice gives
        // 16 x 4, the size of its own level 2, and that is where the two begin to match.
        const uint32_t smaller = dice().below(4);
        NYQTexture* destination = stock_->newTexture([&](NYQTextureDescriptor& descriptor) {
            const auto [width, height, depth] = levelSize(*source, 0);
            const auto halved = [&](uint64_t side) { return std::max<uint64_t>(side >> smaller, 1); };
            descriptor.pixelFormat = source->pixelFormat();
            descriptor.textureType = source->textureType();
            descriptor.width = halved(width);
            descriptor.height = halved(height);
            descriptor.depth = halved(depth);
            descriptor.arrayLength = isArrayType(descriptor.textureType) ? dice().upTo(4) : 1;
            // The bit width of the longest side is the length of a full chain: 16 has 5 levels,
            // namely 16, 8, 4, 2 and 1.
            descriptor.mipmapLevelCount =
                dice().between(1, std::bit_width(std::max({descriptor.width, descriptor.height, descriptor.depth})));
        });
        // Lets the larger texture be the destination too, so that the matching level is searched
        // for on either side.
        if (dice().flip()) {
            std::swap(source, destination);
        }
        const Texture &from = impl(*source), &to = impl(*destination);
        uint32_t fromLevel = 0, toLevel = 0;
        // Moves `level` on until that level is as large as the other texture's first. If there is
        // none, `level` is left at the count, which is not a valid level.
        const auto findLevel = [](NYQTexture& larger, NYQTexture& other, uint32_t& level) {
            const uint32_t count = impl(larger).viewLevelCount;
            while (level < count && levelSize(larger, level) != levelSize(other, 0)) {
                ++level;
            }
            return level < count;
        };
        // The failed first search has left `fromLevel` past the end, so it is put back to 0 before
        // the search goes the other way. At least one of the two levels is therefore 0.
        if (from.format != to.format || (!findLevel(*source, *destination, fromLevel) &&
                                         (fromLevel = 0, !findLevel(*destination, *source, toLevel)))) {
            return;  // A view may have another format or size.
        }
        // What both sides have from their first level on. If the source has 7 levels and matches
        // at 2, and the destination has 3, min(7 - 2, 3) = 3 levels are copied.
        const uint32_t slices = std::min(from.sliceCount(), to.sliceCount());
        const uint32_t levels = std::min(from.viewLevelCount - fromLevel, to.viewLevelCount - toLevel);
        const auto inFull = [=](auto& e) {
            e.copyFromTexture(source, 0, fromLevel, destination, 0, toLevel, slices, levels);
        };
        // The promise and the classic encoder get the copy spelled out, the newer encoder the
        // short form. So the levels and counts that the short form finds for itself are held
        // against those worked out here.
        calls_.push_back({"all of " + describe(*source) + " to " + describe(*destination), inFull, inFull,
                          [=](NYQ4ComputeCommandEncoder& e) { e.copyFromTexture(source, destination); }});
    }
    static std::array<uint64_t, 3> levelSize(const NYQTexture& object, uint32_t level) {
        const Texture& texture = impl(object);
        const uint32_t stored = texture.viewBaseLevel + level;
        return {texture.levelWidth(stored), texture.levelHeight(stored), texture.levelDepth(stored)};
    }

    void copySubresources() {
        if (dice().oneIn(3)) {
            return copyWhole();
        }
        NYQTexture* source = stock_->newTextureOfAnyType();
        NYQTexture* destination = dice().oneIn(3) ? source : stock_->newPartnerOf(*source);
        const Place from(dice(), *source), to(dice(), *destination);
        // The counts are limited by what is left behind the chosen slice and level on both sides.
        // From slice 2 of 6 to slice 0 of 3 there can be at most min(4, 3) = 3.
        const uint64_t slices =
            dice().upTo(std::min(from.layout.sliceCount() - from.slice, to.layout.sliceCount() - to.slice));
        const uint64_t levels =
            dice().upTo(std::min(from.layout.viewLevelCount - from.level, to.layout.viewLevelCount - to.level));
        check(sys::format("%lu slices from %u and %lu levels from %u of %s to slice %u and level %u of %s", slices,
                          from.slice, levels, from.level, describe(*source).c_str(), to.slice, to.level,
                          source == destination ? "itself" : describe(*destination).c_str()),
              [=](auto& e) {
                  e.copyFromTexture(source, from.slice, from.level, destination, to.slice, to.level, slices, levels);
              });
    }

    void fillTexture() {
        const Place place(dice(), *stock_->newTextureOfAnyType());
        const Texture& texture = place.layout;
        const NYQRegion box = anyBox(place);
        const uint32_t texelBytes = texture.format->bytesPerBlock[0];
        // One in four fills gives at most 4 bytes even if the texel is larger, so a texel of 16
        // bytes may come with a value of 4.
        const uint32_t length = dice().oneIn(4) ? std::min(4u, texelBytes) : texelBytes;
        const Bytes value = stock_->contents(dice(), 1, 1, length);
        check(
            sys::format("fill %s, slice %u, level %u of %s with %u bytes", describeBox(box.origin, box.size).c_str(),
                        place.slice, place.level, describe(*place.texture).c_str(), length),
            [=](auto& e) { e.fillTexture(place.texture, place.level, place.slice, box, value.data(), value.size()); });
        // This queues a second call on the same box. For a stock that may lose bits, `checkCalls`
        // would then drop both, so the plain fill is left to stand alone.
        if (!stock_->mayLoseBits() && dice().oneIn(3)) {
            fillWithColor(place, box);
        }
    }

    /// The newer encoder takes a colour too, of the texture's own format or of another.
    void fillWithColor(const Place& place, const NYQRegion& box) {
        std::optional<NYQPixelFormat> named;
        // Drawn until the size of a texel fits the texture's. This ends only because some
        // whole-byte format has that size, so the list must hold one for each size that can come
        // here.
        while (!named || formatForPixelFormat(*named).bytesPerBlock[0] != place.layout.format->bytesPerBlock[0]) {
            named = dice().pickFrom(wholeByteFormats());
        }
        // Without a name the encoder has to take the texture's own format, and the bytes are
        // packed for that one instead.
        named = dice().flip() ? named : std::nullopt;
        const NYQPixelFormat format = named.value_or(place.texture->pixelFormat());
        const NYQClearColor color = anyClearColor(format);
        std::array<uint8_t, 16> pixel{};
        const size_t length = NYQPackColor(format, color, pixel);
        // The packed length is also the test of whether the format can be packed at all. If it is
        // not the texel's size, the call is left out.
        if (length != place.layout.format->bytesPerBlock[0]) {
            return;
        }
        const auto asBytes = [=](auto& e) {
            e.fillTexture(place.texture, place.level, place.slice, box, pixel.data(), length);
        };
        // The promise and the classic encoder fill with the packed bytes and the newer one with
        // the colour itself, so its own conversion must give the same bytes.
        calls_.push_back({sys::format("fill with a colour of format %u", toUnderlying(format)), asBytes, asBytes,
                          [=](NYQ4ComputeCommandEncoder& e) {
                              e.fillTextureWithColor(place.texture, place.level, place.slice, box, color, named);
                          }});
    }

    void changeStorage() {
        const bool hasTwoPlanes = dice().oneIn(4);
        const Place place(dice(), *stock_->newTexture([&](NYQTextureDescriptor& descriptor) {
            descriptor.pixelFormat = hasTwoPlanes ? NYQPixelFormat::D32FS8_2PLANE : descriptor.pixelFormat;
            if (!dice().oneIn(4)) {  // Most others are left alone.
                descriptor.allowGPUOptimizedContents = true;
                descriptor.compressionType = {};
                descriptor.compressionFootprint = {};
                descriptor.resourceOptions = NYQResourceStorageModeShared;
                // A volume has no array, hence the length of 1 beside the new depth. The format
                // with two planes keeps the type it was given.
                if (!hasTwoPlanes && dice().flip()) {
                    descriptor.textureType = Type3D;
                    descriptor.depth = dice().between(2, 5);
                    descriptor.arrayLength = 1;
                }
            }
        }));
        const uint32_t choice = dice().below(3);
        const std::string where =
            sys::format("slice %u, level %u of ", place.slice, place.level) + describe(*place.texture);
        if (choice == 2) {
            const auto invalidate = [&](auto& e) {
                e.invalidateCompressedTexture(place.texture, place.slice, place.level);
            };
            // Run at once and for the classic generation only, as a queued call would be made on
            // the newer encoder too. It therefore does not share an encoder with the seed's other
            // calls.
            return check(Generation::Classic, "invalidate " + where, invalidate, [&] { return classic(invalidate); });
        }
        check((choice == 0 ? "compress " : "decompress ") + where, [=](auto& e) {
            choice == 0 ? e.optimizeContentsForGPUAccess(place.texture, place.slice, place.level)
                        : e.optimizeContentsForCPUAccess(place.texture, place.slice, place.level);
        });
    }

    void makeMipmaps() {
        const auto isSuited = [](NYQPixelFormat format) {
            return formatForPixelFormat(format).hasMipmapClass() && !isTwiddledOnlyFormat(format);
        };
        NYQTexture* texture = stock_->newTexture([&](NYQTextureDescriptor& descriptor) {
            // The format is drawn again until mipmaps can be made of it. One that is suited
            // already is kept, without a further draw.
            while (!isSuited(descriptor.pixelFormat)) {
                descriptor.pixelFormat = dice().pickFrom(wholeByteFormats());
            }
        });
        if (!isSuited(texture->pixelFormat())) {  // A view may have another.
            return;
        }
        check("mipmaps of " + describe(*texture), [=](auto& e) { e.generateMipmapsForTexture(texture); });
    }

    /// A pass that draws nothing: it clears some attachments, keeps others and resolves those with samples.
    void clearInPass() {
        // Worked out once for the whole process: formats that a pass can draw to, with one plane,
        // neither depth, stencil nor YUV, whose clear colour can be packed into bytes.
        static const std::vector<NYQPixelFormat> colors = [] {
            std::vector<NYQPixelFormat> found;
            for (const NYQPixelFormat pixelFormat : wholeByteFormats()) {
                const TextureFormat& format = formatForPixelFormat(pixelFormat);
                std::array<uint8_t, 16> pixel;
                if (format.drawBufferFormat != DrawBufferFormat::Invalid && !format.isDepthOrStencil() &&
                    !format.has(TextureFormat::kYUV) && format.planeCount == 1 &&
                    NYQPackColor(pixelFormat, {}, pixel)) {
                    found.push_back(pixelFormat);
                }
            }
            return found;
        }();
        using enum NYQPixelFormat;
        static constexpr std::array kDepth{D16, D32, D32FS8_2PLANE};
        const uint64_t samples = dice().pick({1, 1, 1, 2, 4});
        RandomPass pass;
        const bool hasLayers = pass.hasLayers = dice().oneIn(3);
        for (uint32_t count = dice().flip() ? 1 : dice().below(5); count != 0; --count) {
            // With samples only the first four attachments are used, otherwise all eight. Hitting
            // one that is already taken adds nothing, so a pass may have fewer images than the
            // count.
            NYQRenderPassColorAttachmentDescriptor& color =
                pass.descriptor.colorAttachments[dice().below(samples > 1 ? 4 : 8)];
            if (!color.texture) {
                attach(pass, color, 0, stock_->newAttachment(colors, samples, hasLayers));
                color.clearColor = anyClearColor(color.texture->pixelFormat());
                std::array<uint8_t, 16> pixel{};
                const size_t bytes = NYQPackColor(color.texture->pixelFormat(), color.clearColor, pixel);
                // `attach` has just appended an empty value for this image, so `back()` belongs to
                // it. Only as many bytes as the format packs are kept.
                pass.values.back().assign(pixel.begin(), pixel.begin() + bytes);
            }
        }
        // A pass without colours must get a depth attachment, as it would otherwise have no image
        // at all. Others get one a third of the time.
        if (pass.images.empty() || dice().oneIn(3)) {
            NYQTexture* texture = nullptr;
            do {  // The unit that stores depth knows only the device's own orders.
                texture = stock_->newAttachment(kDepth, samples, hasLayers);
            } while (impl(*texture).hardware.hasRowStride());
            NYQRenderPassDepthAttachmentDescriptor& depth = pass.descriptor.depthAttachment;
            depth.clearDepth = dice().below(2);
            attach(pass, depth, 0, texture);
            const uint32_t word = depthWordOf(float(depth.clearDepth), texture->pixelFormat() == D16);
            const auto* bytes = reinterpret_cast<const uint8_t*>(&word);
            // Takes the low bytes of the word, as the host is little-endian: two for the 16-bit
            // format and four for a 32-bit one.
            pass.values.back().assign(bytes, bytes + formatForPixelFormat(texture->pixelFormat()).bytesPerBlock[0]);
            if (texture->pixelFormat() == D32FS8_2PLANE && dice().flip()) {
                NYQRenderPassStencilAttachmentDescriptor& stencil = pass.descriptor.stencilAttachment;
                stencil.clearStencil = dice().below(256);
                // The same texture as depth, but `attach` draws a place of its own, so level and
                // slice may differ from those of the depth plane. Plane 1 is the stencil.
                attach(pass, stencil, 1, texture);
                pass.values.back() = {static_cast<uint8_t>(stencil.clearStencil)};
            }
        }
        if (hasLayers) {
            // Must come after the last `attach`, because each one may lower the number of layers
            // that the images have in common.
            pass.descriptor.renderTargetArrayLength = static_cast<uint32_t>(dice().between(1, pass.layers));
            pass.description += sys::format(" in %u layers", pass.descriptor.renderTargetArrayLength);
        }
        // The pass is as large as its smallest image, so a larger level beside it is covered only
        // in part.
        const bool coversAll = std::ranges::all_of(pass.images, [&](const RandomPass::Image& image) {
            const Texture& texture = impl(*image.own.texture);
            const uint32_t level = texture.viewBaseLevel + static_cast<uint32_t>(image.own.level);
            return texture.levelWidth(level) == pass.size.width && texture.levelHeight(level) == pass.size.height;
        });
        if (stock_->mayLoseBits() && !coversAll) {
            return;  // A clear colour beside other pixels does not fit a lossy footprint.
        }
        const auto promise = [&](PromisedMemory& e) { pass.promise(e); };
        // These checks run before the function returns, so their lambdas may refer to the local
        // pass. A queued call could not and has to copy what it needs.
        check(Generation::Classic, pass.description, promise, [&] {
            const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
            // The pass needs no draw: its load and store actions alone clear, keep and resolve.
            commandBuffer->renderCommandEncoderWithDescriptor(pass.descriptor)->endEncoding();
            commandBuffer->commit();
            return decodeLast();
        });
        check(Generation::Newer, pass.description, promise, [&] {
            return newerCommands([&](NYQ4CommandBuffer& commandBuffer) {
                commandBuffer.renderCommandEncoderWithDescriptor(pass.descriptor, 0)->endEncoding();
            });
        });
    }

    NYQClearColor anyClearColor(NYQPixelFormat pixelFormat) {
        const TextureFormat& format = formatForPixelFormat(pixelFormat);
        const auto any = [&] {
            // Values that narrow components can hold as well: 3 fits in two bits and -100 in a
            // signed byte.
            switch (format.writeComponentType) {
                case eZQVTextureFormatComponentType::Uint: return dice().pick({0.0, 1.0, 3.0});
                case eZQVTextureFormatComponentType::Sint: return dice().pick({0.0, 1.0, -1.0, -100.0});
                default: return dice().pick({0.0, 0.25, 0.5, 1.0});
            }
        };
        // In place of an alpha that nobody reads, a pass may store red.
        const bool isOpaque = selectChannel(format.readSwizzle, Channel::A) == Channel::One;
        // Red and alpha are both 1 here, so the stored bytes are the same whichever of them is
        // written.
        return {isOpaque ? 1 : any(), any(), any(), isOpaque ? 1 : any()};
    }

    struct RandomPass {
        struct Image {
            // The attachment's own level, slice, depth plane and format plane. `target` has no
            // texture unless the image is resolved.
            PromisedMemory::PassImage own;
            PromisedMemory::PassImage target{};
            bool isCleared = false;
            bool isStored = false;
        };

        void promise(PromisedMemory& e) const {
            // A pass without layers leaves the array length at 0 and still writes one, hence the
            // maximum with 1.
            for (uint32_t layer = 0; layer < std::max(descriptor.renderTargetArrayLength, 1u); ++layer) {
                promiseLayer(e, layer);
            }
        }

        void promiseLayer(PromisedMemory& e, uint32_t layer) const {
            // The next layer is the next plane in a volume and the next slice elsewhere. A missing
            // target passes through here too, so its texture is tested before it is asked for its
            // type.
            const auto inLayer = [layer](PromisedMemory::PassImage image) {
                const bool isVolume = image.texture && image.texture->textureType() == Type3D;
                (isVolume ? image.z : image.slice) += layer;
                return image;
            };
            for (size_t i = 0; i < images.size(); ++i) {
                const auto& [first, firstTarget, isCleared, isStored] = images[i];
                const PromisedMemory::PassImage own = inLayer(first), target = inLayer(firstTarget);
                // An image that is merely loaded and stored is written back with the same
                // contents. It has to be named all the same, or `check` would report the write as
                // one the call does not name.
                e.expectUnchanged(*own.texture);
                // What is not stored has no promised contents afterwards.
                if (!isStored) {
                    e.discard(own);
                } else if (isCleared) {
                    e.clear(own, size, values[i]);
                }
                // After a clear the samples of a pixel are alike, so the target takes the clear
                // value and nothing needs to be averaged. The other branch is left for loaded
                // images.
                if (target.texture && isCleared) {
                    e.clear(target, size, values[i]);
                } else if (target.texture) {
                    e.resolve(own, target, size);
                }
            }
        }

        NYQRenderPassDescriptor descriptor;
        // Begins at the largest value, as `layers` does, and each `attach` lowers it to what the
        // new image has.
        BlockSize size{UINT32_MAX, UINT32_MAX};
        bool hasLayers = false;
        uint64_t layers = UINT64_MAX;  ///< That all images have.
        std::vector<Image> images;
        // Runs parallel to `images`: entry i is the clear value of image i.
        std::vector<Bytes> values;  ///< Of one sample.
        std::string description = "a pass with";
    };

    void attach(RandomPass& pass, NYQRenderPassAttachmentDescriptor& attachment, uint32_t plane, NYQTexture* texture) {
        using enum NYQStoreAction;
        const Place place(dice(), *texture);
        const bool isColor = !place.layout.format->isDepthOrStencil();
        const bool isVolume = place.layout.hardware.is3D();
        // A target counts its volume's planes from its own on, and so does not tell how many levels a deep one has.
        const bool isDeep = place.layout.depth > std::max(place.layout.width, place.layout.height);
        // Other volumes may begin at any plane, and the number of layers is then cut to the planes
        // that remain.
        const uint64_t z = pass.hasLayers && isDeep ? 0 : dice().below(place.extent.depth);
        const bool isCleared = !dice().oneIn(4);
        // A colour that is loaded is not resolved here, so the promised resolve gets depth or
        // stencil alone.
        const bool resolves = texture->sampleCount() > 1 && (isCleared || !isColor) && dice().flip();
        attachment.texture = Ref(texture);
        attachment.level = place.level;
        attachment.slice = place.slice;
        attachment.depthPlane = z;
        attachment.loadAction = isCleared ? NYQLoadAction::Clear : NYQLoadAction::Load;
        attachment.storeAction = !resolves ? Store : dice().flip() ? MultisampleResolve : StoreAndMultisampleResolve;
        RandomPass::Image image{{texture, place.level, place.slice, z, plane}};
        image.isCleared = isCleared;
        // Of the three store actions used here, only the plain resolve leaves the image's own
        // samples unstored.
        image.isStored = attachment.storeAction != MultisampleResolve;
        if (resolves) {
            NYQTexture* target = stock_->newResolveTarget(*texture, place.level);
            attachment.resolveTexture = Ref(target);
            image.target = {target, 0, 0, 0, plane};
            // The layers are written to the target as well, from its slice 0 on, so its slices
            // limit them too.
            pass.layers = std::min<uint64_t>(pass.layers, impl(*target).sliceCount());
        }
        pass.images.push_back(image);
        // An empty value keeps the two lists equally long. The caller fills it through
        // `values.back()` before it attaches the next image.
        pass.values.emplace_back();
        // A volume 5 deep with z = 2 has 3 planes left for layers. An array counts its slices from
        // the chosen one in the same way.
        pass.layers =
            std::min(pass.layers, isVolume ? place.extent.depth - z : place.layout.sliceCount() - place.slice);
        pass.size = {std::min<uint32_t>(pass.size.width, place.pixels.width),
                     std::min<uint32_t>(pass.size.height, place.pixels.height)};
        pass.description += sys::format(" slice %u, level %u, depth %lu, plane %u of %s (%s, store action %lu%s),",
                                        place.slice, place.level, z, plane, describe(*texture).c_str(),
                                        isCleared ? "cleared" : "loaded", toUnderlying(attachment.storeAction),
                                        resolves ? (" to " + describe(*attachment.resolveTexture)).c_str() : "");
    }

    void copyTensor() {
        using enum NYQTensorDataType;
        const NYQTensorDataType type = dice().pick({Float32, Float16, UInt8, UInt4, Int4});
        // Of elements that share a byte, only whole bytes can be copied, or what ends a tensor's row.
        const bool sharesBytes = type == UInt4 || type == Int4;
        const bool endsRow = sharesBytes && dice().flip();
        // Elements of 4 bits are doubled to make whole bytes: 35 becomes 70 elements. If the slice
        // is to end a row, one is taken off, and 69 elements end in half a byte.
        std::vector<uint64_t> shape{(dice().upTo(70) << sharesBytes) - endsRow, dice().upTo(9), dice().upTo(3)};
        shape.resize(dice().between(1, 3));
        // Either side may have two dimensions where the other has one.
        std::vector<uint64_t> other = shape;
        // Joins the last two dimensions, so {6, 4, 3} faces {6, 12} with as many elements. Types
        // that share bytes need three dimensions for this, since joining the first would put a
        // possibly odd row in the middle of another.
        if (shape.size() > 1u + sharesBytes && dice().flip()) {
            other.pop_back();
            other.back() *= shape.back();
            dice().flip() ? shape.swap(other) : void();
        }
        const auto make = [&](const std::vector<uint64_t>& slice) {
            std::vector<uint64_t> origin(slice.size()), larger = slice;
            for (size_t i = 0; i < larger.size(); ++i) {
                // In the first dimension the origin is 0, 2 or 4, or else 0, 32 or 64. Being even,
                // it begins at a whole byte for 4-bit elements too.
                origin[i] = dice().below(3) * (i == 0 ? dice().pick({2, 32}) : 1);
                // Leaves up to three elements of room behind the slice. A slice with an odd end
                // gets none in the first dimension, as it must reach the end of the tensor's row.
                larger[i] += origin[i] + (i == 0 && endsRow ? 0 : dice().below(4));
            }
            const NYQTensorDescriptor descriptor{.dimensions = NYQTensorExtents(larger), .dataType = type};
            // The stock keeps the tensor, because the queued call uses it after this function has
            // returned.
            return std::pair(stock_->keep(device->newTensorWithDescriptor(descriptor, nullptr)),
                             NYQTensorSlice{NYQTensorExtents(origin), NYQTensorExtents(slice)});
        };
        const auto [source, from] = make(shape);
        const auto [destination, to] = make(other);
        check(sys::format("%s to %s of type %u from column %lu to %lu", testing::PrintToString(shape).c_str(),
                          testing::PrintToString(other).c_str(), toUnderlying(type), from.origin[0], to.origin[0]),
              [=](auto& e) { e.copyFromTensor(source, from, destination, to); });
    }

    std::optional<RandomResources> stock_;
    // Must not outlast `stock_`, whose resources the calls point to. `checkCalls` empties it for
    // every seed.
    std::vector<Call> calls_;
    uint64_t seed_ = 0;
    uint64_t callCount_ = 0;
};

// The count holds unless BLIT_COUNT gives another.
TEST_F(RandomBlits, WriteWhatTheyPromise) {
    runCalls(1500);
}

/// The classic encoder alone, in a process that has asked for shaders.
struct RandomShaderBlits : RandomBlits {
    // Gives the fixture the body it lacks and makes it public, so the test below can call it
    // directly. Called like this, without the framework, it gets no `SetUp` or `TearDown`.
    void TestBody() override {
        generations = {Generation::Classic};
        runCalls(800);
    }
};

TEST(RandomClassicBlits, WriteWhatTheyPromiseThroughShaders) {
    test::runInChildProcess([] {
        // Set before the fixture is constructed, so that the device is made with it. The child
        // process keeps the preference away from the other tests.
        sys::host().setPreference("EnableExperimentalUberBlitVariants", true);
        RandomShaderBlits().TestBody();
    });
}

}  // namespace
}  // namespace ZQV
