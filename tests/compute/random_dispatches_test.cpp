// Each dispatch finds what its encoder has set, and nothing else. Whatever came before, and however the pass is cut,
// each of a random sequence must be what it would be as the only dispatch of a fresh encoder. WALK_SEED and WALK_COUNT
// choose other sequences than the usual ones.
#include "hardware/zqvs_extent.h"
#include "programs/pipelines/zqva_compute_pipeline.h"
#include "submission/zqvs_data_buffer_pools.h"
#include "submission/zqvs_resource_usage.h"
#include "tests/support/command_registers.h"
#include "tests/support/compute_fixture.h"
#include "tests/support/findings.h"
#include "tests/support/full_heap.h"
#include "tests/support/threadgroup_optimizer.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/indirect_command.h>
#include <nyxel/sampler.h>
#include <nyxel/texture.h>

namespace ZQV {
namespace {

using Encoder = NYQComputeCommandEncoder;
using NewerEncoder = NYQ4ComputeCommandEncoder;
using test::Findings;

/// Each takes its value from a number, of which 0 stands for what a new encoder has.
enum Setting : uint32_t {
    // Must stay first, because play() sets it apart and loops over the rest from kKernel + 1. Its
    // 0 is no unset state either: it picks the first entry of kKernels.
    kKernel,
    // kBuffer0 and kBuffer1 must be neighbours, as must kMemory0 and kMemory1: the code adds a
    // slot to the first to reach the second, and subtracts the first to get the slot back.
    kBuffer0,
    kBuffer1,
    kTexture,
    kSampler,
    kMemory0,
    kMemory1,
    kImageblock,
    kRegion,
    kDistribution,
    kSettings,
};
using Model = std::array<uint32_t, kSettings>;

enum Work : uint32_t { kThreadgroups, kThreads, kIndirectThreadgroups, kIndirectThreads, kExecution, kWorks };

// The model is the whole state after the changes have been made, not just what they touch. That
// lets the same step be encoded either as a continuation, from the changes, or alone, from the
// model.
struct Step {
    Model model{};
    std::vector<Setting> changes;
    Work work = kThreadgroups;
    uint32_t variation = 0;

    // With variation 8, 8 % 6 = 2 picks {8, 8, 1}.
    NYQSize threadgroup() const {
        constexpr NYQSize kShapes[] = {{32, 1, 1}, {64, 1, 1}, {8, 8, 1}, {1, 64, 1}, {1, 1, 1}, {4, 4, 4}};
        return kShapes[variation % std::size(kShapes)];
    }
    // Counts threadgroups or threads, depending on the work, and is at least 1 on each axis.
    // Variation 8 gives {4, 2, 1}.
    NYQSize grid() const { return {1 + variation % 5, 1 + variation % 7, 1 + variation % 2}; }
    bool isIndirect() const { return work == kIndirectThreadgroups || work == kIndirectThreads; }
};

/// One of the test's kernels. All read buffers 0 and 1, and those with the sizes of the dispatch.
struct Kernel {
    bool seesThreadgroups = true;  ///< Otherwise, the driver may choose their size.
    bool takesMemory = false;      ///< Threadgroup memory of both lengths.
    bool samples = false;          ///< It has texture 0 and sampler 0.
    bool writes = false;           ///< To buffer 1, and to its texture.
    bool isLinked = false;         ///< It reads what its pipeline brings, four tables, and five of the device's pools.
    bool isInheritable = true;     ///< Indirect commands can run it, so its tables lie where commands look anyway.
    uint32_t ownMemory = 0;        ///< Bytes in each threadgroup.
    // Tells the first two kernels apart: their fields are equal, so they share a function and
    // differ in the pipeline alone.
    uint32_t callStackDepth = 1;
    // Appended as it stands to what fields() writes, so it has to be complete fields in the same
    // notation.
    const char* more = "";

