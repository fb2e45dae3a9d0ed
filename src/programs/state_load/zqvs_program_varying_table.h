// A fragment program's varying tables in GPU memory. Each version of them has a block in the buffer, in which the
// second table comes before the first.
#pragma once

#include "hardware/raster/zqvs_varying_entries.h"
#include "programs/state_load/zqvs_program_block.h"

#include <memory>

namespace ZQV {

class ZQKDeserializedReply;

class ProgramVaryingTable {
public:
    /// A user program's tables, in all versions.
    ProgramVaryingTable(HeapSet& heaps, const ZQKDeserializedReply& reply, bool supportIndirectCommandBuffers);
    /// The tables of a blit program, which needs only one version of them.
    static std::unique_ptr<ProgramVaryingTable> forBlit(HeapSet& heaps, const ZQKDeserializedReply& reply);

    std::unique_ptr<ProgramVaryingTable> clone() const;
    /// Points the named inputs at the outputs of another vertex program. No command may use the table yet.
    void patch(const VaryingLocations& locations);

    uint32_t firstCount() const { return first_.count(); }
    uint32_t secondCount() const { return second_.count(); }
    /// The address of one version of the tables. 0 if they have no entries.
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
