// The framework's part of a heap: its type and options.
#pragma once

#include <nyxel/heap.h>

namespace nyxel {

class _NYQHeap : public NYQHeap {
public:
    NYQHeapType type() const final { return type_; }
    NYQResourceOptions resourceOptions() const final { return options_; }

protected:
    void initWithType(NYQDevice* device, NYQHeapType type, NYQResourceOptions options) {
        setDevice(device);
        type_ = type;
        options_ = options;
    }

private:
    NYQHeapType type_ = NYQHeapType::Automatic;
    NYQResourceOptions options_ = 0;
};

}  // namespace nyxel
