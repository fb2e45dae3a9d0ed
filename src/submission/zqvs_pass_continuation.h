// Marks render passes that continue the one before on the same attachments, so that the GPU keeps its tiles.
#pragma once

#include <cstdint>
#include <span>

namespace ZQV {

void gtpContinuePreParse(std::span<uint8_t> kernelCommands);

}  // namespace ZQV
