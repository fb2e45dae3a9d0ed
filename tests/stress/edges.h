// Numbers at the edges of what a call allows, where one that is cut or wraps would show.
#pragma once

#include "platform/system/callable.h"
#include "tests/support/dice.h"

#include <source_location>

namespace nyxel::test {

/// The limit or some power of two, one less, or one more.
uint64_t edgeOf(Dice& dice, uint64_t limit);

/// Makes a call that must be reported if, and only if, it is not allowed. No other thread may report anything.
void expectReportUnless(bool allowed, sys::FunctionRef<void()> call,
                        std::source_location where = std::source_location::current());

}  // namespace nyxel::test
