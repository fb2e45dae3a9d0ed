// Tensors: arrays of up to sixteen dimensions, in memory of their own or over a buffer.
#pragma once

#include <nyxel/resource.h>

#include <algorithm>
#include <array>
#include <optional>
#include <span>

#include <nyxel/macros_aside.inc>

namespace nyxel {

inline constexpr char NYQTensorDomain[] = "NYQTensorDomain";
enum class NYQTensorError { InternalError = 1, InvalidDescriptor = 2 };

/// Two elements of a 4-bit type share a byte. The first element is in the low half.
enum class NYQTensorDataType : uint32_t {
    None = 0,
    Float32 = 3,
    Float16 = 16,
    Int32 = 29,
    UInt32 = 33,
    Int16 = 37,
    UInt16 = 41,
    Int8 = 45,
    UInt8 = 49,
    BFloat16 = 121,
    Int4 = 143,
    UInt4 = 144,
};

using NYQTensorUsage = uint64_t;
inline constexpr NYQTensorUsage NYQTensorUsageCompute = 1;
inline constexpr NYQTensorUsage NYQTensorUsageRender = 2;
/// Pads each row to a multiple of 64 bytes.
inline constexpr NYQTensorUsage NYQTensorUsageMachineLearning = 4;

/// One number for each dimension, the innermost first: sizes, strides or a position, all counted in elements.
class NYQTensorExtents {
public:
    static constexpr size_t kMaxRank = 16;

    NYQTensorExtents() = default;
    NYQTensorExtents(std::initializer_list<uint64_t> extents) : NYQTensorExtents(std::span(extents)) {}
    explicit NYQTensorExtents(std::span<const uint64_t> extents) : rank_(extents.size()) {
        std::copy_n(extents.begin(), std::min(rank_, kMaxRank), values_.begin());
    }

    /// The number of extents given. It may exceed kMaxRank, but no tensor accepts that.
    size_t rank() const { return rank_; }
    std::span<const uint64_t> extents() const { return {values_.data(), std::min(rank_, kMaxRank)}; }
    /// Extents beyond rank() are 0.
    const std::array<uint64_t, kMaxRank>& tensorExtentsInternal() const { return values_; }
    uint64_t operator[](size_t dimension) const { return values_[dimension]; }
    bool operator==(const NYQTensorExtents&) const = default;

private:
    size_t rank_ = 0;
    std::array<uint64_t, kMaxRank> values_{};
};

struct NYQTensorSlice {
    NYQTensorExtents origin{};
    NYQTensorExtents dimensions{};
};

struct NYQTensorDescriptor {
    NYQTensorExtents dimensions{};
    /// Needed for a tensor over a buffer. A tensor with memory of its own chooses its strides.
    std::optional<NYQTensorExtents> strides{};
    NYQTensorDataType dataType = NYQTensorDataType::Float32;
    NYQTensorUsage usage = NYQTensorUsageCompute;
    NYQResourceOptions resourceOptions = 0;
    uint32_t resourceIndex = 0;  ///< 0 lets the device choose. Other values must be less than kResourceIndexLimit.

    static constexpr uint32_t kResourceIndexLimit = 1 << 24;

    bool validateWithDevice(const NYQDevice& device, Ref<NYQError>* error) const;
    bool validateWithBuffer(const NYQBuffer& buffer, uint64_t offset, Ref<NYQError>* error) const;
};

class NYQTensor : public NYQResource {
public:
    virtual NYQTensorExtents dimensions() const = 0;
    virtual NYQTensorDataType dataType() const = 0;
    virtual NYQTensorUsage usage() const = 0;
    virtual uint32_t resourceIndex() const = 0;
    uint64_t gpuResourceID() const { return resourceIndex(); }

    // The strides, buffer and byte offset of a tensor over a buffer. Empty, null and 0 for a tensor with memory of its
    // own.
    virtual std::optional<NYQTensorExtents> strides() const = 0;
    virtual NYQBuffer* buffer() const = 0;
    virtual uint64_t bufferOffset() const = 0;
    uint64_t offset() const { return bufferOffset(); }

    // CPU access. `strides` describe the layout of `bytes`. A slice that does not lie inside the tensor is reported,
    // and nothing is copied. The caller must wait for the GPU first.
    virtual void replaceSlice(const NYQTensorSlice& slice, const void* bytes, const NYQTensorExtents& strides) = 0;
    virtual void getBytes(void* bytes, const NYQTensorExtents& strides, const NYQTensorSlice& slice) const = 0;
    void replaceSliceOrigin(const NYQTensorExtents& origin, const NYQTensorExtents& dimensions, const void* bytes,
                            const NYQTensorExtents& strides) {
        replaceSlice({origin, dimensions}, bytes, strides);
    }
    void getBytes(void* bytes, const NYQTensorExtents& strides, const NYQTensorExtents& origin,
                  const NYQTensorExtents& dimensions) const {
        getBytes(bytes, strides, {origin, dimensions});
    }

    /// For the Nyxel framework: the memory of a tensor that has its own. Null for a tensor over a buffer.
    virtual NYQBuffer* internalNYQBuffer() const = 0;
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
