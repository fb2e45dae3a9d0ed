/*
 * Checks the layout of argument buffers and the encoder that fills them. A layout turns a
 * structure type into a map from member index to byte offset. The encoder writes objects at those
 * offsets from the base that setArgumentBuffer gave it, and the layout's read-back methods turn
 * the same bytes into addresses and identifiers again. The tests also cover unknown indices,
 * offsets outside the buffer and unsuitable objects, which are to end in a report or a zero.
 */
#include "hardware/shader/zqvs_argument_layout.h"
#include "platform/system/recorder.h"
#include "tests/indirect/command_fixture.h"
#include "tests/programs/pipeline_fixture.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/texture_fixture.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/argument_encoder.h>

namespace ZQV {
namespace {

using ArgumentEncoder = PipelineTest;

NYQMemberType argumentOf(NYQArgumentType type) {
    return {.indirectArgumentType = {type}};
}

// The stride is fixed at 8 bytes, so this fits only elements that take a single 64-bit word.
NYQMemberType arrayOf(const NYQMemberType& element, uint64_t length) {
    return {.dataType = NYQDataType::Array,
            .arrayType = std::make_shared<NYQArrayType>(NYQArrayType{element, length, 8})};
}

TEST_F(ArgumentEncoder, ALayoutFindsScatteredIdsAndAllocatesOnlyBeyondSixteen) {
    NYQStructType type;
    for (uint32_t count = 1; count <= 70; ++count) {
        // Offsets start at 8, so that no member's offset can be mistaken for the 0 that stands for
        // a missing one. The loop below asks for indices on both sides of the range to see that 0.
        type.members.push_back({count << 20, 8 * count, argumentOf(NYQArgumentType::Texture)});
        // Counting starts after push_back, whose own allocation would otherwise be blamed on the
        // layout.
        const test::AllocationCounter allocations;
        const IndirectArgumentLayout layout(type);
        EXPECT_EQ(allocations.count() != 0, count > 16);
        for (uint32_t field = 0; field <= count + 1; ++field) {
            ASSERT_EQ(layout.offsetOf(field << 20), field <= count ? 8 * field : 0);
        }
    }
}

TEST_F(ArgumentEncoder, WritesNothingOutsideItsBuffer) {
    const auto layout = device->newIndirectArgumentBufferLayoutWithStructType(
        {{{0, 0, argumentOf(NYQArgumentType::Texture)}, {1, 8, argumentOf(NYQArgumentType::Texture)}}});
    const auto encoder = device->newArgumentEncoderWithLayout(*layout);
    const auto buffer = device->newBufferWithLength(32);
    const sys::Recorder reports;
    const auto reportsWith = [&](NYQBuffer* target, uint64_t offset) {
        // The recorder keeps what earlier calls reported, so the result has to be a difference.
        const size_t before = reports.failures().size();
        encoder->setArgumentBuffer(target, offset);
        encoder->setTexture(nullptr, 0);
        encoder->setTexture(nullptr, 1);
        EXPECT_EQ(encoder->constantDataAtIndex(1) != nullptr, target && offset < 24);
        return reports.failures().size() - before;
    };
    // The two members take 16 of the 32 bytes. From 16 they end exactly at 32. From 24 member 0
    // still fits and member 1 would start at 32. From UINT64_MAX the sum wraps, for member 1 to 7,
    // which a plain comparison with the length would accept.
    EXPECT_EQ(reportsWith(buffer.get(), 16), 0u);
    EXPECT_EQ(reportsWith(buffer.get(), 24), 2u);
    EXPECT_EQ(reportsWith(buffer.get(), UINT64_MAX), 3u);
    EXPECT_EQ(reportsWith(nullptr, 0), 3u);
}

TEST_F(ArgumentEncoder, ABufferOfTheEncodedLengthHoldsMembersInAnyOrder) {
    const auto layout = device->newIndirectArgumentBufferLayoutWithStructType(
        {{{0, 8, argumentOf(NYQArgumentType::Texture)}, {1, 0, argumentOf(NYQArgumentType::Texture)}}});
    // Member 0 ends at 16 and member 1, though listed last, at 8. The length is the furthest end.
    EXPECT_EQ(layout->encodedLength(), 16u);
}

TEST_F(ArgumentEncoder, AStructureOfConstantsMayBeDescribedAsAWhole) {
    const NYQMemberType constants{NYQDataType::Struct, {NYQArgumentType::ConstantData, NYQDataType::Struct, 64, 16}};
    // The structure comes without a list of members, so its length is taken from the argument's 64
    // bytes: 16 + 64 = 80.
    const IndirectArgumentLayout layout({{{0, 8, argumentOf(NYQArgumentType::Texture)}, {1, 16, constants}}});
    ASSERT_TRUE(layout.find(1));
    EXPECT_EQ(layout.find(1)->offset, 16u);
    EXPECT_EQ(layout.encodedLength(), 80u);
}

TEST_F(ArgumentEncoder, EachStructureOfAnArrayHasItsOwnIds) {
    const auto pair = std::make_shared<NYQStructType>(
        NYQStructType{{{1, 0, argumentOf(NYQArgumentType::Texture)}, {0, 8, argumentOf(NYQArgumentType::Buffer)}}});
    const NYQMemberType element{.dataType = NYQDataType::Struct, .structType = pair};
    const IndirectArgumentLayout layout(
        {{{0, 0, {.dataType = NYQDataType::Array, .arrayType = std::make_shared<NYQArrayType>(element, 2, 16)}}}});
    // Each element takes as many indices as its structure has members, here two, so indices 2 and
    // 3 belong to element 1, which starts 16 bytes on. Within an element index 0 lies at 8 and
    // index 1 at 0, which gives 8, 0, 16 + 8 and 16 + 0.
    const std::array offsets{layout.offsetOf(0), layout.offsetOf(1), layout.offsetOf(2), layout.offsetOf(3)};
    EXPECT_THAT(offsets, testing::ElementsAre(8, 0, 24, 16));
}

TEST_F(ArgumentEncoder, WhatTheCPUCannotSeeReadsAsNothing) {
    const auto layout =
        device->newIndirectArgumentBufferLayoutWithStructType({{{0, 8, argumentOf(NYQArgumentType::Texture)}}});
    const auto hidden = device->newBufferWithLength(64, NYQResourceStorageModePrivate);
    EXPECT_EQ(layout->uniqueIdentifierForTextureAtIndex(0, *hidden, 0), 0u);
    // Read from offset 4, the member would span bytes 12 to 20 of a buffer of 16.
    EXPECT_EQ(layout->uniqueIdentifierForTextureAtIndex(0, *device->newBufferWithLength(16), 4), 0u);
}

TEST_F(ArgumentEncoder, ToolsReadBackEveryKindOfObject) {
    using Argument = NYQArgumentType;
    const auto inner = std::make_shared<NYQStructType>(NYQStructType{{
        {0, 0, argumentOf(Argument::Texture)},
        {1, 8, argumentOf(Argument::Sampler)},
        {2, 16, {NYQDataType::ComputePipeline}},
        {3, 24, argumentOf(Argument::VisibleFunctionTable)},
        {4, 32, argumentOf(Argument::IntersectionFunctionTable)},
        {5, 40, argumentOf(Argument::InstanceAccelerationStructure)},
        {6, 48, {NYQDataType::DepthStencilState}},
    }});
    // An embedded structure shifts its members' indices by its own, so 0 to 6 of inner become 10
    // to 16, and the array of 40 takes 20 to 59. A pointer takes just one index. The bytes follow
    // on without gaps: 8 + 56 = 64 and 64 + 40 * 8 = 384.
    const auto layout = device->newIndirectArgumentBufferLayoutWithStructType({{
        {0, 0, {.dataType = NYQDataType::Pointer, .structType = inner}},
        {10, 8, {.dataType = NYQDataType::Struct, .structType = inner}},
        {20, 64, arrayOf({NYQDataType::IndirectCommandBuffer}, 40)},
        {60, 384, arrayOf({.dataType = NYQDataType::Pointer, .structType = inner}, 2)},
    }});
    const auto encoder = device->newArgumentEncoderWithLayout(*layout);
    const auto buffer = device->newBufferWithLength(256 + encoder->encodedLength());
    const std::span bytes(static_cast<uint8_t*>(buffer->contents()), buffer->length());
    // Zeros would hide a null that was written by mistake.
    std::ranges::fill(bytes, 0xFF);
    encoder->setArgumentBuffer(buffer.get(), 256);
    EXPECT_EQ(encoder->constantDataAtIndex(11), &bytes[256 + 16]);
    EXPECT_EQ(encoder->newArgumentEncoderForBufferAtIndex(0)->encodedLength(), 56u);
    EXPECT_TRUE(encoder->newArgumentEncoderForBufferAtIndex(61));
    // Index 10 is the embedded structure's texture and not a pointer, so there is no encoder for
    // it.
    EXPECT_FALSE(encoder->newArgumentEncoderForBufferAtIndex(10));

    {
        const sys::Recorder log;
        // Index 1 falls in the gap between 0 and 10 and is reported. Index 16 does exist, but a
        // null depth stencil state is neither reported nor written, as the untouched bytes show.
        encoder->setBuffer(buffer.get(), 8, 1);
        encoder->setDepthStencilState(nullptr, 16);
        EXPECT_THAT(log.failures(), testing::ElementsAre("An argument encoder has no member with index 1"));
    }
    EXPECT_THAT(bytes, testing::Each(0xFF));

    NYQComputePipelineDescriptor descriptor = kernel();
    // Without this flag the encoder refuses the pipeline, as the end of the test shows.
    descriptor.supportIndirectCommandBuffers = true;
    const Pipeline pipeline = create(descriptor);
    const auto texture = device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 4, 4));
    const auto sampler = device->newSamplerStateWithDescriptor({});
    const auto visible = pipeline->newVisibleFunctionTableWithDescriptor({{1}});
    const auto intersection = pipeline->newIntersectionFunctionTableWithDescriptor({{1}});
    const auto structure = device->newAccelerationStructureWithSize(65536);
    const test::AllocationCounter allocations;
    // The offset lies far beyond the buffer's length and needs more than 32 bits. The read-back
    // below shows that it is added in full.
    encoder->setBuffer(buffer.get(), uint64_t{1} << 32, 0);
    EXPECT_EQ(allocations.count(), 0u);
    encoder->setTexture(texture.get(), 10);
    encoder->setSamplerState(sampler.get(), 11);
    encoder->setComputePipelineState(pipeline.get(), 12);
    encoder->setVisibleFunctionTable(visible.get(), 13);
    encoder->setIntersectionFunctionTable(intersection.get(), 14);
    encoder->setAccelerationStructure(structure.get(), 15);

