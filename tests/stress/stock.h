// The objects that a walk's application holds. Asking for one gives an old one or a new one, of a random shape, and any
// of them may be let go at any time.
#pragma once

#include "tests/support/dice.h"

#include <nyxel/nyxel.h>

#include <source_location>
#include <stdexcept>

namespace nyxel::test {

/// Whether the platform has yet to refuse the allocation that a test has chosen.
bool refusalIsPending();

/// A factory may fail only when an allocation is refused inside it, and then it must succeed the next time.
auto made(auto factory, std::source_location where = std::source_location::current()) {
    const bool wasPending = refusalIsPending();
    auto object = factory();
    if (!object && wasPending && !refusalIsPending()) {
        object = factory();
    }
    if (!object) {
        throw std::runtime_error(std::string("nothing was made at ") + where.file_name() + ':' +
                                 std::to_string(where.line()));
    }
    return object;
}

/// The same for a factory that takes a place for its error, which it must fill when it fails.
auto madeOrExplained(auto factory, std::source_location where = std::source_location::current()) {
    return made(
        [&] {
            Ref<NYQError> error;
            const bool mayFail = refusalIsPending();
            auto object = factory(&error);
            if (!object && !(error && mayFail)) {
                throw std::runtime_error(std::string(where.file_name()) + ':' + std::to_string(where.line()) + ": " +
                                         (error ? error->localizedDescription() : "a failure without an error"));
            }
            return object;
        },
        where);
}

template <class Item>
class Shelf {
public:
    /// An item that suits. One is made when there is none, and now and then anyway.
    Item take(Dice& dice, auto make, auto suits) {
        std::vector<size_t> suitable;
        for (size_t index = 0; index < items_.size(); ++index) {
            if (suits(items_[index])) {
                suitable.push_back(index);
            }
        }
        if (!suitable.empty() && !dice.oneIn(4 * suitable.size())) {
            return items_[dice.pickFrom(suitable)];
        }
        const Item item = make();
        (items_.size() < kCapacity ? items_.emplace_back() : dice.pickFrom(items_)) = item;
        return item;
    }
    Item take(Dice& dice, auto make) {
        return take(dice, make, [](const Item&) { return true; });
    }

    void releaseSome(Dice& dice) {
        drop([&](const Item&) { return dice.flip(); });
    }
    void drop(auto which) { std::erase_if(items_, which); }

private:
    static constexpr size_t kCapacity = 24;
    std::vector<Item> items_;
};

struct FormatShape {
    NYQPixelFormat format;
    uint32_t blockBytes;
    uint32_t blockSide = 1;
};
/// Knows the formats that the stock uses. For a combined format, gives the shape of its depth.
FormatShape shapeOf(NYQPixelFormat format);

/// A function, with the slots that it reads. Buffers are in the order of their registers.
struct Function {
    static constexpr uint32_t kBufferSlots[] = {0, 1, 2, 5, 30};
    static constexpr uint32_t kTextureSlots[] = {0, 1, 33, 127};
    static constexpr uint32_t kSamplerSlots[] = {0, 15};
    static constexpr uint32_t kStructureSlot = 10;
    static constexpr uint32_t kVisibleTableSlot = 11;
    static constexpr uint32_t kIntersectionTableSlot = 12;

    NYQFunctionType type{};
    Ref<NYQLibrary> library;
    Ref<NYQFunction> object;
    Ref<NYQFunction> visibleCallee, intersectionCallee;  ///< With `tracesRays`. Some are binary functions.
    std::vector<uint32_t> buffers, textures, samplers;
    size_t readBufferCount = 0, readTextureCount = 0;  ///< The others are written.
    std::optional<uint32_t> argumentSlot;              ///< The one of `buffers` that is an `Arguments`.
    bool tracesRays = false;                           ///< It then reads a structure and both kinds of table too.
    bool postTessellation = false;
    bool forIndirectCommands = false;
    bool callsOut = false;  ///< To the function of the dynamic library.
};

/// One stage of a pipeline. Only a stage that traces rays has tables.
struct Stage {
    Function function;
    Ref<NYQVisibleFunctionTable> visibleTable{};
    Ref<NYQIntersectionFunctionTable> intersectionTable{};
};

struct Kernel {
    Ref<NYQComputePipelineState> state;
    Stage stage;
};

/// What a pass and its pipelines must agree on.
struct Attachments {
    std::vector<NYQPixelFormat> colors{};
    NYQPixelFormat depth{};
    NYQPixelFormat stencil{};
    uint32_t samples = 1;

