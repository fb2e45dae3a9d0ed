// Lets a test observe the requests to the compiler service, and change their outcome.
#pragma once

#include "hardware/shader/zqvs_key_stream.h"
#include "platform/compiler_service/backend.h"

#include <functional>
#include <map>
#include <optional>

namespace nyxel {

struct CompilerRequestRecord {
    enum class Message { Program, ProgramWithArchives, Function, Library, Reflection };
    enum class Source { Compiled, PipelineCache, BinaryArchive, Missed };

    /// The kind of program that was requested, or End if the request has no key.
    ZQV::_ZQKStreamToken token() const;

    Message message{};
    Source source = Source::Compiled;
    bool sync = false;
    std::vector<uint32_t> key;
    std::string functionName;
    NYQPipelineOptions options = 0;
    NYQHash functionId{};
    NYQData archiverId;
    bool useVIRNTInterfaces = false;
    double timeoutInSeconds = 0;
    std::map<std::string, size_t> functionGroups;  ///< The size of each group of visible functions, by its name.
};

/// Records the process's compile requests while it exists, and can change their results. Only one may exist at a time.
class CompilerProbe {
public:
    /// Selects all compile requests, those for one kind of program, or those for one function.
    struct Selector {
        Selector() = default;
        Selector(ZQV::_ZQKStreamToken token) : token(token) {}
        Selector(const char* functionName) : functionName(functionName) {}

        std::optional<ZQV::_ZQKStreamToken> token;
        std::optional<std::string> functionName;
    };

    CompilerProbe();
    /// Calls release(), so that no compile request stays blocked.
    ~CompilerProbe();
    CompilerProbe(const CompilerProbe&) = delete;

    /// All requests in order of arrival, including held ones.
    std::vector<CompilerRequestRecord> requests() const;
    /// Leaves out requests that a cache or an archive answered.
    size_t compileCount() const;
    void waitForRequests(size_t count) const;
    std::vector<CompilerRequestRecord> clearRequests();

    /// Holds back the replies to the selected requests until release(). Callers of synchronous requests wait for them.
    void hold(Selector requests = {});
    void release();

    // fail() and the replace functions also affect cached programs. If several calls select a request, the last counts.
    void fail(NYQCompilerError error, std::string message, Selector requests = {});
    void replaceImage(NYQData image, Selector requests = {});
    /// Compiles the function that `json` describes instead of the requested one. Crashes if `json` is invalid.
    void replaceDescription(const std::string& json, Selector requests);
    void clearRules();

    struct Rule {
        Selector requests;
        NYQCompilerError error = NYQCompilerError::NoError;
        std::string message{};
        NYQData image{};
        NYQData description{};
    };
    /// For the compiler service: blocks while the test holds the request, then returns the test's rule for it, if any.
    static std::optional<Rule> intercept(const CompilerRequestRecord& request);

private:
    void addRule(Rule rule);
};

}  // namespace nyxel
