// Enables the driver's signposts in a scope, and records them.
#pragma once

#include "platform/system/event_source.h"
#include "platform/system/recorder.h"
#include "support/zqva_trace_event.h"

namespace ZQV {

class SignpostRecorder : public sys::Recorder {
public:
    SignpostRecorder() {
        zqvaSignpostInitialize();
        sys::postNotification(kSignpostEnablementNotification, 1);
        sys::waitUntilIdle();
    }
    ~SignpostRecorder() { sys::postNotification(kSignpostEnablementNotification, 0); }
};

}  // namespace ZQV
