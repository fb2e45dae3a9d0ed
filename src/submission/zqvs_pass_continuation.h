// Marks render passes that continue the previous one on the same attachments, so that the pixels can stay on chip.
#pragma once

#include <cstdint>
#include <span>

namespace ZQV {

void gtpContinuePreParse(std::span<uint8_t> kernelCommands);

}  // namespace ZQV
