// Pipelines that share functions, and so the programs that have been compiled from them, beside equal ones that are
// made from fresh functions. PAIRS_SEED and PAIRS_COUNT choose other functions and descriptors than the usual ones.
#include "tests/programs/render_pipeline_fixture.h"
#include "tests/programs/stage_description.h"
#include "tests/support/dice.h"
#include "tests/support/member_coverage.h"
#include "tests/support/process.h"

namespace ZQV {
namespace {

using test::Dice;

/// Functions by what they can serve as.
struct Stock {
    // There are only two or three candidates for a role, so the twelve pipelines that
    // expectEqualPairs makes from one Stock must use the same kernel, say, at least six times
    // over.
    std::array<Ref<NYQFunction>, 2> kernels, vertices, objects, meshes;
    std::array<Ref<NYQFunction>, 3> fragments, callees, binaryCallees;
};

// Returns a run of optional fields, each kept when its own oneIn(3) says so. Every field kept
// brings its own trailing comma and space, so the result can be put straight after a "type: ..., "
// prefix, and an empty result is as good as any other.
std::string anyFields(Dice& dice) {
    std::string fields;
    for (const char* field :
         {"samplers: [1, 3]", "buffers: [0, 4]", "written_buffers: [2]", "textures: [{slot: 2}]",
          "constant_samplers: [{max_anisotropy: 4}]", "constant_data: [1, 2, 3]", "program: {spill_bytes: 64}"}) {
        fields += dice.oneIn(3) ? std::string(field) + ", " : "";
    }
    return fields;
}

/// Draws a descriptor that differs from the default one in a few members, any of which may be among them.
template <class Descriptor>
class AnyDescriptor {
public:
    // All the drawing happens here, through the describe overload that fits Descriptor. The check
    // afterwards does not depend on luck: members are noted whether or not the dice change them,
    // so a member that was added to a descriptor but not to this class fails for any seed.
    AnyDescriptor(Dice& dice, const Stock& stock) : dice_(dice), stock_(stock) {
        describe(descriptor);
        EXPECT_EQ(coverage_.missing(), "") << "is never varied";
    }

    // Has to stay declared ahead of coverage_, which is initialised from it. Callers take this
    // member out of a temporary AnyDescriptor.
    Descriptor descriptor;

private:
    // The type_identity_t keeps the list out of deduction, so Member comes from the first argument
    // alone and the braced values convert to it.
    template <class Member>
    void vary(Member& member, std::initializer_list<std::type_identity_t<Member>> values) {
        // Noted before the dice are asked; otherwise a member that stays at its default in this
        // draw would be reported as never varied.
        coverage_.note(member);
        if (dice_.oneIn(16)) {
            member = dice_.pick(values);
        }
    }
    // Unlike vary, this replaces the member on every call. The container must not be empty, since
    // its size bounds the index that is drawn.
    void choose(Ref<NYQFunction>& member, const auto& functions) {
        coverage_.note(member);
        member = functions[dice_.below(functions.size())];
    }

    // Varies what the stages have in common, under whatever names the descriptor gives these
    // members. The linked functions are not drawn from a list of values but appended from the
    // stock, because they must be the shared or the fresh ones, as the caller decided. The
    // preloaded libraries are only noted and stay as they are.
    void varyStage(NYQPipelineBuffers& buffers, NYQLinkedFunctions& linked, auto& preloadedLibraries, uint64_t& depth,
                   bool& supportAdding) {
        vary(buffers, {{{{NYQMutability::Mutable}}}, {{{NYQMutability::Immutable}, {NYQMutability::Mutable}}}});
        coverage_.note(linked);
        // The two lists are rolled for separately, so one callee may end up in both of them.
        for (auto* list : {&linked.functions, &linked.privateFunctions}) {
            if (dice_.oneIn(12)) {
                list->push_back(dice_.pickFrom(stock_.callees));
            }
        }
        // These come from an array of their own, because newStock has already compiled its
        // functions with compileVisibleFunction.
        if (dice_.oneIn(12)) {
            linked.binaryFunctions.push_back(dice_.pickFrom(stock_.binaryCallees));
        }
        coverage_.note(preloadedLibraries);
        vary(depth, {0, 3});
        vary(supportAdding, {true});
    }