    // One entry takes as many consecutive register words as it names, and findDispatch() steps
    // over them by that count.
    struct Constant {
        ConstantKind kind;
        uint32_t slot = 0;
        uint32_t words = 1;
    };
    bool takesBorderColor() const { return samples && writes; }
    // Where this is false, checkGrid() accepts a launch with another threadgroup size than the
    // application's, and checkIndirectSizes() accepts a size from the driver's kernel.
    bool keepsThreadgroups() const { return seesThreadgroups || takesMemory || ownMemory != 0; }
    // The order matters: fields() writes the constants in it, and findDispatch() walks the
    // registers in it. The first seven entries belong to every kernel and take 4 + 3 + 3 + 1 = 11
    // words.
    std::vector<Constant> constants() const {
        using enum ConstantKind;
        std::vector<Constant> all{{GridWidth},           {GridHeight},        {GridDepth},         {ImageblockBytes},
                                  {StageInOrigin, 0, 3}, {StageInSize, 0, 3}, {AttributeStride, 1}};
        // When the condition is false, the range runs from begin to begin, so nothing is inserted.
        const auto add = [&](bool condition, std::initializer_list<Constant> more) {
            all.insert(all.end(), more.begin(), condition ? more.end() : more.begin());
        };
        add(seesThreadgroups, {{ThreadgroupWidth},
                               {ThreadgroupHeight},
                               {ThreadgroupDepth},
                               {ThreadgroupsAcross},
                               {ThreadgroupsDown},
                               {ThreadgroupsDeep},
                               {TotalThreads},
                               {DivideByLayer},
                               {DivideByRow}});
        add(takesMemory, {{ThreadgroupBufferOffset, 0}, {ThreadgroupBufferOffset, 1}, {LocalMemoryBytes}});
        add(samples, {{TextureExtent, 0, 4}, {SamplerWord}});
        return all;
    }
    std::string fields() const {
        // Buffer 0, the three driver slots and buffer 1 are five addresses of two words each,
        // which findDispatch() reads at words 0, 2, 4, 6 and 8. Words from 10 on hold the tables
        // of a linked kernel, then the constants.
        std::string text = sys::format(writes     ? "buffers: [0, %u, %u, %u], written_buffers: [1], constants: ["
                                       : isLinked ? "buffers: [0, %u, %u, %u, 1, 62, 42, 43, 50, 51, 59], constants: ["
                                                  : "buffers: [0, %u, %u, %u, 1], constants: [",
                                       kComputeSlotStageInRegion, kComputeSlotGrid, kComputeSlotThreadgroupSize);
        for (const auto& [kind, slot, words] : constants()) {
            text += sys::format("{kind: %u, slot: %u, words: %u}, ", toUnderlying(kind), slot, words);
        }
        text += sys::format("], threadgroup: {memory_words: %u}, ", ownMemory / 4);
        if (isLinked) {
            text += R"(data: [1, 2, 3, 4], data_symbols: [{name: "value", section: Data}], table_references: ["value"],
                       program: {traces_rays: true}, )";
        }
        if (samples) {
            text += sys::format("textures: [{slot: 0, written: %s}], samplers: [0], ", writes ? "true" : "false");
        }
        return text + more;
    }
};

// Permission alone does not free a kernel's threadgroup size. Those here that take threadgroup
// memory, or have their own, must still be launched with the application's size, as
// keepsThreadgroups() says.
constexpr const char* kResizable = "arch: {compute: {allows_threadgroup_size_optimization: true}}";
/// The first two have the same function.
const Kernel kKernels[] = {
    {.more = "program: {base_spill_bytes: 64, spill_bytes: 320}"},
    {.callStackDepth = 8, .more = "program: {base_spill_bytes: 64, spill_bytes: 320}"},
    {.seesThreadgroups = false, .more = kResizable},
    {.more = "arch: {compute: {allows_threadgroup_size_optimization: true}}, program: {special_registers: [48]}"},
    {.seesThreadgroups = false, .takesMemory = true, .more = kResizable},
    {.seesThreadgroups = false, .ownMemory = 64, .more = kResizable},
    {.takesMemory = true, .ownMemory = 32, .more = "program: {lm_spill_bytes: 8}"},
    {.samples = true, .isInheritable = false, .more = "arch: {compute: {imageblock_bytes_per_thread: 8}}"},
    {.samples = true, .writes = true, .isInheritable = false, .more = "program: {spill_bytes: 4096}"},
    {.writes = true, .more = "arch: {compute: {imageblock_bytes_per_thread: 12}}"},
    {.isLinked = true},
    {.isLinked = true, .isInheritable = false, .ownMemory = 64},
};

// The constructor encodes each step alone in a fresh encoder and stores what it finds in expected.
// Each test then encodes the same steps in its own way and hands the commands to check(), which
// decodes them again and compares step by step. Values that must match a binding or a size are
// checked during decoding, in both rounds; the rest is returned as findings and compared between
// the rounds.
class RandomDispatches : public ComputeTest, public testing::WithParamInterface<uint32_t> {
protected:
    using Run = std::span<const Step>;

    RandomDispatches() {
        makePipelines();
        makeResources();
        for (const Step& step : steps) {
            // The step is passed as a span into steps, not as a copy, because describe() works out
            // its number from its address. If no run is found, at(0) throws here rather than
            // leaving expected one short.
            const Commands alone = encode([&](Encoder& encoder) { play(encoder, step, true); });
            expected.push_back(findingsOf(alone, {&step, 1}, true).at(0));
        }
    }

    void makePipelines() {
        // Keyed by the text of the fields, so that kernels with equal text get one function and
        // their pipelines differ by descriptor alone.
        std::map<std::string, Ref<NYQFunction>> functions;
        for (const Kernel& kernel : kKernels) {
            Ref<NYQFunction>& function = functions[kernel.fields()];
            if (!function) {
                function = test::newFunction("{name: \"kernel\", " + kernel.fields() + "}", device.get());
            }
            NYQComputePipelineDescriptor descriptor;
            descriptor.computeFunction = function;
            descriptor.maxCallStackDepth = kernel.callStackDepth;
            descriptor.supportIndirectCommandBuffers = kernel.isInheritable;
            descriptor.needsCustomBorderColorSamplers = kernel.takesBorderColor();
            // The extra pipeline is not added to pipelines, whose indices must match those of
            // kKernels. The filled heap is kept in a member, so it outlives the creation of the
            // pipeline below.
            if (kernel.isLinked) {
                keep(device->newComputePipelineStateWithDescriptor(descriptor, nullptr));
                fullHeaps.emplace_back(
                    core.heaps.dataFor(kernel.isInheritable));  // The next one has only its tables there.
            }
            pipelines.push_back(keep(device->newComputePipelineStateWithDescriptor(descriptor, nullptr)));
        }
        // Index 0 holds the commands that inherit and index 1 those that do not, hence the
        // negation here and in commandsFor(). Ten commands are enough, since play() executes one
        // at an index from 0 to 8.
        for (const bool inherits : {true, false}) {
            commands[!inherits] = keep(device->newIndirectCommandBufferWithDescriptor(
                {.commandTypes = NYQIndirectCommandTypeConcurrentDispatch,
                 .inheritPipelineState = inherits,
                 .inheritBuffers = inherits},
                10));
        }
    }

