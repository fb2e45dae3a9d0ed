// A draw gives a stage new arguments if something that its program reads has changed, and only then.
#include "tests/render/chain_fixture.h"

#include <nyxel/sampler.h>

namespace ZQV {
namespace {

/// Leaves its global bindings to the linker, as code of a library does. They stand behind the third buffer that linking
/// needs: every buffer up to the highest, then the textures' and the samplers' identifiers.
const std::string kLinked =
    R"(constant_data: [1], data_symbols: [{name: "t"}], table_references: ["t"], program: {has_buffer_stores: true},
       global_buffers: [3], global_textures: [3], global_samplers: [3], )";

class ArgumentChanges : public ChainTest {
protected:
    uint64_t newTexture() {
        return textures.emplace_back(device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 8, 8)))
            ->gpuResourceID();
    }

    const Ref<NYQSamplerState> sampler =
        device->newSamplerStateWithDescriptor({.lodMinClamp = 1, .supportArgumentBuffers = true});
    std::vector<Ref<NYQTexture>> textures;
};

TEST_F(ArgumentChanges, LinkedCodeFindsWhatIsBoundAtEachDraw) {
    constexpr uint32_t kUsage = kUsageReadWrite;
    const Pipeline state = pipeline(kLinked.c_str());
    const std::array buffers{newBuffer(), newBuffer()};
    const uint64_t identifiers[] = {newTexture(), newTexture()};
    const KernelCommand command = encode(state, [&](Encoder& encoder) {
                                      encoder.setVertexSamplerState(sampler.get(), 3);
                                      for (size_t index = 0; index < buffers.size(); ++index) {
                                          encoder.setVertexBuffer(buffers[index].get(), 16, 3);
                                          drawTriangle(encoder);
                                          encoder.setVertexTexture(textures[index].get(), 3);
                                          drawTriangle(encoder);
                                      }
                                  }).at(0);
    const test::RenderSteps draws = test::drawsOf(command);
    ASSERT_EQ(draws.size(), 4u);
    for (size_t index = 0; index < draws.size(); ++index) {
        constexpr uint32_t kBlock = 4;  // The register behind those of two other buffers.
        const GpuAddress block = registersAt(command, draws[index].state->vertexProgram()).pointer(kBlock);
        const auto words = command.read<std::array<uint64_t, 6>>(block);
        EXPECT_EQ(words[3], buffers[index / 2]->gpuAddress() + 16);
        EXPECT_EQ(words[4], index == 0 ? 0 : identifiers[(index - 1) / 2]);
        EXPECT_EQ(words[5], sampler->gpuResourceID());
    }
    for (const Ref<NYQBuffer>& buffer : buffers) {
        EXPECT_EQ(command.usageOf(*buffer).value_or(0) & kUsage, kUsage);
    }
}

}  // namespace
}  // namespace ZQV
