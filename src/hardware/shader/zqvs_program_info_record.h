// The record that an encoder writes into a profiling tool's ring buffer for each program that it runs.
#pragma once

#include "support/zqvs_bits.h"

namespace ZQV {

struct ProgramInfoRecord {
    static constexpr BitField<0, 8> kTag{};
    /// Usually, this field has the encoder's identifier, and `second` has the draw's number. The two are exchanged if a
    /// profiler wants only these records and no GPU samples.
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
