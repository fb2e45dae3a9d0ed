// A command is what its setters say, in whatever order they are called, and whatever it has been before. WALK_SEED and
// WALK_COUNT choose other commands than the usual ones.
#include "hardware/indirect/zqvs_indirect_render_state.h"
#include "platform/system/recorder.h"
#include "tests/indirect/command_fixture.h"
#include "tests/programs/render_pipeline_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/walk_seeds.h"

namespace ZQV {
namespace {

class CommandHistory : public RenderPipelineTest, public testing::WithParamInterface<uint32_t> {
protected:
    /// One call of each setter that makes a command.
    template <class Command>
    using Setters = std::vector<std::function<void(Command&)>>;

    enum class Draws { Vertices, Patches, Meshes };
    struct RenderKind {
        State pipeline;
        Draws draws;
        bool shades = true;
    };

    std::pair<const NYQBuffer*, uint64_t> anyBinding() { return {dice.oneIn(4) ? nullptr : buffer, dice.below(4096)}; }
    NYQSize anySize(uint32_t most) { return {dice.upTo(most), dice.upTo(most), dice.upTo(most)}; }

    template <class Command>
    Setters<Command> commonSetters() {
        return {dice.flip() ? [](Command& command) { command.setBarrier(); }
                            : [](Command& command) { command.clearBarrier(); }};
    }

    Setters<NYQIndirectComputeCommand> anySetters(const Pipeline& pipeline) {
        auto setters = commonSetters<NYQIndirectComputeCommand>();
        setters.push_back([=](auto& command) { command.setComputePipelineState(*pipeline); });
        for (const uint32_t slot : {0, 1}) {
            setters.push_back([=, binding = anyBinding(), stride = dice.below(3)](auto& command) {
                stride ? command.setKernelBuffer(binding.first, binding.second, stride, slot)
                       : command.setKernelBuffer(binding.first, binding.second, slot);
            });
            setters.push_back(
                [=, length = dice.below(9) * 100](auto& command) { command.setThreadgroupMemoryLength(length, slot); });
        }
        setters.push_back([region = NYQRegion{{dice.below(9), 1, 2}, anySize(9)}](auto& command) {
            command.setStageInRegion(region);
        });
        setters.push_back([width = dice.upTo(16), height = dice.upTo(16)](auto& command) {
            command.setImageblockWidth(width, height);
        });
        setters.push_back([byThreads = dice.flip(), grid = anySize(50), group = anySize(8)](auto& command) {
            byThreads ? command.concurrentDispatchThreads(grid, group)
                      : command.concurrentDispatchThreadgroups(grid, group);
        });
        return setters;
    }

    Setters<NYQIndirectRenderCommand> anySetters(const RenderKind& kind) {
        auto setters = commonSetters<NYQIndirectRenderCommand>();
        setters.push_back([=](auto& command) { command.setRenderPipelineState(*kind.pipeline); });
        for (const uint32_t slot : {0, 1}) {
            setters.push_back([=, binding = anyBinding(), stride = dice.below(3)](auto& command) {
                stride ? command.setVertexBuffer(binding.first, binding.second, stride, slot)
                       : command.setVertexBuffer(binding.first, binding.second, slot);
            });
            setters.push_back([=, length = dice.below(9) * 100](auto& command) {
                command.setObjectThreadgroupMemoryLength(length, slot);
            });
        }
        for (const auto set : {&NYQIndirectRenderCommand::setFragmentBuffer, &NYQIndirectRenderCommand::setObjectBuffer,
                               &NYQIndirectRenderCommand::setMeshBuffer}) {
            setters.push_back(
                [=, binding = anyBinding()](auto& command) { (command.*set)(binding.first, binding.second, 0); });
        }
        setters.push_back(anyDraw(kind.draws));
        return setters;
    }

    std::function<void(NYQIndirectRenderCommand&)> anyDraw(Draws draws) {
        const bool flip = dice.flip();
        const uint32_t first = dice.below(9), count = dice.upTo(9), offset = 4 * dice.below(9);
        if (draws == Draws::Meshes) {
            return [=, grid = anySize(9), object = anySize(4), mesh = anySize(4)](auto& command) {
                flip ? command.drawMeshThreads(grid, object, mesh) : command.drawMeshThreadgroups(grid, object, mesh);
            };
        }
        if (draws == Draws::Patches) {
            const NYQIndirectPatches patches{
                3 + first, first, count, dice.flip() ? buffer : nullptr, offset, 2, first, buffer, 0, 12, 1.5f};
            return [=, this](auto& command) {
                flip ? command.drawIndexedPatches(patches, buffer, offset) : command.drawPatches(patches);
            };
        }
        return [=, this, type = dice.upToValue(NYQPrimitiveType::TriangleStrip)](auto& command) {
            flip ? command.drawPrimitives(type, first, count, 2, offset)
                 : command.drawIndexedPrimitives(type, count, NYQIndexType::UInt16, *buffer, offset, 2, -5, first);
        };
    }