    void makeResources() {
        for (uint32_t index = 0; index < 8; ++index) {
            auto* words = static_cast<uint32_t*>(buffers.emplace_back(newBuffer())->contents());
            // Word i of buffer n holds n * 256 + i, so a single word read back tells both the
            // buffer and the offset: 1028 is word 4 of buffer 4.
            std::iota(words, words + 64, index << 8);
            // Each texture has its own width, by which checkTexture() recognizes it in the first
            // word of the extent constant.
            NYQTextureDescriptor texture{NYQTextureType::Type2D, NYQPixelFormat::RGBA8, 512 + index, 512};
            texture.resourceOptions = NYQResourceStorageModePrivate;
            texture.usage |= NYQTextureUsageShaderWrite | (index % 2 ? NYQTextureUsageCompressedWrite : 0);
            residency->addAllocation(textures.emplace_back(keep(device->newTextureWithDescriptor(texture))));
            NYQSamplerDescriptor sampler{.maxAnisotropy = 1 + index,
                                         .borderColor = NYQSamplerBorderColor::Custom,
                                         .supportArgumentBuffers = true,
                                         .customBorderColorValue = {1, 2, 3, 4 + index},
                                         .pixelFormat = NYQPixelFormat::RGBA32UI};
            // The unclamped sampler has to be made before the clamps are written to the shared
            // descriptor. Odd indices then get a second, clamped sampler, while even ones have the
            // same object in both lists.
            unclampedSamplers.push_back(keep(device->newSamplerStateWithDescriptor(sampler)));
            sampler.lodMinClamp = kMinClamp;
            sampler.lodMaxClamp = kMaxClamp;
            samplers.push_back(index % 2 ? keep(device->newSamplerStateWithDescriptor(sampler))
                                         : unclampedSamplers.back());
        }
        for (int count = 0; count < 3; ++count) {
            tables.push_back(newArgumentTable({2, 1, 1, true, true}));
        }
    }

    // The result depends on nothing but the seed and the count, so a failing sequence can be
    // repeated.
    static std::vector<Step> randomSteps(uint32_t seed, size_t count) {
        std::mt19937 random(seed);
        std::vector<Step> all(count);
        Model model{};
        for (Step& step : all) {
            // A step makes zero to three changes. The kernel is picked outright one time in three
            // and otherwise has the same chance as any setting, which makes it 1/3 + 2/3 * 1/10 =
            // 40% of all changes.
            for (uint32_t left = random() % 4; left > 0; --left) {
                const Setting setting =
                    step.changes.emplace_back(random() % 3 ? Setting(random() % kSettings) : kKernel);
                // A quarter of the changes go back to the default, so that leftovers of an earlier
                // value would show. 720 is a multiple of the 12 kernels, and of the 8 buffers,
                // textures and samplers, so none of them is favoured.
                model[setting] = random() % 4 ? random() % 720 : 0;
            }
            // Copied after all changes, so a setting drawn twice in one step is applied twice with
            // its last value, since apply() reads the model and not the history.
            step.model = model;
            // 420 is a multiple of 2, 3, 4, 5, 6 and 7, so the remainders taken for the grid, the
            // shape, the table and the work in between are evenly spread.
            step.variation = random() % 420;
            step.work = Work(random() % kWorks);
        }
        return all;
    }

    // Encoding

    static const Kernel& kernelOf(const Step& step) { return kKernels[step.model[kKernel] % std::size(kKernels)]; }
    // kernelOf() returns a reference into kKernels, so the subtraction gives the kernel's index,
    // which is also its pipeline's.
    NYQComputePipelineState* pipelineOf(const Step& step) const { return pipelines[&kernelOf(step) - kKernels]; }
    // A kernel that indirect commands cannot run is paired with the commands that inherit nothing.
    NYQIndirectCommandBuffer* commandsFor(const Step& step) const { return commands[!kernelOf(step).isInheritable]; }

    struct Binding {
        NYQBuffer* buffer = nullptr;
        uint64_t offset = 0;
        uint64_t stride = 0;
        bool asBytes = false;

        // Needs a buffer: callers must rule out the empty binding first.
        const uint32_t* word() const { return static_cast<const uint32_t*>(buffer->contents()) + offset / 4; }
    };
    // For slot 0, value 204 gives buffer 204 % 8 = 4, offset 25 % 8 * 16 = 16 and stride 3 % 3 * 4
    // = 0, and is passed as bytes because 204 % 5 = 4. Offsets reach 112, so the 64 bytes that
    // setBytes() takes stay within the 256 that are filled.
    Binding bindingOf(const Model& model, uint32_t slot) const {
        const uint32_t value = model[kBuffer0 + slot];
        return value == 0 ? Binding()
                          : Binding{buffers[value % buffers.size()], value / 8 % 8 * 16, value / 64 % 3 * 4,
                                    slot == 0 && value % 5 == 4};
    }
    NYQTexture* textureOf(const Model& model) const {
        return model[kTexture] == 0 ? nullptr : textures[model[kTexture] % textures.size()];
    }
    NYQSamplerState* samplerOf(const Model& model) const {
        return model[kSampler] == 0 ? nullptr : samplers[model[kSampler] % samplers.size()];
    }
    // Gives 0, 16, 32, 48 or 64 bytes. Values other than 0 can give length 0 too, such as 5.
    static uint32_t memoryOf(const Model& model, uint32_t slot) { return 16 * (model[kMemory0 + slot] % 5); }
    // Sides are powers of two from 1 to 16, and value 7 gives 4 by 2. Value 0 gives 0 by 0, which
    // no other value does.
    static std::pair<uint32_t, uint32_t> imageblockOf(const Model& model) {
        const uint32_t value = model[kImageblock];
        return value == 0 ? std::pair(0u, 0u) : std::pair(1u << value % 5, 1u << value / 5 % 5);
    }
    // Value 0 gives an empty region at the origin. Other values may still have a size of 0 on some
    // axis: 7 has width 0.
    static NYQRegion regionOf(const Model& model) {
        const uint64_t value = model[kRegion];
        return {{value, value % 3, value % 5}, {value % 7, value % 11, value % 13}};
    }

