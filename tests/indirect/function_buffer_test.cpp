// Calls through intersection function buffers, each followed from the registers of the program that makes it to the
// code of the function, which no pipeline links.
#include "hardware/indirect/zqvs_indirect_render_state.h"
#include "programs/driver/zqvs_emulation_table.h"
#include "tests/indirect/command_fixture.h"
#include "tests/render/render_fixture.h"
#include "tests/support/command_registers.h"
#include "tests/support/compute_stream_decoder.h"
#include "tests/support/function_buffer_call.h"

#include <nyxel/command_queue4.h>
#include <nyxel/compute_encoder4.h>
#include <nyxel/compute_pipeline.h>
#include <nyxel/render_encoder4.h>

namespace ZQV {
namespace {

enum class Work { Kernel, Draw, MeshDraw, TileDispatch };
enum class Generation { Classic, Newer };

/// A bit for each group of functions that a program calls.
using Groups = uint32_t;

/// A part of a pass. `Direct` binds the pipeline that it runs, and `OwnCommand` has one in an indirect command. Where
/// the application compiles a larger function, only later work calls it.
struct Step {
    enum Kind { Direct, Again, OwnCommand, InheritingCommand, Split, LargerFunction } kind;
    bool isWork() const { return kind < Split; }
    Groups groups = 0;
};
using Steps = std::vector<Step>;

class FunctionBuffer : public RenderTest, public testing::WithParamInterface<std::tuple<Work, Generation>> {
public:
    struct Function {
        uint32_t group;
        uint32_t stackBytes;
        Ref<NYQFunction> object;
        Ref<NYQFunctionHandle> handle;
    };
    /// The programs of one dispatch or draw.
    using Callers = std::vector<test::FunctionBufferCaller>;

    static constexpr uint32_t kMarkedThreads = 77;
    static constexpr uint32_t kTraversalDepth = 8;  ///< Less than the programs ask for.

    /// Until the test has followed the commands that use it.
    template <class Object>
    Ref<Object> keep(Ref<Object> object) {
        EXPECT_TRUE(object) << (error ? error->localizedDescription() : "");
        kept.push_back(object);
        return object;
    }

    void addFunction(uint32_t group, uint32_t stackBytes) {
        const Ref<NYQFunction> function =
            test::newFunction(sys::format("{name: \"f\", type: Intersection, emulation: {group: %u}, constant_data: "
                                          "[%u, 0, 0, 7], program: {spill_bytes: %u}}",
                                          group, group, stackBytes),
                              device.get());
        EXPECT_TRUE(device->compileVisibleFunction(*function, {}, &error));
        functions.push_back({group, stackBytes, function, device->functionHandleWithFunction(*function)});
    }

    // Pipelines. The second stage of one that draws calls other functions than the first.

    static Groups groupsOfProgram(size_t index, Groups first) { return index == 0 ? first : first % 3 + 1; }

    static std::string caller(const char* buffers, Groups groups) {
        return sys::format(
            "buffers: [%s], program: {traces_rays: true}, linker: {ray_traversal_depth: 24, "
            "ray_driver_payload_bytes: 64, ray_user_payload_bytes: 16, ray_user_payload_alignment: 4, "
            "ifb_payload_variants: %u}",
            buffers, groups);
    }

    template <class Descriptor>
    static Descriptor sharedSettings() {
        Descriptor descriptor;
        descriptor.maxAccelerationStructureTraversalDepth = kTraversalDepth;
        if constexpr (requires { descriptor.supportIndirectCommandBuffers; }) {
            descriptor.supportIndirectCommandBuffers = true;
        }
        return descriptor;
    }

    Ref<NYQComputePipelineState> kernel(Groups groups) {
        Ref<NYQComputePipelineState>& made = kernels[groups];
        if (made) {
            return made;
        }
        auto descriptor = sharedSettings<NYQComputePipelineDescriptor>();
        descriptor.computeFunction = function("Kernel", caller("65, 66, 62", groups).c_str());
        return made = keep(device->newComputePipelineStateWithDescriptor(descriptor, &error));
    }

