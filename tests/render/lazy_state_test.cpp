// An encoder sends only what has changed. Whatever came before, and however the pass is cut, each draw of a random
// sequence must find the state that it would have as the only draw of a fresh encoder, and touch the pixels that its
// viewports and scissors leave it. WALK_SEED and WALK_COUNT choose other sequences than the usual ones.
#include "programs/driver/zqvs_driver_shaders.h"
#include "programs/pipelines/render/zqva_render_pipeline.h"
#include "tests/indirect/command_fixture.h"
#include "tests/render/pass_parts_fixture.h"
#include "tests/render/random_draws.h"
#include "tests/render/small_tables.h"
#include "tests/support/command_registers.h"
#include "tests/support/findings.h"
#include "tests/support/full_heap.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/argument_table.h>
#include <nyxel/command_queue4.h>
#include <nyxel/compute_encoder4.h>
#include <nyxel/depth_stencil.h>
#include <nyxel/heap.h>
#include <nyxel/render_encoder4.h>
#include <nyxel/residency_set.h>
#include <nyxel/sampler.h>

#include <thread>

namespace ZQV {
namespace {

using test::Findings, test::kCommand;

// The constructor plays every step alone, each in a new encoder, and stores what its draw found in
// `expected`. The tests then play the same steps through one encoder, over splits, from several
// threads or through the newer interface. check() reads the recorded commands back and compares
// draw by draw. A step holds a whole model of the state, so its values can be worked out without
// looking at the steps before it. The seed is the sole source of variety, so a failing case can be
// repeated from its number.
class LazyState : public RenderTest, public testing::WithParamInterface<uint32_t> {
protected:
    using NewerEncoder = NYQ4RenderCommandEncoder;
    using Run = std::span<const Step>;
    // The length of the buffers, textures and samplers alike. Bindings pick an entry by taking the
    // model's value modulo this number, so makeResources() has to fill all three lists to this
    // length.
    static constexpr uint32_t kBuffers = 24;

    // The order matters. The pass comes first because its protection options and rate map shape
    // each later encoding, and the pipelines must exist before the indirect commands, one of which
    // records a pipeline. The steps can be played alone once all of these and the tile size are
    // there.
    LazyState() {
        useSmallPassTables();
        makePass();
        makePipelines();
        makeResources();
        makeIndirectCommands();
        // This pass draws nothing. It serves to ask an encoder for its tile size, which
        // findingsAt() and promisedConstant() divide by when they check tile dispatches, so it
        // must come before the loop.
        encodePass([&](Encoder& encoder) { tileSize = {encoder.tileWidth(), encoder.tileHeight()}; });
        for (const Step& step : steps) {
            const Commands alone = encodePass([&](Encoder& encoder) {
                // With nothing told yet, play() ignores the step's own list of changes and sets
                // everything that the pipeline's stages need. `inOrder` keeps the order of the
                // enumeration, so that the reference does not depend on a shuffle.
                uint32_t told = 0;
                play(encoder, step, told, /*inOrder=*/true);
            });
            std::vector<Findings> found = findingsOf(alone, {&step}, true);
            found.resize(1);  // A draw that is missing has found nothing.
            expected.push_back(found[0]);
            // The counts of a range in a buffer would be filled in by the GPU, so that kind of
            // step has an empty entry. For any other step an empty entry means that its draw was
            // not found, and later comparisons would have nothing to hold against it.
            EXPECT_FALSE(found[0].empty() && step.work != kRangeInBuffer) << describe(step);
            recorder.clear();  // The next pass may use this one's memory again.
        }
    }

    /// The seed also decides what kind of pass it is.
    void makePass() {
        // Seed 4, traced: three layers, four samples, Clear as load action, visibility results
        // that accumulate, protection options 3 (4 / 3 % 4 is 1), and a mutable rate map with two
        // layers. The members used here have initialisers in the class, so they are set before the
        // constructor's body runs.
        attach(pass, 0, {NYQPixelFormat::RGBA8, samples, layers});
        attach(pass, kDepthAttachment, {NYQPixelFormat::D32, samples, layers}, loadAction);
        attach(pass, kStencilAttachment, {NYQPixelFormat::S8, samples, layers}, loadAction);
        pass.renderTargetArrayLength = layers;
        // All samples get the same position, so promisedConstant() can expect one fixed pair
        // whatever the number of samples. Change both together.
        pass.samplePositions.fill({0.25f, 0.75f});
        pass.samplePositionCount = samples;
        pass.visibilityResultBuffer = newBuffer();
        pass.visibilityResultType =
            GetParam() % 2 ? NYQVisibilityResultType::Reset : NYQVisibilityResultType::Accumulate;
        constexpr uint32_t kProtection[] = {0, 3, 1, 7};
        protectionOptions = kProtection[GetParam() / 3 % 4];
        // Zero leaves the pass without a rate map, one gives a mutable map and two an immutable
        // one.
        if (const uint32_t kind = GetParam() % 3) {
            NYQRasterizationRateMapDescriptor rates{.screenSize = {kScreenWidth, kScreenHeight},
                                                    .layers = {{{1, 0.4f, 0.3f}, {0.7f, 0.3f}}}};
            // The condition is the one that gives the target three layers. The map then has two,
            // so layerCount(), which counts the map's layers, differs from `layers`. Viewport
            // entries follow the first, layered rendering the second.
            if (GetParam() % 4 < 2) {
                rates.layers.push_back({{0.3f, 0.6f}, {0.7f}});
            }
            rates.mutability =
                kind == 1 ? NYQRasterizationRateMapMutability::Mutable : NYQRasterizationRateMapMutability::Immutable;
            map = pass.rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(rates);
            // The map is reset to the rates that it was made with. toTarget() can therefore use it
            // for the expected pixels without knowing whether a reset took place.
            if (kind == 1) {
                EXPECT_TRUE(map->resetUsingDescriptor(rates));
            }
        }
    }

    // Describes the stage's function as text and makes it on first use. The result is null if the
    // kind has no such stage, or if the program there is one of the driver's; callers put that
    // null straight into their descriptor. The stage for tiles is made as a kernel, which is why
    // the third name differs from its stage.
    Ref<NYQFunction> functionOf(PipelineKind kind, RenderStage stage, PipelineTwist twist = kPlain) {
        constexpr PerRenderStage<const char*> kTypes{{{"Vertex", "Fragment", "Kernel", "Object", "Mesh"}}};
        const Programs& stages = programs()[kind];
        const auto found = stages.find(stage);
        if (found == stages.end() || found->second.isDrivers) {
            return nullptr;
        }
        // The other outputs put a varying before `uv`, and so move the one that the fragment
        // program reads. Only the vertex function changes; the fragment function keeps its text
        // and with it its place in the cache.
        const bool hasOtherOutputs = stage == RenderStage::Vertex && twist == kOtherOutputs;
        const std::string fields =
            (hasOtherOutputs
                 ? R"(varyings: [{name: "pad"}, {name: "uv"}], vertex: {amplified_varyings: {first_low: 4}}, )"
                 : R"(varyings: [{name: "uv"}], )") +
            found->second.fields();
        // The key is the type and the full text, so kinds and twists whose programs are described
        // alike share one function. The reference stays valid because a std::map does not move its
        // entries.
        Ref<NYQFunction>& known = functions[kTypes[stage] + fields];
        return known ? known : known = function(kTypes[stage], fields.c_str());
    }

    // Makes one pipeline of a kind, with one twist. Tile pipelines leave early with a descriptor
    // of their own and ignore the twist, so that kind yields equal pipelines for every twist. The
    // other two paths share what `describe` sets.
    Pipeline newPipeline(PipelineKind kind, PipelineTwist twist) {
        // Generic because the vertex and the mesh descriptor are separate types that name these
        // fields alike. It captures the kind and twist by reference and runs at once, before the
        // fields that belong to one type are set.
        const auto describe = [&](auto& descriptor) {
            descriptor.rasterSampleCount = samples;
            descriptor.supportIndirectCommandBuffers = supportsIndirectCommands(kind);
            descriptor.maxVertexAmplificationCount = 2;
            // findProgram() relies on this: it expects a border colour beside the sampler just for
            // the twists that ask for it here, and not for object or tile stages.
            descriptor.needsCustomBorderColorSamplers = twist != kPlain;
            descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
            descriptor.depthAttachmentPixelFormat = kDepthFormatOfPass;
            descriptor.stencilAttachmentPixelFormat = kStencilFormatOfPass;
            descriptor.fragmentFunction = functionOf(kind, RenderStage::Fragment);
            // A pipeline without rasterisation looks like some of the driver's own draws in the
            // recorded stream. isDrivers() has to compare vertex programs to tell them apart.
            descriptor.isRasterizationEnabled = twist != kWithoutRasterization;
        };
        if (kind == kTiles) {
            NYQTileRenderPipelineDescriptor tile;
            tile.tileFunction = functionOf(kind, RenderStage::Tile);
            tile.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
            tile.rasterSampleCount = samples;
            return made(device->newRenderPipelineStateWithTileDescriptor(tile, &error));
        }
        if (kind >= kMeshes) {
            NYQMeshRenderPipelineDescriptor descriptor;
            describe(descriptor);
            descriptor.objectFunction = functionOf(kind, RenderStage::Object);
            descriptor.meshFunction = functionOf(kind, RenderStage::Mesh);
            return made(device->newRenderPipelineStateWithMeshDescriptor(descriptor, &error));
        }
        NYQRenderPipelineDescriptor descriptor;
        describe(descriptor);
        descriptor.vertexFunction = functionOf(kind, RenderStage::Vertex, twist);
        descriptor.openGLModeEnabled = descriptor.sampleCoverageInvert = kind <= kHalfCovered;
        // promisedConstant() repeats these values for SampleCoverage: 0.5 for kHalfCovered and 1
        // otherwise, with a mask of 5 for the covered kinds under kOtherSettings and all ones
        // elsewhere. A change here needs the same change there.
        descriptor.sampleCoverage = kind == kHalfCovered ? 0.5f : 1;
        descriptor.sampleMask = kind <= kHalfCovered && twist == kOtherSettings ? 5 : UINT32_MAX;
        descriptor.isTessellationFactorScaleEnabled = kind == kPatches;
        descriptor.tessellationFactorStepFunction = kind == kPatches ? 2 : 0;
        descriptor.maxTessellationFactor = twist == kOtherSettings ? 64 : 16;
        return made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
    }

    /// The programs of one kind share their memory with no other's, nor does what a twist adds to them.
    void makePipelines() {
        // The twist is the outer loop, so a pipeline stands at twist * kPipelineKinds + kind. The
        // first kPipelineKinds entries are therefore the plain ones, and makeIndirectCommands()
        // indexes them by kind alone.
        for (uint32_t twist = 0; twist < kPipelineTwists; ++twist) {
            for (uint32_t kind = 0; kind < kPipelineKinds; ++kind) {
                pipelines.push_back(newPipeline(PipelineKind{kind}, PipelineTwist{twist}));
                // In the plain round this holds after each kind, in the later rounds once, after
                // the last kind. What the twists of one round add may thus lie together.
                if (twist == kPlain || kind + 1 == kPipelineKinds) {
                    fullHeaps.emplace_back(core.heaps.generic);
                    fullHeaps.emplace_back(core.heaps.code);
                }
            }
        }
    }
    // Takes the value modulo the number of pipelines, so that any number in the model names a kind
    // and a twist.
    const Pipeline& pipelineOf(const Model& model) const { return pipelines[model[kPipeline] % pipelines.size()]; }

