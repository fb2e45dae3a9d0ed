// Argument tables of any size that are written and switched while passes are encoded: each draw and dispatch finds what
// its tables hold at that moment. WALK_SEED and WALK_COUNT choose other sequences than the usual ones.
#include "tests/render/pass_parts_fixture.h"
#include "tests/support/compute_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/argument_table.h>
#include <nyxel/indirect_command_buffer.h>
#include <nyxel/sampler.h>

namespace ZQV {
namespace {

// A random walk checked against a model. Beside each real table stands a copy of its contents,
// which `write` changes in step with the object; whenever a draw or dispatch is encoded,
// `encodeStep` stores what its functions should read. After the commit the tests decode the
// commands and compare. The seed settles the whole walk, so a failure can be repeated.
class RandomTables : public PassPartsTest, public testing::WithParamInterface<uint32_t> {
protected:
    static constexpr uint32_t kBuffers = 3, kTextures = 2;

    // Zero means that nothing is set. A table that lacks a slot, and an encoder without a table,
    // are also expected to give zero, so the arrays have their full size whatever the table has.
    struct Contents {
        std::array<uint64_t, kBuffers> buffers{};
        std::array<uint32_t, 2> strides{};  ///< Of the first buffers.
        std::array<uint64_t, kTextures> textures{};
        uint64_t sampler = 0;
    };
    struct Table {
        Ref<NYQ4ArgumentTable> object;
        bool hasStrides;
        Contents contents{};
    };

    /// What a function reads. It finds the addresses and identifiers in its first registers.
    struct Uses {
        std::vector<uint32_t> buffers;
        bool samples = false;
        bool fetches = false;  ///< With the strides of its first buffers.

        // The order of these fields fixes the registers, and `valuesIn` must follow it: buffers as
        // listed, then two textures, the sampler, and the two strides.
        std::string fields() const {
            std::string text = "buffers: [";
            for (const uint32_t slot : buffers) {
                text += std::to_string(slot) + ", ";
            }
            text += "], constants: [";
            if (samples) {
                text += "{kind: 97, slot: 0, words: 2}, {kind: 97, slot: 1, words: 2}, {kind: 98, words: 2}, ";
            }
            return text + (fetches ? "{kind: 131, slot: 0, words: 1}, {kind: 131, slot: 1, words: 1}]" : "]");
        }
        std::vector<uint64_t> valuesIn(const Contents& contents) const {
            std::vector<uint64_t> values;
            for (const uint32_t slot : buffers) {
                values.push_back(contents.buffers[slot]);
            }
            if (samples) {
                values.insert(values.end(), {contents.textures[0], contents.textures[1], contents.sampler});
            }
            if (fetches) {
                // The strides take one word each, so the pair fills one 64-bit value with the
                // first in the low half: 16 and 32 give 0x2000000010.
                values.push_back(contents.strides[0] | uint64_t{contents.strides[1]} << 32);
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
        // A table has 0 to 3 buffers, 0 to 2 textures and 0 or 1 sampler, so a function may read
        // slots that its table lacks.
        const std::array<uint8_t, 3> slots{narrow<uint8_t>(dice.below(kBuffers + 1)),
                                           narrow<uint8_t>(dice.below(kTextures + 1)), narrow<uint8_t>(dice.below(2))};
        const bool hasStrides = dice.flip();
        tables.push_back(
            {device->newArgumentTableWithDescriptor({slots[0], slots[1], slots[2], hasStrides, true}), hasStrides});
    }

    uint64_t newTexture() {
        return textures.emplace_back(device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 8, 8)))
            ->gpuResourceID();
    }
    uint64_t newSampler() {
        // No two samplers have the same clamp, so no two descriptors are equal.
        const auto lod = static_cast<float>(samplers.size());
        return samplers
            .emplace_back(device->newSamplerStateWithDescriptor({.lodMinClamp = lod, .supportArgumentBuffers = true}))
            ->gpuResourceID();
    }

