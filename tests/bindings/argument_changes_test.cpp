// A draw gives a stage new arguments if something that its program reads has changed, and only then.
#include "tests/render/pass_parts_fixture.h"

#include <nyxel/argument_table.h>
#include <nyxel/sampler.h>

#include <thread>

namespace ZQV {
namespace {

/// Leaves its global bindings to the linker, as code of a library does. They stand behind the third buffer that linking
/// needs: every buffer up to the highest, then the textures' and the samplers' identifiers.
const std::string kLinked =
    R"(constant_data: [1], data_symbols: [{name: "t"}], table_references: ["t"], program: {has_buffer_stores: true},
       global_buffers: [3], global_textures: [3], global_samplers: [3], )";

// Tables are given bare 64-bit identifiers here, which carry no reference, so the fixture owns the
// sampler and the textures behind them until the test ends.
class ArgumentChanges : public PassPartsTest {
protected:
    // Keeps the texture in textures and hands out only its identifier. The order of calls is the
    // order in textures, so a test can pair the two by index.
    uint64_t newTexture() {
        return textures.emplace_back(device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 8, 8)))
            ->gpuResourceID();
    }

    const Ref<NYQSamplerState> sampler =
        device->newSamplerStateWithDescriptor({.lodMinClamp = 1, .supportArgumentBuffers = true});
    std::vector<Ref<NYQTexture>> textures;
};

