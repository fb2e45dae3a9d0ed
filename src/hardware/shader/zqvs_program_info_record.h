// What a sampled encoder writes for each program that it runs, into a profiling tool's ring.
#pragma once

#include "support/zqvs_bits.h"

namespace ZQV {

struct ProgramInfoRecord {
    static constexpr BitField<0, 8> kTag{};
    /// The encoder's identifier, while `second` is the number of the draw or dispatch. A tool that does the shader
    /// sampling itself gets them the other way round.
    static constexpr BitField<8, 24> kFirst{};
    /// The number for a program that runs for the whole pass instead of one draw or dispatch.
    static constexpr uint32_t kWholePass = UINT32_MAX;

    enum class Tag : uint32_t {
        Vertex = 1,
        Fragment = 2,
        Kernel = 3,  ///< For dispatches and tile dispatches.
        Mesh = 7,
        Object = 8,
        Background = 'd',
        EndOfTile = 'e',
        FastClear = 'f',
    };

    uint32_t word;
    uint32_t second;
    GpuAddress codeStart;
    GpuAddress codeEnd;
};
static_assert(sizeof(ProgramInfoRecord) == 24);

}  // namespace ZQV
