// The scissor table and the depth-bias table of one hardware pass, and the records with which draws select their
// entries. A table lies in one buffer: when its pool gets a new buffer, the entries move there.
#pragma once

#include "hardware/commands/zqvs_render_command.h"
#include "hardware/raster/zqvs_clip_records.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "submission/zqvs_data_buffer_allocator.h"

namespace ZQV {

class PassTables {
public:
    explicit PassTables(DataBufferAllocator& pools) : pools_(pools) {}

    /// Empties the scissor and the depth-bias table, and writes their addresses into `record`.
    void beginPass(ZQV3DCommandCommonRec& record);

    uint32_t scissorCount() const { return count<ScissorBits>(Pool::Scissor); }
    uint32_t depthBiasCount() const { return count<DepthBiasBits>(Pool::DepthBias); }
    /// Whether `more` further entries fit into the table. Its indices have 16 bits, and it cannot outgrow its buffer.
    bool canHoldScissors(uint32_t more) const { return canHold<ScissorBits>(Pool::Scissor, more); }
    bool canHoldDepthBiases(uint32_t more) const { return canHold<DepthBiasBits>(Pool::DepthBias, more); }

    // Reserving room. This fails if a table cannot hold more entries, or the command's resource list is full.

    [[nodiscard]] bool reserveScissorSpace(uint32_t entries) {
        return canHoldScissors(entries) &&
               (pools_[Pool::Scissor].fits(entries * sizeof(ScissorBits)) || moveScissorTable(entries));
    }
    [[nodiscard]] bool reserveDepthBiasSpace(uint32_t entries = 1) {
        return canHoldDepthBiases(entries) &&
               (pools_[Pool::DepthBias].fits(entries * sizeof(DepthBiasBits)) || moveDepthBiasTable(entries));
    }
    [[nodiscard]] bool reserveIndexRecord() {
        return pools_[Pool::TableIndices].fits(sizeof(TableIndexRecord)) || moveIndexRecords();
    }

    // Writing into reserved room. Appending to a table returns the index of the new entry.

    uint16_t appendScissor(const ScissorBits& entry) { return append(Pool::Scissor, entry); }
    uint16_t appendDepthBias(const DepthBiasBits& entry) { return append(Pool::DepthBias, entry); }
    /// Writes the record, and a pointer to it into the control stream.
    void emitIndexRecord(const TableIndexRecord& indices) {
        pools_[Pool::DrawStream].put(StateRecordPointer::make(pools_[Pool::TableIndices].put(indices), sizeof indices));
    }

    GpuAddress scissorAddress(uint32_t index) const { return record_->scissorTable + index * sizeof(ScissorBits); }
    /// Remembers `patch`, in which the address of a scissor entry must be corrected when the table moves.
    void trackScissorPatch(VRRPatchRecord& patch) { scissorPatches_.push_back(&patch); }

    /// Appends the table entries of `part`, and corrects the indices in the records of `part`. Room for the entries
    /// must be reserved.
    void join(PassTables& part);

private:
    template <class Entry>
    uint32_t count(Pool pool) const {
        return narrow<uint32_t>(static_cast<size_t>(pools_[pool].cursor - pools_[pool].base) / sizeof(Entry));
    }
    template <class Entry>
    bool canHold(Pool pool, uint32_t more) const {
        const DataBuffer& table = pools_[pool];
        const size_t bytes = static_cast<size_t>(table.cursor - table.base) + more * sizeof(Entry);
        return bytes <= kMaxTableEntries * sizeof(Entry) &&
               (table.fits(more * sizeof(Entry)) || bytes <= table.resource->length());
    }
    template <class Entry>
    uint16_t append(Pool pool, const Entry& entry) {
        const auto index = narrow<uint16_t>(count<Entry>(pool));
        pools_[pool].put(entry);
        return index;
    }

    bool moveScissorTable(uint32_t entries);
    bool moveDepthBiasTable(uint32_t entries);
    bool moveIndexRecords();
    GpuAddress baseAddress(Pool pool) const { return pools_[pool].gpuAddressOf(pools_[pool].base); }
    std::span<uint8_t> contents(Pool pool) const { return {pools_[pool].base, pools_[pool].cursor}; }

    DataBufferAllocator& pools_;
    ZQV3DCommandCommonRec* record_ = nullptr;
    std::vector<std::span<uint8_t>> earlierIndexRecords_;  ///< This pass's TableIndexRecords in earlier, full buffers.
    std::vector<VRRPatchRecord*> scissorPatches_;
};

}  // namespace ZQV
