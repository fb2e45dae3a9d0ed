// What a pipeline puts into the work that runs it. Each pipeline is made and run on a device of its own, where equal
// work lies at equal addresses, so that any two can be compared word by word.
#pragma once

#include "hardware/commands/zqvs_compute_command.h"
#include "hardware/shader/zqvs_key_records.h"
#include "platform/compiler_service/probe.h"
#include "programs/pipelines/render/zqva_render_pipeline.h"
#include "programs/pipelines/zqva_compute_pipeline.h"
#include "tests/indirect/command_fixture.h"
#include "tests/render/render_fixture.h"
#include "tests/support/compute_stream_decoder.h"
#include "tests/support/new_pipeline.h"

#include <nyxel/compiler4.h>
#include <nyxel/compute_encoder.h>
#include <nyxel/compute_pipeline.h>

namespace ZQV {

/// What a state-load program says of the launch that it prepares.
struct LoadFigures {
    // `figuresOf` fills these four members by position and leaves `argumentBytes` at zero, while
    // `make` fills `argumentBytes` alone. Figures of a made pipeline therefore compare only with
    // those of another made one.
    uint32_t spillWords = 0;
    uint32_t iprWords = 0;
    // Zero also where the trace of the program found no trailer.
    uint32_t trailer = 0;
    // Granules times `SpecLM::kGranuleBytes`; where the trace has no local memory value, the
    // granules of a default `SpecLM` count.
    uint32_t localMemoryBytes = 0;
    uint32_t argumentBytes = 0;  ///< What is gathered for it. Only of a pipeline that is made without a draw.
};

/// What encoders take from a render pipeline, beside its programs and words.
struct EncoderSettings {
    uint32_t sampleMask = 0;
    float sampleCoverage = 0;
    uint32_t samples = 0;
    uint32_t views = 0;
    uint32_t scalesTessellationFactors = 0;
    // Set after the other members and only where the pipeline has a vertex variant; otherwise it
    // keeps its default.
    VDM::TessellationState tessellation{};
    GeometryPipelineState geometry{};
    std::array<NYQPixelFormat, kAttachmentCount> formats{};
};

/// What a pipeline tells the application of itself.
struct PipelineAnswers {
    // `ask` for a render pipeline fills these by position, so the order here must agree with the
    // list there. `ask` for a compute pipeline names its three and leaves the rest at zero.
    uint32_t maxThreads = 0;
    uint32_t maxObjectThreads = 0;
    uint32_t maxMeshThreads = 0;
    uint32_t threadgroupBytes = 0;
    uint32_t imageblockBytes = 0;  ///< Of 4 by 2 pixels.
    uint32_t matchesTileSize = 0;
};

/// The words that an indirect draw finds in its pipeline's record, and a direct draw in its state.
using SharedDrawWords = std::array<uint32_t, 27>;

/// Members that the kind of pipeline does not have stay as they are here.
struct PipelineWork {
    // The keys of the functions, as the compiler gets them.
    uint64_t keyRecords = 0;  ///< A bit for each kind of record, from VertexState on.
    // Each key is a copy of the payload of its record, taken by `takeKey`. A default value may
    // mean that no such record came, which `hasKey` tells apart.
    _ZQKVertexContextStateZQP vertexKey;
    _ZQKObjectContextStateZQP objectKey;
    _ZQKMeshContextStateZQP meshKey;
    _ZQKFragmentContextStateZQP fragmentKey;  ///< Or a tile function's.
    _ZQKDrawBufferState targets;
    _ZQKTileState tileKey;
    _ZQKComputeContextStateZQP computeKey;
    uint32_t passThroughKey = 0;
    // The slot is the token of the key that held the record, modulo five. Each slot is a sum of
    // hashes, so the order of the records has no influence on it.
    std::array<uint64_t, 5> varyings{};  ///< What each kind of program is told of another's; a hash.

    // The command.
    ZQVRenderCommandRec render{};
    ZQVComputeCommandRec compute{};
    // The same for a draw or dispatch that comes from an indirect command. `differencesOf` leaves these out.
    ZQVRenderCommandRec renderOfCommand{};
    // Filled only for a pipeline that supports indirect command buffers, as `renderOfCommand` is.
    ZQVComputeCommandRec computeOfCommand{};

