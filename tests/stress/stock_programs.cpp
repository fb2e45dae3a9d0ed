/*
 * Builds the random shader functions, pipelines and indirect command buffers that a stress test
 * draws from, taking its choices from dice held by the stock. Work flows upwards: a function is
 * first written out as library source text and loaded, pipelines then take functions and put them
 * into either a classic or a newer descriptor, and indirect command buffers are encoded against a
 * pipeline. Finished objects go through pools, whose predicates say when an older one fits a new
 * request. Pipelines may take a detour through an archive, in memory or in a file, before they are
 * created. Function tables come last, since they need the finished pipeline state.
 */
#include "platform/system/log.h"
#include "tests/stress/stock.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <future>

namespace nyxel::test {
namespace {

using Type = NYQFunctionType;

/// A table of the device's that moves as it grows, as kernels and as the other stages find it. Both slots hold such a
/// table for a tile function.
constexpr uint32_t kSamplerHeapSlots[] = {47, 52};
// `newFunction` adds this slot and the next to the written buffers of a function that runs after
// tessellation. They are not entered in `Function::buffers`.
constexpr uint32_t kPatchIndexSlot = 39;
constexpr uint32_t kControlPointIndexSlot = 41;

/// What every library holds beside its main function, for a stage that traces rays to link.
constexpr char kCallees[] = R"({name: "shade", type: Visible, constant_data: [1, 2, 3, 4]},
                               {name: "hit", type: Intersection})";

/// In the order of `Arguments::Id`.
constexpr char kArgumentMembers[] = "[{id: 0, kind: Buffer}, {id: 1, kind: Texture}, {id: 2, kind: Sampler}]";

// Flips once for each slot and ignores its value, so the result keeps the order of the input and
// may be empty. Slots {2, 5, 9} with flips yes, no, yes give {2, 9}. `newFunction` later splits
// such a list into a read part and a written part by position.
std::vector<uint32_t> someOf(Dice& dice, std::span<const uint32_t> slots) {
    std::vector<uint32_t> chosen;
    std::ranges::copy_if(slots, std::back_inserter(chosen), [&](uint32_t) { return dice.flip(); });
    return chosen;
}

// Writes slots in the notation of the library source: {47, 52} becomes `[47, 52]`, and no slots
// become `[]`.
std::string listOf(std::span<const uint32_t> slots) {
    std::string list;
    for (const uint32_t slot : slots) {
        list += (list.empty() ? "" : ", ") + std::to_string(slot);
    }
    return '[' + list + ']';
}

// The position in the list decides the access: textures before `readTextureCount` are read, the
// rest written. Textures {3, 5} with a count of 1 give `[{slot: 3, written: false}, {slot: 5,
// written: true}]`.
std::string listTextures(const Function& function) {
    std::string list;
    for (size_t index = 0; index < function.textures.size(); ++index) {
        list += sys::format("%s{slot: %u, written: %s}", list.empty() ? "" : ", ", function.textures[index],
                            index < function.readTextureCount ? "false" : "true");
    }
    return '[' + list + ']';
}

// Returns the fields that open the description of `main`. The text must not be empty or start with
// a comma, because `newFunction` puts it right behind the name and appends further fields that
// bring their own leading comma.
std::string fieldsOfStage(Dice& dice, const Function& function) {
    switch (function.type) {
        case Type::Vertex:
            // After tessellation, a function for indirect commands always gets the value 2,
            // without a flip. Otherwise the flip chooses between 2 and 1.
            return std::string(R"(type: Vertex, varyings: [{name: "color"}])") +
                   (!function.postTessellation                    ? ""
                    : function.forIndirectCommands || dice.flip() ? ", tessellation: {post_tessellation: 2}"
                                                                  : ", tessellation: {post_tessellation: 1}");
        case Type::Fragment:
            // The 0 is listed twice, which favours it over 1 and 2 when the entries are drawn
            // evenly.
            return sys::format(R"(type: Fragment, varyings: [{name: "color"}], fragment: {pass_kind: %u})",
                               dice.pick({0u, 0u, 1u, 2u}));
        case Type::Object: return "type: Object";
        case Type::Mesh: return R"(type: Mesh, varyings: [{name: "color"}])";
        // Kernels end up here, tile functions among them. One of the two forms leaves out the
        // type, so a library description without a type has to be accepted as a kernel.
        default: return dice.flip() ? "arch: {compute: {allows_threadgroup_size_optimization: true}}" : "type: Kernel";
    }
}

// A stage that is not in use keeps a default `Function` without a library, and gets a null
// descriptor here. Callers can therefore describe optional stages without asking first.
NYQ4FunctionDescriptorRef describe(const Function& function, const char* name = "main") {
    return function.library ? std::make_shared<NYQ4LibraryFunctionDescriptor>(function.library, name) : nullptr;
}

// Counterpart of `link` for the newer descriptors. It names functions by library and name, which
// works because `kCallees` is part of each library that `newFunction` builds. It does not cover
// `callsOut`, which needs a dynamic library.
NYQ4StaticLinkingDescriptor staticLinkingOf(const Function& function) {
    NYQ4StaticLinkingDescriptor linking;
    if (function.tracesRays) {
        linking.functionDescriptors = {describe(function, "shade"), describe(function, "hit")};
    }
    return linking;
}

// Works on descriptors of both generations. It touches just as many attachments as there are
// colors, so the remaining ones keep the format the descriptor started with.
void setColorFormats(auto& descriptor, const Attachments& attachments) {
    for (size_t index = 0; index < attachments.colors.size(); ++index) {
        descriptor.colorAttachments[index].pixelFormat = attachments.colors[index];
    }
    descriptor.rasterSampleCount = attachments.samples;
}

// Reads the pixel formats, so `setColorFormats` has to run first.
void blendSome(Dice& dice, NYQPipelineColorAttachments& colors) {
    for (auto& color : colors) {
        // Blending is not defined for an integer format such as R32UI, and an attachment without a
        // format has nothing to blend, so neither may have it enabled.
        if (color.pixelFormat != NYQPixelFormat::Invalid && color.pixelFormat != NYQPixelFormat::R32UI &&
            dice.oneIn(3)) {
            color.blendingState = NYQBlendingState::Enabled;
            color.destinationRGBBlendFactor = dice.upToValue(NYQBlendFactor::OneMinusConstantAlpha);
        }
    }
}

/// Starts a request with a completion handler, and waits for it.
template <class State>
Ref<State> awaited(Ref<NYQError>* error, auto start) {
    // The handler shares ownership of the promise, because it may still be inside `set_value` on
    // another thread when `get` has already returned here. A promise on this stack frame could be
    // gone by then.
    const auto result = std::make_shared<std::promise<std::pair<Ref<State>, Ref<NYQError>>>>();
    auto future = result->get_future();
    start([result](Ref<State> state, auto /*reflection*/, Ref<NYQError> failure) {
        result->set_value({state, failure});
    });
    Ref<State> state;
    // Blocks until the handler has run, so a request that never calls it hangs the test here. The
    // error is overwritten on success too, and `error` must not be null.
    std::tie(state, *error) = future.get();
    return state;
}

/// An archive in a file that loses its name once it is written, so that a walk which ends the process leaves none
/// behind.
class ArchiveFile {
public:
    explicit ArchiveFile(const NYQBinaryArchive& archive) {
        std::string name = testing::TempDir() + "archive-XXXXXX";
        // `mkstemp` replaces the X's in `name` and creates the file. Just the name is needed, as
        // the archive is written by path, so the descriptor is closed at once.
        close(mkstemp(name.data()));
        madeOrExplained([&](auto error) { return archive.serializeToURL(name, error); });
        // The order matters: the file is opened after the archive is written and before the name
        // goes away. From then on the open handle alone keeps the contents alive, and the system
        // frees them when it is closed, even if the process dies.
        file_.reset(std::fopen(name.c_str(), "r"));
        unlink(name.c_str());
    }
    // Names the open descriptor in place of the removed file. The path is good for as long as this
    // object lives, so whoever loads from it has to do so before the object goes out of scope.
    std::string path() const { return sys::format("/dev/fd/%d", fileno(file_.get())); }

private:
    // A function pointer as deleter has to be given even while there is no file yet. `unique_ptr`
    // does not call it for null, and it also keeps the class from being copied, so the file is
    // closed once.
    std::unique_ptr<FILE, int (*)(FILE*)> file_{nullptr, std::fclose};
};

}  // namespace

