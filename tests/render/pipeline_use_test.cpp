// What a draw takes from its pipeline besides the stages' programs.

#include "platform/system/recorder.h"
#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/function_tables/zqva_intersection_function_table.h"
#include "programs/pipelines/render/zqva_render_pipeline.h"
#include "programs/variants/zqvs_intersection_pipeline_set.h"
#include "render/context/zqvs_geometry_context.h"
#include "render/encoder/zqva_render_encoder.h"
#include "submission/zqva_context.h"
#include "tests/render/render_fixture.h"
#include "tests/support/full_heap.h"

#include <nyxel/acceleration_structure.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using PipelineUse = RenderTest;

TEST_F(PipelineUse, AMeshDrawWithoutSizesHasThoseOfThePipeline) {
    const auto state = meshPipeline("object: {threads_per_threadgroup: {x: 4, y: 2, z: 1}}",
                                    "mesh: {threads_per_threadgroup: {x: 32, y: 1, z: 1}}");
    const KernelCommand command = encode(state, [](Encoder& encoder) { encoder.drawMeshThreadgroups({3, 1, 1}); })[0];

    const auto steps = test::walkRenderStream(command);
    const auto draw = test::stepsOfKind(steps, RenderStep::Kind::Draw).at(0).as<VDM::MeshDraw>();
    // The object threads are the threadgroups times the pipeline's size for them: 3 x 4 = 12, 1 x
    // 2 = 2 and 1 x 1 = 1.
    EXPECT_EQ(draw.objectThreads, (VDM::Extent{12, 2, 1}));
    EXPECT_EQ(draw.objectThreadgroupSize, (VDM::Extent{4, 2, 1}));

    // The recorder starts after the first draw, so the one failure it must hold comes from the
    // pipeline below, which states no sizes.
    const sys::Recorder log;
    encode(meshPipeline(), [](Encoder& encoder) { encoder.drawMeshThreadgroups({3, 1, 1}); });
    EXPECT_THAT(log.failures(), testing::ElementsAre(testing::HasSubstr("mesh threadgroups of 0 x 0 x 0 threads")));
}

TEST_F(PipelineUse, EachOfTwoPipelinesFromTheSameFunctionsLaunchesWithItsOwnStack) {
    const std::string program = "program: {base_spill_bytes: 64, spill_bytes: 320}";
    NYQRenderPipelineDescriptor descriptor;
    descriptor.vertexFunction = function("Vertex", program.c_str());
    descriptor.fragmentFunction = function("Fragment", program.c_str());
    descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    // Changes nothing but the stack depth, so the two pipelines have their functions in common and
    // can differ only in what the depth decides.
    const auto withDepth = [&](uint64_t depth) {
        descriptor.maxVertexCallStackDepth = descriptor.maxFragmentCallStackDepth = depth;
        return device->newRenderPipelineStateWithDescriptor(descriptor, &error);
    };
    const Pipeline shallow = withDepth(2), deep = withDepth(8);
    const KernelCommand command = encode(shallow, [&](Encoder& encoder) {
        // The shallow pipeline returns after the deep one, which shows that the larger stack does
        // not stick to later draws.
        for (const Pipeline& state : {shallow, deep, shallow}) {
            encoder.setRenderPipelineState(state.get());
            drawTriangle(encoder);
        }
    })[0];
    const auto draws = test::drawsOf(command);
    ASSERT_EQ(draws.size(), 3u);
    for (size_t draw = 0; draw < draws.size(); ++draw) {
        // The base of 64 bytes is needed once and the remaining 320 - 64 = 256 bytes at each
        // level, counted in words of four bytes. Depth 2 gives (64 + 512) / 4 = 144 words, and
        // depth 8 gives (64 + 2048) / 4 = 528.
        const uint32_t words = (64 + 256 * (draw == 1 ? 8 : 2)) / 4;
        EXPECT_EQ(registersAt(command, draws[draw].state->vertexProgram()).spillWords, words);
        EXPECT_EQ(registersAt(command, draws[draw].state->fragmentProgram()).spillWords, words);
    }
}

