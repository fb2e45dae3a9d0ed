/*
 * Checks how an argument table stores what is set and how programs get it back. A table keeps
 * buffer addresses, textures, samplers and attribute strides back to back in one block, sized by
 * its descriptor. The setters write into that block, and gatherers and state loads fetch words
 * from it by section and position. They may ask for positions that a small table doesn't have,
 * which must read as zero.
 */
#include "bindings/zqva_argument_table.h"
#include "platform/system/recorder.h"
#include "programs/variants/zqvs_program_variant.h"
#include "tests/support/texture_fixture.h"

namespace ZQV {
namespace {

class ArgumentTable : public DeviceTest {
protected:
    const Ref<NYQ4ArgumentTable> table = device->newArgumentTableWithDescriptor({2, 1, 1, true, true});
    // Refers to what table holds, so it has to be declared after it.
    const ConfigurableLayoutUserArgumentTable& impl = ZQVQ7TFamilyArgumentTable_nyqnext::implOf(*table);
};

TEST_F(ArgumentTable, HoldsItsSectionsInOneBlock) {
    const auto sampler = device->newSamplerStateWithDescriptor({.borderColor = NYQSamplerBorderColor::Custom,
                                                                .customBorderColorValue = {1, 2, 3, 4},
                                                                .pixelFormat = NYQPixelFormat::RGBA32UI});
    table->setAddress(0x1000, 24, 1);
    table->setSamplerState(sampler->gpuResourceID(), 0);
    const ArgumentSections sections = impl.sections(nullptr);
    const uint8_t* block = sections.base(SectionType::Buffers);
    // Two addresses take 16 bytes, one texture record 128, one sampler 32 and two strides 8, so
    // the sections start at 0, 16, 144 and 176 and end at 184.
    EXPECT_EQ(impl.storageBytes(), 184u);
    EXPECT_EQ(sections.base(SectionType::AttributeStrides), block + 176);
    EXPECT_EQ(loadUnaligned<uint32_t>(block + 180), 24u);
    // No texture was set, yet the slot holds the null texture's descriptor. It lies 64 bytes into
    // the record, which itself follows 16 bytes of addresses.
    EXPECT_EQ(loadUnaligned<TextureWords>(block + 16 + 64), core.nullTexture.readDescriptor);
    // The entry ends with the custom border colour, whose four 32-bit parts are packed in pairs
    // with the earlier one in the low half.
    EXPECT_EQ((loadUnaligned<std::array<uint64_t, 4>>(block + 144)),
              (std::array{sampler->gpuResourceID(), ZQVQ7TFamilySampler::implOf(*sampler).word(), uint64_t{2} << 32 | 1,
                          uint64_t{4} << 32 | 3}));

    const sys::Recorder log;
    const auto withoutStrides = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1});
    // The table has no strides, so the stride is reported, but the address still takes effect.
    withoutStrides->setAddress(0x2000, 24, 0);
    uint64_t address = 0;
    withoutStrides->getBufferBindings({&address, 1});
    EXPECT_EQ(address, 0x2000u);

    const auto large =
        device->newArgumentTableWithDescriptor({.maxBufferBindCount = 32, .supportAttributeStrides = true});
    // Slot 31 exists in this table, yet its stride is refused and stays 0. The log covers both
    // tables, hence two reports.
    large->setAddress(0x2000, 24, 31);
    EXPECT_EQ(log.failures().size(), 2u);
    EXPECT_EQ(ZQVQ7TFamilyArgumentTable_nyqnext::implOf(*large).attributeStrides()[31], 0u);
}