Ref<NYQLibrary> Stock::newLibrary(const std::string& source) {
    return madeOrExplained([&](auto error) { return device_.newLibraryWithSource(source, error); });
}

// No predicate is passed to the pool, since these compilers are all made from the same empty
// descriptor and any of them will do. The same holds for `archive`.
Ref<NYQ4Compiler> Stock::compiler() {
    return compilers_.take(dice_, [&] {
        return madeOrExplained([&](auto error) { return device_.newCompilerWithDescriptor({}, error); });
    });
}

Ref<NYQBinaryArchive> Stock::archive() {
    return archives_.take(dice_, [&] {
        return madeOrExplained([&](auto error) { return device_.newBinaryArchiveWithDescriptor({}, error); });
    });
}

/// Now and then lets the descriptor search an archive, to which `add` may have added it. Returns its options.
NYQPipelineOptions Stock::perhapsArchive(auto& descriptor, auto add) {
    // No archive at all, and no options. The descriptor has to be complete before this method is
    // called, as `add` records the pipeline as it is described at that moment.
    if (!dice_.oneIn(3)) {
        return 0;
    }
    descriptor.binaryArchives = {archive()};
    // The descriptor now searches an archive that need not hold the pipeline. A miss has to be
    // allowed, hence no options.
    if (dice_.oneIn(4)) {
        return 0;
    }
    Ref<NYQBinaryArchive> filled = archive();
    // From here on the pipeline is known to be in `filled`, which is what justifies the strict
    // option at the end.
    madeOrExplained([&](auto error) { return add(*filled, error); });
    if (dice_.flip()) {
        // Sends the archive through a file and goes on with the loaded copy. `file` must outlive
        // the load, because its path refers to the open descriptor.
        const ArchiveFile file(*filled);
        filled =
            madeOrExplained([&](auto error) { return device_.newBinaryArchiveWithDescriptor({file.path()}, error); });
    }
    descriptor.binaryArchives.push_back(filled);
    // With the pipeline added above, the lookup has to succeed. This option turns a miss into a
    // failure, where otherwise the pipeline would quietly be compiled again.
    return NYQPipelineOption::kFailOnBinaryArchiveMiss;
}

