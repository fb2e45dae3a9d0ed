// The NYQ4 interface's wrapper of a function that has been compiled on its own.
#pragma once

#include "support/zqvs_base.h"

#include <nyxel/binary_function.h>

#include <span>

namespace ZQV {

struct ZQVQ7TFamilyIntersectionProgram;

class ZQVQ7TFamilyBinaryFunction final : public NYQ4BinaryFunction {
public:
    /// The function that `binary` wraps. Null if `binary` is null, or wraps only a library or a program.
    static NYQFunction* functionOf(const NYQ4BinaryFunction* binary) {
        return binary ? static_cast<const ZQVQ7TFamilyBinaryFunction*>(binary)->_function.get() : nullptr;
    }

    static Ref<ZQVQ7TFamilyBinaryFunction> initWithFunction(NYQFunction& function);
    // Wraps a function of which the Nyxel framework has kept only the compiled code. Null if `library` is null.
    static Ref<ZQVQ7TFamilyBinaryFunction> initWithDynamicLibrary(Ref<NYQDynamicLibrary> library);
    static Ref<ZQVQ7TFamilyBinaryFunction> initWithIntersectionProgram(Ref<ZQVQ7TFamilyIntersectionProgram> program);

    std::string name() const override { return _function ? _function->name() : std::string(); }
    NYQFunctionType functionType() const override;
    Ref<NYQDebugInstrumentationData> debugInstrumentationData() const override { return _debugInstrumentationData; }
    const Ref<NYQDynamicLibrary>& dynamicLibrary() const { return _dylib; }
    const Ref<ZQVQ7TFamilyIntersectionProgram>& intersectionProgram() const { return _ip; }

private:
    Ref<NYQDynamicLibrary> _dylib;
    Ref<ZQVQ7TFamilyIntersectionProgram> _ip;
    Ref<NYQFunction> _function;
    Ref<NYQDebugInstrumentationData> _debugInstrumentationData;
};

/// Returns the function that each binary wraps, or null. Copies the binary's relocations to the function, where a link
/// looks for them.
std::vector<Ref<NYQFunction>> getBinaryFunctions(std::span<const Ref<NYQ4BinaryFunction>> binaries);

}  // namespace ZQV
