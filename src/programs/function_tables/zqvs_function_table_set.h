// The function tables that a pipeline has made and that still live, and how a pipeline makes and copies them.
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

/// By resource index. It does not keep its tables alive.
template <class Table>
class FunctionTableSet {
public:
    void insert(uint32_t index, Table& table) {
        const std::lock_guard guard(lock_);
        tables_.insert_or_assign(index, WeakRef<Table>(&table));
    }
    /// For a table that is going. A later one with the same forced index keeps its entry.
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

/// Copies of a pipeline's tables, and the pool that names them under their originals' indices. An encoder binds that
/// pool in place of the device's.
class ClonedFunctionTables final : public NYQObject {
public:
    ClonedFunctionTables(Device& device, std::span<const uint64_t> indices);
    ~ClonedFunctionTables() override;

    Mempool& heap() const { return *heap_; }
    /// Lists all that the intersection tables among them use. `objects` may be null.
    void bindResources(NYQResourceList* objects, TravikResourceList* kernelList) const;

    std::vector<Ref<NYQResource>> tables;

private:
    std::unique_ptr<Mempool> heap_;
};

/// From a function's value in a table to the handle that takes its place.
using CloneHandleMap = std::unordered_map<uint64_t, Ref<NYQFunctionHandle>>;

/// A derived pipeline shares them with its source.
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

    /// Gives the copy of a render pipeline copies of the visible tables of `source`, which the result owns.
    /// `handleMaps` are those of the vertex, fragment and tile stages; the tables of other stages are not copied.
    Ref<ClonedFunctionTables> cloneVisibleTablesOf(Device& device, const PipelineFunctionTables& source,
                                                   std::span<const CloneHandleMap, 3> handleMaps);

    /// Gives one command intersection tables with state-load programs of their own, and lists all that they use. The
    /// result must live as long as the command, which `objects` sees to. It and `tracker` may be null.
    Ref<ClonedFunctionTables> cloneIFTs(Device& device, StateLoaderProgramsTracker* tracker, NYQResourceList* objects,
                                        TravikResourceList* kernelList) const;

    FunctionTableSet<ZQVQ7TFamilyVisibleFunctionTable> vft_set;
    FunctionTableSet<ZQVQ7TFamilyUserIntersectionFunctionTable> ift_set;
};

}  // namespace ZQV