/// Makes a pipeline of the newer generation, now and then by way of an archive. `create` takes a place for the error,
/// and either a compiler with its options or an archive.
auto Stock::compileOrLookUp(auto create) {
    // Lets one `create` serve both kinds of source: a compiler comes with task options, while an
    // archive comes with none, so that the pack is empty and the argument vanishes from the call.
    const auto from = [&](auto& source, const auto&... options) {
        return madeOrExplained([&](Ref<NYQError>* error) { return create(error, source, options...); });
    };
    if (!dice_.oneIn(3)) {
        return from(*compiler(), NYQ4CompilerTaskOptions());
    }
    // This compiler records what it builds in the destination archive. The pipeline it returns is
    // dropped, as just the recording is wanted.
    NYQ4CompilerDescriptor harvesting;
    harvesting.destinationBinaryArchive = archive();
    from(*madeOrExplained([&](auto error) { return device_.newCompilerWithDescriptor(harvesting, error); }),
         NYQ4CompilerTaskOptions());
    const ArchiveFile file(*harvesting.destinationBinaryArchive);
    const auto loaded = madeOrExplained([&](auto error) { return device_.newArchiveWithURL(file.path(), error); });
    // Asks for the same pipeline a second time, either from the loaded archive itself or from a
    // compiler that may look there. `create` thus runs twice on this route, and must describe the
    // same pipeline each time: it should not roll dice that change the descriptor.
    return dice_.flip() ? from(*loaded) : from(*compiler(), NYQ4CompilerTaskOptions{{loaded}});
}

// The compiled result is not kept here. `link` later asks the function for its precompiled output
// to decide how to link it.
void Stock::compileToBinary(NYQFunction& function) {
    const NYQFunctionDescriptor binary{.options = NYQFunctionDescriptor::kCompileToBinary};
    madeOrExplained([&](auto error) { return device_.compileVisibleFunction(function, binary, error); });
}