    // What is in force at the draw, or the dispatch.
    VertexShaderWords vertex;
    // `takeItems` reads the header of the default value to learn which items belong here, so this
    // must be untouched until then.
    VDM::GeometryState geometry;
    VertexOutputRecord outputs;
    VaryingStateRecord varyingCounts;
    PipelineRasterRecord raster;
    ISPMainRecord tests;
    ISPFragmentRecord fragments;
    FragmentStateWords fragment;                 ///< Without the varying table's address.
    std::array<uint32_t, 4> fragmentVaryings{};  ///< The beginning of that table.
    CDM::CDMLaunchTemplate launch;
    // The first four words of the draw as it stands in the stream.
    std::array<uint32_t, 4> draw{};
    PerRenderStage<LoadFigures> loads{};
    LoadFigures kernelLoad;
    SharedDrawWords indirect{};
    EncoderSettings settings;  ///< Only of a pipeline that is made without a draw.
    PipelineAnswers answers;

    /// The words of the direct draw, in the order of `indirect`.
    SharedDrawWords direct() const {
        // Entry by entry this must follow the list in `takeIndirect`: the tenth is
        // `raster.control` here and `ppp.pppControl` there. A word added to one list alone shifts
        // all that follow it. Of a program's address only the word with the count and the high
        // part is taken, not the low part.
        return {fragments.control,
                fragments.passMask,
                outputs.outputs,
                outputs.meshSizes,
                outputs.outputSizes,
                varyingCounts.varyings[0],
                varyingCounts.varyings[1],
                varyingCounts.amplifiedVaryings[0],
                varyingCounts.amplifiedVaryings[1],
                raster.control,
                vertex.sizes,
                vertex.program.countAndAddressHigh,
                vertex.outputSizes,
                vertex.control,
                geometry.outputSizes,
                geometry.control,
                geometry.sizes,
                geometry.objectProgram.countAndAddressHigh,
                geometry.meshProgram.countAndAddressHigh,
                geometry.payload,
                geometry.primitives,
                geometry.primitiveWords,
                geometry.memory,
                fragment.varyingCounts,
                fragment.sizes,
                fragment.program.countAndAddressHigh,
                fragment.launchFlags};
    }
    // Reads the record that the pipeline itself holds, so no indirect command has to be executed
    // first.
    void takeIndirect(const RenderExecuteIndirectRecord& record) {
        const auto& [ppp, vertexState, mesh, shader] =
            std::tie(record.ppp, record.vertex, record.mesh, record.fragment);
        // The same order as in `direct`. The high bits of the varying table's address are cleared
        // from the varying counts, because `takeFragmentVaryings` clears them on the direct side
        // too; without that the two would differ by an address.
        indirect = {ppp.ispControl,
                    ppp.visQueryTagFlush,
                    ppp.outputSelects,
                    ppp.meshPrimitiveOutput,
                    ppp.outputSizes,
                    ppp.varyings[0],
                    ppp.varyings[1],
                    ppp.amplifiedVaryings[0],
                    ppp.amplifiedVaryings[1],
                    ppp.pppControl,
                    vertexState.sizes,
                    vertexState.program.countAndAddressHigh,
                    vertexState.outputSizes,
                    vertexState.control,
                    mesh.outputSizes,
                    mesh.control,
                    mesh.sizes,
                    mesh.objectProgram.countAndAddressHigh,
                    mesh.meshProgram.countAndAddressHigh,
                    mesh.payload,
                    mesh.primitives,
                    mesh.primitiveWords,
                    mesh.memory,
                    FragmentStateWords::kVaryingAddressHigh.with(shader.varyingCounts, 0),
                    shader.sizes,
                    shader.program.countAndAddressHigh,
                    shader.launchFlags};
    }

    bool hasKey(_ZQKStreamToken record) const { return testBit(keyRecords, bitOf(record)); }
    static unsigned bitOf(_ZQKStreamToken record) {
        // VertexState gets bit 0 and the next token bit 1. A token below VertexState would wrap
        // around, and one 64 or more above it has no place in `keyRecords`.
        return toUnderlying(record) - toUnderlying(_ZQKStreamToken::VertexState);
    }

