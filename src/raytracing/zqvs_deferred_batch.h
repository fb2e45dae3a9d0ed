// Commands wait in batches until the builder is flushed. Those of one batch are independent, so they may be reordered
// and share launches. A command that depends on another is in a later batch.
#pragma once

#include "raytracing/passes/zqvs_bottom_up_build.h"
#include "raytracing/passes/zqvs_refit.h"
#include "raytracing/passes/zqvs_structure_copies.h"
#include "raytracing/passes/zqvs_top_down_build.h"

#include <map>

namespace ZQV {

/// What a command gets of a buffer: the part from `offset` on.
struct BufferPart {
    static BufferPart of(const NYQBuffer& buffer, uint64_t offset) {
        return {buffer.gpuAddress(), buffer.length(), offset};
    }
    /// A range of the newer interface already begins at the command's part.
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

/// Remembers the newest batch that uses each byte, so that a command needn't be compared with every batch.
class BatchesOfMemory {
public:
    void note(const CommandRange& range, size_t batch);
    /// The index of the first batch after all that use the range, or 0. Use of the byte right after the range counts.
    size_t firstBehind(const CommandRange& range) const;
    void clear() { runs_.clear(); }

private:
    struct Run {
        uint64_t end;
        size_t batch;
    };
    using Runs = std::map<std::pair<GpuAddress, uint64_t>, Run>;

    /// If a run of bytes extends over the offset, splits it there. Returns the first run that begins at the offset or
    /// later.
    Runs::iterator splitAt(GpuAddress buffer, uint64_t offset);

    Runs runs_;  ///< Runs of bytes with the same newest batch, by buffer and start offset. They don't overlap.
};

/// The memory that a command touches.
struct CommandAccess {
    std::optional<CommandRange> read{};
    CommandRange written;
    std::optional<CommandRange> scratch{};  ///< Also written, but only compared with other writes.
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

/// The batches that wait for a flush, oldest first.
class DeferredBatches {
public:
    /// The oldest batch that the command can join without passing one that it depends on. Commands on instance
    /// structures must be `isolated`, as they also read structures outside `access`. No later command joins or passes
    /// them.
    DeferredBatch& getBatchForCommand(const CommandAccess& access, bool isolated = false);
    /// For commands that the application orders with barriers.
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
