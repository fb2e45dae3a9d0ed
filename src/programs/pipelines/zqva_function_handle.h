// The handle of a function that is linked to a pipeline.
#pragma once

#include "support/zqvs_base.h"

#include <nyxel/function_handle.h>

#include <memory>

namespace ZQV {

enum class FunctionHandleType : uint32_t {
    /// An intersection function. The handle's value is an index in LinkedStage::intersection_pipeline_sets.
    Intersection,
    /// An intersection function called without a table. The value is an index in Device::intersectionPipelineSetTable.
    GlobalIntersection,
    /// A visible function. The handle's value is its address.
    Visible,
    /// A function that can't be in a function table. The handle's value is its address.
    Other,
};

class ZQVQ7TFamilyFunctionHandle final : public NYQFunctionHandle {
public:
    static const ZQVQ7TFamilyFunctionHandle& of(const NYQFunctionHandle& handle) {
        return static_cast<const ZQVQ7TFamilyFunctionHandle&>(handle);
    }

    /// The handle keeps `slotOwner` alive, so that the index of a GlobalIntersection function isn't reused.
    static Ref<ZQVQ7TFamilyFunctionHandle> initWithHandleType(FunctionHandleType type, std::string name,
                                                              NYQDevice& device, uint64_t value,
                                                              std::shared_ptr<const void> slotOwner = nullptr) {
        auto handle =
            Ref<ZQVQ7TFamilyFunctionHandle>::adopt(new ZQVQ7TFamilyFunctionHandle(type, std::move(name), value));
        handle->slotOwner_ = std::move(slotOwner);
        handle->setDevice(&device);
        return holdingDevice(std::move(handle));
    }

    const std::string& name() const override { return name_; }
    NYQFunctionType functionType() const override {
        return type == FunctionHandleType::Visible ? NYQFunctionType::Visible : NYQFunctionType::Intersection;
    }
    uint64_t gpuResourceID() const override { return type == FunctionHandleType::GlobalIntersection ? value : 0; }
    uint64_t resourceIndex() const override { return static_cast<uint32_t>(gpuResourceID()); }

    const FunctionHandleType type;
    const uint64_t value;

private:
    ZQVQ7TFamilyFunctionHandle(FunctionHandleType type, std::string name, uint64_t value)
        : type(type), value(value), name_(std::move(name)) {}

    const std::string name_;
    std::shared_ptr<const void> slotOwner_;
};

}  // namespace ZQV