    // Calls `visit` with a name and a member, in the same order for every object, and
    // `differencesOf` pairs the members by that order. A new member is compared only once it is
    // listed here.
    void forEach(auto visit) const {
        visit("kinds of record", keyRecords), visit("vertex key", vertexKey), visit("object key", objectKey),
            visit("mesh key", meshKey);
        visit("fragment key", fragmentKey), visit("render targets", targets), visit("tile key", tileKey);
        visit("kernel key", computeKey), visit("pass-through key", passThroughKey), visit("varyings", varyings);
        visit("render command", render), visit("compute command", compute);
        visit("vertex words", vertex), visit("mesh words", geometry), visit("outputs", outputs);
        visit("varying counts", varyingCounts), visit("rasteriser", raster), visit("tests", tests);
        visit("fragments", fragments), visit("fragment words", fragment), visit("fragment varyings", fragmentVaryings);
        visit("launch", launch), visit("draw", draw);
        visit("load figures", loads), visit("kernel's load figures", kernelLoad);
        visit("indirect draw", indirect), visit("settings", settings);
        visit("answers", answers);
    }
};

/// Empty where there is none.
inline std::string differencesOf(const PipelineWork& found, const PipelineWork& expected) {
    // The expected words are gathered first, because the two objects cannot be visited in step.
    // The second visit then finds its partner by position.
    std::vector<std::pair<const char*, Words>> wanted;
    expected.forEach([&](const char* name, const auto& part) { wanted.emplace_back(name, test::wordsIn(part)); });
    std::string text;
    size_t next = 0;
    found.forEach([&](const char* name, const auto& part) {
        // `words` is a value of its own, but `others` is a reference into `wanted`. Both come from
        // the same member type, so the one length serves for both.
        const Words words = test::wordsIn(part), &others = wanted[next++].second;
        for (size_t i = 0; i < words.size(); ++i) {
            if (words[i] != others[i]) {
                // The offset is in bytes from the beginning of the member: a difference in the
                // third word, where `i` is 2, is reported at byte 8.
                text += sys::format("\n  %s, byte %zu: 0x%x in place of 0x%x", name, 4 * i, words[i], others[i]);
            }
        }
    });
    return text;
}

/// A device for one pipeline and the work that runs it. Time stands still there, so that no timer prunes anything, and
/// what follows lies elsewhere.
class PipelineRun : sys::ManualClock, public RenderTest {
public:
    /// The function of that type gets the fields, and the others of its pipeline have none.
    PipelineWork withFunction(const std::string& type, const std::string& fields) {
        // With the type "Fragment", `of("Fragment")` passes the fields on and `of("Vertex")`
        // passes an empty string.
        const auto of = [&](const char* each) { return function(each, type == each ? fields.c_str() : ""); };
        if (type == "Kernel") {
            NYQComputePipelineDescriptor descriptor;
            descriptor.computeFunction = of("Kernel");
            descriptor.supportIndirectCommandBuffers = true;
            return run(descriptor);
        }
        if (type == "Tile") {
            auto descriptor = withTarget<NYQTileRenderPipelineDescriptor>();
            // The tile function is built from the "Kernel" source, so `of` would compare "Tile"
            // with "Kernel" and drop the fields. They are passed directly for that reason.
            descriptor.tileFunction = function("Kernel", fields.c_str());
            return run(descriptor);
        }
        if (type == "Object" || type == "Mesh" || type == "Mesh alone") {
            const bool alone = type == "Mesh alone";
            auto descriptor = withTarget<NYQMeshRenderPipelineDescriptor>();
            descriptor.objectFunction = alone ? nullptr : of("Object");
            // "Mesh alone" does not equal "Mesh", so here too `of` would lose the fields.
            descriptor.meshFunction = alone ? function("Mesh", fields.c_str()) : of("Mesh");
            descriptor.fragmentFunction = of("Fragment");
            return run(descriptor);
        }
        // Every other type ends here. "Vertex" and "Fragment" find their function; with another
        // name both functions are built without fields.
        auto descriptor = withTarget<NYQRenderPipelineDescriptor>();
        descriptor.vertexFunction = of("Vertex");
        descriptor.fragmentFunction = of("Fragment");
        return run(descriptor);
    }

