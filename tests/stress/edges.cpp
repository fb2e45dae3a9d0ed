/*
 * Supplies numbers close to limits, where range checks are most easily off by one, and runs calls
 * under a recorder that collects the failures they report.
 */
#include "tests/stress/edges.h"

#include "platform/system/recorder.h"

#include <gmock/gmock.h>

namespace nyxel::test {

uint64_t edgeOf(Dice& dice, uint64_t limit) {
    // Half of the picks are meant to lie around `limit`, the rest around a power of two. A limit
    // of 100 gives 99, 100 or 101; a limit of 0 can wrap to the largest value.
    const uint64_t corner = dice.flip() ? limit : uint64_t{1} << dice.pick({8, 10, 16, 20, 31, 32, 32, 33, 40, 63});
    return corner - 1 + dice.below(3);
}

// `allowed` must match exactly: a forbidden call that reports nothing fails as well. `where` names
// the caller's line in the message.
void expectReportUnless(bool allowed, sys::FunctionRef<void()> call, std::source_location where) {
    const sys::Recorder recorder;
    call();
    EXPECT_EQ(recorder.failures().empty(), allowed)
        << where.file_name() << ':' << where.line() << ": " << testing::PrintToString(recorder.failures());
}

void callWithReports(sys::FunctionRef<void()> call) {
    // Collects the reports for the length of the call; they are dropped unread.
    const sys::Recorder recorder;
    call();
}

}  // namespace nyxel::test
