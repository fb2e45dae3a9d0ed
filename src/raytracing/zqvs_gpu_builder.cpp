/*
 * Checks acceleration-structure commands and encodes them as kernel launches. Builds, refits,
 * copies and compacted-size writes are filed in `batches_` by the memory they touch. flush() later
 * encodes the batches oldest first, and within a batch, commands go to lanes whose launches can
 * overlap. The remaining commands call flush() and then encode themselves at once, which keeps
 * them behind all that waits. A command that fails a check here returns before it is filed or
 * launched.
 */
#include "raytracing/zqvs_gpu_builder.h"

#include "compute/zqvs_compute_context.h"
#include "raytracing/layout/zqvs_bvh_format.h"
#include "support/zqvs_misuse.h"

namespace ZQV {
namespace {

constexpr uint32_t kTraceBuild = 0x300;
/// The most acceleration-structure commands that share a kernel launch.
constexpr size_t kGroupSize = 256;
/// makeRoomFor() keeps up to this many entries of the resource list free for buffers that flush() allocates.
constexpr uint32_t kEntriesForLaunches = 1024;

// Passes the commands on in order, as spans into the vector. With a `count` of 256, 600 commands
// give spans of 256, 256 and 88, and an empty vector gives none. `count` must not be 0, or the
// loop would not advance.
template <class Command, class Encode>
void forEachGroup(std::vector<Command>& commands, size_t count, Encode encode) {
    for (size_t first = 0; first < commands.size(); first += count) {
        encode(std::span(commands).subspan(first, std::min(count, commands.size() - first)));
    }
}

// Holds the lanes of one batch in one section of virtual substreams. The first lane opens the
// section, each later one moves on to the next virtual substream, and the destructor ends it. One
// object must not span two batches, since the second may depend on the first.
class BatchSection {
public:
    BatchSection(BuilderDispatcher& gpu, bool useSubstreams)
        : gpu_(gpu), context_(gpu.context()), useSubstreams_(useSubstreams) {}
    ~BatchSection() { context_.endVirtualSubstream(); }

    /// Calls `encode`, whose launches can overlap with those of other encodeLane() calls. If `useSubstreams_` is
    /// set, these launches run on the GPU's `substream`.
    template <class Encode>
    void encodeLane(std::string_view label, uint32_t substream, Encode encode) {
        context_.hasOpenSection() ? void(context_.nextVirtualSubstream()) : context_.beginVirtualSubstream();
        if (useSubstreams_) {
            context_.setSubstream(substream);
        }
        ProgramAddressCapture* const capture = context_.capture();
        const std::string_view outer = capture ? std::exchange(capture->label, label) : std::string_view();
        {
            const HeldResources::Scope held = gpu_.beginLaunches();
            encode();
        }
        if (capture) {
            capture->label = outer;
        }
    }

