#include "platform/system/long_wait.h"

#include "platform/system/delayed_action.h"
#include "platform/system/fork.h"
#include "platform/system/log.h"
#include "platform/system/per_thread.h"

#include <vector>

namespace nyxel::sys {
namespace {

/// How often all waits are checked. A wait that two checks have found is reported.
constexpr std::chrono::seconds kLookInterval{10};

}  // namespace

/// The waits that have not ended. Each wait is in the list of the thread that began it, but may end on another thread.
struct LongWait::All : PerThread<LongWait*, ProcessLock<UnfairLock>> {
    DelayedAction look{kLookInterval, lookAtAll};
    /// A forked process forgets the waits that its parent had begun, since only the parent still waits.
    const InForkedProcess inForkedProcess{[] {
        onlyOne<All>().forEach([](LongWait*& first) {
            for (LongWait* wait = std::exchange(first, nullptr); wait; wait = std::exchange(wait->next_, nullptr)) {
                wait->link_ = nullptr;
            }
        });
    }};
};

LongWait::LongWait(FunctionRef<std::string()> describe) : describe_(describe), place_(All::ownIndex()) {
    All& all = onlyOne<All>();
    all.withOwn([this](LongWait*& first) {
        next_ = std::exchange(first, this);
        link_ = &first;
        if (next_) {
            next_->link_ = &next_;
        }
    });
    all.look.request();
}

LongWait::~LongWait() {
    onlyOne<All>().with(place_, [this](LongWait*) {
        if (link_) {
            *link_ = next_;
        }
        if (next_) {
            next_->link_ = link_;
        }
    });
}

void LongWait::lookAtAll() {
    All& all = onlyOne<All>();
    std::vector<std::string> descriptions;
    bool anyIsNew = false;
    all.forEach([&](LongWait* wait) {
        for (; wait; wait = wait->next_) {
            if (wait->timesSeen_ == 1) {
                descriptions.push_back(wait->describe_());
            }
            anyIsNew |= wait->timesSeen_ == 0;
            ++wait->timesSeen_;
        }
    });
    for (const std::string& description : descriptions) {
        if (!description.empty()) {
            printSparingly("Nyxel: %s\n", description.c_str());
        }
    }
    if (anyIsNew) {
        all.look.request();
    }
}

}  // namespace nyxel::sys
