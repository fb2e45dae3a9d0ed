/*
 * Turns the GPU's debug buffer into an error state for each encoder. The worst status is first
 * collected by encoder ID, then the status of a shared kernel command is handed to its unfinished
 * encoders, and finally the result is written to the infos.
 */
#include "submission/zqvs_encoder_status.h"

#include <unordered_map>

namespace ZQV {
namespace {

using StatusMap = std::unordered_map<uint64_t, uint32_t>;
using State = NYQCommandEncoderErrorState;

// Indexed by the two-bit status, so four entries cover every value.
constexpr State kStateOfStatus[] = {State::Pending, State::Affected, State::Affected, State::Faulted};

StatusMap readWorstStatuses(std::span<const uint8_t> buffer) {
    StatusMap statuses;
    if (buffer.size() < sizeof(DebugBufferHead)) {
        return statuses;
    }
    const uint64_t count = loadUnaligned<DebugBufferHead>(buffer.data()).entryCount;
    const auto entries = buffer.subspan(sizeof(DebugBufferHead));
    // Dividing avoids the overflow that multiplying `count` could cause. A buffer of 40 bytes has
    // 32 behind the head, so a count above 4 yields no statuses at all.
    if (count > entries.size() / sizeof(uint64_t)) {
        return statuses;
    }
    for (uint64_t index = 0; index < count; ++index) {
        const auto entry = loadUnaligned<uint64_t>(&entries[index * sizeof(uint64_t)]);
        uint32_t& status = statuses[EncoderStatusWord::kEncoderID.get(entry)];
        status = std::max(status, EncoderStatusWord::kStatus.get(entry));
    }
    return statuses;
}

/// If encoders share a kernel command, gives the command's status to those whose work the GPU has not finished.
void spreadOverJoinedEncoders(StatusMap& statuses, std::span<const ProgressMarker> markers) {
    std::optional<uint64_t> kernelEncoderID;
    std::optional<uint32_t> status;
    for (const ProgressMarker& record : markers) {
        if (*record.marker != 0) {
            continue;
        }
        // extract() removes the command's entry, so markers of one kernel command must be adjacent
        // to share its status. If encoders 7, 8 and 9 share command 7 with status 3 and only 7 has
        // finished, 8 and 9 become faulted and 7 completed.
        if (record.kernelEncoderID != kernelEncoderID) {
            kernelEncoderID = record.kernelEncoderID;
            const auto entry = statuses.extract(record.kernelEncoderID);
            status = entry ? std::optional(entry.mapped()) : std::nullopt;
        }
        if (status) {
            uint32_t& worst = statuses[record.encoderID];
            worst = std::max(worst, *status);
        }
    }
}

}  // namespace

void decodeEncoderStatus(std::span<const uint8_t> debugBuffer, std::span<const ProgressMarker> markers,
                         std::span<NYQCommandBufferEncoderInfo> infos) {
    StatusMap statuses = readWorstStatuses(debugBuffer);
    if (!statuses.empty()) {
        spreadOverJoinedEncoders(statuses, markers);
    }
    for (NYQCommandBufferEncoderInfo& info : infos) {
        if (info.errorState != State::Faulted) {
            const auto entry = statuses.find(info.uniqueID);
            // No entry means completed, whereas an entry with status 0 means pending.
            info.errorState = entry == statuses.end() ? State::Completed : kStateOfStatus[entry->second];
        }
    }
}

}  // namespace ZQV
