/*
 * Decodes the command streams that reach the kernel interface and fails the test when they name
 * memory that is not resident, share context-switch areas or differ from what was bound. An
 * observer passes each submission to `checkSubmission`, which runs a `SegmentCheck` on its
 * segments. `commitExpecting` publishes a thread-local `Commit`, in which the observer ticks off
 * marked work and resource IDs while the commit runs. Afterwards it checks order, replays blits
 * and reports what is left. An observer must therefore be registered before the commit and run on
 * the committing thread.
 */
#include "tests/stress/submission_check.h"

#include "hardware/commands/zqvs_compute_command.h"
#include "hardware/commands/zqvs_context_switch.h"
#include "hardware/commands/zqvs_render_command.h"
#include "hardware/indirect/zqvs_indirect_render_state.h"
#include "platform/kernex/kernel.h"
#include "platform/travik/control.h"
#include "tests/support/blit_accesses.h"
#include "tests/support/blit_player.h"
#include "tests/support/builder_decoder.h"
#include "tests/support/compute_stream_decoder.h"
#include "tests/support/fast_render_decoder.h"
#include "tests/support/render_stream_walker.h"
#include "tests/support/state_load_decoder.h"

#include <nyxel/texture.h>

#include <gtest/gtest.h>

namespace nyxel::test {
namespace {

using namespace ZQV;

// Lives on the stack of `commitExpecting`. `expected` belongs to the caller and is changed through
// this reference: marks are counted and resource IDs erased. `device`, `decoder` and `submissions`
// are filled in only when the observer has an `OrderCheck`.
struct Commit {
    Expectations& expected;
    bool decoded = false;
    bool skipped = false;
    ZQVDeviceBase* device = nullptr;  ///< If it is known to whom the order of the work matters.
    BlitDecoder* decoder = nullptr;
    std::deque<TravikSubmission> submissions{};
};
// Null outside `commitExpecting`. Submissions are then still checked for residency and switch
// areas, but not against expectations.
thread_local Commit* currentCommit = nullptr;

/// What tells whether the commands of one device wait for each other.
struct OrderCheck {
    explicit OrderCheck(ZQVDeviceBase& device) : device(device) {}

    ZQVDeviceBase& device;
    CompilerProbe probe;
    // Built from `probe`, so it must be declared after it: members are constructed in this order
    // and destroyed in reverse.
    BlitDecoder decoder{device, probe};
};

/// Whether two registers hold an address of the kind that the kernel hands out, and not two small numbers.
bool looksLikeAddress(uint64_t value) {
    constexpr uint64_t kOrdinaryStart = bit(37);
    constexpr uint64_t kFastClearOf32Blocks = uint64_t{32} << 32 | bit(31);  // The header, and the count behind it.
    // The subtractions are unsigned, so a value below a start wraps to a huge number and fails
    // too. Bit 37 equals 32 << 32, so the registers 5 and 32 would look like an address just above
    // the start; the test of the lower half refuses them, since 5 is not above 65535. The fast
    // clear's lower half is 2^31, which passes that test, so it is excluded by name.
    return (value - kOrdinaryStart < 16 * GiB || value - kTravikApertureAlias < GiB) &&
           static_cast<uint32_t>(value) > UINT16_MAX && value != kFastClearOf32Blocks;
}

/// The builder's kernels share one description, so each also loads buffers that were bound for the ones before.
bool isBuilderKernel(const StateLoadTrace& trace) {
    // An address fills two registers, so a program that loads the whole description has at least
    // two for each of its buffers.
    return trace.uniforms.size() >= 2 * BuilderLaunch().buffers.size();
}

/// Addresses that the commands of one submission have named.
struct SeenAddresses {
    std::set<GpuAddress> buffers;  ///< Of all their programs.
    /// From the end of each area to its start. The GPU saves a command's state there, so each has its own.
    std::map<GpuAddress, GpuAddress> switchAreas;
};

// Checks one segment. `seen` is shared with the submission's other segments, while `traces_` is
// this segment's own. A failure throws, which ends the check of this segment.
class SegmentCheck {
public:
    /// `order` may be null.
    SegmentCheck(const KernelCommand& command, SeenAddresses& seen, const OrderCheck* order)
        : command_(command), seen_(seen), order_(order) {}

