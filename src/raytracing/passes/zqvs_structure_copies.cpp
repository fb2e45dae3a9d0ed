/*
 * Encodes copies, compaction, serialization and queries of finished structures. The CPU knows the
 * lengths of buffers, but the bytes really in use are in a structure's header, so most of the
 * launches here take their size from GPU memory at execution time. Several copies are the
 * exception: they are packed into shared launches, sized by the buffers. Where one kernel prepares
 * data for the next, as in compaction and serialization, the two are separated by a barrier, and
 * their order must be kept.
 */
#include "raytracing/passes/zqvs_structure_copies.h"

#include "device/zqvs_device.h"
#include "platform/travik/trace.h"
#include "raytracing/dispatch/zqvs_geometry_records.h"
#include "raytracing/layout/zqvs_bvh_format.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

// Numbers repeat where the names belong to different kernels: 0 and 12 each have two names. A new
// slot only has to be free among the bindings of its own kernel.
enum StructureCopySlot : uint32_t {
    kQuerySource = 0,
    kQueryDestination = 1,
    kSizeRequests = 0,
    kRestoredStructure = 5,
    kManyBytesPerThread = 9,
    kCopyRecords = 12,
    kStoredBody = 12,
    kCopyGroupStarts = 13,
    kCopyCount = 14,
    kRestoredIdentifier = 15,
    kBytesPerThread = 16,
    kReferencedResourceIndices = 17,
    kReferencedAddresses = 18,
    kReferenceCount = 19,
    kSerializeArguments = 21,
};

constexpr uint32_t kTraceCopy = 0x302;
constexpr uint32_t numBytesPerThread = 16;
/// The number of threads, and not only of threadgroups, must fit in 32 bits.
constexpr uint32_t kMaxCopyThreadgroups = UINT32_MAX / kSimdWidth;

// The identifier is that of the destination, because a copy is a structure of its own.
struct CopyArgs {
    static CopyArgs of(const StructureCopy& copy) {
        return {{copy.source->gpuAddress(), copy.source->size()},
                {copy.destination->gpuAddress(), copy.destination->size()},
                copy.destination->accelerationStructureUniqueIdentifier()};
    }

    GpuArray64 source;
    GpuArray64 destination;
    uint64_t uniqueIdentifier;
};
static_assert(sizeof(CopyArgs) == 40);

struct CopyAndCompactArgs {
    CopyArgs copy;
    std::byte reserved40[32];
    // PlanCompaction writes this launch size, and Compact is launched with it.
    IndirectThreads shape;
    uint8_t compacts;
};
static_assert(offsetof(CopyAndCompactArgs, shape) == 72 && sizeof(CopyAndCompactArgs) == 104);

// Unlike CopyAndCompactArgs, this has `compacts` at offset 40. The reserved bytes keep it there
// and fill the record up to 48 bytes.
struct CompactedSizeArgs {
    GpuArray64 structure;
    GpuAddress destination;
    uint32_t width;
    std::byte reserved28[12]{};
    uint8_t compacts = true;
    std::byte reserved41[7]{};
};
static_assert(offsetof(CompactedSizeArgs, compacts) == 40 && sizeof(CompactedSizeArgs) == 48);

struct SerializeArgs {
    GpuAddress source;
    GpuAddress destination;
    // encodeSerialize() sets this only after it has encoded the copy of the body.
    GpuAddress referenceIndexTable = 0;
    uint32_t referenceCount = 0;  ///< Written by the serialization kernels.
    uint32_t chipCode = kBvhChipCode;
    uint32_t version = kBvhVersion;
    uint32_t reserved = 0;
};
static_assert(sizeof(SerializeArgs) == 40);

// Reports the lengths of the whole buffers, cut to 32 bits, not the sizes of the structures.
void traceCopy(const StructureCopy& copy) {
    if (TravikTraceEnabled()) {
        TravikDeviceTraceEvent(nullptr, kTravikTraceClassDriver, kTraceCopy,
                               static_cast<uint32_t>(copy.source->buffer().length()),
                               static_cast<uint32_t>(copy.destination->buffer().length()));
    }
}

/// Copies as many bytes as the source's header says at execution time.
void encodeCopyByHeader(BuilderDispatcher& gpu, const CopyArgs& arguments) {
    // The dispatch gets this word, too, and may write it, so every copy has its own.
    const BuilderView bytesPerThread = gpu.put(numBytesPerThread, KernelAccess::ReadWrite);
    gpu.bindValue(kCopyRecords, arguments);
    gpu.bind(kBytesPerThread, bytesPerThread);
    // The divisor turns bytes into threads: a structure of 4096 bytes takes 256 threads of 16
    // bytes.
    gpu.dispatchWithIndirectThreadCountExtended(BuilderKernel::Copy,
                                                arguments.source.address + offsetof(BVHHeader, size),
                                                {.divisor = numBytesPerThread}, bytesPerThread);
}

