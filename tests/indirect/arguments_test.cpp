/*
 * Checks the two ways in which shader arguments are stored: an argument table that keeps its
 * sections in one block of memory, and argument buffers that an encoder fills by a struct layout.
 * The table tests write through the public setters and then read the raw block, or let the
 * argument gatherer and the state load read it. The encoder tests write into a buffer filled with
 * 0xFF and read back through the layout, which must be given the same buffer and offset as the
 * encoder. Allocation counters and an injected fault cover the paths where memory matters.
 */
#include "hardware/shader/zqvs_argument_layout.h"
#include "indirect/zqva_argument_table.h"
#include "platform/system/fault.h"
#include "tests/indirect/command_fixture.h"
#include "tests/programs/pipeline_fixture.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/texture_fixture.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/argument_encoder.h>

namespace ZQV {
namespace {

class ArgumentTable : public DeviceTest {
protected:
    // Two buffers, one texture and one sampler, with initialized bindings and attribute strides.
    // The byte offsets in the first test follow from these counts.
    const Ref<NYQ4ArgumentTable> table = device->newArgumentTableWithDescriptor({2, 1, 1, true, true});
    // Refers to the object behind the table, so whatever a setter does through the table shows
    // here at once.
    const ConfigurableLayoutUserArgumentTable& impl = ZQVQ7TFamilyArgumentTable_nyqnext::implOf(*table);
};

TEST_F(ArgumentTable, HoldsItsSectionsInOneBlock) {
    const auto sampler = device->newSamplerStateWithDescriptor({});
    table->setAddress(0x1000, 24, 1);
    table->setSamplerState(sampler->gpuResourceID(), 0);
    const ArgumentSections sections = impl.sections(nullptr);
    const uint8_t* block = sections.base(SectionType::Buffers);
    // Two addresses take bytes 0 to 16, the texture record 16 to 144, the sampler 144 to 176 and
    // two 4-byte strides the rest up to 184.
    EXPECT_EQ(impl.storageBytes(), 184u);
    EXPECT_EQ(sections.base(SectionType::AttributeStrides), block + 176);
    // Slot 1 was given stride 24, and its stride lies 4 bytes into the last section.
    EXPECT_EQ(loadUnaligned<uint32_t>(block + 180), 24u);
    // No texture was set, so the slot holds the null texture's descriptor, which lies 64 bytes
    // into the record at 16.
    EXPECT_EQ(loadUnaligned<TextureWords>(block + 16 + 64), core.nullTexture.readDescriptor);
    EXPECT_EQ((loadUnaligned<std::array<uint64_t, 2>>(block + 144)),
              (std::array{sampler->gpuResourceID(), ZQVQ7TFamilySampler::implOf(*sampler).word()}));

    // Without a section for strides the 24 has nowhere to go, yet the address must still be
    // stored.
    const auto withoutStrides = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1});
    withoutStrides->setAddress(0x2000, 24, 0);
    uint64_t address = 0;
    withoutStrides->getBufferBindings({&address, 1});
    EXPECT_EQ(address, 0x2000u);

    // With host allocation failing, a table that has a slot comes back null, while one without
    // slots can still be made.
    sys::systemFaults().hostAllocation.failAlways();
    EXPECT_FALSE(device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1}));
    EXPECT_TRUE(device->newArgumentTableWithDescriptor({}));
}