    void run() {
        if (std::ranges::count(command_.resources(), 0u, &TravikResourceListEntry::usage) != 0) {
            failDecoding("a resource is listed without a usage, so nothing waits for it");
        }
        switch (command_.head().kind) {
            case SegmentKind::Compute: return checkCompute();
            case SegmentKind::Render: return checkRender();
            case SegmentKind::FastRender: return checkFastRender();
            default: return;
        }
    }

private:
    void reach(GpuAddress address, const char* what) const {
        if (address != 0 && !command_.canReach(address)) {
            failDecoding("%s at 0x%lx is not resident", what, address);
        }
    }

    void own(GpuAddress switchArea, uint64_t size, const char* what) {
        if (switchArea == 0) {
            return;
        }
        reach(switchArea, what);
        const GpuAddress end = switchArea + size;
        // Stored areas do not overlap, so the first one that ends above the new start is the only
        // one to compare. With 0x1000 to 0x3000 stored, a new area from 0x2000 to 0x4000 finds it,
        // and its start lies below the new end: they overlap. One that starts at 0x3000 finds
        // nothing, as touching is allowed.
        const auto next = seen_.switchAreas.upper_bound(switchArea);
        if (next != seen_.switchAreas.end() && next->second < end) {
            failDecoding("%s at 0x%lx shares memory with another", what, switchArea);
        }
        seen_.switchAreas[end] = switchArea;
    }

    /// Follows a state-load program through all that it reads, to its shader. Its first registers are its buffers.
    const StateLoadTrace& follow(GpuAddress program) {
        // A program is traced and checked once in a segment; later calls, such as those from
        // `checkMarked`, get the stored trace. The returned reference stays valid because a map
        // does not move its entries.
        const auto [entry, isNew] = traces_.try_emplace(program);
        StateLoadTrace& trace = entry->second;
        if (isNew) {
            trace = traceStateLoad(command_.memoryFrom(program),
                                   {.readMemory = [&](uint64_t address) { return command_.read<uint32_t>(address); },
                                    .mayBeUnfinished = true});
            reach(trace.shaderAddress.value_or(0), "a shader");
            checkIfPrologue(trace);
            for (uint32_t index = 0; trace.uniforms.contains(index) && trace.uniforms.contains(index + 1); index += 2) {
                if (looksLikeAddress(trace.pointer(index))) {
                    // The insertion stands first so that the address is recorded for any kernel.
                    // Only one that was seen before, in a builder kernel, is excused from being
                    // resident; a new address there is still checked.
                    const bool mayBeLeftOver =
                        !seen_.buffers.insert(trace.pointer(index)).second && isBuilderKernel(trace);
                    if (!mayBeLeftOver && !command_.canReach(trace.pointer(index))) {
                        failDecoding("the buffer in register %u is not resident; %s", index,
                                     testing::PrintToString(trace).c_str());
                    }
                } else if (trace.pointer(index) != 0) {
                    // A pair that is neither zero nor an address marks the end of the buffers, and
                    // what follows is plain data. A zero pair is an unset buffer, and the search
                    // goes on.
                    break;
                }
            }
        }
        return trace;
    }

    /// A prologue names the tables that its pipeline's program loads from, and may go on to that program. Other tables
    /// come from a second prologue, so the loads are not followed.
    void checkIfPrologue(const StateLoadTrace& prologue) const {
        if (prologue.shaderAddress || !prologue.uniforms.empty()) {
            return;
        }
        for (const auto& [buffer, table] : prologue.abiBuffers) {
            reach(table, "a table of an indirect command");
        }
        if (prologue.branchTarget != 0) {
            const StateLoadTrace program =
                traceStateLoad(command_.memoryFrom(prologue.branchTarget),
                               {.abiBuffers = {{2, 0}, {4, 0}, {6, 0}, {8, 0}, {12, 0}, {14, 0}, {16, 0}}});
            reach(program.shaderAddress.value_or(0), "an indirect command's shader");
        }
    }

