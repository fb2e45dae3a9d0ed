// The descriptions of the driver's own programs.
#pragma once

#include "platform/compiler_service/core/key_reader.h"
#include "platform/compiler_service/description.h"

namespace nyxel::core {

/// A Function in binary form, or nothing for the key of an application's function.
std::optional<description::Bytes> driverProgramDescription(const Key& key);

/// The JSON description of the framebuffer function for this state, the only function of its library.
std::string framebufferFunctionSource(const ZQV::_ZQKStatelessPSODynamicLibraryStateVAV& state);

}  // namespace nyxel::core
