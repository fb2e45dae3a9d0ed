// The functions of NYQ4 descriptors that need RTTI. Not inline, so that applications can be built without it.
#include <nyxel/pipeline_descriptor4.h>

#include <algorithm>

namespace nyxel {

bool NYQ4LibraryFunctionDescriptor::isEqual(const NYQ4FunctionDescriptor& any) const {
    const auto* other = dynamic_cast<const NYQ4LibraryFunctionDescriptor*>(&any);
    return other && library == other->library && name == other->name;
}

bool NYQ4SpecializedFunctionDescriptor::isEqual(const NYQ4FunctionDescriptor& any) const {
    const auto* other = dynamic_cast<const NYQ4SpecializedFunctionDescriptor*>(&any);
    return other && areEqual(functionDescriptor, other->functionDescriptor) &&
           specializedName == other->specializedName && constantValues == other->constantValues;
}

bool NYQ4StitchedFunctionDescriptor::isEqual(const NYQ4FunctionDescriptor& any) const {
    const auto* other = dynamic_cast<const NYQ4StitchedFunctionDescriptor*>(&any);
    return other && functionGraph == other->functionGraph &&
           std::ranges::equal(functionDescriptors, other->functionDescriptors, areEqual);
}

NYQ4ComputePipelineDescriptor::~NYQ4ComputePipelineDescriptor() = default;
NYQ4RenderPipelineDescriptor::~NYQ4RenderPipelineDescriptor() = default;
NYQ4MeshRenderPipelineDescriptor::~NYQ4MeshRenderPipelineDescriptor() = default;
NYQ4TileRenderPipelineDescriptor::~NYQ4TileRenderPipelineDescriptor() = default;

}  // namespace nyxel