    /// What an earlier command has left where this one never looks.
    static void clearLeftovers(const Commands&, const Pipeline&) {}
    static void clearLeftovers(const Commands& commands, const RenderKind& kind) {
        const RenderIndirectLayout& layout = commands->renderLayout();
        const IndirectCommandView at = commands->command(1);
        const auto clear = [&](auto... sections) { (at.clear(sections), ...); };
        if (kind.draws != Draws::Meshes) {
            clear(layout.objectPrograms, layout.meshPrograms, layout.objectArguments, layout.meshArguments,
                  layout.objectResources, layout.meshResources, layout.meshDispatches, layout.objectThreadgroupMemory,
                  layout.objectThreadgroupOffsets);
        } else {
            clear(layout.vertexPrograms, layout.vertexArguments, layout.vertexResources, layout.drawArguments);
        }
        if (kind.draws != Draws::Patches) {
            clear(layout.tessellation);
            IndirectStageArguments& arguments = at.at(layout.vertexArguments);
            arguments.patchIndexBuffer = arguments.controlPointIndexBuffer = 0;
            arguments.hasPatchIndexBuffer = arguments.patchControlPoints = 0;
        }
        if (!kind.shades && !layout.flags.inheritsPipeline()) {
            clear(layout.fragmentPrograms);
            std::ranges::fill(at.table(layout.pipelineState).first(sizeof(FragmentStateWords) / sizeof(uint32_t)), 0);
        }
    }

    /// Encodes commands of any kind, each anew and with a history.
    template <class Command, class Kind>
    void check(const Commands& commands, Command& command, const std::vector<Kind>& kinds) {
        const sys::Recorder log;  // Some buffers can't take all of this, and report it.
        const std::vector<std::byte> untouched = bytesOf(commands);
        const auto encode = [&](const Kind& kind, Setters<Command> setters, bool shuffled) {
            if (shuffled) {
                std::ranges::shuffle(setters, order);
            }
            for (const auto& set : setters) {
                set(command);
            }
            clearLeftovers(commands, kind);
            return bytesOf(commands);
        };
        for (int round = 0; round < 100 && !HasFailure(); ++round) {
            const Kind& kind = dice.pickFrom(kinds);
            const Setters<Command> setters = anySetters(kind);
            std::ranges::copy(untouched, commands->command(0).cpuBase);
            const std::vector<std::byte> anew = encode(kind, setters, false);

            std::ranges::copy(untouched, commands->command(0).cpuBase);
            for (uint32_t earlier = dice.below(4); earlier > 0; --earlier) {
                const Kind& other = dice.pickFrom(kinds);
                for (const auto& set : anySetters(other)) {
                    set(command);
                }
                dice.choose([] {}, [] {}, [&] { command.reset(); }, [&] { commands->resetWithRange({1, 1}); });
            }
            const std::vector<std::byte> found = encode(kind, setters, true);
            const auto [one, _] = std::ranges::mismatch(found, anew);
            EXPECT_TRUE(one == found.end()) << "round " << round << ", kind " << &kind - kinds.data() << ": byte "
                                            << one - found.begin() << " of the buffer differs";
        }
    }

    test::Dice dice{GetParam()};
    std::mt19937 order{GetParam()};
    const Ref<NYQBuffer> memory = device->newBufferWithLength(8192);
    NYQBuffer* const buffer = memory.get();
};

INSTANTIATE_TEST_SUITE_P(Seeds, CommandHistory, testing::ValuesIn(test::walkSeeds(1, 3)));

TEST_P(CommandHistory, ADispatchIsWhatItWouldBeAnew) {
    std::vector<Pipeline> pipelines;
    for (const char* fields : {"", "threadgroup: {memory_words: 40}, program: {lm_spill_bytes: 8}",
                               "arch: {compute: {imageblock_bytes_per_thread: 12}}"}) {
        auto descriptor = kernel(fields);
        descriptor.supportIndirectCommandBuffers = true;
        pipelines.push_back(create(descriptor));
    }
    for (const uint32_t shape : {kDynamicStrides, kInheritBuffers, kInheritPipeline}) {
        const Commands commands = newCommands(*device, NYQIndirectCommandTypesOfDispatches, shape);
        check(commands, *commands->indirectComputeCommandAtIndex(1), pipelines);
    }
}

TEST_P(CommandHistory, ADrawIsWhatItWouldBeAnew) {
    constexpr Fields kPatches = "tessellation: {post_tessellation: 2}";
    const std::vector<RenderKind> kinds{
        {make(indirect(render("", ""))), Draws::Vertices},
        {make(indirect(render("", "fragment_pass: {disables_triangle_merge: true}"))), Draws::Vertices},
        {make(indirect(render(""))), Draws::Vertices, false},
        {make(indirect(render(kPatches, ""))), Draws::Patches},
        {make(indirect(render(kPatches))), Draws::Patches, false},
        {make(indirect(meshRender())), Draws::Meshes},
        {make(indirect(meshRender(nullptr, "", nullptr))), Draws::Meshes, false},
    };
    for (const uint32_t shape : {kDynamicStrides, kInheritBuffers, kInheritPipeline}) {
        const Commands commands = newCommands(*device, kEveryDrawType, shape);
        check(commands, *commands->indirectRenderCommandAtIndex(1), kinds);
    }
}

}  // namespace
}  // namespace ZQV
