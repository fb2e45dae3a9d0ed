/*
 * Turns the raw figures of a compile and of the resulting variant into the dictionaries and
 * reflection fields that an application reads. Two tables pair a dictionary key with a member
 * pointer, and loops over them do the copying, so a figure is added by adding a row. Times come
 * from the compiler's reply as a block of bytes, while register and instruction counts come from
 * the variant's own statistics. describeSingleStage() ties the parts together for a reflection,
 * and its option bits decide which of them are filled in. The functions keep no state of their
 * own; they write to the objects they are given.
 */
#include "programs/factory/zqvs_compile_statistics.h"

#include "platform/nyxel/compile_statistics.h"

#include <algorithm>

namespace ZQV {
namespace {

// Marks a figure that is missing, as opposed to one that was measured as zero. It is signed,
// whereas the measured times are unsigned.
constexpr int64_t kNotKnown = -1;

// Serves both outcomes of a request: addCompileTimes() stores the measured values under these
// keys, and a cached reply gets kNotKnown under the same ones. A new row therefore appears in both
// cases.
constexpr std::pair<const char*, uint64_t NYQCompileTimes::*> kCompileTimes[] = {
    {NYQCompileTimeStatisticsKeyDriverTotal, &NYQCompileTimes::driverTotal},
    {NYQCompileTimeStatisticsKeyCompilerTotal, &NYQCompileTimes::compilerTotal},
    {NYQCompileTimeStatisticsKeyTranslator, &NYQCompileTimes::translator},
    {NYQCompileTimeStatisticsKeyBackend, &NYQCompileTimes::backend},
};

// The rows are 32-bit members, which createPerformanceStatisticsDictionary() widens as it copies
// them. A statistic of another type, such as the compilation time, can't go in here and is set
// separately.
constexpr std::pair<const char*, uint32_t CompileStatistics::*> kCounts[] = {
    {NYQPipelinePerformanceKeyTemporaryRegisterCount, &CompileStatistics::temporaryRegisterCount},
    {NYQPipelinePerformanceKeyInstructionCount, &CompileStatistics::instructionCount},
    {NYQPipelinePerformanceKeyUniformRegisterCount, &CompileStatistics::uniformRegisterCount},
    {NYQPipelinePerformanceKeyALUCount, &CompileStatistics::aluCount},
    {NYQPipelinePerformanceKeyThreadgroupAtomicCount, &CompileStatistics::threadgroupAtomicCount},
    {NYQPipelinePerformanceKeyThreadgroupLoadCount, &CompileStatistics::threadgroupLoadCount},
    {NYQPipelinePerformanceKeyThreadgroupStoreCount, &CompileStatistics::threadgroupStoreCount},
    {NYQPipelinePerformanceKeyDeviceAtomicCount, &CompileStatistics::deviceAtomicCount},
    {NYQPipelinePerformanceKeyDeviceLoadCount, &CompileStatistics::deviceLoadCount},
    {NYQPipelinePerformanceKeyDeviceStoreCount, &CompileStatistics::deviceStoreCount},
    {NYQPipelinePerformanceKeyBranchCount, &CompileStatistics::branchCount},
    {NYQPipelinePerformanceKeyTextureReadCount, &CompileStatistics::textureReadCount},
    {NYQPipelinePerformanceKeyTextureWriteCount, &CompileStatistics::textureWriteCount},
    {NYQPipelinePerformanceKeySpillsCount, &CompileStatistics::spillsCount},
    {NYQPipelinePerformanceKeyThreadInvariantSpillsCount, &CompileStatistics::threadInvariantSpillsCount},
    {NYQPipelinePerformanceKeyWaitCount, &CompileStatistics::waitCount},
    {NYQPipelinePerformanceKeyThreadgroupMemory, &CompileStatistics::threadgroupMemory},
    {NYQPipelinePerformanceKeyFP16InstructionCount, &CompileStatistics::fp16InstructionCount},
    {NYQPipelinePerformanceKeyFP32InstructionCount, &CompileStatistics::fp32InstructionCount},
    {NYQPipelinePerformanceKeyINT16InstructionCount, &CompileStatistics::int16InstructionCount},
    {NYQPipelinePerformanceKeyINT32InstructionCount, &CompileStatistics::int32InstructionCount},
    {"Constant calculation temporary register count", &CompileStatistics::constantCalculationTemporaryRegisterCount},
};

}  // namespace

std::optional<NYQCompileTimes> compileTimesOf(const NYQData& compileTimeStatistics) {
    const std::span<const uint8_t> bytes = bytesOf(compileTimeStatistics);
    // Fewer bytes than the structure needs count as no times at all, so nothing is read past the
    // end. Bytes beyond the structure are ignored.
    if (bytes.size() < sizeof(NYQCompileTimes)) {
        return std::nullopt;
    }
    // The bytes come with no promise of alignment, so the structure is copied out instead of being
    // read through a cast pointer.
    return loadUnaligned<NYQCompileTimes>(bytes.data());
}

bool addCompileTimes(NYQStatistics& dictionary, const NYQData& compileTimeStatistics) {
    const std::optional<NYQCompileTimes> times = compileTimesOf(compileTimeStatistics);
    if (!times) {
        return false;
    }
    for (const auto& [key, time] : kCompileTimes) {
        // The unary star binds tighter than `.*`, so this takes the structure out of the optional
        // first and then picks the member.
        dictionary.set(key, *times.*time);
    }
    return true;
}

// A reply without compile time statistics counts as cached. It then gets the same time keys as a
// compiled one, all set to kNotKnown, so a reader finds them in either case, and the compiler
// service's own statistics are left out.
void fillCompilePerformanceStatisticsDictionary(NYQStatistics& dictionary, const CompileFunctionReplyMetadata& metadata,
                                                const std::string& functionName, bool asynchronous) {
    const bool cached = !metadata.compileTimeStatistics;
    dictionary.set(NYQCompileTimeStatisticsKeyFunctionName, functionName);
    dictionary.set(NYQCompileTimeStatisticsKeyOptimization, kNotKnown);
    dictionary.set(NYQCompileTimeStatisticsKeyCachedFunction, cached);
    if (cached) {
        for (const auto& [key, time] : kCompileTimes) {
            dictionary.set(key, kNotKnown);
        }
        dictionary.set(NYQCompileTimeStatisticsKeyNYQCompilerService, kNotKnown);
        return;
    }
    // If the statistics are present but too short to decode, neither the times nor the service's
    // time is stored, yet the service's statistics are still added below.
    if (addCompileTimes(dictionary, metadata.compileTimeStatistics)) {
        // Not known for an asynchronous request, as its time includes the wait in the compiler service's queue.
        dictionary.set(NYQCompileTimeStatisticsKeyNYQCompilerService,
                       asynchronous ? NYQStatistics::Value(kNotKnown) : metadata.compileTime);
    }
    _NYQAddCompilerServiceCompileTimeStats(dictionary, metadata.compilerServiceStatistics);
}

std::vector<std::string> getPrefetchInfo(const ProgramVariant& variant) {
    const ArgumentMask used = variant.esl_state.bufferUnion();
    // A used buffer counts as promoted if it is missing from the direct group or is listed in
    // `promotedBuffers`. With slots 0, 1 and 3 used, 0 and 1 direct, and 1 listed, the promoted
    // slots are 1 and 3, and the report reads "not promoted", "promoted", "unused", "promoted".
    const ArgumentMask promoted = (used & ~variant.esl_state.groups().direct.buffers) | variant.promotedBuffers;
    std::vector<std::string> report;
    report.reserve(used.width());
    for (uint32_t slot = 0; slot < used.width(); ++slot) {
        // Use is tested first, so a slot that is listed in `promotedBuffers` but not used is still
        // reported as unused.
        report.emplace_back(!used.test(slot) ? "unused" : promoted.test(slot) ? "promoted" : "not promoted");
    }
    return report;
}

Ref<NYQStatistics> createPerformanceStatisticsDictionary(const ProgramVariant& variant, std::string_view prefetchKey,
                                                         Ref<NYQStatistics> compileTimeStatistics) {
    const CompileStatistics& statistics = variant.compile_statistics;
    auto dictionary = makeRef<NYQStatistics>();
    dictionary->set(NYQPipelinePerformanceKeyCompilationTime, statistics.compilationTime);
    for (const auto& [key, count] : kCounts) {
        dictionary->set(key, uint64_t{statistics.*count});
    }
    dictionary->set("Constant calculation phase present", statistics.constantCalculationPhasePresent);
    dictionary->set(prefetchKey, getPrefetchInfo(variant));
    if (!statistics.remarks.empty()) {
        dictionary->set("Remarks", statistics.remarks);
    }
    // The key is absent, not null, if the caller has no compile time statistics. The same holds
    // for the remarks above.
    if (compileTimeStatistics) {
        dictionary->set(NYQPipelinePerformanceKeyCompileTimeStatistics, std::move(compileTimeStatistics));
    }

    auto telemetry = makeRef<NYQStatistics>();
    for (const auto& [name, value] : statistics.telemetry) {
        telemetry->set(name, uint64_t{narrow<uint32_t>(value)});
    }
    dictionary->set("Telemetry Statistics", std::move(telemetry));
    return dictionary;
}

void addVariantFigures(NYQStatistics& compileTimeStatistics, const ProgramVariant& variant) {
    const CompileStatistics& statistics = variant.compile_statistics;
    compileTimeStatistics.set(NYQPipelinePerformanceKeyInstructionCount, uint64_t{statistics.instructionCount});
    compileTimeStatistics.set(NYQPipelinePerformanceKeyTemporaryRegisterCount,
                              uint64_t{statistics.temporaryRegisterCount});
}

// `startTime` has to come from sys::monotonicTime() too, since the two are subtracted. An
// asynchronous request gets no total, but its statistics are still passed on to the framework.
void recordSingleStageStatistics(const Ref<NYQStatistics>& statistics, bool asynchronous, sys::Duration startTime) {
    if (!asynchronous) {
        const sys::Duration elapsed = sys::monotonicTime() - startTime;
        statistics->set(NYQCompileTimeStatisticsKeyPipelineTotal, static_cast<uint64_t>(elapsed.count()));
    }
    _NYQAddCompilePipelinePerformanceStatistics(NYQCompileTimeStatisticsKeyPipelinesCompute, statistics);
}

// Position i in the heap indices and position i in `constantSamplerKeys` describe the same
// sampler, so the two lists must stay in step.
void setConstantSamplerIdentifiersOnReflection(NYQPipelineReflection& reflection, const ProgramVariant& variant) {
    auto& samplers = reflection.constantSamplers;
    // Only the samplers listed on entry are searched. The limit is a count and not an iterator
    // because push_back() may move the storage. If the reflection lists identifier 7 and the
    // variant has 7 and 9, only 9 is appended.
    const auto listedBefore = static_cast<ptrdiff_t>(samplers.size());
    for (size_t i = 0; i < variant.constant_sampler_heap_indices.size(); ++i) {
        const uint64_t identifier = variant.constant_sampler_heap_indices[i];
        if (std::none_of(samplers.begin(), samplers.begin() + listedBefore,
                         [&](const auto& sampler) { return sampler.uniqueIdentifier == identifier; })) {
            samplers.push_back({variant.constantSamplerKeys[i], identifier});
        }
    }
}

void describeSingleStage(NYQPipelineReflection& reflection, NYQPipelineOptions options, const ProgramVariant& variant,
                         std::string_view prefetchKey, Ref<NYQStatistics> compileTimeStatistics) {
    // The basic reflection bits are stored even if the caller left them out. The tests below look
    // at the caller's own `options`.
    reflection.options = options | kBasicReflection;
    if (options & NYQPipelineOption::kCompilerStatistics) {
        reflection.performanceStatistics =
            createPerformanceStatisticsDictionary(variant, prefetchKey, std::move(compileTimeStatistics));
    }
    if (options & NYQPipelineOption::kDebugTraceBuffer) {
        setConstantSamplerIdentifiersOnReflection(reflection, variant);
    }
}

}  // namespace ZQV
