/*
 * Gathers what one shader stage's indirect commands inherit into a pool, as up to four aligned
 * blocks, and returns their addresses. The block with the driver's own arguments is always
 * written; `parts` selects the others. User tables are cut or zero-filled to a fixed number of
 * slots first.
 */
#include "indirect/zqvs_command_execution.h"

namespace ZQV {
namespace {

/// The first kUserTableBuffers of `slots`, since indirect commands inherit no more. Missing slots are 0.
template <class Slot>
std::array<Slot, kUserTableBuffers> inheritedSlots(std::span<const Slot> slots) {
    std::array<Slot, kUserTableBuffers> inherited{};
    std::ranges::copy(slots.first(std::min(slots.size(), inherited.size())), inherited.begin());
    return inherited;
}

}  // namespace

ABIBufferAddresses copyInheritedArguments(const StageBindings& bindings, std::span<const std::byte> driverTable,
                                          const InheritedParts& parts, DataBuffer& pool) {
    const std::span<const GpuAddress> driverBuffers = bindings.driverBuffers();
    const auto append = [&](std::span<const std::byte> bytes, size_t alignment = 1) {
        const auto copy = pool.take<std::byte>(bytes.size(), alignment);
        std::ranges::copy(bytes, copy.cpu);
        return copy.gpu;
    };

    ABIBufferAddresses addresses;
    addresses.inheritedArguments =
        append(std::as_bytes(driverBuffers.subspan(kUserBuffersInDriverTable)), kInheritedBlockAlignment);
    // Takes no alignment and drops the address: the driver table is found only by its place right
    // behind the buffers appended before it.
    append(driverTable);
    if (parts.buffers) {
        addresses.bufferTable = pool.put(inheritedSlots(bindings.userBuffers()), kInheritedBlockAlignment);
        // Likewise unaligned, to follow the buffer table directly.
        append(std::as_bytes(driverBuffers.first(kUserBuffersInDriverTable)));
    }
    if (parts.buffers && parts.attributeStrides) {
        addresses.attributeStrides = pool.put(inheritedSlots(bindings.attributeStrides()), kInheritedBlockAlignment);
    }
    if (parts.pipelineResources) {
        addresses.pipelineResources = pool.put(*parts.pipelineResources, kInheritedBlockAlignment);
    }
    return addresses;
}

}  // namespace ZQV
