// Lets exit() leave the driver's objects undestroyed. Destroying them could hang or crash, as other threads still run,
// and as a signal handler or a forked process may have called exit().
#pragma once

namespace nyxel::sys {

/// Keeps exit() from destroying reference-counted objects, except those held by globals initialised after this call.
void leaveObjectsAtExit();

}  // namespace nyxel::sys
