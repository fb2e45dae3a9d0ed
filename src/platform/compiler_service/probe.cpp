#include "platform/compiler_service/probe.h"

#include "platform/compiler_service/description.h"
#include "platform/system/fork.h"
#include "platform/system/log.h"
#include "platform/system/work_queue.h"

#include <condition_variable>

namespace nyxel {
namespace {

struct ProbeState {
    sys::ProcessLock<std::mutex> mutex;
    std::condition_variable changed;
    bool attached = false;
    std::vector<CompilerRequestRecord> requests;
    std::vector<CompilerProbe::Selector> holds;
    std::vector<CompilerProbe::Rule> rules;
    Ref<sys::WorkGroup> held;  ///< Blocks the requests that hold() selects, until release().
};

ProbeState& state() {
    return sys::onlyOne<ProbeState>();
}

bool selects(const CompilerProbe::Selector& selector, const CompilerRequestRecord& request) {
    return selector.token.value_or(request.token()) == request.token() &&
           selector.functionName.value_or(request.functionName) == request.functionName;
}

}  // namespace

ZQV::_ZQKStreamToken CompilerRequestRecord::token() const {
    return key.empty() ? ZQV::_ZQKStreamToken::End : std::bit_cast<ZQV::KeyStreamHeader>(key.front()).token;
}

CompilerProbe::CompilerProbe() {
    const std::lock_guard guard(state().mutex);
    if (std::exchange(state().attached, true)) {
        sys::crash("The compiler service already has a probe");
    }
}

CompilerProbe::~CompilerProbe() {
    release();
    const std::lock_guard guard(state().mutex);
    state().attached = false;
    state().requests.clear();
    state().rules.clear();
}

std::vector<CompilerRequestRecord> CompilerProbe::requests() const {
    const std::lock_guard guard(state().mutex);
    return state().requests;
}

size_t CompilerProbe::compileCount() const {
    return std::ranges::count_if(requests(), [](const CompilerRequestRecord& request) {
        return request.source == CompilerRequestRecord::Source::Compiled &&
               request.message != CompilerRequestRecord::Message::Reflection;
    });
}

void CompilerProbe::waitForRequests(size_t count) const {
    std::unique_lock<std::mutex> lock(state().mutex);
    state().changed.wait(lock, [&] { return state().requests.size() >= count; });
}

std::vector<CompilerRequestRecord> CompilerProbe::clearRequests() {
    const std::lock_guard guard(state().mutex);
    return std::exchange(state().requests, {});
}

void CompilerProbe::hold(Selector requests) {
    const std::lock_guard guard(state().mutex);
    if (state().holds.empty()) {
        state().held = makeRef<sys::WorkGroup>();
        state().held->enter();
    }
    state().holds.push_back(std::move(requests));
}

void CompilerProbe::release() {
    const std::lock_guard guard(state().mutex);
    if (!state().holds.empty()) {
        state().holds.clear();
        state().held->leave();
    }
}

void CompilerProbe::fail(NYQCompilerError error, std::string message, Selector requests) {
    addRule({.requests = std::move(requests), .error = error, .message = std::move(message)});
}

void CompilerProbe::replaceImage(NYQData image, Selector requests) {
    addRule({.requests = std::move(requests), .image = std::move(image)});
}

void CompilerProbe::replaceDescription(const std::string& json, Selector requests) {
    std::string message;
    auto bytes = description::parseJson(description::Function::GetFullyQualifiedName(), json, message);
    if (!bytes) {
        sys::crash("Malformed description: %s", message.c_str());
    }
    addRule({.requests = std::move(requests), .description = makeData(std::move(*bytes))});
}

void CompilerProbe::addRule(Rule rule) {
    const std::lock_guard guard(state().mutex);
    state().rules.insert(state().rules.begin(), std::move(rule));
}

void CompilerProbe::clearRules() {
    const std::lock_guard guard(state().mutex);
    state().rules.clear();
}

std::optional<CompilerProbe::Rule> CompilerProbe::intercept(const CompilerRequestRecord& request) {
    ProbeState& probe = state();
    std::unique_lock<std::mutex> lock(probe.mutex);
    if (!probe.attached) {
        return std::nullopt;
    }
    probe.requests.push_back(request);
    probe.changed.notify_all();

    const auto fits = [&](const Selector& selector) { return selects(selector, request); };
    if (std::ranges::any_of(probe.holds, fits)) {
        const Ref<sys::WorkGroup> held = probe.held;
        lock.unlock();
        held->wait();
        lock.lock();
    }
    const auto rule = std::ranges::find_if(probe.rules, fits, &Rule::requests);
    return rule == probe.rules.end() ? std::nullopt : std::optional(*rule);
}

}  // namespace nyxel
