// The framework's process-wide record of how long pipelines took to compile, which a tool switches on.
#pragma once

#include <nyxel/data.h>
#include <nyxel/statistics.h>

namespace nyxel {

bool _NYQCompilePerformanceStatisticsEnabled();
/// Also forgets what was recorded.
void _NYQSetCompilePerformanceStatisticsEnabled(bool enabled);

/// `kind` is NYQCompileTimeStatisticsKeyPipelinesCompute or NYQCompileTimeStatisticsKeyPipelinesRender.
void _NYQAddCompilePipelinePerformanceStatistics(std::string_view kind, Ref<NYQStatistics> pipeline);
std::vector<Ref<NYQStatistics>> _NYQCompilePipelinePerformanceStatistics(std::string_view kind);

inline constexpr char NYQCompileTimeStatisticsKeyServiceReport[] = "ServiceReport";

/// Adds what the compiler service reported about itself, a text, if it did.
void _NYQAddCompilerServiceCompileTimeStats(NYQStatistics& statistics, const NYQData& serviceReport);

}  // namespace nyxel
