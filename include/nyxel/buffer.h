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
};

}  // namespace nyxel
