/*
 * Holds the process's one set of fault triggers and disarms them together.
 */
#include "platform/system/fault.h"

namespace nyxel::sys {

SystemFaults& systemFaults() {
    static SystemFaults faults;
    return faults;
}

// A trigger added to SystemFaults must be added here too, or it stays armed.
void disarmSystemFaults() {
    SystemFaults& faults = systemFaults();
    faults.hostAllocation.disarm();
    faults.workQueueCreation.disarm();
    faults.notificationStateRead.disarm();
}

}  // namespace nyxel::sys
