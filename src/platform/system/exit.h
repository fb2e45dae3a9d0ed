// What happens to the driver's objects in exit(). They need not be destroyed, and that could hang or crash: other
// threads go on, a signal handler that calls exit() may have interrupted the driver, and a forked process has only
// copies of its parent's objects.
#pragma once

namespace nyxel::sys {

/// Makes exit() leave all objects as they are, but for those of globals that are initialised after this call.
void leaveObjectsAtExit();

}  // namespace nyxel::sys
