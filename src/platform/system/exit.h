// The end of the process. Nothing needs to be taken down then, and not everything can be: other threads go on, a signal
// handler that calls exit() may have interrupted the very code that it would need, and a forked process has only copies
// of its parent's objects.
#pragma once

namespace nyxel::sys {

/// From now on exit() leaves all objects as they are, before it comes to any global that has been initialised by now.
/// Call it only a few times in a process: exit() frees what it has noted of many calls, and may have interrupted the
/// allocator.
void leaveObjectsAtExit();
/// Whether exit() has come to that. Another thread may be taking down a device at that moment, and cannot end it.
bool leavesObjects();

}  // namespace nyxel::sys
