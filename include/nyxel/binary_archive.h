// Binary archives: compiled functions from which later pipelines are made without compiling, even in other runs.
#pragma once

#include <nyxel/pipeline_descriptor.h>

namespace nyxel {

struct NYQBinaryArchiveDescriptor {
    std::string url{};  ///< The path of a serialized archive to start from; empty for a new one.
};

class NYQBinaryArchive : public NYQDeviceObject {
public:
    // Each call compiles a pipeline's functions into the archive, and stops at the first one that fails.

    virtual bool addComputePipelineFunctionsWithDescriptor(const NYQComputePipelineDescriptor& descriptor,
                                                           NYQPipelineOptions options, Ref<NYQError>* error) = 0;
    virtual bool addRenderPipelineFunctionsWithDescriptor(const NYQRenderPipelineDescriptor& descriptor,
                                                          NYQPipelineOptions options, Ref<NYQError>* error) = 0;
    virtual bool addMeshRenderPipelineFunctionsWithDescriptor(const NYQMeshRenderPipelineDescriptor& descriptor,
                                                              NYQPipelineOptions options, Ref<NYQError>* error) = 0;
    virtual bool addTileRenderPipelineFunctionsWithDescriptor(const NYQTileRenderPipelineDescriptor& descriptor,
                                                              NYQPipelineOptions options, Ref<NYQError>* error) = 0;

    bool addComputePipelineFunctionsWithDescriptor(const NYQComputePipelineDescriptor& descriptor,
                                                   Ref<NYQError>* error) {
        return addComputePipelineFunctionsWithDescriptor(descriptor, 0, error);
    }
    bool addRenderPipelineFunctionsWithDescriptor(const NYQRenderPipelineDescriptor& descriptor, Ref<NYQError>* error) {
        return addRenderPipelineFunctionsWithDescriptor(descriptor, 0, error);
    }
    bool addTileRenderPipelineFunctionsWithDescriptor(const NYQTileRenderPipelineDescriptor& descriptor,
                                                      Ref<NYQError>* error) {
        return addTileRenderPipelineFunctionsWithDescriptor(descriptor, 0, error);
    }

    /// Replaces an existing file in one step, so that several programs can save and load the same file.
    virtual bool serializeToURL(const std::string& path, Ref<NYQError>* error) const = 0;
};

}  // namespace nyxel