// Encodes one draw, then a change and another draw for each row of the table, and compares the
// programs of neighbouring draws: a different program means new arguments, the same one means that
// the old were reused. It runs once with a vertex stage and once with an object stage, which take
// the same description and so share the expectations.
TEST_F(ArgumentChanges, OnlyStagesThatReadAChangedSlotOfTheirTableGetNewOnes) {
    using NewerEncoder = NYQ4RenderCommandEncoder;
    constexpr bool kNew = true, kKept = false;
    // The rows build on each other, so their order matters. "Address 0 again" is no change only
    // because the row above has stored 0x1000, and "stride 0" repeats that address so that nothing
    // but the stride differs.
    struct Change {
        const char* what;
        std::function<void(NYQ4ArgumentTable&, NewerEncoder&)> make;
        // The first flag stands for the object stage when meshes are drawn and for the vertex
        // stage otherwise. The mesh stage isn't compared.
        bool geometry, fragment;
    };
    const uint64_t texture = newTexture(), samplerID = sampler->gpuResourceID();
    // Nothing is ever written to this table, so binding it a second time changes nothing. It
    // replaces the first table for the fragment stage alone. A later write to slot 1 of the first
    // table then reaches only the geometry stage, which doesn't read that slot.
    const auto other = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1}, nullptr);
    const auto setOther = [&](auto&, NewerEncoder& encoder) {
        encoder.setArgumentTable(other.get(), NYQRenderStageFragment);
    };
    // Each comes between two draws.
    const Change changes[] = {
        {"nothing", [](auto&, auto&) {}, kKept, kKept},
        {"address 0", [](auto& table, auto&) { table.setAddress(0x1000, 0); }, kNew, kKept},
        {"address 0 again", [](auto& table, auto&) { table.setAddress(0x1000, 0); }, kKept, kKept},
        {"stride 0", [](auto& table, auto&) { table.setAddress(0x1000, 16, 0); }, kNew, kKept},
        {"stride 0 again", [](auto& table, auto&) { table.setAddress(0x1000, 16, 0); }, kKept, kKept},
        {"address 1", [](auto& table, auto&) { table.setAddress(0x1000, 1); }, kKept, kNew},
        {"address 2 of both", [](auto& table, auto&) { table.setAddress(0x1000, 2); }, kNew, kNew},
        {"address 3 of linked code", [](auto& table, auto&) { table.setAddress(0x1000, 3); }, kNew, kKept},
        {"address 4 of nobody", [](auto& table, auto&) { table.setAddress(0x1000, 4); }, kKept, kKept},
        {"texture 0", [&](auto& table, auto&) { table.setTexture(texture, 0); }, kNew, kKept},
        {"texture 0 again", [&](auto& table, auto&) { table.setTexture(texture, 0); }, kKept, kKept},
        {"texture 1", [&](auto& table, auto&) { table.setTexture(texture, 1); }, kKept, kNew},
        {"texture 3 of linked code", [&](auto& table, auto&) { table.setTexture(texture, 3); }, kNew, kKept},
        {"sampler 1", [&](auto& table, auto&) { table.setSamplerState(samplerID, 1); }, kKept, kNew},
        {"sampler 1 again", [&](auto& table, auto&) { table.setSamplerState(samplerID, 1); }, kKept, kKept},
        {"sampler 3 of linked code", [&](auto& table, auto&) { table.setSamplerState(samplerID, 3); }, kNew, kKept},
        {"another table", setOther, kKept, kNew},
        {"the same table", setOther, kKept, kKept},
        {"address 1 of the table before", [](auto& table, auto&) { table.setAddress(0x2000, 1); }, kKept, kKept},
    };

    // Buffers 0 and 2 are the code's own and slot 3 comes from kLinked. The fragment function
    // lists buffers 1 and 2, so slot 2 changes both stages, while slot 4 changes neither.
    const std::string geometry =
        kLinked + "buffers: [0, 2], constants: [{kind: 131, slot: 0, words: 1}, {kind: 97, slot: 0, words: 2}]";
    NYQMeshRenderPipelineDescriptor meshes;
    meshes.objectFunction = function("Object", geometry.c_str());
    meshes.meshFunction = function("Mesh", "");
    NYQRenderPipelineDescriptor vertices;
    vertices.vertexFunction = function("Vertex", geometry.c_str());
    vertices.fragmentFunction = meshes.fragmentFunction = function(
        "Fragment", "buffers: [1, 2], constants: [{kind: 97, slot: 1, words: 2}, {kind: 98, slot: 1, words: 2}]");
    vertices.colorAttachments[0].pixelFormat = meshes.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    for (const bool drawsMeshes : {false, true}) {
        const Pipeline state = made(drawsMeshes ? device->newRenderPipelineStateWithMeshDescriptor(meshes, &error)
                                                : device->newRenderPipelineStateWithDescriptor(vertices, &error));
        // Each run needs a fresh table, or the second would find the addresses of the first and
        // its "address 0" would change nothing. Five buffer slots make slot 4 valid though unread.
        const auto table = device->newArgumentTableWithDescriptor({5, 4, 4, true, true}, nullptr);
        const auto draw = [&](NewerEncoder& encoder) {
            drawsMeshes ? encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {32, 1, 1})
                        : encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
        };
        const KernelCommand command = encodeMerged(1, [&](NewerEncoder& encoder, uint32_t) {
                                          encoder.setRenderPipelineState(state.get());
                                          encoder.setArgumentTable(table.get(), kAllRenderStages);
                                          draw(encoder);
                                          for (const Change& change : changes) {
                                              change.make(*table, encoder);
                                              draw(encoder);
                                          }
                                      }).at(0);
        const test::RenderSteps draws = test::drawsOf(command);
        // The loop reads draws[index + 1], so a missing draw has to stop the test here. The 19
        // rows need 20 draws, as the first row is compared with a draw before it.
        ASSERT_EQ(draws.size(), std::size(changes) + 1);
        for (size_t index = 0; index < std::size(changes); ++index) {
            const test::RenderStreamState &before = *draws[index].state, &after = *draws[index + 1].state;
            const bool changesGeometry = drawsMeshes ? before.objectProgram() != after.objectProgram()
                                                     : before.vertexProgram() != after.vertexProgram();
            EXPECT_EQ(changesGeometry, changes[index].geometry) << changes[index].what << ", meshes: " << drawsMeshes;
            EXPECT_EQ(before.fragmentProgram() != after.fragmentProgram(), changes[index].fragment)
                << changes[index].what << ", meshes: " << drawsMeshes;
        }
    }
}

