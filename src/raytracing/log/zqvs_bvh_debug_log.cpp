/*
 * Prints the assertion that a kernel recorded in a log, followed by the log entries that match it.
 * bvhPrintDebugBufferContents is the way in: it stops early unless an assertion line is set, then
 * prints the assertion, the thread with its context words, and the entries. An entry's ID selects
 * a catalogue record, whose formatter turns the raw 64-bit value of each logged lane into text.
 * The log is only read.
 */
#include "raytracing/log/zqvs_bvh_debug_log.h"

#include "raytracing/log/zqvs_bvh_log_catalogue.h"
#include "support/zqvs_bits.h"
#include "support/zqvs_diagnostics.h"

#include <algorithm>

namespace ZQV {
namespace {

/// Log entries with this ID are not printed.
constexpr uint32_t kSilentLogID = 1;
/// The kernels keep two counters of a log's entries. If these differ, both may be too low, so the printer also searches
/// this many slots behind the larger count, as a margin.
constexpr uint64_t kUncountedSlots = 4;
constexpr size_t kMaxHeaderLength = 255;
constexpr int kLaneWidth = 23;
constexpr unsigned kLanesPerLine = 8;

void printAssertion(const BVHDebugLog& log, const char* label) {
    // A name that fills the whole array has no terminator, and then the search ends at the array's
    // end.
    const std::string file(log.assertFile.begin(), std::ranges::find(log.assertFile, '\0'));
    if (label) {
        logMessage("**** BVH ASSERTION FAILED FOR \"%s\" ON FILE %s LINE %d or %d *** \n", label, file.c_str(),
                   log.assertLine0, log.assertLine1);
    } else {
        logMessage("**** BVH ASSERTION FAILED ON FILE %s LINE %d or %d *** \n", file.c_str(), log.assertLine0,
                   log.assertLine1);
    }
}

void printAssertingThread(const BVHDebugLog& log) {
    const auto& group = log.assertThreadgroup;
    const auto& thread = log.assertThreadInThreadgroup;
    logMessage("Dispatch %d, TG {%d, %d, %d}, Thread In TG {%d, %d, %d}, Simd In TG %d\n", log.assertDispatch, group[0],
               group[1], group[2], thread[0], thread[1], thread[2], log.assertSimdInThreadgroup);
    int index = 0;
    for (const unsigned long long word : log.assertContext) {
        // The log does not say what type a word has, so it is shown in four ways. The float comes
        // from the low 32 bits: 0x3F800000 appears as 1065353216 and as 1.000000.
        logMessage("ctx %d: 0x%16llx, %llu, %lld, %f\n", index++, word, word, static_cast<long long>(word),
                   printableFloat(std::bit_cast<float>(static_cast<uint32_t>(word))));
    }
}

size_t slotsToExamine(const BVHDebugLog& log) {
    const uint64_t claimed = std::max(log.entryCount, log.nontemporalCount);
    const uint64_t uncounted = log.entryCount == log.nontemporalCount ? 0 : kUncountedSlots;
    // Counts of 10 and 8 give 14 slots, while 10 and 10 give 10. The cap keeps the loop inside
    // `entries` whatever the counters say.
    return std::min<uint64_t>(claimed + uncounted, BVHDebugLog::kSlotCount);
}

std::string entryText(const BVHDebugLogEntry& entry, size_t slot, const DebugLogEntryMetadata& metadata) {
    std::string text = sys::format("%s, logID 0x%08x, logSlot %d, Dispatch[%u], TG[%u,%u,%u], Wave%u, Mask%#010x\n",
                                   metadata.label, entry.logID, narrow<int>(slot), entry.dispatch, entry.threadgroup[0],
                                   entry.threadgroup[1], entry.threadgroup[2], entry.wave, entry.mask)
                           .substr(0, kMaxHeaderLength);
    for (unsigned lane = 0; lane < BVHDebugLogEntry::kLaneCount; ++lane) {
        // Lanes outside the mask print as blanks, so that columns keep their places: mask 0x5
        // fills columns 0 and 2. The width is a minimum, and longer text shifts the rest of its
        // line.
        const std::string value = testBit(entry.mask, lane) ? metadata.formatter(entry.values[lane]) : "";
        text += sys::format("%*s; ", kLaneWidth, value.c_str());
        if ((lane + 1) % kLanesPerLine == 0) {
            text += '\n';
        }
    }
    // The last lane has already ended its line, so this leaves a blank line between entries.
    return text + '\n';
}

void printEntriesOfAssertingThreadgroup(const BVHDebugLog& log) {
    logMessage("*** Debug Log ***\n");
    logMessage("%d entries (%d nontemporal)\n", log.entryCount, log.nontemporalCount);
    int unlabeled = 0;
    for (size_t slot = 0, end = slotsToExamine(log); slot < end; ++slot) {
        const BVHDebugLogEntry& entry = log.entries[slot];
        // The margin can contain slots that were not written. If they still hold zeros, they can
        // pass only for an assertion in dispatch 0, and then print as UNINITIALIZED without
        // values.
        if (entry.dispatch != log.assertDispatch || entry.threadgroup[0] != log.assertThreadgroup[0] ||
            entry.logID == kSilentLogID) {
            continue;
        }
        if (const DebugLogEntryMetadata* metadata = findDebugLogEntryMetadata(entry.logID)) {
            logMessage("%s", entryText(entry, slot, *metadata).c_str());
        } else {
            ++unlabeled;
        }
    }
    if (unlabeled != 0) {
        logMessage("**** %d UNLABELED LOG MESSAGES SKIPPED \n", unlabeled);
    }
}

}  // namespace

void bvhPrintDebugBufferContents(const BVHDebugLog* log, const char* label) {
    if (!log) {
        logMessage("*** BVH Build Debug Log == nil ***\n");
        return;
    }
    // One line number that is set is enough to count as a failure.
    if (log->assertLine0 == BVHDebugLog::kNoLine && log->assertLine1 == BVHDebugLog::kNoLine) {
        return;
    }
    printAssertion(*log, label);
    printAssertingThread(*log);
    printEntriesOfAssertingThreadgroup(*log);
    printAssertion(*log, nullptr);
}

}  // namespace ZQV
