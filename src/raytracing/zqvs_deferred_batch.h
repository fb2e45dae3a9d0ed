// Commands wait in batches until the builder is flushed. The commands of one batch are independent, so they may be
// reordered and share launches; one that depends on another lies in a later batch.
#pragma once

#include "raytracing/passes/zqvs_bottom_up_build.h"
#include "raytracing/passes/zqvs_refit.h"
#include "raytracing/passes/zqvs_structure_copies.h"
#include "raytracing/passes/zqvs_top_down_build.h"

#include <map>

namespace ZQV {

struct CommandRange {
    static CommandRange of(const NYQAccelerationStructure& structure) {
        return {structure.buffer().gpuAddress(), structure.bufferOffset(), structure.size()};
    }

    GpuAddress buffer;  ///< Ranges of different buffers never conflict.
    uint64_t offset;
    uint64_t size;
};

class RangeSet {
public:
    void insert(const CommandRange& range);
    /// A range that ends just where one of the set begins counts too; one that begins just where it ends does not.
    bool containsOverlapping(const CommandRange& range) const;

private:
    /// The end of each run, by its buffer and its start. Runs do not touch.
    std::map<std::pair<GpuAddress, uint64_t>, uint64_t> runs_;
};

/// The memory that a command touches.
struct CommandAccess {
    std::optional<CommandRange> read{};
    CommandRange written;
    std::optional<CommandRange> scratch{};  ///< Written too, but tested only against other writes.
};

struct DeferredBatch {
    bool conflictsWith(const CommandAccess& access) const;
    void record(const CommandAccess& access);

    std::vector<Refit> refits;
    std::vector<StructureCopy> copies;
    std::vector<StructureCopy> copyAndCompacts;
    std::vector<GpuAddress> compactedSizeWrites;
    std::array<std::vector<BottomUpBuild>, 3> smallBuilds;  ///< By size class.
    std::vector<TopDownBuild> topDownBuilds;
    std::vector<BottomUpBuild> mediumBuilds;

    RangeSet reads;
    RangeSet writes;
    bool closed = false;  ///< No later command joins it, or moves before it.
};

}  // namespace ZQV
