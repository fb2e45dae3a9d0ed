#include "blit/operations/zqvs_blit_back_end.h"

namespace ZQV {
namespace {

/// Splits `size` bytes into pieces whose lengths fit in 32 bits, and calls `visit(offset, length)` for each.
void forEachAddressablePiece(uint64_t size, auto visit) {
    constexpr uint64_t kPieceBytes = uint64_t{1} << 31;
    const uint64_t step = size > UINT32_MAX ? kPieceBytes : size;
    uint64_t offset = 0;
    do {
        visit(offset, narrow<uint32_t>(std::min(step, size - offset)));
        offset += step;
    } while (offset < size);
}

/// Calls `visit(offset, length)` for each chunk of the move, in an order that overwrites none before it is read.
void forEachChunk(const ByteSplit& split, uint64_t chunkBytes, const RunMove& move, auto visit) {
    const uint64_t last = divideRoundingUp(split.body, chunkBytes) + 1;
    RunMove{move.from, move.to, last + 1}.forEachPiece(1, [&](uint64_t index, uint64_t) {
        const auto boundary = [&](uint64_t chunks) { return split.head + std::min(chunks * chunkBytes, split.body); };
        const uint64_t begin = index == 0 ? 0 : boundary(index - 1);
        const uint64_t end = boundary(index) + (index == last ? split.tail : 0);
        if (end != begin) {
            visit(begin, end - begin);
        }
    });
}

}  // namespace

void BlitBackEnd::copyBufferToBuffer(BufferPosition destination, BufferPosition source, uint64_t size) {
    const RunMove move{source.address, destination.address, size};
    if (move.distance() >= size) [[likely]] {
        copyInPieces(destination, source, size);
    } else if (move.overlaps()) {
        copyOverlapping(destination, source, move);
    }
}

void BlitBackEnd::fillBuffer(BufferPosition destination, uint64_t size, std::span<const std::byte> pattern) {
    forEachAddressablePiece(
        size, [&](uint64_t offset, uint32_t length) { fillBytes(destination + offset, length, pattern); });
}

void BlitBackEnd::copyInPieces(BufferPosition destination, BufferPosition source, uint64_t size) {
    forEachAddressablePiece(
        size, [&](uint64_t offset, uint32_t length) { copyBytes(destination + offset, source + offset, length); });
}

/// No piece of a move may be longer than the move's distance. If the distance is so short that the pieces would be
/// tiny, the move goes through a temporary buffer instead.
void BlitBackEnd::copyOverlapping(BufferPosition destination, BufferPosition source, const RunMove& move) {
    const bool bounces = move.distance() < kBounceBytes;
    const uint64_t chunkBytes = alignDown(std::max(move.distance(), kBounceBytes), ByteSplit::kWidestElement);
    const ByteSplit split(
        destination.address, move.count,
        bounces ? ByteSplit::kWidestElement : ByteSplit::elementBytesFor(destination.address, source.address));

    // An earlier blit may still be reading the temporary buffer that this one writes.
    bool mustWait = bounces;
    const auto copyPiece = [&](BufferPosition to, BufferPosition from, uint64_t length) {
        if (std::exchange(mustWait, true)) {
            orderAfterEarlierPieces();
        }
        copyInPieces(to, from, length);
    };
    forEachChunk(split, chunkBytes, move, [&](uint64_t offset, uint64_t length) {
        if (bounces) {
            copyPiece(getBlitBounceBuffer(), source + offset, length);
        }
        copyPiece(destination + offset, bounces ? getBlitBounceBuffer() : source + offset, length);
    });
}

BufferPosition BlitBackEnd::getBlitBounceBuffer() {
    if (!bounceBuffer_.resource) {
        const GpuAddress address = context().pools.allocate(Pool::Bounce, kBounceBytes, 1).gpu;
        bounceBuffer_ = {address, context().pools[Pool::Bounce].resource};
    }
    return bounceBuffer_;
}

}  // namespace ZQV