    void compare(const StateLoadTrace& trace, std::span<const ExpectedBuffer> buffers, uint32_t mark) const {
        for (uint32_t index = 0; index < buffers.size(); ++index) {
            const GpuAddress address = buffers[index].address;
            const uint32_t firstWord = buffers[index].firstWord;
            // Buffer 1 is in registers 2 and 3, and so on. It can be identified by its address, by
            // the first word it holds, or both; a zero in either expectation turns that comparison
            // off.
            const uint64_t found = trace.pointer(2 * index);
            if ((address != 0 && found != address) || (firstWord != 0 && command_.read<uint32_t>(found) != firstWord)) {
                failDecoding("buffer %u of the work marked 0x%x is at 0x%lx, and not what was bound (0x%lx, 0x%x)",
                             index, mark, found, address, firstWord);
            }
        }
    }

    void checkMarked(uint32_t mark, GpuAddress program, const RenderStreamState* state = nullptr) {
        if (!currentCommit || mark >> 24 != ExpectedWork::kFirstMark >> 24) {
            // Grid widths and vertex starts of ordinary work arrive here too. Only the top byte
            // tells a marked one, so work that is not marked must keep clear of that range.
            return;
        }
        const auto found = currentCommit->expected.work.find(mark);
        if (found == currentCommit->expected.work.end()) {
            failDecoding("the work marked 0x%x belongs to another commit", mark);
        }
        ExpectedWork& work = found->second;
        ++work.timesSeen;
        compare(follow(program), work.buffers, mark);
        if (!work.fragmentBuffers.empty()) {
            // Compute passes no `state`, so only the work of a draw may expect fragment buffers.
            compare(follow(state->fragmentProgram()), work.fragmentBuffers, mark);
        }
        for (const uint32_t resourceID : work.resourceIDs) {
            if (!command_.isResident(resourceID)) {
                failDecoding("resource %u of the work marked 0x%x is not resident", resourceID, mark);
            }
        }
    }

    void checkCompute() {
        const auto record = command_.record<ZQVComputeCommandRec>();
        own(record.contextSwitchArea, switchSizes_.compute, "the context-switch area");
        for (const GpuAddress slot : record.contextSwitchSlots) {
            reach(slot, "a context-switch slot");
        }

        reach(record.samplerHeap, "the sampler heap");
        reach(record.indirectExecutionAddress, "the indirect execution");
        reach(record.rayTracing.intersectionTable, "the intersection table");

        std::optional<BlitAccesses> blits;
        MemoryOrder order;
        for (const ComputeStep& step : decodeComputeStream(command_)) {
            if (step.kind == ComputeStep::Kind::Barrier && step.words[0] != CDM::BarrierWord::kEmpty) {
                order.barrier();
            }
            if (step.isLaunch()) {
                follow(step.launch.stateLoadProgram);
                // The width of the grid doubles as the mark. The program was followed above in any
                // case, so unmarked launches have their buffers checked as well.
                checkMarked(step.launch.threadsPerGrid[0], step.launch.stateLoadProgram);
                if (order_) {
                    checkBlitOrder(order, blits, step.launch);
                }
            }
        }
    }

    void checkBlitOrder(MemoryOrder& order, std::optional<BlitAccesses>& blits, const CDM::Launch& launch) const {
        if (std::optional<DecodedBlit> blit = order_->decoder.decodeProgram(command_, launch.stateLoadProgram)) {
            if (!blits) {
                blits.emplace(order_->device);
            }
            blit->grid = launch.threadsPerGrid;
            // The shader back end serves the newer interface, where the application orders the blits of plain memory.
            const bool isClassic = blit->program == _ZQKStreamToken::BlitCompute;
            order.launch(sys::format("the blit of kind %u, 0x%x", toUnderlying(blit->program), blit->key),
                         blits->of(*blit, isClassic));
        }
    }

    void followTileProgram(const TileProgramWords& words) {
        // The address stands in place within the word, so clearing the other bits is enough and no
        // shift is needed. Zero means that there is no program.
        if (const GpuAddress program = words.program & TileProgramWords::kAddressDiv64.mask) {
            follow(program);
        }
    }

    void checkTiles(const ZQV3DCommandCommonRec& record) {
        followTileProgram(record.background.program);
        followTileProgram(record.endOfTile.program);
        reach(record.samplerHeap, "the sampler heap");
        reach(record.scissorTable, "the scissor table");
        reach(record.depthBiasTable, "the depth-bias table");
        reach(record.layerMask, "the layer mask");
        own(record.contextSwitchArea, switchSizes_.fastRender, "the fragment context-switch area");

        reach(record.rayTracing.intersectionTable, "the fragment intersection table");
        for (const DepthStencilWords::Aspect& aspect : record.depthStencil.aspects) {
            for (const DepthStencilSurfaceWords& surface : {aspect.load, aspect.store}) {
                reach(surface.address, "a depth or stencil surface");
                reach(surface.metadataAddress, "the metadata of a depth or stencil surface");
            }
        }
    }

