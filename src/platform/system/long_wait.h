// Reports waits that take long, so that the developer of a program that hangs learns what it waits for.
#pragma once

#include "platform/system/callable.h"

#include <string>

namespace nyxel::sys {

/// Create one for the duration of a wait.
class LongWait {
public:
    static constexpr char kForHandler[] =
        "waitUntilCompleted still waits for a handler or a deallocator to return. Either it takes long, or it needs a "
        "lock that the caller holds";

    /// `describe` returns a sentence on what waits for what, or an empty string if there is nothing to report. It is
    /// called once, on another thread, after 10 to 20 seconds. It must outlive the LongWait, and take no lock that is
    /// held while a LongWait is created or destroyed.
    explicit LongWait(FunctionRef<std::string()> describe);
    ~LongWait();
    LongWait(const LongWait&) = delete;

private:
    struct All;

    static void lookAtAll();

    const FunctionRef<std::string()> describe_;
    const size_t place_;
    LongWait* next_ = nullptr;
    LongWait** link_ = nullptr;
    int timesSeen_ = 0;
};

}  // namespace nyxel::sys