    void makeResources() {
        // 1048574 bytes, which is a multiple of two but not of four. A length that is passed on as
        // the rest of a buffer then ends inside a 32-bit word.
        constexpr uint64_t kUnevenLength = (1 << 20) - 2;
        const auto newNumbers = [&](uint32_t first) {
            const auto buffer = newBuffer(kUnevenLength);
            auto* words = static_cast<uint32_t*>(buffer->contents());
            // Numbers the first 64 words, so that a word read back tells its buffer and its place.
            // Buffer 9 begins at 9 << 8, and its word at byte 32 is 2312. Binding offsets reach
            // 112 bytes and a copy by value takes 64 bytes from there, so both stay within the
            // numbered part.
            std::iota(words, words + 64, first);
            return buffer;
        };
        // Sources count from multiples of 65536, far above the numbers of `buffers`, which end
        // below 24 * 256. From source 1 on, a word cannot be mistaken for one of a bound buffer.
        for (uint32_t index = 0; index < kSources; ++index) {
            sources.push_back(newNumbers(index << 16));
        }
        for (uint32_t index = 0; index < kBuffers; ++index) {
            buffers.push_back(newNumbers(index << 8));
            // The width differs from texture to texture, which lets the promised TextureExtent
            // tell them apart. The height is 512 for all.
            NYQTextureDescriptor texture = plainTexture(NYQPixelFormat::RGBA8, 512 + index, 512);
            // The index modulo three decides the kind: 0 is sparse, 1 may have its contents
            // optimised for the GPU, and 2 is neither. declaredTexture() picks among the first
            // three textures, and so reaches one of each.
            const bool isSparse = index % 3 == 0;
            texture.allowGPUOptimizedContents = index % 3 == 1;
            texture.usage |= isSparse ? 0 : NYQTextureUsageShaderWrite | NYQTextureUsageCompressedWrite;
            texture.resourceOptions = NYQResourceStorageModePrivate;
            textures.push_back(isSparse ? sparseHeap->newTextureWithDescriptor(texture)
                                        : device->newTextureWithDescriptor(texture));
            EXPECT_TRUE(textures.back());
            // Anisotropy and border colour vary with the index, so that a sampler taken from the
            // wrong slot shows in what is read back.
            NYQSamplerDescriptor sampler{.maxAnisotropy = 1 + index % 16,
                                         .borderColor = NYQSamplerBorderColor::Custom,
                                         .supportArgumentBuffers = true,
                                         .customBorderColorValue = {1, 2, 3, 4 + index},
                                         .pixelFormat = NYQPixelFormat::RGBA32UI};
            // Made before the clamps are filled in and otherwise equal to the one below. bind()
            // passes this one along with clamps in the call, which has to give the same result as
            // the clamped sampler.
            unclampedSamplers.push_back(device->newSamplerStateWithDescriptor(sampler));
            std::tie(sampler.lodMinClamp, sampler.lodMaxClamp) = clampsOf(index);
            samplers.push_back(device->newSamplerStateWithDescriptor(sampler));
        }
        // The first two lie in one place.
        for (const uint64_t length : {64, 64 * 1024}) {
            // Both are placed at offset 0 of the heap, so they are two buffers at one address that
            // differ in length.
            factors.push_back(factorHeap->newBufferWithLength(length, factorHeap->resourceOptions(), 0));
        }
        factors.push_back(newBuffer());
        // As the first two share their memory, the second round overwrites the first: both read 16
        // and upwards, and the third buffer starts at 32. promisedRecord() takes its values from
        // the memory instead of computing them, so it needs no special case.
        for (size_t index = 0; index < factors.size(); ++index) {
            auto* words = static_cast<uint32_t*>(factors[index]->contents());
            std::iota(words, words + 16, 16 * index);
        }
    }

    // Makes three buffers of one command each. Their order is what commandsFor() indexes: the
    // command with its own pipeline, then the one that inherits for vertices, then the one for
    // meshes.
    void makeIndirectCommands() {
        const auto commandOf = [&](NYQIndirectCommandType type, uint32_t shape, PipelineKind kind) {
            const auto& commands = indirectCommands.emplace_back(newCommands(*device, type, shape, 1));
            const auto command = commands->indirectRenderCommandAtIndex(0);
            // A command that inherits must not name a pipeline. What it runs with is the state of
            // the encoder at the time of the call, which is the state that the lazy encoder has to
            // have sent by then.
            if (shape == kOwnState) {
                command->setRenderPipelineState(*pipelines[kind]);
            }
            return command;
        };
        constexpr uint32_t kInherits = kInheritPipeline | kInheritBuffers;
        commandOf(NYQIndirectCommandTypeDraw, kOwnState, kReader)
            ->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
        commandOf(NYQIndirectCommandTypeDraw, kInherits, kReader)
            ->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
        commandOf(NYQIndirectCommandTypeDrawMeshThreadgroups, kInherits, kMeshes)
            ->drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {32, 1, 1});
    }
    NYQIndirectCommandBuffer& commandsFor(const Step& step) const {
        // Work other than kInheriting takes the command that brings its own pipeline, and so does
        // a range in a buffer. An inheriting command has to suit the step's pipeline, hence the
        // choice between vertices and meshes.
        return *indirectCommands[step.work != kInheriting ? 0 : step.drawsVertices() ? 1 : 2];
    }

    // Encoding

    struct Binding {
        NYQBuffer* buffer;
        // In bytes, and a multiple of 16.
        uint32_t offset;
        // Whether the classic encoder gets a copy of the contents by value instead of the buffer.
        // The words that a program finds are the same, but no use of the buffer is then expected.
        bool asBytes;

        // The first word that a program should find behind the binding. It is unique among
        // `buffers`, so comparing this one word checks both the buffer and the offset.
        const uint32_t* word() const { return static_cast<const uint32_t*>(buffer->contents()) + offset / 4; }
    };
    static Setting settingOf(RenderStage stage, uint32_t slot) {
        // Stages lie one after another, with kStageBindings settings each. stageOf() and the last
        // case of apply() undo this sum, so the three must agree.
        return Setting(kFirstBinding + kStageBindings * toUnderlying(stage) + slot);
    }
    Binding bindingOf(const Model& model, RenderStage stage, uint32_t slot) const {
        // One number decides everything. For slot 0, the value 29 gives buffer 5 (29 % 24), offset
        // 16 (29 / 24 % 8 * 16) and a copy by value (29 % 5 is 4), so a program finds 5 << 8 | 4,
        // or 1284. Only slot 0 is ever sent by value.
        const uint32_t value = model[settingOf(stage, slot)];
        return {buffers[value % kBuffers].get(), value / kBuffers % 8 * 16, slot == 0 && value % 5 == 4};
    }
    /// Null in one of five cases.
    NYQTexture* textureOf(const Model& model, RenderStage stage) const {
        const uint32_t value = model[settingOf(stage, kTexture)];
        return value % 5 ? textures[value % kBuffers].get() : nullptr;
    }
    NYQSamplerState* samplerOf(const Model& model, RenderStage stage) const {
        const uint32_t value = model[settingOf(stage, kSampler)];
        return value % 5 ? samplers[value % kBuffers].get() : nullptr;
    }

    static std::pair<float, float> clampsOf(uint32_t sampler) {
        // Least values run from 0 to 2 and greatest ones from 3 to 7, so a range is never empty.
        // Sampler 7 gets 1 and 5.
        return {static_cast<float>(sampler % 3), static_cast<float>(3 + sampler % 5)};
    }

