// Follows a fast render command's control stream to the one primitive that a blit draws.
#pragma once

#include "hardware/commands/zqvs_render_command.h"
#include "tests/support/submission_printer.h"

namespace nyxel::test {

struct FastRenderPrimitive {
    ZQV::GpuAddress stateLoadProgram = 0;
    ZQV::GpuAddress stateStart = 0;                   ///< The varyings lie right in front of it.
    std::vector<std::array<uint32_t, 2>> vertices{};  ///< In pixels.
    /// Where each vertex samples the source: right, down and behind. None for a program that works out its own.
    std::vector<std::array<float, 3>> coordinates{};
};

/// Nothing for a command that only loads and stores its tiles.
std::optional<FastRenderPrimitive> decodeFastRender(const KernelCommand& command);

void printFastRenderCommand(const WordPrinter& printer, const KernelCommand& command);

}  // namespace nyxel::test
