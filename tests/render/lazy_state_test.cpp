// An encoder sends only what has changed. Whatever came before, and however the pass is cut, each draw of a random
// sequence must find the state that it would have as the only draw of a fresh encoder.
#include "programs/pipelines/render/zqva_render_pipeline.h"
#include "tests/indirect/command_fixture.h"
#include "tests/render/render_fixture.h"

#include <nyxel/argument_table.h>
#include <nyxel/command_queue4.h>
#include <nyxel/depth_stencil.h>
#include <nyxel/render_encoder4.h>
#include <nyxel/residency_set.h>

#include <random>

namespace ZQV {
namespace {

/// The first two share their vertex program. In every stage, programs read buffer 0; writers also write buffer 1.
enum PipelineKind : uint32_t { kReader, kFragmentWriter, kVertexWriter, kPatches, kMeshes, kTiles, kPipelineKinds };

/// Each takes its value from a number, so the model of an encoder is one number for each.
enum Setting : uint32_t {
    kPipeline,
    kViewports,
    kScissors,
    kCullMode,
    kWinding,
    kDepthClipMode,
    kFillMode,
    kDepthStencil,
    kStencilReference,
    kDepthBias,
    kViews,
    kFactorScale,
    kTexture,
    kFirstBuffer,  ///< Two for each stage.
    kSettings = kFirstBuffer + 10,
};
using Model = std::array<uint32_t, kSettings>;

/// A pipeline for patches, meshes or tiles has one kind of work instead of the first four.
enum Work : uint32_t {
    kDirect,
    kIndexed,
    kIndirect,
    kIndexedIndirect,
    kInheriting,
    kOwnPipeline,
    kRangeInBuffer,
    kWorks
};

struct Step {
    Model model;
    std::vector<Setting> changes;
    Work work;
    uint32_t variation;

    PipelineKind pipeline() const { return PipelineKind{model[kPipeline] % kPipelineKinds}; }
};

std::vector<Step> randomSteps(uint32_t seed, size_t count) {
    std::mt19937 random(seed);
    std::vector<Step> steps(count);
    Model model{};
    for (Step& step : steps) {
        for (uint32_t left = random() % 4; left > 0; --left) {
            const Setting setting = step.changes.emplace_back(random() % 4 ? Setting(random() % kSettings) : kPipeline);
            model[setting] = random() % 720;
        }
        step.model = model;
        step.variation = random() % 60;
        step.work = Work(random() % 3 ? random() % kInheriting : random() % kWorks);
        if (step.work == kInheriting && step.pipeline() >= kPatches) {
            step.work = kOwnPipeline;
        }
    }
    return steps;
}

/// What a draw finds, by name.
using Findings = std::map<std::string, Words>;

class LazyState : public RenderTest, public testing::WithParamInterface<uint32_t> {
protected:
    using NewerEncoder = NYQ4RenderCommandEncoder;
    static constexpr uint32_t kBuffers = 24;

    LazyState() {
        makePipelines();
        for (uint32_t index = 0; index < kBuffers; ++index) {
            auto* words = static_cast<uint32_t*>(buffers.emplace_back(newBuffer())->contents());
            std::iota(words, words + 64, index << 8);
            textures.push_back(device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 512, 512)));
        }
        for (const auto& commands : {inheriting, withOwnPipeline}) {
            const auto command = commands->indirectRenderCommandAtIndex(0);
            command->setRenderPipelineState(*pipelines[kReader]);
            command->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
        }
        attach(pass, 0, {});
        attach(pass, kDepthAttachment, {NYQPixelFormat::D32});

        for (const Step& step : steps) {
            const Commands alone = encode(pass, [&](Encoder& encoder) { play(encoder, step, true); });
            expected.push_back(findingsOf(alone, {&step}, true).at(0));
        }
    }

