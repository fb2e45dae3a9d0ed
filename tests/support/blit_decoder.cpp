/*
 * Reads the commands of a submission back into blits: the program and key that ran, its arguments,
 * grid, barriers and tile actions. `decode` first learns which programs the driver requested, then
 * handles each command by its kind. For a draw or kernel, `decodeProgram` traces the state load,
 * finds the program by its shader address and rebuilds its argument tables. Later steps add what
 * only the command knows, and only then can the spill pool be checked. Inconsistent commands end
 * in `failDecoding`.
 */
#include "tests/support/blit_decoder.h"

#include "bindings/zqvs_render_driver_tables.h"
#include "hardware/zqvs_extent.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "programs/driver/zqvs_driver_programs.h"
#include "programs/pipelines/zqvs_compute_pipeline.h"
#include "programs/variants/zqvs_driver_variants.h"
#include "tests/support/compute_stream_decoder.h"
#include "tests/support/render_stream_walker.h"
#include "tests/support/state_load_decoder.h"

#include <numeric>

namespace ZQV {
namespace {

/// Returns the address of the arguments that the traced program loads into a shader's registers.
GpuAddress argumentBlockOf(const ProgramView& view, const test::StateLoadTrace& trace) {
    // Runs the variant's encoder again with a made-up block address, to learn which register
    // receives an address inside the block and at what offset. The real trace has the actual
    // address for the same register. If the test run puts block + 0x10 into a register and the
    // trace shows 0x5010 there, the block is at 0x5000.
    constexpr GpuAddress kKnownBlock = 0x7000'0000'0000;
    std::vector<uint8_t> program(view.programBytes());
    view.encoder.emitUscStateLoad(program.data(), kKnownBlock, nullptr, nullptr);
    for (const auto& [uniform, word] : test::traceStateLoad(program).uniforms) {
        // Addresses below the block wrap around to huge values, so this one comparison tests both
        // ends.
        if (word.address - kKnownBlock < view.argumentBytes()) {
            return trace.uniforms.at(uniform).address - (word.address - kKnownBlock);
        }
    }
    test::failDecoding("the program loads nothing from its argument block");
}

/// Copies a program's arguments back to the places in the argument tables from which the driver gathered them.
ArgumentTables scatterArguments(const ProgramView& view, const test::StateLoadTrace& trace,
                                const test::KernelCommand& command, auto tableOf) {
    // Bytes that no gatherer entry names stay zero. `tableOf` decides which table receives a
    // section, as programs differ in how many tables they have.
    ArgumentTables tables;
    tables.fill(std::vector<uint8_t>(4096));
    const GpuAddress block = argumentBlockOf(view, trace);
    const auto scatter = [&]<class Word>(const SegmentedArgumentGatherer<Word>& gatherer, GpuAddress from) {
        // The gathered words are packed in the order of the entries, while an entry's offset
        // counts words in its table. With four-byte words, a third entry with offset 5 is read at
        // `from` + 8 and stored at byte 20.
        for (const uint32_t entry : gatherer.entries()) {
            const SectionType table = tableOf(DriverArgumentOffset::kSection.get<SectionType>(entry));
            storeUnaligned(&tables[toUnderlying(table)].at(DriverArgumentOffset::kOffset.get(entry) * sizeof(Word)),
                           command.read<Word>(std::exchange(from, from + sizeof(Word))));
        }
    };
    scatter(view.arguments.argument_gatherer, block);
    // The words from the buffer gatherer start at their own offset in the same block.
    scatter(view.arguments.buffer_gatherer, block + view.arguments.driverConstantsOffset);
    return tables;
}

/// Returns the section's table in the driver's own programs: `Driver` or `Buffers`. `Zero` is in neither, and stays.
SectionType ofTwoTables(SectionType section) {
    return section == SectionType::Driver || section == SectionType::Zero ? section : SectionType::Buffers;
}

// These programs have one table, so all sections but `Zero` map to `Driver`.
SectionType ofEndOfTile(SectionType section) {
    return section == SectionType::Zero ? section : SectionType::Driver;
}

// Works out the smallest sufficient pool from the device's figures and the variant's needs, and
// fails if the command's pool is smaller in either size. A larger pool passes. For kernels,
// `blit.threadgroup` must already be set.
void requireSpillPool(const ZQVUMADescRec& pool, const DecodedBlit& blit, const Device& device) {
    SpillInfoGen3 needs(device.spillFigures);
    const SpillBytes bytes = blit.variant->spillBytes();
    const bool isGeometry = blit.program == Program::BlitVertex || blit.program == Program::BlitVertexFastClear;
    if (isGeometry) {
        needs.checkSpillParamsForVertex(needs.getSpillParamsForVertex(bytes));
    } else if (blit.program == Program::BlitFragment) {
        // Relies on the order of `Blit3DMode`: modes from `DownsampleUneven` on count as using
        // tile memory. A new mode must go on the correct side of it.
        const bool usesTileMemory = BlitFragmentKey::kMode.get<Blit3DMode>(blit.key) >= Blit3DMode::DownsampleUneven;
        needs.checkSpillParamsForFragment(
            usesTileMemory ? needs.getSpillParamsForTileProgram(bytes) : needs.getSpillParamsForFragment(bytes), {});
    } else {
        const uint32_t threads = volumeOf(blit.threadgroup);
        // The imageblock is counted for the whole threadgroup: 8 bytes per thread and 8 x 8
        // threads make 512 bytes.
        needs.checkSpillParamsForCompute(bytes,
                                         {.imageblockBytes = blit.imageblock.blockBytes * threads, .threads = threads});
    }
    // Starts from zero and receives the computed sizes, to be compared with those of the command.
    ZQVUMADescRec least{};
    needs.allocateUSCSpillBuffer(least, /*limit=*/isGeometry);
    if (pool.idealPoolBytes < least.idealPoolBytes || pool.minimumPoolBytes < least.minimumPoolBytes) {
        test::failDecoding("program %u spills into a pool of %lu bytes, and needs %lu", toUnderlying(blit.program),
                           uint64_t{pool.idealPoolBytes}, uint64_t{least.idealPoolBytes});
    }
}

/// The GPU expects a traversal depth in every command, even if it traces no rays.
void requireTraversalDepth(const ZQVRayTracingStackRec& rays) {
    if (rays.traversalDepth == 0) {
        test::failDecoding("a command leaves rays no depth");
    }
}

test::StateLoadTrace traceTileProgram(const test::KernelCommand& command, const TileProgramWords& words) {
    // The mask keeps just the address bits of the program word. Other bits would lead to the wrong
    // memory.
    return test::traceStateLoad(command.memoryFrom(words.program & TileProgramWords::kAddressDiv64.mask));
}

}  // namespace

uint32_t DecodedBlit::elementBytes() const {
    // The index is the format code from the key, so a new format needs its entry at the matching
    // position. The key is read as that of a `BlitCompute` program, so the result means nothing
    // for other programs.
    constexpr uint8_t kBytes[] = {0, 1, 2, 4, 2, 4, 2, 4, 8, 4, 8, 4, 8, 8, 16, 16, 4, 2, 2, 2, 2, 2, 4, 4, 4, 8};
    return kBytes[BlitComputeKey::kFormat.get(key)];
}

GpuAddress DecodedBlit::buffer(uint32_t slot) const {
    // Pipelines and `BlitVertexFastClear` have a plain array of addresses in their table. The
    // other programs keep their buffers in a field of the argument structure.
    return isPipeline || program == Program::BlitVertexFastClear
               ? test::readAt<GpuAddress>(tables[toUnderlying(SectionType::Buffers)], slot * sizeof(GpuAddress))
               : arguments<BlitComputeArgumentTable>().buffers[slot];
}

// Accepts blits between buffers from either the pipeline or the kernel, and fails for blits with
// textures. Callers therefore test for a texture first.
PlainBlit::PlainBlit(const DecodedBlit& blit) {
    if (blit.program == Program::UberBlit && static_cast<UberBlitKind>(blit.key) == UberBlitKind::ToBuffer) {
        const auto record = blit.recordAt<BufferBlitRecord>(UberBlitSlots::kRecord);
        if (record.sourceIsBuffer) {
            to = {blit.buffer(UberBlitSlots::kDestination) + record.destinationOffset,
                  uint64_t{blit.grid[0]} * record.elementBytes};
            from = {blit.buffer(UberBlitSlots::kSource), record.patternBytes};
            // A nonzero pattern size marks a fill: the source range stays the pattern, and the
            // offset goes into `filled`. For a copy, the offset moves the start of the source
            // instead, and the length equals that of the destination.
            if (record.patternBytes != 0) {
                filled = record.sourceOffset;
            } else {
                from = {from.start + record.sourceOffset, to.length};
            }
            return;
        }
    } else if (blit.program == Program::BlitCompute && BlitComputeKey::kHasTexture.get(blit.key) == 0) {
        const auto driver = blit.driver<BlitComputeDriverTable>();
        // Only the first grid dimension counts, at one element per thread: 100 threads with 4-byte
        // elements write 400 bytes.
        to = {driver.destinationAddress, uint64_t{blit.grid[0]} * blit.elementBytes()};
        from = {driver.sourceAddress, to.length};
        if (BlitComputeKey::kSource.get(blit.key) == BlitComputeKey::kFill) {
            // A fill program that repeats a single byte reads one byte of its pattern. All others read 16.
            const bool takesAll = blit.elementBytes() > 1 || BlitComputeKey::kLongPattern.get(blit.key) != 0;
            from.length = takesAll ? 16 : 1;
            filled = 0;
        }
        return;
    }
    test::failDecoding("program %u uses a texture", toUnderlying(blit.program));
}

BlitDecoder::BlitDecoder(ZQVDeviceBase& device, CompilerProbe& probe)
    : device_(device), probe_(probe), loadProgramsStay_(Device::of(device).decay.backgroundObjectVariants) {
    // `loadPrograms_` knows load programs only by address and size, so decoding relies on those
    // addresses not passing to other programs.
    Device::of(device).decay.backgroundObjectVariants.addUse();
}

// Turns the compiler requests since the last call into maps from code address to program. Each key
// is rebuilt from its request and looked up with the driver's own functions, which return the
// variant that the driver uses.
void BlitDecoder::learnPrograms() {
    Device& core = Device::of(device_);
    for (const CompilerRequestRecord& request : probe_.clearRequests()) {
        // The distinguishing word is the last but one of the key, whatever the key's length.
        const uint32_t word = request.key[request.key.size() - 2];
        // This is a function because only some keys contain a draw buffer state. It must not be
        // read for the others, whose keys can be shorter.
        const auto targets = [&] { return loadUnaligned<_ZQKDrawBufferState>(&request.key[2]); };
        const auto add = [&](const ProgramVariant& variant, bool isPipeline = false) {
            programs_[variant.program_address()] = {request.token(), word, &variant, isPipeline};
        };
        switch (request.token()) {
            using enum _ZQKStreamToken;
            case BlitCompute: add(findOrCreateBlitProgramVariant(core, BlitComputeProgramKey(targets(), word))); break;
            case BlitFragment:
                add(findOrCreateBlitProgramVariant(core, BlitFragmentProgramKey(targets(), word)));
                break;
            case BlitVertex: add(findOrCreateBlitProgramVariant(core, BlitVertexProgramKey(word))); break;
            case BlitSparse: add(findOrCreateBlitProgramVariant(core, BlitSparseProgramKey(word))); break;
            // Pipelines are marked because their arguments keep their sections, while those of the
            // other programs are folded into two tables.
            case UberBlit: add(findOrCreateUberBlitPipeline(core, UberBlitProgramKey(word)).variant(), true); break;
            case TensorBlit:
                add(findOrCreateTensorBlitPipeline(core, TensorBlitProgramKey(word)).variant(), true);
                break;
            case BlitVertexFastClear:
                add(findOrCreateBlitProgramVariant(core, BlitVertexFastClearProgramKey(word)));
                break;
            case BackgroundObject: {
                BackgroundObjectProgramKey key;
                key.config = loadUnaligned<_ZQKBackgroundObjectState>(&request.key[2]);
                // The second state follows the first, which takes up a whole number of words,
                // after the two words that start the key.
                key.ds = loadUnaligned<_ZQKDrawBufferState>(&request.key[2 + keyRecordWords(sizeof key.config)]);
                // An uber program serves many configurations, so its address says nothing about
                // the actions. `decodeTiles` takes them from the arguments then.
                if (!key.isUber()) {
                    const ProgramBlock& code = findOrCreateDriverProgramVariant(core, key).code();
                    loadPrograms_[code.address()] = {code.size(), key.config};
                }
                break;
            }
            case BlitFastClear:
                add(findOrCreateBlitProgramVariant(core, BlitFastClearProgramKey(word)));
                // Clears can run as a variant or as a compute pipeline with the same key, so both
                // addresses are recorded. A header copy has only the variant.
                if (word != FastClearWord::kHeaderCopy) {
                    add(findOrCreateComputeFastClearPipeline(core, BlitFastClearProgramKey(word)).variant(), true);
                }
                break;
            default: break;
        }
    }
}

// Returns nothing if the state load leads to no known program, which lets callers skip foreign
// work. A known program that the command cannot reach is an error instead.
std::optional<DecodedBlit> BlitDecoder::decodeProgram(const test::KernelCommand& command, GpuAddress stateLoad) const {
    const test::StateLoadTrace trace = test::traceStateLoad(command.memoryFrom(stateLoad), {.mayBeUnfinished = true});
    // Finds the last program that starts at or before the shader address. Without a shader
    // address, 0 is looked up, which comes before the programs, so the function returns before the
    // address is dereferenced.
    const auto next = programs_.upper_bound(trace.shaderAddress.value_or(0));
    if (next == programs_.begin()) {
        return {};
    }
    const KnownProgram& program = std::prev(next)->second;
    const ProgramBlock& code = program.variant->code();
    // The nearest program need not contain the address. If it starts at 0x1000 and has 0x400
    // bytes, 0x1040 belongs to it, but 0x1500 does not.
    if (*trace.shaderAddress - code.address() >= code.size()) {
        return {};
    }
    if (!command.canReach(*trace.shaderAddress)) {
        test::failDecoding("program %u with key 0x%x is not resident", toUnderlying(program.program), program.key);
    }
    const auto tableOf = [&](SectionType section) { return program.isPipeline ? section : ofTwoTables(section); };
    return DecodedBlit{.command = command,
                       .program = program.program,
                       .key = program.key,
                       .imageblock = trace.localMemory.value_or(SpecLM()).imageBlock,
                       .isPipeline = program.isPipeline,
                       .tables = scatterArguments(program.variant->view(), trace, command, tableOf),
                       .variant = program.variant};
}

DecodedTiles BlitDecoder::decodeTiles(const test::KernelCommand& command, const ZQV3DCommandCommonRec& record,
                                      const RenderTargetRec& area) const {
    // All programs that load tiles have the same argument layout, whatever their key, and so do all that store tiles.
    Device& core = Device::of(device_);
    const test::StateLoadTrace load = traceTileProgram(command, record.background.program);
    // A program with a default key serves only to describe the argument layout. It need not be the
    // one that the command runs.
    const ArgumentTables loadTables = scatterArguments(
        findOrCreateDriverProgramVariant(core, BackgroundObjectProgramKey()).view(), load, command, ofTwoTables);
    const auto loads =
        test::readAt<BackgroundObjectDriverArgumentTable>(loadTables[toUnderlying(SectionType::Driver)], 0);
    const auto sources = test::readAt<BackgroundObjectArgumentTable>(loadTables[toUnderlying(SectionType::Buffers)], 0);
    const ArgumentTables storeTables =
        scatterArguments(findOrCreateDriverProgramVariant(core, EndOfTileProgramKey()).view(),
                         traceTileProgram(command, record.endOfTile.program), command, ofEndOfTile);
    const auto stores = test::readAt<EndOfTileDriverArgumentTable>(storeTables[toUnderlying(SectionType::Driver)], 0);

    // Starts with the actions in the arguments, which hold for uber programs. If the traced
    // address lies inside a known specialized program, the actions in its key replace them.
    _ZQKBackgroundObjectState actions = loads.actions;
    if (const auto next = loadPrograms_.upper_bound(load.shaderAddress.value()); next != loadPrograms_.begin()) {
        const auto& [address, program] = *std::prev(next);
        actions = *load.shaderAddress - address < program.codeSize ? program.actions : actions;
    }
    uint32_t resolvedLayers = 1;
    // Without a mask, one layer is resolved. Otherwise the layers are the set bits in 32 words of
    // 64 bits: words of 0b101 and 0b1, with the rest zero, give 3.
    if (record.layerMask != 0) {
        const auto mask = command.read<std::array<uint64_t, 32>>(record.layerMask);
        resolvedLayers = std::accumulate(mask.begin(), mask.end(), 0u,
                                         [](uint32_t sum, uint64_t bits) { return sum + std::popcount(bits); });
    }
    // `layerCount` starts out as the resolved count, and `decodeRender` replaces it with the count
    // in its command.
    DecodedTiles tiles{.targets = stores.backEndStates,
                       .storeMask = stores.hardwareStoreMask,
                       .clearMask = static_cast<uint32_t>(actions.clearMask),
                       .loadMask = static_cast<uint32_t>(actions.loadMask),
                       .clearValues = loads.clearValues,
                       .drawBuffers = loads.drawBuffers.encoded,
                       .depthStencil = record.depthStencil,
                       .clearDepthAndStencil = {record.clearDepth, record.clearStencil},
                       .area = area,
                       .layerCount = resolvedLayers,
                       .resolvedLayerCount = resolvedLayers};
    std::copy_n(sources.textures.begin(), tiles.sources.size(), tiles.sources.begin());
    return tiles;
}

// Reads the mask of a program that stores tiles in software, for `decodeRender` to add to the
// hardware mask.
uint32_t BlitDecoder::storeMaskOfTileProgram(const test::KernelCommand& command, GpuAddress stateLoad) const {
    const ArgumentTables tables = scatterArguments(
        findOrCreateSWEndOfTileProgramVariant(Device::of(device_), EndOfTileProgramKey()).view(),
        test::traceStateLoad(command.memoryFrom(stateLoad), {.mayBeUnfinished = true}), command, ofEndOfTile);
    return test::readAt<EndOfTileDriverArgumentTable>(tables[toUnderlying(SectionType::Driver)], 0).softwareStoreMask;
}

// For places where a blit is required: finding no known program is a failure here, not an empty
// result.
DecodedBlit BlitDecoder::decodeBlit(const test::KernelCommand& command, GpuAddress stateLoad) const {
    if (const std::optional<DecodedBlit> blit = decodeProgram(command, stateLoad)) {
        return *blit;
    }
    test::failDecoding("no blit program is loaded at 0x%lx", stateLoad);
}

void BlitDecoder::decodeKernels(const test::KernelCommand& command, bool skipsOthers, DecodedBlits& blits) const {
    requireTraversalDepth(command.record<ZQVComputeCommandRec>().rayTracing);
    // Remembers where this command's blits begin, so that trailing barriers do not go to a blit of
    // an earlier command.
    const size_t first = blits.size();
    std::vector<uint32_t> barriers;
    for (const test::ComputeStep& step : test::decodeComputeStream(command)) {
        // Barriers are collected until the next decoded launch. Barrier words equal to `kEmpty`
        // are dropped, so they cannot pass for a barrier between two blits.
        if (step.kind == test::ComputeStep::Kind::Barrier && step.words[0] != CDM::BarrierWord::kEmpty) {
            barriers.push_back(step.words[0]);
        } else if (step.isLaunch()) {
            // Barriers before a skipped kernel stay in the list and count for the next blit.
            if (skipsOthers && !decodeProgram(command, step.launch.stateLoadProgram)) {
                continue;
            }
            DecodedBlit& blit = blits.emplace_back(decodeBlit(command, step.launch.stateLoadProgram));
            blit.grid = step.launch.threadsPerGrid;
            blit.threadgroup = step.launch.threadsPerThreadgroup;
            // Hands over the collected barriers and empties the list, so that none is counted for
            // two blits.
            blit.barriersBefore = std::exchange(barriers, {});
            requireSpillPool(command.record<ZQVComputeCommandRec>().spill, blit, Device::of(device_));
        }
    }
    // Barriers after the last launch belong to the last blit. If the command has no blits, they
    // are dropped.
    if (blits.size() != first) {
        blits.back().barriersAfter = barriers;
    }
}

void BlitDecoder::decodeRender(const test::KernelCommand& command, DecodedBlits& blits) const {
    requireTraversalDepth(command.record<ZQVRenderCommandRec>().tiling.rayTracing);
    const test::RenderSteps draws = test::drawsOf(command);
    size_t count = blits.size();
    for (const test::RenderStep& draw : draws) {
        // The vertex program identifies a drawn blit. Draws with other programs are passed over.
        if (const std::optional<DecodedBlit> blit = decodeProgram(command, draw.state->vertexProgram())) {
            blits.push_back(*blit);
            blits.back().grid = {draw.words[1], draw.words[2], 1};
            requireSpillPool(command.record<ZQVRenderCommandRec>().tiling.spill, blits.back(), Device::of(device_));
        }
    }
    // No draw was a blit, so the command is recorded as one entry that describes what it loads,
    // clears and stores in its tiles.
    if (blits.size() == count) {
        const ZQV3DCommandRec render = command.record<ZQVRenderCommandRec>().render;
        blits.push_back({command});
        blits.back().tiles = decodeTiles(command, render.common, render.target);
        blits.back().tiles->layerCount = render.layerCount;
        // The last draw's fragment program can store tiles in software, which the end-of-tile
        // program does not report, so its mask is added.
        if (!draws.empty()) {
            blits.back().tiles->storeMask |= storeMaskOfTileProgram(command, draws.back().state->fragmentProgram());
        }
    }
}

DecodedBlits BlitDecoder::decode(const TravikSubmission& submission, bool skipsOthers) {
    // Must come first, since the lookups below use only programs learned by now.
    learnPrograms();
    DecodedBlits blits;
    for (const test::KernelCommand& command : test::segmentsOf(submission)) {
        // Skipped commands leave no entry, not even an empty one.
        if (command.head().skip) {
            continue;
        }
        if (command.head().kind == SegmentKind::Compute) {
            // `skipsOthers` affects only kernels. Foreign draws are passed over anyway, and a
            // primitive in a fast render command must belong to a known program.
            decodeKernels(command, skipsOthers, blits);
        } else if (command.head().kind == SegmentKind::Render) {
            decodeRender(command, blits);
        } else if (command.head().kind == SegmentKind::FastRender) {
            const auto primitive = test::decodeFastRender(command);
            // A command without a primitive still gets an entry, which carries its tile actions
            // but no program.
            blits.push_back(primitive ? decodeBlit(command, primitive->stateLoadProgram) : DecodedBlit{command});
            blits.back().primitive = primitive.value_or(test::FastRenderPrimitive{});
            const auto record = command.record<ZQVFastRenderCommandRec>();
            if (record.isBlitPass) {
                requireTraversalDepth(record.common.rayTracing);
            }
            blits.back().tiles = decodeTiles(command, record.common, record.target);
            // Only a blit with a program has a variant, which the spill check dereferences.
            if (primitive) {
                requireSpillPool(record.common.spill, blits.back(), Device::of(device_));
            }
        }
    }
    return blits;
}

}  // namespace ZQV
