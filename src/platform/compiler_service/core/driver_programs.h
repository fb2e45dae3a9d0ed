// The descriptions of the driver's own programs.
#pragma once

#include "platform/compiler_service/core/key_reader.h"
#include "platform/compiler_service/description.h"

namespace nyxel::core {

/// A FlatBuffer that describes the program, without its code. Empty if `key` is for an application's function.
std::optional<description::Bytes> driverProgramDescription(const Key& key);

/// Returns the JSON description of a function that reads or writes a render target as `state` says.
std::string framebufferFunctionSource(const ZQV::_ZQKStatelessPSODynamicLibraryStateVAV& state);

}  // namespace nyxel::core
