// Argument tables of any size that are written and switched while passes are encoded: each draw and dispatch finds what
// its tables hold at that moment. WALK_SEED and WALK_COUNT choose other sequences than the usual ones.
#include "tests/render/chain_fixture.h"
#include "tests/support/compute_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/argument_table.h>
#include <nyxel/sampler.h>

namespace ZQV {
namespace {

class RandomTables : public ChainTest, public testing::WithParamInterface<uint32_t> {
protected:
    static constexpr uint32_t kBuffers = 3, kTextures = 2;

    struct Contents {
        std::array<uint64_t, kBuffers> buffers{};
        std::array<uint64_t, kTextures> textures{};
        uint64_t sampler = 0;
    };
    struct Table {
        Ref<NYQ4ArgumentTable> object;
        Contents contents{};
    };

    /// Of a function, which finds the addresses and identifiers in its first registers.
    struct Uses {
        std::vector<uint32_t> buffers;
        bool samples = false;

        std::string fields() const {
            std::string text = "buffers: [";
            for (const uint32_t slot : buffers) {
                text += std::to_string(slot) + ", ";
            }
            return text + (samples ? "], constants: [{kind: 97, slot: 0, words: 2}, {kind: 97, slot: 1, words: 2}, "
                                     "{kind: 98, words: 2}]"
                                   : "]");
        }
        std::vector<uint64_t> valuesIn(const Contents& contents) const {
            std::vector<uint64_t> values;
            for (const uint32_t slot : buffers) {
                values.push_back(contents.buffers[slot]);
            }
            if (samples) {
                values.insert(values.end(), {contents.textures[0], contents.textures[1], contents.sampler});
            }
            return values;
        }
    };

    /// Is known by its number of vertices or threads.
    struct Work {
        std::vector<uint64_t> first, second;  ///< What its two functions find; a kernel is the first.
        uint32_t samplers;                    ///< As many entries of the heap as programs may name.
    };
    static constexpr uint32_t kFirstNumber = 1000;

    void addTable() {
        const std::array<uint8_t, 3> slots{narrow<uint8_t>(dice.below(kBuffers + 1)),
                                           narrow<uint8_t>(dice.below(kTextures + 1)), narrow<uint8_t>(dice.below(2))};
        tables.push_back({device->newArgumentTableWithDescriptor({slots[0], slots[1], slots[2], dice.flip(), true})});
    }

    uint64_t newTexture() {
        return textures.emplace_back(device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 8, 8)))
            ->gpuResourceID();
    }
    uint64_t newSampler() {
        const auto lod = static_cast<float>(samplers.size());
        return samplers
            .emplace_back(device->newSamplerStateWithDescriptor({.lodMinClamp = lod, .supportArgumentBuffers = true}))
            ->gpuResourceID();
    }

    void write(Table& table) {
        const uint32_t kind = dice.below(4);
        if (const uint32_t count = table.object->bufferBindingCount(); kind < 2 && count != 0) {
            const uint32_t slot = dice.below(count);
            table.object->setAddress(table.contents.buffers[slot] = nextAddress += 0x100, slot);
        } else if (const uint32_t more = table.object->textureBindingCount(); kind == 2 && more != 0) {
            const uint32_t slot = dice.below(more);
            table.object->setTexture(table.contents.textures[slot] = dice.oneIn(4) ? 0 : newTexture(), slot);
        } else if (kind == 3 && table.object->samplerBindingCount() != 0) {
            table.object->setSamplerState(table.contents.sampler = dice.oneIn(4) ? 0 : newSampler(), 0);
        }
    }

    /// `bind(table, stages)`, `setPipeline(index)` and `run(number)` are the encoder's.
    void encodeSteps(auto&& bind, auto&& setPipeline, auto&& run) {
        std::array<const Table*, 2> bound{};
        uint32_t pipeline = dice.below(uses.size());
        setPipeline(pipeline);
        for (int step = 0; step < 40; ++step) {
            if (dice.oneIn(5)) {
                const Table* table = dice.oneIn(6) ? nullptr : &dice.pickFrom(tables);
                const uint32_t stages = dice.between(1, 3);
                bind(table ? table->object.get() : nullptr, stages);
                for (uint32_t stage = 0; stage < 2; ++stage) {
                    bound[stage] = testBit(stages, stage) ? table : bound[stage];
                }
            } else if (dice.oneIn(5)) {
                setPipeline(pipeline = dice.below(uses.size()));
            } else if (dice.flip()) {
                write(dice.pickFrom(tables));
            } else if (dice.oneIn(4)) {
                newSampler();  // Programs can find it through any buffer.
            } else {
                const auto valuesOf = [&](uint32_t stage) {
                    return uses[pipeline][stage].valuesIn(bound[stage] ? bound[stage]->contents : Contents());
                };
                run(kFirstNumber + narrow<uint32_t>(work.size()));
                const uint32_t highest = core.samplerHeap.highestIndex();
                work.push_back({valuesOf(0), valuesOf(1), highest != 0 ? highest + 1 : 0});
            }
        }
    }