    /// Calls `encode` with up to `groupSize` commands at a time. The launches of different calls can overlap.
    template <class Command, class Encode>
    void encodeKind(std::vector<Command>& commands, std::string_view label, uint32_t substream, size_t groupSize,
                    Encode encode) {
        forEachGroup(commands, groupSize,
                     [&](std::span<Command> group) { encodeLane(label, substream, [&] { encode(group); }); });
    }

private:
    BuilderDispatcher& gpu_;
    ComputeContext& context_;
    const bool useSubstreams_;
};

// Also serves refits. If both are the same structure, its range counts as read and written, so the
// command waits for earlier reads and writes of it.
CommandAccess copyAccess(const NYQAccelerationStructure& source, const NYQAccelerationStructure& destination) {
    return {.read = CommandRange::of(source), .written = CommandRange::of(destination)};
}

bool hasRoom(const BufferPart& part, uint64_t bytes, const char* call) {
    return checkRange(part.offset, bytes, part.length, "bytes in the buffer", call);
}

/// Only checks that the header and `copiedBytes` fit, since the CPU doesn't know the size of the structure's tree.
bool hasRoom(const NYQAccelerationStructure& structure, const char* call, uint64_t copiedBytes = 0) {
    return checkRange(0, sizeof(BVHHeader) + copiedBytes, structure.size(), "bytes in the structure", call);
}

bool hasRoomForCopy(const NYQAccelerationStructure& source, const NYQAccelerationStructure& destination,
                    const char* call) {
    return hasRoom(source, call) && hasRoom(destination, call);
}

}  // namespace

RayTracingGPUBuilderGen1::RayTracingGPUBuilderGen1(ComputeContext& context)
    : gpu_(context),
      refitLevelSplit_(context.device.spillFigures.enabledCoreCount >= 31 ? 7 : 6),
      useSubstreams_(context.substreamCount() >= 2) {
    context.hasBuilderWork = true;
}

void RayTracingGPUBuilderGen1::makeRoomFor(const NYQAccelerationStructureDescriptor* descriptor) {
    // Exports have the most arguments: the structure, its buffer, and the 8 buffers of an NYQGenericBVHDescriptor.
    constexpr uint64_t kMostArguments = 10;
    const uint64_t resourceCount = kMostArguments + (descriptor ? maxResourceCountOf(*descriptor) : 0);
    ComputeContext& context = gpu_.context();
    const TravikResourceList& list = context.resourceList;
    // A small list keeps only a quarter free, such as 500 of 2000 entries. From a capacity of 4096
    // on, `spare` stays at 1024.
    const uint32_t spare = std::min(list.capacity() / 4, kEntriesForLaunches);
    // A new kernel command begins with an empty resource list. That is no help if the old list is nearly empty, too.
    const bool needsNewCommand = list.remaining() < resourceCount + spare && list.capacity() - list.remaining() > spare;
    if (needsNewCommand) {
        flush();
    }
    // Waiting commands still need the held resources. flush() clears them only if it had something
    // to encode, so this also covers the case that nothing was waiting.
    if (batches_.empty()) {
        context.heldResources.clear();
    }
    if (needsNewCommand) {
        context.tryRestart();
    }
}

DeferredBatch& RayTracingGPUBuilderGen1::batchForBuild(const CommandAccess& access, bool isolated) {
    if (gpu_.context().encoding() == CommandEncoding::Classic) {
        return batches_.getBatchForCommand(access, isolated);
    }
    // Dependent NYQ4 builds have a barrier between them, which calls flush(). So all waiting builds are independent.
    return batches_.first();
}

// Computes the layout on the CPU, checks that it fits, and files the build as small, medium or
// top-down. All checks come before batchForBuild(), since that call can already record ranges and
// append a batch, which a rejected build would leave behind.
void RayTracingGPUBuilderGen1::encodeBuildAndEncodeRiaBvh(Structure& structure,
                                                          const NYQAccelerationStructureDescriptor& source,
                                                          const BufferPart& scratchPart) {
    constexpr const char* kCall = "buildAccelerationStructure";
    if (!checkKeyframeCount(source, kCall) || !checkNumbersOf(source, kCall)) {
        return;
    }
    const BVHDescriptor bvh(source, false);
    const BVHLayout layout(bvh);
    const ScratchAddresses addresses(layout.allocator, structure.gpuAddress(), scratchPart.buffer, scratchPart.offset);
    // buildScratchSize() would add room for alignment, but `addresses.start()` is already aligned.
    const uint64_t scratchBytes = layout.allocator.temporaryBytes() + layout.allocator.persistentBytes();
    // Alignment can move the start of the scratch memory behind `scratchPart.offset`, so the range
    // is measured from the buffer's address. If the buffer is at 0x10000 and the aligned start at
    // 0x10100, `scratchBytes` must fit from 0x100 on.
    if (!checkRange(0, layout.size.structureSize, structure.size(), "bytes in the structure", kCall) ||
        !checkRange(addresses.start() - scratchPart.buffer, scratchBytes, scratchPart.length, "bytes of scratch memory",
                    kCall)) {
        return;
    }
    // For conflicts, the range begins at the unaligned offset and includes the room for alignment,
    // so it covers the scratch memory wherever its aligned start lies.
    const CommandRange scratch{scratchPart.buffer, scratchPart.offset, layout.allocator.buildScratchSize()};
    // The reference points into a vector, so no other batch may be added before the build is
    // stored.
    DeferredBatch& batch =
        batchForBuild({.written = CommandRange::of(structure), .scratch = scratch}, bvh.isInstanceStructure());
    const BuildInputs inputs{
        .bvh = bvh,
        .source = source,
        .structure = structure,
        .scratch = addresses,
        .instances = newInstanceTables(gpu_, bvh, source),
        .pairingCounters =
            bvh.pairsTriangles() ? gpu_.newArray<uint32_t>(bvh.geometryCount, KernelAccess::ReadWrite).address : 0,
    };
    if (TravikTraceEnabled()) {
        TravikDeviceTraceEvent(nullptr, kTravikTraceClassDriver, kTraceBuild, toUnderlying(bvh.builderKind),
                               bvh.primitiveCount, bvh.isPrimitiveStructure, bvh.bvhBuildFlags());
    }

    // The type of the scratch information picks the builder. PLOCScratchInfo means bottom-up, and
    // otherwise the variant must hold TopDownScratchInfo, or std::get() throws.
    if (const auto* entries = std::get_if<PLOCScratchInfo>(&layout.scratch)) {
        auto& builds =
            bvh.builderKind == BVHBuilderKind::Small ? batch.smallBuilds[bvh.sizeClass()] : batch.mediumBuilds;
        builds.emplace_back(gpu_, inputs, *entries);
        return;
    }
    TopDownBuild& build = batch.topDownBuilds.emplace_back(gpu_, inputs, std::get<TopDownScratchInfo>(layout.scratch));
    // In later batches, flush() initializes the scratch memory, since builds of earlier batches may use the same
    // memory.
    if (batches_.isFirst(batch)) {
        initializeScratch(gpu_, build);
    }
}

void RayTracingGPUBuilderGen1::refit(Structure& source, const NYQAccelerationStructureDescriptor& descriptor,
                                     Structure* destination, NYQAccelerationStructureRefitOptions options) {
    constexpr const char* kCall = "refitAccelerationStructure";
    Structure& target = destination ? *destination : source;
    if (!checkKeyframeCount(descriptor, kCall) || !checkNumbersOf(descriptor, kCall) || !hasRoom(source, kCall)) {
        return;
    }
    // The target's check needs the number of copied bytes, which comes from the command's own
    // descriptor. So the command is created first, and it is dropped if the check fails.
    Refit command(gpu_, source, target, descriptor, options);
    if (!hasRoom(target, kCall, command.descriptor.copiedBytes())) {
        return;
    }
    batches_.getBatchForCommand(copyAccess(source, target), command.descriptor.isInstanceStructure())
        .refits.push_back(std::move(command));
}

void RayTracingGPUBuilderGen1::copy(Structure& source, Structure* destination) {
    Structure& target = destination ? *destination : source;
    if (hasRoomForCopy(source, target, "copyAccelerationStructure")) {
        batches_.getBatchForCommand(copyAccess(source, target)).copies.push_back({Ref(&source), Ref(&target)});
    }
}

void RayTracingGPUBuilderGen1::copyAndCompact(Structure& source, Structure& destination) {
    if (hasRoomForCopy(source, destination, "copyAndCompactAccelerationStructure")) {
        batches_.getBatchForCommand(copyAccess(source, destination))
            .copyAndCompacts.push_back({Ref(&source), Ref(&destination)});
    }
}

void RayTracingGPUBuilderGen1::writeCompactedSize(Structure& structure, const BufferPart& destination, uint32_t width) {
    constexpr const char* kCall = "writeCompactedAccelerationStructureSize";
    if (!hasRoom(structure, kCall) || !hasRoom(destination, width, kCall)) {
        return;
    }
    const GpuAddress request = newCompactedSizeRequest(gpu_, structure, destination.address(), width);
    // With a `width` of 4, a size written to bytes 4..8 of a buffer can join the batch of one
    // written to 0..4, which ends where the new range starts. In the opposite order, the first
    // write starts directly behind the second one's range. firstBehind() counts that as a
    // conflict, so the second write goes to a later batch.
    batches_
        .getBatchForCommand(
            {.read = CommandRange::of(structure), .written = {destination.buffer, destination.offset, width}})
        .compactedSizeWrites.push_back(request);
}

void RayTracingGPUBuilderGen1::flush() {
    if (batches_.empty()) {
        return;
    }
    // The passes set threadgroup memory lengths, which the application's next dispatch must not inherit.
    const ComputeContext::DriverKernelScope scope(gpu_.context());
    gpu_.context().restartIfListIsNearlyFull();
    for (DeferredBatch& batch : batches_) {
        // Lanes of the previous batch may run on different substreams, so all of them must finish
        // before this batch begins. Nothing in this flush precedes the first batch.
        if (useSubstreams_ && !batches_.isFirst(batch)) {
            joinSubstreams();
        }
        encodeBatch(batch);
    }
    batches_.clear();
    gpu_.context().heldResources.clear();
}

// Makes each substream wait for the work encoded so far. The barrier precedes the signal, or else
// the progress value could be reached while launches still run. Afterwards the last substream is
// selected, so each lane must choose its own again, as encodeLane() does.
void RayTracingGPUBuilderGen1::joinSubstreams() {
    ComputeContext& context = gpu_.context();
    const uint32_t progress = progressCounter_++;
    gpu_.barrier();
    context.signalProgress(progress);
    for (uint32_t substream = 0; substream < context.substreamCount(); ++substream) {
        context.setSubstream(substream);
        context.waitForProgress(progress);
    }
}

// The order of the kinds is free, since commands of one batch don't depend on each other.
// `section` ends with the function, and so before flush() joins the substreams for the next batch.
void RayTracingGPUBuilderGen1::encodeBatch(DeferredBatch& batch) {
    constexpr uint32_t kShortWork = 0;
    constexpr uint32_t kLongWork = 1;
    BatchSection section(gpu_, useSubstreams_);
    // The lambdas that take only front() rely on a group size of 1. With larger groups, the other
    // commands would be lost.
    section.encodeKind(batch.refits, kRefitLabel, kShortWork, 1,
                       [&](auto refits) { encodeRefit(gpu_, refits.front(), refitLevelSplit_); });
    section.encodeKind(batch.copies, kCopyLabel, kLongWork, kGroupSize,
                       [&](auto copies) { encodeCopies(gpu_, copies); });
    section.encodeKind(batch.copyAndCompacts, kCopyAndCompactLabel, kShortWork, 1,
                       [&](auto copies) { encodeCopyAndCompact(gpu_, copies.front()); });
    section.encodeKind(batch.compactedSizeWrites, kCompactedSizeLabel, kShortWork, kGroupSize,
                       [&](auto requests) { encodeWriteCompactedSizes(gpu_, requests); });

    // All small builds share one lane, which is opened only if there are any. With 300 builds in
    // class 0 and 10 in class 2, it encodes groups of 256, 44 and 10. encodeKind() would give each
    // group a lane of its own.
    if (!std::ranges::all_of(batch.smallBuilds, &std::vector<BottomUpBuild>::empty)) {
        section.encodeLane(kBuildLabel, kShortWork, [&] {
            for (std::vector<BottomUpBuild>& builds : batch.smallBuilds) {
                forEachGroup(builds, kGroupSize, [&](auto group) { encodeBuildSmallBVHs(gpu_, group); });
            }
        });
    }
    section.encodeKind(batch.topDownBuilds, kBuildLabel, kLongWork, 1,
                       [&](auto builds) { encodeTopDownBuild(gpu_, builds.front()); });
    section.encodeKind(batch.mediumBuilds, kBuildLabel, kLongWork, 1,
                       [&](auto builds) { encodeBuildMediumBVH(gpu_, builds.front()); });
}

HeldResources::Scope RayTracingGPUBuilderGen1::beginImmediateCommand() {
    // flush() opens scopes of its own and clears the held resources, so the new scope must begin
    // after it.
    flush();
    return gpu_.beginLaunches();
}

void RayTracingGPUBuilderGen1::serialize(const Structure& structure, ReferencedStructures referenced,
                                         const BufferPart& destination) {
    constexpr const char* kCall = "serializeAccelerationStructure";
    if (hasRoom(structure, kCall) && hasRoom(destination, kLeastStoredBytes, kCall)) {
        const HeldResources::Scope held = beginImmediateCommand();
        encodeSerialize(gpu_, structure, referenced, {destination.address(), destination.length});
    }
}

void RayTracingGPUBuilderGen1::deserialize(const Structure& structure, ReferencedStructures referenced,
                                           const BufferPart& serialized) {
    constexpr const char* kCall = "deserializeAccelerationStructure";
    if (hasRoom(structure, kCall) && hasRoom(serialized, kLeastStoredBytes, kCall)) {
        const HeldResources::Scope held = beginImmediateCommand();
        encodeDeserialize(gpu_, structure, referenced, serialized.address());
    }
}

// Serves the commands whose answer has a fixed size. Only the destination is checked here, so
// writeDeserializedSize() checks its source before the call.
void RayTracingGPUBuilderGen1::query(BuilderKernel kernel, GpuAddress source, const BufferPart& destination,
                                     uint64_t answerBytes, const char* call) {
    if (hasRoom(destination, answerBytes, call)) {
        const HeldResources::Scope held = beginImmediateCommand();
        encodeQuery(gpu_, kernel, source, destination.address());
    }
}

void RayTracingGPUBuilderGen1::writeSerializedSize(const Structure& structure, const BufferPart& destination) {
    query(BuilderKernel::WriteSerializedSize, structure.gpuAddress() + offsetof(BVHHeader, version), destination,
          sizeof(uint64_t), "writeSerializedAccelerationStructureSize");
}

void RayTracingGPUBuilderGen1::writeDeserializedSize(const BufferPart& serialized, const BufferPart& destination) {
    constexpr const char* kCall = "writeDeserializedAccelerationStructureSize";
    if (hasRoom(serialized, sizeof(SerializedBVHHeader), kCall)) {
        query(BuilderKernel::WriteDeserializedSize, serialized.address(), destination, sizeof(uint64_t), kCall);
    }
}

void RayTracingGPUBuilderGen1::writeSerializationData(const Structure& structure, const BufferPart& destination) {
    if (hasRoom(destination, sizeof(uint64_t), "writeAccelerationStructureSerializationData")) {
        const HeldResources::Scope held = beginImmediateCommand();
        encodeWriteSerializationData(gpu_, structure, destination.address());
    }
}

void RayTracingGPUBuilderGen1::writeTraversalDepth(const Structure& structure, const BufferPart& destination) {
    query(BuilderKernel::WriteTraversalDepth, structure.gpuAddress(), destination, sizeof(uint32_t),
          "writeAccelerationStructureTraversalDepth");
}

void RayTracingGPUBuilderGen1::writeGenericSizes(const Structure& structure, uint64_t version,
                                                 const BufferPart& destination) {
    query(kernelForVersion(BuilderKernel::WriteExportSizes, version), structure.gpuAddress(), destination,
          sizeof(NYQGenericBVHSizes), "writeGenericBVHStructureSizesOfAccelerationStructure");
}

void RayTracingGPUBuilderGen1::writeGenericForm(const Structure& structure, const NYQGenericBVHDescriptor& descriptor) {
    // `held` must stay a named variable. A temporary would be destroyed at once, before the
    // launches that need the resources are encoded.
    const HeldResources::Scope held = beginImmediateCommand();
    encodeWriteGenericBVHStructures(gpu_, structure, descriptor);
}

}  // namespace ZQV
