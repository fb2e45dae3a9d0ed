// Loading any archive or library file, and building pipelines from it, must either work or be refused.
#include "compiler/keys/zqvs_vertex_format.h"
#include "compiler/reply/zqvs_compiler_reply.h"
#include "fuzz/fuzz_support.h"
#include "platform/compiler_service/program_store.h"
#include "platform/nyxel/file.h"
#include "platform/nyxel/pipeline_script.h"
#include "platform/system/digest.h"
#include "tests/support/device_fixture.h"

#include <nyxel/nyxel.h>
#include <unistd.h>

using namespace ZQV;
using namespace ZQV::fuzz;

namespace {

using Input = std::span<const uint8_t>;
using Kind = ProgramStore::Kind;
using Programs = std::map<ProgramStore::Key, ProgramStore::Program>;

/// What the fuzz input is. An "image" is a compiled program, which replaces one in a valid archive or library file.
enum class Form : uint8_t { ArchiveFile, ArchiveImage, LibraryFile, LibraryImage, LibraryData, Script, kCount };
// The values index Driver::goodArchives and are stored in the seeds, so reordering them changes
// what saved inputs mean.
enum class Use : uint8_t { Compute, Render, Mesh, Tile, VisibleFunction, IntersectionFunction, kCount };

// The first three bytes of each input, before the file, image or data itself. `form` and `use` are
// reduced modulo their `kCount`, and `image` modulo the number of programs in the archive. Only
// ArchiveImage reads `image`.
struct Choices {
    uint8_t form = 0;
    uint8_t use = 0;
    uint8_t image = 0;
};

// The names must match those that build(), drawing() and useDynamicLibrary() ask for. "caller"
// refers to "exported" and "counter", which are not defined here, so it needs a library made from
// `kExports`.
constexpr char kFunctions[] = R"({functions: [
    {name: "kernel", buffers: [0], textures: [{slot: 1}], samplers: [0]},
    {name: "caller", buffers: [0], calls: ["exported"], address_references: ["counter"]},
    {name: "vertex", type: Vertex, buffers: [1], varyings: [{name: "uv", components: 2}]},
    {name: "fragment", type: Fragment, textures: [{slot: 0}], varyings: [{name: "uv", components: 2}]},
    {name: "object", type: Object}, {name: "mesh", type: Mesh, varyings: [{name: "uv", components: 2}]},
    {name: "shade", type: Visible}, {name: "hit", type: Intersection, intersection: {has_function_handle: true}}]})";

// Provides both symbols that "caller" needs: a visible function, and "counter" in the data
// section.
constexpr char kExports[] = R"({install_name: "exports", functions: [
    {name: "exported", type: Visible, data: [1, 2, 3, 4], common_bytes: 8, global_buffers: [2],
     data_symbols: [{name: "counter", section: Data}]}]})";

// A single file that each write replaces. The process ID in its name keeps fuzzers that run side
// by side from overwriting each other's, and the destructor removes it at exit.
const struct ScratchFile {
    ~ScratchFile() { std::filesystem::remove(path); }

    // Puts the SHA-256 of the contents in front of them, so that the checksum is right whatever
    // the fuzzer has changed, and the input gets as far as the code that parses the contents.
    void write(Input contents) const {
        const NYQHash checksum = sys::Sha256::of(contents.data(), contents.size());
        // The stream is a temporary, so the file is flushed and closed at the end of this
        // statement, before anything loads it.
        std::ofstream(path, std::ios::binary)
            .write(reinterpret_cast<const char*>(checksum.data()), std::ssize(checksum))
            .write(reinterpret_cast<const char*>(contents.data()), std::ssize(contents));
    }

    // Stores a good set of programs again with one image replaced by the input. The keys stay as
    // they were, so a pipeline that looks for that program still finds the changed image.
    // `replaced` wraps around: with three programs, 7 replaces the one at index 1.
    void write(Kind kind, const Programs& programs, size_t replaced, Input image) const {
        ProgramStore store(kind);
        // Each pair is copied, so that replacing the image leaves the good set unchanged for later
        // inputs.
        for (size_t index = 0; auto [key, program] : programs) {
            if (index++ == replaced % programs.size()) {
                program.image = makeData(image.data(), image.size());
            }
            store.add(key, program);
        }
        require(store.write(path, nullptr));
    }

    const std::string path = std::filesystem::temp_directory_path() / ("nyxel-archive-" + std::to_string(getpid()));
} file;

