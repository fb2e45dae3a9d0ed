// A visible or an intersection function that has been compiled on its own, for pipelines to link against.
#pragma once

#include <nyxel/library.h>

namespace nyxel {

class NYQ4BinaryFunction : public NYQRelocatable {
public:
    virtual std::string name() const = 0;
    virtual NYQFunctionType functionType() const = 0;

    // For debuggers and profilers.
    virtual Ref<NYQDebugInstrumentationData> debugInstrumentationData() const = 0;
};

}  // namespace nyxel