    void apply(Encoder& encoder, Setting setting, const Step& step) {
        const Model& model = step.model;
        // The counter runs on over the constructor and the test, so the same setting of the same
        // step may take one form alone and the other in the sequence, and the two are then
        // compared.
        const bool otherForm = ++settingCount % 2 == 0;  // The two forms of a call do the same.
        switch (setting) {
            case kBuffer0:
            case kBuffer1: {
                const uint32_t slot = setting - kBuffer0;
                const Binding binding = bindingOf(model, slot);
                const auto& [buffer, offset, stride, asBytes] = binding;
                // The bytes come from the buffer's own contents, so the word to be found is the
                // same as for a bound buffer. The buffer itself is not bound, which is why
                // findBindings() asks for no usage then.
                if (asBytes) {
                    return stride == 0 ? encoder.setBytes(binding.word(), 64, slot)
                                       : encoder.setBytes(binding.word(), 64, stride, slot);
                }
                if (otherForm) {
                    return encoder.setBuffers({&buffer, 1}, {&offset, 1}, {&stride, 1}, slot);
                }
                // Binds with a stride of 8, and for even values at offset 0, which the next call
                // has to replace. As findDispatch() compares the stride of slot 1 with the
                // binding's, the call without a stride must leave 0 and not 8.
                encoder.setBuffer(buffer, model[setting] % 2 ? offset : 0, 8, slot);
                return stride == 0 ? encoder.setBufferOffset(offset, slot)
                                   : encoder.setBufferOffset(offset, stride, slot);
            }
            case kTexture: {
                NYQTexture* texture = textureOf(model);
                otherForm ? encoder.setTextures({&texture, 1}, 0) : encoder.setTexture(texture, 0);
                return encoder.setTexture(textures[(model[setting] + 1) % 2], 1);  // No kernel uses it.
            }
            case kSampler: {
                NYQSamplerState* sampler = samplerOf(model);
                const size_t index = model[setting] % samplers.size();
                // Clamps given in the call must amount to the sampler that was created with them.
                // That holds for odd indices alone, as even ones have no clamps, and null has no
                // such form.
                return otherForm && index % 2 && sampler
                           ? encoder.setSamplerState(unclampedSamplers[index], kMinClamp, kMaxClamp, 0)
                           : encoder.setSamplerState(sampler, 0);
            }
            case kRegion: return encoder.setStageInRegion(regionOf(model));
            case kDistribution:
                return encoder.setThreadgroupDistributionMode(NYQThreadgroupDistributionMode(model[setting] % 3));
            default: applyShared(encoder, setting, step);
        }
    }
    /// The newer encoder has its bindings in one of several tables.
    void apply(NewerEncoder& encoder, Setting setting, const Step& step) { applyShared(encoder, setting, step); }
    // Settings not named here are passed over. For the newer encoder these are the buffers,
    // texture and sampler, which bindTable() sets, and the region and distribution, which it is
    // not given at all.
    void applyShared(auto& encoder, Setting setting, const Step& step) {
        if (setting == kKernel) {
            encoder.setComputePipelineState(pipelineOf(step));
        } else if (setting == kMemory0 || setting == kMemory1) {
            encoder.setThreadgroupMemoryLength(memoryOf(step.model, setting - kMemory0), setting - kMemory0);
        } else if (setting == kImageblock) {
            const auto [width, height] = imageblockOf(step.model);
            encoder.setImageblockWidth(width, height);
        }
    }

    // Runs before each dispatch and rewrites a table that earlier dispatches of the same encoder
    // may have used. These must keep the values the table had when they were encoded, or their
    // findings will not match.
    void bindTable(NewerEncoder& encoder, const Step& step) {
        NYQ4ArgumentTable& table = *tables[step.variation % tables.size()];
        for (const uint32_t slot : {0, 1}) {
            const Binding binding = bindingOf(step.model, slot);
            // Both slots are written each time, with address 0 for an empty binding, since the
            // table may still hold those of another step.
            table.setAddress(binding.buffer ? binding.buffer->gpuAddress() + binding.offset : 0, binding.stride, slot);
        }
        const auto identifierOf = [](const auto* object) { return object ? object->gpuResourceID() : 0; };
        table.setTexture(identifierOf(textureOf(step.model)), 0);
        table.setSamplerState(identifierOf(samplerOf(step.model)), 0);
        encoder.setArgumentTable(&table);
    }