    void makePipelines() {
        constexpr char kReads[] = "buffers: [0]";
        constexpr char kWrites[] = "buffers: [0, 1], written_buffers: [1]";
        NYQRenderPipelineDescriptor descriptor;
        descriptor.supportIndirectCommandBuffers = true;
        descriptor.maxVertexAmplificationCount = 2;
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        descriptor.depthAttachmentPixelFormat = kDepthFormatOfPass;
        descriptor.vertexFunction = function("Vertex", kReads);
        for (const Fields fragment : {kReads, kWrites}) {
            descriptor.fragmentFunction = function("Fragment", fragment);
            pipelines.push_back(made(device->newRenderPipelineStateWithDescriptor(descriptor, &error)));
        }
        pipelines.push_back(pipeline(kWrites, nullptr, descriptor));
        descriptor.supportIndirectCommandBuffers = false;
        descriptor.isTessellationFactorScaleEnabled = true;
        pipelines.push_back(pipeline("buffers: [0], tessellation: {post_tessellation: 1}",
                                     "buffers: [0], textures: [{slot: 0}]", descriptor));
        pipelines.push_back(meshPipeline(kReads, kWrites));

        NYQTileRenderPipelineDescriptor tile;
        tile.tileFunction = function("Kernel", kWrites);
        tile.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        pipelines.push_back(made(device->newRenderPipelineStateWithTileDescriptor(tile, &error)));
    }

    // Encoding

    struct Binding {
        NYQBuffer* buffer;
        uint32_t offset;
        bool asBytes;

        const uint32_t* word() const { return static_cast<const uint32_t*>(buffer->contents()) + offset / 4; }
    };
    static Setting settingOf(RenderStage stage, uint32_t slot) {
        return Setting(kFirstBuffer + 2 * toUnderlying(stage) + slot);
    }
    Binding bindingOf(const Model& model, RenderStage stage, uint32_t slot) const {
        const uint32_t value = model[settingOf(stage, slot)];
        return {buffers[value % kBuffers].get(), value / kBuffers % 8 * 16, slot == 0 && value % 5 == 4};
    }

    void bind(Encoder& encoder, RenderStage stage, uint32_t slot, const Binding& binding) {
        using SetBuffer = void (Encoder::*)(NYQBuffer*, uint64_t, uint64_t);
        using SetBytes = void (Encoder::*)(Encoder::Bytes, uint64_t);
        const PerRenderStage<std::pair<SetBuffer, SetBytes>> setters{{{
            {SetBuffer(&Encoder::setVertexBuffer), SetBytes(&Encoder::setVertexBytes)},
            {&Encoder::setFragmentBuffer, &Encoder::setFragmentBytes},
            {&Encoder::setTileBuffer, &Encoder::setTileBytes},
            {&Encoder::setObjectBuffer, &Encoder::setObjectBytes},
            {&Encoder::setMeshBuffer, &Encoder::setMeshBytes},
        }}};
        binding.asBytes ? (encoder.*setters[stage].second)(std::as_bytes(std::span(binding.word(), 16)), slot)
                        : (encoder.*setters[stage].first)(binding.buffer, binding.offset, slot);
    }
    void bind(NewerEncoder& encoder, RenderStage stage, uint32_t slot, const Binding& binding) {
        if (!tables[stage]) {
            tables[stage] =
                device->newArgumentTableWithDescriptor({.maxBufferBindCount = 2, .maxTextureBindCount = 1}, nullptr);
        }
        tables[stage]->setAddress(binding.buffer->gpuAddress() + binding.offset, slot);
        if (slot == 0) {
            encoder.setArgumentTable(tables[stage].get(), bit(stage));
        }
    }

