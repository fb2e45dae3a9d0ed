// Sends events to the operating system's analytics service.
#pragma once

#include "platform/system/value.h"

namespace nyxel::sys {

void sendAnalyticsEvent(std::string_view name, const Dictionary& payload);

}  // namespace nyxel::sys
