// The platform's acceleration structure: a part of a buffer, which it keeps alive.
#pragma once

#include "platform/travik/control.h"
#include "platform/travik/resources/resource.h"

#include <nyxel/acceleration_structure.h>

namespace nyxel {

// Describes a range that starts at an offset in a buffer and runs to that buffer's end.
class TravikNyxelAccelerationStructure : public TravikResource<NYQAccelerationStructure> {
public:
    NYQBuffer& buffer() const final { return *buffer_; }
    uint64_t bufferOffset() const final { return offset_; }
    uint32_t resourceIndex() const final { return resourceIndex_; }
    NYQResource* backingResource() final { return buffer_; }

protected:
    // A refused call changes nothing, as the checks come before the assignments. An offset equal
    // to the buffer's length passes and gives a `_res.length` of 0, while offset 1024 in a buffer
    // of 4096 bytes gives 3072.
    bool initWithBuffer(NYQBuffer& buffer, uint64_t offset, uint32_t resourceIndex) {
        if (offset > buffer.length() || travikControl().shouldFail(TravikFailure::BaseInit)) {
            return false;
        }
        buffer_ = &buffer;
        offset_ = offset;
        resourceIndex_ = resourceIndex;
        _res.parent = &buffer.res();
        _res.programAddress = gpuAddress();
        _res.length = buffer.length() - offset;
        _res.kind = TravikResourceKind::Buffer;
        return finishInit(_res.initAsView(buffer, offset));
    }

private:
    // A plain pointer, null until initWithBuffer() has accepted its arguments, so buffer() mustn't
    // be called before that.
    NYQBuffer* buffer_ = nullptr;
    uint64_t offset_ = 0;
    uint32_t resourceIndex_ = 0;
};

}  // namespace nyxel