    template <class AnyEncoder>
    void apply(AnyEncoder& encoder, Setting setting, const Model& model) {
        constexpr bool kClassic = std::is_same_v<AnyEncoder, Encoder>;
        const uint32_t value = model[setting];
        const NYQViewport viewports[] = {
            {0, 0, kWidth, kHeight}, {3, 5, 40, 30, 0.25, 0.5}, {32, 0, 32, 32}, {1, 1, 9, 9}};
        const NYQScissorRect scissors[] = {{0, 0, kWidth, kHeight}, {10, 20, 30, 20}, {0, 0, 64, 32}, {7, 2, 90, 9}};
        switch (setting) {
            case kPipeline: return encoder.setRenderPipelineState(pipelines[value % kPipelineKinds].get());
            case kViewports: return encoder.setViewports(std::span(viewports).subspan(value % 3, 1 + value / 3 % 2));
            case kScissors: return encoder.setScissorRects(std::span(scissors).subspan(value % 3, 2));
            case kCullMode: return encoder.setCullMode(NYQCullMode(value % 3));
            case kWinding: return encoder.setFrontFacingWinding(NYQWinding(value % 2));
            case kDepthClipMode: return encoder.setDepthClipMode(NYQDepthClipMode(value % 2));
            case kFillMode: return encoder.setTriangleFillMode(NYQTriangleFillMode(value % 2));
            case kDepthStencil:
                return encoder.setDepthStencilState(
                    device->newDepthStencilStateWithDescriptor({NYQCompareFunction(value % 8), value % 3 == 1}).get());
            case kStencilReference: return encoder.setStencilReferenceValue(value % 256);
            case kDepthBias: return encoder.setDepthBias(static_cast<float>(value % 3), 0, 0);
            case kViews: return encoder.setVertexAmplificationCount(1 + value % 2, nullptr);
            case kFactorScale:
                if constexpr (kClassic) {
                    encoder.setTessellationFactorBuffer(factors.get(), 0, 0);
                    encoder.setTessellationFactorScale(static_cast<float>(1 + value % 3));
                }
                return;
            case kTexture:
                if constexpr (kClassic) {
                    encoder.setFragmentTexture(textures[value % kBuffers].get(), 0);
                }
                return;
            default:
                const auto stage = RenderStage((setting - kFirstBuffer) / 2);
                const uint32_t slot = (setting - kFirstBuffer) % 2;
                return bind(encoder, stage, slot, bindingOf(model, stage, slot));
        }
    }

    void drawFromBuffers(Encoder& encoder, const Step& step, NYQPrimitiveType type, NYQBuffer& source) {
        switch (step.work) {
            case kIndexed: return encoder.drawIndexedPrimitives(type, 6, NYQIndexType::UInt16, source, 0);
            case kIndirect: return encoder.drawPrimitives(type, source, 0);
            case kIndexedIndirect:
                return encoder.drawIndexedPrimitives(type, NYQIndexType::UInt32, source, 0, *factors, 0);
            default: return encoder.executeCommandsInBuffer(*withOwnPipeline, source, 0);
        }
    }
    void drawFromBuffers(NewerEncoder& encoder, const Step& step, NYQPrimitiveType type, NYQBuffer& buffer) {
        const GpuAddress source = buffer.gpuAddress();
        switch (step.work) {
            case kIndexed: return encoder.drawIndexedPrimitives(type, 6, NYQIndexType::UInt16, source, buffer.length());
            case kIndirect: return encoder.drawPrimitives(type, source);
            case kIndexedIndirect:
                return encoder.drawIndexedPrimitives(type, NYQIndexType::UInt32, source, buffer.length(),
                                                     factors->gpuAddress());
            default: return encoder.executeCommandsInBuffer(*withOwnPipeline, source);
        }
    }

    /// An encoder's first step sets everything. The newer interface has no patches.
    template <class AnyEncoder>
    void play(AnyEncoder& encoder, const Step& step, bool isFirst) {
        for (uint32_t setting = 0; isFirst && setting < kSettings; ++setting) {
            apply(encoder, Setting{setting}, step.model);
        }
        for (const Setting setting : isFirst ? std::vector<Setting>() : step.changes) {
            apply(encoder, setting, step.model);
        }

        const auto type = NYQPrimitiveType(step.variation % 5);
        const uint32_t size = 1 + step.variation % 2;
        if (step.work == kInheriting || step.work == kOwnPipeline) {
            encoder.executeCommandsInBuffer(step.work == kInheriting ? *inheriting : *withOwnPipeline, NYQRange{0, 1});
        } else if (step.work == kRangeInBuffer || (step.pipeline() < kPatches && step.work != kDirect)) {
            drawFromBuffers(encoder, step, type, *buffers[step.variation % 3]);
        } else if (step.pipeline() < kPatches) {
            encoder.drawPrimitives(type, step.variation, 6);
        } else if (step.pipeline() == kMeshes) {
            encoder.drawMeshThreadgroups({size, 1, 1}, {4, 1, 1}, {8 * size, 1, 1});
        } else if (step.pipeline() == kTiles) {
            encoder.dispatchThreadsPerTile({encoder.tileWidth(), encoder.tileHeight(), 1});
        } else if constexpr (std::is_same_v<AnyEncoder, Encoder>) {
            encoder.drawPatches(3, 0, size, nullptr, 0, 1, 0);
        }
    }