    /// A descriptor for the plain pass, and for indirect commands where the kind allows it.
    template <class Descriptor>
    static Descriptor withTarget() {
        Descriptor descriptor;
        // The condition is resolved at compile time, so a tile descriptor need not even have these
        // two members.
        if constexpr (!std::is_same_v<Descriptor, NYQTileRenderPipelineDescriptor>) {
            descriptor.supportIndirectCommandBuffers = true;
            // `draw` encodes into `passWithDepth`, which has a depth attachment, so the pipeline
            // has to name a depth format as well.
            descriptor.depthAttachmentPixelFormat = kDepthFormatOfPass;
        }
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        return descriptor;
    }

    /// What making the pipeline comes to, without a draw: the keys and the pipeline's own words.
    PipelineWork make(const NYQComputePipelineDescriptor& descriptor) {
        const auto pipeline = device->newComputePipelineStateWithDescriptor(descriptor, &error);
        const ComputePipeline& impl = ZQVQ7TFamilyComputePipeline::implOf(*pipeline);
        ask(*pipeline);
        // Taken from the compiled variant, since no launch exists here whose state-load program
        // could be traced.
        work_.kernelLoad.argumentBytes = impl.variant().view().argumentBytes();
        return withKeys();
    }
    template <class Descriptor>
    PipelineWork make(const Descriptor& descriptor) {
        const Pipeline pipeline = made(test::newPipeline(*device, descriptor, &error));
        const RenderPipeline& impl = ZQVQ7TFamilyRenderPipeline::implOf(*pipeline);
        ask(*pipeline);
        // These two come from the pipeline object, whereas `draw` takes them from the records in
        // the command stream.
        work_.raster = impl.cull_state;
        work_.fragments = impl.isp_state;
        // This replaces the settings as a whole, so the tessellation state has to be set
        // afterwards.
        work_.settings = {.sampleMask = impl.sample_mask,
                          .sampleCoverage = impl.sample_coverage,
                          .samples = impl.sample_count,
                          .views = impl.max_vertex_amplification_count,
                          .scalesTessellationFactors = impl.tessellation_factor_scale_enabled,
                          .geometry = impl.geometry_pipeline_state,
                          .formats = impl.target_formats};
        for (const RenderStage which : kRenderStages) {
            // Null for a stage that the pipeline lacks, which then counts as zero bytes.
            const ProgramVariant* program = impl.variant(which);
            work_.loads[which].argumentBytes = program ? program->view().argumentBytes() : 0;
        }
        if (impl.vertex_variant()) {
            work_.settings.tessellation = VDM::TessellationState::make(impl.tessellationSettings());
        }
        return withKeys();
    }

    PipelineWork run(const NYQComputePipelineDescriptor& descriptor) {
        return dispatch(device->newComputePipelineStateWithDescriptor(descriptor, &error));
    }
    template <class Descriptor>
    PipelineWork run(const Descriptor& descriptor) {
        return draw(made(test::newPipeline(*device, descriptor, &error)));
    }

private:
    // GoogleTest leaves this pure virtual in a fixture. The empty body allows objects of this
    // class to be created inside other tests.
    void TestBody() override {}

    void ask(const NYQComputePipelineState& pipeline) {
        work_.answers = {.maxThreads = pipeline.maxTotalThreadsPerThreadgroup(),
                         .threadgroupBytes = pipeline.staticThreadgroupMemoryLength(),
                         .imageblockBytes = narrow<uint32_t>(pipeline.imageblockMemoryLengthForDimensions({4, 2, 1}))};
    }
    void ask(const NYQRenderPipelineState& pipeline) {
        // By position, in the order in which `PipelineAnswers` declares its members.
        work_.answers = {pipeline.maxTotalThreadsPerThreadgroup(),
                         pipeline.maxTotalThreadsPerObjectThreadgroup(),
                         pipeline.maxTotalThreadsPerMeshThreadgroup(),
                         pipeline.staticThreadgroupMemoryLength(),
                         narrow<uint32_t>(pipeline.imageblockMemoryLengthForDimensions({4, 2, 1})),
                         pipeline.threadgroupSizeMatchesTileSize()};
    }