void encodeSingleCopy(BuilderDispatcher& gpu, const StructureCopy& copy) {
    traceCopy(copy);
    encodeCopyByHeader(gpu, CopyArgs::of(copy));
}

// An upper bound, as the size in the header is unknown to the CPU. The shorter buffer sets the
// limit, and a started block of 16 * kSimdWidth bytes counts as a whole threadgroup.
uint64_t copyThreadgroupsOf(const StructureCopy& copy) {
    return divideRoundingUp(std::min(copy.source->buffer().length(), copy.destination->buffer().length()),
                            numBytesPerThread * kSimdWidth);
}

// Packs consecutive copies into as few launches as the limit on threadgroups allows in this order.
// Each round of the outer loop takes the copies from `start` up to `end`.
void encodeCoalescedCopies(BuilderDispatcher& gpu, std::span<const StructureCopy> copies) {
    const BuilderView bytesPerThread = gpu.put(numBytesPerThread);
    const auto records = gpu.newArray<CopyArgs>(copies.size());
    const auto copyGroupStarts = gpu.newArray<uint32_t>(copies.size());
    for (size_t start = 0, end = 0; start < copies.size(); start = end) {
        uint32_t threadgroups = 0;
        // The sum is computed in 64 bits, so even a huge copy can't wrap around and pass the test.
        for (; end < copies.size() && threadgroups + copyThreadgroupsOf(copies[end]) <= kMaxCopyThreadgroups; ++end) {
            records[end] = CopyArgs::of(copies[end]);
            // The running sum tells CopyMany where each copy begins. Copies of 3, 5 and 2
            // threadgroups start at 0, 3 and 8, and the launch has 10.
            copyGroupStarts[end] = threadgroups;
            threadgroups += narrow<uint32_t>(copyThreadgroupsOf(copies[end]));
        }
        // Not even the first copy fits, so it is too large for any shared launch and gets its own.
        // Advancing `end` is what lets the loop move on.
        if (end == start) {
            encodeSingleCopy(gpu, copies[end++]);
            continue;
        }
        // The starts count from 0 in each launch, so both arrays are bound from the launch's first
        // copy.
        gpu.bind(kCopyRecords, BuilderView(records).from(start * sizeof(CopyArgs)));
        gpu.bindValue(kCopyCount, narrow<uint32_t>(end - start));
        gpu.bind(kCopyGroupStarts, BuilderView(copyGroupStarts).from(start * sizeof(uint32_t)));
        gpu.bind(kManyBytesPerThread, bytesPerThread);
        gpu.runThreadgroups(BuilderKernel::CopyMany, threadgroups, kSimdWidth);
    }
}

/// Returns a table that maps the structures' resource indices to their positions in `referenced`.
GpuAddress newReferenceIndexTable(BuilderDispatcher& gpu, std::span<NYQAccelerationStructure* const> referenced) {
    // One entry more than the highest index, so that this index is valid as well.
    const auto table = gpu.newArray<uint32_t>(size_t{gpu.device().accelerationStructureStateHeap.highestIndex()} + 1);
    for (uint32_t position = 0; position < referenced.size(); ++position) {
        // Null entries are skipped but still take up a position. If a structure is listed twice,
        // its later position wins.
        if (referenced[position]) {
            table[referenced[position]->resourceIndex()] = position;
        }
    }
    return table.address;
}

}  // namespace

// A single copy needs no shared launch and takes only the bytes that its header states. An empty
// list launches nothing.
void encodeCopies(BuilderDispatcher& gpu, std::span<const StructureCopy> copies) {
    if (copies.size() == 1) {
        return encodeSingleCopy(gpu, copies.front());
    }
    // The records hold plain addresses, so the structures are made known to the dispatcher here,
    // before the launch that uses them.
    for (const StructureCopy& copy : copies) {
        gpu.use(copy.source.get(), kUsageRead);
    }
    for (const StructureCopy& copy : copies) {
        gpu.use(copy.destination.get(), kUsageReadWrite);
    }
    encodeCoalescedCopies(gpu, copies);
}