    /// Cuts the steps into runs of random length, and gives each to `run`.
    void inRuns(sys::FunctionRef<void(std::span<const Step>)> run) {
        std::mt19937 random(GetParam());
        for (std::span<const Step> left = steps; !left.empty();) {
            const size_t count = std::min<size_t>(1 + random() % 40, left.size());
            run(left.first(count));
            left = left.subspan(count);
        }
    }
    template <class AnyEncoder>
    void playAll(AnyEncoder& encoder, std::span<const Step> run) {
        for (const Step& step : run) {
            play(encoder, step, &step == run.data());
        }
    }
    Commands inOneEncoder() {
        return encode(pass, [&](Encoder& encoder) { playAll(encoder, steps); });
    }

    // Reading back

    /// The model itself says which programs run, what they read and how that is listed.
    void checkProgram(const KernelCommand& command, const Step& step, RenderStage stage, GpuAddress program,
                      bool classic) {
        const ProgramVariant& variant = *ZQVQ7TFamilyRenderPipeline::implOf(*pipelines[step.pipeline()]).variant(stage);
        const test::StateLoadTrace registers = registersAt(command, program);
        EXPECT_LT(registers.shaderAddress.value_or(0) - variant.program_address(), variant.code().size());
        EXPECT_TRUE(command.canReach(variant.program_address()));
        for (uint32_t slot = 0; slot < (variant.writtenBuffers.any() ? 2 : 1); ++slot) {
            const Binding binding = bindingOf(step.model, stage, slot);
            EXPECT_EQ(command.read<uint32_t>(registers.pointer(2 * slot)), *binding.word());
            const uint32_t usage = (slot == 0 ? 1 : 3) << (isFragmentSide(stage) ? 2 : 0);
            if (classic && !binding.asBytes) {
                EXPECT_EQ(command.usageOf(*binding.buffer).value_or(0) & usage, usage);
            }
        }
        if (classic && stage == RenderStage::Fragment && step.pipeline() == kPatches) {
            EXPECT_EQ(command.usageOf(*textures[step.model[kTexture] % kBuffers]), 4);
        }
    }

    void checkPrograms(const KernelCommand& command, const Step& step, const test::RenderStreamState& state,
                       bool classic) {
        if (step.pipeline() == kMeshes) {
            const Words& words = state.items.at(VDM::kMeshPrograms);
            checkProgram(command, step, RenderStage::Object, StageProgramWords{words[1], words[2]}.address(), classic);
            checkProgram(command, step, RenderStage::Mesh, StageProgramWords{words[3], words[4]}.address(), classic);
        } else if (step.pipeline() == kTiles) {
            checkProgram(command, step, RenderStage::Tile, state.fragmentProgram(), classic);
        } else {
            checkProgram(command, step, RenderStage::Vertex, state.vertexProgram(), classic);
        }
        if (step.pipeline() <= kFragmentWriter || step.pipeline() == kPatches) {
            checkProgram(command, step, RenderStage::Fragment, state.fragmentProgram(), classic);
        }
    }

