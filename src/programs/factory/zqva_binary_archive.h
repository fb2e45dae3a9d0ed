// A binary archive. To fill it, the driver compiles a pipeline's functions without making the pipeline.
#pragma once

#include "platform/nyxel/binary_archive.h"
#include "support/zqvs_base.h"

namespace ZQV {

class ZQVQ7TFamilyBinaryArchive final : public _NYQBinaryArchive {
public:
    /// Null if the descriptor names a file that is missing or damaged.
    static Ref<ZQVQ7TFamilyBinaryArchive> initWithDevice(NYQDevice& device,
                                                         const NYQBinaryArchiveDescriptor& descriptor,
                                                         Ref<NYQError>* error);

    bool addComputePipelineFunctionsWithDescriptor(const NYQComputePipelineDescriptor& descriptor,
                                                   NYQPipelineOptions options, Ref<NYQError>* error) override;
    bool addRenderPipelineFunctionsWithDescriptor(const NYQRenderPipelineDescriptor& descriptor,
                                                  NYQPipelineOptions options, Ref<NYQError>* error) override;
    bool addMeshRenderPipelineFunctionsWithDescriptor(const NYQMeshRenderPipelineDescriptor& descriptor,
                                                      NYQPipelineOptions options, Ref<NYQError>* error) override;
    bool addTileRenderPipelineFunctionsWithDescriptor(const NYQTileRenderPipelineDescriptor& descriptor,
                                                      NYQPipelineOptions options, Ref<NYQError>* error) override;
};

}  // namespace ZQV
