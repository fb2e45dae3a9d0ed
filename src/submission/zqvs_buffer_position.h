// The place of a command's data in memory: indirect arguments, indices, or the source or destination of a blit.
#pragma once

#include "platform/travik/resources/resource.h"
#include "support/zqvs_base.h"

namespace ZQV {

struct BufferPosition {
    GpuAddress address = 0;
    const NYQResource* resource = nullptr;  ///< Owns the memory. Null if the application keeps that resident itself.

    static BufferPosition in(const NYQResource& resource, uint64_t offset) {
        return {resource.res().hardwareAddress + offset, &resource};
    }
    BufferPosition operator+(uint64_t bytes) const { return {address + bytes, resource}; }
};

}  // namespace ZQV
