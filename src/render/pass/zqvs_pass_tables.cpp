/*
 * Keeps the tables of a hardware pass usable when they move to a larger buffer or are joined with
 * those of another part. Draws select entries by index, so a move changes only the table addresses
 * in `record_` and the tracked scissor patches. A join shifts indices instead, and so must rewrite
 * the index records of the joined part.
 */
#include "render/pass/zqvs_pass_tables.h"

namespace ZQV {

void PassTables::beginPass(ZQV3DCommandCommonRec& record) {
    pools_.initialized(Pool::DepthBias);
    record_ = &record;
    record.scissorTable = baseAddress(Pool::Scissor);
    record.depthBiasTable = baseAddress(Pool::DepthBias);
    earlierIndexRecords_.clear();
    scissorPatches_.clear();
}

bool PassTables::moveScissorTable(uint32_t entries) {
    if (!pools_.tryReserve(Pool::Scissor, entries * sizeof(ScissorBits),
                           DataBufferAllocator::Growth::CopyCommandData)) {
        return false;
    }
    const GpuAddress oldTable = std::exchange(record_->scissorTable, baseAddress(Pool::Scissor));
    for (VRRPatchRecord* patch : scissorPatches_) {
        // Keeps the patch's offset in the table: if the table moves from 0x1000 to 0x5000, a
        // target of 0x1020 becomes 0x5020.
        patch->target += record_->scissorTable - oldTable;
    }
    return true;
}

bool PassTables::moveDepthBiasTable(uint32_t entries) {
    if (!pools_.tryReserve(Pool::DepthBias, entries * sizeof(DepthBiasBits),
                           DataBufferAllocator::Growth::CopyCommandData)) {
        return false;
    }
    record_->depthBiasTable = baseAddress(Pool::DepthBias);
    return true;
}

bool PassTables::moveIndexRecords() {
    // Must be taken before reserving, which can replace the buffer. These records are not copied,
    // as the control stream already points to them, but join() must still find them.
    const std::span<uint8_t> records = contents(Pool::TableIndices);
    if (!pools_.tryReserve(Pool::TableIndices, sizeof(TableIndexRecord))) {
        return false;
    }
    earlierIndexRecords_.push_back(records);
    return true;
}

void PassTables::join(PassTables& part) {
    // Both counts must be read before the entries are appended. With 3 scissors here, index 0 of
    // `part` becomes 3.
    const uint32_t scissorBase = scissorCount();
    const uint32_t depthBiasBase = depthBiasCount();
    for (const Pool pool : {Pool::Scissor, Pool::DepthBias}) {
        const std::span<uint8_t> entries = part.contents(pool);
        std::ranges::copy(entries, pools_[pool].take(entries.size()).cpu);
    }

    const auto rebase = [&](std::span<uint8_t> records) {
        for (size_t offset = 0; offset < records.size(); offset += sizeof(TableIndexRecord)) {
            auto indices = loadUnaligned<TableIndexRecord>(&records[offset]);
            indices.scissor = narrow<uint16_t>(indices.scissor + scissorBase);
            indices.depthBias = narrow<uint16_t>(indices.depthBias + depthBiasBase);
            storeUnaligned(&records[offset], indices);
        }
    };
    std::ranges::for_each(part.earlierIndexRecords_, rebase);
    rebase(part.contents(Pool::TableIndices));

    for (VRRPatchRecord* patch : part.scissorPatches_) {
        patch->target += scissorAddress(scissorBase) - part.scissorAddress(0);
        // From now on the patch points into this table, so it must follow this table's later
        // moves.
        trackScissorPatch(*patch);
    }
}

}  // namespace ZQV
