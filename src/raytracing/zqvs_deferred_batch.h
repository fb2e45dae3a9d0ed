// Batches of independent acceleration-structure commands, which can be reordered and share kernel launches.
#pragma once

#include "raytracing/passes/zqvs_bottom_up_build.h"
#include "raytracing/passes/zqvs_refit.h"
#include "raytracing/passes/zqvs_structure_copies.h"
#include "raytracing/passes/zqvs_top_down_build.h"

#include <map>

namespace ZQV {

/// A buffer, of which a command may use the part from `offset` on.
struct BufferPart {
    static BufferPart of(const NYQBuffer& buffer, uint64_t offset) {
        return {buffer.gpuAddress(), buffer.length(), offset};
    }
    BufferPart(NYQ4BufferRange range) : BufferPart(range.bufferAddress, range.length, 0) {}
    BufferPart(GpuAddress buffer, uint64_t length, uint64_t offset) : buffer(buffer), length(length), offset(offset) {}

    GpuAddress address() const { return buffer + offset; }

    GpuAddress buffer;
    uint64_t length;  ///< The whole buffer's length.
    uint64_t offset;
};

struct CommandRange {
    static CommandRange of(const NYQAccelerationStructure& structure) {
        return {structure.buffer().gpuAddress(), structure.bufferOffset(), structure.size()};
    }

    GpuAddress buffer;  ///< The buffer's address. Ranges in different buffers never conflict.
    uint64_t offset;
    uint64_t size;
};

/// Remembers, for each byte of GPU memory, the newest batch of commands that uses it.
class BatchesOfMemory {
public:
    void note(const CommandRange& range, size_t batch);
    /// The index of the first batch after all batches that use a part of the range. To be safe, a batch also counts if
    /// it only uses memory directly behind the range.
    size_t firstBehind(const CommandRange& range) const;
    void clear() { runs_.clear(); }

private:
    struct Run {
        uint64_t end;
        size_t batch;
    };
    using Runs = std::map<std::pair<GpuAddress, uint64_t>, Run>;

    /// Splits the memory range in `runs_` that spans the offset, if any. Returns the first range from the offset on.
    Runs::iterator splitAt(GpuAddress buffer, uint64_t offset);

    Runs runs_;  ///< Memory ranges by buffer address and start offset. They don't overlap.
};

/// The memory that a command touches.
struct CommandAccess {
    std::optional<CommandRange> read{};
    CommandRange written;
    /// A build's scratch memory. The build waits only for earlier writes to it, since no other command should read it.
    std::optional<CommandRange> scratch{};
};

struct DeferredBatch {
    std::vector<Refit> refits;
    std::vector<StructureCopy> copies;
    std::vector<StructureCopy> copyAndCompacts;
    std::vector<GpuAddress> compactedSizeWrites;
    std::array<std::vector<BottomUpBuild>, 3> smallBuilds;  ///< Indexed by BVHDescriptor::sizeClass().
    std::vector<TopDownBuild> topDownBuilds;
    std::vector<BottomUpBuild> mediumBuilds;
};

/// The batches of commands that RayTracingGPUBuilderGen1::flush() will encode, oldest first.
class DeferredBatches {
public:
    /// Returns the oldest batch in which the command can run. Set `isolated` if it also reads structures that `access`
    /// doesn't name, such as those of instances. It then runs after all earlier commands and before all later ones.
    DeferredBatch& getBatchForCommand(const CommandAccess& access, bool isolated = false);
    /// Only for commands that the application orders with barriers, since this checks no dependencies.
    DeferredBatch& first() { return batches_.empty() ? batches_.emplace_back() : batches_.front(); }
    bool isFirst(const DeferredBatch& batch) const { return &batch == &batches_.front(); }

    bool empty() const { return batches_.empty(); }
    auto begin() { return batches_.begin(); }
    auto end() { return batches_.end(); }
    void clear();

private:
    std::vector<DeferredBatch> batches_;
    BatchesOfMemory reads_;
    BatchesOfMemory writes_;
    size_t firstOpen_ = 0;
};

}  // namespace ZQV
