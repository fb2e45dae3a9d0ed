/*
 * Builds tables that hold 64-bit function values behind a header with the buffer slots, all in one
 * allocation. create() and clone() first run initWithDevice(), which allocates the memory and
 * points `bufferSlots_` and `functions_` into it, and then publish the table's address at an
 * index. The setters write straight to that memory, without a lock.
 */
#include "programs/function_tables/zqva_visible_function_table.h"

#include "device/zqvs_device.h"
#include "memory/zqva_buffer.h"
#include "platform/system/host.h"
#include "platform/travik/memory/arena.h"
#include "programs/pipelines/zqva_function_handle.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

// Zero stands for an empty slot, and clone() relies on that when it looks for functions to
// replace.
uint64_t functionValueOf(const NYQFunctionHandle* handle) {
    return handle ? ZQVQ7TFamilyFunctionHandle::of(*handle).value : 0;
}

}  // namespace

auto ZQVQ7TFamilyVisibleFunctionTable::create(NYQDeviceObject& pipeline, FunctionTableSet<Table>& set,
                                              uint64_t functionCount, uint32_t resourceIndex, FunctionTableStage stage)
    -> Ref<Table> {
    Device& device = Device::of(*pipeline.device());
    auto table = makeRef<Table>();
    // publishIn() must come second, as it writes the program address that initWithDevice() sets.
    if (!table->initWithDevice(device, functionCount, stage) ||
        !table->publishIn(device.visibleFunctionTables, resourceIndex)) {
        return nullptr;
    }
    table->registerWith(&pipeline, set);
    return holdingDevice(std::move(table));
}

// The buffer slots are copied by value here, so later bindings on the original don't reach the
// copy.
auto ZQVQ7TFamilyVisibleFunctionTable::clone(Mempool& pool, const CloneHandleMap& handles) const -> Ref<Table> {
    auto copy = makeRef<Table>();
    if (!copy->initWithDevice(Device::of(*device()), functions_.size(), stage_) ||
        !copy->publishIn(pool, narrow<uint32_t>(resourceIndex()))) {
        return nullptr;
    }
    *copy->bufferSlots_ = *bufferSlots_;
    std::ranges::transform(functions_, copy->functions_.begin(), [&](uint64_t value) {
        // Values without a replacement are kept. If `handles` maps 0x4000 to a function with value
        // 0x9000, then 0, 0x4000, 0x5000 becomes 0, 0x9000, 0x5000.
        const auto replacement = value != 0 ? handles.find(value) : handles.end();
        return replacement != handles.end() ? functionValueOf(replacement->second.get()) : value;
    });
    return holdingDevice(std::move(copy));
}

bool ZQVQ7TFamilyVisibleFunctionTable::initWithDevice(Device& device, uint64_t functionCount,
                                                      FunctionTableStage stage) {
    // Ten functions take 10 * 8 + 256 = 336 bytes. A size that overflows gives no length and
    // fails, as does a count too large for the header's 32-bit field.
    const auto length = (CheckedSize(functionCount) * sizeof(uint64_t) + sizeof(VisibleFunctionTableHeader)).value();
    if (functionCount > UINT32_MAX || !length || !allocateMemory(device, *length)) {
        return false;
    }
    _res.programAddress = _res.hardwareAddress;
    _res.cpuAddress = _res.virtualAddress;
    // This is the length asked for, even where allocateMemory() rounded up to whole pages.
    _res.length = *length;
    _res.kind = TravikResourceKind::Other;
    stage_ = stage;

    auto* header = static_cast<VisibleFunctionTableHeader*>(_res.cpuAddress);
    header->functionCount = narrow<uint32_t>(functionCount);
    header->buffers.fill(kUnboundTableBuffer);
    bufferSlots_ = &header->buffers;
    functions_ = {reinterpret_cast<uint64_t*>(header + 1), functionCount};
    return true;
}

// Tables smaller than a page share a larger buffer if possible. If that is disabled or fails, they
// get whole pages like the larger ones. With pages of 16384 bytes, a length of 20000 becomes
// 32768.
bool ZQVQ7TFamilyVisibleFunctionTable::allocateMemory(Device& device, uint64_t length) {
    if (length < sys::kPageSize && !device.switches.suballocationDisabled) {
        if (auto piece = device.deviceRef.allocBufferSubData(length, NYQResourceStorageModeShared,
                                                             ZQVBuffer::kMinimumAlignment, nullptr)) {
            return finishInit(_res.initWithSubResource(std::move(piece), NYQResourceStorageModeShared));
        }
    }
    const std::optional<uint64_t> wholePages = CheckedSize(length).alignedUp(sys::kPageSize).value();
    return wholePages && finishInit(_res.initWithMemory(device.deviceRef, {.size = *wholePages}, {}));
}

void ZQVQ7TFamilyVisibleFunctionTable::setFunction(const NYQFunctionHandle* function, uint32_t index) {
    if (checkIndex(index, functions_.size(), "functions in the table")) {
        functions_[index] = functionValueOf(function);
    }
}

void ZQVQ7TFamilyVisibleFunctionTable::setValue(uint32_t value, NYQRange range) {
    if (checkRange(range.location, range.length, functions_.size(), "functions in the table")) {
        std::ranges::fill(functions_.subspan(range.location, range.length), value);
    }
}

}  // namespace ZQV