    /// Some slots are set to what they hold.
    void write(Table& table) {
        // Kinds 0 and 1 write a buffer, 2 a texture and 3 the sampler. If the table has no slot of
        // that kind, nothing is written.
        const uint32_t kind = dice.below(4);
        const bool isOther = !dice.oneIn(4);
        if (const uint32_t count = table.object->bufferBindingCount(); kind < 2 && count != 0) {
            const uint32_t slot = dice.below(count);
            uint64_t& address = table.contents.buffers[slot];
            // Addresses are made up and only compared. The first new one is 0x10100, and each
            // differs from those before it.
            address = isOther ? nextAddress += 0x100 : address;
            // Setting an address alone is expected to leave the slot's stride as it was, so the
            // model keeps it too. The third buffer never gets a stride, since only two are
            // modelled.
            if (slot == 2 || !table.hasStrides || dice.flip()) {
                return table.object->setAddress(address, slot);
            }
            const uint32_t stride = 16 * dice.below(3);
            table.object->setAddress(address, stride, slot);
            table.contents.strides[slot] = stride;
        } else if (const uint32_t more = table.object->textureBindingCount(); kind == 2 && more != 0) {
            const uint32_t slot = dice.below(more);
            uint64_t& texture = table.contents.textures[slot];
            // On average one write in four repeats the held value; of the rest, one in four sets
            // zero and the others a new texture.
            table.object->setTexture(texture = isOther ? dice.oneIn(4) ? 0 : newTexture() : texture, slot);
        } else if (kind == 3 && table.object->samplerBindingCount() != 0) {
            uint64_t& sampler = table.contents.sampler;
            table.object->setSamplerState(sampler = isOther ? dice.oneIn(4) ? 0 : newSampler() : sampler, 0);
        }
    }

    /// What an encoder has bound.
    struct Bound {
        // These point into `tables`, so a write after binding shows in the next draw. The vector
        // must not grow once encoding has begun, which is why `encodeInTurns` adds the tables
        // first.
        std::array<const Table*, 2> tables{};
        std::optional<uint32_t> pipeline{};
    };
    /// `bind(table, stages)`, `setPipeline(index)` and `run(number)` are the encoder's.
    void encodeStep(Bound& bound, auto&& bind, auto&& setPipeline, auto&& run) {
        if (!bound.pipeline || dice.oneIn(6)) {
            setPipeline(*(bound.pipeline = dice.below(uses.size())));
        } else if (dice.oneIn(5)) {
            const Table* table = dice.oneIn(6) ? nullptr : &dice.pickFrom(tables);
            // A mask of two stages: 1 is the first, 2 the second, 3 both. A stage whose bit is
            // clear keeps its table.
            const uint32_t stages = dice.between(1, 3);
            bind(table ? table->object.get() : nullptr, stages);
            for (uint32_t stage = 0; stage < 2; ++stage) {
                bound.tables[stage] = testBit(stages, stage) ? table : bound.tables[stage];
            }
        } else if (dice.flip()) {
            write(dice.pickFrom(tables));
        } else if (dice.oneIn(4)) {
            newSampler();  // Programs can find it through any buffer.
        } else {
            const auto valuesOf = [&](uint32_t stage) {
                const Table* table = bound.tables[stage];
                // The values are copied now, since later steps may rewrite the table.
                return uses[*bound.pipeline][stage].valuesIn(table ? table->contents : Contents());
            };
            // The number is taken before the entry is added, so the first work gets 1000 and each
            // number leads back to its index.
            run(kFirstNumber + narrow<uint32_t>(work.size()));
            const uint32_t highest = core.samplerHeap.highestIndex();
            work.push_back({valuesOf(0), valuesOf(1), highest != 0 ? highest + 1 : 0});
        }
    }

    /// Encoders of one commit that share the tables, and are used in turns. `begin(buffer, member, count)` makes one.
    Commands encodeInTurns(auto&& begin, auto&& step) {
        for (uint32_t count = dice.between(1, 4); count > 0; --count) {
            addTable();
        }
        const uint32_t count = dice.between(1, 3);
        std::vector<std::pair<decltype(begin(*pending[0], 0, 0)), Bound>> encoders;
        std::vector<Ref<NYQ4CommandAllocator>> allocators;
        for (uint32_t member = 0; member < count; ++member) {
            // Members are found again by their index in `pending`, so it has to be empty at the
            // start.
            NYQ4CommandBuffer& buffer = *pending.emplace_back(device->newCommandBuffer());
            buffer.beginCommandBufferWithAllocator(allocators.emplace_back(device->newCommandAllocator()).get());
            encoders.push_back({begin(buffer, member, count), {}});
        }
        // The steps are dealt at random, 40 for each encoder on average. Tables belong to no
        // encoder: what one step writes shows in the next draw of another.
        for (uint32_t left = 40 * count; left > 0; --left) {
            auto& [encoder, bound] = dice.pickFrom(encoders);
            step(*encoder, bound);
        }
        for (uint32_t member = 0; member < count; ++member) {
            encoders[member].first->endEncoding();
            pending[member]->endCommandBuffer();
        }
        return commitPending();
    }

