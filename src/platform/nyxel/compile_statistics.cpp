#include "platform/nyxel/compile_statistics.h"

#include "platform/system/fork.h"
#include "platform/system/lock.h"
#include "support/zqvs_bits.h"

namespace nyxel {
namespace {

struct CompileRecord {
    std::atomic<bool> enabled = false;
    sys::ProcessLock<sys::UnfairLock> lock;
    std::map<std::string, std::vector<Ref<NYQStatistics>>> pipelines;
};

CompileRecord& compileRecord() {
    return sys::onlyOne<CompileRecord>();
}

}  // namespace

bool _NYQCompilePerformanceStatisticsEnabled() {
    return compileRecord().enabled.load(std::memory_order_relaxed);
}

void _NYQSetCompilePerformanceStatisticsEnabled(bool enabled) {
    CompileRecord& record = compileRecord();
    const std::lock_guard guard(record.lock);
    record.enabled = enabled;
    record.pipelines.clear();
}

void _NYQAddCompilePipelinePerformanceStatistics(std::string_view kind, Ref<NYQStatistics> pipeline) {
    CompileRecord& record = compileRecord();
    const std::lock_guard guard(record.lock);
    record.pipelines[std::string(kind)].push_back(std::move(pipeline));
}

std::vector<Ref<NYQStatistics>> _NYQCompilePipelinePerformanceStatistics(std::string_view kind) {
    CompileRecord& record = compileRecord();
    const std::lock_guard guard(record.lock);
    return record.pipelines[std::string(kind)];
}

void _NYQAddCompilerServiceCompileTimeStats(NYQStatistics& statistics, const NYQData& serviceReport) {
    if (serviceReport) {
        statistics.set(NYQCompileTimeStatisticsKeyServiceReport, ZQV::loadUnaligned<uint64_t>(serviceReport->data()));
    }
}

}  // namespace nyxel
