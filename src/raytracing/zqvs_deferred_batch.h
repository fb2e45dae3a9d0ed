// Commands wait in batches until the builder is flushed. The commands of one batch are independent, so they may be
// reordered and share launches; one that depends on another lies in a later batch.
#pragma once

#include "raytracing/passes/zqvs_bottom_up_build.h"
#include "raytracing/passes/zqvs_refit.h"
#include "raytracing/passes/zqvs_structure_copies.h"
#include "raytracing/passes/zqvs_top_down_build.h"

#include <map>

namespace ZQV {

/// What a command is given of a buffer: the part from an offset on.
struct BufferPart {
    static BufferPart of(const NYQBuffer& buffer, uint64_t offset) {
        return {buffer.gpuAddress(), buffer.length(), offset};
    }
    /// The newer generation's ranges begin where the command does.
    BufferPart(NYQ4BufferRange range) : BufferPart(range.bufferAddress, range.length, 0) {}
    BufferPart(GpuAddress buffer, uint64_t length, uint64_t offset) : buffer(buffer), length(length), offset(offset) {}

    GpuAddress address() const { return buffer + offset; }

    GpuAddress buffer;
    uint64_t length;  ///< Of the whole buffer.
    uint64_t offset;
};

struct CommandRange {
    static CommandRange of(const NYQAccelerationStructure& structure) {
        return {structure.buffer().gpuAddress(), structure.bufferOffset(), structure.size()};
    }

    GpuAddress buffer;  ///< Ranges of different buffers never conflict.
    uint64_t offset;
    uint64_t size;
};

/// The newest batch that uses each byte, so that a command need not be held against every batch.
class BatchesOfMemory {
public:
    void note(const CommandRange& range, size_t batch);
    /// The first batch behind all that use the range; 0 if none does. A run that begins just where the range ends
    /// counts too; one that ends just where it begins does not.
    size_t firstBehind(const CommandRange& range) const;
    void clear() { runs_.clear(); }

private:
    struct Run {
        uint64_t end;
        size_t batch;
    };
    using Runs = std::map<std::pair<GpuAddress, uint64_t>, Run>;

    /// Lets a run begin at the offset if one reaches across it, and returns the first run from there.
    Runs::iterator splitAt(GpuAddress buffer, uint64_t offset);

    Runs runs_;  ///< By buffer and start. They do not overlap.
};

/// The memory that a command touches.
struct CommandAccess {
    std::optional<CommandRange> read{};
    CommandRange written;
    std::optional<CommandRange> scratch{};  ///< Written too, but tested only against other writes.
};

struct DeferredBatch {
    std::vector<Refit> refits;
    std::vector<StructureCopy> copies;
    std::vector<StructureCopy> copyAndCompacts;
    std::vector<GpuAddress> compactedSizeWrites;
    std::array<std::vector<BottomUpBuild>, 3> smallBuilds;  ///< By size class.
    std::vector<TopDownBuild> topDownBuilds;
    std::vector<BottomUpBuild> mediumBuilds;
};

/// The batches that wait, oldest first.
class DeferredBatches {
public:
    /// The oldest batch that the command can move back to. An instance structure's command is to be `isolated`, since
    /// it reads structures that its ranges do not name: no later command joins its batch or passes it.
    DeferredBatch& getBatchForCommand(const CommandAccess& access, bool isolated = false);
    /// For commands that the application's barriers order.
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