    void describe(NYQPipelineDescriptor& common) {
        using Options = NYQCompilerOptions;
        vary(common.label, {"labelled"});
        // Left alone here; expectEqualPairs sets it itself on the descriptor that is to search an
        // archive.
        coverage_.note(common.binaryArchives);
        vary(common.supportIndirectCommandBuffers, {true});
        vary(common.needsCustomBorderColorSamplers, {true});
        vary(common.textureWriteRoundingMode,
             {NYQTextureWriteRoundingMode::TowardZero, NYQTextureWriteRoundingMode::ToNearestEven});
        vary(common.driverCompilerOptions, {{{"maxNumRegisters", int64_t{48}}},
                                            {{"disableTextureRWBoundsCheck", true}},
                                            {{"zqv_disable_licm", true}}});
        vary(common.gpuCompilerSPIOptions,
             {Options(), Options{{"enable-bounds-checking", {}}}, Options{{"enable-texture-checks", {}}}});
        vary(common.compilerTimeoutInSeconds, {2.5});
        vary(common.pipelineLibrary, {{_NYQPipelineCache::initWithFilePath("", false, {})}});
        vary(common.profileControl, {NYQProfileControl{}, NYQProfileControl{2, 1, 1}, NYQProfileControl{1, 0, 1}});
        vary(common.maxAccelerationStructureTraversalDepth, {8, 40});
        vary(common.resourceIndex, {7});
        vary(common.forceResourceIndex, {true});
        vary(common.pluginData, {makeData({1, 2})});
    }

    // The buffers come as an argument of their own because the two users name them differently:
    // buffers for compute and tileBuffers for tiles.
    void describe(NYQSingleStagePipelineDescriptor& single, NYQPipelineBuffers& buffers) {
        describe(static_cast<NYQPipelineDescriptor&>(single));
        varyStage(buffers, single.linkedFunctions, single.preloadedLibraries, single.maxCallStackDepth,
                  single.supportAddingBinaryFunctions);
        vary(single.maxTotalThreadsPerThreadgroup, {64, 256});
        vary(single.requiredThreadsPerThreadgroup, {{32, 1, 1}});
    }

    void describe(NYQComputePipelineDescriptor& compute) {
        describe(compute, compute.buffers);
        choose(compute.computeFunction, stock_.kernels);
        NYQStageInputDescriptor input;
        input.attributes[1] = {NYQAttributeFormat{30}, 4, 2};
        input.layouts[2].stride = 16;
        // Differs from the first input in nothing but the index buffer, so two pipelines can
        // disagree in that alone.
        NYQStageInputDescriptor indexed = input;
        indexed.indexBufferIndex = 5;
        vary(compute.stageInputDescriptor, {input, indexed});
        vary(compute.threadGroupSizeIsMultipleOfThreadExecutionWidth, {true});
    }

    void describe(NYQTileRenderPipelineDescriptor& tile) {
        describe(tile, tile.tileBuffers);
        // A tile function may be a kernel or a fragment function. The arrays have different sizes
        // and so different types; the span gives both branches one type, and choose then draws
        // below two or below three accordingly.
        choose(tile.tileFunction, dice_.flip() ? std::span<const Ref<NYQFunction>>(stock_.kernels) : stock_.fragments);
        vary(tile.colorAttachments, {{{{NYQPixelFormat::RGBA8}}}, {{{NYQPixelFormat::R32F}, {NYQPixelFormat::RGBA8}}}});
        vary(tile.rasterSampleCount, {2, 4});
        vary(tile.colorSampleCount, {1, 2});
        vary(tile.threadgroupSizeMatchesTileSize, {true});
    }

