// Compute pipelines, and the compiled functions and libraries that any pipeline can link against.
#include "bundle/zqva_pipeline_delivery.h"
#include "compiler/linker/zqva_dynamic_library.h"
#include "programs/factory/zqva_common_shader_factory.h"
#include "programs/pipelines/zqva_binary_function.h"
#include "programs/pipelines/zqva_function_handle.h"
#include "programs/variants/zqvs_user_intersection_program.h"

namespace ZQV {
namespace {

UserCommonShaderFactory& factoryOf(const ZQVQ7TFamilyDevice& device) {
    return device.core().slots.get<UserCommonShaderFactory>();
}

bool compileFunctionNow(const ZQVQ7TFamilyDevice& device, NYQFunction& function,
                        const NYQFunctionDescriptor& descriptor, NYQBinaryArchive* archive, Ref<NYQError>* error) {
    bool compiled = false;
    factoryOf(device).compileBinaryFunction(&function, descriptor, {.destinationArchive = archive}, archive != nullptr,
                                            [&](Ref<NYQError> failure) {
                                                compiled = !failure;
                                                storeIfWanted(error, std::move(failure));
                                            });
    return compiled;
}

Ref<NYQDynamicLibrary> compileLibraryNow(const ZQVQ7TFamilyDevice& device, NYQLibrary& library,
                                         const NYQCompilerOptions& driverCompilerOptions, NYQPipelineOptions options,
                                         Ref<NYQError>* error) {
    Ref<NYQDynamicLibrary> result;
    if (validateDynamicLibrary(library, error)) {
        factoryOf(device).createDynamicLibrary(&library, driverCompilerOptions, {.options = options},
                                               [&](Ref<NYQDynamicLibrary> compiled, Ref<NYQError> failure) {
                                                   result = std::move(compiled);
                                                   storeIfWanted(error, std::move(failure));
                                               });
    }
    return result;
}

}  // namespace

Ref<NYQComputePipelineState> ZQVQ7TFamilyDevice::newComputePipelineStateWithDescriptor(
    const NYQComputePipelineDescriptor& descriptor, NYQPipelineOptions options,
    Ref<NYQComputePipelineReflection>* reflection, Ref<NYQError>* error) {
    ComputePipelineResult result;
    factoryOf(*this).createComputePipeline_impl(descriptor,
                                                {.options = options, .wantsReflection = reflection != nullptr},
                                                [&](ComputePipelineResult made) { result = std::move(made); });
    return deliverPipeline(core(), std::move(result), reflection, error);
}

void ZQVQ7TFamilyDevice::newComputePipelineStateWithDescriptor(const NYQComputePipelineDescriptor& descriptor,
                                                               NYQPipelineOptions options,
                                                               NYQComputePipelineReflectionHandler handler) {
    factoryOf(*this).createComputePipeline_impl(descriptor,
                                                {.options = options, .wantsReflection = true, .asynchronous = true},
                                                deliverPipelineLater(this, std::move(handler)));
}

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
    factoryOf(*this).compileBinaryFunction(
        &function, descriptor, {.asynchronous = true}, false,
        [self = Ref(this), handler = std::move(handler)](Ref<NYQError> error) { handler(std::move(error)); });
}

Ref<NYQFunctionHandle> ZQVQ7TFamilyDevice::functionHandleWithFunction(const NYQFunction& function,
                                                                      uint64_t resourceIndex) {
    const auto holder = dynamicRefCast<ZQVQ7TFamilyIntersectionProgram>(function.vendorPrivate());
    if (!holder || !function.precompiledOutput() || function.device() != this) {
        return nullptr;
    }
    holder->_impl.makeGlobal();
    const auto set = holder->_impl.getOrCreatePipelineSet(core(), /*maxCallStackDepth=*/0,
                                                          static_cast<uint32_t>(resourceIndex), function.relocations());
    if (!set || !set->hasFunctionHandle()) {
        return nullptr;
    }
    _telemetry.mark(Usage::IntersectionFunctionBuffer);
    return ZQVQ7TFamilyFunctionHandle::initWithHandleType(FunctionHandleType::GlobalIntersection, function.name(),
                                                          *this, set->emulationSlot());
}

Ref<NYQFunctionHandle> ZQVQ7TFamilyDevice::functionHandleWithBinaryFunction(const NYQ4BinaryFunction& function) {
    const NYQFunction* wrapped = ZQVQ7TFamilyBinaryFunction::functionOf(&function);
    return wrapped ? functionHandleWithFunction(*wrapped, 0) : nullptr;
}

Ref<NYQDynamicLibrary> ZQVQ7TFamilyDevice::newDynamicLibrary(NYQLibrary& library, Ref<NYQError>* error) {
    return compileLibraryNow(*this, library, {}, 0, error);
}

Ref<NYQDynamicLibrary> ZQVQ7TFamilyDevice::newDynamicLibrary(NYQLibrary& library,
                                                             const NYQComputePipelineDescriptor& computeDescriptor,
                                                             Ref<NYQError>* error) {
    return compileLibraryNow(*this, library, computeDescriptor.driverCompilerOptions, 0, error);
}

Ref<NYQDynamicLibrary> ZQVQ7TFamilyDevice::newDynamicLibraryWithURL(const std::string& path, Ref<NYQError>* error) {
    return holdingDevice(ZQVQ7TFamilyDynamicLibrary::initWithURL(path, *this, error));
}

Ref<NYQDynamicLibrary> ZQVQ7TFamilyDevice::newDynamicLibraryWithURL(const std::string& path, NYQPipelineOptions options,
                                                                    Ref<NYQError>* error) {
    return newDynamicLibraryWithDescriptor({.library = nullptr, .url = path, .options = options}, error);
}

Ref<NYQDynamicLibrary> ZQVQ7TFamilyDevice::newDynamicLibraryWithDescriptor(
    const NYQDynamicLibraryDescriptor& descriptor, Ref<NYQError>* error) {
    return descriptor.library ? compileLibraryNow(*this, *descriptor.library, {}, descriptor.options, error)
                              : newDynamicLibraryWithURL(descriptor.url, error);
}

}  // namespace ZQV