TEST_F(PipelineUse, APassHasRegistersForItsTileProgram) {
    NYQTileRenderPipelineDescriptor descriptor;
    descriptor.tileFunction = function("Kernel", "");
    descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    const Pipeline tiles = made(device->newRenderPipelineStateWithTileDescriptor(descriptor, &error));
    const auto tileWordWith = [&](const Pipeline& state) {
        // The pass has no draw, so the word can depend only on the pipeline that was set.
        return recordOf(encode(state, [](Encoder&) {}).at(0)).render.common.tileWord;
    };
    EXPECT_EQ(tileWordWith(pipeline()), 0x4u);
    EXPECT_EQ(tileWordWith(tiles), 0x44u);
}

TEST_F(PipelineUse, EachStageFindsTheTablesThatThePipelineMadeForIt) {
    // Ends in a comma because the rest of a function's description is appended to it.
    const std::string linked =
        R"(data: [1, 2, 3, 4], data_symbols: [{name: "value", section: Data}], table_references: ["value"], )";
    const std::string varyings = R"(varyings: [{name: "tint"}])";
    // In each round only one stage refers to linked data, while both have the varying. The table
    // is then looked up in the registers of that stage alone.
    for (const RenderStage which : {RenderStage::Vertex, RenderStage::Fragment}) {
        const bool isVertex = which == RenderStage::Vertex;
        NYQRenderPipelineDescriptor descriptor;
        descriptor.vertexFunction = function(
            "Vertex", ((isVertex ? linked : "") + "vertex: {amplified_varyings: {first_low: 1}}, " + varyings).c_str());
        descriptor.fragmentFunction = function("Fragment", ((isVertex ? "" : linked) + varyings).c_str());
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        const auto draw = [&] {
            const Pipeline state = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
            const Commands commands = encode(state, [](Encoder& encoder) {
                drawTriangle(encoder);
                // The split makes two hardware passes. Each has resources of its own, so each must
                // be able to reach the tables, not just the first.
                encoder.insertSplit();
                drawTriangle(encoder);
            });
            EXPECT_EQ(commands.size(), 2u);
            const RenderPipeline& pipeline = ZQVQ7TFamilyRenderPipeline::implOf(*state);
            for (const KernelCommand& command : commands) {
                const auto drawn = test::drawsOf(command).at(0).state;
                const GpuAddress table =
                    registersAt(command, isVertex ? drawn->vertexProgram() : drawn->fragmentProgram()).pointer(0);
                EXPECT_EQ(table, pipeline.stage(which).loader_runtime_state.gotAddress());
                EXPECT_TRUE(command.canReach(table));
                EXPECT_TRUE(command.canReach(pipeline.varyingTable().blockAddress(0)));
            }
        };
        // Each call makes a new pipeline from the same descriptor, so the second call compares
        // with the tables of its own pipeline and not with those of the first.
        draw();
        // Of the second pipeline, only the tables are new.
        const test::FullHeap data(core.heaps.generic), code(core.heaps.code);
        draw();
    }
}

/// It has the slots, as functions may be added to it.
TEST_F(PipelineUse, AStageThatIsLinkedWithNothingFindsNoTableOfAnotherPipeline) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.vertexFunction = function("Vertex", "");
    descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    descriptor.fragmentFunction = function("Fragment", R"(data: [1], data_symbols: [{name: "value", section: Data}], )"
                                                       R"(table_references: ["value"])");
    const Pipeline linked = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
    descriptor.fragmentFunction = function("Fragment", "");
    descriptor.supportAddingFragmentBinaryFunctions = true;
    const Pipeline extensible = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
    // The order matters: the draw with linked data comes first, so a pointer that was left over
    // from it would show up in the second draw.
    const KernelCommand command = encode(linked, [&](Encoder& encoder) {
        for (const Pipeline& state : {linked, extensible}) {
            encoder.setRenderPipelineState(state.get());
            drawTriangle(encoder);
        }
    })[0];
    const auto draws = test::drawsOf(command);
    ASSERT_EQ(draws.size(), 2u);
    EXPECT_NE(registersAt(command, draws[0].state->fragmentProgram()).pointer(0), 0u);
    // The second program has the slot but nothing to put in it, so the slot must read as null.
    EXPECT_EQ(registersAt(command, draws[1].state->fragmentProgram()).pointer(0), 0u);
}