    void checkFastRender() {
        checkTiles(command_.record<ZQVFastRenderCommandRec>().common);
        if (const auto primitive = decodeFastRender(command_)) {
            follow(primitive->stateLoadProgram);
        }
    }

    void checkRenderRecord(const ZQVRenderCommandRec& record) {
        const auto& [tiling, render] = record;
        checkTiles(render.common);
        followTileProgram(render.partialBackground.program);
        followTileProgram(render.partialEndOfTile.program);
        // `renderSecond` counts from the start of the first part: with 0x4000 and 0x6000 the upper
        // area has 0x2000 bytes. The two areas have separate addresses and are claimed one by one.
        const uint64_t lowerSize = switchSizes_.renderFirst, upperSize = switchSizes_.renderSecond - lowerSize;
        own(tiling.contextSwitchArea, lowerSize, "the geometry context-switch area");
        own(tiling.contextSwitchUpperArea, upperSize, "the upper context-switch area");
        reach(tiling.fixedBlock, "the fixed block");
        reach(tiling.rayTracing.intersectionTable, "the geometry intersection table");
        reach(render.visibilityBuffer, "the visibility buffer");
        for (const GpuAddress table : {render.rateTables[0], render.rateTables[1], render.rateData}) {
            reach(table, "a table of the rate map");
        }
        for (size_t aspect = 0; aspect < 2; ++aspect) {
            reach(render.partialDepthStencil.surfaces[aspect].address, "a partial render's surface");
            reach(render.partialDepthStencil.metadataAddresses[aspect], "a partial render's metadata");
        }
    }

    void checkDraw(const RenderStep& draw) {
        const RenderStreamState& state = *draw.state;
        const bool drawsPatches = VDM::kBlock.get<VDM::Block>(draw.words[0]) == VDM::Block::PatchDraw;
        if (!drawsPatches && VDM::DrawWord::kMesh.get(draw.words[0])) {
            follow(state.objectProgram());
            follow(state.meshProgram());
        } else {
            follow(state.vertexProgram());
        }
        if (state.records.contains(FragmentStateWords::kHeader)) {
            follow(state.fragmentProgram());
        }
        if (drawsPatches) {
            return;
        }

        // Drops the bits below `kHasIndexBound`, which leaves the form of the draw. A direct draw
        // carries the mark as its first vertex, a full-sized indexed draw in its fifth word.
        // Others give 0, which is below `kFirstMark` and so ends the check.
        const uint32_t form = draw.words[0] & ~lowBits(VDM::DrawWord::kHasIndexBound.shift);
        const uint32_t mark = form == VDM::DrawWord::kDirectForm                  ? draw.as<VDM::Draw>().vertexStart
                              : draw.words.size() * 4 == sizeof(VDM::IndexedDraw) ? draw.words[4]
                                                                                  : 0;
        if (mark >= ExpectedWork::kFirstMark && !VDM::DrawWord::kIndirect.get(draw.words[0])) {
            checkMarked(mark, draw.state->vertexProgram(), draw.state.get());
            checkIndices(mark, draw);
        }
    }

    void checkIndices(uint32_t mark, const RenderStep& step) const {
        // Without a commit this is an empty iterator, which must not be compared; the test of
        // `currentCommit` below comes first for that reason.
        const auto work =
            currentCommit ? currentCommit->expected.work.find(mark) : decltype(currentCommit->expected.work.end()){};
        if (!currentCommit || work == currentCommit->expected.work.end() || work->second.indices == 0) {
            return;
        }
        const auto draw = step.as<VDM::IndexedDraw>();
        const GpuAddress found = VDM::addressInDraw(draw.header, draw.indicesLow, draw.indicesHigh);
        if (found != work->second.indices) {
            failDecoding("the indices of the draw marked 0x%x are at 0x%lx, and not at 0x%lx", mark, found,
                         work->second.indices);
        }
    }

