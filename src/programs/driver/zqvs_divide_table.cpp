/*
 * Builds a device's division table on demand and hands out its buffer. Creation is serialised by a
 * lock in the device's slot, while lookups read an atomic pointer and take no lock. The buffer is
 * filled before its pointer is published, and the slot keeps it alive.
 */
#include "programs/driver/zqvs_divide_table.h"

#include "device/zqvs_device.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

// `lock` guards `owner`, which holds the reference; `buffer` repeats the pointer for readers
// without the lock.
struct DivideTable {
    static constexpr auto kSlot = DeviceSlot::DivideTable;

    sys::UnfairLock lock;
    Ref<ZQVBuffer> owner;
    std::atomic<ZQVBuffer*> buffer = nullptr;
};

/// x / divisor == ((x + 1) * multiplier) >> (32 + shift)
struct DivideTableEntry {
    uint32_t multiplier;
    uint32_t shift;

    static DivideTableEntry of(uint32_t divisor) {
        // For divisor 3 the shift is floorLog2(2) = 1 and the multiplier 2,863,311,530, so x = 7
        // gives (8 * 2,863,311,530) >> 33 = 2. Divisor 1 is handled apart, as zero has no
        // logarithm. Its quotient is 2^32, which fits in 32 bits only after the subtraction of
        // one.
        const uint32_t shift = divisor == 1 ? 0 : floorLog2(divisor - 1);
        return {narrow<uint32_t>(divideRoundingUp<uint64_t>(uint64_t{1} << (32 + shift), divisor) - 1), shift};
    }
};

Ref<ZQVBuffer> newDivideTable(Device& device) {
    constexpr uint32_t kLargestDivisor = 1024;
    Ref<ZQVBuffer> buffer = ZQVBuffer::newUntrackedInternalBuffer(
        device.deviceRef, kLargestDivisor * sizeof(DivideTableEntry), 0, InternalBufferType::FastIntegerDivide);
    if (buffer) {
        auto* table = static_cast<DivideTableEntry*>(buffer->contents());
        for (uint32_t divisor = 1; divisor <= kLargestDivisor; ++divisor) {
            // Divisor 1 is at index 0, so a reader must subtract one from its divisor.
            table[divisor - 1] = DivideTableEntry::of(divisor);
        }
    }
    return buffer;
}

}  // namespace

ZQVBuffer* createFastIntegerDivideBufferIfNeeded(Device& device) {
    if (ZQVBuffer* buffer = fastIntegerDivideBuffer(device)) {
        return buffer;
    }
    DivideTable& table = device.slots.getOrCreate<DivideTable>();
    const std::lock_guard guard(table.lock);
    // Checks again under the lock, as another thread may have built the table since the first
    // look.
    if (!table.owner) {
        table.owner = newDivideTable(device);
        // Pairs with the acquire load in `fastIntegerDivideBuffer()`: a thread that sees the
        // pointer also sees the filled entries.
        table.buffer.store(table.owner.get(), std::memory_order_release);
    }
    return table.owner.get();
}

ZQVBuffer* fastIntegerDivideBuffer(Device& device) {
    const DivideTable* table = device.slots.find<DivideTable>();
    return table ? table->buffer.load(std::memory_order_acquire) : nullptr;
}

}  // namespace ZQV
