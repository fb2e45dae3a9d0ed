// Turns acceleration-structure commands into launches of the builder's kernels on one compute context. It serves both
// interface generations, and leaves the residency of the application's structures and buffers to its owner.
#pragma once

#include "compute/zqvs_held_resources.h"
#include "raytracing/passes/zqvs_generic_export.h"
#include "raytracing/zqvs_deferred_batch.h"

namespace ZQV {

// How profiling tools are told of the deferred commands.
inline constexpr std::string_view kBuildLabel = "driver-build-acceleration-structure";
inline constexpr std::string_view kRefitLabel = "driver-refit-acceleration-structure";
inline constexpr std::string_view kCopyLabel = "driver-copy-acceleration-structure";
inline constexpr std::string_view kCopyAndCompactLabel = "driver-copy-compact-acceleration-structure";
inline constexpr std::string_view kCompactedSizeLabel = "driver-write-compacted-acceleration-structure-size";

class RayTracingGPUBuilderGen1 {
public:
    using Structure = NYQAccelerationStructure;

    explicit RayTracingGPUBuilderGen1(ComputeContext& context);

    BuilderDispatcher& dispatcher() { return gpu_; }

    /// The owner calls it before each command. Where the command's resources might not fit beside those of the waiting
    /// ones, it flushes these and goes on in a new kernel command. `descriptor` may be null.
    void makeRoomFor(const NYQAccelerationStructureDescriptor* descriptor);

    // A command that is known to end behind its memory is reported, and has no effect.

    // These wait in a batch, which holds their structures. A null destination stands for the source.

    void encodeBuildAndEncodeRiaBvh(Structure& structure, const NYQAccelerationStructureDescriptor& source,
                                    const BufferPart& scratch);
    void refit(Structure& source, const NYQAccelerationStructureDescriptor& descriptor, Structure* destination,
               NYQAccelerationStructureRefitOptions options);
    void copy(Structure& source, Structure* destination);
    void copyAndCompact(Structure& source, Structure& destination);
    /// As a value of `width` bytes.
    void writeCompactedSize(Structure& structure, const BufferPart& destination, uint32_t width);

    /// Encodes the batches, oldest first, and lets go of them.
    void flush();

    // These flush, and are then encoded at once.

    void serialize(const Structure& structure, ReferencedStructures referenced, const BufferPart& destination);
    void deserialize(const Structure& structure, ReferencedStructures referenced, const BufferPart& serialized);
    void writeSerializedSize(const Structure& structure, const BufferPart& destination);
    void writeDeserializedSize(const BufferPart& serialized, const BufferPart& destination);
    void writeSerializationData(const Structure& structure, const BufferPart& destination);
    void writeTraversalDepth(const Structure& structure, const BufferPart& destination);
    // The versions are known ones.
    void writeGenericSizes(const Structure& structure, uint64_t version, const BufferPart& destination);
    void writeGenericForm(const Structure& structure, const NYQGenericBVHDescriptor& descriptor);

private:
    DeferredBatch& batchForBuild(const CommandAccess& access, bool isolated);
    /// What the command holds is let go of with the result.
    [[nodiscard]] HeldResources::Scope beginImmediateCommand();
    /// One thread of a kernel that reads at `source` and writes its answer to the buffer.
    void query(BuilderKernel kernel, GpuAddress source, const BufferPart& destination, uint64_t answerBytes,
               const char* call);
    void joinSubstreams();
    void encodeBatch(DeferredBatch& batch);

    BuilderDispatcher gpu_;
    const uint32_t refitLevelSplit_;
    const bool useSubstreams_;
    uint32_t progressCounter_ = 0;
    DeferredBatches batches_;
};

}  // namespace ZQV
