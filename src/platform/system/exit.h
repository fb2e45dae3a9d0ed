// The end of the process. Nothing needs to be taken down then, and not everything can be: other threads go on, a signal
// handler that calls exit() may have interrupted the very code that it would need, and a forked process has only copies
// of its parent's objects.
#pragma once

namespace nyxel::sys {

/// From now on exit() leaves all objects as they are, before it comes to any global that has been initialised by now.
void leaveObjectsAtExit();

}  // namespace nyxel::sys
