// A collection of compiled functions, from which later pipelines, also those of later runs, are made without compiling.
#pragma once

#include <nyxel/pipeline_descriptor.h>

namespace nyxel {

struct NYQBinaryArchiveDescriptor {
    std::string url{};  ///< The path of a serialized archive to start from; empty for a new one.
};

class NYQBinaryArchive : public NYQDeviceObject {
public:
    // Each compiles the functions of such a pipeline into the archive, and stops at the first that fails.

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

    /// Takes the place of an earlier file as a whole, so that several programs can save and load one.
    virtual bool serializeToURL(const std::string& path, Ref<NYQError>* error) const = 0;
};

}  // namespace nyxel