class RayTracingDraws : public RenderTest {
protected:
    /// The intersection functions are so large that some of their data shares no allocation with another program. Nor
    /// do the pipeline's tables.
    Pipeline tracingPipeline() {
        // Comes before the first FullHeap, so that the driver's table already exists when the
        // generic heap is taken up.
        setupDriverIntersectionTableIfNeeded(core);
        fullHeaps.emplace_back(core.heaps.generic);
        NYQRenderPipelineDescriptor descriptor;
        for (const std::string name : {"first", "second", "third"}) {
            descriptor.fragmentLinkedFunctions.functions.push_back(
                test::newFunction("{name: \"" + name + R"(", type: Intersection, common_bytes: 65535,
                                  program: {spill_bytes: 4096},
                                  intersection: {user_payload_bytes: 20, user_payload_alignment: 4}})",
                                  device.get()));
        }
        // This depth of 8 is the one that the hardware passes must carry, although the fragment
        // function's linker data below speaks of 24.
        descriptor.maxAccelerationStructureTraversalDepth = 8;
        descriptor.vertexFunction = function("Vertex", "");
        descriptor.fragmentFunction =
            function("Fragment", "buffers: [64, 65], program: {traces_rays: true}, linker: {ray_traversal_depth: 24}");
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        // This pipeline is dropped on return. The one handed out is made from the same descriptor
        // after another FullHeap was added, so its tables are allocated apart from what the first
        // one brought in.
        const Pipeline compiled = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
        fullHeaps.emplace_back(core.heaps.generic);
        const Pipeline linked = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
        fullHeaps.emplace_back(core.heaps.generic);
        return linked;
    }

    // Has to be declared before the pipeline, whose initializer adds to it. Members are destroyed
    // in reverse order, so the heaps also stay full until the pipeline is gone.
    std::vector<test::FullHeap> fullHeaps;
    const Pipeline state = tracingPipeline();
    // Refers into the pipeline's implementation, and is therefore valid only while the state above
    // is held.
    const LinkedStage& fragment = ZQVQ7TFamilyRenderPipeline::implOf(*state).stage(RenderStage::Fragment);
};

TEST_F(RayTracingDraws, EachHardwarePassHasTheIntersectionFunctionsAndAStack) {
    const Commands commands = encode(state, [](Encoder& encoder) {
        drawTriangle(encoder);
        encoder.insertSplit();
        drawTriangle(encoder);
    });
    ASSERT_EQ(commands.size(), 2u);
    ASSERT_FALSE(fragment.intersection_pipeline_sets.empty());
    for (const KernelCommand& command : commands) {
        fragment.forEachLinkedResource(
            [&](TravikNyxelResource& resource) { EXPECT_EQ(command.usageOf(resource), kUsageDriver); });

        const auto [tiling, render] = recordOf(command);
        // Only the fragment stage traces rays, so the tiling half has no intersection table. It
        // still carries the traversal depth.
        EXPECT_EQ(tiling.rayTracing.intersectionTable, 0u);
        EXPECT_EQ(tiling.rayTracing.traversalDepth, 8u);
        EXPECT_TRUE(command.canReach(render.common.rayTracing.intersectionTable));
        EXPECT_EQ(render.common.rayTracing.stackWords[0], 0x6F00000000u);
        EXPECT_NE(render.common.rayTracing.cliqueCount, 0u);
        // The pass may have more pages than this stage asks for, but never fewer.
        EXPECT_GE(render.common.spill.rtPagesPerCore, fragment.intersectionSpill.value().rtShaderPages);

        const auto registers = registersAt(command, test::drawsOf(command).at(0).state->fragmentProgram());
        // The clique count is stored twice, in the parameters that the program reads and in the
        // hardware record. The two must agree, so it is read back from memory here.
        EXPECT_EQ(command.read<ScsPerKickParameters>(registers.pointer(0)).layout.num_cliques,
                  render.common.rayTracing.cliqueCount);
        EXPECT_EQ(registers.pointer(2), fragment.scs_per_shader_config_table.gpuAddress());
        EXPECT_TRUE(command.canReach(registers.pointer(2)));
    }
}