    Pipeline renderPipeline(Groups groups) {
        Pipeline& made = renderPipelines[groups];
        return made ? made : made = newRenderPipeline(groups);
    }
    Pipeline newRenderPipeline(Groups groups) {
        const std::string first = caller("68, 69, 65", groups);
        const std::string second = caller("68, 69, 65", groupsOfProgram(1, groups));
        if (work == Work::Draw) {
            return keep(pipeline(first.c_str(), second.c_str(), sharedSettings<NYQRenderPipelineDescriptor>()));
        }
        if (work == Work::MeshDraw) {
            return keep(meshPipeline(first.c_str(), second.c_str(), sharedSettings<NYQMeshRenderPipelineDescriptor>()));
        }
        auto descriptor = sharedSettings<NYQTileRenderPipelineDescriptor>();
        descriptor.tileFunction = function("Kernel", first.c_str());
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        return keep(device->newRenderPipelineStateWithTileDescriptor(descriptor, &error));
    }

    /// Holds one command.
    Ref<NYQIndirectCommandBuffer> commandBufferOf(const Step& step) {
        const bool inherits = step.kind == Step::InheritingCommand;
        NYQIndirectCommandBufferDescriptor descriptor =
            commandsOf(work == Work::Kernel ? NYQIndirectCommandTypeConcurrentDispatch : kEveryDrawType,
                       inherits ? kInheritPipeline : kOwnState);
        descriptor.supportRayTracing = true;
        const auto list = keep(device->newIndirectCommandBufferWithDescriptor(descriptor, 1));
        if (work == Work::Kernel) {
            const auto command = list->indirectComputeCommandAtIndex(0);
            if (!inherits) {
                command->setComputePipelineState(*kernel(step.groups));
            }
            command->concurrentDispatchThreads({kMarkedThreads, 1, 1}, {1, 1, 1});
            return list;
        }
        const auto command = list->indirectRenderCommandAtIndex(0);
        if (!inherits) {
            command->setRenderPipelineState(*renderPipeline(step.groups));
        }
        if (work == Work::Draw) {
            command->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
        } else {
            command->drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {1, 1, 1});
        }
        return list;
    }

    // Encoding, in either generation.

    void encodeStep(auto& encoder, const Step& step) {
        constexpr bool kIsCompute = requires { encoder.setComputePipelineState(nullptr); };
        if (step.kind == Step::LargerFunction) {
            return addFunction(functions.back().group, 2 * functions.back().stackBytes);
        }
        if (step.kind == Step::Split) {
            if constexpr (requires { encoder.insertSplit(); }) {
                encoder.insertSplit();
            }
            return;
        }
        if (step.kind == Step::OwnCommand || step.kind == Step::InheritingCommand) {
            const auto list = commandBufferOf(step);
            if constexpr (kIsCompute) {
                return encoder.executeCommandsInBuffer(list.get(), NYQRange{0, 1});
            } else {
                return encoder.executeCommandsInBuffer(*list, NYQRange{0, 1});
            }
        }
        if constexpr (kIsCompute) {
            if (step.kind == Step::Direct) {
                encoder.setComputePipelineState(kernel(step.groups).get());
            }
            encoder.dispatchThreads({kMarkedThreads, 1, 1}, {1, 1, 1});
        } else {
            if (step.kind == Step::Direct) {
                encoder.setRenderPipelineState(renderPipeline(step.groups).get());
            }
            switch (work) {
                case Work::Draw: return encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
                case Work::MeshDraw: return encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {1, 1, 1});
                default: return encoder.dispatchThreadsPerTile({8, 8});
            }
        }
    }

