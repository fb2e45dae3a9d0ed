/*
 * Checks indirect command buffers from their layout to the single words that commands write. The
 * layout functions compute a record of section offsets and strides, that record stands at the
 * front of each buffer, and the tests use it to find the raw bytes of a command. Commands are
 * encoded through the public interface and checked twice, by their getters and by the words in
 * memory. Further tests reset commands, call what a buffer can't hold, make creation fail and
 * create buffers on several threads, to see that neighbours, device memory and table slots stay
 * intact.
 */
#include "hardware/indirect/zqvs_indirect_render_state.h"
#include "hardware/isa/zqvs_abi_state_load.h"
#include "platform/system/recorder.h"
#include "platform/travik/control.h"
#include "platform/travik/memory/address_space.h"
#include "tests/indirect/command_fixture.h"
#include "tests/programs/pipeline_fixture.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/process.h"

namespace ZQV {
namespace {

using testing::ElementsAre;
using enum NYQPrimitiveType;

// One section of a layout without its element type, so that sections of different types fit in one
// list. The stride is the distance from one command's part to the next.
struct Placed {
    uint32_t offset, stride, alignment;
};

// The alignment comes from the element type, which is lost once the sections share a vector.
// Sections that a layout doesn't have are skipped, so their zero offsets can't disturb the overlap
// check.
template <class... Elements>
std::vector<Placed> placedOf(IndirectSection<Elements>... sections) {
    std::vector<Placed> placed;
    ((sections.exists() ? placed.push_back({sections.offset, sections.stride, alignof(Elements)}) : void()), ...);
    return placed;
}

// Lists the sections by hand, in the order of the arguments and not by address. A new section has
// to be added here too: otherwise EveryShapeKeepsItsCommandsApart doesn't check it for overlap and
// takes writes to it for stray ones.
std::vector<Placed> sectionsOf(const Commands& commands) {
    if (commands->type() == ZQVQ7TFamilyIndirectCommandBuffer::Type::Compute) {
        const ComputeIndirectLayout& c = commands->computeLayout();
        return placedOf(c.entries, c.buffers, c.driverArguments, c.pipelineResources, c.programs, c.threadgroupMemory,
                        c.pipelineIdentities, c.dispatchArguments, c.commandFlags, c.attributeStrides);
    }
    const RenderIndirectLayout& r = commands->renderLayout();
    return placedOf(r.entries, r.pipelineState, r.fragmentPrograms, r.fragmentBuffers, r.vertexPrograms,
                    r.vertexBuffers, r.objectPrograms, r.objectBuffers, r.meshPrograms, r.meshBuffers,
                    r.vertexArguments, r.objectArguments, r.meshArguments, r.fragmentArguments, r.vertexResources,
                    r.objectResources, r.meshResources, r.fragmentResources, r.drawArguments, r.meshDispatches,
                    r.attributeStrides, r.tessellation, r.pipelineIdentities, r.objectThreadgroupMemory,
                    r.objectThreadgroupOffsets);
}

class IndirectCommands : public PipelineTest {
protected:
    // A kernel whose pipeline may be set in indirect commands. The fields are extra program
    // properties, such as spill sizes, passed on to kernel().
    Pipeline indirectKernel(const std::string& fields = {}) {
        NYQComputePipelineDescriptor descriptor = kernel(fields);
        descriptor.supportIndirectCommandBuffers = true;
        return create(descriptor);
    }

    // The values differ from each other so that swapped fields show when they are read back. The
    // patch index buffer is null until a test sets it.
    NYQIndirectPatches patches(float scale = 1) const {
        return {3, 4, 5, nullptr, 0, 6, 7, buffer.get(), 0x80, 24, scale};
    }

    // Leaves known values for the read-back tests: buffer 1 at offset 8 with stride 16, 64 bytes
    // of threadgroup memory at index 33, a dispatch of 9 by 9 by 9 threads and a barrier.
    void encodeEverything(NYQIndirectComputeCommand& command, const NYQComputePipelineState& pipeline) const {
        const sys::Recorder log;  // Some buffers can't take all of this, and report it.
        command.setComputePipelineState(pipeline);
        command.setKernelBuffer(buffer.get(), 8, 16, 1);
        command.setThreadgroupMemoryLength(64, 33);
        command.setStageInRegion({{1, 2, 3}, {4, 5, 6}});
        command.setImageblockWidth(8, 8);
        command.setToolsDispatchBufferSPI(1, 0);
        command.concurrentDispatchThreads({9, 9, 9}, {3, 3, 3});
        command.setBarrier();
    }