    bool operator==(const Attachments&) const = default;
};

struct Pass {
    Attachments attachments;
    NYQRenderPassDescriptor descriptor;
    NYQSize size;
    bool memoryless = false;
};

enum class PipelineKind { Vertex, Patch, Mesh, Tile };

struct RenderPipeline {
    /// The numbers of their bits in NYQRenderStages.
    enum StageIndex { kVertex, kFragment, kTile, kObject, kMesh, kStageCount };

    Ref<NYQRenderPipelineState> state;
    PipelineKind kind{};
    Attachments attachments;
    std::array<Stage, kStageCount> stages;
};

/// An indirect command buffer, with what its commands name.
template <class Pipeline>
struct IndirectCommands {
    Ref<NYQIndirectCommandBuffer> buffer;
    NYQIndirectCommandBufferDescriptor descriptor;
    uint32_t count = 0;
    Pipeline pipeline;
    Ref<NYQBuffer> data;
};

/// An argument buffer, with what it names. It holds none of them itself.
struct Arguments {
    enum Id { kBuffer, kTexture, kSampler };

    Ref<NYQIndirectArgumentBufferLayout> layout;
    Ref<NYQBuffer> encoded;
    uint64_t offset = 0;
    Ref<NYQBuffer> buffer;
    Ref<NYQTexture> texture;
    Ref<NYQSamplerState> sampler;
};

struct SparseTexture {
    Ref<NYQHeap> heap;
    Ref<NYQTexture> texture;
    Ref<NYQTexture> twin;
};

class Stock {
public:
    static constexpr uint64_t kLeastBufferBytes = 1024;
    static constexpr uint32_t kSampleCount = 64;

    Stock(NYQDevice& device, Dice& dice) : device_(device), dice_(dice) {}
    /// Takes over those objects of another stock that several threads may use at once.
    void share(const Stock& other);
    void releaseSome();

    /// Whether resources of a placement heap may lie on one another.
    bool mayAlias = true;

    // Resources.
    Ref<NYQBuffer> buffer(uint64_t leastBytes = kLeastBufferBytes);
    /// A buffer of some GiB, of which nobody touches much.
    Ref<NYQBuffer> vastBuffer();
    Ref<NYQHeap> heap(NYQHeapType type, uint64_t room = 0);
    Ref<NYQTexture> texture();
    /// A texture of the same shape, in memory of its own, and perhaps stored in another way.
    Ref<NYQTexture> newTextureLike(const NYQTexture& texture);
    SparseTexture sparseTexture(NYQHeapType heapType);
    Ref<NYQBuffer> sparseBuffer();
    Ref<NYQTensor> newTensor(const NYQTensorExtents& dimensions);
    Ref<NYQAccelerationStructure> structure(uint64_t leastBytes = 1024);
    Ref<NYQTextureViewPool> viewPool();
    Pass pass();

    // State.
    Ref<NYQSamplerState> sampler();
    Ref<NYQDepthStencilState> depthStencilState();
    Ref<NYQFence> fence();
    Ref<NYQCounterSampleBuffer> sampleBuffer();
    Ref<NYQ4CounterHeap> counterHeap();
    Ref<NYQResourceGroup> resourceGroup();
    Ref<NYQ4ArgumentTable> newArgumentTable();
    Arguments arguments();