// Chooses the resources of a function, writes them down both in the returned `Function` and in the
// library source, and loads that source. The two records have to agree, since later steps link and
// bind by the fields of `Function`.
Function Stock::newFunction(NYQFunctionType type, bool forIndirectCommands, bool postTessellation) {
    Function function;
    function.type = type;
    function.postTessellation = postTessellation;
    function.forIndirectCommands = forIndirectCommands;
    function.buffers = someOf(dice_, Function::kBufferSlots);
    // Functions for indirect commands stay with buffers: no textures, samplers, ray tracing or
    // calls into a dynamic library. This is why `function` may hand them out for direct use, but
    // not the other way round.
    if (!forIndirectCommands) {
        function.textures = someOf(dice_, Function::kTextureSlots);
        function.samplers = someOf(dice_, Function::kSamplerSlots);
        function.tracesRays = dice_.oneIn(6);
        function.callsOut = dice_.oneIn(6);
    }

    function.readTextureCount = function.textures.size();
    if (type == Type::Kernel && dice_.flip()) {
        // Half of the textures, rounded down, stay read and the rest become written: of 5
        // textures, 2 are read and 3 written. For functions other than kernels all are read.
        function.readTextureCount /= 2;
    }
    const std::span buffers(function.buffers);
    // At least the lower half of the buffers is read: with 5 buffers the count lies between 2 and
    // 5, so up to 3 are written. Without buffers both bounds are 0 and both parts are empty.
    const size_t readCount = function.readBufferCount = dice_.between(buffers.size() / 2, buffers.size());
    std::vector<uint32_t> written(buffers.begin() + readCount, buffers.end());
    if (function.tracesRays) {
        written.insert(written.end(),
                       {Function::kStructureSlot, Function::kVisibleTableSlot, Function::kIntersectionTableSlot});
    }
    if (dice_.oneIn(3)) {
        // The comparison serves as an index: a kernel gives 0 and thus slot 47, other types give 1
        // and slot 52. Tile functions are made as kernels, so they name 47 as well.
        written.push_back(kSamplerHeapSlots[type != Type::Kernel]);
    }
    if (postTessellation) {
        written.insert(written.end(), {kPatchIndexSlot, kControlPointIndexSlot});
    }
    // The size is a multiple of 16, or 0 for no spilling; a roll of 3 gives 48 bytes. The same
    // number is used for both spill fields below.
    const uint32_t spillBytes = dice_.oneIn(4) ? 16 * dice_.upTo(64) : 0;
    std::string fields = fieldsOfStage(dice_, function) + ", buffers: " + listOf(buffers.first(readCount)) +
                         ", written_buffers: " + listOf(written) + ", textures: " + listTextures(function) +
                         ", samplers: " + listOf(function.samplers) +
                         sys::format(", program: {spill_bytes: %u, base_spill_bytes: %u, traces_rays: %s}", spillBytes,
                                     spillBytes, function.tracesRays ? "true" : "false");
    // The check for buffers comes first, because there is no slot to pick from an empty list. The
    // chosen slot is one the function already declares, as read or as written.
    if (!function.buffers.empty() && dice_.oneIn(4)) {
        function.argumentSlot = dice_.pickFrom(function.buffers);
        fields +=
            sys::format(", argument_buffers: [{slot: %u, members: %s}]", *function.argumentSlot, kArgumentMembers);
    }
    if (function.callsOut) {
        // This library does not define `helper`. The dynamic library that `link` adds to the
        // preloaded ones provides it.
        fields += R"(, calls: ["helper"])";
    }
    if (dice_.oneIn(4)) {
        // Functions for indirect commands always have their constant samplers bindless. For others
        // a flip decides.
        fields += sys::format(", constant_samplers: [{max_anisotropy: %u}], bindless_constant_samplers: %s",
                              dice_.upTo(16), forIndirectCommands || dice_.flip() ? "true" : "false");
    }
    if (dice_.oneIn(4)) {
        // The random last value lets libraries differ in their data even when all else about them
        // is equal.
        fields += sys::format(", constant_data: [1, 2, 3, %u]", dice_.below(256));
    }

    function.library = newLibrary(R"({functions: [{name: "main", )" + fields + "}, " + kCallees + "]}");
    function.object = function.library->newFunctionWithName("main");
    // Both callees are fetched for every function, whether it traces rays or not, as each library
    // contains them.
    function.visibleCallee = function.library->newFunctionWithName("shade");
    function.intersectionCallee = function.library->newFunctionWithName("hit");
    for (const Ref<NYQFunction>& callee : {function.visibleCallee, function.intersectionCallee}) {
        // Flips for each callee on its own, so one may be precompiled while the other is not.
        // `link` has to cope with such a mix.
        if (function.tracesRays && dice_.flip()) {
            compileToBinary(*callee);
        }
    }
    return function;
}

Function Stock::function(NYQFunctionType type, bool forIndirectCommands, bool postTessellation) {
    return functions_.take(
        dice_, [&] { return newFunction(type, forIndirectCommands, postTessellation); },
        [&](const Function& old) {
            // Type and tessellation have to match exactly. A function made for indirect commands
            // also serves a request without them, whereas a request with them refuses one made
            // without, which may use textures or samplers.
            return old.type == type && old.postTessellation == postTessellation &&
                   (old.forIndirectCommands || !forIndirectCommands);
        });
}

// Adds to a classic descriptor what the function needs beyond its own code. It leaves both
// arguments as they are for a function that neither traces rays nor calls out, including the empty
// `Function` of an unused stage.
void Stock::link(const Function& function, NYQLinkedFunctions& linked, std::vector<Ref<NYQDynamicLibrary>>& libraries) {
    if (function.tracesRays) {
        for (const Ref<NYQFunction>& callee : {function.visibleCallee, function.intersectionCallee}) {
            (callee->precompiledOutput() ? linked.binaryFunctions : linked.functions).push_back(callee);
        }
    }
    if (function.callsOut) {
        // The name `helper` has to match the `calls` field that `newFunction` writes, or the call
        // would stay unresolved.
        libraries.push_back(dynamicLibraries_.take(dice_, [&] {
            const auto library = newLibrary(
                R"({install_name: "helpers", functions: [{name: "helper", type: Visible, data: [1, 2, 3, 4]}]})");
            return madeOrExplained([&](auto error) { return device_.newDynamicLibrary(*library, error); });
        }));
    }
}

