/*
 * Creates GPU buffers from several kinds of memory and describes them to profiling traces. The
 * init functions choose a source, such as whole pages, a piece of a shared allocation, a heap
 * piece or the caller's bytes, and leave the allocation itself to the platform's base class.
 * Nearly all of them end in finishCreation(), which completes the record in _res and announces the
 * buffer. Bits in bufferResourceInfo_ must be set before that call, because the signpost it emits
 * includes them.
 */
#include "memory/zqva_buffer.h"

#include "memory/zqvs_device_memory.h"
#include "memory/zqvs_resource_signpost.h"
#include "platform/system/host.h"
#include "platform/travik/memory/address_space.h"
#include "platform/travik/memory/arena.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

// Flags that tell the kernel-mode driver for what kind of buffer it allocates memory.
constexpr uint64_t kUntrackedInternalFlags = 0x1800000000;
constexpr uint64_t kCounterSampleFlags = 0x2000000000;
constexpr uint64_t kPlacementSparseFlags = 0x2000000000000;

constexpr uint64_t kResidencyBytesPerTile = 16;

// `size` is separate from request.length because initWithDevice() asks for whole pages while other
// callers pass the length unchanged. An alignment of 0 becomes 1. The pinned parent isn't carried
// over: a buffer inside a parent allocation gets its place through subAllocate() instead.
TravikMemoryRequest memoryFor(const BufferRequest& request, uint64_t size) {
    return {.size = size,
            .options = request.options,
            .alignment = std::max<uint64_t>(request.alignment, 1),
            .gpuAddress = request.pinned.address,
            .gpuTag = request.pointerTag};
}

// Raises the alignment to at least kMinimumAlignment: 1 becomes 256, while 4096 stays as it is. A
// null `placement` means that the request names no position inside a parent allocation.
Ref<TravikSubResource> subAllocate(TravikDevice& device, const BufferRequest& request,
                                   const TravikParentPlacement* placement) {
    const bool isPrivate = NYQStorageModeOf(request.options) == NYQStorageMode::Private;
    return device.allocBufferSubData(request.length, request.options | (isPrivate ? NYQResourceCPUMapped : 0),
                                     std::max(request.alignment, ZQVBuffer::kMinimumAlignment), placement);
}

}  // namespace

Ref<ZQVBuffer> ZQVBuffer::newUntrackedInternalBuffer(TravikDevice& device, uint64_t length, NYQResourceOptions options,
                                                     InternalBufferType type) {
    auto buffer = makeRef<ZQVBuffer>();
    // Set before initialisation, since finishCreation() reads these bits both for the record and
    // for the signpost.
    buffer->bufferResourceInfo_ = BufferResourceInfo::kInternal(true) | BufferResourceInfo::kInternalType(type);
    const BufferRequest request{.length = length, .options = options};
    return buffer->initWithDevice(device, request, {.driverFlags = kUntrackedInternalFlags}) ? buffer : nullptr;
}

Ref<ZQVBuffer> ZQVBuffer::newCounterSampleBuffer(TravikDevice& device, uint64_t length, NYQResourceOptions options) {
    auto buffer = makeRef<ZQVBuffer>();
    // Disabling sub-allocation gives even a buffer below one page its own memory. The driver flags
    // on the next line aren't passed to subAllocate(), so a shared piece would be allocated
    // without them.
    const BufferRequest request{.length = length, .options = options, .isSuballocDisabled = true};
    return buffer->initWithDevice(device, request, {.driverFlags = kCounterSampleFlags}) ? buffer : nullptr;
}

Ref<ZQVBuffer> ZQVBuffer::newTableBuffer(TravikDevice& device, const TravikResourceArgs& args) {
    auto buffer = makeRef<ZQVBuffer>();
    return buffer->initWithArguments(device, NYQResourceStorageModeShared, args) ? buffer : nullptr;
}