    // Covers what render and mesh descriptors inherit from the common draw descriptor. Each of the
    // two callers goes on to choose its own vertex or mesh functions.
    void describeDraw(NYQDrawPipelineDescriptor& draw) {
        describe(static_cast<NYQPipelineDescriptor&>(draw));
        varyStage(draw.fragmentBuffers, draw.fragmentLinkedFunctions, draw.fragmentPreloadedLibraries,
                  draw.maxFragmentCallStackDepth, draw.supportAddingFragmentBinaryFunctions);
        // Now and then the pipeline goes without a fragment function. The member must still be
        // noted on this path, or the coverage check would fail for just those seeds.
        if (dice_.oneIn(8)) {
            coverage_.note(draw.fragmentFunction);
        } else {
            choose(draw.fragmentFunction, stock_.fragments);
        }
        vary(draw.maxTotalThreadsPerObjectThreadgroup, {64});
        vary(draw.maxTotalThreadsPerMeshThreadgroup, {64});
        vary(draw.requiredThreadsPerObjectThreadgroup, {{32, 1, 1}});
        vary(draw.requiredThreadsPerMeshThreadgroup, {{32, 1, 1}});
        vary(draw.objectThreadgroupSizeIsMultipleOfThreadExecutionWidth, {true});
        vary(draw.meshThreadgroupSizeIsMultipleOfThreadExecutionWidth, {true});
        vary(draw.maxThreadgroupsPerMeshGrid, {{8, 1, 1}});
        vary(draw.maxVertexAmplificationCount, {2});

        NYQPipelineColorAttachments colors;
        colors[0].pixelFormat = NYQPixelFormat::RGBA8;
        // Set outside vary, so that draws have one RGBA8 attachment unless the dice replace it
        // below.
        draw.colorAttachments = colors;
        NYQPipelineColorAttachments masked = colors, blended = colors, open = colors, two = colors;
        masked[0].writeMask = NYQColorWriteMask::kRed;
        blended[0].blendingState = NYQBlendingState::Enabled;
        open[0].pixelFormat = NYQPixelFormatUnspecialized;
        two[3].pixelFormat = NYQPixelFormat::R32F;
        // The five alternatives are a partial write mask, blending, a format left unspecialized, a
        // gap (attachments 0 and 3 are set, 1 and 2 are not) and no attachments at all.
        vary(draw.colorAttachments, {masked, blended, open, two, {}});
        vary(draw.colorAttachmentMappingState,
             {NYQColorAttachmentMappingState::Inherited, NYQColorAttachmentMappingState::Unspecialized});
        vary(draw.depthAttachmentPixelFormat, {NYQPixelFormat::D32});
        vary(draw.stencilAttachmentPixelFormat, {NYQPixelFormat::S8});
        vary(draw.rasterSampleCount, {2, 4});
        vary(draw.colorSampleCount, {1, 2});
        vary(draw.isRasterizationEnabled, {false});
        vary(draw.isAlphaToCoverageEnabled, {true});
        vary(draw.isAlphaToOneEnabled, {true});
        vary(draw.openGLModeEnabled, {true});
        vary(draw.sampleMask, {1});
        vary(draw.sampleCoverage, {0.5f});
        vary(draw.sampleCoverageInvert, {true});
        vary(draw.isLogicOperationEnabled, {true});
        vary(draw.logicOperation, {3});
        vary(draw.isAlphaTestEnabled, {true});
        vary(draw.alphaTestFunction, {2});
        vary(draw.isPointSmoothEnabled, {true});
        vary(draw.fragmentDepthCompareClampMask, {1});
        vary(draw.explicitVisibilityGroupID, {5});
        // The other kind of draw has its own way with these.
        coverage_.note(draw.objectFunction), coverage_.note(draw.meshFunction);
    }

