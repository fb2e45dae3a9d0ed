// Turns functions into one object image. The code is filler that carries the request's hash, so that different
// requests give different programs, with a real instruction wherever the driver's linker patches one.
#pragma once

#include "platform/compiler_service/core/derived_metadata.h"

namespace nyxel::core {

/// The image of the program, which exports the callable functions. A library's program is its first function, compiled
/// as Stage::Callable, which then is among the callable ones as well.
Bytes buildImage(Program program, std::span<const Function* const> callable);

}  // namespace nyxel::core
