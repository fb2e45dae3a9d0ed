/*
 * Creates function tables for a pipeline and clones all live tables of a set at once. For cloning,
 * newClonesFor() first makes a ClonedFunctionTables whose own pool has the originals' indices
 * reserved, and each table then clones itself into that pool at its old index. The result owns
 * both the pool and the clones, so it must outlive their use.
 */
#include "programs/function_tables/zqvs_function_table_set.h"

#include "device/zqvs_device.h"
#include "platform/nyxel/resource_list.h"
#include "programs/function_tables/zqva_intersection_function_table.h"
#include "programs/function_tables/zqva_visible_function_table.h"

namespace ZQV {
namespace {

// Collects the indices up front, so that the pool knows them before the first clone is published.
template <class Table>
Ref<ClonedFunctionTables> newClonesFor(Device& device, const std::vector<Ref<Table>>& originals) {
    std::vector<uint64_t> indices;
    indices.reserve(originals.size());
    for (const Ref<Table>& table : originals) {
        indices.push_back(table->resourceIndex());
    }
    return makeRef<ClonedFunctionTables>(device, indices);
}

}  // namespace

ClonedFunctionTables::ClonedFunctionTables(Device& device, std::span<const uint64_t> indices)
    : heap_(std::make_unique<Mempool>(device.deviceRef, device.version, kResourceIdentifierLayout)) {
    heap_->reserve(indices);
    heap_->growToInitialCapacity();
}

ClonedFunctionTables::~ClonedFunctionTables() {
    // Free the heap before the tables: the heap needs the device, and the tables may hold the last reference to it.
    heap_.reset();
}

void ClonedFunctionTables::bindResources(NYQResourceList* objects, TravikResourceList* kernelList) const {
    for (const Ref<NYQResource>& table : tables) {
        // Tables without a residency interface are passed over.
        if (const FunctionTableResidency* residency = FunctionTableResidency::of(*table)) {
            residency->bindResources(objects, kernelList, kUsageRead | kUsageFragmentRead);
        }
    }
}

Ref<NYQVisibleFunctionTable> PipelineFunctionTables::newVisibleTable(
    NYQDeviceObject& pipeline, const NYQVisibleFunctionTableDescriptor& descriptor, FunctionTableStage stage) {
    // Saturating keeps an index that is too large from wrapping to a small one: 0x100000001
    // becomes 0xFFFFFFFF and not 1.
    return ZQVQ7TFamilyVisibleFunctionTable::create(pipeline, vft_set, descriptor.functionCount,
                                                    saturate<uint32_t>(descriptor.resourceIndex), stage);
}

Ref<NYQIntersectionFunctionTable> PipelineFunctionTables::newIntersectionTable(
    NYQDeviceObject& pipeline, const NYQIntersectionFunctionTableDescriptor& descriptor,
    std::span<const std::shared_ptr<IntersectionPipelineSet>> pipelineSets, FunctionTableStage stage) {
    // Index 0 lets the pool choose, so a requested index counts only when the descriptor forces
    // it.
    const auto index = saturate<uint32_t>(descriptor.forceResourceIndex ? descriptor.resourceIndex : 0);
    return ZQVQ7TFamilyUserIntersectionFunctionTable::create(pipeline, ift_set, descriptor.functionCount, pipelineSets,
                                                             index, stage);
}

Ref<ClonedFunctionTables> PipelineFunctionTables::cloneVisibleTablesOf(Device& device,
                                                                       const PipelineFunctionTables& source,
                                                                       std::span<const CloneHandleMap, 3> handleMaps) {
    const auto originals = source.vft_set.liveTables();
    Ref<ClonedFunctionTables> clones = newClonesFor(device, originals);
    for (const auto& original : originals) {
        // Counts stages from Vertex, so Vertex uses the first map. A stage before Vertex wraps to
        // a huge value, fails the check against the three maps, and its table gets no clone.
        const size_t map = toUnderlying(original->stage()) - toUnderlying(FunctionTableStage::Vertex);
        if (auto clone = map < handleMaps.size() ? original->clone(clones->heap(), handleMaps[map]) : nullptr) {
            vft_set.insert(narrow<uint32_t>(clone->resourceIndex()), *clone);
            clones->tables.push_back(std::move(clone));
        }
    }
    return clones;
}

// Clones this object's own tables and adds them to the resource lists. Unlike
// cloneVisibleTablesOf(), it leaves the set unchanged, so a later call doesn't clone the clones.
Ref<ClonedFunctionTables> PipelineFunctionTables::cloneIFTs(Device& device, StateLoaderProgramsTracker* tracker,
                                                            NYQResourceList* objects,
                                                            TravikResourceList* kernelList) const {
    // The list holds references, so an original stays alive during the loop even if the
    // application releases it.
    const auto originals = ift_set.liveTables();
    Ref<ClonedFunctionTables> clones = newClonesFor(device, originals);
    for (const auto& original : originals) {
        // A table that can't be cloned is left out, so the result may hold fewer tables than the
        // set.
        if (auto clone = original->clone(clones->heap(), tracker)) {
            NYQResourceListAddResource(objects, clone.get());
            clones->tables.push_back(std::move(clone));
        }
    }
    clones->bindResources(objects, kernelList);
    // The container is listed besides its tables because it owns the pool with their indices.
    NYQResourceListAddResource(objects, clones.get());
    return clones;
}

}  // namespace ZQV