TEST_F(ArgumentTable, SlotsThatItLacksReadZero) {
    const auto small = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1, .maxTextureBindCount = 1});
    const auto& contents = ZQVQ7TFamilyArgumentTable_nyqnext::implOf(*small);
    EXPECT_EQ(contents.storageBytes(), 8 + sizeof(TextureArgument));
    small->setAddress(0x1000, 0);
    small->setTexture(device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 64, 20))->gpuResourceID(),
                      0);

    using enum SectionType;
    // The second number counts 64-bit words within the section, so entry(Textures, 8) is byte 64
    // of the first texture record, where its read descriptor starts.
    const auto entry = [](SectionType section, uint32_t word) { return DriverArgumentOffset::make(section, word); };
    const auto lastOf = [&](SectionType section) {
        return entry(section, FixedLayoutSections::kSizes[toUnderlying(section)] / 8 - 1);
    };
    // These patches start within the sections of the fixed layout, but the small table has one
    // buffer and one texture. Buffer word 1, texture word 16 and the last word of each section lie
    // outside what it stores.
    const SegmentedArgumentGatherer<uint64_t> inside({entry(Buffers, 0), entry(Textures, 8), lastOf(Samplers)},
                                                     FixedLayoutSections::kSizes),
        beyond({entry(Buffers, 0), entry(Buffers, 1), lastOf(Buffers), entry(Textures, 8), entry(Textures, 16),
                lastOf(Textures), lastOf(Samplers), lastOf(AttributeStrides)},
               FixedLayoutSections::kSizes);
    // The array is used for both gathers. After the first, word 1 holds the descriptor, and the
    // second expects 0 there, so a slot that the table lacks has to be written as zero and not
    // skipped.
    std::array<uint64_t, 8> words{};
    const uint64_t descriptor = contents.textures()[0].readDescriptor[0];
    inside.gatherArguments(reinterpret_cast<uint8_t*>(words.data()), contents.sections(nullptr));
    EXPECT_EQ(words, (std::array<uint64_t, 8>{0x1000, descriptor}));
    beyond.gatherArguments(reinterpret_cast<uint8_t*>(words.data()), contents.sections(nullptr));
    EXPECT_EQ(words, (std::array<uint64_t, 8>{0x1000, 0, 0, descriptor}));

    // A state load reads buffer addresses straight from the table.
    using Encoder = ESLStateLoadEncoderGen2;
    constexpr size_t kBufferBytes = FixedLayoutSections::kSizes[toUnderlying(Buffers)];
    Encoder encoder(ProgramVariantType::Compute);
    // Of these slots the small table has just the first. Doubling the slot gives each load
    // registers of its own.
    for (const uint32_t slot : {0u, 3u, 30u}) {
        encoder.addBufferPointerLoad(Encoder::Register::general(2 * slot), 0, Encoder::kUserTable + slot);
    }
    encoder.finish();
    encoder.dropPatchesOutside(kBufferBytes, 0);
    const ProgramView view{.encoder = encoder};
    // Both programs start as the same zeros, so bytes that neither emitter writes can't make them
    // differ.
    std::vector<uint8_t> program(view.programBytes()), expected = program;
    // This is what a table of full size would hold: one address and zeros behind it. The program
    // built from the one-slot table must match it byte for byte, which means that slots 3 and 30
    // load zero.
    const std::array<uint64_t, kBufferBytes / 8> addresses{0x1000};
    encoder.emitUscStateLoad(expected.data(), 0, addresses.data(), nullptr);
    view.emitStateLoad(program.data(), 0, contents.sections(nullptr));
    EXPECT_EQ(program, expected);
}

TEST(EarlyArgumentTable, HoldsTheNullDescriptorsOfTheFinishedDevice) {
    const Ref<ZQVDeviceBase> device = newTestDevice();
    const auto table = device->newArgumentTableWithDescriptor({.maxTextureBindCount = 1, .initializeBindings = true});
    const TextureWords& null = ZQVQ7TFamilyArgumentTable_nyqnext::implOf(*table).textures()[0].readDescriptor;
    EXPECT_EQ(null, Device::of(*device).nullTexture.readDescriptor);
    // Rules out that the comparison above holds merely because both descriptors are still zero.
    EXPECT_NE(null, TextureWords{});
}

