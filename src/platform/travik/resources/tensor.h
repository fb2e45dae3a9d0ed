// The platform's tensor: a view of the buffer that holds the elements. The tensor keeps this buffer alive.
#pragma once

#include "platform/travik/resources/resource.h"

#include <nyxel/tensor.h>

namespace nyxel {

class TravikNyxelTensor : public TravikResource<NYQTensor> {
public:
    NYQResource* backingResource() final { return storage_; }

protected:
    bool initWithBuffer(NYQBuffer& buffer) {
        storage_ = &buffer;
        _res.parent = &buffer.res();
        _res.programAddress = buffer.res().programAddress;
        _res.cpuAddress = buffer.res().cpuAddress;
        _res.length = buffer.length();
        _res.kind = TravikResourceKind::Buffer;
        return finishInit(_res.initAsView(buffer));
    }

    NYQBuffer* storage() const { return storage_; }

private:
    NYQBuffer* storage_ = nullptr;
};

}  // namespace nyxel