    /// The encoder has a prologue for each stage, and so has the command. In a stage that the command does not have,
    /// an ordinary program may be left, which is not run.
    void checkIndirectCommand(const RenderStreamState& state) const {
        // Gathers the programs from every form handled here: stage items, plain addresses and the
        // fragment records. They go to `checkIfPrologue` and not to `follow`, which would demand
        // resident buffers even of a leftover program that is not run. `checkIfPrologue` ignores
        // ordinary programs.
        std::vector<GpuAddress> programs;
        if (state.items.contains(VDM::kVertexProgram)) {
            programs.push_back(state.vertexProgram());
        }
        if (state.items.contains(VDM::kMeshPrograms)) {
            programs.insert(programs.end(), {state.objectProgram(), state.meshProgram()});
        }
        for (const auto& [item, words] : state.items) {
            const bool holdsAddresses = item == VDM::kVertexProgramAddress || item == VDM::kMeshProgramAddresses;
            for (size_t word = 0; holdsAddresses && word < words.size(); word += 2) {
                programs.push_back(StageProgramWords{words[word], words[word + 1]}.address());
            }
        }
        if (state.records.contains(FragmentStateWords::kHeader)) {
            programs.push_back(state.fragmentProgram());
        }
        using FragmentAddress = IndirectInheritedPipelineState::Fragment;
        if (const auto record = state.records.find(FragmentAddress{}.header); record != state.records.end()) {
            programs.push_back(fromWords<FragmentAddress>(record->second).program.address());
        }
        for (const GpuAddress program : programs) {
            checkIfPrologue(traceStateLoad(command_.memoryFrom(program), {.mayBeUnfinished = true}));
        }
    }

    void checkRender() {
        checkRenderRecord(command_.record<ZQVRenderCommandRec>());
        // Draws between a call and its return belong to an indirect command and have prologues
        // instead of ordinary programs.
        bool called = false;
        for (const RenderStep& step : walkRenderStream(command_)) {
            using enum RenderStep::Kind;
            if (step.kind == Call || step.kind == Return) {
                called = step.kind == Call;
            } else if (step.kind == Draw) {
                called ? checkIndirectCommand(*step.state) : checkDraw(step);
            }
        }
    }

