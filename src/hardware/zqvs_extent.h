// The interface's sizes as the GPU's records hold them.
#pragma once

#include "support/zqvs_base.h"

#include <nyxel/types.h>

#include <array>

namespace ZQV {

constexpr std::array<uint32_t, 3> toExtent(NYQSize size) {
    return {static_cast<uint32_t>(size.width), static_cast<uint32_t>(size.height), static_cast<uint32_t>(size.depth)};
}

}  // namespace ZQV
