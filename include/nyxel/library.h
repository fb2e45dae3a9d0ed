// Shader functions and libraries. For their source form see function-descriptions.md, installed in share/doc/nyxel.
#pragma once

#include <nyxel/data.h>
#include <nyxel/error.h>
#include <nyxel/ref.h>
#include <nyxel/relocation.h>

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace nyxel {

class NYQBinaryArchive;
class NYQDebugInstrumentationData;

inline constexpr char kNYQLibraryErrorDomain[] = "NYQLibraryErrorDomain";
enum class NYQLibraryError { CompileFailure = 1, InvalidData, FileNotFound, CannotWrite, FunctionNotFound };

enum class NYQFunctionType : uint32_t {
    Vertex = 1,
    Fragment = 2,
    Kernel = 3,
    Visible = 5,
    Intersection = 6,
    Mesh = 7,
    Object = 8,
};

/// The bits of NYQPipelineOptions, which say how a pipeline or a function is compiled and what is reported about it.
struct NYQPipelineOption {
    static constexpr NYQPipelineOptions kBindingInfo = 1 << 0;
    static constexpr NYQPipelineOptions kBufferTypeInfo = 1 << 1;
    static constexpr NYQPipelineOptions kFailOnBinaryArchiveMiss = 1 << 2;

    // Not for applications, but for tools and the Nyxel framework.
    static constexpr NYQPipelineOptions kReflectionNotWanted = 1 << 15;
    static constexpr NYQPipelineOptions kCompilerStatistics = 1 << 18;
    static constexpr NYQPipelineOptions kPostVertexDump = 1 << 19;
    static constexpr NYQPipelineOptions kDebugTraceBuffer = 1 << 21;
    static constexpr NYQPipelineOptions kCompilePerformanceStatistics = 1 << 22;
    static constexpr NYQPipelineOptions kDebugInstrumentation = 1 << 24;
    static constexpr NYQPipelineOptions kResourcePatching = uint64_t{1} << 30;
    static constexpr NYQPipelineOptions kResourceUsage = uint64_t{1} << 31;
    static constexpr NYQPipelineOptions kPostMeshDump = uint64_t{1} << 33;
    static constexpr NYQPipelineOptions kForceUncached = uint64_t{1} << 34;
    /// Every bit that asks for some kind of reflection.
    static constexpr NYQPipelineOptions kReflectionMask = 0x330003;
};

/// The bytes of each constant, by name.
using NYQFunctionConstantValues = std::map<std::string, std::vector<uint8_t>>;

struct NYQFunctionDescriptor {
    /// Only for visible and intersection functions: pipelines can link the result as a binary function.
    static constexpr uint64_t kCompileToBinary = 1 << 0;
    static constexpr uint64_t kFailOnBinaryArchiveMiss = 1 << 2;
    static constexpr uint64_t kPipelineIndependent = 1 << 3;

    std::string name{};
    uint64_t options = 0;
    NYQPipelineOptions pipelineOptions = 0;
    std::vector<Ref<NYQBinaryArchive>> binaryArchives{};
    std::string specializedName{};  ///< Empty: the function keeps its name.
    NYQFunctionConstantValues constantValues{};
};

class NYQFunction : public NYQRelocatable {
public:
    virtual const std::string& name() const = 0;
    virtual NYQFunctionType functionType() const = 0;

    // Not for applications, but for the Nyxel framework and the driver.

    /// Equal for functions that compile to equal code.
    virtual const NYQHash& bitCodeHash() const = 0;
    /// The programs that the driver has compiled from this function.
    virtual Ref<NYQObject> vendorPrivate() const = 0;
    virtual void setVendorPrivate(Ref<NYQObject> object) = 0;
    /// Not null once the function has been compiled on its own.
    virtual NYQData precompiledOutput() const = 0;
    virtual void setPrecompiledOutput(NYQData output) = 0;
    virtual Ref<NYQDebugInstrumentationData> debugInstrumentationData() const = 0;
    virtual void setDebugInstrumentationData(Ref<NYQDebugInstrumentationData> data) = 0;
};

class NYQLibrary : public NYQDeviceObject {
public:
    /// A new object at every call, or null when the library has no such function.
    virtual Ref<NYQFunction> newFunctionWithName(std::string_view name) = 0;
    /// The function, specialised for the descriptor's constants. It is also added to `destinationArchive`, if not null.
    virtual Ref<NYQFunction> newFunctionWithDescriptor(const NYQFunctionDescriptor& descriptor,
                                                       NYQBinaryArchive* destinationArchive, Ref<NYQError>* error) = 0;
    virtual std::vector<std::string> functionNames() const = 0;
    /// The name by which other libraries refer to a dynamic library that is made from this one. If it is empty, none
    /// can be made.
    virtual std::string installName() const = 0;
    /// The bytes that NYQDevice::newLibraryWithData() takes.
    virtual NYQData libraryData() const = 0;
};

/// A visible function that calls others, one after another.
struct NYQFunctionStitchingGraph {
    std::string functionName{};
    std::vector<std::string> nodes{};  ///< The names of the functions to call.

    bool operator==(const NYQFunctionStitchingGraph&) const = default;
};

struct NYQStitchedLibraryDescriptor {
    static constexpr uint64_t kFailOnBinaryArchiveMiss = 1 << 0;

    std::vector<NYQFunctionStitchingGraph> functionGraphs{};
    std::vector<Ref<NYQFunction>> functions{};
    std::vector<Ref<NYQBinaryArchive>> binaryArchives{};
    uint64_t options = 0;
};

/// Compiled functions that pipelines link against.
class NYQDynamicLibrary : public NYQRelocatable {
public:
    virtual const std::string& installName() const = 0;
    /// Replaces an existing file in one step, so that several programs can save and load the same file.
    virtual bool serializeToURL(const std::string& path, Ref<NYQError>* error) const = 0;

    // Not for applications, but for the Nyxel framework and the driver.
    virtual const NYQHash& libraryUUID() const = 0;
    virtual NYQData binaryData() const = 0;
    virtual uint64_t binaryUniqueId() const = 0;
    virtual Ref<NYQDebugInstrumentationData> debugInstrumentationData() const = 0;
    virtual void setDebugInstrumentationData(Ref<NYQDebugInstrumentationData> data) = 0;
};

struct NYQDynamicLibraryDescriptor {
    Ref<NYQLibrary> library{};
    std::string url{};  ///< The path of a serialized dynamic library. Used only if `library` is empty.
    NYQPipelineOptions options = 0;
};

/// The functions that one stage of a pipeline can call.
struct NYQLinkedFunctions {
    using Functions = std::vector<Ref<NYQFunction>>;

    Functions functions{};         ///< Functions to compile with the stage. They get handles.
    Functions privateFunctions{};  ///< Functions to compile with the stage. They get no handles.
    Functions binaryFunctions{};   ///< Functions that have been compiled already.
    std::map<std::string, Functions> groups{};

    // For debuggers and profilers. Each list is empty, or as long as the matching list of functions.
    std::vector<uint64_t> functionResourceIndices{};
    std::vector<uint64_t> privateFunctionResourceIndices{};
    std::vector<uint64_t> binaryFunctionResourceIndices{};
};

}  // namespace nyxel