    PipelineWork dispatch(const Ref<NYQComputePipelineState>& pipeline) {
        ask(*pipeline);
        // Each call opens an encoder of its own, ends it before the submission and returns the
        // first command that comes of it.
        const auto encodeDispatch = [&](auto run) {
            const auto encoder = commandBuffer->computeCommandEncoder();
            run(*encoder);
            encoder->endEncoding();
            return submit().at(0);
        };
        // Four threadgroups of 32 threads, 128 in all. The indirect command below asks for the
        // same, so that both describe one dispatch.
        const KernelCommand command = encodeDispatch([&](auto& encoder) {
            encoder.setComputePipelineState(pipeline.get());
            encoder.dispatchThreadgroups({4, 1, 1}, {32, 1, 1});
        });
        if (ZQVQ7TFamilyComputePipeline::implOf(*pipeline).supports_indirect_command_buffers) {
            const ZQV::Commands commands = newCommands(*device, NYQIndirectCommandTypeConcurrentDispatch);
            const auto dispatch = commands->indirectComputeCommandAtIndex(0);
            dispatch->setComputePipelineState(*pipeline);
            dispatch->concurrentDispatchThreadgroups({4, 1, 1}, {32, 1, 1});
            // The range {0, 1} executes one command, the one set at index 0 above.
            work_.computeOfCommand = encodeDispatch([&](auto& encoder) {
                                         encoder.executeCommandsInBuffer(commands.get(), {0, 1});
                                     }).template record<ZQVComputeCommandRec>();
        }
        work_.compute = command.record<ZQVComputeCommandRec>();
        // The id belongs to the encoder and not to the pipeline, so it must not count as a
        // difference. `computeOfCommand` keeps its own, as it is not compared by `differencesOf`.
        work_.compute.trace.encoderTraceId = 0;
        const test::ComputeStep launch = test::launchesOf(test::decodeComputeStream(command)).at(0);
        work_.launch = {launch.words[0], launch.words[1]};
        // Replaces all figures of the kernel, so `argumentBytes` is zero after a dispatch.
        work_.kernelLoad = figuresOf(command, launch.launch.stateLoadProgram);
        return withKeys();
    }

    PipelineWork draw(const Pipeline& pipeline) {
        ask(*pipeline);
        const RenderPipeline& impl = ZQVQ7TFamilyRenderPipeline::implOf(*pipeline);
        // Takes an encoder or an indirect command, so both get the same draw: four threadgroups
        // with 32 object and 32 mesh threads each, or one instance of a triangle with three
        // vertices.
        const auto drawOnce = [&](auto& target) {
            if (impl.mesh_variant()) {
                target.drawMeshThreadgroups({4, 1, 1}, {32, 1, 1}, {32, 1, 1});
            } else {
                target.drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
            }
        };
        const KernelCommand command = encode(passWithDepth(), [&](Encoder& encoder) {
                                          encoder.setRenderPipelineState(pipeline.get());
                                          // A tile pipeline is run by a dispatch over the tile,
                                          // since it has neither vertices nor mesh threadgroups to
                                          // draw.
                                          if (impl.tile_variant()) {
                                              encoder.dispatchThreadsPerTile({16, 16, 1});
                                          } else {
                                              drawOnce(encoder);
                                          }
                                      }).at(0);
        // Without this support `indirect` and `renderOfCommand` keep their defaults, and
        // `indirect` then says nothing about `direct()`.
        if (impl.supports_indirect_command_buffers) {
            work_.takeIndirect(impl.executeIndirectRecord());
            const ZQV::Commands commands = newCommands(*device, kEveryDrawType);
            const auto indirectDraw = commands->indirectRenderCommandAtIndex(0);
            indirectDraw->setRenderPipelineState(*pipeline);
            drawOnce(*indirectDraw);
            work_.renderOfCommand = recordOf(encode(passWithDepth(), [&](Encoder& encoder) {
                                                 encoder.executeCommandsInBuffer(*commands, {0, 1});
                                             }).at(0));
        }
        work_.render = recordOf(command);
        work_.render.render.trace.encoderTraceId = 0;

        const RenderStep draw = test::drawsOf(command).at(0);
        // Copies as many words as `work_.draw` holds, so the draw must have at least four.
        std::copy_n(draw.words.begin(), work_.draw.size(), work_.draw.begin());
        // Each record is offered to all six members, and the one whose header matches takes it. If
        // a header comes twice, the later record stays.
        for (const auto& [header, words] : draw.state->records) {
            takeRecords(words, work_.outputs, work_.varyingCounts, work_.raster, work_.tests, work_.fragments,
                        work_.fragment);
        }
        takeItems(*draw.state, work_.vertex, VertexShaderWords::kHeader);
        // For a pipeline without a mesh stage the items do not add up to the whole command, and
        // the member keeps its default.
        takeItems(*draw.state, work_.geometry, work_.geometry.header);
        // With a zero header there are no fragment words to follow, so neither the varying table
        // nor the state-load program is read.
        if (work_.fragment.header) {
            takeFragmentVaryings(command);
            // A tile function's launch uses the same fragment words and program as a fragment
            // function's; only the slot for its figures differs.
            const RenderStage shader = impl.tile_variant() ? RenderStage::Tile : RenderStage::Fragment;
            work_.loads[shader] = figuresOf(command, draw.state->fragmentProgram());
        }
        if (impl.mesh_variant()) {
            work_.loads[RenderStage::Object] = figuresOf(command, draw.state->objectProgram());
            work_.loads[RenderStage::Mesh] = figuresOf(command, draw.state->meshProgram());
        } else if (impl.vertex_variant()) {
            work_.loads[RenderStage::Vertex] = figuresOf(command, draw.state->vertexProgram());
        }
        return withKeys();
    }