TEST_F(RayTracingDraws, AListThatFillsUpHoldsTheIntersectionTableOfEarlierDraws) {
    const auto plain = RenderTest::pipeline();
    std::vector<Ref<NYQBuffer>> buffers(48);
    std::ranges::generate(buffers, [&] { return newBuffer(); });
    // The list has as many places as there are buffers, so the buffers alone could fill it and
    // leave none for the pipeline's resources. The capacity is set before the command buffers
    // below are created.
    travikControl().resourceListCapacity = 48;
    for (const bool comesLate : {false, true}) {
        commandBuffer = queue->commandBuffer();
        const sys::Recorder recorder;
        // The pass begins either with the tracing pipeline, which then draws before the list fills
        // up, or with the plain one, so that the tracing pipeline is first set when the list is
        // already under pressure.
        const Commands commands = encode(comesLate ? plain : state, [&](Encoder& encoder) {
            drawTriangle(encoder);
            for (const Ref<NYQBuffer>& buffer : buffers) {
                encoder.useResource(buffer.get(), NYQResourceUsageRead);
            }
            encoder.setRenderPipelineState(state.get());
        });
        // Running out of places must neither split this pass nor skip it, and nothing may be
        // reported.
        ASSERT_EQ(commands.size(), 1u);
        EXPECT_FALSE(commands[0].head().skip);
        EXPECT_EQ(recorder.messages().size(), 0u);
    }
}

TEST_F(PipelineUse, EachStageHandsOutItsOwnArguments) {
    // The setters differ only in the name of the stage, so pointers to them let one loop go
    // through all five stages.
    const struct {
        RenderStage stage;
        void (Encoder::*setBuffer)(NYQBuffer*, uint64_t, uint64_t);
        void (Encoder::*setStructure)(NYQAccelerationStructure*, uint64_t);
        void (Encoder::*setVisible)(NYQVisibleFunctionTable*, uint64_t);
        void (Encoder::*setIntersection)(NYQIntersectionFunctionTable*, uint64_t);
    } kStages[] = {
#define ZQV_STAGE(Name)                                                                          \
    {RenderStage::Name, &Encoder::set##Name##Buffer, &Encoder::set##Name##AccelerationStructure, \
     &Encoder::set##Name##VisibleFunctionTable, &Encoder::set##Name##IntersectionFunctionTable}
        ZQV_STAGE(Vertex), ZQV_STAGE(Fragment), ZQV_STAGE(Tile), ZQV_STAGE(Object), ZQV_STAGE(Mesh)};
#undef ZQV_STAGE
    const auto state = pipeline();
    const auto buffer = newBuffer();
    std::vector<Ref<NYQAccelerationStructure>> structures;
    std::vector<Ref<NYQVisibleFunctionTable>> visible;
    std::vector<Ref<NYQIntersectionFunctionTable>> intersection;
    encode(state, [&](Encoder& encoder) {
        for (const auto& each : kStages) {
            // Every stage gets new objects. If two stages shared their bindings, the values of the
            // later one would be found in the earlier one. The tables are made for the fragment
            // stage throughout, as only their identities are compared.
            structures.push_back(device->newAccelerationStructureWithSize(1024));
            visible.push_back(state->newVisibleFunctionTableWithDescriptor({{1}}, NYQRenderStageFragment));
            intersection.push_back(state->newIntersectionFunctionTableWithDescriptor({{1}}, NYQRenderStageFragment));
            (encoder.*each.setBuffer)(buffer.get(), 16 * visible.size(), 2);
            (encoder.*each.setStructure)(structures.back().get(), 3);
            (encoder.*each.setVisible)(visible.back().get(), 4);
            (encoder.*each.setIntersection)(intersection.back().get(), 5);
        }
        // Runs after all stages are bound, so that a setter that wrote to another stage's slots is
        // noticed. The buffer offsets were 16 for the first stage up to 80 for the fifth, because
        // each table was added before its offset was computed.
        for (size_t index = 0; index < std::size(kStages); ++index) {
            const auto bound =
                static_cast<ZQVQ7TFamilyRenderContext&>(encoder).getImpl()->stage(kStages[index].stage).userBuffers();
            // The end of the range is exclusive, so it covers the slots 2 to 5 in the order
            // buffer, structure, visible table and intersection table.
            EXPECT_THAT(
                std::vector(&bound[2], &bound[6]),
                testing::ElementsAre(buffer->gpuAddress() + 16 * (index + 1), structures[index]->gpuResourceID(),
                                     visible[index]->gpuResourceID(), intersection[index]->gpuHandle()));
        }
    });
}

TEST_F(PipelineUse, AVisibilityGroupForbidsSplitsForTheRestOfThePass) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.explicitVisibilityGroupID = 3;
    const auto grouped = pipeline("", "", descriptor);
    const auto other = pipeline();
    const Commands commands = encode(grouped, [&](Encoder& encoder) {
        // The pipeline with the group is replaced before anything is drawn. Having been set once
        // is enough to bind the whole pass.
        encoder.setRenderPipelineState(other.get());
        drawTriangle(encoder);
        encoder.insertSplit();
    });
    // The split that was asked for does not take place, so everything stays in a single command
    // that still runs.
    ASSERT_EQ(commands.size(), 1u);
    EXPECT_FALSE(commands[0].head().skip);
    const auto [tiling, render] = recordOf(commands[0]);
    EXPECT_TRUE(tiling.cannotSplit && render.cannotSplit);
    EXPECT_EQ(render.common.splitControl, 0x11FFFFu);
}

