// At commit, marks the render passes that continue the one before on the same attachments. The GPU then goes from one
// to the next without leaving its tiles.
#pragma once

#include <cstdint>
#include <span>

namespace ZQV {

void gtpContinuePreParse(std::span<uint8_t> kernelCommands);

}  // namespace ZQV