    // Each variation has its own offset, up to 4 * 419 = 1676 bytes, so the address alone shows
    // which step a launch belongs to. A dispatch of threads passes no threadgroup size.
    void dispatchIndirectly(Encoder& encoder, const Step& step) {
        step.work == kIndirectThreads
            ? encoder.dispatchThreadsWithIndirectBuffer(sizes, 4 * step.variation)
            : encoder.dispatchThreadgroupsWithIndirectBuffer(sizes, 4 * step.variation, step.threadgroup());
    }
    void dispatchIndirectly(NewerEncoder& encoder, const Step& step) {
        const uint64_t address = sizes->gpuAddress() + 4 * step.variation;
        step.work == kIndirectThreads ? encoder.dispatchThreadsWithIndirectBuffer(address)
                                      : encoder.dispatchThreadgroupsWithIndirectBuffer(address, step.threadgroup());
    }

    /// A fresh encoder is only told what it does not have yet.
    template <class AnyEncoder>
    void play(AnyEncoder& encoder, const Step& step, bool isFirst) {
        std::vector<Setting> changes = step.changes;
        if (isFirst) {
            // The kernel has to be set even if its value is 0, as a new encoder has none. The
            // other settings are left out at 0, so that the encoder's own defaults take part in
            // the comparison.
            changes = {kKernel};
            for (uint32_t setting = kKernel + 1; setting < kSettings; ++setting) {
                if (step.model[setting] != 0) {
                    changes.push_back(Setting{setting});
                }
            }
            // Settings may thus come before or after the kernel, and the result must not depend on
            // it. Seeding with the variation makes the order the same each time for a given step.
            std::ranges::shuffle(changes, std::mt19937(step.variation));
        }
        for (const Setting setting : changes) {
            apply(encoder, setting, step);
        }
        // Comes after the settings and before the dispatch, as the table is what carries this
        // encoder's bindings.
        if constexpr (std::is_same_v<AnyEncoder, NewerEncoder>) {
            bindTable(encoder, step);
        }
        switch (step.work) {
            case kThreadgroups: return encoder.dispatchThreadgroups(step.grid(), step.threadgroup());
            case kThreads: return encoder.dispatchThreads(step.grid(), step.threadgroup());
            case kExecution: return encoder.executeCommandsInBuffer(commandsFor(step), NYQRange{step.variation % 9, 1});
            default: return dispatchIndirectly(encoder, step);
        }
    }
    // The first step of the run is told by its address, so the run has to be a span into the steps
    // and begin in a fresh encoder.
    void playAll(auto& encoder, Run run) {
        for (const Step& step : run) {
            play(encoder, step, &step == run.data());
        }
    }

    /// Sets everything once more, for no dispatch: whatever runs in a later encoder must not find it.
    void leaveSettings(auto& encoder, uint32_t value) {
        // Callers pass the size of a run, which is at least 1, so no setting gets the value 0 that
        // stands for the default.
        Step last;
        last.model.fill(value);
        for (uint32_t setting = 0; setting < kSettings; ++setting) {
            apply(encoder, Setting{setting}, last);
        }
    }

    /// The steps, cut into pieces of random length.
    std::vector<Run> runs() const {
        // Lengths are 1 to 20, the last one limited by what is left. The pieces are views that
        // cover all steps in order, so findings can still be matched to steps by position.
        std::mt19937 random(GetParam());
        std::vector<Run> pieces;
        for (Run left = steps; !left.empty(); left = left.subspan(pieces.back().size())) {
            pieces.push_back(left.first(std::min<size_t>(1 + random() % 20, left.size())));
        }
        return pieces;
    }

    /// Makes the pools' buffers so small that encoders change them all the time.
    void useTinyPools() {
        for (const Pool pool : {Pool::ComputeStream, Pool::StateLoad, Pool::ComputeState, Pool::Arguments}) {
            travikControl().poolBufferSize[toUnderlying(pool)] = 8192;
        }
        // Replaces the command buffer of the fixture, so that the one in use is created after the
        // sizes have changed.
        commandBuffer = queue->commandBuffer();
    }

    // Reading back

    void findBindings(const test::KernelCommand& command, const Step& step, const std::array<GpuAddress, 2>& found,
                      bool classic) {
        // Compares the word at the address and not the address, because setBytes() may place its
        // copy anywhere.
        for (const uint32_t slot : {0, 1}) {
            const Binding binding = bindingOf(step.model, slot);
            if (!binding.buffer) {
                EXPECT_EQ(found[slot], 0u);
                continue;
            }
            EXPECT_EQ(command.read<uint32_t>(found[slot]), *binding.word());
            if (classic && !binding.asBytes) {
                // 1 is asked of a buffer that is read, and 3 of buffer 1 if the kernel also writes
                // it. A buffer that the command does not list counts as 0 and fails.
                const uint32_t usage = slot == 1 && kernelOf(step).writes ? 3 : 1;
                EXPECT_EQ(command.usageOf(*binding.buffer).value_or(0) & usage, usage);
            }
        }
    }

    /// What the commands of an indirect command buffer inherit.
    void findExecution(const test::KernelCommand& command, const Step& step, const test::StateLoadTrace& registers,
                       bool classic) {
        // Commands for other kernels inherit neither pipeline nor buffers, so there is nothing to
        // compare for them.
        if (kernelOf(step).isInheritable) {
            EXPECT_EQ(registers.branchTarget, implOf(pipelineOf(step)).variant().esl_state.indirectProgramAddress());
            EXPECT_TRUE(command.canReach(implOf(pipelineOf(step)).variant().program_address()));
            findBindings(command, step, command.read<std::array<GpuAddress, 2>>(registers.abiBuffers.at(6)), classic);
        }
    }