// Bypasses finishCreation(), so no "Create" signpost is emitted; the buffer appears in traces
// through "Echo" and "Destroy" only. The record is filled before answerTraces(), because a trace
// may ask for it immediately.
bool ZQVBuffer::initWithArguments(TravikDevice& device, NYQResourceOptions options, const TravikResourceArgs& args) {
    if (!TravikNyxelBuffer::initWithDevice(device, options, args)) {
        return false;
    }
    publishRecord();
    answerTraces();
    return true;
}

bool ZQVBuffer::initWithDevice(TravikDevice& device, const BufferRequest& request, const TravikResourceArgs& args) {
    // Rounds up to whole pages: with 16 KiB pages, 20,000 bytes become 32,768. A length so large
    // that the rounding overflows yields no value, and creation fails before anything is
    // allocated.
    const std::optional<uint64_t> wholePages = CheckedSize(request.length).alignedUp(sys::kPageSize).value();
    if (!wholePages) {
        return false;
    }
    Ref<TravikSubResource> piece;
    // Without a pinned address, a buffer below one page first tries to share an allocation, and a
    // null piece falls back to whole pages. With a pinned address and a parent, the piece goes at
    // that offset in the parent. With a pinned address alone, neither branch applies, and
    // memoryFor() passes the address on to an allocation of the buffer's own.
    if (const auto& [address, parentAddress, parentLength] = request.pinned; address == 0) {
        if (request.length < sys::kPageSize && !request.isSuballocDisabled) {
            piece = subAllocate(device, request, nullptr);
        }
    } else if (parentAddress != 0) {
        // The subtraction wraps if the address lies below the parent, but the next check rejects
        // that before the offset is used. For a parent at 0x10000 of 0x4000 bytes, address 0x13F00
        // gives offset 0x3F00; a length of 0x200 would end at 0x4100, so it is refused.
        const TravikParentPlacement placement{parentAddress, parentLength, address - parentAddress};
        if (address < parentAddress || !rangeFits(placement.offset, request.length, parentLength)) {
            return false;
        }
        piece = subAllocate(device, request, &placement);
    }
    // Both paths receive the length as requested; the rounded size goes only into the memory
    // request.
    return finishCreation(
        piece ? initWithPrimaryBuffer(std::move(piece), request.length, request.options, args, request.pointerTag)
              : TravikNyxelBuffer::initWithDevice(device, request.length, memoryFor(request, *wholePages), args));
}

bool ZQVBuffer::initWithBytes(TravikDevice& device, void* bytes, const BufferRequest& request,
                              NYQDeallocator deallocator) {
    // Not rounded up to pages, unlike in initWithDevice(): the caller vouches only for
    // request.length bytes.
    TravikMemoryRequest memory = memoryFor(request, request.length);
    memory.pointer = bytes;
    BufferResourceInfo::kCallerBytes.set(bufferResourceInfo_, true);
    // Null `bytes` fails here without a call to the platform.
    if (!finishCreation(bytes && TravikNyxelBuffer::initWithDevice(device, request.length, memory, {}))) {
        return false;
    }
    // The deallocator is only set after success, since the caller keeps the memory if the creation fails.
    _res.allocation()->memory()->setApplicationsDeallocator(std::move(deallocator));
    return true;
}

bool ZQVBuffer::initWithAddressRanges(TravikDevice& device, std::span<const NYQAddressRange> ranges,
                                      const BufferRequest& request) {
    // Only the request's length, options and pinned address take effect here.
    const TravikMemoryRequest memory{
        .size = request.length, .options = request.options, .gpuAddress = request.pinned.address};
    return finishCreation(TravikNyxelBuffer::initWithAddressRanges(device, ranges, memory, {}));
}

bool ZQVBuffer::initWithPaneo(TravikDevice& device, PaneoSurface& surface, GpuAddress pinnedAddress) {
    BufferResourceInfo::kSharedSurface.set(bufferResourceInfo_, true);
    return finishCreation(TravikNyxelBuffer::initWithPaneo(device, surface, pinnedAddress, {}));
}