    void describe(NYQRenderPipelineDescriptor& render) {
        // The using-declaration makes the inherited member nameable through Opened. The resulting
        // member pointer belongs to the class that declares the member, so it can be applied to
        // render, which is not an Opened.
        struct Opened : NYQRenderPipelineDescriptor {
            using NYQDrawPipelineDescriptor::payloadMemoryLength;
        };
        describeDraw(render);
        coverage_.note(render.*&Opened::payloadMemoryLength);
        // The object and mesh settings vary here too, although describeDraw has only noted the
        // functions of these two stages and none is chosen for them.
        varyStage(render.objectBuffers, render.objectLinkedFunctions, render.objectPreloadedLibraries,
                  render.maxObjectCallStackDepth, render.supportAddingObjectBinaryFunctions);
        varyStage(render.meshBuffers, render.meshLinkedFunctions, render.meshPreloadedLibraries,
                  render.maxMeshCallStackDepth, render.supportAddingMeshBinaryFunctions);
        varyStage(render.vertexBuffers, render.vertexLinkedFunctions, render.vertexPreloadedLibraries,
                  render.maxVertexCallStackDepth, render.supportAddingVertexBinaryFunctions);
        choose(render.vertexFunction, stock_.vertices);
        NYQVertexDescriptor fetch;
        fetch.attributes[1] = {NYQAttributeFormat{30}, 4, 2};
        fetch.layouts[2].stride = 16;
        // Both copies change one thing about layout 2: wider doubles the stride from 16 to 32, and
        // patches steps once per patch control point.
        NYQVertexDescriptor wider = fetch, patches = fetch;
        wider.layouts[2].stride = 32;
        patches.layouts[2].stepFunction = NYQStepFunction::PerPatchControlPoint;
        vary(render.vertexDescriptor, {fetch, wider, patches});
        vary(render.inputPrimitiveTopology, {NYQPrimitiveTopologyClass::Point, NYQPrimitiveTopologyClass::Line});
        vary(render.tessellationPartitionMode, {1, 2});
        vary(render.tessellationFactorStepFunction, {1});
        vary(render.tessellationFactorFormat, {1});
        vary(render.tessellationOutputWindingOrder, {1});
        vary(render.tessellationControlPointIndexType, {1});
        // Has to follow both draws, as it overwrites whichever vertex descriptor was drawn above,
        // including none.
        if (render.tessellationControlPointIndexType != 0) {
            render.vertexDescriptor = patches;  // Only such inputs have indices.
        }
        vary(render.maxTessellationFactor, {8});
        vary(render.isTessellationFactorScaleEnabled, {true});
        vary(render.vertexAmplificationMode, {1});
        vary(render.clipDistanceEnableMask, {1});
        vary(render.vertexDepthCompareClampMask, {1});
        vary(render.postVertexDumpBufferIndex, {3});
        vary(render.pipelineMemoryLength, {64});
    }

    void describe(NYQMeshRenderPipelineDescriptor& mesh) {
        describeDraw(mesh);
        varyStage(mesh.objectBuffers, mesh.objectLinkedFunctions, mesh.objectPreloadedLibraries,
                  mesh.maxObjectCallStackDepth, mesh.supportAddingObjectBinaryFunctions);
        varyStage(mesh.meshBuffers, mesh.meshLinkedFunctions, mesh.meshPreloadedLibraries, mesh.maxMeshCallStackDepth,
                  mesh.supportAddingMeshBinaryFunctions);
        choose(mesh.meshFunction, stock_.meshes);
        // The object stage is optional. When it is skipped, the note that describeDraw took of
        // objectFunction is what satisfies the coverage check.
        if (dice_.oneIn(3)) {
            choose(mesh.objectFunction, stock_.objects);
        }
        vary(mesh.payloadMemoryLength, {64});
        vary(mesh.maxTotalThreadgroupsPerMeshGrid, {64});
    }