    // A launch counts in threads. Variation 8 has a grid of 4 by 2 by 1 and threadgroups of 8 by 8
    // by 1, so a dispatch of threadgroups must launch 32 by 16 by 1 threads, and one of threads 4
    // by 2 by 1.
    void checkGrid(const Step& step, const CDM::Launch& launch) const {
        const CDM::Extent grid = toExtent(step.grid()), threadgroup = toExtent(step.threadgroup());
        for (size_t axis = 0; axis < grid.size(); ++axis) {
            EXPECT_EQ(launch.threadsPerGrid[axis], grid[axis] * (step.work == kThreadgroups ? threadgroup[axis] : 1));
        }
        if (kernelOf(step).keepsThreadgroups()) {
            EXPECT_EQ(launch.threadsPerThreadgroup, threadgroup);
        }
    }

    /// The driver's kernel that chooses threadgroups may stand between the application's sizes and the launch.
    void checkIndirectSizes(const Step& step, const CDM::Launch& launch) const {
        GpuAddress arguments = launch.indirectAddress;
        CDM::Extent threadgroup = launch.threadsPerThreadgroup;
        // If the launch reads its sizes from where the driver's kernel wrote them, the arguments
        // and threadgroup size which that kernel was given take their place, and the checks below
        // are the same either way.
        if (const auto chosen = chosenSizes.find(arguments); chosen != chosenSizes.end()) {
            arguments = chosen->second.arguments;
            std::ranges::copy(chosen->second.threadsPerThreadgroup, threadgroup.begin());
            EXPECT_EQ(chosen->second.isThreadsDispatch, step.work == kIndirectThreads);
            // A dispatch of threads names no threadgroup size, so the driver's kernel must have
            // been given zeros.
            EXPECT_TRUE(step.work != kIndirectThreads || threadgroup == CDM::Extent{});
            EXPECT_FALSE(kernelOf(step).keepsThreadgroups());
        }
        EXPECT_EQ(arguments, sizes->gpuAddress() + 4 * step.variation);
        EXPECT_TRUE(step.work == kIndirectThreads || threadgroup == toExtent(step.threadgroup()));
    }

    /// A kernel may work out its threads from the two buffers of sizes, whatever the driver has made of the dispatch.
    static void checkSizes(const test::KernelCommand& command, const CDM::Launch& launch, GpuAddress grid,
                           GpuAddress unit) {
        const auto unitSize = command.read<CDM::Extent>(unit);
        // The size of an indirect grid is unknown here, so its address is compared instead. The
        // unit is 1 on each axis if the arguments count threads already, and the threadgroup size
        // if they count threadgroups.
        if (isIndirect(launch.kind)) {
            EXPECT_EQ(grid, launch.indirectAddress);
            EXPECT_EQ(unitSize, launch.kind == CDM::DispatchKind::IndirectThreads ? toExtent(kOne)
                                                                                  : launch.threadsPerThreadgroup);
            return;
        }
        const auto gridSize = command.read<CDM::Extent>(grid);
        // Only the product is fixed: 4 threadgroups of 8 and 32 single threads both pass for 32
        // threads.
        for (size_t axis = 0; axis < gridSize.size(); ++axis) {
            EXPECT_EQ(gridSize[axis] * unitSize[axis], launch.threadsPerGrid[axis]);
        }
    }

    static void checkMemory(const Step& step, uint32_t first, uint32_t second, uint32_t granules) {
        // The flag shares the word with the offset and has to be masked out before any arithmetic.
        const std::array begins{first & ~kThreadgroupOffsetFlag, second & ~kThreadgroupOffsetFlag};
        const std::array ends{begins[0] + memoryOf(step.model, 0), begins[1] + memoryOf(step.model, 1)};
        EXPECT_GE(std::ranges::min(begins), kernelOf(step).ownMemory);
        // The two ranges may come in either order but must not overlap. With 32 bytes of the
        // kernel's own and lengths 48 and 16, offsets 32 and 80 pass: the first ends at 80, where
        // the second begins, and the second ends at 96, which the granules must cover.
        EXPECT_TRUE(ends[0] <= begins[1] || ends[1] <= begins[0]);
        EXPECT_LE(std::ranges::max(ends), granules * SpecLM::kGranuleBytes);
    }

    void checkTexture(const test::KernelCommand& command, const Step& step, uint32_t width, uint32_t samplerWord,
                      bool classic) const {
        const NYQSamplerState* sampler = samplerOf(step.model);
        // The constant has one word, so just the low half of the sampler's identifier is compared,
        // and 0 stands for no sampler.
        EXPECT_EQ(samplerWord, sampler ? static_cast<uint32_t>(sampler->gpuResourceID()) : 0);
        const NYQTexture* texture = textureOf(step.model);
        if (!texture) {
            return;
        }
        EXPECT_EQ(width, texture->width());
        const bool isWritten = kernelOf(step).writes;
        const uint32_t usage = isWritten ? 3 : 1;
        EXPECT_TRUE(!classic || (command.usageOf(*texture).value_or(0) & usage) == usage);
        const auto holdsTexture = [&](const ZQVResourceGroupWriteRange& range) {
            // One unsigned comparison covers both ends: for a texture below the range the
            // difference wraps to a huge number and fails.
            return texture->res().hardwareAddress - range.address < uint64_t{range.size} * range.kUnit;
        };
        EXPECT_TRUE(!isWritten || !classic || std::ranges::any_of(command.writeRanges(), holdsTexture));
        // Writing a compressed texture must mark the command as needing a flush.
        EXPECT_TRUE(!isWritten || !TextureResidency::of(*texture)->isCompressed ||
                    command.record<ZQVComputeCommandRec>().needsFlush);
    }

