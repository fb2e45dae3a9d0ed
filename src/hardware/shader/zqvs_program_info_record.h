// The record that an encoder writes into a profiling tool's ring buffer for each program that it runs.
#pragma once

#include "support/zqvs_bits.h"

namespace ZQV {

struct ProgramInfoRecord {
    static constexpr BitField<0, 8> kTag{};
    /// The encoder's identifier, while `second` is the draw's number. If a profiler only wants these records and no GPU
    /// samples, it is the other way round.
    static constexpr BitField<8, 24> kFirst{};
    /// Replaces the number of the draw if a program runs for the whole pass.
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