TEST_F(ArgumentTable, DescribesATextureLikeTheClassicTable) {
    using enum NYQPixelFormat;
    auto multisample = plainTexture(RGBA8, 64, 32);
    multisample.textureType = NYQTextureType::Type2DMultisample;
    multisample.sampleCount = 4;
    auto compressed = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(RGBA8, 256, 256, false);
    compressed.resourceOptions = NYQResourceStorageModePrivate;
    std::vector textures{device->newTextureWithDescriptor(plainTexture(RGBA8, 64, 20, true)),
                         device->newTextureWithDescriptor(multisample), device->newTextureWithDescriptor(compressed)};
    // A 64-pixel texture has 7 levels, 64 down to 1. Each view starts one level later and runs to
    // the last, from {0, 7} to {6, 1}.
    for (uint64_t level = 0; level < 7; ++level) {
        textures.push_back(
            textures[0]->newTextureViewWithPixelFormat(RGBA8, NYQTextureType::Type2D, {level, 7 - level}, {0, 1}));
    }

    // Takes the fields that both ways of making a record must agree on. The resource ID is left
    // out and compared by itself below.
    const auto figures = [](const TextureArgument& record) {
        const TextureBindState& s = record.state;
        return std::tuple(s.width, s.height, s.depth, s.arrayLength, s.levelCount, s.sampleCount, s.baseLevel,
                          s.formatFlags, record.identifier, record.readDescriptor, record.writeDescriptor);
    };
    for (const Ref<NYQTexture>& texture : textures) {
        const Texture& classic = ZQVQ7TFamilyTexture::implOf(*texture);
        // The table is given a bare 64-bit ID and has to recover from it what TextureArgument::of
        // reads from the texture itself. Slot 0 is reused for each texture, so leftovers of the
        // one before would show.
        table->setTexture(texture->gpuResourceID(), 0);
        EXPECT_EQ(figures(impl.textures()[0]), figures(TextureArgument::of(classic)));
        EXPECT_EQ(TextureArgument::of(classic).resourceID, texture->res().info.resourceID);
        EXPECT_TRUE(impl.boundTextures().test(0));
        EXPECT_EQ(impl.compressedTextures().test(0), classic.metadata != nullptr);
    }
    // An ID of 0 unbinds: the record returns to the null one, and the slot's bit in the bound set
    // is cleared.
    table->setTexture(0, 0);
    EXPECT_EQ(figures(impl.textures()[0]), figures(TextureArgument::none(core)));
    EXPECT_FALSE(impl.boundTextures().any());
}

TEST_F(ArgumentTable, ACaptureMakesTheNextSetterRaiseTheVersion) {
    table->setAddress(1, 0);
    // This start value makes the first capture report a change whatever the version is. The
    // capture stores the current version in it, so the second one reports none.
    uint64_t recorded = impl.kAlwaysChanged;
    EXPECT_TRUE(impl.captureIfChanged(recorded));
    EXPECT_FALSE(impl.captureIfChanged(recorded));
    table->setTexture(0, 0);
    table->setSamplerState(0, 0);
    // Two setters ran but the version rose by one: the first setter after a capture raises it, and
    // further ones leave it alone until the next capture.
    EXPECT_EQ(impl.version(), recorded + 1);
    EXPECT_TRUE(impl.captureIfChanged(recorded));
}

using ArgumentEncoder = PipelineTest;

NYQMemberType argumentOf(NYQArgumentType type) {
    return {.indirectArgumentType = {type}};
}

// Elements lie 8 bytes apart, so the array of 40 in the last test fills bytes 64 to 384.
NYQMemberType arrayOf(const NYQMemberType& element, uint64_t length) {
    return {.dataType = NYQDataType::Array,
            .arrayType = std::make_shared<NYQArrayType>(NYQArrayType{element, length, 8})};
}