    Commands encodeSteps(const Steps& steps) {
        const NYQRenderPassDescriptor pass = plainPass();
        const auto encodeWith = [&](const auto& encoder) {
            for (const Step& step : steps) {
                encodeStep(*encoder, step);
            }
            encoder->endEncoding();
        };
        if (std::get<Generation>(GetParam()) == Generation::Classic) {
            work == Work::Kernel ? encodeWith(commandBuffer->computeCommandEncoder())
                                 : encodeWith(commandBuffer->renderCommandEncoderWithDescriptor(pass));
            return submit();
        }
        const auto allocator = device->newCommandAllocator();
        const auto buffer = device->newCommandBuffer();
        buffer->beginCommandBufferWithAllocator(allocator.get());
        work == Work::Kernel ? encodeWith(buffer->computeCommandEncoder())
                             : encodeWith(buffer->renderCommandEncoderWithDescriptor(pass));
        buffer->endCommandBuffer();
        device->newNYQ4CommandQueue()->commit(std::array{buffer.get()});
        return test::segmentsOf(recorder.last());
    }

    // What the GPU finds.

    static std::vector<Callers> kernelsIn(const KernelCommand& command) {
        const auto record = command.record<ZQVComputeCommandRec>();
        test::StateLoadTrace prologue;
        std::vector<Callers> kernels;
        for (const test::ComputeStep& step : test::decodeComputeStream(command)) {
            if (step.kind == test::ComputeStep::Kind::StateLoadLaunch) {
                prologue = registersAt(command, step.launch.stateLoadProgram);
            } else if (step.isLaunch() && step.launch.threadsPerGrid[0] == kMarkedThreads) {
                kernels.push_back({{command, test::registersBehind(prologue, command, step.launch.stateLoadProgram),
                                    record.rayTracing, record.spill}});
            }
        }
        return kernels;
    }

    std::vector<Callers> drawsIn(const KernelCommand& command) const {
        using FragmentPrologue = IndirectInheritedPipelineState::Fragment;
        constexpr uint32_t kDriversDraw = 0x61C40000;
        const auto startsWith = [](const Words& words, const auto& sample) {
            return !words.empty() && words[0] == test::wordsIn(sample)[0];
        };
        const auto registersOf = [&](StageProgramWords program) { return registersAt(command, program.address()); };

        const auto [tiling, render] = recordOf(command);
        PerRenderStage<test::StateLoadTrace> prologues;
        std::vector<Callers> draws;
        for (const RenderStep& step : test::walkRenderStream(command)) {
            if (startsWith(step.words, VDM::VertexProgramAddressState{})) {
                prologues[RenderStage::Vertex] = registersOf(step.as<VDM::VertexProgramAddressState>().program);
            } else if (startsWith(step.words, VDM::MeshProgramAddressState{})) {
                prologues[RenderStage::Object] = registersOf(step.as<VDM::MeshProgramAddressState>().object);
                prologues[RenderStage::Mesh] = registersOf(step.as<VDM::MeshProgramAddressState>().mesh);
            } else if (startsWith(step.record, FragmentPrologue{})) {
                prologues[RenderStage::Fragment] = registersOf(test::fromWords<FragmentPrologue>(step.record).program);
            }
            if (!step.isDraw() || step.words[0] == kDriversDraw) {
                continue;
            }
            const auto add = [&, &record = render](RenderStage which, GpuAddress program) {
                draws.back().push_back({command, test::registersBehind(prologues[which], command, program),
                                        isFragmentSide(which) ? record.common.rayTracing : tiling.rayTracing,
                                        isFragmentSide(which) ? record.common.spill : tiling.spill});
            };
            draws.emplace_back();
            const test::RenderStreamState& state = *step.state;
            if (work == Work::Draw) {
                add(RenderStage::Vertex, state.vertexProgram());
                add(RenderStage::Fragment, state.fragmentProgram());
            } else if (work == Work::MeshDraw) {
                add(RenderStage::Object, state.objectProgram());
                add(RenderStage::Mesh, state.meshProgram());
            } else {
                add(RenderStage::Tile, state.fragmentProgram());
            }
        }
        return draws;
    }