    // More of them than their table had slots at first.
    std::vector<Commands> owners;
    // The null in front must read back as zero. With the 39 objects that follow it fills indices
    // 20 to 59.
    std::vector<const NYQIndirectCommandBuffer*> commands{nullptr};
    while (commands.size() < 40) {
        commands.push_back(owners.emplace_back(newCommands(*device, commands.size() % 2 ? 1 : 32)).get());
    }
    encoder->setIndirectCommandBuffers(commands, 20);

    EXPECT_EQ(layout->virtualAddressForBufferAtIndex(0, *buffer, 256), buffer->gpuAddress() + (uint64_t{1} << 32));
    EXPECT_EQ(layout->uniqueIdentifierForTextureAtIndex(10, *buffer, 256), texture->gpuResourceID());
    EXPECT_EQ(layout->uniqueIdentifierForSamplerAtIndex(11, *buffer, 256), sampler->gpuResourceID());
    EXPECT_EQ(layout->uniqueIdentifierForComputePipelineAtIndex(12, *buffer, 256), pipeline->uniqueIdentifier());
    EXPECT_EQ(layout->uniqueIdentifierForVisibleFunctionTableAtIndex(13, *buffer, 256), visible->uniqueIdentifier());
    EXPECT_EQ(layout->uniqueIdentifierForIntersectionFunctionTableAtIndex(14, *buffer, 256),
              intersection->uniqueIdentifier());
    EXPECT_EQ(layout->uniqueIdentifierForInstanceAccelerationStructureAtIndex(15, *buffer, 256),
              structure->gpuAddress());
    for (uint32_t index = 0; index < commands.size(); ++index) {
        EXPECT_EQ(layout->uniqueIdentifierForIndirectCommandBufferAtIndex(20 + index, *buffer, 256),
                  commands[index] ? commands[index]->uniqueIdentifier() : 0);
    }
    // No call has written member 16, so its word is still all ones.
    EXPECT_EQ(layout->uniqueIdentifierForRenderPipelineAtIndex(16, *buffer, 256), 0u) << "beyond the table";

    const NYQBuffer* pair[] = {nullptr, buffer.get()};
    // The null buffer gets an offset to show that the offset is dropped with it: the member reads
    // 0 and not 64.
    const uint64_t offsets[] = {64, 24};
    encoder->setBuffers(pair, offsets, 60);
    EXPECT_EQ(layout->virtualAddressForBufferAtIndex(60, *buffer, 256), 0u);
    EXPECT_EQ(layout->virtualAddressForBufferAtIndex(61, *buffer, 256), buffer->gpuAddress() + 24);

    encoder->setBuffer(nullptr, 64, 0);
    EXPECT_EQ(layout->virtualAddressForBufferAtIndex(0, *buffer, 256), 0u);

    const sys::Recorder log;
    // Index 12 held a valid pipeline until here. A refused one clears the member instead of
    // leaving the old one in place.
    encoder->setComputePipelineState(create(kernel()).get(), 12);
    EXPECT_EQ(log.failures().size(), 1u) << "Indirect commands can't use it";
    EXPECT_EQ(layout->uniqueIdentifierForComputePipelineAtIndex(12, *buffer, 256), 0u);
}

}  // namespace
}  // namespace ZQV
