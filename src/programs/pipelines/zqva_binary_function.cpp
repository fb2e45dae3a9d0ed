/*
 * Wraps one of three things in the same object: a function, a dynamic library or an intersection
 * program. Each factory fills only the members it has a source for, and the rest stay null.
 * functionType therefore works out the type from which members are set, and getBinaryFunctions
 * gets back only functions, giving null for the other two kinds.
 */
#include "programs/pipelines/zqva_binary_function.h"

#include "programs/pipelines/zqvs_linked_stage.h"
#include "programs/variants/zqvs_user_intersection_program.h"

namespace ZQV {

Ref<ZQVQ7TFamilyBinaryFunction> ZQVQ7TFamilyBinaryFunction::initWithFunction(NYQFunction& function) {
    auto binary = makeRef<ZQVQ7TFamilyBinaryFunction>();
    binary->setDevice(function.device());
    binary->_function = &function;
    binary->_dylib = libraryOf(function);
    // The cast yields null unless the function's private object is an intersection program.
    binary->_ip = dynamicRefCast<ZQVQ7TFamilyIntersectionProgram>(function.vendorPrivate());
    binary->_debugInstrumentationData = function.debugInstrumentationData();
    return holdingDevice(std::move(binary));
}

Ref<ZQVQ7TFamilyBinaryFunction> ZQVQ7TFamilyBinaryFunction::initWithDynamicLibrary(Ref<NYQDynamicLibrary> library) {
    if (!library) {
        return nullptr;
    }
    auto binary = makeRef<ZQVQ7TFamilyBinaryFunction>();
    binary->setDevice(library->device());
    binary->_dylib = std::move(library);
    return holdingDevice(std::move(binary));
}

Ref<ZQVQ7TFamilyBinaryFunction> ZQVQ7TFamilyBinaryFunction::initWithIntersectionProgram(
    Ref<ZQVQ7TFamilyIntersectionProgram> program) {
    if (!program) {
        return nullptr;
    }
    auto binary = makeRef<ZQVQ7TFamilyBinaryFunction>();
    binary->_ip = std::move(program);
    // No device is set on this wrapper, so it is returned without holdingDevice, unlike the other
    // two.
    return binary;
}

NYQFunctionType ZQVQ7TFamilyBinaryFunction::functionType() const {
    // The function's own type wins, then a program means Intersection, and a wrapper with only a
    // library counts as Visible.
    return _function ? _function->functionType() : _ip ? NYQFunctionType::Intersection : NYQFunctionType::Visible;
}

std::vector<Ref<NYQFunction>> getBinaryFunctions(std::span<const Ref<NYQ4BinaryFunction>> binaries) {
    std::vector<Ref<NYQFunction>> functions;
    for (const Ref<NYQ4BinaryFunction>& binary : binaries) {
        // Appends even a null function, so results keep the positions of the binaries.
        if (const auto& function = functions.emplace_back(ZQVQ7TFamilyBinaryFunction::functionOf(binary.get()))) {
            function->setRelocations(binary->relocations());
        }
    }
    return functions;
}

}  // namespace ZQV
