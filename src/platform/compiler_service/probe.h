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

    /// The kind of program, or End for a request without a key.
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
    std::map<std::string, size_t> functionGroups;  ///< The number of visible functions in each named group.
};

/// Acts on the requests of all compilers during its lifetime. Only one may exist at a time.
class CompilerProbe {
public:
    /// Which requests a rule is for: all, those of one kind of program, or those of one function.
    struct Selector {
        Selector() = default;
        Selector(ZQV::_ZQKStreamToken token) : token(token) {}
        Selector(const char* functionName) : functionName(functionName) {}

        std::optional<ZQV::_ZQKStreamToken> token;
        std::optional<std::string> functionName;
    };

    CompilerProbe();
    /// Releases held requests.
    ~CompilerProbe();
    CompilerProbe(const CompilerProbe&) = delete;

    /// All requests in order of arrival, including held ones.
    std::vector<CompilerRequestRecord> requests() const;
    /// The number of requests that the back end had to compile.
    size_t compileCount() const;
    void waitForRequests(size_t count) const;
    /// Forgets all requests and returns them.
    std::vector<CompilerRequestRecord> clearRequests();

    /// Holds back the replies to these requests until release(). Callers of synchronous requests wait until then.
    void hold(Selector requests = {});
    void release();

    // The following rules also apply to programs from caches and archives. If several match, the newest one counts.
    void fail(NYQCompilerError error, std::string message, Selector requests = {});
    /// `image` may be null.
    void replaceImage(NYQData image, Selector requests = {});
    /// Compiles this JSON description of a function instead. Ends the process if it is invalid.
    void replaceDescription(const std::string& json, Selector requests);
    void clearRules();

    struct Rule {
        Selector requests;
        NYQCompilerError error = NYQCompilerError::NoError;
        std::string message{};
        NYQData image{};
        NYQData description{};
    };
    /// Called by the compiler service: records the request, waits while it is held, and returns the rule for it.
    static std::optional<Rule> intercept(const CompilerRequestRecord& request);

private:
    void addRule(Rule rule);
};

}  // namespace nyxel