TEST_F(ArgumentEncoder, ALayoutFindsScatteredIdsAndAllocatesOnlyBeyondSixteen) {
    NYQStructType type;
    for (uint32_t count = 1; count <= 70; ++count) {
        // The IDs lie 2^20 apart, too far for a table indexed by ID. Offsets start at 8, so that 0
        // can mean that there is no such member.
        type.members.push_back({count << 20, 8 * count, argumentOf(NYQArgumentType::Texture)});
        // Starts after push_back, so growth of the member list isn't counted as the layout's.
        const test::AllocationCounter allocations;
        const IndirectArgumentLayout layout(type);
        EXPECT_EQ(allocations.count() != 0, count > 16);
        // Field 0 and field count + 1 don't exist and must give offset 0.
        for (uint32_t field = 0; field <= count + 1; ++field) {
            ASSERT_EQ(layout.offsetOf(field << 20), field <= count ? 8 * field : 0);
        }
    }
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
    // Members of an embedded struct are numbered from the index of the struct: inner member 1
    // becomes index 11 at byte 8 + 8 = 16. Array elements count up in the same way, so the second
    // pointer of the last array is 61.
    const auto layout = device->newIndirectArgumentBufferLayoutWithStructType({{
        {0, 0, {.dataType = NYQDataType::Pointer, .structType = inner}},
        {10, 8, {.dataType = NYQDataType::Struct, .structType = inner}},
        {20, 64, arrayOf({NYQDataType::IndirectCommandBuffer}, 40)},
        {60, 384, arrayOf({.dataType = NYQDataType::Pointer, .structType = inner}, 2)},
    }});
    const auto encoder = device->newArgumentEncoderWithLayout(*layout);
    // The arguments start 256 bytes in, so an encoder or layout that ignored the offset would miss
    // them.
    const auto buffer = device->newBufferWithLength(256 + encoder->encodedLength());
    const std::span bytes(static_cast<uint8_t*>(buffer->contents()), buffer->length());
    std::ranges::fill(bytes, 0xFF);
    encoder->setArgumentBuffer(buffer.get(), 256);
    EXPECT_EQ(encoder->constantDataAtIndex(11), &bytes[256 + 16]);
    EXPECT_EQ(encoder->newArgumentEncoderForBufferAtIndex(0)->encodedLength(), 56u);
    EXPECT_TRUE(encoder->newArgumentEncoderForBufferAtIndex(61));
    // Index 10 is the texture at the start of the embedded struct. It doesn't point to other
    // arguments, so it gets no encoder, unlike the pointers at 0 and 61.
    EXPECT_FALSE(encoder->newArgumentEncoderForBufferAtIndex(10));

    // Index 1 names no member, and index 16 is the depth stencil member, given null here. Neither
    // call may write a byte.
    encoder->setBuffer(buffer.get(), 8, 1);
    encoder->setDepthStencilState(nullptr, 16);
    EXPECT_THAT(bytes, testing::Each(0xFF));

    NYQComputePipelineDescriptor descriptor = kernel();
    descriptor.supportIndirectCommandBuffers = true;
    const Pipeline pipeline = create(descriptor);
    const auto texture = device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 4, 4));
    const auto sampler = device->newSamplerStateWithDescriptor({});
    const auto visible = pipeline->newVisibleFunctionTableWithDescriptor({{1}});
    const auto intersection = pipeline->newIntersectionFunctionTableWithDescriptor({{1}});
    const auto structure = device->newAccelerationStructureWithSize(65536);
    const test::AllocationCounter allocations;
    // The offset is far larger than the buffer. It is added in full 64 bits, as the address read
    // back below confirms, and the call must not allocate.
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
    // Entry 0 stays null to check that a null in the list is stored as 0. The others alternate
    // between draw buffers (type 1) and compute buffers (type 32), and owners keeps them alive
    // while this list holds bare pointers.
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
    // Nothing has written index 16, so its bytes are still 0xFF. A stored value that large must
    // give 0 and not be used as a position.
    EXPECT_EQ(layout->uniqueIdentifierForRenderPipelineAtIndex(16, *buffer, 256), 0u) << "beyond the table";

    // A null buffer stores 0 here, and the offset of 64 is dropped.
    encoder->setBuffer(nullptr, 64, 0);
    EXPECT_EQ(layout->virtualAddressForBufferAtIndex(0, *buffer, 256), 0u);
}

}  // namespace
}  // namespace ZQV
