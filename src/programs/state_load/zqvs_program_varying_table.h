// Tables in GPU memory that say which vertex outputs a fragment program reads, for each choice of the provoking vertex.
#pragma once

#include "hardware/raster/zqvs_varying_entries.h"
#include "programs/state_load/zqvs_program_block.h"

#include <memory>

namespace ZQV {

class ZQKDeserializedReply;

class ProgramVaryingTable {
public:
    ProgramVaryingTable(HeapSet& heaps, const ZQKDeserializedReply& reply, bool supportIndirectCommandBuffers);
    /// A blit program needs the tables for only one choice of the provoking vertex.
    static std::unique_ptr<ProgramVaryingTable> forBlit(HeapSet& heaps, const ZQKDeserializedReply& reply);

    std::unique_ptr<ProgramVaryingTable> clone() const;
    /// Adapts the table to a vertex program with outputs at these locations. No command may use the table yet.
    void patch(const VaryingLocations& locations);

    uint32_t firstCount() const { return first_.count(); }
    uint32_t secondCount() const { return second_.count(); }
    /// `version` is the choice of the provoking vertex. Returns 0 if the program has no inputs.
    GpuAddress blockAddress(size_t version) const { return buffer_.address() + version * blockBytes(); }
    const ProgramBlock& buffer() const { return buffer_; }
    TravikNyxelResource* resource() const { return buffer_.resource(); }

private:
    ProgramVaryingTable(HeapSet& heaps, Heap& heap, VaryingList first, VaryingList second, size_t versions);
    ProgramVaryingTable(const ProgramVaryingTable&) = default;

    size_t blockBytes() const { return first_.byteSize() + second_.byteSize(); }
    void fillVITBuffer();

    VaryingList first_;
    VaryingList second_;
    size_t versions_;
    ProgramBlock buffer_;
};

}  // namespace ZQV