    /// Uses each form that a call has. A range begins with a slot that no program reads, or with buffer 0 as it is.
    void bind(Encoder& encoder, const Model& model, RenderStage stage, uint32_t slot) {
        // Pointers to the calls of one stage. The body below is then written once for the five
        // stages, though each has setters with names of its own.
        struct Setters {
            void (Encoder::*buffer)(NYQBuffer*, uint64_t, uint64_t);
            void (Encoder::*offset)(uint64_t, uint64_t);
            void (Encoder::*buffers)(Encoder::Many<NYQBuffer>, Encoder::Numbers, uint64_t);
            void (Encoder::*bytes)(Encoder::Bytes, uint64_t);
            void (Encoder::*texture)(NYQTexture*, uint64_t);
            void (Encoder::*textures)(Encoder::Many<NYQTexture>, uint64_t);
            void (Encoder::*sampler)(NYQSamplerState*, uint64_t);
            void (Encoder::*samplers)(Encoder::Many<NYQSamplerState>, Encoder::Clamps, Encoder::Clamps, uint64_t);
        };
#define SETTERS(Stage)                                                                                       \
    {&Encoder::set##Stage##Buffer,       &Encoder::set##Stage##BufferOffset, &Encoder::set##Stage##Buffers,  \
     &Encoder::set##Stage##Bytes,        &Encoder::set##Stage##Texture,      &Encoder::set##Stage##Textures, \
     &Encoder::set##Stage##SamplerState, &Encoder::set##Stage##SamplerStates}
        constexpr PerRenderStage<Setters> kSetters{
            {{SETTERS(Vertex), SETTERS(Fragment), SETTERS(Tile), SETTERS(Object), SETTERS(Mesh)}}};
#undef SETTERS
        const Setters& set = kSetters[stage];
        // The quotient by 5 leaves out the remainder that textureOf(), samplerOf() and bindingOf()
        // use for null and for copies by value, so each form meets each of those cases. Form 0
        // sets a range, form 1 sets a buffer and then moves its offset, and form 2 makes one plain
        // call.
        const uint32_t form = model[settingOf(stage, slot)] / 5 % 3;
        if (slot == kTexture) {
            const std::array range{textures[0].get(), textureOf(model, stage)};
            return form ? (encoder.*set.texture)(range[1], 1) : (encoder.*set.textures)(range, 0);
        }
        if (slot == kSampler) {
            const uint32_t index = model[settingOf(stage, slot)] % kBuffers;
            const auto [least, most] = clampsOf(index);
            NYQSamplerState* sampler = samplerOf(model, stage);
            // The range passes samplers without clamps and gives the clamps beside them, while the
            // single call passes a sampler that was made with them. Slot 0 gets the odd range from
            // 9 to 9.5, so a mix-up of the two slots would be seen.
            const std::array range{samplers[0].get(), sampler ? unclampedSamplers[index].get() : nullptr};
            return form ? (encoder.*set.sampler)(sampler, 1)
                        : (encoder.*set.samplers)(range, std::array{9.0f, least}, std::array{9.5f, most}, 0);
        }
        const Binding binding = bindingOf(model, stage, slot);
        // Buffer 0 is set again to what the model says, which must change nothing. If it was sent
        // by value this form is left out, since the call would put a real buffer in its place, and
        // the single call below is used instead.
        if (const Binding first = bindingOf(model, stage, 0); form == 0 && slot == 1 && !first.asBytes) {
            return (encoder.*set.buffers)(std::array{first.buffer, binding.buffer},
                                          std::array<uint64_t, 2>{first.offset, binding.offset}, 0);
        }
        if (binding.asBytes) {
            // Sixteen words, or 64 bytes, starting at the word that the binding would point to.
            return (encoder.*set.bytes)(std::as_bytes(std::span(binding.word(), 16)), slot);
        }
        (encoder.*set.buffer)(binding.buffer, form == 1 ? 512 : binding.offset, slot);
        // The offset of 512 lies behind the 64 numbered words. If the encoder missed this second
        // call, the program would find a word that does not match the binding.
        if (form == 1) {
            (encoder.*set.offset)(binding.offset, slot);
        }
    }

    // The counterpart of bind() for argument tables. Addresses are the only form for buffers, so a
    // binding that the classic encoder sends by value is written as the address of the same words.
    // A null texture or sampler becomes identifier 0.
    void write(NYQ4ArgumentTable& table, const Model& model, RenderStage stage, uint32_t slot) {
        const auto identifierOf = [](const auto* object) { return object ? object->gpuResourceID() : 0; };
        if (slot == kTexture) {
            return table.setTexture(identifierOf(textureOf(model, stage)), 1);
        }
        if (slot == kSampler) {
            return table.setSamplerState(identifierOf(samplerOf(model, stage)), 1);
        }
        const Binding binding = bindingOf(model, stage, slot);
        table.setAddress(binding.buffer->gpuAddress() + binding.offset, slot);
    }
    /// Some changes are made in another table, which then takes the place of the one before.
    void bind(NewerEncoder& encoder, const Model& model, RenderStage stage, uint32_t changed) {
        // Each stage has two tables, and the value of the changed setting names the one to use.
        // Tables are made on first need and kept for the whole test, so they outlive the encoders
        // that use them.
        const uint32_t choice = model[settingOf(stage, changed)] / 3 % 2;
        Ref<NYQ4ArgumentTable>& table = tables[stage][choice];
        if (!table) {
            table = device->newArgumentTableWithDescriptor({2, 2, 2, false, true}, nullptr);
        }
        const bool isOther = std::exchange(boundTables[stage], choice) != choice;
        // The table that was not bound has missed the changes since its last turn, so all slots
        // are written from the model before it takes over. Without a switch, the changed slot is
        // enough.
        for (uint32_t slot = isOther ? 0 : changed; slot < (isOther ? kStageBindings : changed + 1); ++slot) {
            write(*table, model, stage, slot);
        }
        // While a table stays bound, its entries change without another call, and the next draw
        // has to notice that. Binding with kBuffer0 covers the start of an encoder: play() then
        // sends all bindings of a stage, among them this one, even if the same table was bound in
        // the encoder before.
        if (isOther || changed == kBuffer0) {
            encoder.setArgumentTable(table.get(), bit(stage));
        }
    }

    /// A few rectangles, or as many as there can be: all of the screen, the size of the target, whole tiles, tiles with
    /// one edge inside them, or any.
    std::vector<NYQScissorRect> rectanglesOf(uint32_t value) const {
        // Each rectangle needs one entry for each layer of the rate map, so the limit is divided
        // by the number of layers.
        const uint32_t limit = kMaxViewports / layerCount();
        std::vector<NYQScissorRect> rects(value % 7 == 6 ? limit : 1 + value % 3);
        // Value 14 gives three rectangles and starts with 4, which falls to the last case: 21 by 5
        // pixels at (28, 52). The step of 5 leads to 9, the size of the target, and then to 14,
        // again the last case. As 5 and 8 have no common divisor, a long list passes through all
        // eight cases.
        for (uint32_t number = value / 3; NYQScissorRect & rect : rects) {
            switch (number % 8) {
                case 0: rect = {0, 0, kScreenWidth, kScreenHeight}; break;
                case 1: rect = {0, 0, kWidth, kHeight}; break;
                case 2: rect = {32, 0, 32 + number % 3 * 32, 32}; break;
                case 3: {
                    // At most one edge moves by a pixel, chosen by the remainder modulo 5; with a
                    // remainder of 4 none does. The number 3 gives 32 by 31 pixels at (32, 0), a
                    // tile that lacks its last row. Tiles alone cannot express that, so a scissor
                    // has to cut it.
                    const uint32_t left = number % 5 == 0, top = number % 5 == 1;
                    rect = {32 + left, top, 32 - left - (number % 5 == 2), 32 - top - (number % 5 == 3)};
                    break;
                }
                // Width and height begin at 1, so no rectangle is empty in itself. Many reach over
                // the edge of the screen or the target, or lie outside it.
                default: rect = {number * 7 % 150, number * 13 % 80, 1 + number * 5 % 50, 1 + number * 11 % 20};
            }
            number += 5;
        }
        return rects;
    }
    std::vector<NYQScissorRect> scissorsOf(const Model& model) const { return rectanglesOf(model[kScissors]); }
    /// Some are mirrored, and end inside a pixel.
    std::vector<NYQViewport> viewportsOf(const Model& model) const {
        const bool isMirrored = model[kViewports] % 5 == 0;
        std::vector<NYQViewport> viewports;
        for (const auto& [x, y, width, height] : rectanglesOf(model[kViewports])) {
            const auto left = static_cast<double>(x), top = static_cast<double>(y);
            const auto across = static_cast<double>(width), down = static_cast<double>(height);
            // A mirrored viewport starts at its right edge and has a negative width. The rectangle
            // of 32 by 31 at (32, 0) becomes an origin of (64, 0) with a size of -32 by 30.5.
            // clipOf() sorts the edges and rounds outwards, so it comes back to the same 31 rows.
            viewports.push_back(isMirrored ? NYQViewport{left + across, top, -across, down - 0.5, 0.25, 0.5}
                                           : NYQViewport{left, top, across, down});
        }
        return viewports;
    }
    // The number of views that setViews() asks for. Both masks used there agree with it: 0b10 has
    // one bit set, and 0b1001 has two.
    static uint32_t viewsOf(const Model& model) { return 1 + model[kViews] % 2; }

    Ref<NYQDepthStencilState> depthStencilOf(const Model& model) const {
        // Value 29 gives comparison 5, no depth writes, stencil operation 4 and, for the other
        // face, comparison 3. Each call makes a new object. apply() passes one that is released
        // after the call unless the encoder keeps it, and findingsAt() makes another to ask what
        // the draw needs.
        const uint32_t value = model[kDepthStencil];
        return device->newDepthStencilStateWithDescriptor(
            {NYQCompareFunction(value % 8),
             value % 3 == 1,
             {.depthStencilPassOperation = NYQStencilOperation(value % 5)},
             {.stencilCompareFunction = NYQCompareFunction(value / 8 % 8)}});
    }

    /// Null in half of the cases.
    NYQTexture* declaredTexture(const Model& model) const {
        const uint32_t value = model[kDeclaration];
        return value % 2 ? textures[value % 3].get() : nullptr;
    }

    // Either 0 or 48 bytes. The value 4 takes factor buffer 1 and a stride of 48, which
    // promisedConstant() expects as 6, in units of eight bytes.
    static uint32_t factorStrideOf(const Model& model) { return model[kFactors] / 3 % 2 * 48; }
    static uint64_t factorOffsetOf(const Model& model) { return model[kFactorOffset] % 2 * 16; }

    template <class AnyEncoder>
    static void setDepthBias(AnyEncoder& encoder, uint32_t value) {
        // Three independent digits of one number: 0 to 2, then 0 or 1, then 0 or 1. The value 11
        // gives 2, 1 and 1.
        encoder.setDepthBias(static_cast<float>(value % 3), static_cast<float>(value / 3 % 2),
                             static_cast<float>(value / 6 % 2));
    }
    template <class AnyEncoder>
    void setViews(AnyEncoder& encoder, uint32_t value) {
        using enum NYQVertexAmplificationMode;
        constexpr NYQVertexAmplificationViewMapping kMappings[] = {{1, 2}, {3, 4}};
        // The last digit is the number of views and the next one the form of the call. Value 6
        // asks for one view as the mask 0b10, value 7 for two views as the mask 0b1001.
        const uint32_t views = 1 + value % 2, form = value / 2 % 4;
        if (form >= 2) {
            // Clears the mappings first. Otherwise those of an earlier step would still count, and
            // the draw would depend on its history in a way that promisedRecord(), which expects
            // zeros for these forms, does not model.
            encoder.setVertexAmplificationCount(2, nullptr);  // The last two forms keep the mappings.
        }
        switch (form) {
            case 0: return encoder.setVertexAmplificationCount(views, nullptr);
            case 1: return encoder.setVertexAmplificationCount(views, kMappings);
            case 2: return encoder.setVertexAmplificationMode(ViewCount, views);
            default: return encoder.setVertexAmplificationMode(ViewMask, views == 1 ? 0b10 : 0b1001);
        }
    }

    void applyForOtherInterface(Encoder& encoder, Setting setting, uint32_t value) const {
        // If the seed does not serve these settings, no call is made at all. promisedConstant()
        // expects the initial values in that case, so a step may list such a change without
        // effect.
        if (!servesOtherInterface) {
            return;
        }
        switch (setting) {
            case kPointSize: return encoder.setPointSize(static_cast<float>(1 + value % 3));
            case kAlphaReference: return encoder.setAlphaTestReferenceValue(static_cast<float>(value % 3));
            case kViewportTransform: return encoder.setViewportTransformEnabled(value % 2);
            default: return encoder.setProvokingVertexMode(NYQProvokingVertexMode(value % 3));
        }
    }

    template <class AnyEncoder>
    void apply(AnyEncoder& encoder, Setting setting, const Model& model) {
        // One switch serves both encoders. Where the newer one has no such call, `if constexpr`
        // removes it, and the setting does nothing there. Most cases reduce the model's number to
        // the range of the setting, so any random number is valid.
        constexpr bool kClassic = std::is_same_v<AnyEncoder, Encoder>;
        const uint32_t value = model[setting];
        switch (setting) {
            case kPipeline: return encoder.setRenderPipelineState(pipelineOf(model).get());
            case kViewports: return encoder.setViewports(viewportsOf(model));
            case kScissors: return encoder.setScissorRects(scissorsOf(model));
            case kCullMode: return encoder.setCullMode(NYQCullMode(value % 3));
            case kWinding: return encoder.setFrontFacingWinding(NYQWinding(value % 2));
            case kDepthClipMode: return encoder.setDepthClipMode(NYQDepthClipMode(value % 2));
            case kFillMode: return encoder.setTriangleFillMode(NYQTriangleFillMode(value % 3));
            case kLineWidth: return encoder.setLineWidth(static_cast<float>(1 + value % 3));
            case kDepthStencil: return encoder.setDepthStencilState(depthStencilOf(model).get());
            // The two references are cut at different bounds, so from 100 upwards they usually
            // differ, and swapped faces would show.
            case kStencilReference: return encoder.setStencilFrontReferenceValue(value % 256, value % 100);
            case kDepthBias: return setDepthBias(encoder, value);
            case kVisibility:
                // The remainder is the mode, and the quotient picks one of twenty places, eight
                // bytes apart.
                return encoder.setVisibilityResultMode(NYQVisibilityResultMode(value % 3), value / 3 % 20 * 8);
            case kBlendColor: return encoder.setBlendColor(static_cast<float>(value % 3), 0, 0, 1);
            case kViews: return setViews(encoder, value);
            case kObjectMemory: return encoder.setObjectThreadgroupMemoryLength(16 * (value % 4), 1);
            case kThreadgroupOffset: return encoder.setThreadgroupMemoryLength(16, 16 * (value % 50), 2);
            case kDeclaration:
                if constexpr (kClassic) {
                    encoder.useResource(declaredTexture(model), NYQResourceUsageWrite, NYQRenderStageFragment);
                }
                return;
            // The buffer, its offset and the stride go in one call, so a change to either setting
            // has to send all three from the model.
            case kFactors:
            case kFactorOffset:
                if constexpr (kClassic) {
                    encoder.setTessellationFactorBuffer(factors[model[kFactors] % 3].get(), factorOffsetOf(model),
                                                        factorStrideOf(model));
                }
                return;
            case kFactorScale:
                if constexpr (kClassic) {
                    encoder.setTessellationFactorScale(static_cast<float>(1 + value % 3));
                }
                return;
            case kPointSize:
            case kAlphaReference:
            case kViewportTransform:
            case kProvokingVertex:
                if constexpr (kClassic) {
                    applyForOtherInterface(encoder, setting, value);
                }
                return;
            default:
                // The inverse of settingOf(): the quotient is the stage and the remainder is the
                // slot. Settings from kFirstBinding on must therefore have no case above.
                const uint32_t binding = setting - kFirstBinding;
                return bind(encoder, model, RenderStage(binding / kStageBindings), binding % kStageBindings);
        }
    }

    /// Where a draw finds its indices, or its counts, or both.
    struct Source {
        NYQBuffer& buffer;
        uint64_t offset;

        // The newer interface takes addresses, and the classic one takes the buffer and the
        // offset. Both are derived from the same source, so the expected values hold for either.
        GpuAddress address() const { return buffer.gpuAddress() + offset; }
        // All that is left of the buffer behind the offset, since the newer calls want the extent
        // of the indices as well.
        uint64_t length() const { return buffer.length() - offset; }
    };
    Source sourceOf(const Step& step) const {
        // 16-bit indices may begin at any even byte, and 66 is not a multiple of four. The other
        // kinds read 32-bit words and get 64.
        const uint64_t offset = step.work == kIndexed ? 66 : 64;
        // Every fourth source lies beyond 4 GiB in one buffer, where an offset no longer fits into
        // 32 bits. Of the others, odd ones use the offset and even ones start at 0: for an indexed
        // draw, source 1 begins at byte 66 and source 2 at byte 0.
        return step.source % 4 == 3 ? Source{*vast, 4 * GiB + offset}
                                    : Source{*sources[step.source], step.source % 2 * offset};
    }

    static void drawIndexed(Encoder& encoder, NYQPrimitiveType type, const Source& indices) {
        // The last two numbers are the base vertex, 1, and the base instance, 3. promisedRecord()
        // expects exactly these for kIndexed, so they must change together, here and in the
        // overload for the newer encoder.
        encoder.drawIndexedPrimitives(type, 6, NYQIndexType::UInt16, indices.buffer, indices.offset, 2, 1, 3);
    }
    static void drawIndexed(NewerEncoder& encoder, NYQPrimitiveType type, const Source& indices) {
        encoder.drawIndexedPrimitives(type, 6, NYQIndexType::UInt16, indices.address(), indices.length(), 2, 1, 3);
    }
    static void drawIndirect(Encoder& encoder, NYQPrimitiveType type, const Source& counts) {
        encoder.drawPrimitives(type, counts.buffer, counts.offset);
    }
    static void drawIndirect(NewerEncoder& encoder, NYQPrimitiveType type, const Source& counts) {
        encoder.drawPrimitives(type, counts.address());
    }
    static void drawIndexedIndirect(Encoder& encoder, NYQPrimitiveType type, const Source& both) {
        // Indices and counts come from the same place. The one source is thus used in two ways by
        // a single draw.
        encoder.drawIndexedPrimitives(type, NYQIndexType::UInt32, both.buffer, both.offset, both.buffer, both.offset);
    }
    static void drawIndexedIndirect(NewerEncoder& encoder, NYQPrimitiveType type, const Source& both) {
        encoder.drawIndexedPrimitives(type, NYQIndexType::UInt32, both.address(), both.length(), both.address());
    }
    static void drawMeshesIndirect(Encoder& encoder, const Source& counts, NYQSize objects, NYQSize meshes) {
        encoder.drawMeshThreadgroupsWithIndirectBuffer(counts.buffer, counts.offset, objects, meshes);
    }
    static void drawMeshesIndirect(NewerEncoder& encoder, const Source& counts, NYQSize objects, NYQSize meshes) {
        encoder.drawMeshThreadgroupsWithIndirectBuffer(counts.address(), objects, meshes);
    }
    // The classic call takes the threadgroup sizes that the programs declare. The newer one has to
    // be told them, and gives none for objects where the pipeline has no object function.
    // promisedRecord() expects the same {4, 2, 1}.
    static void drawDeclaredMeshes(Encoder& encoder, const Step&) { encoder.drawMeshThreadgroups({3, 1, 1}); }
    static void drawDeclaredMeshes(NewerEncoder& encoder, const Step& step) {
        encoder.drawMeshThreadgroups({3, 1, 1}, step.pipeline() == kMeshesAlone ? NYQSize{0, 0, 0} : NYQSize{4, 2, 1},
                                     {32, 1, 1});
    }
    static void execute(Encoder& encoder, NYQIndirectCommandBuffer& commands, const Source& range) {
        encoder.executeCommandsInBuffer(commands, range.buffer, range.offset);
    }
    static void execute(NewerEncoder& encoder, NYQIndirectCommandBuffer& commands, const Source& range) {
        encoder.executeCommandsInBuffer(commands, range.address());
    }

    template <class AnyEncoder>
    void drawVertices(AnyEncoder& encoder, const Step& step) {
        const auto type = NYQPrimitiveType(step.variation % 5);
        switch (step.work) {
            // The start vertex is the step's variation and the base instance is 5.
            // promisedRecord() repeats both.
            case kDirect: return encoder.drawPrimitives(type, step.variation, 6, 2, 5);
            case kIndexed: return drawIndexed(encoder, type, sourceOf(step));
            case kIndirect: return drawIndirect(encoder, type, sourceOf(step));
            default: return drawIndexedIndirect(encoder, type, sourceOf(step));
        }
    }
    template <class AnyEncoder>
    void drawMeshes(AnyEncoder& encoder, const Step& step) {
        // Mesh draws reuse the names of the vertex work: kIndexed counts threads instead of
        // threadgroups, and the last case takes the sizes that the programs declare. The two sizes
        // computed here are computed again in promisedRecord().
        const NYQSize objects{1 + step.variation % 3, 1, 1}, meshes{8 + 8 * (step.variation % 2), 1, 1};
        switch (step.work) {
            case kDirect: return encoder.drawMeshThreadgroups({2, 3, 1}, objects, meshes);
            case kIndexed: return encoder.drawMeshThreads({100, 2, 1}, objects, meshes);
            case kIndirect: return drawMeshesIndirect(encoder, sourceOf(step), objects, meshes);
            default: return drawDeclaredMeshes(encoder, step);
        }
    }
    void drawPatches(Encoder& encoder, const Step& step) {
        const Source source = sourceOf(step);
        NYQBuffer* indices = patchIndicesOf(step);
        // Three or four control points. VertexDrawValue promises the same number to the program.
        const uint32_t points = 3 + step.variation % 2;
        switch (step.work) {
            case kDirect: return encoder.drawPatches(points, 1, 2, indices, 8, 3, 4);
            case kIndexed: return encoder.drawIndexedPatches(points, 1, 2, indices, 8, &source.buffer, 16, 3, 4);
            case kIndirect: return encoder.drawPatches(points, indices, 8, source.buffer, source.offset);
            default:
                // The indices come from buffer 9 at byte 16, its fifth word. That is why
                // promisedRecord() expects 9 << 8 | 4 as the first control point index of this
                // form.
                return encoder.drawIndexedPatches(points, indices, 8, buffers[9].get(), 16, source.buffer,
                                                  source.offset);
        }
    }
    template <class AnyEncoder>
    void dispatchTiles(AnyEncoder& encoder, const Step& step) {
        // For odd variations the threads cover half of the tile's width. The shift binds less
        // tightly than the remainder, so it moves by 0 or 1. TileThreadsX promises the same width.
        const NYQSize threads{encoder.tileWidth() >> step.variation % 2, encoder.tileHeight(), 1};
        switch (step.work) {
            case kDirect: return encoder.dispatchThreadsPerTile(threads);
            case kIndexed:
                // Only this form names a layer; the others cover all layers, which findingsAt()
                // checks through the instance count.
                return encoder.dispatchThreadsPerTile(threads, dispatchedRegion(step), dispatchedLayer(step));
            default: return encoder.dispatchThreadsPerTile(threads, dispatchedRegion(step));
        }
    }
    static NYQRegion dispatchedRegion(const Step& step) {
        return step.work == kDirect    ? NYQRegion{{}, {kWidth, kHeight}}
               : step.work == kIndexed ? NYQRegion{{40, 3}, {30, 40}}
                                       : NYQRegion{{5, 33}, {200, 10}};  // Beyond the edge.
    }
    /// The layer that the indexed form of the call names. The other forms name none.
    uint32_t dispatchedLayer(const Step& step) const { return step.variation % layers; }

    /// The one that a setting is for, if it is not for all.
    static std::optional<RenderStage> stageOf(Setting setting) {
        // Decides which settings play() holds back until a stage appears. Object memory belongs to
        // the object stage although it is no binding; the remaining settings apply to all
        // pipelines and are sent with the first step.
        return setting >= kFirstBinding   ? std::optional(RenderStage((setting - kFirstBinding) / kStageBindings))
               : setting == kObjectMemory ? std::optional(RenderStage::Object)
                                          : std::nullopt;
    }

    /// The first step of an encoder sets everything, but for the stages that it lacks: their settings come with the
    /// first step that has them. `told` are the stages that have theirs.
    template <class AnyEncoder>
    void play(AnyEncoder& encoder, const Step& step, uint32_t& told, bool inOrder = false) {
        // On the first step the list of changes is dropped, because the loop below adds everything
        // that is needed.
        std::vector<Setting> changes = told ? step.changes : std::vector<Setting>();
        uint32_t due = 0;
        for (const auto& [stage, program] : programs()[step.pipeline()]) {
            // The stages of this pipeline whose settings this encoder has not had yet.
            due |= narrow<uint32_t>(bit(stage)) & ~told;
        }
        for (uint32_t setting = 0; due && setting < kSettings; ++setting) {
            const std::optional<RenderStage> stage = stageOf(Setting{setting});
            // Say vertex and fragment stages are told, and a pipeline with object, mesh and
            // fragment stages comes next. Then the bindings of objects and meshes and the object
            // memory are added, and nothing else. A setting may now stand in the list twice, which
            // does no harm, since its value comes from the model each time.
            if (stage ? testBit(due, *stage) : !told) {
                changes.push_back(Setting{setting});
            }
        }
        if (due && !inOrder) {
            // The order in which state is set must not matter to the draw. The generator is seeded
            // from the seed and the variation, so a step has the same order in every run.
            std::ranges::shuffle(changes, std::mt19937(GetParam() + step.variation));
        }
        told |= due;
        for (const Setting setting : changes) {
            // The model already holds the values for the whole step, not just for this setting.
            // Calls that send several settings at once, such as a range of buffers, thus send
            // their final values from the start.
            apply(encoder, setting, step.model);
        }

        // Indirect work is tested first, because its steps have pipelines of any kind and would
        // otherwise be taken for plain draws. Patches come last: with the newer encoder such a
        // step sets its state but draws nothing, and check() leaves it out.
        if (step.work == kRangeInBuffer) {
            execute(encoder, commandsFor(step), sourceOf(step));
        } else if (step.work >= kInheriting) {
            encoder.executeCommandsInBuffer(commandsFor(step), NYQRange{0, 1});
        } else if (step.drawsVertices()) {
            drawVertices(encoder, step);
        } else if (step.drawsMeshes()) {
            drawMeshes(encoder, step);
        } else if (step.pipeline() == kTiles) {
            dispatchTiles(encoder, step);
        } else if constexpr (std::is_same_v<AnyEncoder, Encoder>) {  // The newer interface has no patches.
            drawPatches(encoder, step);
        }
        // Looked at after each step, when the pools stand where the draw has left them.
        expectReserved(encoder);
    }
    template <class AnyEncoder>
    void playAll(AnyEncoder& encoder, Run run) {
        // Each encoder starts knowing nothing, so the count of told stages starts anew with each
        // call. A test that splits within one encoder has to keep its own count instead.
        uint32_t told = 0;
        for (const Step& step : run) {
            play(encoder, step, told);
        }
    }

    /// What a draw writes without having reserved it lies behind the end of a buffer sooner or later.
    static void expectReserved(auto& encoder) {
        using enum eZQVDataBufferPools;
        const DataBufferAllocator& pools = contextOf(encoder).pools;
        for (uint32_t index = 0; index < kLogicalPoolCount; ++index) {
            // For the next entry of these, it is enough that it fits.
            const bool mayOnlyFit =
                std::ranges::count(std::array{DrawStream, DepthBias, Scissor, TableIndices, Visibility, TileDispatch},
                                   Pool(index)) != 0;
            const DataBuffer& buffer = pools[Pool(index)];
            // The cursor shows how far a pool has been written. For most pools it must stay within
            // what was reserved before the write, even when the buffer would have had room for
            // more.
            EXPECT_LE(buffer.cursor, mayOnlyFit ? buffer.limit : buffer.reservedEnd) << "pool " << index;
        }
    }

    /// The steps, cut into pieces of random length.
    std::vector<Run> runs() const {
        // The generator starts anew, so every call gives the same cuts for a seed.
        std::mt19937 random(GetParam());
        std::vector<Run> pieces;
        for (Run left = steps; !left.empty(); left = left.subspan(pieces.back().size())) {
            // Pieces have between 1 and 40 steps, with short ones more likely, and the last takes
            // what is left. They are views into `steps`, not copies: describe(), check() and the
            // test of suspended passes compare addresses within that list.
            pieces.push_back(left.first(std::min<size_t>(1 + random() % (1 + random() % 40), left.size())));
        }
        return pieces;
    }
    Commands encodePass(sys::FunctionRef<void(Encoder&)> body) {
        // Set again for each pass, so that the steps alone and the whole sequence are encoded
        // under the same options.
        commandBuffer->setProtectionOptions(protectionOptions);
        return encode(pass, body);
    }
    Commands inOneEncoder() {
        return encodePass([&](Encoder& encoder) { playAll(encoder, steps); });
    }

    // Clipping

    uint32_t layerCount() const { return map ? static_cast<uint32_t>(map->layerCount()) : 1; }

    /// An empty one is all zeros.
    static ClipRect intersectionOf(const ClipRect& one, const ClipRect& other) {
        const ClipRect rect{std::max(one.minX, other.minX), std::min(one.maxX, other.maxX),
                            std::max(one.minY, other.minY), std::min(one.maxY, other.maxY)};
        // {0, 32, 0, 32} and {40, 60, 0, 32} would give an interval from 40 to 32. Turning each
        // such result into zeros lets two empty clips compare as equal, wherever their edges were.
        return rect.minX < rect.maxX && rect.minY < rect.maxY ? rect : ClipRect{};
    }
    ClipRect toTarget(const ClipRect& screen, uint32_t layer) const {
        if (!map) {
            return screen;
        }
        // A pixel belongs to the rectangle if its centre does. An edge at 10.4 or 10.5 gives 10,
        // and one at 10.6 gives 11. The same rule serves both ends, so rectangles that touch on
        // the screen neither overlap nor leave a gap.
        const auto pixelOf = [](float coordinate) { return static_cast<uint32_t>(std::ceil(coordinate - 0.5f)); };
        const auto cornerOf = [&](uint32_t x, uint32_t y) {
            return map->physicalCoordinate({static_cast<float>(x), static_cast<float>(y)}, layer);
        };
        const auto [minX, minY] = cornerOf(screen.minX, screen.minY);
        const auto [maxX, maxY] = cornerOf(screen.maxX, screen.maxY);
        return {pixelOf(minX), pixelOf(maxX), pixelOf(minY), pixelOf(maxY)};
    }

    /// What a viewport's draws can reach.
    struct Clip {
        ClipRect pixels;
        DepthRange depth;
    };

    /// What the model allows. A scissor that is set alone serves all viewports, and depth is clamped to the viewport's.
    Clip clipOf(const Model& model, uint32_t entry) const {
        // The entries of one viewport stand together, one for each layer of the map. With two
        // layers, entry 5 is viewport 2 in layer 1.
        const uint32_t index = entry / layerCount();
        const NYQViewport viewport = viewportsOf(model)[index];
        const std::vector<NYQScissorRect> scissors = scissorsOf(model);
        DepthRange depth;
        if (NYQDepthClipMode(model[kDepthClipMode] % 2) == NYQDepthClipMode::Clamp) {
            depth = {static_cast<float>(viewport.znear), static_cast<float>(viewport.zfar)};
        }
        // With several scissors, a viewport that has none of its own reaches no pixel. The depth
        // range still counts, because the recorded entry has one too.
        if (index >= scissors.size() && scissors.size() != 1) {
            return {{}, depth};
        }
        const NYQScissorRect scissor = scissors[index < scissors.size() ? index : 0];
        // Sorting the edges undoes the mirroring, so a negative size is handled like any other.
        const auto [left, right] = std::minmax({viewport.originX, viewport.originX + viewport.width});
        const auto [top, bottom] = std::minmax({viewport.originY, viewport.originY + viewport.height});
        const auto pixel = [](double coordinate) { return static_cast<uint32_t>(coordinate); };
        // The left and top edges are cut down and the right and bottom ones rounded up, so a pixel
        // that the viewport covers in part is kept.
        const ClipRect screen = intersectionOf(
            {pixel(left), pixel(std::ceil(right)), pixel(top), pixel(std::ceil(bottom))},
            {pixel(scissor.x), pixel(scissor.x + scissor.width), pixel(scissor.y), pixel(scissor.y + scissor.height)});
        // The rate map works on coordinates of the screen, so it is applied before the cut to the
        // target. In the other order the edge of the target would be moved as well.
        return {intersectionOf(toTarget(screen, entry % layerCount()), kTarget), depth};
    }

    /// What a draw finds: the tiles that its token names, cut by its scissor if that is tested.
    static Clip clipOf(const KernelCommand& command, const RenderStep& draw, uint32_t entry) {
        // The words come in pairs behind a header: x of entry 0 is word 1 and y is word 2, x of
        // entry 1 is word 3, and so on.
        const Words& token = draw.state->recordWords(draw.state->kRasterToken);
        const auto pixelsOf = [](uint32_t word) {
            return std::pair(TileClipWords::kFirstTile.get(word) * TileClipWords::kTilePixels,
                             (TileClipWords::kLastTile.get(word) + 1) * TileClipWords::kTilePixels);
        };
        const auto [minX, maxX] = pixelsOf(token.at(1 + 2 * entry));
        const auto [minY, maxY] = pixelsOf(token.at(2 + 2 * entry));
        const ClipRect tiles = intersectionOf({minX, maxX, minY, maxY}, kTarget);
        // If the scissor test is off, the tiles alone bound the draw. Depth then has its initial
        // range, and the comparison with the model fails if the model wanted another one, so the
        // encoder may leave the test off only when the scissor adds nothing.
        if (!ISPControlWord::Scenable.get(draw.state->record<ISPMainRecord>().control)) {
            return {tiles, {}};
        }
        const auto& [x, y, depth] = scissorOf(command, draw, entry);
        using Bits = ScissorBits;
        // Tiles and scissor together give the pixels. Their split between the two may depend on
        // what came before, but their intersection must not.
        return {intersectionOf(tiles, {Bits::kMin.get(x), Bits::kMax.get(x), Bits::kMin.get(y), Bits::kMax.get(y)}),
                depth};
    }

    /// Does what the draws that patch rectangles do while the pass runs.
    void playRatePatches(const KernelCommand& command) const {
        // With a rate map, the driver records draws of points whose vertex program rewrites
        // viewports and scissors on the GPU. As nothing runs here, this does their work in the
        // recorded memory. It has to happen before clipOf() reads that memory.
        const auto& program = *core.slots.get<DriverRenderObjects>().rateMapPatchPipeline->vertex_variant();
        for (const RenderStep& draw : test::drawsOf(command)) {
            // Points alone are not enough to know such a draw, since a step may draw points too.
            // The program decides below.
            if (draw.words[0] != VDM::Draw::make(VDM::Primitive::Point, 0).header) {
                continue;
            }
            const test::StateLoadTrace registers = registersAt(command, draw.state->vertexProgram());
            // The subtraction is unsigned: an address before the program wraps around to a huge
            // number, so one comparison checks both ends.
            if (registers.shaderAddress.value_or(0) - program.program_address() >= program.code().size()) {
                continue;
            }
            // Each vertex stands for one patch record in an array behind the first pointer.
            for (uint32_t index = 0; index < draw.as<VDM::Draw>().vertexCount; ++index) {
                const auto patch = command.read<VRRPatchRecord>(registers.pointer(0) + index * sizeof(VRRPatchRecord));
                const auto& [minX, minY, maxX, maxY, entry] = patch.rectangle;
                // The entry's remainder is its layer, as in clipOf().
                const ClipRect rect = toTarget({minX, maxX, minY, maxY}, entry % patch.layerCount);
                if (patch.kind == VRRPatchRecord::Kind::Scissor) {
                    // Only the rectangle moves. The depth range is read from the old entry and
                    // written back with it.
                    storeUnaligned(command.memory(patch.target, sizeof(ScissorBits)).data(),
                                   ScissorBits::make(rect, command.read<ScissorBits>(patch.target).depth));
                } else if (patch.kind == VRRPatchRecord::Kind::Viewport) {
                    // The target of a viewport is given with the bias of a program address, which
                    // has to come off before the memory is found.
                    storeUnaligned(command.memory(patch.target - VDM::kProgramAddressBias, sizeof(uint64_t)).data(),
                                   TileClipWords::make(rect));
                }
            }
        }
    }

    // Reading back

    // What the interface promises programs of the driver's values. Nothing stands for what is not promised.

    static Words floats(std::initializer_list<float> values) {
        Words words;
        for (const float value : values) {
            // Floats are compared by their bits, so that they fit among the other words.
            words.push_back(std::bit_cast<uint32_t>(value));
        }
        return words;
    }
    // Reads `count` words from word `first` of the step's source. The length given covers the
    // words before them too: word 3 alone needs 16 bytes.
    Words sourceWords(const Step& step, uint32_t first, uint32_t count) const {
        const Source source = sourceOf(step);
        const auto* words = static_cast<const std::byte*>(source.buffer.contents()) + source.offset;
        return test::readArrayAt<uint32_t>({reinterpret_cast<const uint8_t*>(words), 4 * (first + count)}, 4 * first,
                                           count);
    }
    NYQBuffer* patchIndicesOf(const Step& step) const {
        // Null for even variations, so half of the patch draws have no patch indices. Variation 7
        // takes buffer 2; with the 8 bytes of offset that drawPatches() passes, a program finds 2
        // << 8 | 2, or 514.
        return step.variation % 2 ? buffers[step.variation % 5].get() : nullptr;
    }
    static bool isIndirect(const Step& step) { return step.work == kIndirect || step.work == kIndexedIndirect; }

    /// Unless a rate map moves the region.
    std::optional<Words> tilesIn(uint64_t start, uint64_t length, uint64_t tile, uint64_t target) const {
        // The region is cut at the target and counted in tiles that it touches. From 3, a length
        // of 40 ends at 43; with tiles of 32 that is 2 - 0, or two tiles, if the target reaches
        // that far.
        const uint64_t end = std::min(start + length, target);
        return map ? std::nullopt : std::optional(Words{narrow<uint32_t>((end + tile - 1) / tile - start / tile)});
    }

    // Computes from the model what a program should find in a constant. No value means that
    // nothing is promised here; findProgram() still records the words, so check() can compare them
    // with those of the step alone.
    std::optional<Words> promisedConstant(const Step& step, const std::array<uint32_t, 3>& constant,
                                          RenderStage stage) const {
        const Model& model = step.model;
        const auto [kind, slot, words] = constant;
        const NYQRegion region = dispatchedRegion(step);
        switch (ConstantKind(kind)) {
            using enum ConstantKind;
            case AmplificationCount: return Words{viewsOf(model)};
            case ViewMask: {
                // Without a mask the views are the lowest bits: 1 for one view and 0b11 for two.
                // As a mask the value is passed on as setViews() gave it.
                const bool asMask = model[kViews] / 2 % 4 == 3;
                return viewsOf(model) == 1 ? Words{asMask ? 0b10u : 1u} : Words{asMask ? 0b1001u : 0b11u};
            }
            case BlendColor: return floats({static_cast<float>(model[kBlendColor] % 3), 0, 0, 1});
            case AlphaTestReference:
                // Where the seed leaves out the settings of the other interface, nothing has been
                // set, and zero is expected. The same holds for the provoking vertex below.
                return floats({servesOtherInterface ? static_cast<float>(model[kAlphaReference] % 3) : 0});
            case LastVertexProvokes:
                return Words{servesOtherInterface &&
                             NYQProvokingVertexMode(model[kProvokingVertex] % 3) == NYQProvokingVertexMode::Last};
            case SampleCoverage: {
                Words coverage = floats({step.pipeline() == kHalfCovered ? 0.5f : 1.0f});
                coverage.push_back(step.pipeline() <= kHalfCovered && step.twist() == kOtherSettings ? 5 : UINT32_MAX);
                return coverage;
            }
            case LocalMemoryBytes: return Words{stage == RenderStage::Object ? 16 * (model[kObjectMemory] % 4) : 0};
            case ThreadgroupBufferOffset:
                // The topmost bit is set in every case. The rest is the offset from the model,
                // which object programs do not get, so for them it is zero.
                return Words{1u << 31 | (stage == RenderStage::Object ? 0 : 16 * (model[kThreadgroupOffset] % 50))};
            case SamplePositions: return floats({0.25f, 0.75f});
            case IsLayered: return Words{layers > 1};
            case TileThreadsX: return Words{narrow<uint32_t>(tileSize.width >> step.variation % 2)};
            case TileThreadsY: return Words{narrow<uint32_t>(tileSize.height)};
            case TilesX: return tilesIn(region.origin.x, region.size.width, tileSize.width, kWidth);
            case TilesY: return tilesIn(region.origin.y, region.size.height, tileSize.height, kHeight);
            case VertexDrawValue: {
                // Slots 3 to 6, in this order: whether there are patch indices, the factor stride
                // in units of eight bytes, the control points, and the base instance of a direct
                // draw, which is zero for an indirect one.
                const Words values{patchIndicesOf(step) != nullptr, factorStrideOf(model) / 8, 3 + step.variation % 2,
                                   isIndirect(step) ? 0u : 4u};
                return Words{values.at(slot - 3)};
            }
            case TextureExtent: {
                // A null texture promises nothing, so a program's words for it are only compared
                // with those of the step alone.
                const NYQTexture* texture = textureOf(model, stage);
                return texture ? std::optional(Words{narrow<uint32_t>(texture->width()), 512, 1, 1}) : std::nullopt;
            }
            case SamplerWord: {
                const NYQSamplerState* sampler = samplerOf(model, stage);
                return sampler ? std::optional(Words{static_cast<uint32_t>(sampler->gpuResourceID())}) : std::nullopt;
            }
            default: return std::nullopt;
        }
    }

    /// Ascending, unless depth is clipped.
    Words depthRangesOf(const Model& model) const {
        const std::vector<NYQViewport> viewports = viewportsOf(model);
        // The first word counts the entries, and two words follow for each. Two viewports with a
        // map of two layers give four entries and nine words, the number that wordsBehind()
        // returns for fragment programs.
        Words words{narrow<uint32_t>(viewports.size()) * layerCount()};
        for (uint32_t entry = 0; entry < words[0]; ++entry) {
            const NYQViewport& viewport = viewports[entry / layerCount()];
            const auto [least, most] = std::minmax(viewport.znear, viewport.zfar);
            // When depth is not clamped, both words are all ones instead of a range.
            const Words range = model[kDepthClipMode] % 2
                                    ? floats({static_cast<float>(least), static_cast<float>(most)})
                                    : Words(2, UINT32_MAX);
            words.insert(words.end(), range.begin(), range.end());
        }
        return words;
    }

    /// Stages number their records alike.
    std::optional<Words> promisedRecord(const Step& step, RenderStage stage, RenderSlot slot) const {
        // The fragment stage is answered before the switch. Its slot could otherwise be taken for
        // a vertex or mesh record with the same number.
        if (stage == RenderStage::Fragment) {
            return depthRangesOf(step.model);
        }
        const bool isOfPatches = step.pipeline() == kPatches;
        const uint32_t objects = 1 + step.variation % 3, meshes = 8 + 8 * (step.variation % 2);
        if (isOfPatches && slot == kRenderSlotTessellationFactors) {  // Mesh pipelines have their grid there.
            const auto* words = static_cast<const uint32_t*>(factors[step.model[kFactors] % 3]->contents());
            // Read through the memory, so the shared place of the first two buffers is accounted
            // for. Buffer 2 with an offset of 16 bytes gives word 4, which holds 36.
            return Words{words[factorOffsetOf(step.model) / sizeof(uint32_t)]};
        }
        switch (slot) {
            case kRenderSlotBaseVertex:
                // A direct draw has its start vertex here and an indexed draw its base vertex. In
                // indirect arguments these are word 2 and word 3, since indexed arguments have one
                // field more.
                return step.work == kDirect    ? Words{step.variation}
                       : step.work == kIndexed ? Words{1}
                                               : sourceWords(step, step.work == kIndirect ? 2 : 3, 1);
            case kRenderSlotBaseInstance:
                // For patches both indirect forms have the base instance in word 3. The constants
                // 4, 5 and 3 are those that the draw calls above pass.
                return isIndirect(step) ? sourceWords(step, step.work == kIndirect || isOfPatches ? 3 : 4, 1)
                                        : Words{isOfPatches            ? 4u
                                                : step.work == kDirect ? 5u
                                                                       : 3u};
            case kRenderSlotBaseInstanceValue:
                // This slot holds the number itself instead of a pointer. Indirect draws know it
                // only on the GPU, so for them it is expected to be empty.
                return isIndirect(step) ? Words() : Words{step.work == kDirect ? 5u : 3u};
            case kRenderSlotPatchIndices:
                return patchIndicesOf(step) ? std::optional(Words{(step.variation % 5) << 8 | 2}) : std::nullopt;
            case kRenderSlotControlPointIndices:
                return step.work == kIndexedIndirect ? Words{9 << 8 | 4}
                       : step.work == kIndexed
                           ? Words{static_cast<const uint32_t*>(sourceOf(step).buffer.contents())[4]}
                           : Words();
            case kRenderSlotMeshGrid:
                // Threads become threadgroups only where no object program does the division: with
                // meshes of 8 threads, 100 / 8 gives 12, and with 16 it gives 6. With an object
                // function the threads are passed on as they are.
                return step.work == kDirect     ? Words{2, 3, 1}
                       : step.work == kIndexed  ? Words{step.pipeline() == kMeshesAlone ? 100 / meshes : 100, 2, 1}
                       : step.work == kIndirect ? sourceWords(step, 0, 3)
                                                : Words{3, 1, 1};
            case kRenderSlotMeshGridScale:
                return step.work == kIndexed           ? Words{1, 1, 1}
                       : step.work == kIndexedIndirect ? Words{4, 2, 1}
                                                       : Words{objects, 1, 1};
            case kRenderSlotViewMappings: {
                Words mappings = step.model[kViews] / 2 % 4 == 1 ? Words{1, 2, 3, 4} : Words(4);
                // A single view has just its own pair, so {1, 2, 3, 4} is cut to {1, 2}.
                mappings.resize(2 * viewsOf(step.model));
                return mappings;
            }
            default: return std::nullopt;
        }
    }

    /// Programs that know a texture or sampler by its number find it in a table of the device's.
    void findInTable(const KernelCommand& command, GpuAddress table, RenderSlot slot, const Step& step,
                     RenderStage stage) {
        const NYQTexture* texture = textureOf(step.model, stage);
        const NYQSamplerState* sampler = samplerOf(step.model, stage);
        if (slot == kRenderSlotTextureReadDescriptors && texture) {
            // The number of the texture is its index in the table. The whole entry is compared, so
            // a stale one for a texture of equal size would be noticed.
            EXPECT_EQ(command.read<TextureWords>(table + texture->gpuResourceID() * sizeof(TextureWords)),
                      ZQVQ7TFamilyTexture::implOf(*texture).readDescriptor);
        } else if (slot == kRenderSlotSamplerHeap && sampler) {
            using Entry = std::array<uint64_t, 4>;
            const auto index = static_cast<uint32_t>(sampler->gpuResourceID());
            EXPECT_EQ(command.read<Entry>(table + index * sizeof(Entry)), core.samplerHeap.read<Entry>(index));
        }
    }

    /// How many words a program reads behind one of the driver's buffers.
    uint32_t wordsBehind(RenderStage stage, RenderSlot slot, const Step& step) const {
        // These lengths bound what findProgram() reads from the recorded memory and must match the
        // lengths that promisedRecord() returns. A difference fails the comparison even if the
        // first words agree.
        if (slot == kRenderSlotViewMappings) {
            return 2 * viewsOf(step.model);
        }
        if (stage == RenderStage::Object) {
            return 3;
        }
        return stage == RenderStage::Fragment
                   ? 1 + 2 * static_cast<uint32_t>(viewportsOf(step.model).size()) * layerCount()
                   : 1;
    }

    static void findTexture(const KernelCommand& command, const NYQTexture& texture, RenderStage stage, bool written,
                            bool classic) {
        const TextureResidency& residency = *TextureResidency::of(texture);
        // Writes to a compressed texture have to be announced in the record of the side that runs
        // the program: the fragment side for some stages, the tiling side for the others.
        if (written && residency.isCompressed) {
            const auto& [tiling, render] = recordOf(command);
            EXPECT_TRUE(isFragmentSide(stage) ? render.common.writesTextures : tiling.writesTextures);
        }
        // The newer interface leaves residency to the residency sets, so there is no use for each
        // command to look for.
        if (!classic) {
            return;
        }
        const uint32_t read = isFragmentSide(stage) ? kUsageFragmentRead : kUsageRead;
        // The bit for writing stands just above the one for reading, so three times the read bit
        // has both.
        const uint32_t usage = written ? 3 * read : read;
        EXPECT_EQ(command.usageOf(texture).value_or(0) & usage, usage);
        // A sparse texture depends on further resources, and the command has to list these for
        // reading as well, even if the texture is written.
        for (const TravikNyxelResource* ofSparseHeap : residency.auxiliaryResources) {
            EXPECT_TRUE(command.usageOf(*ofSparseHeap).value_or(0) & read);
        }
    }

    /// The model itself says which programs run, and how what they read is listed.
    Findings findProgram(const KernelCommand& command, const Step& step, RenderStage stage, GpuAddress address,
                         bool classic) {
        // Follows the pointers in the program's registers, as the hardware would, and holds what
        // is there against the model. Bindings come first, then the driver's records, then
        // constants, and the register count carries on from one group to the next. The result
        // holds the records and constants for the later comparison with the step alone.
        const Program& program = programs()[step.pipeline()].at(stage);
        const ProgramVariant& variant = *ZQVQ7TFamilyRenderPipeline::implOf(*pipelineOf(step.model)).variant(stage);
        const test::StateLoadTrace registers = registersAt(command, address);
        // The program that was loaded must lie within the code of the variant that the model
        // names. An address before it wraps around and fails as well.
        EXPECT_LT(registers.shaderAddress.value_or(0) - variant.program_address(), variant.code().size());
        EXPECT_TRUE(command.canReach(variant.program_address()));
        // A pointer takes two registers, so slot n is read from register 2n. Slots from
        // firstRecord() on belong to the driver.
        for (uint32_t slot = 0; slot < program.firstRecord(); ++slot) {
            const Binding binding = bindingOf(step.model, stage, slot);
            EXPECT_EQ(command.read<uint32_t>(registers.pointer(2 * slot)), *binding.word());
            // One for reading, three for reading and writing, moved up by two bits on the fragment
            // side. A buffer that a fragment program writes needs 12. Only slot 1 is written.
            const uint32_t usage = (slot == 1 && program.writes ? 3 : 1) << (isFragmentSide(stage) ? 2 : 0);
            if (classic && !binding.asBytes) {
                EXPECT_EQ(command.usageOf(*binding.buffer).value_or(0) & usage, usage);
            }
        }
        if (const NYQTexture* texture = textureOf(step.model, stage); texture && program.samples) {
            findTexture(command, *texture, stage, program.writes, classic);
        }
        if (program.samples) {
            const bool takesBorderColor =
                step.twist() != kPlain && stage != RenderStage::Object && stage != RenderStage::Tile;
            EXPECT_TRUE(test::findsSampler(command, registers, samplerOf(step.model, stage), takesBorderColor));
        }

        Findings found;
        const std::string name = "stage " + std::to_string(toUnderlying(stage));
        uint32_t word = 2 * program.firstRecord();
        for (const RenderSlot slot : program.records) {
            // The count moves on before the slot is looked at, so a table that is skipped below
            // still uses up its two registers.
            const GpuAddress record = registers.pointer(std::exchange(word, word + 2));
            if (slot == kRenderSlotTextureReadDescriptors || slot == kRenderSlotSamplerHeap) {
                findInTable(command, record, slot, step, stage);
                continue;
            }
            // A null pointer counts as no words. The base instance is not behind a pointer but is
            // the value of the registers, of which the lower half is taken.
            const Words words =
                record == 0 ? Words()
                : slot == kRenderSlotBaseInstanceValue
                    ? Words{static_cast<uint32_t>(record)}
                    : test::readArrayAt<uint32_t>(command.memoryFrom(record), 0, wordsBehind(stage, slot, step));
            // If nothing is promised, the words are compared with themselves, which passes. They
            // are still kept for check().
            EXPECT_EQ(words, promisedRecord(step, stage, slot).value_or(words)) << slot;
            found[name + ", slot " + std::to_string(slot)] = words;
        }
        // Skipping these two registers keeps the constants that follow in step.
        word += program.writes ? 2 : 0;  // The written buffer stands there once more.
        for (const auto& constant : program.constants) {
            Words words;
            // The third number of a constant is its length in registers. Constants follow each
            // other without gaps, so a wrong length would shift all those after it.
            for (const uint32_t last = word + constant[2]; word < last; ++word) {
                words.push_back(registers.word(word));
            }
            EXPECT_EQ(words, promisedConstant(step, constant, stage).value_or(words)) << constant[0];
            found[name + ", constant " + std::to_string(constant[0]) + "." + std::to_string(constant[1])] = words;
        }
        return found;
    }

    void findPrograms(Findings& found, const KernelCommand& command, const Step& step,
                      const test::RenderStreamState& state, bool classic) {
        for (const auto& [stage, program] : programs()[step.pipeline()]) {
            // A tile program is found in the fragment program's place. Names in the findings begin
            // with the stage, so merging the stages loses nothing.
            const GpuAddress address = stage == RenderStage::Vertex   ? state.vertexProgram()
                                       : stage == RenderStage::Object ? state.objectProgram()
                                       : stage == RenderStage::Mesh   ? state.meshProgram()
                                                                      : state.fragmentProgram();
            found.merge(findProgram(command, step, stage, address, classic));
        }
    }

    // Describes the command as a whole and not one draw, so its values cover all steps that share
    // the command. Sizes of pools are counted in pages of 16 KiB.
    static Words provisionsOf(const KernelCommand& command) {
        const auto [tiling, render] = recordOf(command);
        const auto& common = render.common;
        const auto pagesOf = [](uint64_t bytes) { return static_cast<uint32_t>(bytes / (16 * KiB)); };
        return {tiling.firstProgramFlag,
                tiling.secondProgramFlag,
                tiling.writesTextures,
                tiling.usesObjectPayload,
                pagesOf(tiling.spill.minimumPoolBytes),
                pagesOf(tiling.spill.idealPoolBytes),
                common.firstProgramFlag,
                common.writesTextures,
                common.memoryFlag,
                common.fragmentFlag,
                toUnderlying(common.fragmentFeature),
                common.samplerCount,
                pagesOf(common.spill.minimumPoolBytes),
                pagesOf(common.spill.idealPoolBytes),
                (common.passFlags & PassFlagsWord::kHasFeedback) != 0};
    }

    static bool readsSource(const Step& step) {
        // Tells which steps have the GPU read their source directly. For meshes that is the plain
        // indirect form alone, since the indexed forms of a mesh draw have other meanings.
        const bool isIndirect = step.work == kIndirect || step.work == kIndexedIndirect;
        return step.drawsVertices()          ? isIndirect || step.work == kIndexed
               : step.pipeline() == kPatches ? isIndirect
                                             : step.drawsMeshes() && step.work == kIndirect;
    }

    Findings findingsAt(const KernelCommand& command, const Step& step, const RenderStep& draw, bool classic) {
        const test::RenderStreamState& state = *draw.state;
        // Checks what the command must provide for the draw, then gathers the state in named lists
        // of words. Whatever depends on where the encoder happened to put something is replaced by
        // what is found there, because places differ between a pass and a step alone.
        EXPECT_TRUE(command.canReach(recordOf(command).render.common.samplerHeap));
        if (const NYQTexture* texture = declaredTexture(step.model); texture && classic) {
            EXPECT_EQ(command.usageOf(*texture).value_or(0) & kUsageFragmentReadWrite, kUsageFragmentReadWrite);
        }
        if (readsSource(step)) {
            EXPECT_TRUE(command.canReach(sourceOf(step).address()));
            // Without an object function, only a program reads the counts.
            if (classic && isIndirect(step) && step.pipeline() != kMeshesAlone) {
                EXPECT_EQ(command.usageOf(sourceOf(step).buffer).value_or(0) & kUsageIndirectArguments,
                          kUsageIndirectArguments);
            }
        }
        // A tile dispatch is recorded as a draw that covers the tiles, with state of its own. The
        // viewports, depth and varyings of the model do not apply to it, so it returns early.
        if (step.pipeline() == kTiles && step.work < kInheriting) {
            // Registers of the program that covers the tiles.
            constexpr uint32_t kFirstTileX = 13, kFirstTileY = 15, kLayerRegister = 17;
            const test::StateLoadTrace registers = registersAt(command, state.vertexProgram());
            // A rate map would move the region, so the first tile is checked only without one.
            if (const auto [x, y, _] = dispatchedRegion(step).origin; !map) {
                EXPECT_EQ(registers.word(kFirstTileX), x / tileSize.width);
                EXPECT_EQ(registers.word(kFirstTileY), y / tileSize.height);
            }
            const bool namesLayer = step.work == kIndexed;
            // Without a named layer the draw has one instance for each layer of the target and
            // starts at layer 0. With one it has a single instance, and the layer comes from the
            // register.
            EXPECT_EQ(draw.as<VDM::Draw>().instanceCount, namesLayer ? 1 : layers);
            EXPECT_EQ(registers.word(kLayerRegister), namesLayer ? dispatchedLayer(step) : 0);
            // It brings all of its state.
            return {{"draw", draw.words},
                    {"viewport", state.recordWords(state.kRasterToken)},
                    {kCommand, provisionsOf(command)}};
        }
        const auto needed = depthStencilOf(step.model);
        const uint64_t transfers = recordOf(command).render.common.depthStencil.control;
        const auto& [depth, stencil] = kDepthStencilAspects;
        const bool loads = loadAction == NYQLoadAction::Load;
        // These implications run one way. What the draw reads must be loaded, and what it writes
        // must be stored, but the command may transfer more for the sake of other steps.
        EXPECT_TRUE(!loads || !needed->readsDepth() || (transfers & depth.load));
        EXPECT_TRUE(!needed->writesDepth() || (transfers & depth.store));
        EXPECT_TRUE(!loads || !needed->readsStencil() || (transfers & stencil.load));
        EXPECT_TRUE(!needed->writesStencil() || (transfers & stencil.store));

        const Words& viewports = state.recordWords(state.kRasterToken);
        auto fragment = state.record<ISPFragmentRecord>();
        auto winding = state.record<WindingRecord>();
        // Points and lines have no faces, so for them these two stay as they were.
        if (!isTriangle(ISPFaceWord::Objtype.get<ISPObjectType>(fragment.frontFace))) {
            fragment.setFaces(ISPFaceWord::FillModeOverride, 0);
            WindingRecord::FrontFaceDir.set(winding.control, 0);
        }
        auto tests = state.record<ISPMainRecord>();
        ISPControlWord::Scenable.set(tests.control, 0);  // A scissor that cuts nothing need not be tested.
        Findings found{{"draw", draw.words},
                       {"viewports", viewports},
                       {"winding", test::wordsIn(winding)},
                       {"depth and stencil", test::wordsIn(tests)}};
        // The header stores the number of viewports less one.
        const uint32_t entries = StateRecordHeader::ViewportCount.get(viewports[0]) + 1;
        EXPECT_EQ(entries, viewportsOf(step.model).size() * layerCount());
        for (uint32_t entry = 0; entry < entries; ++entry) {
            // Compares the effect and not the words: the pixels and depth that the draw can reach,
            // entry by entry, with those that the model allows.
            EXPECT_EQ(test::wordsIn(clipOf(command, draw, entry)), test::wordsIn(clipOf(step.model, entry))) << entry;
        }
        if (ISPControlWord::Dbenable.get(tests.control)) {
            // The record holds an index into a table that grows with the command. The index
            // depends on the steps before, so the entry itself is kept.
            found["depth bias"] = test::wordsIn(
                command.read<DepthBiasBits>(recordOf(command).render.common.depthBiasTable +
                                            sizeof(DepthBiasBits) * state.record<TableIndexRecord>().depthBias));
        }
        found[kCommand] = provisionsOf(command);
        // Here the pipeline comes from the indirect command and not from the step. What follows is
        // looked up by the step's pipeline, so it is not gathered.
        if (step.work == kOwnPipeline) {
            return found;
        }
        found["fragment control"] = test::wordsIn(fragment);
        found["raster"] = state.recordWords(PipelineRasterRecord::kHeader);
        found["outputs"] = state.recordWords(VertexOutputRecord::kHeader);
        found["varyings"] = state.recordWords(VaryingStateRecord{}.header);
        found["views"] = state.items.at(VDM::kAmplification);
        found["geometry control"] = state.items.at(VDM::kGeometryControl);
        if (programs()[step.pipeline()].contains(RenderStage::Fragment) && step.work < kInheriting) {
            const auto program = state.record<FragmentStateWords>();
            // The upper part of the address shares a word with the counts. The table is compared
            // by its contents, since its address changes from pass to pass.
            const GpuAddress high = FragmentStateWords::kVaryingAddressHigh.get(program.varyingCounts);
            const GpuAddress table = high << 32 | program.varyingAddress;
            EXPECT_TRUE(table == 0 || command.canReach(table));
            found["varying table"] = test::readArrayAt<uint32_t>(
                command.memoryFrom(table), 0, 1 + FragmentStateWords::kLeadingCount.get(program.varyingCounts));
        }
        if (step.pipeline() == kPatches) {
            found["tessellation"] = {state.items.at(VDM::kTessellationControl)[0],
                                     state.items.at(VDM::kTessellationScale)[0]};
        } else if (step.drawsMeshes()) {
            found["mesh outputs"] = state.items.at(VDM::kMeshOutputs);
        }
        return found;
    }

    /// The driver's draws rasterise nothing, either, but run vertex programs of their own.
    bool isDrivers(const KernelCommand& command, const RenderStep& draw, const Step& step) const {
        // A step's own draw is told from the driver's by ruling things out. Tile dispatches and
        // draws that rasterise belong to the step. Of the rest, mesh draws belong to it too, and a
        // vertex draw does if its program lies within the code of the pipeline that the model
        // names.
        if (VDM::DrawWord::kPrimitive.get<VDM::Primitive>(draw.words[0]) == VDM::Primitive::TileDispatch ||
            !PipelineRasterRecord::RasterizerDiscard.get(draw.state->record<PipelineRasterRecord>().control)) {
            return false;
        }
        const auto* program = ZQVQ7TFamilyRenderPipeline::implOf(*pipelineOf(step.model)).vertex_variant();
        // A mesh draw with counts is not taken as the step's at once; its vertex program is looked
        // at like that of any other draw.
        const bool isMesh = VDM::DrawWord::kMesh.get(draw.words[0]) && !VDM::DrawWord::kHasCounts.get(draw.words[0]);
        return !isMesh && (!program || registersAt(command, draw.state->vertexProgram()).shaderAddress.value_or(0) -
                                               program->program_address() >=
                                           program->code().size());
    }

    /// One for each step. It is empty for a range in a buffer, which only the GPU would fill in.
    std::vector<Findings> findingsOf(const Commands& commands, const std::vector<const Step*>& played, bool classic) {
        // The number of entries so far is also the index of the next step, so draws and steps must
        // match one to one and in order. A single draw taken wrongly for a step's, or for the
        // driver's, shifts all the later ones.
        std::vector<Findings> found;
        for (const KernelCommand& command : commands) {
            EXPECT_FALSE(command.head().skip);
            // Must come before the walk, because the draws found there read the memory that the
            // patches change.
            playRatePatches(command);
            auto before = RenderStep::Kind::End;
            bool isCalled = false;
            for (const RenderStep& word : test::walkRenderStream(command)) {
                // A call that returns at once is a stream that the GPU would have filled. It gets
                // the empty entry that `expected` has for such a step.
                if (std::exchange(before, word.kind) == RenderStep::Kind::Call &&
                    word.kind == RenderStep::Kind::Return) {
                    found.emplace_back();
                }
                isCalled = word.kind == RenderStep::Kind::Call || (isCalled && word.kind != RenderStep::Kind::Return);
                // Draws beyond the last step are passed over, which also keeps the index below
                // within `played`.
                if (!word.isDraw() || found.size() == played.size()) {
                    continue;
                }
                const Step& step = *played[found.size()];
                // Inside a called stream the draw comes from an indirect command, whose pipeline
                // may not be the model's. The test by program would mislead there, so it is left
                // out.
                if (!isCalled && isDrivers(command, word, step)) {
                    continue;
                }
                SCOPED_TRACE(describe(step));
                Findings& findings = found.emplace_back();
                EXPECT_NO_THROW(findings = findingsAt(command, step, word, classic));
                // Indirect commands may run with other programs or bindings than the model's, so
                // only plain work has its programs checked.
                if (step.work < kInheriting) {
                    EXPECT_NO_THROW(findPrograms(findings, command, step, *word.state, classic));
                }
            }
        }
        return found;
    }

    std::string describe(const Step& step) const {
        // The number of the step is its distance from the start of `steps`, so the argument must
        // be an element of that list and not a copy.
        return (testing::Message() << "step " << &step - steps.data() << ": work " << step.work << " of pipeline "
                                   << step.pipeline() << " after " << testing::PrintToString(step.changes))
            .GetString();
    }

    void check(const Commands& commands, bool classic = true) {
        std::vector<const Step*> played;
        for (const Step& step : steps) {
            // Patches cannot be drawn through the newer encoder, so such a step has left no draw.
            // With indirect work the step has one after all, whatever its pipeline.
            if (classic || step.pipeline() != kPatches || step.work >= kInheriting) {
                played.push_back(&step);
            }
        }
        const std::vector<Findings> found = findingsOf(commands, played, classic);
        // If the numbers differ, entries no longer belong to their steps, and comparing them would
        // say nothing.
        ASSERT_EQ(found.size(), played.size());
        // Stops at the first step that fails, because later ones often fail for the same reason.
        for (size_t index = 0; index < found.size() && !HasFailure(); ++index) {
            // `expected` runs parallel to `steps`. As `played` may have left some out, the index
            // is taken from the step's address.
            EXPECT_EQ(test::differencesOf(found[index], expected[played[index] - steps.data()]), "")
                << describe(*played[index]);
        }
    }

    static constexpr uint32_t kScreenWidth = 200;
    static constexpr uint32_t kScreenHeight = 100;
    // Stored like other clips as both ends of x, then both ends of y.
    static constexpr ClipRect kTarget{0, kWidth, 0, kHeight};

    /// Whether the steps have settings that the newer encoder lacks.
    const bool servesOtherInterface = GetParam() % 6 == 0;
    const uint32_t layers = GetParam() % 4 < 2 ? 3 : 1;
    const uint32_t samples = GetParam() % 5 == 4 ? 4 : 1;
    const NYQLoadAction loadAction = GetParam() / 4 % 2 ? NYQLoadAction::Clear : NYQLoadAction::Load;
    // Seed 0 stands for the list that pairs settings with pipelines; every other seed gives 120
    // random steps. The list must not change after this, since pieces and played steps point into
    // it.
    const std::vector<Step> steps = GetParam() ? randomSteps(GetParam(), 120) : eachSettingWithEachPipeline();
    std::vector<Findings> expected;
    NYQSize tileSize;
    NYQRenderPassDescriptor pass;
    uint32_t protectionOptions = 0;
    Ref<NYQRasterizationRateMap> map;  ///< Null in a third of the passes.
    std::vector<test::FullHeap> fullHeaps;
    std::vector<Pipeline> pipelines;
    std::vector<Ref<NYQBuffer>> buffers;
    std::vector<Ref<NYQBuffer>> sources;
    /// Before the textures, which do not keep it.
    const Ref<NYQHeap> sparseHeap = device->newHeapWithDescriptor({.size = 1 << 20, .type = NYQHeapType::Sparse});
    std::vector<Ref<NYQTexture>> textures;
    std::vector<Ref<NYQSamplerState>> samplers;
    std::vector<Ref<NYQSamplerState>> unclampedSamplers;
    PerRenderStage<std::array<Ref<NYQ4ArgumentTable>, 2>> tables;
    // The table that each stage used last, 0 or 1. It carries over from one encoder to the next,
    // like the tables themselves.
    PerRenderStage<uint32_t> boundTables{};
    std::map<std::string, Ref<NYQFunction>> functions;
    // Large enough that a source can begin behind 4 GiB and still have room after it.
    const Ref<NYQBuffer> vast = newBuffer(5 * GiB);
    const Ref<NYQHeap> factorHeap = device->newHeapWithDescriptor(
        {.size = 1 << 20, .type = NYQHeapType::Placement, .resourceOptions = NYQResourceStorageModeShared});
    std::vector<Ref<NYQBuffer>> factors;
    std::vector<ZQV::Commands> indirectCommands;
};

INSTANTIATE_TEST_SUITE_P(Seeds, LazyState, testing::ValuesIn(test::walkSeeds(1, 6)));

// A class of its own, so that the list for seed 0 is run by one test and not by all of those
// below. Seed 0 also serves the settings of the other interface, because 0 % 6 is 0.
class LazyStateOneByOne : public LazyState {};
INSTANTIATE_TEST_SUITE_P(, LazyStateOneByOne, testing::Values(0));

TEST_P(LazyStateOneByOne, EachSettingCountsWithEachKindOfPipeline) {
    check(inOneEncoder());
}

TEST_P(LazyState, InOnePass) {
    const Commands commands = inOneEncoder();
    // Nothing here asks for a split, so the whole sequence must fit into one command. Each state
    // then really follows from the one before it.
    EXPECT_EQ(commands.size(), 1);
    check(commands);
}

TEST_P(LazyState, WithRandomSplits) {
    check(encodePass([&](Encoder& encoder) {
        // Kept across the splits, because the encoder stays the same. The steps after a split send
        // only their changes, and the encoder itself has to bring back the rest of the state in
        // the new command.
        uint32_t told = 0;
        for (const Run run : runs()) {
            for (const Step& step : run) {
                play(encoder, step, told);
            }
            encoder.insertSplit();
        }
    }));
}

TEST_P(LazyState, OverSubEncodersOfSeveralThreads) {
    commandBuffer->setProtectionOptions(protectionOptions);
    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    const std::vector<Run> pieces = runs();
    std::vector<Ref<Encoder>> encoders(pieces.size());
    // The encoders are made here in order, before a thread starts, because their order of creation
    // decides the order of their work in the pass. The threads may then finish in any order.
    std::ranges::generate(encoders, [&] { return parallel->renderCommandEncoder(); });
    std::vector<std::jthread> threads;
    constexpr size_t kThreads = 4;
    for (size_t thread = 0; thread < kThreads; ++thread) {
        threads.emplace_back([&, thread] {
            // Thread 1 takes pieces 1, 5, 9 and so on. No piece has two threads, and neighbouring
            // pieces are encoded at the same time.
            for (size_t index = thread; index < pieces.size(); index += kThreads) {
                playAll(*encoders[index], pieces[index]);
                encoders[index]->endEncoding();
            }
        });
    }
    // Destroying a std::jthread joins it. All encoders have ended after this line, which must be
    // so before the parallel encoder ends.
    threads.clear();
    parallel->endEncoding();
    check(submit());
}

TEST_P(LazyState, OverCommandBuffersWithOtherWork) {
    // The newer encoder lacks these settings, while the values expected for such a seed include
    // them, so the two could not agree.
    if (servesOtherInterface) {
        return;
    }
    // The newer calls name buffers by address alone, so nothing tells the command which memory it
    // needs. The set lists the large buffer, the bindings and the sources for it.
    const auto residency = device->newResidencySetWithDescriptor({});
    residency->addAllocation(vast.get());
    for (const auto* each : {&buffers, &sources}) {
        for (const Ref<NYQBuffer>& buffer : *each) {
            residency->addAllocation(buffer.get());
        }
    }
    residency->commit();

    const auto allocator = device->newCommandAllocator();
    std::vector<Ref<NYQ4CommandBuffer>> members;
    std::vector<NYQ4CommandBuffer*> committed;
    for (const Run run : runs()) {
        // One list owns the command buffers and the other has the plain pointers that the commit
        // takes. Growing the first list moves the references but not the objects.
        NYQ4CommandBuffer& member = *committed.emplace_back(members.emplace_back(device->newCommandBuffer()).get());
        member.beginCommandBufferWithAllocator(allocator.get(), {.protectionOptions = protectionOptions});
        member.useResidencySet(residency.get());
        const auto addOtherWork = [&](uint32_t one) {
            // A piece of 6 steps gets an empty compute encoder before its render encoder, and one
            // of 7 gets it after. Both put other work between parts of one suspended pass.
            if (run.size() % 5 == one) {
                member.computeCommandEncoder()->endEncoding();
            }
        };
        addOtherWork(1);
        const auto encoder = member.renderCommandEncoderWithDescriptor(
            pass, (&run.front() != &steps.front() ? NYQ4RenderEncoderOptionResuming : 0) |
                      (&run.back() != &steps.back() ? NYQ4RenderEncoderOptionSuspending : 0));
        playAll(*encoder, run);
        encoder->endEncoding();
        addOtherWork(2);
        member.endCommandBuffer();
    }
    // Drops what has been recorded so far, so that the loop below sees this commit alone.
    recorder.clear();
    device->newNYQ4CommandQueue()->commit(committed);
    Commands commands;
    for (const TravikSubmission& submission : recorder.all()) {
        // The compute encoders may have added segments of another kind, which hold no draws of the
        // steps.
        std::ranges::copy_if(test::segmentsOf(submission), std::back_inserter(commands),
                             [](const auto& command) { return command.head().kind == SegmentKind::Render; });
    }
    check(commands, false);
}

TEST_P(LazyState, WithTinyPools) {
    using enum eZQVDataBufferPools;
    // Buffers of 3072 bytes, and 6144 for arguments, run out many times within 120 steps. State is
    // then spread over several buffers, and the encoder must go on correctly across each change.
    for (const Pool pool : {DrawStream, IndirectDrawStream, IndirectDrawSideStream, StateLoad, FragmentStateLoad,
                            TableIndices, IndirectRender, RenderState}) {
        travikControl().poolBufferSize[toUnderlying(pool)] = 3072;
    }
    for (const Pool pool : {Arguments, FragmentArguments}) {
        travikControl().poolBufferSize[toUnderlying(pool)] = 6144;
    }
    // Made after the sizes have been set, so that its encoders work with them.
    commandBuffer = queue->commandBuffer();
    const Commands commands = inOneEncoder();
    constexpr uint32_t kFewer = 60;
    // Shows that the sequence needs more resources than the limit set below, so the second run has
    // to split.
    EXPECT_GT(commands.at(0).resources().size(), kFewer);
    check(commands);

    // Splits then leave bindings behind in several buffers of a pool.
    travikControl().resourceListCapacity = kFewer;
    commandBuffer = queue->commandBuffer();
    check(inOneEncoder());
}

TEST_P(LazyState, WithATinyResourceList) {
    constexpr uint32_t kFewest = 52;  // A single step needs up to 49, with the pools that its indirect commands add.
    travikControl().resourceListCapacity = kFewest;
    commandBuffer = queue->commandBuffer();
    const Commands commands = inOneEncoder();
    // Either there are several commands or the first stays below the limit. A single command that
    // fills the list would mean that the limit had no effect.
    EXPECT_TRUE(commands.size() > 1 || commands.at(0).resources().size() < kFewest) << "nothing was split";
    check(commands);
}

}  // namespace
}  // namespace ZQV
