/*
 * Turns the fragment inputs listed in a deserialized reply into tables in GPU memory. Both
 * construction paths build two VaryingLists, size one buffer for them and let fillVITBuffer()
 * write the lists out, one block per version. patch() changes the lists and then writes them again
 * into the same buffer, whose size was fixed at construction.
 */
#include "programs/state_load/zqvs_program_varying_table.h"

#include "compiler/reply/zqvs_compiler_reply.h"
#include "hardware/zqvs_reply_metadata.h"

namespace ZQV {
namespace {

using metadata::orEmpty;

template <class Info>
std::vector<FragmentShaderIteration> iterationsOf(const Info* info) {
    std::vector<FragmentShaderIteration> iterations;
    for (const metadata::FragmentShaderIteration* iteration : metadata::items(orEmpty(info).iterations())) {
        iterations.push_back({static_cast<IterationKind>(iteration->kind()), iteration->source(),
                              iteration->component_count(), iteration->slot(), iteration->offset()});
    }
    return iterations;
}

template <class Info>
VaryingList userList(const Info* info, const ZQKDeserializedReply& reply) {
    return updateVaryingTable(iterationsOf(info), orEmpty(reply.linkerRoot().fragment_link()));
}

// Fills only versions[0]. forBlit() passes a version count of 1, so fillVITBuffer() doesn't get to
// the other entries.
template <class Info>
VaryingList blitList(const Info* info) {
    VaryingList list;
    list.versions[0] = updateBlitVaryingTable(iterationsOf(info));
    return list;
}

}  // namespace

// Members are initialized in the order of their declarations. blockBytes() reads first_ and
// second_, so both must stay declared before buffer_.
ProgramVaryingTable::ProgramVaryingTable(HeapSet& heaps, Heap& heap, VaryingList first, VaryingList second,
                                         size_t versions)
    : first_(std::move(first)),
      second_(std::move(second)),
      versions_(versions),
      buffer_(heaps, heap, versions * blockBytes()) {
    fillVITBuffer();
}

ProgramVaryingTable::ProgramVaryingTable(HeapSet& heaps, const ZQKDeserializedReply& reply,
                                         bool supportIndirectCommandBuffers)
    : ProgramVaryingTable(heaps, heaps.codeFor(supportIndirectCommandBuffers),
                          userList(reply.programRoot().fragment(), reply),
                          userList(reply.loadShaderRoot().second_fragment(), reply), VaryingList::kVersions) {}

std::unique_ptr<ProgramVaryingTable> ProgramVaryingTable::forBlit(HeapSet& heaps, const ZQKDeserializedReply& reply) {
    // std::make_unique can't reach the private constructor.
    return std::unique_ptr<ProgramVaryingTable>(
        new ProgramVaryingTable(heaps, heaps.code, blitList(reply.programRoot().fragment()),
                                blitList(reply.loadShaderRoot().second_fragment()), 1));
}

std::unique_ptr<ProgramVaryingTable> ProgramVaryingTable::clone() const {
    return std::unique_ptr<ProgramVaryingTable>(new ProgramVaryingTable(*this));
}

void ProgramVaryingTable::patch(const VaryingLocations& locations) {
    first_.patch(locations);
    second_.patch(locations);
    fillVITBuffer();
}

void ProgramVaryingTable::fillVITBuffer() {
    uint8_t* out = buffer_.data();
    for (size_t version = 0; version < versions_; ++version) {
        // Within a block, second_ comes before first_. blockAddress() relies on each write()
        // advancing by byteSize(): with 16 bytes for second_ and 24 for first_, blocks start at 0,
        // 40 and so on.
        out = second_.versions[version].write(out);
        out = first_.versions[version].write(out);
    }
}

}  // namespace ZQV
