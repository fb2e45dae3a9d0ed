// Tables through which a shader calls functions that were linked into its pipeline. Setter calls with an invalid index
// are reported and ignored. A table does not keep its functions and buffers alive.
#pragma once

#include <nyxel/resource.h>

#include <span>

namespace nyxel {

struct NYQFunctionTableDescriptor {
    uint64_t functionCount = 0;
    /// 0 lets the device choose. An intersection function table ignores this unless `forceResourceIndex` is set.
    uint64_t resourceIndex = 0;
    bool forceResourceIndex = false;
};
struct NYQVisibleFunctionTableDescriptor : NYQFunctionTableDescriptor {};
struct NYQIntersectionFunctionTableDescriptor : NYQFunctionTableDescriptor {};

/// Which kinds of acceleration structure an intersection function is called for.
using NYQIntersectionFunctionSignature = uint64_t;
inline constexpr NYQIntersectionFunctionSignature NYQIntersectionFunctionSignatureInstancing = 0x1;
inline constexpr NYQIntersectionFunctionSignature NYQIntersectionFunctionSignatureInstanceMotion = 0x8;
inline constexpr NYQIntersectionFunctionSignature NYQIntersectionFunctionSignatureMaxLevels = 0x40;

class NYQFunctionTable : public NYQResource {
public:
    static constexpr uint32_t kBufferSlots = 31;

    /// Identifies this table in shaders and in other tables.
    virtual uint64_t resourceIndex() const = 0;
    uint64_t gpuResourceID() const { return resourceIndex(); }

    virtual void setFunction(const NYQFunctionHandle* function, uint32_t index) = 0;
    void setFunctions(std::span<const NYQFunctionHandle* const> functions, uint32_t firstIndex) {
        for (const NYQFunctionHandle* function : functions) {
            setFunction(function, firstIndex++);
        }
    }

    // Set arguments for all functions of the table.
    virtual void setBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) = 0;
    void setBuffers(std::span<const NYQBuffer* const> buffers, std::span<const uint64_t> offsets, uint32_t firstIndex);
    virtual void setVisibleFunctionTable(const NYQVisibleFunctionTable* table, uint32_t bufferIndex) = 0;
    void setVisibleFunctionTables(std::span<const NYQVisibleFunctionTable* const> tables, uint32_t firstBufferIndex) {
        for (const NYQVisibleFunctionTable* table : tables) {
            setVisibleFunctionTable(table, firstBufferIndex++);
        }
    }

    // For debuggers and profilers.
    /// 0 if no buffer is set at `index`.
    virtual uint64_t bufferAddressAtIndex(uint32_t index) const = 0;
    virtual uint64_t uniqueIdentifier() const = 0;
};

class NYQVisibleFunctionTable : public NYQFunctionTable {
public:
    // Not for applications, but for the Nyxel framework.
    uint64_t gpuAddress() const { return resourceIndex(); }
    virtual void setValue(uint32_t value, NYQRange range) = 0;
    void setValue(uint32_t value, uint32_t index) { setValue(value, NYQRange{index, 1}); }
};

class NYQIntersectionFunctionTable : public NYQFunctionTable {
public:
    // Set entries of the table to an intersection function of the driver, which accepts every hit.
    virtual void setOpaqueTriangleIntersectionFunctionWithSignature(NYQIntersectionFunctionSignature signature,
                                                                    NYQRange range) = 0;
    virtual void setOpaqueCurveIntersectionFunctionWithSignature(NYQIntersectionFunctionSignature signature,
                                                                 NYQRange range) = 0;
    void setOpaqueTriangleIntersectionFunctionWithSignature(NYQIntersectionFunctionSignature signature,
                                                            uint32_t index) {
        setOpaqueTriangleIntersectionFunctionWithSignature(signature, NYQRange{index, 1});
    }
    void setOpaqueCurveIntersectionFunctionWithSignature(NYQIntersectionFunctionSignature signature, uint32_t index) {
        setOpaqueCurveIntersectionFunctionWithSignature(signature, NYQRange{index, 1});
    }

    // Not for applications, but for the Nyxel framework.
    uint64_t gpuHandle() const { return resourceIndex(); }
};

}  // namespace nyxel
