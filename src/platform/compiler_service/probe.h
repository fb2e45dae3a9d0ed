// Lets a test see the requests that reach the compiler service, and decide what becomes of them.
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

    /// The first word's token; End for a request without a key.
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
    std::map<std::string, size_t> functionGroups;  ///< How many functions each has.
};

/// Acts on the requests of all compilers while it lives. There is at most one.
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
    /// Releases what is held.
    ~CompilerProbe();
    CompilerProbe(const CompilerProbe&) = delete;

    /// In order of arrival; a request that is held is already there.
    std::vector<CompilerRequestRecord> requests() const;
    /// How many of them the back end had to compile.
    size_t compileCount() const;
    void waitForRequests(size_t count) const;
    /// Returns those that it forgets.
    std::vector<CompilerRequestRecord> clearRequests();

    /// Keeps replies back, and with them the callers of synchronous requests, until release().
    void hold(Selector requests = {});
    void release();

    // These rules also apply to what a cache or an archive holds. The newest one that fits a request wins.
    void fail(NYQCompilerError error, std::string message, Selector requests = {});
    /// The image may be null.
    void replaceImage(NYQData image, Selector requests = {});
    /// Compiles this JSON description of one function instead. A malformed one ends the process.
    void replaceDescription(const std::string& json, Selector requests);
    void clearRules();

    struct Rule {
        Selector requests;
        NYQCompilerError error = NYQCompilerError::NoError;
        std::string message{};
        NYQData image{};
        NYQData description{};
    };
    /// For the service: records the request, waits while it is held, and returns the rule for it.
    static std::optional<Rule> intercept(const CompilerRequestRecord& request);

private:
    void addRule(Rule rule);
};

}  // namespace nyxel
