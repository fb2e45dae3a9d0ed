// Where in memory a command's data lies: the arguments of an indirect draw or dispatch, indices, either side of a blit.
#pragma once

#include "platform/travik/resources/resource.h"
#include "support/zqvs_base.h"

namespace ZQV {

/// A place in any resource, taken as plain memory.
struct BufferPosition {
    GpuAddress address = 0;
    const NYQResource* resource = nullptr;  ///< Null where somebody else keeps it resident.

    static BufferPosition in(const NYQResource& resource, uint64_t offset) {
        return {resource.res().hardwareAddress + offset, &resource};
    }
    BufferPosition operator+(uint64_t bytes) const { return {address + bytes, resource}; }
};

}  // namespace ZQV