    /// The program reaches every function of these groups with enough stack, and its rays have the stacks that it is
    /// told of.
    void expectCalls(const test::FunctionBufferCaller& program, Groups groups, size_t functionCount) {
        const auto layout = program.command.read<ScsLayoutGen1>(program.registers.pointer(4));
        EXPECT_LE(layout.traversal_depth, program.rays.traversalDepth);

        auto& programs = getOrCreateIFBEmulationIFTable(core);
        for (const Function& function : std::span(functions).first(functionCount)) {
            if (!testBit(groups, function.group)) {
                continue;
            }
            const auto call = test::followFunctionBufferCall(program, function.handle->gpuResourceID());
            EXPECT_EQ(call.constant, 0x07000000 | function.group);
            EXPECT_GE(call.stackBytes, function.stackBytes);
            EXPECT_GE(call.reservedStackBytes, call.stackBytes);

            const auto startsIn = [&](uint32_t set) {
                const LinkedProgramVariant& first = *programs.variant(set, 0);
                return call.driverProgram == first.program_address() + first.esl_state.entryOffset();
            };
            EXPECT_TRUE(startsIn(8) || (std::has_single_bit(groups) && startsIn(function.group)))
                << "The driver's program serves other groups.";
        }
    }

    void expectCalls(const Steps& steps) {
        size_t functionCount = functions.size();
        std::vector<Callers> found;
        for (const KernelCommand& command : encodeSteps(steps)) {
            std::ranges::move(work == Work::Kernel ? kernelsIn(command) : drawsIn(command), std::back_inserter(found));
        }
        Groups bound = 0;
        size_t next = 0;
        for (const Step& step : steps) {
            bound = step.kind == Step::Direct ? step.groups : bound;
            functionCount += step.kind == Step::LargerFunction;
            if (!step.isWork()) {
                continue;
            }
            const Callers& programs = found.at(next++);
            for (size_t index = 0; index < programs.size(); ++index) {
                const Groups groups = groupsOfProgram(index, step.kind == Step::OwnCommand ? step.groups : bound);
                SCOPED_TRACE(sys::format("program %zu of work %zu of %zu, which calls the groups 0x%x", index, next,
                                         found.size(), groups));
                expectCalls(programs[index], groups, functionCount);
            }
        }
        EXPECT_EQ(next, found.size());
    }

    const Work work = std::get<Work>(GetParam());
    std::vector<Function> functions;
    std::map<Groups, Ref<NYQComputePipelineState>> kernels;
    std::map<Groups, Pipeline> renderPipelines;
    std::vector<Ref<NYQObject>> kept;
};

TEST_P(FunctionBuffer, IsCalledThroughWithTheProgramsAndTheStackOfItsFunctions) {
    using enum Step::Kind;
    addFunction(0, 400);
    addFunction(1, 20000);
    for (const Steps& steps : {Steps{{Direct, 1}},
                               {{Direct, 2}},
                               {{Direct, 3}},
                               {{Direct, 1}, {Direct, 2}, {Direct, 3}, {Direct, 1}},
                               {{Direct, 2}, {Split}, {Again}},
                               {{Direct, 2}, {LargerFunction}, {Direct, 2}}}) {
        expectCalls(steps);
    }
    if (work == Work::Kernel) {  // The kernels that make a command ready have the pipeline bound again.
        expectCalls({{Direct, 2}, {LargerFunction}, {InheritingCommand}});
    }
    if (work == Work::TileDispatch) {
        return;  // No command has one.
    }
    for (const Groups groups : {1, 2, 3}) {
        expectCalls({{OwnCommand, groups}});
        expectCalls({{Direct, groups}, {OwnCommand, groups % 3 + 1}, {Again}, {InheritingCommand}});
    }
}

std::string nameOf(const testing::TestParamInfo<FunctionBuffer::ParamType>& info) {
    constexpr const char* kWork[] = {"Kernels", "Draws", "MeshDraws", "TileDispatches"};
    constexpr const char* kGenerations[] = {"Classic", "Newer"};
    const auto [work, generation] = info.param;
    return std::string(kGenerations[toUnderlying(generation)]) + kWork[toUnderlying(work)];
}

INSTANTIATE_TEST_SUITE_P(, FunctionBuffer,
                         testing::Combine(testing::Values(Work::Kernel, Work::Draw, Work::MeshDraw, Work::TileDispatch),
                                          testing::Values(Generation::Classic, Generation::Newer)),
                         nameOf);

}  // namespace
}  // namespace ZQV
