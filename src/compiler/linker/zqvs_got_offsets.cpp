#include "compiler/linker/zqvs_got_offsets.h"

#include "support/zqvs_diagnostics.h"
#include "support/zqvs_math.h"

namespace ZQV::DynamicLoader {
namespace {

constexpr uint32_t kSlotBytes = 8;

/// A global offset table is cut into ranges that belong in turn to the program and to the functions that it calls. The
/// first range ends at this byte. The ranges grow, so that large images fit: each later range ends at `kPartGrowth`
/// times its start.
constexpr uint64_t kEndOfFirstPart = 256;
constexpr uint64_t kPartGrowth = 4;

uint32_t offsetForProgram(uint32_t size) {
    uint64_t start = GOTOffsets::kFirstOffset;
    for (uint64_t end = kEndOfFirstPart; end - start < size; end = start * kPartGrowth) {
        start = end * kPartGrowth;
    }
    return narrow<uint32_t>(start);
}

}  // namespace

GOTOffsets::GOTOffsets() {
    for (uint64_t start = kEndOfFirstPart; start <= UINT32_MAX; start *= kPartGrowth * kPartGrowth) {
        free_.push(narrow<uint32_t>(start / kSlotBytes), narrow<uint32_t>(start * kPartGrowth / kSlotBytes - 1));
    }
}

GOTOffsets& GOTOffsets::shared() {
    return sys::onlyOne<GOTOffsets>();
}

uint32_t GOTOffsets::getNextGOTOffset(uint32_t size) {
    const std::lock_guard guard(lock_);
    const uint32_t slot = free_.pop(divideRoundingUp(size, kSlotBytes));
    ZQV_VERIFY(slot != 0);
    return slot * kSlotBytes;
}

GOTOffsets::Range::Range(GOTOffsets& offsets, ImageRole role, uint32_t size)
    : owner_(role == ImageRole::Callee && size != 0 ? &offsets : nullptr),
      first_(owner_ ? owner_->getNextGOTOffset(size) : offsetForProgram(size)),
      size_(size) {}

GOTOffsets::Range::~Range() {
    if (owner_) {
        const std::lock_guard guard(owner_->lock_);
        owner_->free_.push(first_ / kSlotBytes, (first_ + size_ - 1) / kSlotBytes);
    }
}

}  // namespace ZQV::DynamicLoader
