// Gathers sparse requests into batches, and encodes the barriers that make changed mappings visible.
#include "blit/legacy/zqvs_blit_dispatch_context.h"
#include "device/zqvs_device.h"
#include "programs/variants/zqvs_compute_variant.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

// Keeps one open batch of sparse requests and turns it into a single compute launch. enqueue()
// copies a request into pooled memory, and either adds it to the open batch or dispatches that
// batch and opens another. The range tracker holds the page-table entries and counters that the
// open batch touches, so it is cleared whenever a batch is opened. Mapping changes become visible
// through barrier words, which setupSparseStateForCompute() or willEndPass() writes into the
// command stream.
constexpr uint32_t kBatchThreadgroupSide = 32;

GPUVirtualAddressRange pageEntriesOf(const ZQVSparseTextureConstInputs& inputs, GpuAddress table) {
    const auto [start, end] = get_sstt_gpu_va_region_offset(inputs);
    return {table + start, inputs.tileCount() != 0 && end > start ? end - start : 0};
}

}  // namespace

void SparseMapper::enqueue(Type type, const BlitComputeProgramVariant& program, ZQVSparseTextureConstInputs& inputs,
                           const ZQVSparseTextureConstInputs& target) {
    // The extra bytes leave room for the padding that aligning the record may take.
    DataBuffer& pool = commands_.context.pools.reserve(Pool::SparseRequests, sizeof inputs + alignof(GpuAddress) - 1);
    const Record record = pool.take<ZQVSparseTextureConstInputs>(sizeof inputs, alignof(GpuAddress));

    bool collidesWithItself = false;
    const bool follows = record.gpu == batch_.first.gpu + batch_.count * sizeof inputs;
    // The GPU program reads the records as an array, so a record joins only if it directly follows
    // the last one. claimRanges() comes last because it changes the tracker.
    if (!follows || !mayJoin(type, inputs) || !claimRanges(inputs, target)) {
        dispatchCoalescedSparseTextureShaderBatch();
        startSparseTextureCoalescedDispatch(type, program);
        batch_.first = record;
        batch_.heapQueue = inputs.auxiliaryAddress;
        inputs.tileTotalAddress = batch_.tileTotal.gpu;
        // The new batch holds no other claims, so a failed claim means that the move's source and
        // target entries overlap each other. The move is then dispatched alone, below.
        collidesWithItself = !claimRanges(inputs, target) && type == Type::Move;
    }
    *record.cpu = inputs;
    ++batch_.count;
    // The grid must cover the largest request on each axis: requests of 40x10 and 20x33 tiles give
    // 40x33 threads for each record.
    if (type == Type::AccessCounters) {
        batch_.extent = {std::max(batch_.extent.width, inputs.tileCountX),
                         std::max(batch_.extent.height, inputs.tileCountY)};
    } else if (type == Type::Map) {
        batch_.tileTotal->tileCount += inputs.tileCount();
    }
    if (collidesWithItself) {
        dispatchCoalescedSparseTextureShaderBatch();
    }
}

bool SparseMapper::mayJoin(Type type, const ZQVSparseTextureConstInputs& inputs) const {
    if (!batch_.program || batch_.type != type) {
        return false;
    }
    // Later levels of a mip tail add to the access counters that its first level writes, so they need another dispatch.
    // A dispatch that maps or unmaps pages can only use a single heap's queue of free pages.
    return type == Type::AccessCounters ? !inputs.isTailFollowUp
                                        : type == Type::Move || inputs.auxiliaryAddress == batch_.heapQueue;
}

bool SparseMapper::claimRanges(const ZQVSparseTextureConstInputs& inputs, const ZQVSparseTextureConstInputs& target) {
    SparseRangeTracker& ranges = *sparseRangeTracker_;
    if (!ranges.pageEntries.insert(pageEntriesOf(inputs, inputs.translationTableAddress))) {
        return false;
    }
    // For a move, `auxiliaryAddress` is the target's page table, whose entries go into the same
    // tree as the source's.
    if (batch_.type == Type::Move) {
        return ranges.pageEntries.insert(pageEntriesOf(target, inputs.auxiliaryAddress));
    }
    return batch_.type != Type::AccessCounters || inputs.auxiliaryAddress == 0 ||
           ranges.counters.insert({inputs.auxiliaryAddress, inputs.tileCount() * sizeof(uint32_t)});
}

void SparseMapper::startSparseTextureCoalescedDispatch(Type type, const BlitComputeProgramVariant& program) {
    ContextCommon& context = commands_.context;
    if (!sparseRangeTracker_) {
        sparseRangeTracker_ = context.device.blocks.sparseBlits.make<SparseRangeTracker>();
        ZQV_VERIFY(sparseRangeTracker_);
    }
    sparseRangeTracker_->counters.clear();
    sparseRangeTracker_->pageEntries.clear();

    batch_ = {&program, type};
    // Reading counters changes no mappings, so the word is written at once and nothing is left
    // pending. The extent stays empty for enqueue() to grow.
    if (type == Type::AccessCounters) {
        return commands_.writeStreamWord(CDM::BarrierWord::sparse(false));
    }
    sparseWordPending_ = true;
    batch_.extent = {kBatchThreadgroupSide, kBatchThreadgroupSide};
    batch_.countSlot = context.pools.allocate<uint32_t>(Pool::Arguments, sizeof(uint64_t), sizeof(uint64_t));
    if (type == Type::Map) {
        batch_.tileTotal =
            context.pools.allocate<SparseTileTotal>(Pool::ComputeState, sizeof(SparseTileTotal), sizeof(uint64_t));
        *batch_.tileTotal.cpu = {};
    }
}

void SparseMapper::dispatchCoalescedSparseTextureShaderBatch() {
    if (!batch_.program) {
        return;
    }
    // Taking the batch out leaves none open, so a second call returns at once.
    const Batch batch = std::exchange(batch_, {});
    if (batch.countSlot) {
        storeUnaligned(batch.countSlot.cpu, uint64_t{batch.count});
    }
    BlitKernelLaunch launch{
        .arguments = {.buffers = {batch.first.gpu, batch.countSlot.gpu}},
        .driver = {.origin = {0, 0, 1}, .threadgroupMemoryBytes = batch.program->static_threadgroup_memory_length}};
    // Each record gets one layer of the grid, so three map requests launch 32x32x3 threads in
    // three threadgroups.
    launch.setGrid({batch.extent.width, batch.extent.height, batch.count},
                   {kBatchThreadgroupSide, kBatchThreadgroupSide, 1});
    commands_.emitComputeProgramVariantArguments(*batch.program, launch);
    commands_.encodeBarrier();
    hasDispatched_ = true;
}

void SparseMapper::setupSparseStateForCompute(bool touchesSparseTexture) {
    if (std::exchange(sparseWordPending_, false)) {
        commands_.writeStreamWord(CDM::BarrierWord::sparse(true));
    }
    sparseStateActive_ |= touchesSparseTexture;
}

void SparseMapper::willEndPass() {
    // The batch goes first, so that the sparse word follows its dispatch in the stream.
    dispatchCoalescedSparseTextureShaderBatch();
    if (std::exchange(sparseStateActive_, false)) {
        commands_.writeStreamWord(CDM::BarrierWord::sparse(std::exchange(sparseWordPending_, false)));
    }
}

}  // namespace ZQV
