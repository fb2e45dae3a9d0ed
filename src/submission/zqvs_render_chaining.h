// At commit, consecutive render passes over the same attachments are marked as one chain, so that the GPU can go from
// one to the next without leaving its tiles.
#pragma once

#include <cstdint>
#include <span>

namespace ZQV {

void gtpContinuePreParse(std::span<uint8_t> kernelCommands);

}  // namespace ZQV