// `device` must stay first, as the next members are made from it. LLVMFuzzerInitialize() fills
// `goodArchives`, with one set for each Use, and `goodLibrary`. The two image forms rely on both.
struct Driver {
    Ref<NYQDevice> device = newTestDevice();
    Ref<NYQCommandQueue> queue = device->newCommandQueue();
    Ref<NYQ4Compiler> compiler = device->newCompilerWithDescriptor({}, nullptr);
    Ref<NYQLibrary> library = device->newLibraryWithSource(kFunctions, nullptr);
    std::array<Programs, size_t(Use::kCount)> goodArchives;
    Programs goodLibrary;
};

Driver& driver() {
    // Never destroyed, because globals that it uses may be destroyed first.
    static auto* const instance = new Driver;
    return *instance;
}

NYQ4FunctionDescriptorRef named(const char* name) {
    return std::make_shared<NYQ4LibraryFunctionDescriptor>(driver().library, name);
}

// Accepts null, which is how a refused pipeline arrives. The dispatch is encoded but not
// committed, so this tests whether the pipeline can be bound and used by an encoder, and does not
// wait for any result.
void dispatch(const Ref<NYQComputePipelineState>& pipeline) {
    if (!pipeline) {
        return;
    }
    const auto commands = driver().queue->commandBuffer();
    const auto encoder = commands->computeCommandEncoder();
    encoder->setComputePipelineState(pipeline.get());
    encoder->dispatchThreadgroups({1, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
}

// Links a function into a pipeline for "kernel", since a binary function cannot be dispatched by
// itself. Null means that the function was refused. Linking may fail as well, which dispatch()
// accepts.
void addToKernel(const Ref<NYQ4BinaryFunction>& function) {
    if (!function) {
        return;
    }
    NYQ4ComputePipelineDescriptor descriptor;
    descriptor.computeFunctionDescriptor = named("kernel");
    descriptor.supportBinaryLinking = true;
    const NYQ4PipelineStageDynamicLinkingDescriptor linking{.binaryLinkedFunctions = {function}};
    dispatch(driver().compiler->newComputePipelineStateWithDescriptor(descriptor, &linking, {}, nullptr));
}

// Sets the fragment stage and color format that render and mesh pipelines share. The caller adds
// the stages that come before.
template <class Descriptor>
Descriptor drawing() {
    Descriptor descriptor;
    descriptor.fragmentFunctionDescriptor = named("fragment");
    descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    return descriptor;
}

/// Builds a pipeline or a function from an archive, or with a compiler, which also takes `options`.
template <class Source, class... Options>
void build(Use use, Source& source, const Options&... options) {
    // A refused render, mesh or tile pipeline must come with an error. For compute pipelines and
    // functions, null alone is accepted. For an archive `options` is empty, so the same calls fit
    // both kinds of source.
    Ref<NYQError> error;
    switch (use) {
        case Use::Compute: {
            NYQ4ComputePipelineDescriptor descriptor;
            descriptor.computeFunctionDescriptor = named("kernel");
            return dispatch(source.newComputePipelineStateWithDescriptor(descriptor, options..., &error));
        }
        case Use::Render: {
            auto descriptor = drawing<NYQ4RenderPipelineDescriptor>();
            descriptor.vertexFunctionDescriptor = named("vertex");
            return require(source.newRenderPipelineStateWithDescriptor(descriptor, options..., &error) || error);
        }
        case Use::Mesh: {
            auto descriptor = drawing<NYQ4MeshRenderPipelineDescriptor>();
            descriptor.objectFunctionDescriptor = named("object");
            descriptor.meshFunctionDescriptor = named("mesh");
            return require(source.newRenderPipelineStateWithDescriptor(descriptor, options..., &error) || error);
        }
        case Use::Tile: {
            NYQ4TileRenderPipelineDescriptor descriptor;
            descriptor.tileFunctionDescriptor = named("kernel");
            descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
            return require(source.newRenderPipelineStateWithDescriptor(descriptor, options..., &error) || error);
        }
        // Covers visible and intersection functions, which differ only in the name.
        default:
            const auto function = named(use == Use::VisibleFunction ? "shade" : "hit");
            addToKernel(source.newBinaryFunctionWithDescriptor({.functionDescriptor = function}, options..., &error));
    }
}

// Reads the image as one compiler reply, or else as an array whose members are checked in the same
// way. A common section of exactly `kMaxCommonSize` is still accepted, and bytes that are neither
// a reply nor an array count as asking for nothing.
bool asksForMuchMemory(Input image) {
    if (ZQKDeserializedReply reply; reply.deserialize(image)) {
        return reply.section(ReplySection::Common).size > kMaxCommonSize;
    }
    ZQKReplyArray array;
    // Only looks into members smaller than the array, as a malformed array can contain itself.
    return array.deserialize(image) && std::ranges::any_of(array.members(), [&](Input member) {
               return member.size() < image.size() && asksForMuchMemory(member);
           });
}

// Reads the file into a store of its own to see the images in it. Callers ask this before they
// build anything, and one demanding program rules out the whole file, even if no pipeline would
// use that program.
bool isAffordable(Kind kind) {
    ProgramStore store(kind);
    store.read(file.path, nullptr);
    return std::ranges::none_of(store.programs(),
                                [](const auto& entry) { return asksForMuchMemory(*entry.second.image); });
}

/// Builds pipelines directly from the archive, and through a compiler that looks up programs in it.
void useArchive(Use use) {
    const auto archive = driver().device->newArchiveWithURL(file.path, nullptr);
    if (archive && isAffordable(Kind::BinaryArchive)) {
        build(use, *archive);
        build(use, *driver().compiler, NYQ4CompilerTaskOptions{.lookupArchives = {archive}});
    }
}

// Loading must give either a library or an error. "caller" is then built with the library
// preloaded, which makes the linker look up "exported" and "counter" in whatever the file holds.
void useDynamicLibrary() {
    Ref<NYQError> error;
    const auto library = driver().device->newDynamicLibraryWithURL(file.path, &error);
    require(library || error);
    if (library && isAffordable(Kind::DynamicLibrary)) {
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = driver().library->newFunctionWithName("caller");
        descriptor.preloadedLibraries = {library};
        dispatch(driver().device->newComputePipelineStateWithDescriptor(descriptor, &error));
    }
}

// Drops all results, as it is enough that the calls return. A name that the library lists must
// also lead to a function, because the result is used without a check for null.
void useLibraryData(const NYQData& data) {
    if (const auto library = driver().device->newLibraryWithData(data, nullptr)) {
        library->installName();
        for (const std::string& name : library->functionNames()) {
            library->newFunctionWithName(name)->functionType();
        }
    }
}

// Writes the choices first, as LLVMFuzzerTestOneInput() takes them before it uses the rest.
void addSeed(SeedFolder& seeds, Choices choices, Input rest) {
    std::vector<uint8_t> seed = inputOf(choices);
    seed.insert(seed.end(), rest.begin(), rest.end());
    seeds.add(seed);
}

/// Adds the archive or library at `file.path` as a seed, and each compiled program in it as another.
Programs addSeedsOfFile(SeedFolder& seeds, Kind kind, Form fileForm, Form imageForm, uint8_t use) {
    // Leaves out the checksum, because ScratchFile::write() puts a new one in front when the seed
    // is used.
    addSeed(seeds, {uint8_t(fileForm), use}, Input(*readFile(file.path)).subspan(sizeof(NYQHash)));
    ProgramStore store(kind);
    require(store.read(file.path, nullptr) && !store.programs().empty());
    // The index counts programs in the order of the map, as ScratchFile::write() does, so each
    // seed puts an image back in the place it came from.
    for (uint8_t index = 0; const auto& [key, program] : store.programs()) {
        addSeed(seeds, {uint8_t(imageForm), use, index++}, *program.image);
    }
    // Returned so that the caller can keep the programs as the good set for the image forms.
    return store.programs();
}

}  // namespace

// Makes a valid file for each form and keeps its programs in the driver. This has to happen before
// the first input, as the image forms start from those programs.
extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    SeedFolder seeds(*argc, *argv);
    NYQDevice& device = *driver().device;
    for (uint8_t use = 0; use < uint8_t(Use::kCount); ++use) {
        const auto archive = device.newBinaryArchiveWithDescriptor({}, nullptr);
        const auto compiler = device.newCompilerWithDescriptor({.destinationBinaryArchive = archive}, nullptr);
        // The compiler adds what it compiles to `archive`, which is why the archive is serialized
        // only after this call.
        build(Use{use}, *compiler, NYQ4CompilerTaskOptions{});
        require(archive->serializeToURL(file.path, nullptr));
        driver().goodArchives[use] =
            addSeedsOfFile(seeds, Kind::BinaryArchive, Form::ArchiveFile, Form::ArchiveImage, use);
    }

    const auto exports = device.newLibraryWithSource(kExports, nullptr);
    require(device.newDynamicLibrary(*exports, nullptr)->serializeToURL(file.path, nullptr));
    driver().goodLibrary = addSeedsOfFile(seeds, Kind::DynamicLibrary, Form::LibraryFile, Form::LibraryImage, 0);
    // This form is loaded from memory and not through the scratch file, so it has no checksum to
    // remove.
    addSeed(seeds, {uint8_t(Form::LibraryData)}, *exports->libraryData());

    // One Float attribute with a stride of 4 bytes. The same layout goes into a compute script as
    // stage input and into a render script as vertex descriptor.
    NYQStageInputDescriptor input;
    input.attributes[0].format = NYQAttributeFormat::Float;
    input.layouts[0].stride = 4;
    NYQComputePipelineDescriptor compute;
    compute.stageInputDescriptor = input;
    NYQRenderPipelineDescriptor render;
    render.vertexDescriptor = input;
    addSeed(seeds, {uint8_t(Form::Script)}, *newPipelineScript(compute));
    addSeed(seeds, {uint8_t(Form::Script)}, *newPipelineScript(render));
    return 0;
}

// The form is reduced modulo 6, so 8 selects LibraryFile. For the file forms the input is
// everything behind the checksum. For the image forms a valid file is built around it, so the
// fuzzer reaches the parsing of programs without having to get the container right.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Input input(data, size);
    const auto choices = take<Choices>(input);
    const auto use = Use(choices.use % uint8_t(Use::kCount));
    switch (Form(choices.form % uint8_t(Form::kCount))) {
        case Form::ArchiveFile:
            file.write(input);
            useArchive(use);
            break;
        case Form::ArchiveImage:
            file.write(Kind::BinaryArchive, driver().goodArchives[size_t(use)], choices.image, input);
            useArchive(use);
            break;
        case Form::LibraryFile:
            file.write(input);
            useDynamicLibrary();
            break;
        case Form::LibraryImage:
            file.write(Kind::DynamicLibrary, driver().goodLibrary, 0, input);
            useDynamicLibrary();
            break;
        case Form::LibraryData: useLibraryData(makeData(input.data(), input.size())); break;
        default: GetSerializedVertexFormat(bytesOf(makeData(input.data(), input.size())));
    }
    return 0;
}