    // Each value takes two registers, so value 3 begins at register 6.
    static void expectValues(const test::StateLoadTrace& registers, const std::vector<uint64_t>& values) {
        for (uint32_t index = 0; index < values.size(); ++index) {
            EXPECT_EQ(registers.pointer(2 * index), values[index]) << "value " << index;
        }
    }

    test::Dice dice{GetParam()};
    // The first pair reads everything in both functions. The second reads different slots in each.
    // The third lists slot 2 before slot 0, so slot 2 comes in the lower registers, and its second
    // function reads nothing.
    const std::vector<std::array<Uses, 2>> uses{
        {{{{0, 1, 2}, true, true}, {{0, 1, 2}, true, true}}}, {{{{1}}, {{2}, true}}}, {{{{2, 0}}, {{}}}}};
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
    const auto begin = [&](NYQ4CommandBuffer& buffer, uint32_t member, uint32_t count) {
        // The encoders form one pass over several command buffers: of three, the first suspends,
        // the second resumes and suspends, and the third resumes. A single one does neither.
        return buffer.renderCommandEncoderWithDescriptor(
            pass, (member != 0 ? kResuming : 0) | (member + 1 != count ? kSuspending : 0));
    };
    // These replace what draws have set, and read nothing of the tables.
    NYQTileRenderPipelineDescriptor tiles;
    tiles.tileFunction = function("Kernel", "");
    tiles.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    const Pipeline tilePipeline = made(device->newRenderPipelineStateWithTileDescriptor(tiles, &error));
    const auto indirect = device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = NYQIndirectCommandTypeDraw, .inheritBuffers = true}, 1);
    const auto encodeOther = [&](NYQ4RenderCommandEncoder& encoder, Bound& bound) {
        if (dice.flip()) {
            return encoder.executeCommandsInBuffer(*indirect, {0, 1});
        }
        encoder.setRenderPipelineState(tilePipeline.get());
        encoder.dispatchThreadsPerTile({1, 1, 1});
        // The tile pipeline has taken the place of the render pipeline, so the encoder's next
        // ordinary step must set one again. The bound tables stay in force.
        bound.pipeline.reset();
    };
    const Commands commands = encodeInTurns(begin, [&](NYQ4RenderCommandEncoder& encoder, Bound& bound) {
        if (dice.oneIn(12)) {
            return encodeOther(encoder, bound);
        }
        encodeStep(
            bound, [&](NYQ4ArgumentTable* table, uint32_t stages) { encoder.setArgumentTable(table, stages); },
            [&](uint32_t index) { encoder.setRenderPipelineState(pipelines[index].get()); },
            [&](uint32_t number) { encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, number); });
    });
    size_t drawn = 0;
    for (const KernelCommand& command : commands) {
        for (const RenderStep& draw : test::drawsOf(command)) {
            // The index wraps round for counts below 1000, but those are skipped before it is
            // used.
            const uint32_t count = draw.as<VDM::Draw>().vertexCount, index = count - kFirstNumber;
            if (count < kFirstNumber) {
                continue;  // The driver's own.
            }
            SCOPED_TRACE(testing::Message() << "draw " << index);
            const auto& [vertex, fragment, samplerCount] = work.at(index);
            expectValues(registersAt(command, draw.state->vertexProgram()), vertex);
            expectValues(registersAt(command, draw.state->fragmentProgram()), fragment);
            // At least, not exactly: the count belongs to the command, which may hold later draws
            // that see more samplers.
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
    const auto begin = [](NYQ4CommandBuffer& buffer, uint32_t, uint32_t) { return buffer.computeCommandEncoder(); };
    const Commands commands = encodeInTurns(begin, [&](NYQ4ComputeCommandEncoder& encoder, Bound& bound) {
        encodeStep(
            bound,
            [&](NYQ4ArgumentTable* table, uint32_t stages) {
                // A compute encoder has one table, which follows bit 0. With stages 2 the encoder
                // is told nothing, and the model changes only its second entry, whose values are
                // not compared here.
                testBit(stages, 0) ? encoder.setArgumentTable(table) : void();
            },
            [&](uint32_t index) { encoder.setComputePipelineState(pipelines[index].get()); },
            [&](uint32_t number) { encoder.dispatchThreads({number, 1, 1}, {1, 1, 1}); });
    });
    size_t dispatched = 0;
    for (const KernelCommand& command : commands) {
        for (const test::ComputeStep& launch : test::launchesOf(test::decodeComputeStream(command))) {
            // No number is filtered out here: a launch below 1000 would wrap to an index that `at`
            // rejects with an exception.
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