    // A reference, so drawing a descriptor advances the caller's dice. Whoever wants the same
    // descriptor twice has to pass equal copies, as drawWith does.
    Dice& dice_;
    const Stock& stock_;
    test::MemberCoverage<Descriptor> coverage_{descriptor};
};

// Turns pipelines into text and compares the texts. A pipeline that cannot be made becomes its
// error message, so a pair also has to fail in the same way.
class PipelinePairs : public RenderPipelineTest {
protected:
    /// Equal dice give equal functions.
    Stock newStock(Dice dice) {
        const auto fill = [&](auto& functions, const std::string& name, auto typeOf) {
            for (size_t i = 0; i < functions.size(); ++i) {
                // Drawn in a statement of its own because typeOf and anyFields may use the same
                // dice, and the operands of + have no fixed order of evaluation. This way a seed
                // stands for the same functions under every compiler.
                const std::string type = typeOf();
                functions[i] = function(name + std::to_string(i), type + anyFields(dice));
            }
        };
        const auto always = [](const char* fields) { return [=] { return std::string(fields); }; };
        // Visible fills two of the four places, so it is as likely as both forms of Intersection
        // together.
        const auto callable = [&] {
            return dice.pick<std::string>({"type: Visible, ", "type: Visible, ", "type: Intersection, ",
                                           "type: Intersection, emulation: {group: 1}, "});
        };
        // Every vertex and mesh function gets the varying "color", the only one that the fragment
        // functions below ask for. The explicit table of outputs is there for only some of them,
        // under the name of the stage.
        const auto outputs = [&](const std::string& table) {
            const std::string varyings = "varyings: [{name: \"color\"}, {name: \"normal\"}], ";
            return dice.flip() ? varyings
                               : varyings + table +
                                     ": {amplified_varyings: {first_low: 1}, outputs: "
                                     "[{}, {}, {}, {}, {}, {}, {name: \"color\", location_times_two: 10}]}, ";
        };
        Stock stock;
        fill(stock.kernels, "kernel", always(""));
        fill(stock.vertices, "vertex", [&] { return "type: Vertex, " + outputs("vertex"); });
        fill(stock.objects, "object", always("type: Object, "));
        fill(stock.meshes, "mesh", [&] { return "type: Mesh, " + outputs("mesh"); });
        fill(stock.fragments, "fragment", [&] {
            return "type: Fragment, varyings: [{name: \"color\"" +
                   dice.pick<std::string>({"", ", components: 2", ", flat: true"}) + "}], ";
        });
        // Replaces the first fragment function after the array has been filled, so the draws for
        // it have still been made and the functions after it do not change. This one has no
        // varyings and no random fields.
        stock.fragments[0] = function("identifies", "type: Fragment, fragment: {iterations: [{kind: 7}]}");
        fill(stock.callees, "callee", callable);
        fill(stock.binaryCallees, "binary", callable);
        for (const Ref<NYQFunction>& callee : stock.binaryCallees) {
            EXPECT_TRUE(device->compileVisibleFunction(*callee, {}, &error)) << outcome();
        }
        return stock;
    }

    /// What the pipeline has become, or why there is none.
    std::string describe(const NYQComputePipelineDescriptor& descriptor, NYQPipelineOptions options) {
        // Kept until expectEqualPairs has gone through its pipelines, so those made from shared
        // functions and those made from fresh ones exist side by side.
        kept_.push_back(create(descriptor, options));
        return error ? outcome()
                     : StageDescription(implOf(staticRefCast<NYQComputePipelineState>(kept_.back()))).text();
    }
    // Takes the render, mesh and tile descriptors; for a compute descriptor the overload above,
    // being no template, is preferred.
    std::string describe(const auto& descriptor, NYQPipelineOptions options) {
        const State state = test::newPipeline(*device, descriptor, options, nullptr, &error);
        kept_.push_back(state);
        if (!state) {
            return outcome();
        }
        const std::string text = textOf(impl(state));
        // To add nothing to it gives an equal one.
        const State extended = state->newRenderPipelineStateWithAdditionalBinaryFunctions({}, &error);
        // If the extension fails, its error message takes the place of the text, so the mismatch
        // shows the reason.
        EXPECT_EQ(extended ? textOf(impl(extended)) : outcome(), text);
        return text;
    }
    // Puts the state words of the pipeline first, then the varying table, then the description of
    // each stage that has a variant. The table is read only when there is a fragment variant.
    static std::string textOf(const RenderPipeline& pipeline) {
        std::string text = testing::PrintToString(std::tuple(
            test::wordsOf(pipeline.isp_state), test::wordsOf(pipeline.cull_state),
            test::wordsOf(pipeline.fragment_tile_spill_params), test::wordsOf(pipeline.vertex_spill_params)));
        if (pipeline.fragment_variant()) {
            const ProgramBlock& varyings = pipeline.varyingTable().buffer();
            text += testing::PrintToString(std::vector(varyings.data(), varyings.data() + varyings.size()));
        }
        text += '\n';
        for (const RenderStage which : kRenderStages) {
            if (pipeline.variant(which)) {
                text += StageDescription(pipeline.stage(which)).text();
            }
        }
        return text;
    }

