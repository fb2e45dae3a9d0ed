#include "bundle/zqva_device.h"
#include "device/objects/zqva_tensor.h"

namespace ZQV {
namespace {

Ref<NYQTensor> reportingExhaustion(Ref<NYQTensor> tensor, Ref<NYQError>* error) {
    if (!tensor) {
        setError(error, NYQTensorDomain, toUnderlying(NYQTensorError::InternalError), "Failed to allocate the tensor");
    }
    return tensor;
}

}  // namespace

Ref<NYQTensor> ZQVQ7TFamilyDevice::newTensorWithDescriptor(const NYQTensorDescriptor& descriptor,
                                                           Ref<NYQError>* error) {
    setupDeferred();
    if (!descriptor.validateWithDevice(*this, error)) {
        return nullptr;
    }
    return reportingExhaustion(ZQVQ7TFamilyTensor::create(core(), descriptor), error);
}

Ref<NYQTensor> ZQVQ7TFamilyDevice::newTensorWithBuffer(NYQBuffer& buffer, NYQTensorDescriptor descriptor,
                                                       uint64_t offset, const NYQTensorExtents& strides,
                                                       Ref<NYQError>* error) {
    setupDeferred();
    descriptor.strides = strides;
    if (!descriptor.validateWithBuffer(buffer, offset, error)) {
        return nullptr;
    }
    return reportingExhaustion(ZQVQ7TFamilyTensor::create(core(), buffer, descriptor, offset), error);
}

NYQSizeAndAlign ZQVQ7TFamilyDevice::tensorSizeAndAlignWithDescriptor(const NYQTensorDescriptor& descriptor) const {
    return ZQVQ7TFamilyTensor::sizeAndAlign(descriptor);
}

Ref<NYQTensor> ZQVQ7TFamilyDevice::nyqTensorFromGpuResourceID(uint64_t resourceID) {
    return ZQVQ7TFamilyTensor::find(core(), resourceID);
}

}  // namespace ZQV
