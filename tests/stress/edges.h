// Numbers at the edges of what a call allows, where one that is cut or wraps would show.
#pragma once

#include "platform/system/callable.h"
#include "tests/support/dice.h"

#include <nyxel/types.h>

#include <source_location>

namespace nyxel::test {

/// The limit or some power of two, one less, or one more.
uint64_t edgeOf(Dice& dice, uint64_t limit);

inline bool isInside(NYQRange range, uint64_t count) {
    return range.location <= count && range.length <= count - range.location;
}

/// Makes a call that must be reported if, and only if, it is not allowed. No other thread may report anything.
void expectReportUnless(bool allowed, sys::FunctionRef<void()> call,
                        std::source_location where = std::source_location::current());

/// Makes a call that may be refused, or have something to do.
void callWithReports(sys::FunctionRef<void()> call);

}  // namespace nyxel::test