    // Runs seeds 1 to 5 by default; PAIRS_SEED=7 with PAIRS_COUNT=1 repeats seed 7 alone. The
    // first seed that fails is the last one run, though its check is not cut short by this loop.
    void forEachSeed(auto check) {
        const uint64_t first = test::numberFromEnvironment("PAIRS_SEED", 1);
        for (uint64_t seed = first; seed < first + test::numberFromEnvironment("PAIRS_COUNT", 5) && !HasFailure();
             ++seed) {
            SCOPED_TRACE("PAIRS_SEED=" + std::to_string(seed));
            check(seed);
        }
    }

    template <class Descriptor>
    void expectEqualPairs(uint64_t seed) {
        SCOPED_TRACE(typeid(Descriptor).name());
        constexpr int kPipelines = 12;
        // Made once for all twelve pipelines, whereas the stocks below are made anew from an equal
        // Dice(seed) for a single descriptor: equal functions, but different objects.
        const Stock shared = newStock(Dice(seed));
        const auto archive = device->newBinaryArchiveWithDescriptor({}, &error);
        for (int index = 0; index < kPipelines; ++index) {
            SCOPED_TRACE(index);
            // Gives every pipeline its own dice without overlap between neighbouring seeds: seed 1
            // uses 12 to 23, seed 2 uses 24 to 35.
            Dice dice(seed * kPipelines + index);
            const NYQPipelineOptions options =
                dice.oneIn(8)
                    ? dice.pick({Option::kCompilerStatistics, Option::kDebugInstrumentation, Option::kPostVertexDump,
                                 Option::kResourcePatching, Option::kResourceUsage, Option::kDebugTraceBuffer})
                    : 0;
            const auto drawWith = [&](const Stock& stock) {
                // Works on a copy, so dice stays where the options left it and all three calls
                // make the same choices. Only the functions behind the descriptors differ.
                Dice same = dice;
                return AnyDescriptor<Descriptor>(same, stock).descriptor;
            };
            const std::string alone = describe(drawWith(newStock(Dice(seed))), options);
            ASSERT_EQ(describe(drawWith(shared), options), alone) << "with the programs of the others";

            if (options == Option::kCompilerStatistics) {
                continue;  // Archives leave them out of account, as they do not change the code.
            }
            // Takes fresh functions again rather than the shared ones, so that programs made
            // earlier are offered through the archive and not through the functions.
            Descriptor searching = drawWith(newStock(Dice(seed)));
            searching.binaryArchives = {archive};
            ASSERT_EQ(describe(searching, options), alone) << "with an archive of the others' programs";
            // Comes after the comparison, so the archive holds only programs of earlier pipelines
            // when a descriptor searches it. For index 0 it is still empty.
            harvest(*archive, searching, options);
        }
        kept_.clear();
    }

private:
    // The overloads let expectEqualPairs make one call for any kind of descriptor, while the
    // archive has a differently named method for each.
    void harvest(NYQBinaryArchive& archive, const NYQComputePipelineDescriptor& descriptor,
                 NYQPipelineOptions options) {
        archive.addComputePipelineFunctionsWithDescriptor(descriptor, options, &error);
    }
    void harvest(NYQBinaryArchive& archive, const NYQRenderPipelineDescriptor& descriptor, NYQPipelineOptions options) {
        archive.addRenderPipelineFunctionsWithDescriptor(descriptor, options, &error);
    }
    void harvest(NYQBinaryArchive& archive, const NYQMeshRenderPipelineDescriptor& descriptor,
                 NYQPipelineOptions options) {
        archive.addMeshRenderPipelineFunctionsWithDescriptor(descriptor, options, &error);
    }
    void harvest(NYQBinaryArchive& archive, const NYQTileRenderPipelineDescriptor& descriptor,
                 NYQPipelineOptions options) {
        archive.addTileRenderPipelineFunctionsWithDescriptor(descriptor, options, &error);
    }

