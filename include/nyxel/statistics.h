// Figures about a compile or a compiled function, by name.
#pragma once

#include <nyxel/ref.h>

#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace nyxel {

// Keeps typed values under unique string keys in a sorted map. A producer fills it with set(), and
// a reader asks find() for a key and the exact type, or walks entries(). A value can be another
// NYQStatistics, so the figures can form a tree. Nothing here locks, so a set() must not overlap
// other calls on the same object.
class NYQStatistics final : public NYQObject {
public:
    using Value =
        std::variant<bool, int64_t, uint64_t, float, std::string, std::vector<std::string>, Ref<NYQStatistics>>;
    using Entries = std::map<std::string, Value, std::less<>>;

    // Replaces an existing value, even one of another type, and copies the key. The argument's
    // type picks the stored type: a plain `12` is stored as int64_t, and find<uint64_t>() then
    // returns null, so cast counts to uint64_t first.
    void set(std::string_view key, Value value) { entries_.insert_or_assign(std::string(key), std::move(value)); }

    /// Null when the key is missing or holds another type. Counts and times are uint64_t, or the int64_t -1 if unknown.
    /// Only "CompilationTime" is a float, in milliseconds.
    template <class T>
    const T* find(std::string_view key) const {
        // The map's transparent comparator, std::less<>, lets this search with the string_view
        // itself, without building a std::string.
        const auto entry = entries_.find(key);
        // get_if converts nothing. If a count is stored as the int64_t -1, find<uint64_t>() gives
        // null and find<int64_t>() gives -1, which tells an unknown figure from a missing one. The
        // pointer leads into the map: adding other keys leaves it valid, but setting the same key
        // again changes or destroys what it points to.
        return entry == entries_.end() ? nullptr : std::get_if<T>(&entry->second);
    }

    // A live view, not a copy, in the order of the keys rather than of insertion: "Backend" comes
    // before "Translator".
    const Entries& entries() const { return entries_; }

private:
    Entries entries_;
};

// Keys for the times and other figures of a compile.
inline constexpr char NYQCompileTimeStatisticsKeyFunctionName[] = "FunctionName";
// Keys match byte for byte, including case. A misspelled one makes find() return null rather than
// fail, so use these constants on both sides.
inline constexpr char NYQCompileTimeStatisticsKeyOptimization[] = "Optimization";
inline constexpr char NYQCompileTimeStatisticsKeyCachedFunction[] = "CachedFunction";
inline constexpr char NYQCompileTimeStatisticsKeyCompilerTotal[] = "CompilerTotal";
inline constexpr char NYQCompileTimeStatisticsKeyTranslator[] = "Translator";
inline constexpr char NYQCompileTimeStatisticsKeyDriverTotal[] = "DriverTotal";
inline constexpr char NYQCompileTimeStatisticsKeyBackend[] = "Backend";
inline constexpr char NYQCompileTimeStatisticsKeyNYQCompilerService[] = "NYQCompilerService";
inline constexpr char NYQCompileTimeStatisticsKeyPipelineTotal[] = "PipelineTotal";
inline constexpr char NYQCompileTimeStatisticsKeyPipelinesCompute[] = "PipelinesCompute";
inline constexpr char NYQCompileTimeStatisticsKeyPipelinesRender[] = "PipelinesRender";

// Keys for figures about a compiled function, such as its number of instructions.
inline constexpr char NYQPipelinePerformanceKeyCompilationTime[] = "CompilationTime";
inline constexpr char NYQPipelinePerformanceKeyTemporaryRegisterCount[] = "TemporaryRegisterCount";
inline constexpr char NYQPipelinePerformanceKeyInstructionCount[] = "InstructionCount";
inline constexpr char NYQPipelinePerformanceKeyUniformRegisterCount[] = "UniformRegisterCount";
inline constexpr char NYQPipelinePerformanceKeyALUCount[] = "ALUCount";
inline constexpr char NYQPipelinePerformanceKeyThreadgroupAtomicCount[] = "ThreadgroupAtomicCount";
inline constexpr char NYQPipelinePerformanceKeyThreadgroupLoadCount[] = "ThreadgroupLoadCount";
inline constexpr char NYQPipelinePerformanceKeyThreadgroupStoreCount[] = "ThreadgroupStoreCount";
inline constexpr char NYQPipelinePerformanceKeyDeviceAtomicCount[] = "DeviceAtomicCount";
inline constexpr char NYQPipelinePerformanceKeyDeviceLoadCount[] = "DeviceLoadCount";
inline constexpr char NYQPipelinePerformanceKeyDeviceStoreCount[] = "DeviceStoreCount";
inline constexpr char NYQPipelinePerformanceKeyBranchCount[] = "BranchCount";
inline constexpr char NYQPipelinePerformanceKeyTextureReadCount[] = "TextureReadCount";
inline constexpr char NYQPipelinePerformanceKeyTextureWriteCount[] = "TextureWriteCount";
inline constexpr char NYQPipelinePerformanceKeySpillsCount[] = "SpillsCount";
inline constexpr char NYQPipelinePerformanceKeyThreadInvariantSpillsCount[] = "ThreadInvariantSpillsCount";
inline constexpr char NYQPipelinePerformanceKeyWaitCount[] = "WaitCount";
inline constexpr char NYQPipelinePerformanceKeyThreadgroupMemory[] = "ThreadgroupMemory";
inline constexpr char NYQPipelinePerformanceKeyFP16InstructionCount[] = "FP16InstructionCount";
inline constexpr char NYQPipelinePerformanceKeyFP32InstructionCount[] = "FP32InstructionCount";
inline constexpr char NYQPipelinePerformanceKeyINT16InstructionCount[] = "INT16InstructionCount";
inline constexpr char NYQPipelinePerformanceKeyINT32InstructionCount[] = "INT32InstructionCount";
// A different string from "CompilationTime", so one object can hold both entries without either
// replacing the other.
inline constexpr char NYQPipelinePerformanceKeyCompileTimeStatistics[] = "CompileTimeStatistics";
inline constexpr char NYQPipelinePerformanceKeyVertexShader[] = "VertexShader";
inline constexpr char NYQPipelinePerformanceKeyFragmentShader[] = "FragmentShader";

}  // namespace nyxel
