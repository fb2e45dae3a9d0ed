/*
 * Fills an argument buffer member by member: a setter turns its object into one 64-bit word and
 * puts it where the layout places that member. Buffers become a GPU address, the other objects an
 * index, and a null object becomes 0. The setters here end in store(), which looks up the member's
 * offset and checks it against the bytes chosen by setArgumentBuffer(). That call must therefore
 * come first: until then there are no writable bytes, and nothing is stored.
 */
#include "bindings/zqva_argument_encoder.h"

#include "device/zqvs_device.h"
#include "platform/system/log.h"
#include "support/zqvs_misuse.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/compute_pipeline.h>
#include <nyxel/function_table.h>
#include <nyxel/indirect_command_buffer.h>
#include <nyxel/render_pipeline.h>
#include <nyxel/sampler.h>
#include <nyxel/texture.h>

namespace ZQV {
namespace {

constexpr char kArgumentBytes[] = "bytes of the argument buffer that the CPU can write";

[[gnu::cold]] void reportNoMember(uint32_t id) {
    sys::reportFailure("An argument encoder has no member with index %u", id);
}

}  // namespace

// The cast is unchecked, so `layout` must really be a ZQVQ7TFamilyIndirectArgumentBufferLayout.
ZQVQ7TFamilyIndirectArgumentEncoder::ZQVQ7TFamilyIndirectArgumentEncoder(const NYQIndirectArgumentBufferLayout& layout,
                                                                         NYQDevice& device)
    : layout_(&static_cast<const ZQVQ7TFamilyIndirectArgumentBufferLayout&>(layout)) {
    setDevice(&device);
    Device::of(device).telemetry.mark(Usage::IndirectArgumentBuffer);
}

void ZQVQ7TFamilyIndirectArgumentEncoder::setArgumentBuffer(NYQBuffer* buffer, uint64_t offset) {
    argumentBuffer_ = buffer;
    auto* contents = buffer ? static_cast<std::byte*>(buffer->contents()) : nullptr;
    // The offset is compared before subspan(), which is undefined beyond the end. With 256 bytes
    // and an offset of 64, 192 bytes stay writable; an offset of 256 leaves an empty span, as do a
    // null buffer and one without CPU contents.
    const bool canWrite = contents && offset <= buffer->length();
    writable_ = canWrite ? std::span(contents, buffer->length()).subspan(offset) : std::span<std::byte>();
}

void* ZQVQ7TFamilyIndirectArgumentEncoder::constantDataAtIndex(uint32_t index) {
    const auto field = layout_->_impl.find(index);
    if (!field) {
        reportNoMember(index);
        return nullptr;
    }
    // Tests the position of the member's first byte and no more, so the caller has to keep longer
    // writes inside the buffer.
    return checkIndex(field->offset, writable_.size(), kArgumentBytes) ? &writable_[field->offset] : nullptr;
}

// Null if the layout has no pointee type for the index. Nothing is stored in this encoder's
// buffer: the address of the buffer that the new encoder fills still has to be set with
// setBuffer().
Ref<NYQArgumentEncoder> ZQVQ7TFamilyIndirectArgumentEncoder::newArgumentEncoderForBufferAtIndex(uint32_t index) {
    const NYQStructType* pointee = layout_->_impl.pointeeOf(index);
    return pointee ? device()->newArgumentEncoderWithLayout(
                         *device()->newIndirectArgumentBufferLayoutWithStructType(*pointee))
                   : nullptr;
}

void ZQVQ7TFamilyIndirectArgumentEncoder::store(uint32_t id, uint64_t value) {
    const auto field = layout_->_impl.find(id);
    if (!field) {
        return reportNoMember(id);
    }
    // All eight bytes must fit: with 16 writable bytes, offset 8 passes, but offset 12 would need
    // 20. The store is unaligned because setArgumentBuffer() accepts an offset of any alignment.
    if (checkRange(field->offset, sizeof(value), writable_.size(), kArgumentBytes, "NYQArgumentEncoder")) {
        storeUnaligned(&writable_[field->offset], value);
    }
}

void ZQVQ7TFamilyIndirectArgumentEncoder::setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) {
    // For a null buffer the offset is dropped too, so the member becomes 0 and not a small,
    // meaningless address.
    store(index, buffer ? buffer->res().programAddress + offset : 0);
}

void ZQVQ7TFamilyIndirectArgumentEncoder::setTexture(const NYQTexture* texture, uint32_t index) {
    storeIndexOf(texture, index);
}

void ZQVQ7TFamilyIndirectArgumentEncoder::setSamplerState(const NYQSamplerState* sampler, uint32_t index) {
    storeIndexOf(sampler, index);
}

void ZQVQ7TFamilyIndirectArgumentEncoder::setComputePipelineState(const NYQComputePipelineState* pipeline,
                                                                  uint32_t index) {
    // A pipeline that fails the check is stored as 0, like null, so that the member does not keep
    // an earlier pipeline's index.
    const bool isUsable = pipeline && checkIndirectSupport(*pipeline);
    storeIndexOf(isUsable ? pipeline : nullptr, index);
}

void ZQVQ7TFamilyIndirectArgumentEncoder::setRenderPipelineState(const NYQRenderPipelineState* pipeline,
                                                                 uint32_t index) {
    const bool isUsable = pipeline && checkIndirectSupport(*pipeline);
    storeIndexOf(isUsable ? pipeline : nullptr, index);
}

void ZQVQ7TFamilyIndirectArgumentEncoder::setIndirectCommandBuffer(const NYQIndirectCommandBuffer* commands,
                                                                   uint32_t index) {
    storeIndexOf(commands, index);
}

void ZQVQ7TFamilyIndirectArgumentEncoder::setVisibleFunctionTable(const NYQVisibleFunctionTable* table,
                                                                  uint32_t index) {
    storeIndexOf(table, index);
}

void ZQVQ7TFamilyIndirectArgumentEncoder::setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table,
                                                                       uint32_t index) {
    storeIndexOf(table, index);
}

void ZQVQ7TFamilyIndirectArgumentEncoder::setAccelerationStructure(const NYQAccelerationStructure* structure,
                                                                   uint32_t index) {
    storeIndexOf(structure, index);
}

}  // namespace ZQV
