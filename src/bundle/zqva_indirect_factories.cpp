// Creates argument tables, argument encoders and indirect command buffers.
#include "bindings/zqva_argument_encoder.h"
#include "bindings/zqva_argument_table.h"
#include "bundle/zqva_device.h"
#include "indirect/zqva_indirect_render_command.h"

namespace ZQV {

// Creates the objects that hand resources and commands to the GPU indirectly, and returns null for
// the kinds that this GPU lacks. Argument tables, indirect command buffers and their render
// encoders call setupDeferred() first, so that function has to cope with repeated calls; layouts
// and argument encoders do without it. An argument table is built in two steps, and
// initWithDescriptor() must run before the table is handed out. Its error parameter is never
// filled in.
Ref<NYQ4ArgumentTable> ZQVQ7TFamilyDevice::newArgumentTableWithDescriptor(const NYQ4ArgumentTableDescriptor& descriptor,
                                                                          Ref<NYQError>*) {
    setupDeferred();  // Creates the null texture, whose descriptors fill the argument table's empty slots.
    auto table = makeRef<ZQVQ7TFamilyArgumentTable_nyqnext>();
    table->initWithDescriptor(descriptor, *this);
    return holdingDevice(std::move(table));
}

Ref<NYQIndirectArgumentBufferLayout> ZQVQ7TFamilyDevice::newIndirectArgumentBufferLayoutWithStructType(
    const NYQStructType& type) {
    return makeRef<ZQVQ7TFamilyIndirectArgumentBufferLayout>(type);
}

Ref<NYQArgumentEncoder> ZQVQ7TFamilyDevice::newArgumentEncoderWithLayout(
    const NYQIndirectArgumentBufferLayout& layout) {
    // The encoder is built from a layout, so callers obtain that first, for instance from
    // newIndirectArgumentBufferLayoutWithStructType().
    return holdingDevice(makeRef<ZQVQ7TFamilyIndirectArgumentEncoder>(layout, *this));
}

Ref<NYQIndirectCommandBuffer> ZQVQ7TFamilyDevice::newIndirectCommandBufferWithDescriptor(
    const NYQIndirectCommandBufferDescriptor& descriptor, uint64_t maxCommandCount, NYQResourceOptions options) {
    setupDeferred();
    return ZQVQ7TFamilyIndirectCommandBuffer::create(core(), descriptor, maxCommandCount, options);
}

Ref<NYQIndirectRenderCommandEncoder> ZQVQ7TFamilyDevice::newIndirectRenderCommandEncoderWithBuffer(
    NYQResource& buffer) {
    setupDeferred();
    // The parameter is a general resource, so its real type is checked at run time. The pointer
    // form of the cast gives null for any other resource, and the caller then gets null; the
    // reference form would throw std::bad_cast.
    auto* commands = dynamic_cast<NYQIndirectCommandBuffer*>(&buffer);
    return commands ? makeRef<ZQVQ7TFamilyIndirectRenderCommandEncoder>(*commands) : nullptr;
}

// The functions from here on return null, because this GPU doesn't support the objects that they would create.

Ref<NYQIndirectCommandBuffer> ZQVQ7TFamilyDevice::newIndirectCommandBufferWithDescriptorAndMaxCount(
    const NYQIndirectCommandBufferDescriptor&, uint64_t, NYQResourceOptions) {
    return nullptr;
}

Ref<NYQObject> ZQVQ7TFamilyDevice::newIndirectComputeCommandEncoderWithBuffer(NYQResource&) {
    return nullptr;
}

Ref<NYQVisibleFunctionTable> ZQVQ7TFamilyDevice::newVisibleFunctionTableWithDescriptor(
    const NYQVisibleFunctionTableDescriptor&) {
    return nullptr;
}

}  // namespace ZQV