    const KernelCommand& command_;
    SeenAddresses& seen_;
    const OrderCheck* const order_;
    const ContextSwitchSizes switchSizes_ = ContextSwitchSizes::of(kernel::replies().coreConfig.largestCoreCount(),
                                                                   kernel::replies().coreConfig.clusterCount);
    std::map<GpuAddress, StateLoadTrace> traces_;
};

bool hasLaunches(const KernelCommand& command) {
    return !launchesOf(decodeComputeStream(command)).empty();
}

// Collects the labelled compute segments of all the commit's submissions, in order, and hands them
// to the overload that compares them with the expected calls. If a skipped pass has launches, the
// comparison is dropped, because part of the work did not run. `commit.device` must be set.
void checkComputeOrder(const Commit& commit) {
    std::vector<KernelCommand> passes;
    for (const TravikSubmission& submission : commit.submissions) {
        std::ranges::copy_if(segmentsOf(submission), std::back_inserter(passes), [](const KernelCommand& segment) {
            return segment.head().kind == SegmentKind::Compute && segment.label() == kComputeLabel;
        });
    }
    // The driver reports a pass that does not fit its list.
    if (std::ranges::none_of(passes, [](const auto& pass) { return pass.head().skip && hasLaunches(pass); })) {
        checkComputeOrder(commit.expected.computeCalls, passes, *commit.device);
    }
}

// Reaches the result in two ways: the expected calls act on `promised`, and the decoded blits go
// through the player. The test fails if a difference is found. Blits that the player cannot play
// are passed over.
void playBlits(const Commit& commit) {
    PromisedMemory promised(*commit.device);
    for (const auto& call : commit.expected.blits.calls) {
        call(promised);
    }
    BlitPlayer player(*commit.device);
    for (const TravikSubmission& submission : commit.submissions) {
        for (const DecodedBlit& blit : commit.decoder->decode(submission, /*skipsOthers=*/true)) {
            if (BlitPlayer::canPlay(blit)) {
                player.play(blit);
            }
        }
    }
    EXPECT_EQ(promised.firstDifference(), "");
}

void checkSubmission(const TravikSubmission& submission, OrderCheck* order = nullptr) {
    // Starts empty for each submission, so a later one may use the same context-switch areas
    // again.
    SeenAddresses seen;
    if (order) {
        order->decoder.learnPrograms();
    }
    for (const KernelCommand& segment : segmentsOf(submission)) {
        try {
            if (!segment.head().skip) {
                SegmentCheck(segment, seen, order).run();
            }
        } catch (const std::exception& error) {
            ADD_FAILURE() << "Segment \"" << segment.label() << "\" of kind " << toUnderlying(segment.head().kind)
                          << ": " << error.what();
        }
        if (currentCommit) {
            currentCommit->skipped |= segment.head().skip != 0;
            // Whatever no segment makes resident stays in the map, and `commitExpecting` reports
            // it. This runs for skipped and failed segments too, so that one failure does not
            // bring a second about missing resources.
            std::erase_if(currentCommit->expected.resourceIDs,
                          [&](const auto& entry) { return segment.isResident(entry.first); });
        }
    }
    if (currentCommit) {
        currentCommit->decoded = true;
        if (order) {
            currentCommit->device = &order->device;
            currentCommit->decoder = &order->decoder;
            currentCommit->submissions.push_back(submission);
        }
    }
}

}  // namespace

void ExpectedBlits::add(std::initializer_list<const NYQResource*> touched,
                        std::function<void(ZQV::PromisedMemory&)> call) {
    for (const NYQResource* resource : touched) {
        held.emplace_back(resource);
        if (resource->res().kind == TravikResourceKind::Texture) {
            const auto& texture = static_cast<const NYQTexture&>(*resource);
            const bool isLossy =
                texture.isCompressed() && texture.compressionFootprint() != NYQTextureCompressionFootprint::Lossless;
            // One texture of this sort turns the replay off for the whole commit, as the flag is
            // not set again here. Lossy compression does not keep exact texels, and a memoryless
            // texture has no memory to compare. Lossless compression is no obstacle.
            areComparable &= !texture.isSparse() && !isLossy && texture.storageMode() != NYQStorageMode::Memoryless;
        }
    }
    calls.push_back(std::move(call));
}

// Checks without a device, so neither order nor blits are compared. Register one of the two
// overloads, not both: each observer counts the marks, and work seen twice fails.
void checkEverySubmission() {
    travikControl().submissionObservers.push_back(
        [](const TravikSubmission& submission) { checkSubmission(submission); });
}

void checkEverySubmission(ZQV::ZQVDeviceBase& device) {
    // The observer shares ownership of the `OrderCheck`, so what its decoder has learned lasts
    // from one submission to the next. `device` is held by reference and must outlive the
    // observer.
    travikControl().submissionObservers.push_back(
        [order = std::make_shared<OrderCheck>(device)](const TravikSubmission& submission) {
            checkSubmission(submission, order.get());
        });
}

void commitExpecting(Expectations& expected, sys::FunctionRef<void()> commit) {
    Commit current{expected};
    const bool hadFailed = testing::Test::HasFailure();
    currentCommit = &current;
    commit();
    currentCommit = nullptr;
    if (current.device) {
        try {
            checkComputeOrder(current);
            // A skipped segment would leave its blits out of the replay, and the memory would
            // differ for that reason alone.
            if (!expected.blits.calls.empty() && expected.blits.areComparable && !current.skipped) {
                playBlits(current);
            }
        } catch (const std::exception& error) {
            ADD_FAILURE() << error.what();
        }
    }
    // Stops if no submission was seen, or if the checks above have just failed, since the reports
    // below would mostly repeat that. A failure from before the commit does not count: `hadFailed`
    // and `HasFailure()` are then both true, and the check goes on.
    if (!current.decoded || hadFailed != testing::Test::HasFailure()) {
        return;
    }
    if (current.skipped && expected.maySkip) {
        return;
    }
    for (const auto& [mark, work] : expected.work) {
        // Conditional work may run any number of times, other work exactly once. The assertion
        // returns at the first wrong count, before the resources are reported.
        ASSERT_TRUE(work.conditional || work.timesSeen == 1)
            << sys::format("The work marked 0x%x runs %u times.", mark, work.timesSeen);
    }
    for (const auto& [resourceID, user] : expected.resourceIDs) {
        ADD_FAILURE() << "No command lists resource " << resourceID << " of " << user;
    }
}

}  // namespace nyxel::test
