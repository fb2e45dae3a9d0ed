// The types of the members of an argument buffer, as the shader compiler reports them.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include <nyxel/macros_aside.inc>

namespace nyxel {

/// A value that has no name here is a type of constant data. The driver does not distinguish these types.
enum class NYQDataType : uint8_t {
    None = 0,
    Struct = 1,
    Array = 2,
    UInt = 33,
    Texture = 58,
    Sampler = 59,
    Pointer = 60,
    RenderPipeline = 78,
    ComputePipeline = 79,
    IndirectCommandBuffer = 80,
    ULong = 85,
    VisibleFunctionTable = 115,
    IntersectionFunctionTable = 116,
    PrimitiveAccelerationStructure = 117,
    InstanceAccelerationStructure = 118,
    DepthStencilState = 139,
    Tensor = 140,
};

enum class NYQArgumentType : uint32_t {
    Buffer = 0,
    ThreadgroupMemory = 1,
    Texture = 2,
    Sampler = 3,
    ConstantData = 4,
    IndirectCommandBuffer = 21,
    FunctionPointer = 23,
    VisibleFunctionTable = 24,
    PrimitiveAccelerationStructure = 25,
    InstanceAccelerationStructure = 26,
    IntersectionFunctionTable = 27,
    Tensor = 37,
};

struct NYQIndirectArgument {
    NYQArgumentType type = NYQArgumentType::Buffer;
    // The members from here on are only set if `type` is ConstantData.
    NYQDataType indirectConstantDataType = NYQDataType::None;
    uint64_t indirectConstantDataSize = 0;
    uint64_t indirectConstantAlignment = 1;
};

struct NYQArrayType;
struct NYQStructType;

/// `dataType` says which other member applies. For a pointer to an argument buffer, `structType` describes that buffer.
/// A structure or array of constants without a `structType` or `arrayType` has a single argument id, and the size that
/// `indirectArgumentType` gives.
struct NYQMemberType {
    NYQDataType dataType = NYQDataType::None;
    NYQIndirectArgument indirectArgumentType{};
    std::shared_ptr<const NYQStructType> structType{};
    std::shared_ptr<const NYQArrayType> arrayType{};
};

struct NYQArrayType {
    NYQMemberType element{};
    uint64_t arrayLength = 0;
    uint64_t stride = 0;
};

struct NYQStructMember {
    /// Counts from the argument id at which the enclosing structure starts.
    uint32_t indirectArgumentIndex = 0;
    uint64_t offset = 0;
    NYQMemberType type{};
};

struct NYQStructType {
    std::vector<NYQStructMember> members{};
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
