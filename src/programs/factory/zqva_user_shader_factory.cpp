#include "programs/factory/zqva_user_shader_factory.h"

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "platform/nyxel/compile_statistics.h"
#include "platform/nyxel/library.h"
#include "platform/system/fork.h"
#include "platform/travik/trace.h"

#include <algorithm>

namespace ZQV {

PipelineRequest withEffectiveOptions(PipelineRequest request) {
    if (_NYQCompilePerformanceStatisticsEnabled()) {
        request.options |= NYQPipelineOption::kCompilePerformanceStatistics;
    }
    return request;
}

Ref<NYQError> errorForCompilerError(NYQCompilerError error, std::string message) {
    const uint64_t code = std::clamp<uint64_t>(toUnderlying(error), 1, 4) + 1;
    return makeRef<NYQError>(kBundleName, static_cast<int64_t>(code), std::move(message));
}

_ZQKCommonContextStateZQP withOptionSwitches(_ZQKCommonContextStateZQP switches, NYQPipelineOptions options) {
    switches.genCompilerStatistics = (options & NYQPipelineOption::kCompilerStatistics) != 0;
    switches.debugInstrumentationEnabled = (options & NYQPipelineOption::kDebugInstrumentation) != 0;
    return switches;
}

UsageWords usageOf(std::initializer_list<std::pair<Usage, bool>> features) {
    UsageWords usage;
    for (const auto& [feature, used] : features) {
        usage.set(used ? feature : Usage::Unreported);
    }
    return usage;
}

std::optional<DynamicLibraryList> UserShaderFactory::loadDynamicLibrariesForFunctions(const NYQStageView& stage,
                                                                                      Ref<NYQError>* error) const {
    DynamicLibraryList libraries;
    if (!stage.function) {
        return libraries;
    }
    const auto open = [&](const std::string& path, Ref<NYQError>* failure) {
        return device.object.newDynamicLibraryWithURL(path, failure);
    };
    // Adds the function's libraries to `libraries`. Opens only those that are not open yet.
    const auto load = [&](const Ref<NYQFunction>& function) {
        const auto loaded = loadDynamicLibrariesForFunction(
            *function, libraries.empty() ? stage.preloadedLibraries : libraries, open, error);
        if (!loaded) {
            return false;
        }
        std::ranges::copy_if(*loaded, std::back_inserter(libraries),
                             [&](const auto& library) { return std::ranges::count(libraries, library) == 0; });
        return true;
    };
    const NYQLinkedFunctions& linked = stage.linkedFunctions;
    if (!load(stage.function) || !std::ranges::all_of(linked.functions, load) ||
        !std::ranges::all_of(linked.binaryFunctions, load) || !std::ranges::all_of(linked.privateFunctions, load)) {
        return std::nullopt;
    }
    if (device.telemetry.isCapturing()) {
        device.telemetry.merge(usageOf({{Usage::DynamicLibraryLink, !libraries.empty()}}));
    }
    return libraries;
}

_ZQKCommonContextStateZQP UserShaderFactory::compileSwitches(_ZQKCommonContextStateZQP switches,
                                                             NYQPipelineOptions options) const {
    switches.debugInfoEnabled = device.settings.shaderDebugInfoCaching;
    switches.disableGIN1087SWWA = device.switches.gin1087WorkaroundDisabled;
    switches.disableSoftFaultOptimization = !device.options.has(DeviceOption::noOOBFault);
    return withOptionSwitches(switches, options);
}

BuiltVariant UserShaderFactory::acceptVariant(const StageTraits& traits, std::unique_ptr<LinkedProgramVariant> variant,
                                              bool supportIndirectCommandBuffers, UsageWords usage,
                                              const char* refusal) const {
    const bool stackTooLarge = exceedsStackLimit(variant->total_spill_buffer_bytes, variant->allowsLargeStack);
    const bool lacksIndirectState = supportIndirectCommandBuffers && !variant->esl_state.hasExecuteIndirectProgram();
    // If a function lacks its indirect state and also needs too large a stack, report the stack. For a compute
    // function, report the missing state.
    if (lacksIndirectState && (!stackTooLarge || traits.isCompute)) {
        return {.failure = kInternalCompilationError};
    }
    if (stackTooLarge || refusal) {
        return {.failure = stackTooLarge ? traits.stackMessage : refusal};
    }
    if (variant->lacksSamplers()) {
        return BuiltVariant::withoutMemory();
    }
    usage.set(traits.compileUsage);
    device.telemetry.merge(usage);
    return {std::move(variant)};
}

sys::UnfairLock& UserShaderFactory::slotLockOf(const NYQFunction& function) {
    auto& locks = sys::onlyOne<std::array<sys::ProcessLock<sys::UnfairLock>, 64>>();
    return locks[reinterpret_cast<uintptr_t>(&function) / 64 % locks.size()];
}

void UserShaderFactory::traceCompileStart(CompileTraceCode code, const void* subject, bool asynchronous) const {
    if (TravikTraceEnabled()) {
        TravikDeviceTraceEvent(&device.deviceRef, kTravikTraceClassDriver, toUnderlying(code), device.traceObjectID,
                               reinterpret_cast<uintptr_t>(subject), asynchronous);
    }
}

void UserShaderFactory::traceCompileEnd(CompileTraceCode code, const void* subject, uint64_t time,
                                        uint64_t codeSize) const {
    if (TravikTraceEnabled()) {
        TravikDeviceTraceEvent(&device.deviceRef, kTravikTraceClassDriver, toUnderlying(code) + 1, device.traceObjectID,
                               reinterpret_cast<uintptr_t>(subject), time, codeSize);
    }
}

}  // namespace ZQV
