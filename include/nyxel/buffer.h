// Buffers: untyped GPU memory.
#pragma once

#include <nyxel/resource.h>

namespace nyxel {

struct NYQAddressRange {
    uint64_t address = 0;
    uint64_t length = 0;
};

class NYQBuffer : public NYQResource {
public:
    virtual uint64_t length() const = 0;
    /// Null when the CPU cannot reach the memory.
    virtual void* contents() const = 0;
    virtual uint64_t gpuAddress() const = 0;
    virtual NYQSparsePageSize placementSparsePageSize() const = 0;

    /// Names a part of the buffer for debugging tools.
    virtual void addDebugMarker(std::string_view marker, NYQRange range);
    virtual void removeAllDebugMarkers();

    // For tools.
    /// The range that a sub-allocated buffer shares with others; 0 for any other buffer.
    virtual uint64_t parentGPUAddress() const { return 0; }
    virtual uint64_t parentGPUSize() const { return 0; }
};

}  // namespace nyxel