// Makes the tables on `pipeline`, but takes the function handles from `source`, the state that was
// built first when `pipeline` was derived from another. `stageBit` is empty for compute and a
// single stage for rendering, so the same calls fit both kinds of state. Stages that trace no rays
// keep null tables.
void Stock::fillTables(Stage& stage, auto& pipeline, const auto& source, bool isNewer, auto... stageBit) {
    if (!stage.function.tracesRays) {
        return;
    }
    const auto handle = [&](const Ref<NYQFunction>& callee) {
        // Newer descriptors named their functions by library and name, so the handle is found by
        // name. Classic ones were given the function object, which is the key there.
        return isNewer ? source.functionHandleWithName(callee->name(), stageBit...)
                       : source.functionHandleWithFunction(callee.get(), stageBit...);
    };
    stage.visibleTable = made([&] { return pipeline.newVisibleFunctionTableWithDescriptor({{4}}, stageBit...); });
    // The table has 4 entries and one of them is filled, at an index below 4. The others stay
    // unset.
    stage.visibleTable->setFunction(handle(stage.function.visibleCallee).get(), dice_.below(4));
    stage.intersectionTable =
        made([&] { return pipeline.newIntersectionFunctionTableWithDescriptor({{4}}, stageBit...); });
    stage.intersectionTable->setFunction(handle(stage.function.intersectionCallee).get(), dice_.below(4));
    // The index is rolled anew, so it may hit the entry just set and replace it.
    stage.intersectionTable->setOpaqueTriangleIntersectionFunctionWithSignature(dice_.below(2), dice_.below(4));
}

// Fills in both a classic and a newer descriptor for the same function, then lets the dice choose
// which one is used. The tables are filled at the very end, when the final state is known.
Kernel Stock::newKernel(bool forIndirectCommands) {
    Kernel kernel{nullptr, {function(Type::Kernel, forIndirectCommands)}};
    const Function& main = kernel.stage.function;
    NYQComputePipelineDescriptor classic;
    classic.computeFunction = main.object;
    classic.supportIndirectCommandBuffers = forIndirectCommands;
    // Needed for the step further down that extends the finished state with another binary
    // function, which is done for functions that trace rays.
    classic.supportAddingBinaryFunctions = main.tracesRays;
    link(main, classic.linkedFunctions, classic.preloadedLibraries);

    NYQ4ComputePipelineDescriptor newer;
    newer.computeFunctionDescriptor = describe(main);
    newer.staticLinkingDescriptor = staticLinkingOf(main);
    newer.supportBinaryLinking = main.tracesRays;
    newer.supportIndirectCommandBuffers = NYQ4State(forIndirectCommands);
    NYQ4PipelineStageDynamicLinkingDescriptor linking;
    // Reuses the libraries that `link` has just chosen, so it must come after that call. Through
    // them a kernel that calls out can take the newer route too, unlike a render pipeline.
    linking.preloadedLibraries = classic.preloadedLibraries;

    const bool isNewer = dice_.oneIn(3);
    if (isNewer) {
        kernel.state = compileOrLookUp([&](auto error, auto& source, const auto&... options) {
            return source.newComputePipelineStateWithDescriptor(newer, &linking, options..., error);
        });
    } else {
        const auto options = perhapsArchive(classic, [&](NYQBinaryArchive& archive, auto error) {
            return archive.addComputePipelineFunctionsWithDescriptor(classic, error);
        });
        kernel.state = madeOrExplained([&](Ref<NYQError>* error) {
            // Covers the blocking call and the one with a completion handler. `awaited` makes the
            // latter look the same to the caller, error included.
            return dice_.flip() ? device_.newComputePipelineStateWithDescriptor(classic, options, nullptr, error)
                                : awaited<NYQComputePipelineState>(error, [&](auto handler) {
                                      device_.newComputePipelineStateWithDescriptor(classic, options, handler);
                                  });
        });
    }
    // Keeps the state from before the extension below, because the handles for the tables are
    // taken from it. Without an extension both are the same state.
    const Ref<NYQComputePipelineState> source = kernel.state;
    if (main.tracesRays && dice_.flip()) {
        const Ref<NYQFunction> added[] = {
            newLibrary(R"({functions: [{name: "added", type: Visible}]})")->newFunctionWithName("added")};
        // Has to happen before the function is passed on, as the state accepts additional
        // functions in binary form.
        compileToBinary(*added[0]);
        kernel.state = madeOrExplained([&](auto error) {
            return kernel.state->newComputePipelineStateWithAdditionalBinaryFunctions(added, error);
        });
    }
    fillTables(kernel.stage, *kernel.state, *source, isNewer);
    return kernel;
}

Kernel Stock::kernel(bool forIndirectCommands) {
    return kernels_.take(
        dice_, [&] { return newKernel(forIndirectCommands); },
        [&](const Kernel& old) { return old.state->supportIndirectCommandBuffers() || !forIndirectCommands; });
}

