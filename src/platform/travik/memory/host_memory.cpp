#include "platform/travik/memory/host_memory.h"

#include "platform/travik/memory/address_space.h"
#include "support/zqvs_math.h"

#include <sys/mman.h>

#include <cstring>

namespace nyxel {
namespace {

/// Runs of free addresses that are at least this long are unmapped.
constexpr uint64_t kMostFreeAddresses = 32 * ZQV::MiB;

}  // namespace

void* TravikHostMemory::take(uint64_t size) {
    const auto takeFree = [&] { return reinterpret_cast<void*>(free_.allocate(size, kTravikPageSize).value_or(0)); };
    {
        const std::lock_guard guard(lock_);
        if (void* memory = takeFree()) {
            return memory;
        }
    }
    Piece piece = map(std::max(size, leastMapped_));
    if (piece.end == 0 && (piece = map(size)).end == 0) {
        return nullptr;
    }
    const std::lock_guard guard(lock_);
    free_.free(piece.start, piece.end - piece.start);
    return takeFree();
}

TravikHostMemory::Piece TravikHostMemory::map(uint64_t size) const {
    // mmap() only aligns to the host's pages. If the GPU's pages are larger, the second attempt has room for alignment.
    for (const uint64_t mapped : {size, size + kTravikPageSize}) {
        void* memory =
            mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (memory == MAP_FAILED) {
            break;
        }
        const auto start = reinterpret_cast<uintptr_t>(memory);
        if (mapped > size || start % kTravikPageSize == 0) {
            madvise(memory, mapped, advice_);
            return {start, start + mapped};
        }
        munmap(memory, mapped);
    }
    return {};
}

void TravikHostMemory::giveBack(void* memory, uint64_t size) {
    if (madvise(memory, size, MADV_DONTNEED) != 0) {
        std::memset(memory, 0, size);  // madvise() fails if the application has locked its memory.
    }
    Piece piece;
    {
        const std::lock_guard guard(lock_);
        piece = free_.free(reinterpret_cast<uintptr_t>(memory), size);
        if (piece.end - piece.start < kMostFreeAddresses) {
            return;
        }
        free_.allocateAt(piece.start, piece.end - piece.start);
    }
    munmap(reinterpret_cast<void*>(piece.start), piece.end - piece.start);
}

}  // namespace nyxel
