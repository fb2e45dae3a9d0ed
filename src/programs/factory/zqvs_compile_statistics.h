// What the factories tell an application about a compile and about the variant that came of it.
#pragma once

#include "compiler/zqva_compiler.h"
#include "platform/system/clock.h"
#include "programs/variants/zqvs_program_variant.h"

#include <nyxel/pipeline_reflection.h>

namespace ZQV {

/// The reflection that every compile asks for, so that a later request finds it cached.
inline constexpr NYQPipelineOptions kBasicReflection =
    NYQPipelineOption::kBindingInfo | NYQPipelineOption::kBufferTypeInfo;

/// None for a reply that came from a cache or an archive.
std::optional<NYQCompileTimes> compileTimesOf(const NYQData& compileTimeStatistics);
/// False if there are no times to add.
bool addCompileTimes(NYQStatistics& dictionary, const NYQData& compileTimeStatistics);

void fillCompilePerformanceStatisticsDictionary(NYQStatistics& dictionary, const CompileFunctionReplyMetadata& metadata,
                                                const std::string& functionName, bool asynchronous);

/// For each buffer slot up to the last that is used: "unused", "not promoted", or "promoted" if the buffer's contents
/// are loaded into registers before the program runs.
std::vector<std::string> getPrefetchInfo(const ProgramVariant& variant);

/// A dictionary with the variant's performance statistics, and with getPrefetchInfo() under the key `prefetchKey`. Also
/// contains `compileTimeStatistics`, if any.
Ref<NYQStatistics> createPerformanceStatisticsDictionary(const ProgramVariant& variant, std::string_view prefetchKey,
                                                         Ref<NYQStatistics> compileTimeStatistics);

/// Adds the variant's numbers of instructions and temporary registers.
void addVariantFigures(NYQStatistics& compileTimeStatistics, const ProgramVariant& variant);

/// Adds a compute or a tile pipeline to the framework's compile statistics. For a synchronous request, also adds the
/// time since `startTime`.
void recordSingleStageStatistics(const Ref<NYQStatistics>& statistics, bool asynchronous, sys::Duration startTime);

/// Adds the variant's constant samplers to the reflection, unless they are already there.
void setConstantSamplerIdentifiersOnReflection(NYQPipelineReflection& reflection, const ProgramVariant& variant);

/// Stores `options` in a compute or tile pipeline's reflection, with the statistics and samplers that they ask for.
void describeSingleStage(NYQPipelineReflection& reflection, NYQPipelineOptions options, const ProgramVariant& variant,
                         std::string_view prefetchKey, Ref<NYQStatistics> compileTimeStatistics);

}  // namespace ZQV
