// What a sampled encoder tells a profiling tool of each program that it runs, in a ring that the tool owns.
#pragma once

#include "support/zqvs_bits.h"

namespace ZQV {

struct ProgramInfoRecord {
    static constexpr BitField<0, 8> kTag{};
    /// The encoder's identifier, and `second` the invocation's number. The other way round for a tool that samples
    /// on its own.
    static constexpr BitField<8, 24> kFirst{};
    /// In place of an invocation's number.
    static constexpr uint32_t kWholePass = UINT32_MAX;

    enum class Tag : uint32_t {
        Vertex = 1,
        Fragment = 2,
        Kernel = 3,  ///< Of a dispatch or a tile dispatch.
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
