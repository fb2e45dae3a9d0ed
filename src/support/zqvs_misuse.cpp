/*
 * Words the messages for calls that have no effect and passes them to sys::reportFailure. Nothing
 * is checked or stopped here; that is up to the caller.
 */
#include "support/zqvs_misuse.h"

#include "platform/system/log.h"

#include <cinttypes>

namespace ZQV {

void reportNullObject(const char* call, const char* role) {
    sys::reportFailure("%s with a null %s has no effect", call, role);
}

void reportOutside(const char* call, uint64_t first, uint64_t length, uint64_t count, const char* things) {
    // A length of 1 is reported as a single index, and any other length, 0 included, as a range
    // with its start.
    if (length == 1) {
        sys::reportFailure("%s at index %" PRIu64 " has no effect: there are %" PRIu64 " %s", call, first, count,
                           things);
    } else {
        sys::reportFailure("%s of %" PRIu64 " from index %" PRIu64 " has no effect: there are %" PRIu64 " %s", call,
                           length, first, count, things);
    }
}

void reportTooManyBytes(const char* call, uint64_t bytes, uint64_t limit) {
    sys::reportFailure("%s of %" PRIu64 " bytes has no effect: the limit is %" PRIu64, call, bytes, limit);
}

void reportWideNumber(const char* call) {
    // The limit is 2^32, the first number that 32 bits cannot hold. The number itself is not
    // passed in, so the message names only the limit.
    sys::reportFailure("%s with a number of 4294967296 or more has no effect", call);
}

void reportNoEffect(const char* call, const char* reason) {
    sys::reportFailure("%s has no effect: %s", call, reason);
}

}  // namespace ZQV
