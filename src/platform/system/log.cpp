/*
 * Turns log messages, signposts, analytics events and failures into entries in the current
 * Recorder's records, and prints some of them to standard error. Entries go through withRecords(),
 * which holds recordsMutex while it adds them, and Recorder's own methods take the same mutex to
 * read or switch records. Without a Recorder an entry is dropped, except that a failure goes to a
 * replaceable handler, which prints by default. Repeated warnings are limited by a separate count
 * for each text.
 */
#include "platform/system/log.h"

#include "platform/system/analytics.h"
#include "platform/system/fork.h"
#include "platform/system/lock.h"
#include "platform/system/recorder.h"

#include <locale.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>

namespace nyxel::sys {
namespace {

constexpr uint64_t kMostRepetitions = 10;

struct Printed {
    ProcessLock<UnfairLock> lock;
    std::map<std::string, uint64_t> timesOfWords;
};

/// Counts one more printing of the text, and returns the count. Texts that differ only in their digits share a count.
uint64_t countPrinted(std::string text) {
    // "Buffer 12 is late" and "Buffer 7 is late" both become "Buffer  is late", so they share one
    // count.
    std::erase_if(text, [](char each) { return each >= '0' && each <= '9'; });
    Printed& printed = onlyOne<Printed>();
    const std::lock_guard guard(printed.lock);
    // A new text starts at 0 in the map, so its first printing returns 1.
    return ++printed.timesOfWords[std::move(text)];
}

// Passes the message as an argument, not as the pattern, so a percent sign in it is printed as it
// is.
void printFailure(const std::string& message) {
    printSparingly("Nyxel failure: %s\n", message.c_str());
}

const locale_t plainLocale = newlocale(LC_ALL_MASK, "C", nullptr);

// Guards both the switch of `currentRecords` and the contents of the records. It is not recursive,
// so an action given to withRecords() must not log.
std::mutex recordsMutex;
std::atomic<Recorder::Records*> currentRecords{nullptr};
std::atomic<void (*)(const std::string&)> unrecordedFailureHandler{printFailure};

/// Calls `action` with the current Recorder's records, and returns the result. Returns false if there is no Recorder.
template <class Action>
bool withRecords(Action action) {
    // Spares the lock when nobody records. The pointer is not dereferenced here, so a relaxed load
    // is enough.
    if (!currentRecords.load(std::memory_order_relaxed)) {
        return false;
    }
    const std::lock_guard guard(recordsMutex);
    // Read again, as the Recorder may have gone since the first check. Its destructor needs the
    // mutex too, so the records stay alive during the action.
    Recorder::Records* records = currentRecords;
    return records && action(*records);
}

template <class Item>
bool record(std::vector<Item> Recorder::Records::* list, const Item& item) {
    return withRecords([&](Recorder::Records& records) {
        (records.*list).push_back(item);
        return true;
    });
}

std::string withoutAnnotations(std::string pattern) {
    for (size_t at = pattern.find("%{"); at != std::string::npos; at = pattern.find("%{", at + 1)) {
        // Keeps the percent sign and erases from the brace to its partner: "%{public}s" becomes
        // "%s".
        pattern.erase(at + 1, pattern.find('}', at) - at);
    }
    return pattern;
}

}  // namespace

std::string formatList(const char* pattern, va_list arguments) {
    // Changes the locale of the calling thread only, so other threads are not disturbed.
    const locale_t ofThread = uselocale(plainLocale);
    va_list copy;
    // The measuring pass uses up its argument list, so the second pass needs one of its own.
    va_copy(copy, arguments);
    const int length = std::vsnprintf(nullptr, 0, pattern, copy);
    va_end(copy);
    // A negative length means that formatting failed, and gives an empty text.
    std::string text(length > 0 ? length : 0, '\0');
    std::vsnprintf(text.data(), text.size() + 1, pattern, arguments);
    uselocale(ofThread);
    return text;
}

std::string format(const char* pattern, ...) {
    va_list arguments;
    va_start(arguments, pattern);
    std::string text = formatList(pattern, arguments);
    va_end(arguments);
    return text;
}

std::string hexBytes(std::span<const std::byte> bytes) {
    std::string text;
    for (const std::byte byte : bytes) {
        text += format(text.empty() ? "%02X" : " %02X", static_cast<unsigned>(byte));
    }
    return text;
}

void log(LogLevel level, std::string_view message) {
    withRecords([&](Recorder::Records& records) {
        records.messages[level].emplace_back(message);
        return true;
    });
}

void crash(const char* pattern, ...) {
    va_list arguments;
    va_start(arguments, pattern);
    const std::string message = formatList(pattern, arguments);
    va_end(arguments);
    std::fprintf(stderr, "%s\n", message.c_str());
    log(LogLevel::Fault, message);
    std::abort();
}

void printSparingly(const char* pattern, ...) {
    va_list arguments;
    va_start(arguments, pattern);
    const std::string text = formatList(pattern, arguments);
    va_end(arguments);
    log(LogLevel::Default, text);
    // The tenth printing carries the notice, and the eleventh prints nothing. The log above still
    // gets every one.
    if (const uint64_t times = countPrinted(text); times <= kMostRepetitions) {
        std::fprintf(stderr, "%s%s", text.c_str(),
                     times == kMostRepetitions ? "Nyxel: No more lines like that are printed\n" : "");
    }
}

void forgetWhatWasPrinted() {
    Printed& printed = onlyOne<Printed>();
    const std::lock_guard guard(printed.lock);
    printed.timesOfWords.clear();
}

void reportFailure(const char* pattern, ...) {
    va_list arguments;
    va_start(arguments, pattern);
    const std::string message = formatList(pattern, arguments);
    va_end(arguments);
    if (!record(&Recorder::Records::failures, message)) {
        // Runs after recordsMutex has been released, so the handler may itself log, as
        // printFailure() does.
        unrecordedFailureHandler.load()(message);
    }
}

void reportUnrecognizedSelector(const char* className, const char* selector) {
    reportFailure("%s: unrecognized selector %s", className, selector);
}

// The handler must not be null, since reportFailure() calls it unchecked.
void setUnrecordedFailureHandler(void (*handler)(const std::string&)) {
    unrecordedFailureHandler = handler;
}

bool signpostsEnabled(const SignpostLog&) {
    return currentRecords.load(std::memory_order_relaxed);
}

void emitSignpost(const SignpostLog& log, const char* name, const char* pattern, ...) {
    // Saves the formatting when nobody listens. record() checks again, as the Recorder may go in
    // between.
    if (!signpostsEnabled(log)) {
        return;
    }
    va_list arguments;
    va_start(arguments, pattern);
    std::string message = formatList(withoutAnnotations(pattern).c_str(), arguments);
    va_end(arguments);
    record(&Recorder::Records::signposts, SignpostEvent{log.category, name, pattern, std::move(message)});
}

void sendAnalyticsEvent(std::string_view name, const Dictionary& payload) {
    record(&Recorder::Records::analyticsEvents, AnalyticsEvent{std::string(name), payload});
}

Recorder::Recorder() {
    const std::lock_guard guard(recordsMutex);
    // Remembers the previous records, so that recorders nest.
    outer_ = currentRecords.exchange(&records_);
}

// Lets the next older Recorder collect again. Recorders must therefore be destroyed in the reverse
// order of their creation, or `currentRecords` would point to destroyed records.
Recorder::~Recorder() {
    const std::lock_guard guard(recordsMutex);
    currentRecords = outer_;
}

std::vector<std::string> Recorder::messages(LogLevel level) const {
    const std::lock_guard guard(recordsMutex);
    // Looks the level up without adding an empty list for it, which a const method could not do.
    const auto entry = records_.messages.find(level);
    return entry == records_.messages.end() ? std::vector<std::string>() : entry->second;
}

std::vector<SignpostEvent> Recorder::signposts(std::string_view name) const {
    const std::lock_guard guard(recordsMutex);
    std::vector<SignpostEvent> events = records_.signposts;
    std::erase_if(events, [&](const SignpostEvent& event) { return !name.empty() && event.name != name; });
    return events;
}

std::vector<AnalyticsEvent> Recorder::analyticsEvents() const {
    const std::lock_guard guard(recordsMutex);
    return records_.analyticsEvents;
}

std::vector<std::string> Recorder::failures() const {
    const std::lock_guard guard(recordsMutex);
    return records_.failures;
}

// Empties this Recorder only; an outer one keeps what it has collected.
void Recorder::clear() {
    const std::lock_guard guard(recordsMutex);
    records_ = {};
}

}  // namespace nyxel::sys
