// How pipelines make, find and copy their function tables.
#pragma once

#include "bindings/zqvs_render_stage.h"
#include "platform/system/lock.h"

#include <nyxel/function_handle.h>
#include <nyxel/function_table.h>

#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace nyxel {
class NYQResourceList;
class TravikResourceList;
}  // namespace nyxel

namespace ZQV {

class Device;
class IntersectionPipelineSet;
class Mempool;
class StateLoaderProgramsTracker;
class ZQVQ7TFamilyUserIntersectionFunctionTable;
class ZQVQ7TFamilyVisibleFunctionTable;

enum class FunctionTableStage : uint32_t { Compute, Vertex, Fragment, Tile, Object, Mesh };

constexpr FunctionTableStage functionTableStageOf(RenderStage stage) {
    return static_cast<FunctionTableStage>(functionTableCode(stage));
}

/// The live tables of a pipeline, by resource index. The set doesn't own them.
template <class Table>
class FunctionTableSet {
public:
    void insert(uint32_t index, Table& table) {
        const std::lock_guard guard(lock_);
        tables_.insert_or_assign(index, WeakRef<Table>(&table));
    }
    /// Called by a table's destructor. A newer table may have the same index, and stays.
    void remove(uint32_t index) {
        const std::lock_guard guard(lock_);
        if (const auto entry = tables_.find(index); entry != tables_.end() && entry->second.expired()) {
            tables_.erase(entry);
        }
    }
    std::vector<Ref<Table>> liveTables() const {
        std::vector<Ref<Table>> live;
        const std::lock_guard guard(lock_);
        for (const auto& [index, entry] : tables_) {
            if (Ref<Table> table = entry.lock()) {
                live.push_back(std::move(table));
            }
        }
        return live;
    }

private:
    mutable sys::UnfairLock lock_;
    std::map<uint32_t, WeakRef<Table>> tables_;
};

/// Copies of a pipeline's tables, with the originals' indices in a pool of their own. An encoder binds that pool
/// instead of the device's.
class ClonedFunctionTables final : public NYQObject {
public:
    ClonedFunctionTables(Device& device, std::span<const uint64_t> indices);
    ~ClonedFunctionTables() override;

    Mempool& heap() const { return *heap_; }
    /// Makes resident what the intersection tables use. `objects` may be null.
    void bindResources(NYQResourceList* objects, TravikResourceList* kernelList) const;

    std::vector<Ref<NYQResource>> tables;

private:
    std::unique_ptr<Mempool> heap_;
};

/// The new handle for each function, by its value in the old tables.
using CloneHandleMap = std::unordered_map<uint64_t, Ref<NYQFunctionHandle>>;

/// The function tables of a pipeline, and of those that are derived from it.
class PipelineFunctionTables {
public:
    // A table holds `pipeline`, which must keep this object alive.
    Ref<NYQVisibleFunctionTable> newVisibleTable(NYQDeviceObject& pipeline,
                                                 const NYQVisibleFunctionTableDescriptor& descriptor,
                                                 FunctionTableStage stage);
    Ref<NYQIntersectionFunctionTable> newIntersectionTable(NYQDeviceObject& pipeline,
                                                           const NYQIntersectionFunctionTableDescriptor& descriptor,
                                                           std::span<const std::shared_ptr<IntersectionPipelineSet>>,
                                                           FunctionTableStage stage);

    /// Copies the visible tables of `source` for a copy of its render pipeline. The result owns them. `handleMaps` are
    /// for the vertex, fragment and tile stages; other stages' tables are not copied.
    Ref<ClonedFunctionTables> cloneVisibleTablesOf(Device& device, const PipelineFunctionTables& source,
                                                   std::span<const CloneHandleMap, 3> handleMaps);

    /// Copies the intersection tables for one command, with state-load programs of their own, and makes resident what
    /// they use. `objects` keeps the result alive for the command. `objects` and `tracker` may be null.
    Ref<ClonedFunctionTables> cloneIFTs(Device& device, StateLoaderProgramsTracker* tracker, NYQResourceList* objects,
                                        TravikResourceList* kernelList) const;

    FunctionTableSet<ZQVQ7TFamilyVisibleFunctionTable> vft_set;
    FunctionTableSet<ZQVQ7TFamilyUserIntersectionFunctionTable> ift_set;
};

}  // namespace ZQV
