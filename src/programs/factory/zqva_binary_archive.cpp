#include "programs/factory/zqva_binary_archive.h"

#include "device/zqvs_device.h"
#include "programs/factory/render/zqva_tile_shader_factory.h"

namespace ZQV {
namespace {

template <class Factory>
const Factory& factoryFor(const NYQBinaryArchive& archive) {
    return Device::of(*archive.device()).slots.get<Factory>();
}

bool succeeded(Ref<NYQError> failure, Ref<NYQError>* error) {
    storeError(error, failure);
    return !failure;
}

}  // namespace

Ref<ZQVQ7TFamilyBinaryArchive> ZQVQ7TFamilyBinaryArchive::initWithDevice(NYQDevice& device,
                                                                         const NYQBinaryArchiveDescriptor& descriptor,
                                                                         Ref<NYQError>* error) {
    auto archive = makeRef<ZQVQ7TFamilyBinaryArchive>();
    archive->setDevice(&device);
    return archive->initWithDescriptor(descriptor, error) ? holdingDevice(std::move(archive)) : nullptr;
}

bool ZQVQ7TFamilyBinaryArchive::addComputePipelineFunctionsWithDescriptor(
    const NYQComputePipelineDescriptor& descriptor, NYQPipelineOptions options, Ref<NYQError>* error) {
    storePipelineDescriptor(descriptor);
    return succeeded(factoryFor<UserCommonShaderFactory>(*this).addComputePipelineFunctions(descriptor, options, this),
                     error);
}

bool ZQVQ7TFamilyBinaryArchive::addRenderPipelineFunctionsWithDescriptor(const NYQRenderPipelineDescriptor& descriptor,
                                                                         NYQPipelineOptions options,
                                                                         Ref<NYQError>* error) {
    storePipelineDescriptor(descriptor);
    return succeeded(factoryFor<UserCommonShaderFactory>(*this).addRenderPipelineFunctions(descriptor, options, this),
                     error);
}

bool ZQVQ7TFamilyBinaryArchive::addMeshRenderPipelineFunctionsWithDescriptor(
    const NYQMeshRenderPipelineDescriptor& descriptor, NYQPipelineOptions options, Ref<NYQError>* error) {
    storePipelineDescriptor(descriptor);
    return succeeded(factoryFor<UserCommonShaderFactory>(*this).addRenderPipelineFunctions(descriptor, options, this),
                     error);
}

bool ZQVQ7TFamilyBinaryArchive::addTileRenderPipelineFunctionsWithDescriptor(
    const NYQTileRenderPipelineDescriptor& descriptor, NYQPipelineOptions options, Ref<NYQError>* error) {
    storePipelineDescriptor(descriptor);
    return succeeded(factoryFor<UserTileShaderFactory>(*this).addTileRenderPipelineFunctions(descriptor, options, this),
                     error);
}

}  // namespace ZQV
