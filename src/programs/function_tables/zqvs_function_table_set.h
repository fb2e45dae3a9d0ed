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
    /// Called by a table's destructor. Does nothing if a newer table has taken the index.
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

/// Copies of a pipeline's visible or intersection function tables. Each copy has the same index as its original, so an
/// encoder can bind heap() in place of the device's Mempool.
class ClonedFunctionTables final : public NYQObject {
public:
    ClonedFunctionTables(Device& device, std::span<const uint64_t> indices);
    ~ClonedFunctionTables() override;

    Mempool& heap() const { return *heap_; }
    /// Adds to both lists the memory that the intersection function tables use. `objects` may be null.
    void bindResources(NYQResourceList* objects, TravikResourceList* kernelList) const;

    std::vector<Ref<NYQResource>> tables;

private:
    std::unique_ptr<Mempool> heap_;
};

/// For a copy of a pipeline: the handles of its visible functions, by the functions' addresses in the original.
using CloneHandleMap = std::unordered_map<uint64_t, Ref<NYQFunctionHandle>>;

/// The function tables of a pipeline, and of the pipelines that are derived from it.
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

    /// Copies the vertex, fragment and tile stages' tables. The result owns the copies. `handleMaps` are per stage.
    Ref<ClonedFunctionTables> cloneVisibleTablesOf(Device& device, const PipelineFunctionTables& source,
                                                   std::span<const CloneHandleMap, 3> handleMaps);

    /// Copies the intersection tables for one command, and adds the memory that they use to both lists. `objects` also
    /// keeps the copies alive. `objects` and `tracker` may be null.
    Ref<ClonedFunctionTables> cloneIFTs(Device& device, StateLoaderProgramsTracker* tracker, NYQResourceList* objects,
                                        TravikResourceList* kernelList) const;

    FunctionTableSet<ZQVQ7TFamilyVisibleFunctionTable> vft_set;
    FunctionTableSet<ZQVQ7TFamilyUserIntersectionFunctionTable> ift_set;
};

}  // namespace ZQV
