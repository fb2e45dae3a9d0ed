// A program that hangs says nothing itself. So it is told what waits, and for what, if that takes long.
#pragma once

#include "platform/system/callable.h"

#include <string>

namespace nyxel::sys {

/// Lives for as long as something waits.
class LongWait {
public:
    static constexpr char kForHandler[] =
        "waitUntilCompleted still waits for a handler or a deallocator to return. Either it takes long, or it needs a "
        "lock that the caller holds";

    /// `describe` says what waits for what, or nothing. It must outlive this, and is called on another thread, once,
    /// after 10 to 20 seconds. It must not take a lock under which anybody begins or ends such a wait.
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