Ref<NYQRenderPipelineState> Stock::newClassicState(const RenderPipeline& pipeline, bool forIndirectCommands) {
    // The names follow the order of the array: vertex, fragment, tile, object, mesh.
    // `newRenderPipeline` derives the stage bits from the same order, so it must not change in one
    // place alone.
    const auto& [vertex, fragment, tile, object, mesh] = pipeline.stages;
    if (pipeline.kind == PipelineKind::Tile) {
        NYQTileRenderPipelineDescriptor descriptor;
        descriptor.tileFunction = tile.function.object;
        setColorFormats(descriptor, pipeline.attachments);
        link(tile.function, descriptor.linkedFunctions, descriptor.preloadedLibraries);
        const auto options = perhapsArchive(descriptor, [&](NYQBinaryArchive& archive, auto error) {
            return archive.addTileRenderPipelineFunctionsWithDescriptor(descriptor, error);
        });
        return madeOrExplained([&](auto error) {
            return device_.newRenderPipelineStateWithTileDescriptor(descriptor, options, nullptr, error);
        });
    }
    // Sets what mesh pipelines and ordinary ones have in common. The formats are set before
    // `blendSome`, which reads them.
    const auto describeDraws = [&](NYQDrawPipelineDescriptor& descriptor) {
        descriptor.fragmentFunction = fragment.function.object;
        link(fragment.function, descriptor.fragmentLinkedFunctions, descriptor.fragmentPreloadedLibraries);
        setColorFormats(descriptor, pipeline.attachments);
        blendSome(dice_, descriptor.colorAttachments);
        descriptor.depthAttachmentPixelFormat = pipeline.attachments.depth;
        descriptor.stencilAttachmentPixelFormat = pipeline.attachments.stencil;
        descriptor.maxVertexAmplificationCount = dice_.between(1, 2);
        // A fragment function needs rasterization, so it is forced on when there is one. Without
        // one, the flip tests both settings.
        descriptor.isRasterizationEnabled = fragment.function.object || dice_.flip();
        descriptor.isAlphaToCoverageEnabled = dice_.oneIn(8);
        descriptor.supportIndirectCommandBuffers = forIndirectCommands;
    };
    if (pipeline.kind == PipelineKind::Mesh) {
        NYQMeshRenderPipelineDescriptor descriptor;
        describeDraws(descriptor);
        descriptor.objectFunction = object.function.object;
        descriptor.meshFunction = mesh.function.object;
        link(object.function, descriptor.objectLinkedFunctions, descriptor.objectPreloadedLibraries);
        link(mesh.function, descriptor.meshLinkedFunctions, descriptor.meshPreloadedLibraries);
        const auto options = perhapsArchive(descriptor, [&](NYQBinaryArchive& archive, auto error) {
            return archive.addMeshRenderPipelineFunctionsWithDescriptor(descriptor, 0, error);
        });
        return madeOrExplained([&](auto error) {
            return device_.newRenderPipelineStateWithMeshDescriptor(descriptor, options, nullptr, error);
        });
    }
    // Plain draws and patches share this path; what sets patches apart is a vertex function made
    // to run after tessellation.
    NYQRenderPipelineDescriptor descriptor;
    describeDraws(descriptor);
    descriptor.vertexFunction = vertex.function.object;
    link(vertex.function, descriptor.vertexLinkedFunctions, descriptor.vertexPreloadedLibraries);
    const auto options = perhapsArchive(descriptor, [&](NYQBinaryArchive& archive, auto error) {
        return archive.addRenderPipelineFunctionsWithDescriptor(descriptor, error);
    });
    return madeOrExplained([&](Ref<NYQError>* error) {
        return dice_.flip() ? device_.newRenderPipelineStateWithDescriptor(descriptor, options, nullptr, error)
                            : awaited<NYQRenderPipelineState>(error, [&](auto handler) {
                                  device_.newRenderPipelineStateWithDescriptor(descriptor, options, handler);
                              });
    });
}