void encodeCopyAndCompact(BuilderDispatcher& gpu, const StructureCopy& copy) {
    traceCopy(copy);
    const auto arguments = gpu.newRecord<CopyAndCompactArgs>(KernelAccess::ReadWrite);
    arguments->copy = CopyArgs::of(copy);
    arguments->compacts = true;
    gpu.bind(kCopyRecords, arguments);
    gpu.runThreadgroups(BuilderKernel::PlanCompaction, 1, 256);
    // Compact takes its launch size from the record that PlanCompaction writes, so it has to wait.
    gpu.barrier();
    gpu.runIndirect(BuilderKernel::Compact, BuilderView(arguments).from(offsetof(CopyAndCompactArgs, shape)));
}

// Only writes the request. The caller collects the returned addresses and passes them to
// encodeWriteCompactedSizes(), which handles them in one launch with a threadgroup for each.
GpuAddress newCompactedSizeRequest(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure,
                                   GpuAddress destination, uint32_t width) {
    const CompactedSizeArgs request{{structure.gpuAddress(), structure.size()}, destination, width};
    return gpu.put(request, KernelAccess::ReadWrite).address;
}

void encodeWriteCompactedSizes(BuilderDispatcher& gpu, std::span<const GpuAddress> requests) {
    const auto list = gpu.newArray<GpuAddress>(requests.size());
    std::ranges::copy(requests, list.cpu);
    gpu.bind(kSizeRequests, list);
    gpu.runThreadgroups(BuilderKernel::WriteCompactedSizes, narrow<uint32_t>(requests.size()), 1);
}

void encodeSerialize(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure, ReferencedStructures referenced,
                     NYQ4BufferRange destination) {
    // Kept in memory rather than bound by value, because kernels write the reference count into it
    // and a later launch reads that count.
    const auto arguments =
        gpu.put(SerializeArgs{structure.gpuAddress(), destination.bufferAddress}, KernelAccess::ReadWrite);
    gpu.bind(kSerializeArguments, arguments);
    gpu.runOneThread(BuilderKernel::BeginSerialization);
    gpu.barrier();
    // The body goes right behind the serialized header. The identifier is 0, since the result is
    // stored data and not a structure.
    encodeCopyByHeader(gpu, {{structure.gpuAddress(), structure.buffer().length()},
                             {destination.bufferAddress + sizeof(SerializedBVHHeader), destination.length},
                             0});
    gpu.barrier();
    gpu.runOneThread(BuilderKernel::EndSerialization);

    // This is written after the launches above are encoded, but kernels read the record only when
    // they execute. Without a list, the table is made from an empty one.
    arguments->referenceIndexTable =
        newReferenceIndexTable(gpu, referenced.value_or(ReferencedStructures::value_type()));
    gpu.dispatchWithIndirectThreadCountExtended(BuilderKernel::UnbindReferences,
                                                BuilderView(arguments).from(offsetof(SerializeArgs, referenceCount)));
}

// The thread count comes from the size in the serialized header. The restored structure gets the
// identifier of its new place, not the stored one.
void encodeDeserialize(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure,
                       ReferencedStructures referenced, GpuAddress serialized) {
    const BuilderView referenceCount = gpu.newRecord<uint32_t>(KernelAccess::ReadWrite);
    gpu.bind(kStoredBody, serialized + sizeof(SerializedBVHHeader));
    gpu.bind(kRestoredStructure, structure.gpuAddress());
    gpu.bindValue(kRestoredIdentifier, structure.accelerationStructureUniqueIdentifier());
    gpu.bind(kReferenceCount, referenceCount);
    gpu.dispatchWithIndirectThreadCountExtended(BuilderKernel::Deserialize,
                                                serialized + offsetof(SerializedBVHHeader, structureSize));
    // `referenceCount` is written on the GPU, so this launch must follow Deserialize. Without a
    // list, nothing is rebound.
    if (referenced) {
        const InstanceTables tables = newInstanceTables(gpu, *referenced);
        gpu.bind(kReferencedResourceIndices, tables.resourceIndices);
        gpu.bind(kReferencedAddresses, tables.addresses);
        gpu.dispatchWithIndirectThreadCountExtended(BuilderKernel::RebindReferences, referenceCount);
    }
}

void encodeWriteSerializationData(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure,
                                  GpuAddress destination) {
    // Bound by value, unlike in encodeSerialize(), because no later launch needs the record.
    gpu.bindValue(kSerializeArguments, SerializeArgs{structure.gpuAddress(), destination});
    gpu.runOneThread(BuilderKernel::WriteSerializationData);
}

// Works for any kernel that takes its source in slot 0 and its destination in slot 1 and needs
// just one thread.
void encodeQuery(BuilderDispatcher& gpu, BuilderKernel kernel, GpuAddress source, GpuAddress destination) {
    gpu.bind(kQuerySource, source);
    gpu.bind(kQueryDestination, destination);
    gpu.runOneThread(kernel);
}

}  // namespace ZQV