    // Holds compute and render pipelines alike, hence the common base; describe casts back to the
    // compute type where it needs it.
    std::vector<Ref<NYQObject>> kept_;
};

TEST_F(PipelinePairs, EachGetsTheProgramsThatItsOwnDescriptorAsksFor) {
    // Each of the four calls makes its own stock and archive, so sharing takes place among
    // pipelines of one kind only.
    forEachSeed([this](uint64_t seed) {
        expectEqualPairs<NYQComputePipelineDescriptor>(seed);
        expectEqualPairs<NYQRenderPipelineDescriptor>(seed);
        expectEqualPairs<NYQMeshRenderPipelineDescriptor>(seed);
        expectEqualPairs<NYQTileRenderPipelineDescriptor>(seed);
    });
}

TEST_F(PipelinePairs, ExtendedStepByStepTheyAreAsIfLinkedAtOnce) {
    forEachSeed([this](uint64_t seed) {
        Dice dice(seed);
        // Gives each function demands of its own, such as spill_bytes in multiples of 16 from 0 to
        // 112, so what a pipeline must provide depends on which functions it links. Three of the
        // five choices for the thread limit are 0.
        const auto needs = [&] {
            return sys::format(
                "program: {spill_bytes: %u, ipr_bytes: %u, lm_spill_bytes: %u, sgpr_lm_bytes: %u, "
                "temporary_registers: %u}, linker: {max_threads_per_threadgroup: %u}",
                16 * dice.below(8), 4 * dice.below(8), 4 * dice.below(8), 4 * dice.below(8), 8 * dice.below(12),
                dice.pick({0u, 0u, 0u, 512u, 256u}));
        };
        std::vector<Ref<NYQFunction>> functions(dice.between(2, 6));
        for (size_t i = 0; i < functions.size(); ++i) {
            const auto type =
                dice.pick<std::string>({"Visible, table_references: [\"f0\"], ", "Visible, ", "Intersection, "});
            // The first function is plainly Visible whatever was drawn, because the others may
            // refer to it by its name, "f0".
            functions[i] = function("f" + std::to_string(i), "type: " + (i ? type : "Visible, ") + needs());
            EXPECT_TRUE(device->compileVisibleFunction(*functions[i], {}, &error)) << outcome();
        }

        NYQComputePipelineDescriptor descriptor = kernel(needs());
        descriptor.supportAddingBinaryFunctions = true;
        descriptor.maxCallStackDepth = dice.upTo(4);
        descriptor.linkedFunctions.binaryFunctions = functions;
        const Pipeline atOnce = create(descriptor);
        // Less than the number of functions, so at least one is left to be added; it may be 0, and
        // then the first pipeline starts without any.
        size_t linked = dice.below(functions.size());
        // Shortens only the descriptor's own list; functions keeps them all for the loop below.
        descriptor.linkedFunctions.binaryFunctions.resize(linked);
        Pipeline extended = create(descriptor);
        while (extended && linked < functions.size()) {
            // Adds the next run in the original order. With five functions and two linked, a count
            // of 2 adds f2 and f3, and the next round adds f4. A step that fails leaves extended
            // null and ends the loop.
            const size_t count = dice.upTo(functions.size() - linked);
            extended = extended->newComputePipelineStateWithAdditionalBinaryFunctions(
                std::span(functions).subspan(linked, count), &error);
            linked += count;
        }
        // Linking at once and step by step must succeed or fail together; only when both have
        // succeeded is there anything to compare.
        ASSERT_EQ(static_cast<bool>(atOnce), static_cast<bool>(extended)) << outcome();
        if (atOnce) {
            ASSERT_EQ(StageDescription(implOf(atOnce)).text(), StageDescription(implOf(extended)).text());
            EXPECT_EQ(atOnce->maxTotalThreadsPerThreadgroup(), extended->maxTotalThreadsPerThreadgroup());
        }
    });
}

}  // namespace
}  // namespace ZQV