    /// The plain pass, with a depth attachment that is stored where it was loaded from.
    NYQRenderPassDescriptor passWithDepth() {
        NYQRenderPassDescriptor pass = plainPass();
        NYQTextureDescriptor descriptor = plainTexture(NYQPixelFormat::D32, kSize, kSize);
        descriptor.usage = NYQTextureUsageRenderTarget;
        // Loading and storing make the depth contents matter before and after the pass, so the
        // attachment cannot be dropped from the work.
        attachmentOf(pass, kDepthAttachment) = {.texture = device->newTextureWithDescriptor(descriptor),
                                                .loadAction = NYQLoadAction::Load,
                                                .storeAction = NYQStoreAction::Store};
        return pass;
    }

    template <class... Records>
    static void takeRecords(const Words& words, Records&... records) {
        const auto take = [&]<class Record>(Record& record) {
            // The header that marks this kind of record: the type's own constant where it has one,
            // otherwise the header of a default object, which must then be constructible at
            // compile time.
            constexpr uint32_t kHeader = [] {
                if constexpr (requires { Record::kHeader; }) {
                    return Record::kHeader;
                }
                return Record{}.header;
            }();
            // Reads the first word unchecked, so a record must not be empty.
            if (words[0] == kHeader) {
                record = test::fromWords<Record>(words);
            }
        };
        (take(records), ...);
    }
    /// Puts the state command together that would set all of the items at once.
    template <class Command>
    static void takeItems(const test::RenderStreamState& state, Command& command, uint32_t header) {
        // The stream may set the items in several smaller commands. Their values are appended
        // behind the one header in the order of `state.items`, which has to be the order of the
        // members of `Command`.
        Words words{header};
        for (const auto& [item, values] : state.items) {
            if (header & item) {
                words.insert(words.end(), values.begin(), values.end());
            }
        }
        // If an item of two words was never set, the sum is two words short and `command` stays as
        // it was, rather than being filled with shifted words.
        if (words.size() == sizeof command / sizeof(uint32_t)) {
            command = test::fromWords<Command>(words);
        }
    }

