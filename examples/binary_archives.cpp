// A kernel is compiled for two values of a function constant, and a binary archive saves the programs. Loaded again, as
// at an application's next start, it has both, but none for a third value.
#include <nyxel/nyxel.h>

#include <cstdio>

using namespace nyxel;

namespace {

// A relative path, so the archive is written to and read from the working directory.
constexpr char kPath[] = "kernels.archive";

// Describes the pipeline for one value of the constant. For 2 rounds, the function is specialized
// as "blur_2" with the single byte 2. The same description is used for saving and for looking up,
// so that both name the same program.
NYQComputePipelineDescriptor blurOf(NYQLibrary& library, uint8_t rounds, const Ref<NYQBinaryArchive>& archive,
                                    Ref<NYQError>* error) {
    const NYQFunctionDescriptor function{
        .name = "blur", .specializedName = "blur_" + std::to_string(rounds), .constantValues = {{"rounds", {rounds}}}};
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction = library.newFunctionWithDescriptor(function, nullptr, error);
    descriptor.binaryArchives = {archive};
    return descriptor;
}

}  // namespace

bool binary_archives(NYQDevice& device) {
    Ref<NYQError> error;
    const auto fail = [&] {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    };
    const auto library = device.newLibraryWithSource(R"({functions: [{name: "blur", buffers: [0]}]})", &error);
    // Without a library there is no archive either, so one check covers both, and `error` is that
    // of the call that failed.
    const auto saved = library ? device.newBinaryArchiveWithDescriptor({}, &error) : nullptr;
    if (!saved) {
        return fail();
    }
    for (const uint8_t rounds : {1, 2}) {
        if (!saved->addComputePipelineFunctionsWithDescriptor(blurOf(*library, rounds, saved, &error), &error)) {
            return fail();
        }
    }
    if (!saved->serializeToURL(kPath, &error)) {
        return fail();
    }
    std::printf("%s holds the kernel for 1 and for 2 rounds.\n", kPath);

    const auto loaded = device.newBinaryArchiveWithDescriptor({.url = kPath}, &error);
    if (!loaded) {
        return fail();
    }
    for (const uint8_t rounds : {1, 2, 3}) {
        // Clears the previous error, so that the message printed below belongs to this value.
        error = nullptr;
        const auto pipeline = device.newComputePipelineStateWithDescriptor(
            blurOf(*library, rounds, loaded, &error), NYQPipelineOption::kFailOnBinaryArchiveMiss, nullptr, &error);
        std::printf("blur_%u: %s\n", rounds, pipeline ? "found" : error->localizedDescription().c_str());
        // 1 and 2 must be found and 3 must not. The option above makes a miss fail instead of
        // compiling the kernel, which would hide it.
        if (bool(pipeline) != (rounds < 3)) {
            return false;
        }
    }
    return true;
}