bool ZQVBuffer::initPlacementSparse(TravikDevice& device, const BufferRequest& request, NYQSparsePageSize pageSize) {
    const uint64_t tileSize = NYQSparsePageSizeInBytes(pageSize);
    // The zero test comes first because the tile size is a divisor below. The residency size
    // counts partly filled tiles: 100,000 bytes in 16 KiB tiles need 7 tiles, hence 112 bytes.
    return finishCreation(tileSize != 0 && TravikNyxelBuffer::initPlacementSparse(
                                               device, memoryFor(request, request.length), pageSize,
                                               divideRoundingUp(request.length, tileSize) * kResidencyBytesPerTile,
                                               {.driverFlags = kPlacementSparseFlags}));
}

bool ZQVBuffer::initImplWithHeap(NYQHeap& heap, Ref<TravikSubResource> piece, uint64_t length, uint64_t pointerTag) {
    // A heap that could not supply a piece ends up here, so callers may pass its result on
    // unchecked.
    if (!piece) {
        return false;
    }
    // Must come before the next line, which moves `piece` away.
    BufferResourceInfo::kInTaggedHeap.set(bufferResourceInfo_, piece->backing()._res.gpuTag != 0);
    return finishCreation(TravikNyxelBuffer::initWithHeap(heap, std::move(piece), length, pointerTag));
}

ZQVBuffer::~ZQVBuffer() {
    // A buffer that never got a GPU address, for instance after a failed init, leaves no "Destroy"
    // entry.
    if (_res.hardwareAddress != 0) {
        emitBufferResourceInfoSignpost("Destroy");
    }
}

// Lets an init function wrap its platform call in one expression: a failure passes through with
// the record untouched. On success the record is filled first, because the signpost packs its
// contents.
bool ZQVBuffer::finishCreation(bool succeeded) {
    if (succeeded) {
        publishRecord();
        emitBufferResourceInfoSignpost("Create");
        _res.isDriverInternal = BufferResourceInfo::kInternal.get<bool>(bufferResourceInfo_);
        answerTraces();
    }
    return succeeded;
}

// Copies addresses that the platform's initialisation has stored in _res, so it must run after
// that has succeeded.
void ZQVBuffer::publishRecord() {
    _res.programAddress = _res.hardwareAddress;
    _res.length = length();
    _res.kind = TravikResourceKind::Buffer;
    _res.cpuAddress = _res.virtualAddress;
}

void ZQVBuffer::answerTraces() {
    _res.setAttachedResourceInfoTraceEmitter([this] { emitBufferResourceInfoSignpost("Echo"); });
}

void ZQVBuffer::emitBufferResourceInfoSignpost(const char* action) const {
    if (!signpostEnabled(kResourceInfoLog)) {
        return;
    }
    // The arguments must keep the order of the format's fields. The 32-bit info bits are widened
    // because their field is read as a 64-bit number.
    sys::emitSignpost(kResourceInfoLog,
                      _res.isDriverInternal ? "ZQV Internal Buffer Resource" : "Nyxel Buffer Resource",
                      "GlobalID=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "Label=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t\t  "
                      "Size=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "BufInfoPacked1=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "BufInfoPacked2=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "ObjectPtr=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "Action=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t\t  "
                      "GPUVA=%{public,signpost.description:attribute}llu",
                      _res.globalID, label().c_str(), length(), packedResourceInfo(_res), uint64_t{bufferResourceInfo_},
                      reinterpret_cast<uint64_t>(this), action, _res.hardwareAddress);
}

Ref<NYQTexture> ZQVQ7TFamilyBuffer::newTextureWithDescriptor(const NYQTextureDescriptor& descriptor, uint64_t offset,
                                                             uint64_t bytesPerRow) {
    return ZQVDeviceBase::of(*device()).newTextureOverBuffer(*this, descriptor, offset, bytesPerRow);
}

}  // namespace ZQV
