/*
 * Gathers the reports of encoder misuse in plain functions, which the encoder templates call on
 * their unlikely paths; each reports and returns, changing no state.
 */
#include "platform/travik/commands/command_encoder.h"

namespace nyxel {

void TravikReportLateCall(const char* call) {
    sys::reportFailure("%s after endEncoding has no effect", call);
}

void TravikReportNullPipeline(const char* call) {
    sys::reportFailure("%s with a null pipeline has no effect; the error of the pipeline's creation tells more", call);
}

void TravikReportReleasedEncoder() {
    sys::reportFailure("A command encoder is released without endEncoding");
}

}  // namespace nyxel
