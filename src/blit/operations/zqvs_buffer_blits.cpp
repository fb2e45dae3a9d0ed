// Copies and fills of plain memory.
#include "blit/operations/zqvs_blit_back_end.h"

namespace ZQV {
namespace {

/// Thread counts and the programs' offsets have 32 bits. An empty range is one empty piece.
void forEachAddressablePiece(uint64_t size, auto visit) {
    constexpr uint64_t kPieceBytes = uint64_t{1} << 31;
    const uint64_t step = size > UINT32_MAX ? kPieceBytes : size;
    uint64_t offset = 0;
    do {
        visit(offset, narrow<uint32_t>(std::min(step, size - offset)));
        offset += step;
    } while (offset < size);
}

/// Calls `visit(offset, length)` for the head, the body in chunks, and the tail, or for all of them from the end.
void forEachChunk(const ByteSplit& split, uint64_t chunkBytes, bool backwards, auto visit) {
    const uint64_t bodyChunks = divideRoundingUp(split.body, chunkBytes);
    const uint64_t last = bodyChunks + 1;
    for (uint64_t step = 0; step <= last; ++step) {
        const uint64_t index = backwards ? last - step : step;
        const auto boundary = [&](uint64_t chunks) { return split.head + std::min(chunks * chunkBytes, split.body); };
        const uint64_t begin = index == 0 ? 0 : boundary(index - 1);
        const uint64_t end = boundary(index) + (index == last ? split.tail : 0);
        if (end != begin) {
            visit(begin, end - begin);
        }
    }
}

}  // namespace

void BlitBackEnd::copyBufferToBuffer(BufferPosition destination, BufferPosition source, uint64_t size) {
    if (destination.address >= source.address + size || source.address >= destination.address + size) [[likely]] {
        copyInPieces(destination, source, size);
    } else if (destination.address != source.address) {
        copyOverlapping(destination, source, size);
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

/// A chunk that is no longer than the distance does not overlap itself. Shorter distances go through the bounce area.
void BlitBackEnd::copyOverlapping(BufferPosition destination, BufferPosition source, uint64_t size) {
    const bool backwards = destination.address > source.address;
    const uint64_t distance = backwards ? destination.address - source.address : source.address - destination.address;
    const bool bounces = distance < kBounceBytes;
    const uint64_t chunkBytes = alignDown(std::max(distance, kBounceBytes), ByteSplit::kWidestElement);
    const ByteSplit split(
        destination.address, size,
        bounces ? ByteSplit::kWidestElement : ByteSplit::elementBytesFor(destination.address, source.address));

    // An earlier copy may still be reading the bounce area.
    bool mustWait = bounces;
    const auto copyPiece = [&](BufferPosition to, BufferPosition from, uint64_t length) {
        if (std::exchange(mustWait, true)) {
            orderAfterEarlierPieces();
        }
        copyInPieces(to, from, length);
    };
    forEachChunk(split, chunkBytes, backwards, [&](uint64_t offset, uint64_t length) {
        if (bounces) {
            copyPiece(getBlitBounceBuffer(), source + offset, length);
        }
        copyPiece(destination + offset, bounces ? getBlitBounceBuffer() : source + offset, length);
    });
}

BufferPosition BlitBackEnd::getBlitBounceBuffer() {
    if (!bounceBuffer_.resource) {
        const GpuAddress address = context().pools.allocate(Pool::Bounce, kBounceBytes, 1).gpu;
        bounceBuffer_ = {context().pools[Pool::Bounce].resource, address};
    }
    return bounceBuffer_;
}

}  // namespace ZQV