// One table serves four encoders, each with its own command buffer. The table is written only
// while no thread draws, and a draw must see the addresses of its own round even if its encoder
// sat out earlier changes.
TEST_F(ArgumentChanges, ThreadsThatShareATableFindWhatItHoldsAtEachDraw) {
    constexpr uint32_t kThreads = 4, kRounds = 6;
    const Pipeline state = pipeline("buffers: [0]", "buffers: [1]");
    const auto table = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 2}, nullptr);
    std::vector<Ref<NYQ4CommandAllocator>> allocators;
    std::vector<Ref<NYQ4RenderCommandEncoder>> encoders;
    for (uint32_t thread = 0; thread < kThreads; ++thread) {
        // The loops below use one index for encoders and pending alike, so pending must be empty
        // when this loop starts.
        NYQ4CommandBuffer& buffer = *pending.emplace_back(device->newCommandBuffer());
        buffer.beginCommandBufferWithAllocator(allocators.emplace_back(device->newCommandAllocator()).get());
        encoders.push_back(buffer.renderCommandEncoderWithDescriptor(pass));
        encoders.back()->setRenderPipelineState(state.get());
        encoders.back()->setArgumentTable(table.get(), NYQRenderStageVertex | NYQRenderStageFragment);
    }
    for (uint32_t round = 0; round < kRounds; ++round) {
        // Even rounds write slot 0 and odd ones slot 1, so a draw sees one new address and one
        // from the round before. In round 3, slot 1 gets 0x1003 and slot 0 still holds 0x1002.
        table->setAddress(0x1000 + round, round % 2);
        // Being local to the round, the threads are joined at its end. Otherwise a draw could run
        // beside the next setAddress and find a later address.
        std::vector<std::jthread> threads;
        for (uint32_t thread = 0; thread < kThreads; ++thread) {
            if (round % (thread + 1) == 0) {  // Some miss a change.
                threads.emplace_back([&encoder = *encoders[thread], round] {
                    // The first vertex carries the round number, from which the checks below
                    // derive the addresses to expect.
                    encoder.drawPrimitives(NYQPrimitiveType::Triangle, round, 3);
                });
            }
        }
    }
    for (uint32_t thread = 0; thread < kThreads; ++thread) {
        encoders[thread]->endEncoding();
        pending[thread]->endCommandBuffer();
    }
    uint32_t drawn = 0;
    for (const KernelCommand& command : commitPending()) {
        for (const RenderStep& draw : test::drawsOf(command)) {
            const uint32_t round = draw.as<VDM::Draw>().vertexStart, before = round == 0 ? 0 : 0x1000 + round - 1;
            // Each stage lists a single buffer, so its address is the first pointer of either
            // program. The vertex program reads slot 0 and the fragment program slot 1, which
            // makes the slot the index here.
            const GpuAddress addresses[] = {registersAt(command, draw.state->vertexProgram()).pointer(0),
                                            registersAt(command, draw.state->fragmentProgram()).pointer(0)};
            EXPECT_EQ(addresses[round % 2], 0x1000 + round);
            EXPECT_EQ(addresses[1 - round % 2], before);
            ++drawn;
        }
    }
    // Thread 0 draws in all 6 rounds, thread 1 in 0, 2 and 4, thread 2 in 0 and 3, thread 3 in 0
    // and 4. Without this sum the loops would also pass if draws were lost.
    EXPECT_EQ(drawn, 6u + 3 + 2 + 2);
}

TEST_F(ArgumentChanges, LinkedCodeFindsWhatIsBoundAtEachDraw) {
    constexpr uint32_t kUsage = kUsageReadWrite;
    const Pipeline state = pipeline(kLinked.c_str());
    const std::array buffers{newBuffer(), newBuffer()};
    const uint64_t identifiers[] = {newTexture(), newTexture()};
    const KernelCommand command = encode(state, [&](Encoder& encoder) {
                                      encoder.setVertexSamplerState(sampler.get(), 3);
                                      // The four draws see buffer 0 alone, buffer 0 with texture
                                      // 0, buffer 1 with texture 0, and buffer 1 with texture 1.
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
        // The highest linked buffer is 3, so words 0 to 3 belong to buffers, word 4 is the
        // texture's identifier and word 5 the sampler's.
        const auto words = command.read<std::array<uint64_t, 6>>(block);
        EXPECT_EQ(words[3], buffers[index / 2]->gpuAddress() + 16);
        // Draw 0 comes before any texture. For draws 1 and 2 the index is (index - 1) / 2 = 0, and
        // for draw 3 it is 1.
        EXPECT_EQ(words[4], index == 0 ? 0 : identifiers[(index - 1) / 2]);
        EXPECT_EQ(words[5], sampler->gpuResourceID());
    }
    for (const Ref<NYQBuffer>& buffer : buffers) {
        // The linked code declares buffer stores, so both buffers must be listed for reading and
        // writing, even the first, which was replaced halfway. One that isn't listed counts as 0
        // and fails.
        EXPECT_EQ(command.usageOf(*buffer).value_or(0) & kUsage, kUsage);
    }
}

}  // namespace
}  // namespace ZQV