    static void expectValues(const test::StateLoadTrace& registers, const std::vector<uint64_t>& values) {
        for (uint32_t index = 0; index < values.size(); ++index) {
            EXPECT_EQ(registers.pointer(2 * index), values[index]) << "value " << index;
        }
    }

    test::Dice dice{GetParam()};
    const std::vector<std::array<Uses, 2>> uses{
        {{{{0, 1, 2}, true}, {{0, 1, 2}, true}}}, {{{{1}}, {{2}, true}}}, {{{{2, 0}}, {{}}}}};
    std::vector<Table> tables;
    std::vector<Ref<NYQTexture>> textures;
    std::vector<Ref<NYQSamplerState>> samplers;
    uint64_t nextAddress = 0x10000;
    std::vector<Work> work;
};

INSTANTIATE_TEST_SUITE_P(Seeds, RandomTables, testing::ValuesIn(test::walkSeeds(1, 20)));

TEST_P(RandomTables, EachDrawFindsWhatIsBound) {
    std::vector<Pipeline> pipelines;
    for (const auto& [vertex, fragment] : uses) {
        pipelines.push_back(pipeline(vertex.fields().c_str(), fragment.fields().c_str()));
    }
    for (uint32_t count = dice.between(1, 4); count > 0; --count) {
        addTable();
    }
    const Commands commands = encodeMerged(dice.between(1, 3), [&](NYQ4RenderCommandEncoder& encoder, uint32_t) {
        encodeSteps([&](NYQ4ArgumentTable* table, uint32_t stages) { encoder.setArgumentTable(table, stages); },
                    [&](uint32_t index) { encoder.setRenderPipelineState(pipelines[index].get()); },
                    [&](uint32_t number) { encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, number); });
    });
    size_t drawn = 0;
    for (const KernelCommand& command : commands) {
        for (const RenderStep& draw : test::drawsOf(command)) {
            const uint32_t index = draw.as<VDM::Draw>().vertexCount - kFirstNumber;
            SCOPED_TRACE(testing::Message() << "draw " << index);
            const auto& [vertex, fragment, samplerCount] = work.at(index);
            expectValues(registersAt(command, draw.state->vertexProgram()), vertex);
            expectValues(registersAt(command, draw.state->fragmentProgram()), fragment);
            EXPECT_GE(recordOf(command).render.common.samplerCount, samplerCount);
            ++drawn;
        }
    }
    EXPECT_EQ(drawn, work.size());
}

TEST_P(RandomTables, EachDispatchFindsWhatIsBound) {
    std::vector<Ref<NYQComputePipelineState>> pipelines;
    for (const auto& [kernel, _] : uses) {
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = function("Kernel", kernel.fields().c_str());
        pipelines.push_back(device->newComputePipelineStateWithDescriptor(descriptor, &error));
    }
    for (uint32_t count = dice.between(1, 4); count > 0; --count) {
        addTable();
    }
    addBuffer([&](NYQ4CommandBuffer& buffer) {
        for (uint32_t encoders = dice.between(1, 3); encoders > 0; --encoders) {
            const auto encoder = buffer.computeCommandEncoder();
            encodeSteps([&](NYQ4ArgumentTable* table,
                            uint32_t stages) { testBit(stages, 0) ? encoder->setArgumentTable(table) : void(); },
                        [&](uint32_t index) { encoder->setComputePipelineState(pipelines[index].get()); },
                        [&](uint32_t number) { encoder->dispatchThreads({number, 1, 1}, {1, 1, 1}); });
            encoder->endEncoding();
        }
    });
    size_t dispatched = 0;
    for (const KernelCommand& command : commitPending()) {
        for (const test::ComputeStep& launch : test::launchesOf(test::decodeComputeStream(command))) {
            const uint32_t index = launch.launch.threadsPerGrid[0] - kFirstNumber;
            SCOPED_TRACE(testing::Message() << "dispatch " << index);
            expectValues(registersOf(command, launch), work.at(index).first);
            EXPECT_GE(command.record<ZQVComputeCommandRec>().samplerCount, work.at(index).samplers);
            ++dispatched;
        }
    }
    EXPECT_EQ(dispatched, work.size());
}

}  // namespace
}  // namespace ZQV
