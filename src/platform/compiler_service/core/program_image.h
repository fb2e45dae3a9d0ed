// Builds an object image from functions. The code is filler with the request's hash, so that different requests give
// different programs. Only instructions that the driver's linker patches are real.
#pragma once

#include "platform/compiler_service/core/derived_metadata.h"

namespace nyxel::core {

/// Builds an image that exports the functions in `callable`. For a library, `program.function` is the first of them.
Bytes buildImage(Program program, std::span<const Function* const> callable);

}  // namespace nyxel::core
