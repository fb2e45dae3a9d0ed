// A fragment program's two varying tables in GPU memory. The buffer has a block with both tables for each choice of the
// provoking vertex. In a block, the second table comes before the first.
#pragma once

#include "hardware/raster/zqvs_varying_entries.h"
#include "programs/state_load/zqvs_program_block.h"

#include <memory>

namespace ZQV {

class ZQKDeserializedReply;

class ProgramVaryingTable {
public:
    /// The tables of an application's program, for each choice of the provoking vertex.
    ProgramVaryingTable(HeapSet& heaps, const ZQKDeserializedReply& reply, bool supportIndirectCommandBuffers);
    /// The tables of a blit program, which needs them for only one choice of the provoking vertex.
    static std::unique_ptr<ProgramVaryingTable> forBlit(HeapSet& heaps, const ZQKDeserializedReply& reply);

    std::unique_ptr<ProgramVaryingTable> clone() const;
    /// Points the named inputs at the outputs of another vertex program. No command may use the table yet.
    void patch(const VaryingLocations& locations);

    uint32_t firstCount() const { return first_.count(); }
    uint32_t secondCount() const { return second_.count(); }
    /// The address of the tables for one choice of the provoking vertex. 0 if they have no entries.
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
