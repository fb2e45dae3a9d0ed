/*
 * Counts the handler tasks that have returned, and lets a thread sleep until that count reaches a
 * number taken from submittedCalls().
 */
#include "platform/travik/commands/command_queue.h"

namespace nyxel {

constinit thread_local bool TravikCallingHandlers::onThisThread_ = false;

void TravikNyxelCommandQueue::haveCalledHandlers() {
    ++returnedCalls_;
    returnedCalls_.notify_all();
}

void TravikNyxelCommandQueue::waitForCalls(uint64_t calls) const {
    for (uint64_t returned = returnedCalls_; returned < calls; returned = returnedCalls_) {
        returnedCalls_.wait(returned);
    }
}

}  // namespace nyxel
