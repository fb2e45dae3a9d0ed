/*
 * Appends records to the sideband buffer of a command buffer's storage, returning a pointer to
 * write through and an offset. The fence encoder packs up to four fence lists into one such record
 * and stores its size and offset in the hardware command.
 */
#include "submission/zqva_sideband_buffer.h"

#include "memory/zqvs_fence_list.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {

SidebandBufferAllocator::Block SidebandBufferAllocator::allocate(uint32_t size, uint32_t alignment) {
    TravikSharedBuffer& buffer = storage_.sideband;
    // Allows for the worst padding: with 10 bytes used, 8 bytes aligned to 8 reserve 15 and take
    // 14, ending at 24.
    const size_t needed = size_t{size} + alignment - 1;
    if (!buffer.start) {
        TravikNyxelCommandBufferStorageAllocSidebandBuffer(storage_);
    }
    if (buffer.room() < needed) {
        TravikNyxelCommandBufferStorageGrowSidebandBuffer(storage_, needed - buffer.room());
        if (buffer.room() < needed) {
            ZQV_FATAL("Unable to allocate space required in sideband buffer");
        }
    }
    // Aligns the offset and not the address: the buffer may move, and the kernel maps it at the start of a page.
    const size_t offset = alignUp(buffer.used(), alignment);
    buffer.current = buffer.start + offset + size;
    return {buffer.start + offset, narrow<uint32_t>(offset)};
}

bool FenceEncoder::encode(SidebandBufferAllocator& sideband, AfterEncoding after, ZQVStreamHardwareCommandRec& command,
                          FenceList* waits, FenceList* updates, FenceList* secondWaits, FenceList* secondUpdates) {
    // The counts and the indices both follow this order, with both waits before both updates,
    // unlike the parameters.
    FenceList* const lists[] = {waits, secondWaits, updates, secondUpdates};
    FenceRecord record;
    std::ranges::transform(lists, record.counts, [](const FenceList* list) { return list ? list->count() : 0; });
    if (record.total() == 0) {
        command.fences = {};
        return false;
    }

    const auto size = narrow<uint32_t>(record.size());
    const auto [bytes, offset] = sideband.allocate(size);
    command.fences = {size, offset};
    std::memset(bytes, 0, size);
    // The default alignment of 1 lets the record start at any offset, hence the unaligned store.
    storeUnaligned(bytes, record);

    auto* indices = reinterpret_cast<uint16_t*>(bytes + sizeof record);
    for (FenceList* list : lists) {
        if (list && !list->empty()) {
            list->copyFences(indices);
            // Must read the count before the list is cleared.
            indices += list->count();
            if (after == AfterEncoding::Clear) {
                list->clear();
            }
        }
    }
    return true;
}

}  // namespace ZQV
