// The platform's queue for file input and output. The driver takes no part in its work.
#pragma once

#include <nyxel/device_object.h>

namespace nyxel {

struct NYQIOCommandQueueDescriptor {
    std::string label{};
};

class NYQIOCommandQueue final : public NYQDeviceObject {
public:
    NYQIOCommandQueue(NYQDevice& device, const NYQIOCommandQueueDescriptor& descriptor) {
        setDevice(&device);
        setLabel(descriptor.label);
    }
};

}  // namespace nyxel