    Findings findDispatch(const test::KernelCommand& command, const Step& step, const test::ComputeStep& launch,
                          const test::StateLoadTrace& registers, bool classic) {
        const Kernel& kernel = kernelOf(step);
        findBindings(command, step, {registers.pointer(0), registers.pointer(8)}, classic);
        checkSizes(command, launch.launch, registers.pointer(4), registers.pointer(6));
        step.isIndirect() ? checkIndirectSizes(step, launch.launch) : checkGrid(step, launch.launch);

        const auto& [width, height, depth] = launch.launch.threadsPerThreadgroup;
        const uint64_t localMemory = registers.localMemory.value().encode();
        const auto& spill = command.record<ZQVComputeCommandRec>().spill;
        // These are the values that must be equal whatever came before. The high address bits are
        // cleared in the second header word, since an address may differ between two encodings of
        // one step.
        Findings found{
            {test::kCommand,
             {static_cast<uint32_t>(spill.minimumPoolBytes), static_cast<uint32_t>(spill.idealPoolBytes)}},
            {"header", {launch.words[0], CDM::LaunchProgramWord::kAddressHigh.with(launch.words[1], 0)}},
            {"threadgroup", {width, height, depth}},
            {"program", {registers.codeSizeClass, registers.spillWords, registers.iprWords}},
            {"local memory", {static_cast<uint32_t>(localMemory), static_cast<uint32_t>(localMemory >> 32)}}};
        if (classic) {
            found["distribution"] = {launch.launch.distribution};
            found["region"] = test::readArrayAt<uint32_t>(command.memoryFrom(registers.pointer(2)), 0, 6);
        }
        // The registers from word 10 on are walked without gaps. In a linked kernel nine addresses
        // fill words 10 to 27 and its constants begin at 28; in the others they begin at 10, which
        // puts the stride of buffer 1 at word 20.
        uint32_t word = 10;
        for (const uint32_t last = word + (kernel.isLinked ? 18 : 0); word < last; word += 2) {
            const GpuAddress table = registers.pointer(word);
            EXPECT_TRUE(table == 0 || command.canReach(table));
            found["tables"].insert(found["tables"].end(), {registers.word(word), registers.word(word + 1)});
        }
        for (const auto& [kind, slot, words] : kernel.constants()) {
            // The newer encoder is given no region, so these constants are not recorded for it,
            // but the walk must still pass over their words or all later ones would be misread.
            const bool isRegion = kind == ConstantKind::StageInOrigin || kind == ConstantKind::StageInSize;
            for (const uint32_t last = word + words; word < last; ++word) {
                if (classic || !isRegion) {
                    found["constant " + std::to_string(toUnderlying(kind))].push_back(registers.word(word));
                }
            }
        }
        EXPECT_EQ(found["constant 131"].at(0), bindingOf(step.model, 1).stride);
        if (kernel.takesMemory) {
            const Words& offsets = found["constant 43"];
            checkMemory(step, offsets.at(0), offsets.at(1), registers.localMemory->localGranules);
        }
        if (kernel.samples) {
            checkTexture(command, step, found["constant 11"].at(0), found["constant 113"].at(0), classic);
            EXPECT_TRUE(test::findsSampler(command, registers, samplerOf(step.model), kernel.takesBorderColor()));
        }
        return found;
    }

    static const ComputePipeline& implOf(NYQComputePipelineState* pipeline) {
        return ZQVQ7TFamilyComputePipeline::implOf(*pipeline);
    }

    /// One for each step. Executions find nothing that could differ.
    std::vector<Findings> findingsOf(const Commands& commands, Run played, bool classic) {
        std::vector<Findings> found;
        for (const test::KernelCommand& command : commands) {
            bool isInCommands = false;
            for (const test::ComputeStep& word : test::decodeComputeStream(command)) {
                using enum test::ComputeStep::Kind;
                // Holds from a call up to its return, so that launches inside an indirect command
                // buffer are not counted as steps of their own.
                isInCommands = word.kind == Call || (isInCommands && word.kind != Return);
                if (isInCommands || (word.kind != Launch && word.kind != StateLoadLaunch)) {
                    continue;
                }
                const test::StateLoadTrace registers = registersOf(command, word);
                // Must come before the driver's launches are passed over, because they are the
                // ones that carry these entries. checkIndirectSizes() needs them for the
                // application's launch.
                for (const indirectTGOptParams& entry : test::optimizerEntriesOf(core, command, registers)) {
                    chosenSizes[entry.output] = entry;
                }
                const auto isRun = [&](NYQComputePipelineState* pipeline) {
                    return test::runsKernel(registers, implOf(pipeline));
                };
                if (word.kind == Launch && std::ranges::none_of(pipelines, isRun)) {
                    continue;  // It is the driver's.
                }
                EXPECT_FALSE(command.head().skip);
                // Guards the access to the played steps below, which would otherwise go past their
                // end.
                if (found.size() == played.size()) {
                    ADD_FAILURE() << "more runs than the application has asked for";
                    return found;
                }
                // The number of findings so far is the index of the step, so the step must be
                // taken before the new entry is added. Executions add an empty entry, which keeps
                // later steps in line.
                const Step& step = played[found.size()];
                SCOPED_TRACE(describe(step));
                Findings& findings = found.emplace_back();
                if (word.kind == StateLoadLaunch) {
                    EXPECT_EQ(step.work, kExecution);
                    findExecution(command, step, registers, classic);
                } else {
                    EXPECT_TRUE(isRun(pipelineOf(step)));
                    findings = findDispatch(command, step, word, registers, classic);
                }
            }
        }
        return found;
    }