// Sets `source` just when the pipeline comes about by specialization, and otherwise leaves it
// null. The caller then takes function handles from the pipeline itself.
Ref<NYQRenderPipelineState> Stock::newNewerState(const RenderPipeline& pipeline, bool forIndirectCommands,
                                                 Ref<NYQRenderPipelineState>& source) {
    const auto& [vertex, fragment, tile, object, mesh] = pipeline.stages;
    const auto compile = [&](const NYQ4PipelineDescriptor& descriptor) {
        // The inner `source` is the compiler or archive to create from, and hides the outer one,
        // which is a pipeline state.
        return compileOrLookUp([&](auto error, auto& source, const auto&... options) {
            return source.newRenderPipelineStateWithDescriptor(descriptor, options..., error);
        });
    };
    if (pipeline.kind == PipelineKind::Tile) {
        NYQ4TileRenderPipelineDescriptor descriptor;
        descriptor.tileFunctionDescriptor = describe(tile.function);
        descriptor.staticLinkingDescriptor = staticLinkingOf(tile.function);
        setColorFormats(descriptor, pipeline.attachments);
        return compile(descriptor);
    }
    // Takes the descriptor by value, since it completes it here and may need a second variant. The
    // vertex, object or mesh part must be filled in before the call.
    const auto compileDraws = [&](auto descriptor) {
        descriptor.fragmentFunctionDescriptor = describe(fragment.function);
        descriptor.fragmentStaticLinkingDescriptor = staticLinkingOf(fragment.function);
        descriptor.supportIndirectCommandBuffers = NYQ4State(forIndirectCommands);
        setColorFormats(descriptor, pipeline.attachments);
        blendSome(dice_, descriptor.colorAttachments);
        // Specialization fills in a color format that was left open, so it needs a color
        // attachment and a fragment function. Otherwise the complete descriptor is compiled
        // directly.
        if (pipeline.attachments.colors.empty() || !fragment.function.object || dice_.flip()) {
            return compile(descriptor);
        }
        auto open = descriptor;
        // Just the first color is left open; the others keep their formats in both descriptors.
        // The second step then passes the full descriptor, which supplies the missing format.
        open.colorAttachments[0].pixelFormat = NYQPixelFormatUnspecialized;
        source = compile(open);
        return madeOrExplained([&](Ref<NYQError>* error) {
            return compiler()->newRenderPipelineStateBySpecializationWithDescriptor(descriptor, *source, error);
        });
    };
    if (pipeline.kind == PipelineKind::Mesh) {
        NYQ4MeshRenderPipelineDescriptor descriptor;
        descriptor.objectFunctionDescriptor = describe(object.function);
        descriptor.objectStaticLinkingDescriptor = staticLinkingOf(object.function);
        descriptor.meshFunctionDescriptor = describe(mesh.function);
        descriptor.meshStaticLinkingDescriptor = staticLinkingOf(mesh.function);
        return compileDraws(descriptor);
    }
    NYQ4RenderPipelineDescriptor descriptor;
    descriptor.vertexFunctionDescriptor = describe(vertex.function);
    descriptor.vertexStaticLinkingDescriptor = staticLinkingOf(vertex.function);
    return compileDraws(descriptor);
}

// Picks functions for the stages that the kind uses and leaves the others empty. It then builds
// the state by one of the two generations and fills the tables of each stage.
RenderPipeline Stock::newRenderPipeline(const Attachments& attachments, PipelineKind kind, bool forIndirectCommands) {
    RenderPipeline pipeline{nullptr, kind, attachments, {}};
    auto& [vertex, fragment, tile, object, mesh] = pipeline.stages;
    if (kind == PipelineKind::Tile) {
        // Always asks for a function without indirect commands, as neither tile descriptor is told
        // about them.
        tile.function = function(Type::Kernel, false);
    } else if (kind == PipelineKind::Mesh) {
        object.function = dice_.flip() ? function(Type::Object, forIndirectCommands) : Function();
        mesh.function = function(Type::Mesh, forIndirectCommands);
    } else {
        vertex.function = function(Type::Vertex, forIndirectCommands, kind == PipelineKind::Patch);
    }
    if (kind != PipelineKind::Tile && !dice_.oneIn(8)) {
        fragment.function = function(Type::Fragment, forIndirectCommands);
    }
    // `newNewerState` has no path for patches and passes on no preloaded libraries, so a patch
    // pipeline, or a stage that calls `helper`, has to go the classic way.
    const bool needsClassic = kind == PipelineKind::Patch ||
                              std::ranges::any_of(pipeline.stages, [](auto& stage) { return stage.function.callsOut; });
    const bool isNewer = !needsClassic && !dice_.flip();
    Ref<NYQRenderPipelineState> source;
    pipeline.state =
        isNewer ? newNewerState(pipeline, forIndirectCommands, source) : newClassicState(pipeline, forIndirectCommands);
    for (size_t index = 0; index < pipeline.stages.size(); ++index) {
        // The position in the array gives the stage bit: vertex 1, fragment 2, tile 4, object 8,
        // mesh 16. Unused stages trace no rays, so `fillTables` returns at once for them.
        fillTables(pipeline.stages[index], *pipeline.state, source ? *source : *pipeline.state, isNewer,
                   NYQRenderStages{1} << index);
    }
    return pipeline;
}

RenderPipeline Stock::renderPipeline(const Attachments& attachments, PipelineKind kind, bool forIndirectCommands) {
    return renderPipelines_.take(
        dice_, [&] { return newRenderPipeline(attachments, kind, forIndirectCommands); },
        [&](const RenderPipeline& old) {
            // The attachments must be equal, because formats and sample count are built into the
            // state. Support for indirect commands may exceed what is asked for, but not fall
            // short.
            return old.kind == kind && old.attachments == attachments &&
                   (old.state->supportIndirectCommandBuffers() || !forIndirectCommands);
        });
}