    void takeFragmentVaryings(const KernelCommand& command) {
        using Fragment = FragmentStateWords;
        // Joins the two halves of the address and clears the low one in the same step: a high part
        // of 1 and a low part of 0x4000 give 0x100004000. The address must be read before the next
        // line clears the high part.
        const GpuAddress table = Fragment::kVaryingAddressHigh.get<GpuAddress>(work_.fragment.varyingCounts) << 32 |
                                 std::exchange(work_.fragment.varyingAddress, 0);
        Fragment::kVaryingAddressHigh.set(work_.fragment.varyingCounts, 0);
        // With a count of zero no memory is read and `fragmentVaryings` stays zero.
        if (const uint32_t entries = Fragment::kLeadingCount.get(work_.fragment.varyingCounts)) {
            // One word precedes the entries. Two entries give three words, all of which are kept;
            // six give seven, of which the first four are.
            const auto words = test::readArrayAt<uint32_t>(command.memoryFrom(table), 0, 1 + entries);
            std::copy_n(words.begin(), std::min(words.size(), work_.fragmentVaryings.size()),
                        work_.fragmentVaryings.begin());
        }
    }

    static LoadFigures figuresOf(const KernelCommand& command, GpuAddress program) {
        const test::StateLoadTrace trace = registersAt(command, program);
        return {trace.spillWords, trace.iprWords, trace.trailer.value_or(0),
                trace.localMemory.value_or(SpecLM()).localGranules * SpecLM::kGranuleBytes};
    }

    // Must come last, once all compilation for the pipeline is done, as it returns a copy of
    // `work_`. The varying hashes add up, so going over the same requests again would count them
    // twice; an object therefore serves one pipeline.
    PipelineWork withKeys() {
        for (const CompilerRequestRecord& request : probe_.requests()) {
            takeKey(request.key);
        }
        return work_;
    }
    void takeKey(const Words& key) {
        using Token = _ZQKStreamToken;
        // An empty key has no token to read and counts as End. The loop below would not be entered
        // for it in any case.
        const auto token = key.empty() ? Token::End : std::bit_cast<KeyStreamHeader>(key[0]).token;
        if (token > Token::Mesh && token != Token::PassthroughObject) {
            return;  // The driver's own programs are compiled in any order.
        }
        // A record's `streamWords` is the index at which it ends, counted from the beginning of
        // the key, and not its length. A header at 1 with `streamWords` of 5 has its payload in
        // words 2 to 4, and the next header is at 5. It must lie beyond `next`, or the length
        // wraps around and the loop does not advance.
        for (size_t next = 1; next + 1 < key.size();) {
            const auto record = std::bit_cast<KeyStreamHeader>(key[next]);
            const std::span payload = std::span(key).subspan(next + 1, record.streamWords - next - 1);
            // The payload is aligned to words only, which may be less than `State` needs. It must
            // be at least as long as `State`; a later record of the same kind replaces the
            // earlier.
            const auto take = [&]<class State>(State& state) { state = loadUnaligned<State>(payload.data()); };
            // Set before the kind is examined, so records whose contents are not kept leave their
            // bit too.
            work_.keyRecords |= bit(PipelineWork::bitOf(record.token));
            switch (record.token) {
                case Token::VertexState: take(work_.vertexKey); break;
                case Token::ObjectState: take(work_.objectKey); break;
                case Token::MeshState: take(work_.meshKey); break;
                case Token::FragmentState: take(work_.fragmentKey); break;
                case Token::DrawBufferState: take(work_.targets); break;
                case Token::TileState: take(work_.tileKey); break;
                case Token::ComputeState: take(work_.computeKey); break;
                case Token::PassthroughObjectConfig: take(work_.passThroughKey); break;
                case Token::VaryingSemantics:
                case Token::VaryingTypes:
                    // A key with token 7 would add to slot 2. `std::hash` promises equal results
                    // only within one execution of the program, so these sums can be compared
                    // there but not stored as expected values.
                    work_.varyings[toUnderlying(token) % work_.varyings.size()] += std::hash<std::string_view>()(
                        {reinterpret_cast<const char*>(payload.data()), payload.size_bytes()});
                    break;
                default: break;
            }
            next = record.streamWords;
        }
    }

    // Lives as long as the object, so it is in place before `make` or `run` compiles anything.
    CompilerProbe probe_;
    // Filled step by step by the private methods; callers get a copy of it.
    PipelineWork work_;
};

}  // namespace ZQV