TEST_F(PipelineUse, APassThatCannotRunSaysWhatItLacks) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.explicitVisibilityGroupID = 3;
    // The visibility group keeps the pass from being split, so a full table cannot be answered by
    // going on in another hardware pass.
    const Pipeline unsplittable = pipeline("", "", descriptor);
    const Pipeline tracing = pipeline("",
                                      "buffers: [64, 65], program: {traces_rays: true}, linker: "
                                      "{ray_user_payload_bytes: 16384, ray_user_payload_alignment: 4}");
    const auto drawWithEachBias = [](Encoder& encoder) {
        // The bias alternates between 1 and 2, so it changes with every draw, and the table fills
        // up although only two values occur. The counter is wider than 16 bits because one of 16
        // bits would wrap at UINT16_MAX and never end the loop.
        for (uint32_t number = 0; number <= UINT16_MAX; ++number) {
            encoder.setDepthBias(1.0f + number % 2, 0, 0);
            drawTriangle(encoder);
        }
    };
    const struct {
        const char* report;
        Pipeline pipeline;
        std::function<void(Encoder&)> body;
    } cases[] = {
        {"filled its depth-bias table", unsplittable, drawWithEachBias},
        {"no room for a single group of rays", tracing, [](Encoder& encoder) { drawTriangle(encoder); }},
    };
    for (const auto& [report, state, body] : cases) {
        const sys::Recorder log;
        // A pass that cannot run still yields its command, which is marked to be skipped. Callers
        // can thus index the result as usual.
        EXPECT_TRUE(encode(state, body).at(0).head().skip);
        EXPECT_THAT(log.messages(), testing::Contains(testing::HasSubstr(report)));
    }
}

TEST_F(PipelineUse, AProgramWithOpenColourStateFollowsTheAttachmentMapAndTheBlendColour) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.colorAttachmentMappingState = NYQColorAttachmentMappingState::Inherited;
    const auto state = pipeline("",
                                "buffers: [63], arch: {fragment: {uses_second_metadata: true}}, fragment_link: "
                                "{uses_metadata: true, fb_write_target_mask: 1, fb_write_float_mask: 1, "
                                "fb_write_components: 3}",
                                descriptor);
    // The map can only be seen to work with two attachments, since it exchanges the places of 0
    // and 1 and leaves the others as they are.
    NYQRenderPassDescriptor pass = passWith(0, {});
    attach(pass, 1, {});
    const NYQLogicalToPhysicalColorAttachmentMap swapped{{1, 0, 2, 3, 4, 5, 6, 7}};
    const KernelCommand command = encode(pass, [&](Encoder& encoder) {
        encoder.setRenderPipelineState(state.get());
        drawTriangle(encoder);
        encoder.setColorAttachmentMap(&swapped);
        drawTriangle(encoder);
        // The same colour is set twice on purpose, to see whether an unchanged value makes new
        // metadata.
        for (int repeat = 0; repeat < 2; ++repeat) {
            encoder.setBlendColor(0.25f, 0, 0, 0);
            drawTriangle(encoder);
        }
    })[0];

    const auto draws = test::drawsOf(command);
    const auto metadataOf = [&](size_t draw) {
        return registersAt(command, draws.at(draw).state->fragmentProgram()).pointer(0);
    };
    using Offsets = std::array<uint16_t, 3>;
    // The first two offsets, 0 and 4, change places once the map is swapped.
    EXPECT_EQ(command.read<Offsets>(metadataOf(0)), (Offsets{0, 4, 0}));
    EXPECT_EQ(command.read<Offsets>(metadataOf(1)), (Offsets{4, 0, 0}));
    // The program writes only its first target. The map sends that to the other attachment, so the
    // pass mask has to change with it.
    EXPECT_NE(draws[0].state->record<ISPFragmentRecord>().passMask,
              draws[1].state->record<ISPFragmentRecord>().passMask);
    // The blend colour begins 16 bytes into the metadata, with its red component first.
    EXPECT_EQ(command.read<float>(metadataOf(2) + 16), 0.25f);
    // Equal addresses mean that the draw with the repeated colour uses the block of the draw
    // before it.
    EXPECT_EQ(metadataOf(3), metadataOf(2));
}