    static Findings findingsAt(const KernelCommand& command, const Step& step, const RenderStep& draw) {
        const test::RenderStreamState& state = *draw.state;
        if (step.pipeline() == kTiles && step.work < kInheriting) {
            return {{"draw", draw.words}};  // It brings all of its state.
        }
        const Words& viewports = state.recordWords(state.kRasterToken);
        auto fragment = state.record<ISPFragmentRecord>();
        auto winding = state.record<WindingRecord>();
        // Points and lines have no faces, so for them these two stay as they were.
        if (!isTriangle(ISPFaceWord::Objtype.get<ISPObjectType>(fragment.frontFace))) {
            fragment.setFaces(ISPFaceWord::FillModeOverride, 0);
            WindingRecord::FrontFaceDir.set(winding.control, 0);
        }
        Findings found{{"draw", draw.words},
                       {"viewports", viewports},
                       {"winding", test::wordsIn(winding)},
                       {"depth and stencil", state.recordWords(ISPMainRecord::kHeader)}};
        const uint32_t control = state.record<ISPMainRecord>().control;
        for (uint32_t entry = 0; ISPControlWord::Scenable.get(control) && entry < viewports.size() / 8; ++entry) {
            found["scissor " + std::to_string(entry)] = test::wordsIn(scissorOf(command, draw, entry));
        }
        if (ISPControlWord::Dbenable.get(control)) {
            found["depth bias"] = test::wordsIn(
                command.read<DepthBiasBits>(recordOf(command).render.common.depthBiasTable +
                                            sizeof(DepthBiasBits) * state.record<TableIndexRecord>().depthBias));
        }
        if (step.work == kOwnPipeline) {
            return found;
        }
        found["fragment control"] = test::wordsIn(fragment);
        found["raster"] = state.recordWords(PipelineRasterRecord::kHeader);
        found["outputs"] = state.recordWords(VertexOutputRecord::kHeader);
        found["varyings"] = state.recordWords(VaryingStateRecord{}.header);
        found["views"] = state.items.at(VDM::kAmplification);
        found["geometry control"] = state.items.at(VDM::kGeometryControl);
        if (step.pipeline() == kPatches) {
            found["tessellation"] = {state.items.at(VDM::kTessellationControl)[0],
                                     state.items.at(VDM::kTessellationScale)[0]};
        } else if (step.pipeline() == kMeshes) {
            found["mesh outputs"] = state.items.at(VDM::kMeshOutputs);
        }
        return found;
    }

    static bool isDrivers(const RenderStep& draw) {
        return VDM::DrawWord::kPrimitive.get<VDM::Primitive>(draw.words[0]) == VDM::Primitive::Point &&
               PipelineRasterRecord::RasterizerDiscard.get(draw.state->record<PipelineRasterRecord>().control);
    }

    /// One for each step. It is empty for a range in a buffer, which only the GPU would fill in.
    std::vector<Findings> findingsOf(const Commands& commands, const std::vector<const Step*>& played, bool classic) {
        std::vector<Findings> found;
        for (const KernelCommand& command : commands) {
            EXPECT_FALSE(command.head().skip);
            auto before = RenderStep::Kind::End;
            for (const RenderStep& word : test::walkRenderStream(command)) {
                if (std::exchange(before, word.kind) == RenderStep::Kind::Call &&
                    word.kind == RenderStep::Kind::Return) {
                    found.emplace_back();
                }
                if (!word.isDraw() || isDrivers(word)) {
                    continue;
                }
                const Step& step = *played.at(found.size());
                SCOPED_TRACE(describe(step));
                Findings& findings = found.emplace_back();
                EXPECT_NO_THROW(findings = findingsAt(command, step, word));
                if (step.work < kInheriting) {
                    EXPECT_NO_THROW(checkPrograms(command, step, *word.state, classic));
                }
            }
        }
        return found;
    }

    std::string describe(const Step& step) const {
        return (testing::Message() << "step " << &step - steps.data() << ": work " << step.work << " of pipeline "
                                   << step.pipeline() << " after " << testing::PrintToString(step.changes))
            .GetString();
    }

    void check(const Commands& commands, bool classic = true) {
        std::vector<const Step*> played;
        for (const Step& step : steps) {
            if (classic || step.pipeline() != kPatches || step.work >= kInheriting) {
                played.push_back(&step);
            }
        }
        const std::vector<Findings> found = findingsOf(commands, played, classic);
        ASSERT_EQ(found.size(), played.size());
        for (size_t index = 0; index < found.size() && !HasFailure(); ++index) {
            EXPECT_THAT(found[index], testing::ContainerEq(expected[played[index] - steps.data()]))
                << describe(*played[index]);
        }
    }

