// Decodes the primitive that a blit draws in a fast render command.
#pragma once

#include "hardware/commands/zqvs_render_command.h"
#include "tests/support/submission_printer.h"

namespace nyxel::test {

struct FastRenderPrimitive {
    ZQV::GpuAddress stateLoadProgram = 0;
    ZQV::GpuAddress stateStart = 0;                   ///< Where the draw's state begins, directly after the varyings.
    std::vector<std::array<uint32_t, 2>> vertices{};  ///< Positions in pixels.
    /// Each vertex's texture coordinates, with depth. Empty if the command has none.
    std::vector<std::array<float, 3>> coordinates{};
};

/// Empty for a command that only loads and stores its tiles.
std::optional<FastRenderPrimitive> decodeFastRender(const KernelCommand& command);

void printFastRenderCommand(const WordPrinter& printer, const KernelCommand& command);

}  // namespace nyxel::test
