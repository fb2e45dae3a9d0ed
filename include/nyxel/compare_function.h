// The comparisons of depth tests, stencil tests and comparing samplers.
#pragma once

#include <cstdint>

#include <nyxel/macros_aside.inc>

namespace nyxel {

enum class NYQCompareFunction : uint32_t { Never, Less, Equal, LessEqual, Greater, NotEqual, GreaterEqual, Always };

}  // namespace nyxel

#include <nyxel/macros_back.inc>