    const std::vector<Step> steps = randomSteps(GetParam(), 400);
    std::vector<Findings> expected;
    NYQRenderPassDescriptor pass;
    std::vector<Pipeline> pipelines;
    std::vector<Ref<NYQBuffer>> buffers;
    std::vector<Ref<NYQTexture>> textures;
    PerRenderStage<Ref<NYQ4ArgumentTable>> tables;
    const Ref<NYQBuffer> factors = newBuffer();
    const ZQV::Commands inheriting =
        newCommands(*device, NYQIndirectCommandTypeDraw, kInheritPipeline | kInheritBuffers, 1);
    const ZQV::Commands withOwnPipeline = newCommands(*device, NYQIndirectCommandTypeDraw, kOwnState, 1);
};

INSTANTIATE_TEST_SUITE_P(Seeds, LazyState, testing::Values(1, 2));

TEST_P(LazyState, InOnePass) {
    const Commands commands = inOneEncoder();
    EXPECT_EQ(commands.size(), 1);
    check(commands);
}

TEST_P(LazyState, WithRandomSplits) {
    check(encode(pass, [&](Encoder& encoder) {
        inRuns([&](std::span<const Step> run) {
            for (const Step& step : run) {
                play(encoder, step, &step == steps.data());
            }
            encoder.insertSplit();
        });
    }));
}

TEST_P(LazyState, OverSubEncoders) {
    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    inRuns([&](std::span<const Step> run) {
        const Ref<Encoder> encoder = parallel->renderCommandEncoder();
        playAll(*encoder, run);
        encoder->endEncoding();
    });
    parallel->endEncoding();
    check(submit());
}

TEST_P(LazyState, OverMergedCommandBuffers) {
    const auto residency = device->newResidencySetWithDescriptor({});
    residency->addAllocation(factors.get());
    for (const Ref<NYQBuffer>& buffer : buffers) {
        residency->addAllocation(buffer.get());
    }
    residency->commit();

    const auto allocator = device->newCommandAllocator();
    std::vector<Ref<NYQ4CommandBuffer>> members;
    std::vector<NYQ4CommandBuffer*> committed;
    inRuns([&](std::span<const Step> run) {
        NYQ4CommandBuffer& member = *committed.emplace_back(members.emplace_back(device->newCommandBuffer()).get());
        member.beginCommandBufferWithAllocator(allocator.get());
        member.useResidencySet(residency.get());
        const auto encoder = member.renderCommandEncoderWithDescriptor(
            pass, (&run.front() != &steps.front() ? NYQ4RenderEncoderOptionResuming : 0) |
                      (&run.back() != &steps.back() ? NYQ4RenderEncoderOptionSuspending : 0));
        playAll(*encoder, run);
        encoder->endEncoding();
        member.endCommandBuffer();
    });
    device->newNYQ4CommandQueue()->commit(committed);
    check(test::segmentsOf(recorder.last()), false);
}

TEST_P(LazyState, WithTinyPools) {
    using enum eZQVDataBufferPools;
    for (const Pool pool : {DrawStream, IndirectDrawStream, IndirectDrawSideStream, StateLoad, FragmentStateLoad,
                            TableIndices, IndirectRender, RenderState}) {
        travikControl().poolBufferSize[toUnderlying(pool)] = 3072;
    }
    for (const Pool pool : {Arguments, FragmentArguments}) {
        travikControl().poolBufferSize[toUnderlying(pool)] = 6144;
    }
    commandBuffer = queue->commandBuffer();
    const Commands commands = inOneEncoder();
    EXPECT_GT(commands.at(0).resources().size(), 150);
    check(commands);

    // Splits then leave bindings behind in several buffers of a pool.
    travikControl().resourceListCapacity = 64;
    commandBuffer = queue->commandBuffer();
    check(inOneEncoder());
}

TEST_P(LazyState, WithATinyResourceList) {
    travikControl().resourceListCapacity = 48;
    commandBuffer = queue->commandBuffer();
    const Commands commands = inOneEncoder();
    EXPECT_GT(commands.size(), 3);
    check(commands);
}

}  // namespace
}  // namespace ZQV