    // Subtracts addresses, so the step has to be an element of steps and not a copy.
    std::string describe(const Step& step) const {
        return (testing::Message() << "step " << &step - steps.data() << ": work " << step.work << " of kernel "
                                   << &kernelOf(step) - kKernels << " after " << testing::PrintToString(step.changes))
            .GetString();
    }

    void check(const Commands& commands, bool classic = true) {
        const std::vector<Findings> found = findingsOf(commands, steps, classic);
        ASSERT_EQ(found.size(), steps.size());
        // Stops at the first step with a failure, since whatever went wrong there would likely
        // show in the following ones too.
        for (size_t index = 0; index < found.size() && !HasFailure(); ++index) {
            // A copy, because findings that the newer interface does not give, such as region and
            // distribution, are removed before comparing. With the classic encoder nothing is
            // removed, so a missing finding counts as a difference.
            Findings alone = expected[index];
            std::erase_if(alone,
                          [&](const auto& finding) { return !classic && !found[index].contains(finding.first); });
            EXPECT_EQ(test::differencesOf(found[index], alone), "") << describe(steps[index]);
        }
    }

    // Filled before the constructor's body runs and constant from then on, so spans and addresses
    // into it stay valid.
    const std::vector<Step> steps = randomSteps(GetParam(), 120);
    std::vector<Findings> expected;
    std::map<GpuAddress, indirectTGOptParams> chosenSizes;
    std::vector<test::FullHeap> fullHeaps;
    std::vector<NYQComputePipelineState*> pipelines;
    std::vector<NYQBuffer*> buffers;
    std::vector<NYQTexture*> textures;
    static constexpr float kMinClamp = 1, kMaxClamp = 2;
    std::vector<NYQSamplerState*> samplers;           ///< Every other one has these clamps.
    std::vector<NYQSamplerState*> unclampedSamplers;  ///< The same without.
    uint32_t settingCount = 0;
    std::vector<NYQ4ArgumentTable*> tables;
    NYQBuffer* sizes = newBuffer();
    std::array<NYQIndirectCommandBuffer*, 2> commands{};  ///< The first inherit the pipeline and the buffers.
};

INSTANTIATE_TEST_SUITE_P(Seeds, RandomDispatches, testing::ValuesIn(test::walkSeeds(1, 4)));

TEST_P(RandomDispatches, WithRandomSplitsAndBlocks) {
    useTinyPools();
    check(encode([&](Encoder& encoder) {
        for (const Run& run : runs()) {
            // Runs whose length is a multiple of 3 go into a conditional block, and the others
            // begin after a split.
            const bool isBlock = run.size() % 3 == 0;
            isBlock ? encoder.encodeStartIf(sizes, 0, NYQCompareFunction::Equal, 0) : encoder.insertSplit();
            for (const Step& step : run) {
                // All runs share one encoder, so just the very first step sets its whole model.
                // The others rely on settings surviving the splits and the ends of blocks.
                play(encoder, step, &step == steps.data());
            }
            isBlock ? encoder.encodeEndIf() : false;
        }
    }));
}

TEST_P(RandomDispatches, OverEncodersThatShareAPass) {
    for (const Run run : runs()) {
        // Runs of odd and even length ask for different dispatch types, so the type changes
        // between encoders of one command buffer.
        const auto encoder = commandBuffer->computeCommandEncoderWithDispatchType(NYQDispatchType(run.size() % 2));
        playAll(*encoder, run);
        leaveSettings(*encoder, static_cast<uint32_t>(run.size()));
        encoder->endEncoding();
    }
    const Commands commands = commit();
    // Shows that the encoders did share a pass. With several commands the test would pass without
    // trying what it is for.
    EXPECT_EQ(commands.size(), 1u);
    check(commands);
}

TEST_P(RandomDispatches, InTheNewerInterfaceAmongOtherWork) {
    check(submit4([&](NYQ4CommandBuffer& newer) {
              for (const Run run : runs()) {
                  const auto encoder = newer.computeCommandEncoder();
                  for (const Step& step : run) {
                      play(*encoder, step, &step == run.data());
                      // A quarter of the variations puts a copy between two dispatches and another
                      // quarter a barrier, after which the settings must still hold. Textures 0
                      // and 2 are 512 and 514 wide, so the copied area fits both.
                      if (step.variation % 4 == 0) {
                          encoder->copyFromTexture(textures[0], 0, 0, {}, {512, 512, 1}, textures[2], 0, 0, {});
                      } else if (step.variation % 4 == 1) {
                          encoder->barrierAfterEncoderStages(NYQStageDispatch, NYQStageDispatch, 0);
                      }
                  }
                  leaveSettings(*encoder, static_cast<uint32_t>(run.size()));
                  encoder->endEncoding();
              }
          }),
          false);
}

TEST_P(RandomDispatches, WithATinyResourceList) {
    // Set before useTinyPools(), which creates the command buffer that is to work with this
    // capacity.
    travikControl().resourceListCapacity = 32;
    useTinyPools();
    const Commands commands = encode([&](Encoder& encoder) { playAll(encoder, steps); });
    // Without a change of command in the middle, the sequence would not show whether settings are
    // carried over to the next one.
    EXPECT_GT(commands.size(), 1u);
    check(commands);
}

}  // namespace
}  // namespace ZQV
