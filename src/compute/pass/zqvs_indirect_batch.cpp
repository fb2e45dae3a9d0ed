/*
 * Splices the side control streams into the pass. Opening a batch writes a jump without a target
 * into the compute stream, and closing the batch fills that target in. The GPU then runs the patch
 * stream if one was opened, next the range stream, and returns behind the jump.
 */
#include "compute/pass/zqvs_indirect_batch.h"

namespace ZQV {

void ComputeIndirectExecutionContextGen4::openRangeStream() {
    if (isOpen()) {
        return;
    }
    DataBuffer& stream =
        zqvaReserveCDMTokenSpace(Pool::ComputeStream, pools_, CDM::kJumpWithCpuTargetBytes, {.withCpuPointer = true});
    placeholder_ = stream.words();
    stream.advanceTo(CDM::writeJumpWithCpuTarget(placeholder_, 0, nullptr));
    // Taken after the jump is written: a return to the jump itself would run the side streams
    // again.
    returnPoint_ = positionOf(Pool::ComputeStream);
    rangeEntry_ = positionOf(Pool::IndirectRangeStream);
}

void ComputeIndirectExecutionContextGen4::openPatchStream() {
    if (!patchEntry_) {
        patchEntry_ = positionOf(Pool::IndirectPatchStream);
    }
}

void ComputeIndirectExecutionContextGen4::closeSideStream(Pool pool, uint32_t barrier, PoolRecord<> next) {
    DataBuffer& stream =
        zqvaReserveCDMTokenSpace(pool, pools_, sizeof barrier + CDM::kJumpWithCpuTargetBytes, {.withCpuPointer = true});
    stream.put(barrier);
    stream.advanceTo(CDM::writeJumpWithCpuTarget(stream.words(), next.gpu, next.cpu));
}

[[gnu::noinline]] void ComputeIndirectExecutionContextGen4::patchCDMControlStreamAndReset() {
    const PoolRecord<> entry = patchEntry_ ? patchEntry_ : rangeEntry_;
    CDM::writeJumpWithCpuTarget(placeholder_, entry.gpu, entry.cpu);
    if (patchEntry_) {
        closeSideStream(Pool::IndirectPatchStream, CDM::BarrierWord::kPlain, rangeEntry_);
    }
    closeSideStream(Pool::IndirectRangeStream, CDM::BarrierWord::kAfterCommandListWrites, returnPoint_);
    // Clearing rangeEntry_ makes isOpen() false, so the next openRangeStream() writes a new jump.
    rangeEntry_ = patchEntry_ = {};
    executionCount_ = 0;
}

}  // namespace ZQV
