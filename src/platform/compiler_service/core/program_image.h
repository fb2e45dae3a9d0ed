// Builds an object image from functions. The code is filler with the request's hash, so that different requests give
// different programs. Only instructions that the driver's linker patches are real.
#pragma once

#include "platform/compiler_service/core/derived_metadata.h"

namespace nyxel::core {

/// Builds the program's image, which exports the callable functions. For a library, `program` is its first function as
/// a Stage::Callable, which is also in `callable`.
Bytes buildImage(Program program, std::span<const Function* const> callable);

}  // namespace nyxel::core
