// Lets tests read log messages, signposts, analytics events and failure reports.
#pragma once

#include "platform/system/log.h"
#include "platform/system/value.h"

#include <vector>

namespace nyxel::sys {

struct SignpostEvent {
    std::string category;
    std::string name;
    std::string pattern;  ///< As passed to emitSignpost().
    std::string message;
};

struct AnalyticsEvent {
    std::string name;
    Dictionary payload;
};

/// Collects all threads' log messages, signposts, analytics events and failure reports while it lives. If there are
/// several recorders, only the newest collects. Without a recorder, nothing is logged, and signposts are disabled.
class Recorder {
public:
    Recorder();
    ~Recorder();
    Recorder(const Recorder&) = delete;

    std::vector<std::string> messages(LogLevel level = LogLevel::Error) const;
    /// The events with this name, or all if it is empty.
    std::vector<SignpostEvent> signposts(std::string_view name = {}) const;
    std::vector<AnalyticsEvent> analyticsEvents() const;
    std::vector<std::string> failures() const;
    void clear();

    struct Records {
        std::map<LogLevel, std::vector<std::string>> messages{};
        std::vector<SignpostEvent> signposts{};
        std::vector<AnalyticsEvent> analyticsEvents{};
        std::vector<std::string> failures{};
    };

private:
    Records records_;
    Records* outer_;
};

/// Sets the handler for failures that are reported while no Recorder exists. By default, they are printed.
void setUnrecordedFailureHandler(void (*handler)(const std::string& message));

}  // namespace nyxel::sys
