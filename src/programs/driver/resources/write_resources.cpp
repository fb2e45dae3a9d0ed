// A build step: writes the driver's compiled shaders and its runtime library into the folder that it is given.
#include "compiler/keys/zqvs_driver_keys.h"
#include "compiler/zqva_compiler.h"
#include "compiler/zqva_compiler_target.h"
#include "hardware/shader/zqvs_driver_intersection_functions.h"
#include "platform/nyxel/file.h"
#include "platform/nyxel/library.h"
#include "platform/system/log.h"

namespace ZQV {
namespace {

using KeyVisitor = sys::FunctionRef<void(const ProgramKey&)>;

// Visits one key for each word from 0 up to, but not including, `count`: a count of 4 visits words
// 0, 1, 2 and 3. `Key` must be constructible from a single word.
template <class Key>
void visitWords(KeyVisitor visit, uint32_t count) {
    for (uint32_t word = 0; word < count; ++word) {
        visit(Key(word));
    }
}

// Uber keys come from the key types' own enumerations, so a variant added there is compiled here
// with no change to this function.
void visitPassKeys(KeyVisitor visit) {
    visit(BackgroundObjectProgramKey());
    // `key` is a copy, so it can be changed between the two visits. Each enumerated key is
    // compiled as it stands and again with slabs on.
    for (BackgroundObjectProgramKey key : BackgroundObjectProgramKey::enumerateUberKeys()) {
        visit(key);
        key.ds.state.useSlabs = 1;
        visit(key);
    }
    visit(EndOfTileProgramKey());
    std::ranges::for_each(EndOfTileProgramKey::enumerateUberKeys(), visit);
    visitWords<TileDispatchVertexProgramKey>(visit, 8);
    visitWords<PassthroughObjectProgramKey>(visit, 4);
    visitWords<TessellationObjectProgramKey>(visit, 2);
}

void visitBlitKeys(KeyVisitor visit) {
    // The common word comes first, then one word for each usual texel size. Each word in this list
    // is compiled both as a compute clear and as a vertex clear.
    std::vector<uint32_t> fastClearWords{FastClearWord::kCommon};
    std::ranges::transform(FastClearWord::kUsualTexelSizes, std::back_inserter(fastClearWords),
                           FastClearWord::forTexelSize);
    for (const uint32_t word : fastClearWords) {
        visit(BlitFastClearProgramKey(word));
        visit(BlitVertexFastClearProgramKey(word));
    }
    // The header copy is compiled only in the compute form, so it stays out of the list above.
    visit(BlitFastClearProgramKey(FastClearWord::kHeaderCopy));
    for (const uint32_t word : {0, 1, 2, 4}) {
        visit(BlitSparseProgramKey(word));
    }
    visitWords<UberBlitProgramKey>(visit, kUberBlitKindCount);
}

void visitRayTracingKeys(KeyVisitor visit) {
    using namespace RaytracingConstantsCommon;
    visitWords<BVHBuilderProgramKey>(visit, BVHKernelWord::kKernelCount);
    // The bound is inclusive, unlike those of the other loops here: `kLastAlternative` is itself a
    // kernel with an alternative form. The first loop has already visited the plain form of every
    // kernel.
    for (uint32_t kernel = BVHKernelWord::kFirstAlternative; kernel <= BVHKernelWord::kLastAlternative; ++kernel) {
        visit(BVHBuilderProgramKey(kernel | BVHKernelWord::kAlternative));
    }
    for (const DriverIntersectionShaderInfo& info : RaytracingConstantsGen1::getCommonDriverIntersectionShaderInfos()) {
        visit(DriverIntersectionProgramKey(info.keyWord()));
    }
    // Visits the full product of sets and programs, so the number of compiles is `kEmulationSets`
    // times `kEmulationProgramsPerSet`.
    for (uint32_t set = 0; set < kEmulationSets; ++set) {
        for (uint32_t program = 0; program < kEmulationProgramsPerSet; ++program) {
            visit(DriverIFBEmulationProgramKey(emulationKeyWord(set, program)));
        }
    }
}

// Decides what the shader cache holds: a program whose key isn't visited here isn't compiled into
// it. `visit` only refers to the caller's callable, which must outlive this call.
void visitPrecompiledKeys(KeyVisitor visit) {
    using enum _ZQKStreamToken;
    for (const _ZQKStreamToken program :
         {RenderPatchExecution, RenderRangeExecution, ComputeRangeExecution, ComputePatchExecution,
          ClearVisibilityVertex, PassthroughVertex, ThreadgroupSizeOptimization, ComputeProgressMarker,
          DummyFeedbackFragment, RateMapPatchVertex}) {
        visit(BareProgramKey(program));
    }
    visitPassKeys(visit);
    visitBlitKeys(visit);
    visitRayTracingKeys(visit);
}

// Opens a cache at the target's path, runs every precompiled key through a compiler attached to
// that cache, and then saves it. Any failure ends the process, so the steps after it don't run.
void writeDriverShaders(const std::string& folder) {
    const NYQTargetDeviceInfo target = targetDeviceInfo(kQ7TRevisionA0);
    const auto cache = _NYQPipelineCache::initWithFilePath(
        sys::format("%s/%s.%s", folder.c_str(), kDriverShaderResource, target.targetName), false, target);
    const auto service = NYQCompiler::initWithTargetData(compilerConfiguration(target.targetArchitecture, folder));
    if (!service) {
        sys::crash("Cannot load the compiler back end");
    }
    const Compiler compiler(service, cache, nullptr);
    // Looks only at the error. The reply goes unused, because the result that counts is the one in
    // the cache.
    const auto check = [](const ZQKDeserializedReply&, NYQCompilerError error, const std::string& message) {
        if (error != NYQCompilerError::NoError) {
            sys::crash("Cannot compile a driver program: %s", message.c_str());
        }
    };
    // The final `false` asks for a synchronous compile, so each program is done before the next
    // starts and all are done before `save()` runs.
    visitPrecompiledKeys([&](const ProgramKey& key) { compiler.compileProgram(key, {}, check, false); });
    if (Ref<NYQError> error; !cache->save(&error)) {
        sys::crash("%s", error->localizedDescription().c_str());
    }
}

/// The library is empty, as compiled functions call no run-time functions.
void writeRuntimeLibrary(const std::string& folder) {
    // `data` is a named local because the span passed to `writeFile()` only points into it.
    const NYQData data = _NYQLibrary::initWithSource(nullptr, R"({install_name: "nyxel_rt"})", nullptr)->libraryData();
    if (!writeFile(folder + "/nyxel_rt.nyxellib", std::array{std::span(*data)})) {
        sys::crash("Cannot write the runtime library");
    }
}

}  // namespace
}  // namespace ZQV

int main(int count, char** arguments) {
    // `count` includes the program's own name, so 2 means exactly one argument, the folder.
    if (count != 2) {
        nyxel::sys::crash("Usage: %s FOLDER", arguments[0]);
    }
    ZQV::writeDriverShaders(arguments[1]);
    ZQV::writeRuntimeLibrary(arguments[1]);
}