TEST_F(PipelineUse, AFunctionTableThatIsOnlyDeclaredBringsItsMemoryAlong) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.fragmentLinkedFunctions.functions = {test::newFunction(
        "{name: \"hit\", type: Intersection, intersection: {user_payload_bytes: 4, user_payload_alignment: 4}}",
        device.get())};
    const auto state = pipeline("", "", descriptor);
    const auto visible = state->newVisibleFunctionTableWithDescriptor({{1}}, NYQRenderStageFragment);
    const auto table = staticRefCast<ZQVQ7TFamilyUserIntersectionFunctionTable>(
        state->newIntersectionFunctionTableWithDescriptor({{1}}, NYQRenderStageFragment));
    // The slot is filled before encoding, so that it already leads to a program whose memory the
    // pass has to bring along.
    table->setFunction(state->functionHandleWithName("hit", NYQRenderStageFragment).get(), 0);

    // Nothing is drawn and no table is bound. The two declarations alone must make the memory
    // reachable.
    const KernelCommand command = encode(plainPass(), [&](Encoder& encoder) {
        encoder.useResource(visible.get(), NYQResourceUsageRead, NYQRenderStageFragment);
        encoder.useResource(table.get(), NYQResourceUsageRead, NYQRenderStageFragment);
    })[0];
    // Besides the tables themselves, the program that the slot points to must be reachable. The
    // mask keeps only the bits of the entry's low word that hold its address.
    const IntersectionDispatchEntry& entry = table->slots()[0][0];
    for (const GpuAddress address : {visible->uniqueIdentifier(), table->slotsAddress(),
                                     table->bufferBlock().gpuAddress(), entry.low & entry.kProgramDiv64.mask}) {
        EXPECT_TRUE(command.canReach(address));
    }
}

TEST_F(PipelineUse, ALateResolveTargetSplitsAPassWhoseListItFills) {
    NYQRenderPassDescriptor pass = passWith(0, {.samples = 4}, NYQLoadAction::Clear, NYQStoreAction::Unknown);
    // Takes the texture out of the descriptor but keeps it alive, so the pass begins without
    // knowing its resolve target, and the list does not hold it yet.
    const auto target = std::exchange(pass.colorAttachments[0].resolveTexture, nullptr);
    travikControl().resourceListCapacity = 64;
    // The command buffer is replaced after the capacity was lowered, so that the pass is encoded
    // in one created under the new limit.
    commandBuffer = queue->commandBuffer();
    const Commands commands = encode(pass, [&](Encoder& encoder) {
        // Asks the list itself instead of counting to 64, as the pass has resources of its own in
        // it.
        while (!static_cast<ZQVQ7TFamilyRenderContext&>(encoder).getImpl()->resourceList.isFull()) {
            encoder.useResource(newBuffer().get(), NYQResourceUsageRead);
        }
        encoder.setColorResolveTexture(*target, 0, 0, 0, 0);
        encoder.setColorStoreAction(NYQStoreAction::MultisampleResolve, 0);
    });
    // The target no longer fits, so the pass goes on in a second command. The resolve belongs at
    // the end of the pass, which is why both the texture and the resolve flag are looked for
    // there.
    ASSERT_EQ(commands.size(), 2u);
    EXPECT_EQ(commands[1].usageOf(*target), kUsageFragmentReadWrite);
    EXPECT_EQ(AttachmentActionsWord::kResolved.get(recordOf(commands[1]).render.common.attachmentActions), 1u);
}

}  // namespace
}  // namespace ZQV