    // The draws overwrite one another in the same command, so the mesh draw is the one that
    // remains. Running through them all touches the sections of each kind that the buffer has.
    void encodeEverything(NYQIndirectRenderCommand& command) const {
        const sys::Recorder log;  // Some buffers can't take all of this, and report it.
        command.setVertexBuffer(buffer.get(), 8, 16, 1);
        command.setFragmentBuffer(buffer.get(), 8, 0);
        command.setObjectBuffer(buffer.get(), 8, 2);
        command.setMeshBuffer(buffer.get(), 8, 3);
        command.setObjectThreadgroupMemoryLength(64, 30);
        command.setToolsDispatchBufferSPI(1, 18, ~NYQRenderStages{0});
        command.drawPrimitives(Line, 1, 2, 3, 4);
        command.drawIndexedPrimitives(Triangle, 3, NYQIndexType::UInt32, *buffer, 4, 1, 2, 3);
        command.drawIndexedPatches(patches(), buffer.get(), 4);
        command.drawMeshThreads({8, 8, 8}, {2, 2, 2}, {4, 4, 4});
        command.setBarrier();
    }

    /// The branch follows a prologue that has loaded exactly these addresses.
    static void expectBranchBehindPrologue(const IndirectCommandView& command, IndirectSection<uint8_t> programs,
                                           uint32_t branchOffset, const ABIBufferAddresses& addresses, bool hasSpec,
                                           bool plain = false) {
        const SpecLM spec;
        // Zeroed to the full stride, so the comparison also demands zeros behind the prologue. It
        // therefore holds for a command whose pipeline hasn't been set yet, since setting one
        // writes the branch there.
        std::vector<uint8_t> expected(programs.stride);
        const uint8_t* end = IndirectExecutionCommonGen4::emitABIStateLoadProgram(
            IndirectExecutionCommonGen4::ABI(plain), expected.data(), addresses, hasSpec ? &spec : nullptr,
            kNoContinuation);
        EXPECT_TRUE(std::ranges::equal(command.table(programs), expected));
        // Program addresses are stored shifted right by 6 bits, so the low six must be zero.
        EXPECT_TRUE(isAligned(command.addressIn(programs), 64));
        if (branchOffset != kAbsentInLayout) {
            // The branch has to start at the very byte where the prologue ends, and must still fit
            // into the command's stride.
            EXPECT_EQ(end - expected.data(), branchOffset);
            EXPECT_LE(branchOffset + ZQVUvraInstruction_B_0::kSize, programs.stride);
        }
    }

    // Builds for each program the addresses that its prologue should load, taken from the same
    // command. Use it before anything is encoded into that command.
    static void expectPrologues(const Commands& commands, const IndirectCommandView& at) {
        if (commands->type() == ZQVQ7TFamilyIndirectCommandBuffer::Type::Compute) {
            const ComputeIndirectLayout& c = commands->computeLayout();
            return expectBranchBehindPrologue(
                at, c.programs, c.branchOffset,
                {at.addressIn(c.buffers), at.addressIn(c.driverArguments), at.addressIn(c.pipelineResources), 0, 0,
                 at.addressIn(c.attributeStrides)},
                true);
        }
        const RenderIndirectLayout& r = commands->renderLayout();
        // Stages without a program section are passed over. Object programs also load threadgroup
        // offsets and start with a local memory word, and vertex programs also load attribute
        // strides.
        for (const IndirectStage stage : kIndirectStages) {
            const bool object = stage == IndirectStage::Object, vertex = stage == IndirectStage::Vertex;
            if (const IndirectStageSections s = r.stage(stage); s.programs.exists()) {
                expectBranchBehindPrologue(
                    at, s.programs, s.branchOffset,
                    {at.addressIn(s.buffers), at.addressIn(s.driverArguments), at.addressIn(s.pipelineResources), 0,
                     object ? at.addressIn(r.objectThreadgroupOffsets) : 0,
                     vertex ? at.addressIn(r.attributeStrides) : 0},
                    object, r.flags.inheritsPipeline());
            }
        }
    }

