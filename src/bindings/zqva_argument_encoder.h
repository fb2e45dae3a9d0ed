// Argument buffers, which hold the GPU addresses of buffers, and the indices of other objects in the device's tables.
#pragma once

#include "hardware/shader/zqvs_argument_layout.h"
#include "memory/zqvs_device_memory.h"
#include "support/zqvs_math.h"

#include <nyxel/argument_encoder.h>

namespace ZQV {

// Describes where each member of an argument buffer lies, and reads encoded members back as
// addresses or identifiers. The encoder below shares this layout and writes the 64-bit words that
// field() later loads from the buffer's CPU contents. For buffers, textures and samplers that word
// is the answer; for the other objects it is an index, which tableEntry() follows into one of the
// device's tables. Reading needs the same buffer offset that was given to setArgumentBuffer(), or
// it picks up other bytes.
class ZQVQ7TFamilyIndirectArgumentBufferLayout final : public NYQIndirectArgumentBufferLayout {
public:
    explicit ZQVQ7TFamilyIndirectArgumentBufferLayout(const NYQStructType& type) : _impl(type) {}

    uint64_t encodedLength() const override { return _impl.encodedLength(); }
    uint64_t alignment() const override { return _impl.alignment(); }
    uint64_t constantOffsetAtIndex(uint32_t index) const override { return _impl.offsetOf(index); }

    bool bufferLayoutMatchesFrontEndLayout() const override { return true; }
    uint32_t hashValue() const override { return kNoHash; }
    uint32_t hashOffset() const override { return kNoHash; }
    uint32_t hashMask() const override { return kNoHash; }
    uint32_t hashSignature() const override { return kNoHash; }

    // The stored word is already the GPU address, with the offset given to setBuffer() included,
    // so no table is consulted.
    uint64_t virtualAddressForBufferAtIndex(uint32_t id, const NYQBuffer& in, uint64_t at) const override {
        return field(id, in, at);
    }
    uint64_t uniqueIdentifierForTextureAtIndex(uint32_t id, const NYQBuffer& in, uint64_t at) const override {
        return field(id, in, at);
    }
    uint64_t uniqueIdentifierForSamplerAtIndex(uint32_t id, const NYQBuffer& in, uint64_t at) const override {
        return field(id, in, at);
    }
    // Render and compute pipelines share one table, and nothing here checks which kind the index
    // belongs to.
    uint64_t uniqueIdentifierForRenderPipelineAtIndex(uint32_t id, const NYQBuffer& in, uint64_t at) const override {
        return tableEntry(&DeviceMemory::pipelineTable, id, in, at);
    }
    uint64_t uniqueIdentifierForComputePipelineAtIndex(uint32_t id, const NYQBuffer& in, uint64_t at) const override {
        return tableEntry(&DeviceMemory::pipelineTable, id, in, at);
    }
    uint64_t uniqueIdentifierForIndirectCommandBufferAtIndex(uint32_t id, const NYQBuffer& in,
                                                             uint64_t at) const override {
        return tableEntry(&DeviceMemory::indirectCommandBufferTable, id, in, at);
    }
    uint64_t uniqueIdentifierForVisibleFunctionTableAtIndex(uint32_t id, const NYQBuffer& in,
                                                            uint64_t at) const override {
        return tableEntry(&DeviceMemory::visibleFunctionTables, id, in, at);
    }
    uint64_t uniqueIdentifierForIntersectionFunctionTableAtIndex(uint32_t id, const NYQBuffer& in,
                                                                 uint64_t at) const override {
        return tableEntry(&DeviceMemory::intersectionFunctionTables, id, in, at);
    }
    uint64_t uniqueIdentifierForAccelerationStructureAtIndex(uint32_t id, const NYQBuffer& in,
                                                             uint64_t at) const override {
        // Unlike the other lookups, this one returns only the bits that the mask selects. Entries
        // that differ only in other bits therefore give the same identifier.
        constexpr BitField<14, 34> kPageAddress{};
        return tableEntry(&DeviceMemory::accelerationStructureStateHeap, id, in, at) & kPageAddress.mask;
    }

