// The framework's part of a render pipeline: its mesh and tile properties, and data for debuggers.
#pragma once

#include <nyxel/render_pipeline.h>

#include <map>

namespace nyxel {

class _NYQRenderPipelineState : public NYQRenderPipelineState {
public:
    /// When an application adds functions to a pipeline, the resulting new pipeline has the same properties.
    struct Properties {
        bool threadgroupSizeMatchesTileSize = false;
        uint64_t maxTotalThreadgroupsPerMeshGrid = 0;
    };

    bool threadgroupSizeMatchesTileSize() const final { return properties_.threadgroupSizeMatchesTileSize; }
    uint64_t maxTotalThreadgroupsPerMeshGrid() const final { return properties_.maxTotalThreadgroupsPerMeshGrid; }

    Ref<NYQDebugInstrumentationData> debugInstrumentationData(NYQRenderStages stage) const final {
        const auto entry = debugData_.find(stage);
        return entry == debugData_.end() ? nullptr : entry->second;
    }
    /// Call this only before the application gets the pipeline.
    void setDebugInstrumentationData(NYQRenderStages stage, Ref<NYQDebugInstrumentationData> data) {
        debugData_[stage] = std::move(data);
    }

protected:
    _NYQRenderPipelineState(NYQDevice& device, std::string_view label, const Properties& properties)
        : properties_(properties) {
        setDevice(&device);
        setLabel(label);
    }

    const Properties properties_;

private:
    std::map<NYQRenderStages, Ref<NYQDebugInstrumentationData>> debugData_;
};

}  // namespace nyxel
