// Turns acceleration-structure commands into kernel launches on a compute context, for the classic and the NYQ4
// interface. Callers make a command's structures and buffers resident. Only for those that a classic descriptor names,
// this class does so.
#pragma once

#include "compute/zqvs_held_resources.h"
#include "raytracing/passes/zqvs_generic_export.h"
#include "raytracing/zqvs_deferred_batch.h"

namespace ZQV {

// The names of deferred commands in profiling tools.
inline constexpr std::string_view kBuildLabel = "driver-build-acceleration-structure";
inline constexpr std::string_view kRefitLabel = "driver-refit-acceleration-structure";
inline constexpr std::string_view kCopyLabel = "driver-copy-acceleration-structure";
inline constexpr std::string_view kCopyAndCompactLabel = "driver-copy-compact-acceleration-structure";
inline constexpr std::string_view kCompactedSizeLabel = "driver-write-compacted-acceleration-structure-size";

/// A command that would go beyond the end of a buffer or structure is reported and has no effect.
class RayTracingGPUBuilderGen1 {
public:
    using Structure = NYQAccelerationStructure;

    explicit RayTracingGPUBuilderGen1(ComputeContext& context);

    BuilderDispatcher& dispatcher() { return gpu_; }

    /// Call this before each command. If the resource list may be too short, flushes and begins a new kernel command.
    void makeRoomFor(const NYQAccelerationStructureDescriptor* descriptor);

    // These commands wait for flush(). Until then, builds, refits and copies keep their structures alive. With a null
    // `destination`, refit() updates `source`, and copy() changes nothing.
    void encodeBuildAndEncodeRiaBvh(Structure& structure, const NYQAccelerationStructureDescriptor& source,
                                    const BufferPart& scratch);
    void refit(Structure& source, const NYQAccelerationStructureDescriptor& descriptor, Structure* destination,
               NYQAccelerationStructureRefitOptions options);
    void copy(Structure& source, Structure* destination);
    void copyAndCompact(Structure& source, Structure& destination);
    /// Writes the size as a number of `width` bytes.
    void writeCompactedSize(Structure& structure, const BufferPart& destination, uint32_t width);

    /// Encodes all commands that wait in a DeferredBatch.
    void flush();

    // These call flush(), and then encode their own command at once.
    void serialize(const Structure& structure, ReferencedStructures referenced, const BufferPart& destination);
    void deserialize(const Structure& structure, ReferencedStructures referenced, const BufferPart& serialized);
    void writeSerializedSize(const Structure& structure, const BufferPart& destination);
    void writeDeserializedSize(const BufferPart& serialized, const BufferPart& destination);
    void writeSerializationData(const Structure& structure, const BufferPart& destination);
    void writeTraversalDepth(const Structure& structure, const BufferPart& destination);
    // These export a structure to a format for tools. The format's version must pass isGenericBVHVersion().
    void writeGenericSizes(const Structure& structure, uint64_t version, const BufferPart& destination);
    void writeGenericForm(const Structure& structure, const NYQGenericBVHDescriptor& descriptor);

private:
    DeferredBatch& batchForBuild(const CommandAccess& access, bool isolated);
    /// Calls flush(). Until the result is destroyed, it keeps the resources resident that the next command uses.
    [[nodiscard]] HeldResources::Scope beginImmediateCommand();
    /// Runs one thread of a kernel that reads at `source` and writes its answer to the buffer.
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
