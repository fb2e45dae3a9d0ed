// Argument buffers: memory in which a shader finds its resources, in a layout that the compiler has fixed. Each field
// has an argument id. The fields of nested structures and arrays continue the numbering.
#pragma once

#include <nyxel/argument_types.h>
#include <nyxel/device_object.h>

#include <span>

namespace nyxel {

class NYQIndirectArgumentBufferLayout : public NYQObject {
public:
    virtual uint64_t encodedLength() const = 0;
    virtual uint64_t alignment() const = 0;
    /// The constant's offset in bytes, or 0 if the layout has no such argument id.
    virtual uint64_t constantOffsetAtIndex(uint32_t index) const = 0;

    // For debuggers and profilers. The functions with unnamed parameters take an argument id, the buffer that contains
    // the argument buffer, and the argument buffer's offset there.

    virtual bool bufferLayoutMatchesFrontEndLayout() const = 0;
    virtual uint32_t hashValue() const = 0;
    virtual uint32_t hashOffset() const = 0;
    virtual uint32_t hashMask() const = 0;
    virtual uint32_t hashSignature() const = 0;

    virtual uint64_t virtualAddressForBufferAtIndex(uint32_t, const NYQBuffer&, uint64_t) const = 0;
    virtual uint64_t uniqueIdentifierForTextureAtIndex(uint32_t, const NYQBuffer&, uint64_t) const = 0;
    virtual uint64_t uniqueIdentifierForSamplerAtIndex(uint32_t, const NYQBuffer&, uint64_t) const = 0;
    virtual uint64_t uniqueIdentifierForRenderPipelineAtIndex(uint32_t, const NYQBuffer&, uint64_t) const = 0;
    virtual uint64_t uniqueIdentifierForComputePipelineAtIndex(uint32_t, const NYQBuffer&, uint64_t) const = 0;
    virtual uint64_t uniqueIdentifierForIndirectCommandBufferAtIndex(uint32_t, const NYQBuffer&, uint64_t) const = 0;
    virtual uint64_t uniqueIdentifierForVisibleFunctionTableAtIndex(uint32_t, const NYQBuffer&, uint64_t) const = 0;
    virtual uint64_t uniqueIdentifierForIntersectionFunctionTableAtIndex(uint32_t, const NYQBuffer&,
                                                                         uint64_t) const = 0;
    virtual uint64_t uniqueIdentifierForAccelerationStructureAtIndex(uint32_t, const NYQBuffer&, uint64_t) const = 0;
    uint64_t uniqueIdentifierForInstanceAccelerationStructureAtIndex(uint32_t index, const NYQBuffer& buffer,
                                                                     uint64_t offset) const {
        return uniqueIdentifierForAccelerationStructureAtIndex(index, buffer, offset);
    }
    uint64_t uniqueIdentifierForPrimitiveAccelerationStructureAtIndex(uint32_t index, const NYQBuffer& buffer,
                                                                      uint64_t offset) const {
        return uniqueIdentifierForAccelerationStructureAtIndex(index, buffer, offset);
    }
};

/// Writes references to objects into an argument buffer, but does not keep the objects alive. Calls with an argument id
/// that the buffer's layout lacks are reported and ignored.
class NYQArgumentEncoder : public NYQDeviceObject {
public:
    template <class Object>
    using Objects = std::span<const Object* const>;

    virtual uint64_t encodedLength() const = 0;
    virtual uint64_t alignment() const = 0;
    /// Call this before any other setter.
    virtual void setArgumentBuffer(NYQBuffer* buffer, uint64_t offset) = 0;
    /// Where to write a constant. Null if the layout lacks the argument id.
    virtual void* constantDataAtIndex(uint32_t index) = 0;
    /// An encoder for the argument buffer that a field points to. Empty if the field points to no structure.
    virtual Ref<NYQArgumentEncoder> newArgumentEncoderForBufferAtIndex(uint32_t index) = 0;

    virtual void setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) = 0;
    virtual void setTexture(const NYQTexture* texture, uint32_t index) = 0;
    virtual void setSamplerState(const NYQSamplerState* sampler, uint32_t index) = 0;
    virtual void setComputePipelineState(const NYQComputePipelineState* pipeline, uint32_t index) = 0;
    virtual void setRenderPipelineState(const NYQRenderPipelineState* pipeline, uint32_t index) = 0;
    virtual void setIndirectCommandBuffer(const NYQIndirectCommandBuffer* commands, uint32_t index) = 0;
    virtual void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t index) = 0;
    virtual void setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t index) = 0;
    virtual void setAccelerationStructure(const NYQAccelerationStructure* structure, uint32_t index) = 0;
    virtual void setDepthStencilState(const NYQDepthStencilState* state, uint32_t index) = 0;
    void setFunctionTable(const NYQVisibleFunctionTable* table, uint32_t index) {
        setVisibleFunctionTable(table, index);
    }

    void setBuffers(Objects<NYQBuffer> buffers, std::span<const uint64_t> offsets, uint32_t first);
    void setTextures(Objects<NYQTexture> textures, uint32_t first) {
        setEach(&NYQArgumentEncoder::setTexture, textures, first);
    }
    void setSamplerStates(Objects<NYQSamplerState> samplers, uint32_t first) {
        setEach(&NYQArgumentEncoder::setSamplerState, samplers, first);
    }
    void setComputePipelineStates(Objects<NYQComputePipelineState> pipelines, uint32_t first) {
        setEach(&NYQArgumentEncoder::setComputePipelineState, pipelines, first);
    }
    void setRenderPipelineStates(Objects<NYQRenderPipelineState> pipelines, uint32_t first) {
        setEach(&NYQArgumentEncoder::setRenderPipelineState, pipelines, first);
    }
    void setIndirectCommandBuffers(Objects<NYQIndirectCommandBuffer> commands, uint32_t first) {
        setEach(&NYQArgumentEncoder::setIndirectCommandBuffer, commands, first);
    }
    void setVisibleFunctionTables(Objects<NYQVisibleFunctionTable> tables, uint32_t first) {
        setEach(&NYQArgumentEncoder::setVisibleFunctionTable, tables, first);
    }
    void setFunctionTables(Objects<NYQVisibleFunctionTable> tables, uint32_t first) {
        setVisibleFunctionTables(tables, first);
    }
    void setIntersectionFunctionTables(Objects<NYQIntersectionFunctionTable> tables, uint32_t first) {
        setEach(&NYQArgumentEncoder::setIntersectionFunctionTable, tables, first);
    }
    void setDepthStencilStates(Objects<NYQDepthStencilState> states, uint32_t first) {
        setEach(&NYQArgumentEncoder::setDepthStencilState, states, first);
    }

private:
    template <class Object>
    void setEach(void (NYQArgumentEncoder::*set)(const Object*, uint32_t), Objects<Object> objects, uint32_t index) {
        for (const Object* object : objects) {
            (this->*set)(object, index++);
        }
    }
};

}  // namespace nyxel
