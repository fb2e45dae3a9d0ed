/*
 * Copies a box by recursion from the outermost dimension inwards: copyStrided() steps through the
 * last dimension until single rows remain, and copyRow() moves whole bytes at once if both sides
 * are contiguous and start on a byte, or else goes element by element.
 */
#include "device/objects/zqvs_strided_copy.h"

#include "support/zqvs_bits.h"

namespace ZQV {
namespace {

using Destination = StridedArray<std::byte>;
using Source = StridedArray<const std::byte>;

void copyElement(const Destination& to, const Source& from, unsigned bits) {
    const uint64_t toBit = to.first * bits;
    const uint64_t fromBit = from.first * bits;
    if (bits >= 8) {
        std::memmove(to.base + toBit / 8, from.base + fromBit / 8, bits / 8);
        return;
    }
    const auto mask = static_cast<std::byte>(lowBits(bits));
    const std::byte value = (from.base[fromBit / 8] >> fromBit % 8) & mask;
    std::byte& target = to.base[toBit / 8];
    // Replaces only this element's bits, so that its neighbours in the byte survive: 4-bit element
    // 3 starts at bit 12, which is the upper half of byte 1.
    target = (target & ~(mask << toBit % 8)) | value << toBit % 8;
}

void copyRow(Destination to, Source from, uint64_t count, unsigned bits) {
    uint64_t done = 0;
    if (to.strides[0] == 1 && from.strides[0] == 1 && to.first * bits % 8 == 0 && from.first * bits % 8 == 0) {
        const uint64_t wholeBytes = count * bits / 8;
        std::memmove(to.base + to.first * bits / 8, from.base + from.first * bits / 8, wholeBytes);
        // Elements after the last whole byte are left to the loop below: 5 elements of 4 bits give
        // 2 whole bytes, so `done` is 4.
        done = wholeBytes * 8 / bits;
        to.first += done;
        from.first += done;
    }
    for (; done < count; ++done, to.first += to.strides[0], from.first += from.strides[0]) {
        copyElement(to, from, bits);
    }
}

}  // namespace

void copyStrided(Destination destination, Source source, std::span<const uint64_t> box, unsigned elementBits) {
    if (box.empty()) {
        return copyElement(destination, source, elementBits);
    }
    if (box.size() == 1) {
        return copyRow(destination, source, box[0], elementBits);
    }
    const size_t level = box.size() - 1;
    for (uint64_t step = 0; step < box[level]; ++step) {
        copyStrided(destination, source, box.first(level), elementBits);
        destination.first += destination.strides[level];
        source.first += source.strides[level];
    }
}

}  // namespace ZQV
