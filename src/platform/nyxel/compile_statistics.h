// The framework's record of how long pipelines took to compile. A tool switches it on, for the whole process.
#pragma once

#include <nyxel/data.h>
#include <nyxel/statistics.h>

namespace nyxel {

bool _NYQCompilePerformanceStatisticsEnabled();
/// Also clears the statistics that were recorded so far.
void _NYQSetCompilePerformanceStatisticsEnabled(bool enabled);

/// `kind` is NYQCompileTimeStatisticsKeyPipelinesCompute or NYQCompileTimeStatisticsKeyPipelinesRender.
void _NYQAddCompilePipelinePerformanceStatistics(std::string_view kind, Ref<NYQStatistics> pipeline);
std::vector<Ref<NYQStatistics>> _NYQCompilePipelinePerformanceStatistics(std::string_view kind);

inline constexpr char NYQCompileTimeStatisticsKeyServiceReport[] = "ServiceReport";

/// `serviceReport` holds the compile time in nanoseconds, as a uint64_t, or is null.
void _NYQAddCompilerServiceCompileTimeStats(NYQStatistics& statistics, const NYQData& serviceReport);

}  // namespace nyxel
