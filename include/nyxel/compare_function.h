// The comparisons of depth tests, stencil tests and comparing samplers.
#pragma once

#include <cstdint>

namespace nyxel {

enum class NYQCompareFunction : uint32_t { Never, Less, Equal, LessEqual, Greater, NotEqual, GreaterEqual, Always };

}  // namespace nyxel