// The result holds the pipeline and the data buffer along with the commands, because the encoded
// commands refer to both and they have to live as long. The descriptor is kept too, so that the
// callers know which state is inherited and must not be set.
template <class Pipeline>
IndirectCommands<Pipeline> Stock::newCommands(NYQIndirectCommandType types, Pipeline pipeline) {
    const NYQIndirectCommandBufferDescriptor descriptor{.commandTypes = types,
                                                        .inheritPipelineState = dice_.flip(),
                                                        .inheritBuffers = dice_.flip(),
                                                        .supportDynamicAttributeStride = dice_.flip(),
                                                        .maxKernelBufferBindCount = 31,
                                                        .maxVertexBufferBindCount = 31,
                                                        .maxFragmentBufferBindCount = 31,
                                                        .maxObjectBufferBindCount = 31,
                                                        .maxMeshBufferBindCount = 31};
    const uint32_t count = dice_.upTo(12);
    return {made([&] { return device_.newIndirectCommandBufferWithDescriptor(descriptor, count); }), descriptor, count,
            std::move(pipeline), buffer()};
}

IndirectCommands<Kernel> Stock::computeCommands() {
    return computeCommands_.take(dice_, [&] {
        const auto commands = newCommands(NYQIndirectCommandTypesOfDispatches, kernel(true));
        // A step of 2 leaves a command in between unencoded, so the buffer can have gaps. The loop
        // relies on the roll never being 0, or it would not end.
        for (uint32_t index = 0; index < commands.count; index += dice_.upTo(2)) {
            const auto command = commands.buffer->indirectComputeCommandAtIndex(index);
            if (!commands.descriptor.inheritPipelineState) {
                command->setComputePipelineState(*commands.pipeline.state);
            }
            for (const uint32_t slot :
                 commands.descriptor.inheritBuffers ? std::span<const uint32_t>() : Function::kBufferSlots) {
                // Gives each slot its own offset, a multiple of 16: slot 3 starts at byte 48.
                command->setKernelBuffer(commands.data.get(), 16 * slot, slot);
            }
            dice_.choose([&] { command->concurrentDispatchThreadgroups({4, 2, 1}, {32, 1, 1}); },
                         [&] { command->concurrentDispatchThreads({100, 1, 1}, {32, 1, 1}); });
            dice_.choose([&] { command->setBarrier(); }, [&] { command->clearBarrier(); });
        }
        return commands;
    });
}

IndirectCommands<RenderPipeline> Stock::renderCommands(const Attachments& attachments) {
    const auto make = [&] {
        const PipelineKind kind = dice_.upToValue(PipelineKind::Mesh);
        // The types declared here have to cover the draws encoded below. Plain draws declare both
        // forms, since each command flips between indexed and not.
        const NYQIndirectCommandType types = kind == PipelineKind::Mesh ? NYQIndirectCommandTypesOfMeshes
                                             : kind == PipelineKind::Patch
                                                 ? NYQIndirectCommandTypesOfPatches
                                                 : NYQIndirectCommandTypeDraw | NYQIndirectCommandTypeDrawIndexed;
        const auto commands = newCommands(types, renderPipeline(attachments, kind, true));
        const NYQBuffer* data = commands.data.get();
        for (uint32_t index = 0; index < commands.count; index += dice_.upTo(2)) {
            const auto command = commands.buffer->indirectRenderCommandAtIndex(index);
            if (!commands.descriptor.inheritPipelineState) {
                command->setRenderPipelineState(*commands.pipeline.state);
            }
            for (const uint32_t slot :
                 commands.descriptor.inheritBuffers ? std::span<const uint32_t>() : Function::kBufferSlots) {
                // Binds the buffer for all four stages whatever the kind of pipeline, so the loop
                // need not know which stages are in use.
                command->setVertexBuffer(data, 0, slot);
                command->setFragmentBuffer(data, 0, slot);
                command->setObjectBuffer(data, 0, slot);
                command->setMeshBuffer(data, 0, slot);
            }
            if (kind == PipelineKind::Mesh) {
                command->drawMeshThreadgroups({4, 1, 1}, {1, 1, 1}, {32, 1, 1});
            } else if (kind == PipelineKind::Patch) {
                command->drawPatches(
                    {.numberOfPatchControlPoints = 3, .patchCount = 2, .tessellationFactorBuffer = data});
            } else if (dice_.flip()) {
                command->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
            } else {
                // Reads 4 indices of 2 bytes each from offset 8, that is bytes 8 to 15 of the
                // buffer, which make two lines.
                command->drawIndexedPrimitives(NYQPrimitiveType::Line, 4, NYQIndexType::UInt16, *data, 8, 1, 0, 0);
            }
        }
        return commands;
    };
    // Just the attachments decide about reuse, as the caller does not ask for a kind: a buffer of
    // mesh draws may come back as well as one of patches.
    return renderCommands_.take(dice_, make, [&](const auto& old) { return old.pipeline.attachments == attachments; });
}

}  // namespace nyxel::test