    const Ref<NYQBuffer> buffer = device->newBufferWithLength(4096);
    // Must stay below the buffer, because members are initialized in the order of their
    // declaration.
    const GpuAddress address = buffer->gpuAddress();
};

TEST(IndirectLayout, SectionsLieWhereTheGpuExpectsThem) {
    const auto [c, computeSize] = layOutComputeCommands(commandsOf(32, kDynamicStrides), 4).value();
    // The record is compared as 26 plain words. With 4 commands, the buffers take 16 bytes each
    // from 320, so the driver arguments start at 384 and, at 280 bytes each, end at 1504. The last
    // section has one byte per command from 3200, which gives the size of 3204.
    EXPECT_THAT((std::bit_cast<std::array<uint32_t, 26>>(c)),
                ElementsAre(9, 4, 2, 32, 126, 44, 104, 48, 320, 16, 384, 280, 1504, 24, 1664, 192, 2432, 152, 3040, 8,
                            3072, 32, 3200, 1, 1600, 8));
    EXPECT_EQ(computeSize, 3204u);
    EXPECT_EQ(layOutComputeCommands(commandsOf(32), 0)->size, 620u);
    // Inherited buffers need no section, so its offset and stride are 0 and the driver arguments
    // move up to 320. The prologue has less to load, and the branch comes at 86 instead of 126.
    const auto inheriting = layOutComputeCommands(commandsOf(64, kInheritBuffers | kDynamicStrides), 4)->record;
    EXPECT_THAT((std::array{inheriting.flags.word, inheriting.buffers.offset, inheriting.buffers.stride,
                            inheriting.driverArguments.offset, inheriting.branchOffset}),
                ElementsAre(5, 0, 0, 320, 86));
    constexpr uint32_t kShape = kInheritPipeline | kDynamicStrides;
    EXPECT_EQ(layOutComputeCommands(commandsOf(64, kShape), 4)->record.flags.word, 11u);
    const RenderIndirectLayout everyDraw = layOutRenderCommands(commandsOf(kEveryDrawType, kShape), 4)->record;
    EXPECT_THAT((std::array{everyDraw.flags.word, everyDraw.stageMask}), ElementsAre(10, 27));

    NYQIndirectCommandBufferDescriptor descriptor = commandsOf(3);
    // Each state that isn't inherited sets one bit in ownStateMask, so these two give 0x410.
    descriptor.inheritCullMode = descriptor.inheritViewports = false;
    const auto [r, renderSize] = layOutRenderCommands(descriptor, 2).value();
    EXPECT_THAT(
        (std::array{r.entries.stride, r.pipelineState.offset, r.fragmentPrograms.offset, r.vertexPrograms.offset,
                    r.pipelineIdentities.offset, r.stageMask, uint32_t{r.ownStateMask}}),
        ElementsAre(84, 632, 832, 1216, 2448, 8, 0x410));
    // The pipeline identities come last: 2448 plus two commands of 16 bytes each.
    EXPECT_EQ(renderSize, 2480u);

    descriptor.commandTypes = kEveryDrawType;
    descriptor.supportDynamicAttributeStride = true;
    descriptor.maxScissorRectCount = 5;
    descriptor.maxViewportCount = 6;
    // The whole record, with all sections that a draw of any kind can need.
    const std::array<uint32_t, 95> everySection{
        8,    5,    2,   1,    156, 156,  98, 118,  0,   0,    0,   0,     0,   0,     0,   0,    0,   0,    26,  0,
        3,    156,  126, 31,   4,   156,  98, 4,    20,  72,   108, 380,   112, 1052,  84,  1472, 192, 5672, 8,   2432,
        192,  5312, 16,  3392, 192, 5392, 24, 4352, 192, 5512, 32,  5712,  152, 6672,  152, 7432, 152, 8592, 152, 6472,
        40,   8192, 40,  8392, 40,  9352, 40, 9552, 16,  9632, 52,  0,     0,   0,     0,   0,    0,   0,    0,   1040,
        1541, 9896, 8,   9936, 8,   0,    0,  9976, 16,  0,    0,   10056, 128, 10696, 124};
    // The bit_cast compiles only if the record has exactly 95 words, so a new field breaks the
    // build here until the list is updated.
    EXPECT_EQ(std::bit_cast<decltype(everySection)>(layOutRenderCommands(descriptor, 5)->record), everySection);

    // Offsets are 32 bits wide. The sections of one compute command add up to roughly 750 bytes,
    // so 2^23 commands already pass 4 GiB. UINT64_MAX would overflow even a 64-bit product. Such
    // counts must give no layout instead of a wrapped one.
    for (const uint64_t count : {uint64_t{1} << 23, uint64_t{1} << 32, UINT64_MAX}) {
        EXPECT_FALSE(layOutComputeCommands(commandsOf(32), count));
        EXPECT_FALSE(layOutRenderCommands(descriptor, count));
    }
}

TEST_F(IndirectCommands, AnEmptyBufferStillHoldsWhatTheGPUFetchesAhead) {
    // Zero commands don't mean zero bytes: this is the 620 that the layout test expects for a
    // count of 0. For draws the size also grows with the number of core pairs, for example 4 * 256
    // + 128 = 1152.
    EXPECT_EQ(newCommands(*device, NYQIndirectCommandTypeConcurrentDispatch, kOwnState, 0)->size(), 620u);
    EXPECT_EQ(newCommands(*device, NYQIndirectCommandTypeDraw, kOwnState, 0)->size(),
              core.coreConfig.corePairCount * 256 + 128);
}

TEST_F(IndirectCommands, EveryShapeKeepsItsCommandsApart) {
    const Pipeline pipeline = indirectKernel();
    for (NYQIndirectCommandType kinds = 0; kinds <= 32; ++kinds) {
        // Spreads five counter bits over the draw types: the low four stay, and the fifth moves
        // from 16 to 128. So 17 becomes 1 | 128 = 129. The value 32 stands for compute alone,
        // which is never mixed with draws here.
        const NYQIndirectCommandType types = kinds == 32 ? 32 : (kinds & 15) | (kinds & 16) << 3;
        for (uint32_t shape = 0; shape < 8; ++shape) {
            SCOPED_TRACE(testing::Message() << "types " << types << ", shape " << shape);
            const Commands commands = newCommands(*device, types, shape);
            std::vector<Placed> sections = sectionsOf(commands);
            // The overlap check walks upwards in memory, while the list has attribute strides near
            // its end although they may lie lower.
            std::ranges::sort(sections, {}, &Placed::offset);
            // The sections must start behind the layout record, which occupies the front of the
            // buffer.
            uint64_t end = kinds == 32 ? sizeof(ComputeIndirectLayout) : sizeof(RenderIndirectLayout);
            for (const Placed& section : sections) {
                // Or-ing offset and stride tests both at once: if each is a multiple of the
                // alignment, the elements of all commands are aligned.
                EXPECT_TRUE(section.offset >= end && isAligned(section.offset | section.stride, section.alignment));
                end = section.offset + 3 * section.stride;
            }
            EXPECT_LE(end, commands->size());
            // Runs before anything is encoded, while the programs still consist of the prologue
            // alone.
            expectPrologues(commands, commands->command(2));

            const std::vector<std::byte> before = bytesOf(commands);
            EXPECT_EQ(loadUnaligned<uint32_t>(&before[0]), commands->flags().word);
            // The entry section has the lowest offset, so this is the word right after the third
            // and last entry. For draws it is 0x28000000, the return word that ends the list.
            EXPECT_EQ(loadUnaligned<uint32_t>(&before[sections[0].offset + 3 * sections[0].stride]),
                      kinds == 32 ? 0x80000000 : 0x28000000);
            // The middle command is encoded, so a write that runs over on either side hits command
            // 0 or 2 or the space between sections.
            kinds == 32 ? encodeEverything(*commands->indirectComputeCommandAtIndex(1), *pipeline)
                        : encodeEverything(*commands->indirectRenderCommandAtIndex(1));
            std::vector<std::byte> after = bytesOf(commands);
            // Puts back the old bytes of command 1 in each section. Whatever still differs
            // afterwards was written outside the command.
            for (const auto [offset, stride, _] : sections) {
                std::copy_n(before.begin() + offset + stride, stride, after.begin() + offset + stride);
            }
            EXPECT_TRUE(after == before);
        }
    }
}

TEST_F(IndirectCommands, DispatchesReadBackUntilTheyAreReset) {
    const Pipeline pipeline = indirectKernel();
    for (const uint32_t shape : {kDynamicStrides, kInheritPipeline}) {
        for (const bool byRange : {false, true}) {
            // Type 96 is 32 | 64, both kinds of dispatch, so one command can switch between
            // threadgroups and threads.
            const Commands commands = newCommands(*device, 96, shape);
            const auto command = commands->indirectComputeCommandAtIndex(1);
            encodeEverything(*command, *pipeline);
            EXPECT_EQ(command->getCommandType(), 64u);
            EXPECT_EQ(command->dispatchThreadsArguments(), (NYQIndirectDispatchThreadsArguments{{9, 9, 9}, {3, 3, 3}}));
            EXPECT_EQ(command->getStageInRegion(), (NYQRegion{{1, 2, 3}, {4, 5, 6}}));
            // A buffer without dynamic strides reports -1 and not 0.
            EXPECT_EQ(command->getKernelAttributeStrideAtIndex(1), shape == kDynamicStrides ? 16 : -1);
            // A pipeline set where it is inherited isn't stored, so its identifier reads 0.
            EXPECT_EQ(command->getPipelineStateUniqueIdentifier(),
                      shape == kInheritPipeline ? 0 : pipeline->uniqueIdentifier());
            EXPECT_EQ(commands->command(1).at(commands->computeLayout().entries).barrier, 0x60001560u);
            EXPECT_EQ(commands->command(1).at(commands->computeLayout().commandFlags), 1);

            // The offset passes the 4 GiB mark and the end of the buffer, and must be added
            // without truncation. This form takes no stride, so the 16 set before goes back to -1.
            command->setKernelBuffer(buffer.get(), uint64_t{5} << 32, 1);
            // With a null buffer the offset itself becomes the address, here 256. An argument
            // encoder stores 0 in that case.
            command->setKernelBuffer(nullptr, 256, 0);
            EXPECT_EQ(command->getKernelBufferAtIndex(1), address + (uint64_t{5} << 32));
            EXPECT_EQ(command->getKernelBufferAtIndex(0), 256u);
            EXPECT_EQ(command->getKernelAttributeStrideAtIndex(1), -1);
            command->concurrentDispatchThreadgroups({2, 3, 4}, {5, 6, 7});
            EXPECT_EQ(command->getCommandType(), 32u);
            EXPECT_EQ(command->dispatchThreadgroupsArguments(),
                      (NYQIndirectDispatchThreadgroupsArguments{{2, 3, 4}, {5, 6, 7}}));

            // Both ways of resetting must clear the same things in a compute command. The image
            // block size isn't among them: the width of 8 survives.
            byRange ? commands->resetWithRange({1, 1}) : command->reset();
            EXPECT_FALSE(command->getCommandType() || command->hasBarrier() || command->getKernelBufferAtIndex(1) ||
                         command->getPipelineStateUniqueIdentifier() || command->getThreadgroupMemoryLengthAtIndex(33));
            EXPECT_EQ(command->dispatchThreadgroupsArguments(), NYQIndirectDispatchThreadgroupsArguments{});
            EXPECT_EQ(command->getImageBlockSize().width, 8u);
        }
    }
}

TEST_F(IndirectCommands, AKernelSizesItsCommandsMemory) {
    const Pipeline pipeline = indirectKernel("program: {spill_bytes: 64}");
    auto& variant = const_cast<ComputeProgramVariant&>(implOf(pipeline).variant());
    // The variant is changed before the pipeline is set, because setting it is what copies these
    // values into the command.
    variant.threadgroup_memory_words = 16;
    const Commands commands = newCommands(*device, 32);
    const ComputeIndirectLayout& layout = commands->computeLayout();
    const IndirectCommandView at = commands->command(2);
    const auto command = commands->indirectComputeCommandAtIndex(2);
    command->setComputePipelineState(*pipeline);
    command->setThreadgroupMemoryLength(16, 0);
    command->setThreadgroupMemoryLength(32, 1);

    const uint8_t* program = &at.at(layout.programs);
    const auto& offsets = at.at(layout.driverArguments).threadgroupOffsets;
    // Each offset is the sum of the sizes before it, with the top bit set. The kernel's own 16
    // words take 64 bytes, so index 0 starts at 0x40, index 1 at 0x40 + 16 = 0x50 and index 2 at
    // 0x50 + 32 = 0x70. Later indices stay at 0x70, since nothing more was added.
    EXPECT_THAT((std::array{offsets[0], offsets[1], offsets[2], offsets[34]}),
                ElementsAre(0x80000040, 0x80000050, 0x80000070, 0x80000070));
    EXPECT_EQ(loadUnaligned<uint64_t>(program), 0x00000280412A0077u);

    // The identifier of a pipeline is the GPU address of a record with its launch words and its
    // branch. Setting the pipeline has to bring these into the command.
    const auto record = loadUnaligned<ComputeExecuteIndirectRecord>(
        core.deviceRef.addressSpace().resolve(pipeline->uniqueIdentifier())->bytes);
    const CDMCommandEntry& entry = at.at(layout.entries);
    EXPECT_EQ(std::memcmp(program + layout.branchOffset, record.branchToStateLoad, 10), 0);
    EXPECT_EQ(entry.header, record.launch[0]);
    // The low 22 bits of this word come from the pipeline's record, and the bits above them belong
    // to the program address, so the two are compared apart.
    EXPECT_EQ(entry.program[0] & 0x3FFFFF, record.launch[1]);
    // The program address is that of this command's own prologue, 2^36 above the address of the
    // buffer.
    EXPECT_EQ(CDM::readProgramAddress(entry.program.data()),
              commands->buffer().gpuAddress() + bit(36) + layout.programs.offsetOf(2));

    // The sides of an image block become powers of two, and 64 KiB are no granules with the flag set.
    variant.imageblock_bytes_per_thread = 6;
    // Set again so that the command picks up the image block bytes just changed in the variant.
    command->setComputePipelineState(*pipeline);
    command->setImageblockWidth(3, 5);
    // The kernel's 64 bytes and the first two lengths, 16 and 32, make 112, so the total is
    // exactly 65536. The expected word has the memory flag but no size.
    command->setThreadgroupMemoryLength(65536 - 112, 2);
    const SpecLM expected = SpecLM{.hasLocalMemory = true}.setImageBlock(SpecLM::encodeImageBlockData(2, 1, 4, 8));
    EXPECT_EQ(loadUnaligned<uint64_t>(program), expected.encode());

    // After a reset, the threads of the last dispatch need no memory.
    command->setThreadgroupMemoryLength(0, 2);
    // At 128 bytes for each thread, these 1024 threads would need 128 KiB, twice the 64 KiB
    // reached above. The 64 threads dispatched at the end need 8 KiB, so the thread count must not
    // outlive the reset.
    command->concurrentDispatchThreads({1024, 1, 1}, {1024, 1, 1});
    command->reset();
    command->setComputePipelineState(*indirectKernel("program: {lm_spill_bytes: 128}"));
    command->concurrentDispatchThreads({64, 1, 1}, {64, 1, 1});
}

TEST_F(IndirectCommands, DrawsReadBackUntilTheyAreReset) {
    for (const uint32_t shape : {kOwnState, kInheritPipeline}) {
        const Commands commands = newCommands(*device, kEveryDrawType, shape | kDynamicStrides);
        const auto command = device->newIndirectRenderCommandEncoderWithBuffer(*commands)->objectAtIndexSubscript(1);
        for (const NYQPrimitiveType type : {Point, Line, LineStrip, Triangle, TriangleStrip, TriangleFan, Quad}) {
            command->drawPrimitives(type, 1, 2, 3, 4);
            // Quads don't keep their type and read back as points, while the other types come back
            // unchanged.
            EXPECT_EQ(command->drawArguments(), (NYQIndirectDrawArguments{type == Quad ? Point : type, 1, 2, 3, 4}));
        }
        command->drawIndexedPrimitives(LineStrip, 6, NYQIndexType::UInt32, *buffer, 64, 2, -5, 7);
        EXPECT_EQ(command->getCommandType(), 2u);
        EXPECT_EQ(command->drawIndexedArguments(),
                  (NYQIndirectDrawIndexedArguments{LineStrip, 6, NYQIndexType::UInt32, address + 64, 2, -5, 7}));

        command->drawPatches(patches(0.5f));
        EXPECT_EQ(command->getCommandType(), 4u);
        // Without a patch index buffer, the address reads as the fixed pattern 0x1EEEE1111 instead
        // of 0.
        EXPECT_EQ(command->drawPatchesArguments(), (NYQIndirectDrawPatchesArguments{3, 4, 5, 0x1EEEE1111, 6, 7}));
        EXPECT_EQ(command->getTessellationFactorArguments(),
                  (NYQIndirectTessellationFactorArguments{address + 0x80, 24, 0.5f}));
        NYQIndirectPatches indexed = patches();
        indexed.patchIndexBuffer = buffer.get();
        command->drawIndexedPatches(indexed, buffer.get(), 12);
        EXPECT_EQ(command->getCommandType(), 8u);
        EXPECT_EQ(command->drawIndexedPatchesArguments(),
                  (NYQIndirectDrawIndexedPatchesArguments{{3, 4, 5, address, 6, 7}, address + 12}));

        command->drawMeshThreadgroups({2, 3, 4}, {5, 6, 7}, {8, 9, 10});
        EXPECT_EQ(command->getCommandType(), 128u);
        EXPECT_EQ(command->drawMeshThreadgroupsArguments(),
                  (NYQIndirectDrawMeshArguments{{2, 3, 4}, {5, 6, 7}, {8, 9, 10}}));
        command->drawMeshThreads({64, 1, 1}, {4, 1, 1}, {32, 1, 1});
        EXPECT_EQ(command->getCommandType(), 256u);
        // The object size of 4 isn't kept and reads back as 1 by 1 by 1.
        EXPECT_EQ(command->drawMeshThreadsArguments(),
                  (NYQIndirectDrawMeshArguments{{64, 1, 1}, {1, 1, 1}, {32, 1, 1}}));
        // The threads are divided by the mesh size: 64 / 32 = 2 threadgroups.
        EXPECT_EQ(commands->command(1).at(commands->renderLayout().meshDispatches).meshThreadgroups[0], 2u);

        for (const bool byRange : {false, true}) {
            // Encoded anew in each round, so that the second reset also starts from a full
            // command.
            encodeEverything(*command);
            EXPECT_TRUE(command->hasBarrier());
            byRange ? commands->resetWithRange({1, 1}) : command->reset();
            EXPECT_FALSE(command->getCommandType() || command->hasBarrier() || command->getVertexBufferAtIndex(1) ||
                         command->getFragmentBufferAtIndex(0));
            // Here the two resets differ: reset() clears the object buffer and the attribute
            // stride, while resetWithRange leaves both. What the lines around this check is
            // cleared by either.
            EXPECT_EQ(command->getObjectBufferAddressAtIndex(2), byRange ? address + 8 : 0);
            EXPECT_EQ(command->getVertexAttributeStrideAtIndex(1), byRange ? 16 : 0);
            EXPECT_EQ(command->drawArguments(), NYQIndirectDrawArguments{});
            EXPECT_EQ(command->drawMeshThreadsArguments(), NYQIndirectDrawMeshArguments{});
        }
    }
}

TEST_F(IndirectCommands, AnInheritingDrawWritesItsWholeEntry) {
    const Ref<NYQBuffer> indices = device->newBufferWithLength(4096);
    // Gives the buffer a program address that can be recognized in the index draw: 0x123456789A00
    // + 0x40 puts 0x12 in its last word, 0x34 at the end of its header and 0x56789A40 in between.
    indices->res().programAddress = 0x123456789A00;
    const Commands commands = newCommands(*device, kEveryDrawType, kInheritPipeline);
    const RenderIndirectLayout& layout = commands->renderLayout();
    const IndirectCommandView at = commands->command(1);
    const auto command = commands->indirectRenderCommandAtIndex(1);
    // Splits a program address as the state words hold it: low takes bits 6 to 37, and high puts
    // the bits from 38 up at bit 22 and above.
    const auto high = [&](auto programs) { return (at.addressIn(programs) >> 16) & 0xFFC00000; };
    const auto low = [&](auto programs) { return static_cast<uint32_t>(at.addressIn(programs) >> 6); };
    const GpuAddress state = commands->buffer().gpuAddress() + layout.pipelineState.offsetOf(1);
    // Fills the words that a draw doesn't need, because an entry has a fixed length of 24 words
    // and draws differ in size.
    constexpr uint32_t kPad = 0x20000000;

    // Skips the five words before the mesh stages. The draw stores total threads beside the group
    // size: 2 * 5 = 10, 3 * 6 = 18 and 4 * 7 = 28.
    command->drawMeshThreadgroups({2, 3, 4}, {5, 6, 7}, {1, 1, 1});
    EXPECT_THAT(
        at.table(layout.entries).subspan(5),
        ElementsAre(0x40000A00, high(layout.objectPrograms), low(layout.objectPrograms), high(layout.meshPrograms),
                    low(layout.meshPrograms), 0, 0, 0, 0, 0x70000000, 10, 18, 28, 5, 6, 7, kPad, kPad, kPad));

    const test::AllocationCounter allocations;
    // This draw replaces the mesh draw in the same entry. The full comparison shows that no mesh
    // words remain, as unused places hold the filler again, and that encoding needs no allocation.
    command->drawIndexedPrimitives(TriangleStrip, 6, NYQIndexType::UInt16, *indices, 0x40, 2, 5, 0);
    EXPECT_EQ(allocations.count(), 0u);
    EXPECT_THAT(at.table(layout.entries),
                ElementsAre(kPad, 0x300 | state >> 32, static_cast<uint32_t>(state), 0x400 | state >> 32,
                            static_cast<uint32_t>(state + 12), 0x40000040, high(layout.vertexPrograms),
                            low(layout.vertexPrograms), 0x40000001, 0xFFFF, kPad, kPad, kPad, kPad, 0x61F30934,
                            0x56789A40, 6, 2, 5, 0x3FF, 0x12, kPad, kPad, kPad));
    command->drawPrimitives(Point, 0, 1, 1, 0);
    // The seven words form two groups: the entry points to the first and, 12 bytes further, to the
    // fourth, which is 0x48.
    EXPECT_THAT(at.table(layout.pipelineState), ElementsAre(0x00100000, high(layout.fragmentPrograms),
                                                            low(layout.fragmentPrograms), 0x48, 0, 4u << 28, 4u << 28));

    // Scales are stored as half floats, rounded to nearest with ties towards zero. In units of
    // 2^-24, 3.5 gives 3 and 0.5 gives 0, but 0.5625 gives 1. 65519 stays at the largest finite
    // value, 70000 becomes infinity, and 0x1.FFFp-15 rounds up to the smallest normal number,
    // 0x400.
    for (const auto& [scale, half] : {std::pair{1.f, 0x3C00u},
                                      {65519.f, 0x7BFF},
                                      {70000.f, 0x7C00},
                                      {0x3.8p-24f, 3},
                                      {-0x1.8p-24f, 0x8001},
                                      {0x1.2p-25f, 1},
                                      {0x1p-25f, 0},
                                      {0x1.FFFp-15f, 0x400}}) {
        command->drawPatches(patches(scale));
        EXPECT_THAT(at.table(layout.entries).subspan(8, 3), ElementsAre(0x40000080, half, kPad)) << scale;
    }
}

TEST_F(IndirectCommands, ObjectMemoryOf64KiBIsEncodedAsNone) {
    const Commands commands = newCommands(*device, 128);
    const RenderIndirectLayout& layout = commands->renderLayout();
    const auto command = commands->indirectRenderCommandAtIndex(0);
    command->setObjectThreadgroupMemoryLength(16, 0);
    // Memory is counted in units of 64 bytes: 65472 is 1023 of them, and 1023 << 8 with bit 7 set
    // gives 0x3FF80. One unit more leaves the field at zero, with bit 7 clear as well.
    for (const auto& [total, field] : {std::pair{65472u, 0x3FF80u}, {65536, 0}}) {
        command->setObjectThreadgroupMemoryLength(total - 16, 30);
        EXPECT_EQ(loadUnaligned<uint64_t>(&commands->command(0).at(layout.objectPrograms)) >> 32 & 0x3FF80, field);
        // The offset of index 30 counts what lies before it, the 16 bytes of index 0, and not its
        // own length.
        EXPECT_EQ(commands->command(0).slot(layout.objectThreadgroupOffsets, 30), 0x80000010);
    }
}

TEST_F(IndirectCommands, WhatABufferLacksChangesNothing) {
    for (const uint32_t shape : {kDynamicStrides, kInheritBuffers}) {
        // One buffer takes plain draws and the other mesh draws, so each lacks the stages that the
        // other has.
        const Commands vertices = newCommands(*device, 1, shape), meshes = newCommands(*device, 128, shape);
        const auto before = std::pair(bytesOf(vertices), bytesOf(meshes));
        // Catches the reports of the calls up to the next recorder, which are not counted.
        const sys::Recorder inheritance;
        const auto draw = vertices->indirectRenderCommandAtIndex(1), mesh = meshes->indirectRenderCommandAtIndex(1);
        draw->setObjectBuffer(buffer.get(), 0, 0);
        draw->setMeshBuffer(buffer.get(), 0, 0);
        draw->setObjectThreadgroupMemoryLength(64, 0);
        draw->setToolsDispatchBufferSPI(1, 0, NYQRenderStageObject | NYQRenderStageMesh | NYQRenderStageTile);
        draw->setTileArguments(buffer.get(), 0, 0);
        mesh->setVertexBuffer(buffer.get(), 0, 16, 0);
        mesh->setToolsDispatchBufferSPI(1, 0, NYQRenderStageVertex);
        EXPECT_FALSE(draw->getObjectBufferAddressAtIndex(0) || draw->getMeshBufferAddressAtIndex(0) ||
                     draw->getObjectThreadgroupMemoryLengthAtIndex(0) || draw->getFragmentBufferAtIndex(0) ||
                     mesh->getVertexBufferAtIndex(0));

        // A second recorder, so that its list holds just the failures of the three calls below,
        // the getter included.
        const sys::Recorder recorder;
        draw->setCullMode(NYQCullMode::Back);
        draw->setViewport({});
        EXPECT_THAT(draw->getBlendColor(), testing::Each(0));
        EXPECT_EQ(recorder.failures(), std::vector<std::string>(3, "APINotSupported: API is not supported"));
        // Compares the whole contents, so ignored calls must not have written anywhere in either
        // buffer.
        EXPECT_TRUE(before == std::pair(bytesOf(vertices), bytesOf(meshes)));
    }
    // An ordinary buffer isn't an indirect command buffer, so the result is null.
    EXPECT_FALSE(device->newIndirectRenderCommandEncoderWithBuffer(*buffer));
}

TEST_F(IndirectCommands, TheDevicesTableNamesEachBufferWhileItLives) {
    Mempool& table = core.indirectCommandBufferTable;
    const auto free = table.freeIntervals();
    const uint64_t bytes = device->currentAllocatedSize();
    sys::FaultTrigger& resources = travikControl().fault(TravikFailure::Resource);
    // Lets the first resource allocation fail, then the second, and so on. Once the trigger is
    // still armed after a creation, fewer than nth allocations took place, and each step has
    // failed once.
    for (uint64_t nth = 1; !resources.armed(); ++nth) {
        resources.failNth(nth);
        const Commands commands = newCommands(*device, 1);
        // Creation succeeds exactly when the fault hasn't fired. A failed step must give null and
        // not a half-made buffer.
        EXPECT_EQ(static_cast<bool>(commands), resources.armed());
    }
    resources.disarm();
    // The last round made a buffer and released it, the others failed on the way. After both, the
    // device's memory and the free slots of the table must be as before.
    EXPECT_EQ(device->currentAllocatedSize(), bytes);
    EXPECT_EQ(table.freeIntervals().size(), free.size());
    EXPECT_EQ(table.freeIntervals()[0].count, free[0].count);

    NYQIndirectCommandBufferDescriptor descriptor = commandsOf(32);
    // Asks for a slot by number instead of taking a free one, and the table must then hold the
    // buffer's GPU address at 40.
    descriptor.resourceIndex = 40;
    const auto plain = device->newIndirectCommandBufferWithDescriptor(
        descriptor, 0, NYQResourceOutsideAperture | NYQResourceStorageModePrivate);
    EXPECT_EQ(table.read<uint64_t>(40), ZQVQ7TFamilyIndirectCommandBuffer::of(*plain).buffer().gpuAddress());
}

TEST_F(IndirectCommands, ThreadsNeverShareASlot) {
    const Pipeline pipeline = indirectKernel();
    // The objects are released at the end of each round, so slots go back and forth between the
    // threads while others are being taken. If two live objects had the same slot, one of them
    // would read the other's identifier there.
    test::runOnThreads(8, [&](unsigned) {
        for (int round = 0; round < 40; ++round) {
            const Commands commands = newCommands(*device, 1);
            const auto visible = pipeline->newVisibleFunctionTableWithDescriptor({{1}});
            const auto intersection = pipeline->newIntersectionFunctionTableWithDescriptor({{1}});
            EXPECT_EQ(core.indirectCommandBufferTable.readOrZero<uint64_t>(commands->resourceIndex()),
                      commands->uniqueIdentifier());
            EXPECT_EQ(core.visibleFunctionTables.readOrZero<uint64_t>(visible->resourceIndex()),
                      visible->uniqueIdentifier());
            EXPECT_EQ(core.intersectionFunctionTables.readOrZero<uint64_t>(intersection->resourceIndex()),
                      intersection->uniqueIdentifier());
        }
    });
}

}  // namespace
}  // namespace ZQV
