// Compiles single GPU functions, so that pipelines can link them later. Also creates handles of such functions.
#include "bundle/zqva_device.h"
#include "platform/system/log.h"
#include "programs/factory/zqva_common_shader_factory.h"
#include "programs/pipelines/zqva_binary_function.h"
#include "programs/pipelines/zqva_function_handle.h"
#include "programs/variants/zqvs_user_intersection_program.h"

namespace ZQV {
namespace {

// Compiles single functions through the UserCommonShaderFactory, which setupCompiler() must have
// installed, and makes handles for intersection functions that are already compiled. The two
// blocking overloads share compileFunctionNow(), whose callback writes to locals by reference and
// so has to run before compileBinaryFunction() returns. The third overload asks for asynchronous
// work and reports through its handler instead. A null archive means that the result isn't stored
// in one.
bool compileFunctionNow(const ZQVQ7TFamilyDevice& device, NYQFunction& function,
                        const NYQFunctionDescriptor& descriptor, NYQBinaryArchive* archive, Ref<NYQError>* error) {
    bool compiled = false;
    device.core().slots.get<UserCommonShaderFactory>().compileBinaryFunction(
        &function, descriptor, {.destinationArchive = archive}, archive != nullptr, [&](Ref<NYQError> failure) {
            // The test has to come before the move on the next line, which hands the error over to
            // the caller.
            compiled = !failure;
            storeError(error, std::move(failure));
        });
    return compiled;
}

}  // namespace

bool ZQVQ7TFamilyDevice::compileVisibleFunction(NYQFunction& function, const NYQFunctionDescriptor& descriptor,
                                                Ref<NYQError>* error) {
    return compileFunctionNow(*this, function, descriptor, nullptr, error);
}

bool ZQVQ7TFamilyDevice::compileVisibleFunction(NYQFunction& function, const NYQFunctionDescriptor& descriptor,
                                                NYQBinaryArchive& destination, Ref<NYQError>* error) {
    return compileFunctionNow(*this, function, descriptor, &destination, error);
}

void ZQVQ7TFamilyDevice::compileVisibleFunction(NYQFunction& function, const NYQFunctionDescriptor& descriptor,
                                                std::function<void(Ref<NYQError>)> handler) {
    // The callback may run after this method has returned, so it owns the handler and holds a
    // reference that keeps the device alive until then.
    core().slots.get<UserCommonShaderFactory>().compileBinaryFunction(
        &function, descriptor, {.asynchronous = true}, false,
        [self = Ref(this), handler = sys::callLater(std::move(handler))](Ref<NYQError> error) { handler(error); });
}

Ref<NYQFunctionHandle> ZQVQ7TFamilyDevice::functionHandleWithFunction(const NYQFunction& function,
                                                                      uint64_t resourceIndex) {
    const auto holder = dynamicRefCast<ZQVQ7TFamilyIntersectionProgram>(function.vendorPrivate());
    // The order of the tests guards the next line: holder is dereferenced only if the cast
    // succeeded. A function that belongs to another device is refused even if it is compiled.
    const bool isCompiledHere = holder && function.precompiledOutput() && function.device() == this;
    const auto variants = isCompiledHere ? holder->_impl.firstVariantSet() : nullptr;
    if (!variants || !variants->hasFunctionHandle()) {
        sys::reportFailure(
            "The device gives no handle: %s is not the compiled object of an intersection function that is described "
            "with `emulation: {}`",
            function.name().c_str());
        return nullptr;
    }
    // A name left to link means that the code still refers to another function. A handle made from
    // this function alone would leave that reference unresolved.
    if (const std::string name(variants->nameToLink()); !name.empty()) {
        sys::reportFailure("The device gives no handle: %s refers to %s, which only a pipeline can link",
                           function.name().c_str(), name.c_str());
        return nullptr;
    }
    // The function's compiled object is changed only from here on, so a function refused by the
    // checks above is left as it was.
    holder->_impl.makeGlobal();
    // Saturating keeps an oversized index from wrapping to a valid one: 4,294,967,296 becomes
    // 4,294,967,295, where a plain cast would give 0.
    const auto set = holder->_impl.getOrCreatePipelineSet(core(), /*maxCallStackDepth=*/0,
                                                          saturate<uint32_t>(resourceIndex), function.relocations());
    if (!set) {
        return nullptr;
    }
    _telemetry.mark(Usage::IntersectionFunctionBuffer);
    return ZQVQ7TFamilyFunctionHandle::initWithHandleType(FunctionHandleType::GlobalIntersection, function.name(),
                                                          *this, set->emulationSlot(), set);
}

Ref<NYQFunctionHandle> ZQVQ7TFamilyDevice::functionHandleWithBinaryFunction(const NYQ4BinaryFunction& function) {
    // A binary function that wraps no function yields null. Otherwise the same checks apply as for
    // a direct request, with resource index 0.
    const NYQFunction* wrapped = ZQVQ7TFamilyBinaryFunction::functionOf(&function);
    return wrapped ? functionHandleWithFunction(*wrapped, 0) : nullptr;
}

}  // namespace ZQV