    // Public because the encoder calls find() and pointeeOf() on it directly. It is const, so
    // offsets cannot change while encoders use the layout.
    const IndirectArgumentLayout _impl;

private:
    // Returned by all four hash getters whatever the struct type, so these cannot tell two layouts
    // apart.
    static constexpr uint32_t kNoHash = 0xFFFFFFFF;

    uint64_t field(uint32_t id, const NYQBuffer& buffer, uint64_t offset) const {
        const auto* contents = static_cast<const std::byte*>(buffer.contents());
        const uint64_t inBuffer = _impl.offsetOf(id);
        // The range runs from the start of the arguments to the end of the member. With an offset
        // of 64 and a member at 16, it is 24 bytes long: a buffer of 88 bytes is enough and the
        // word comes from byte 80, while one of 87 bytes yields 0.
        return contents && rangeFits(offset, inBuffer + sizeof(uint64_t), buffer.length())
                   ? loadUnaligned<uint64_t>(contents + offset + inBuffer)
                   : 0;
    }
    uint64_t tableEntry(Mempool DeviceMemory::* table, uint32_t id, const NYQBuffer& buffer, uint64_t offset) const {
        const uint64_t index = field(id, buffer, offset);
        // Compared before the cast, which would otherwise turn 0x100000003 into 3 and read another
        // object's entry. An index of 0, which is also what field() returns on failure, is still
        // looked up.
        return index <= UINT32_MAX
                   ? (DeviceMemory::of(*buffer.device()).*table).readOrZero<uint64_t>(static_cast<uint32_t>(index))
                   : 0;
    }
};

// Can be pointed at one argument buffer after another; words already written stay in the earlier
// one. Only numbers are stored and no reference to the objects is kept here, so the caller must
// keep them alive for as long as the GPU uses the arguments.
class ZQVQ7TFamilyIndirectArgumentEncoder final : public NYQArgumentEncoder {
public:
    ZQVQ7TFamilyIndirectArgumentEncoder(const NYQIndirectArgumentBufferLayout& layout, NYQDevice& device);

    uint64_t encodedLength() const override { return layout_->encodedLength(); }
    uint64_t alignment() const override { return layout_->alignment(); }
    void setArgumentBuffer(NYQBuffer* buffer, uint64_t offset) override;
    void* constantDataAtIndex(uint32_t index) override;
    Ref<NYQArgumentEncoder> newArgumentEncoderForBufferAtIndex(uint32_t index) override;

    void setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) override;
    void setTexture(const NYQTexture* texture, uint32_t index) override;
    void setSamplerState(const NYQSamplerState* sampler, uint32_t index) override;
    void setComputePipelineState(const NYQComputePipelineState* pipeline, uint32_t index) override;
    void setRenderPipelineState(const NYQRenderPipelineState* pipeline, uint32_t index) override;
    void setIndirectCommandBuffer(const NYQIndirectCommandBuffer* commands, uint32_t index) override;
    void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t index) override;
    void setIntersectionFunctionTable(const NYQIntersectionFunctionTable* table, uint32_t index) override;
    void setAccelerationStructure(const NYQAccelerationStructure* structure, uint32_t index) override;
    /// Does nothing: this GPU's shaders cannot use a depth-stencil state.
    void setDepthStencilState(const NYQDepthStencilState*, uint32_t) override {}

private:
    void store(uint32_t id, uint64_t value);
    // Works for any class with a resourceIndex(). The index is narrowed to 32 bits but stored as a
    // 64-bit word whose upper half is 0, which is the range that the layout's tableEntry()
    // accepts.
    template <class Object>
    void storeIndexOf(const Object* object, uint32_t id) {
        store(id, object ? narrow<uint32_t>(object->resourceIndex()) : 0);
    }

    // Held as the concrete class, not the interface, to reach `_impl`.
    const Ref<const ZQVQ7TFamilyIndirectArgumentBufferLayout> layout_;
    // Held alongside `writable_`, which points into this buffer's memory. setArgumentBuffer()
    // replaces both, and they must not be changed separately.
    Ref<NYQBuffer> argumentBuffer_;
    std::span<std::byte> writable_;  ///< The argument buffer's contents, from setArgumentBuffer()'s `offset` on.
};

}  // namespace ZQV
