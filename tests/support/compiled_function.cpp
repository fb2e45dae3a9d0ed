/*
 * Builds functions from JSON descriptions and compiles them, or the driver's own programs, through
 * the compiler service. newFunction() wraps a description in a library with one function, and
 * CompiledFunction sends such functions with a program key and keeps the image beside its parsed
 * reply. A malformed description or an unusable reply ends the process, so callers need no error
 * handling.
 */
#include "tests/support/compiled_function.h"

#include "compiler/zqva_compiler_target.h"
#include "platform/nyxel/bundle.h"
#include "platform/nyxel/library.h"
#include "platform/system/log.h"

namespace nyxel::test {

using namespace ZQV;

Ref<NYQFunction> newFunction(const std::string& description, NYQDevice* device) {
    Ref<NYQError> error;
    const Ref<NYQLibrary> library = _NYQLibrary::initWithSource(device, "{functions: [" + description + "]}", &error);
    if (!library) {
        sys::crash("Malformed description: %s", error->localizedDescription().c_str());
    }
    return library->newFunctionWithName(library->functionNames().at(0));
}

Compiler newCompiler(ZQVATelemetry* telemetry) {
    const std::string resources = NYQBundle::systemDriverPath() + "/Resources";
    return {NYQCompiler::initWithTargetData(compilerConfiguration(kQ7TRevisionA0, resources)),
            _NYQPipelineCache::initWithFilePath(resources + "/ds.q7t_a0", true, targetDeviceInfo(kQ7TRevisionA0)),
            telemetry};
}

CompiledFunction::CompiledFunction(const ProgramKey& key) : CompiledFunction(key, "") {}

CompiledFunction::CompiledFunction(const ProgramKey& key, const std::string& description,
                                   const std::vector<std::string>& linkedDescriptions) {
    NYQCompileFunctionRequestData request{.sync = true, .driverKeyData = driverKeyData(key)};
    // An empty description leaves the function null, which is how the constructor for the driver's
    // own programs gets here.
    request.function = description.empty() ? nullptr : newFunction(description);
    for (const std::string& linked : linkedDescriptions) {
        request.visibleFunctions.push_back(newFunction(linked));
    }
    const auto service = NYQCompiler::initWithTargetData(compilerConfiguration(kQ7TRevisionA0, ""));
    // The callback writes members through `this`, and nothing after the call waits for it, so the
    // request has to be synchronous.
    service->compileFunctionRequest(request, nullptr, [&](const NYQBinaryRequestReply& answer) {
        image_ = answer.binary;
        if (!image_ || !reply_.deserialize(*image_)) {
            sys::crash("No usable reply: %s", answer.message.c_str());
        }
    });
}

}  // namespace nyxel::test