TEST_F(ArgumentTable, SlotsThatItLacksReadZero) {
    const auto small = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1, .maxTextureBindCount = 1});
    const auto& contents = ZQVQ7TFamilyArgumentTable_nyqnext::implOf(*small);
    EXPECT_EQ(contents.storageBytes(), 8 + sizeof(TextureArgument));
    small->setAddress(0x1000, 0);
    // The reference to the texture ends with this statement. The checks below read only the record
    // in the table.
    small->setTexture(device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 64, 20))->gpuResourceID(),
                      0);

    using enum SectionType;
    const auto entry = [](SectionType section, uint32_t word) { return DriverArgumentOffset::make(section, word); };
    // Finds the last 8-byte word of a section at its full size, which this table doesn't reach.
    const auto lastOf = [&](SectionType section) {
        return entry(section, FixedLayoutSections::kSizes[toUnderlying(section)] / 8 - 1);
    };
    // Word 8 of the textures is byte 64, the read descriptor of slot 0. Word 16 is byte 128, where
    // the record of a second texture would begin.
    const SegmentedArgumentGatherer<uint64_t> inside({entry(Buffers, 0), entry(Textures, 8), lastOf(Samplers)},
                                                     FixedLayoutSections::kSizes),
        beyond({entry(Buffers, 0), entry(Buffers, 1), lastOf(Buffers), entry(Textures, 8), entry(Textures, 16),
                lastOf(Textures), lastOf(Samplers), lastOf(AttributeStrides)},
               FixedLayoutSections::kSizes);
    std::array<uint64_t, 8> words{};
    const uint64_t descriptor = contents.textures()[0].readDescriptor[0];
    inside.gatherArguments(reinterpret_cast<uint8_t*>(words.data()), contents.sections(nullptr));
    EXPECT_EQ(words, (std::array<uint64_t, 8>{0x1000, descriptor}));
    // The array still holds the first result here, with the descriptor in its second word. That
    // word must turn to 0, which shows that missing slots are written as zero and not skipped.
    beyond.gatherArguments(reinterpret_cast<uint8_t*>(words.data()), contents.sections(nullptr));
    EXPECT_EQ(words, (std::array<uint64_t, 8>{0x1000, 0, 0, descriptor}));

    // A state load reads buffer addresses straight from the table.
    using Encoder = ESLStateLoadEncoderGen2;
    constexpr size_t kBufferBytes = FixedLayoutSections::kSizes[toUnderlying(Buffers)];
    Encoder encoder(ProgramVariantType::Compute);
    // Only slot 0 is in the table, while 3 and 30 lie beyond it. The register number is doubled
    // because an address fills two of them.
    for (const uint32_t slot : {0u, 3u, 30u}) {
        encoder.addBufferPointerLoad(Encoder::Register::general(2 * slot), 0, Encoder::kUserTable + slot);
    }
    encoder.finish();
    encoder.dropPatchesOutside(kBufferBytes, 0);
    const ProgramView view{.encoder = encoder};
    std::vector<uint8_t> program(view.programBytes()), expected = program;
    // The reference is a complete block of addresses with zeros from slot 1 on. Emitting from the
    // short table must give the same bytes.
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
    // Equality alone would also hold if both descriptors were still zero.
    EXPECT_NE(null, TextureWords{});
}

// Sets each texture by its identifier and compares the table's record with one made from the
// texture object, since both ways of binding must describe it alike.
TEST_F(ArgumentTable, DescribesATextureLikeTheClassicTable) {
    using enum NYQPixelFormat;
    auto multisample = plainTexture(RGBA8, 64, 32);
    multisample.textureType = NYQTextureType::Type2DMultisample;
    multisample.sampleCount = 4;
    auto compressed = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(RGBA8, 256, 256, false);
    compressed.resourceOptions = NYQResourceStorageModePrivate;
    const NYQTextureDescriptor wide{.textureType = NYQTextureType::TextureBuffer, .pixelFormat = R32F, .width = 40000};
    const NYQTextureDescriptor lossy{.pixelFormat = R16F,
                                     .width = 64,
                                     .height = 64,
                                     .compressionFootprint = NYQTextureCompressionFootprint::Percent75};
    std::vector textures{device->newTextureWithDescriptor(plainTexture(RGBA8, 64, 20, true)),
                         device->newTextureWithDescriptor(multisample), device->newTextureWithDescriptor(compressed),
                         device->newTextureWithDescriptor(wide), device->newTextureWithDescriptor(lossy)};
    // A texture of 64 x 20 has 7 levels, as 64 halves six times down to 1. Each view runs from its
    // level to the last, such as {2, 5}.
    for (uint64_t level = 0; level < 7; ++level) {
        textures.push_back(
            textures[0]->newTextureViewWithPixelFormat(RGBA8, NYQTextureType::Type2D, {level, 7 - level}, {0, 1}));
    }

    // Picks the fields that must agree. The resourceID isn't among them, and the loop checks it
    // only on the record made from the texture.
    const auto figures = [](const TextureArgument& record) {
        const TextureBindState& s = record.state;
        return std::tuple(s.width, s.height, s.depth, s.arrayLength, s.levelCount, s.sampleCount, s.baseLevel,
                          s.formatFlags, record.identifier, record.readDescriptor, record.writeDescriptor);
    };
    for (const Ref<NYQTexture>& texture : textures) {
        const Texture& classic = ZQVQ7TFamilyTexture::implOf(*texture);
        // Slot 0 is reused for each texture, so its compressed bit has to follow the current one
        // and not keep an earlier state.
        table->setTexture(texture->gpuResourceID(), 0);
        EXPECT_EQ(figures(impl.textures()[0]), figures(TextureArgument::of(classic)));
        EXPECT_EQ(TextureArgument::of(classic).resourceID, texture->res().info.resourceID);
        EXPECT_TRUE(impl.boundTextures().test(0));
        EXPECT_EQ(impl.compressedTextures().test(0), classic.metadata != nullptr);
    }
    // Identifier 0 unbinds: the slot returns to the empty record and its bound bit is cleared.
    table->setTexture(0, 0);
    EXPECT_EQ(figures(impl.textures()[0]), figures(TextureArgument::none(core)));
    EXPECT_FALSE(impl.boundTextures().any());
}

}  // namespace
}  // namespace ZQV