    // Programs.
    Kernel kernel(bool forIndirectCommands = false);
    RenderPipeline renderPipeline(const Attachments& attachments, PipelineKind kind, bool forIndirectCommands = false);
    IndirectCommands<Kernel> computeCommands();
    IndirectCommands<RenderPipeline> renderCommands(const Attachments& attachments);

private:
    struct Group {
        std::vector<Ref<NYQResource>> members;
        Ref<NYQResourceGroup> group;
    };

    NYQResourceOptions anyOptions();
    /// Makes a resource in an automatic heap.
    auto inHeap(uint64_t room, auto make);
    Ref<NYQBuffer> newBuffer(uint64_t length);
    NYQTextureDescriptor anyTextureDescriptor();
    Ref<NYQTexture> newTexture(NYQTextureDescriptor descriptor, bool isAlone = false);
    Ref<NYQTexture> newTextureOverOtherMemory();
    Pass newPass();
    Arguments newArguments();

    Function function(NYQFunctionType type, bool forIndirectCommands, bool postTessellation = false);
    Function newFunction(NYQFunctionType type, bool forIndirectCommands, bool postTessellation);
    Ref<NYQLibrary> newLibrary(const std::string& source);
    Ref<NYQ4Compiler> compiler();
    Ref<NYQBinaryArchive> archive();
    NYQPipelineOptions perhapsArchive(auto& descriptor, auto add);
    auto compileOrLookUp(auto create);
    void compileToBinary(NYQFunction& function);
    void link(const Function& function, NYQLinkedFunctions& linked, std::vector<Ref<NYQDynamicLibrary>>& libraries);
    /// `source` is the pipeline itself, or the one that it was made from. Functions are only found there.
    void fillTables(Stage& stage, auto& pipeline, const auto& source, bool isNewer, auto... stageBit);
    Kernel newKernel(bool forIndirectCommands);
    Ref<NYQRenderPipelineState> newClassicState(const RenderPipeline& pipeline, bool forIndirectCommands);
    /// Sets `source` if the pipeline is made from another one.
    Ref<NYQRenderPipelineState> newNewerState(const RenderPipeline& pipeline, bool forIndirectCommands,
                                              Ref<NYQRenderPipelineState>& source);
    RenderPipeline newRenderPipeline(const Attachments& attachments, PipelineKind kind, bool forIndirectCommands);
    template <class Pipeline>
    IndirectCommands<Pipeline> newCommands(NYQIndirectCommandType types, Pipeline pipeline);

    NYQDevice& device_;
    Dice& dice_;
    bool hasCompany_ = false;

    Shelf<Ref<NYQBuffer>> buffers_, sparseBuffers_;
    Ref<NYQBuffer> vastBuffer_;
    Shelf<Ref<NYQHeap>> heaps_;
    Shelf<Ref<NYQTexture>> textures_;
    Shelf<SparseTexture> sparseTextures_;
    Shelf<Ref<NYQAccelerationStructure>> structures_;
    Shelf<Ref<NYQTextureViewPool>> viewPools_;
    Shelf<Pass> passes_;
    Shelf<Attachments> attachments_;
    Shelf<Ref<NYQSamplerState>> samplers_;
    Shelf<Ref<NYQFence>> fences_;
    Shelf<Ref<NYQCounterSampleBuffer>> sampleBuffers_;
    Shelf<Ref<NYQ4CounterHeap>> counterHeaps_;
    Shelf<Group> groups_;
    Shelf<Ref<NYQArgumentEncoder>> argumentEncoders_;
    Shelf<Arguments> arguments_;
    Shelf<Function> functions_;
    Shelf<Ref<NYQDynamicLibrary>> dynamicLibraries_;
    Shelf<Ref<NYQ4Compiler>> compilers_;
    Shelf<Ref<NYQBinaryArchive>> archives_;
    Shelf<Kernel> kernels_;
    Shelf<RenderPipeline> renderPipelines_;
    Shelf<IndirectCommands<Kernel>> computeCommands_;
    Shelf<IndirectCommands<RenderPipeline>> renderCommands_;
};

}  // namespace nyxel::test
