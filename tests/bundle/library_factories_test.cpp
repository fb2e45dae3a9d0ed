/*
 * Takes a library through the device's different entrances (source text, file, raw data,
 * descriptor) and checks that what one has compiled another can load again with the same function
 * names. Telemetry shows whether a library was counted as compiled from source or offline. The
 * test that changes the global locale does so in a child process, so that the others never see it.
 */
#include "platform/compiler_service/probe.h"
#include "platform/system/host.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"

#include <nyxel/library.h>

#include <filesystem>
#include <fstream>
#include <locale>

namespace ZQV {
namespace {

using LibraryFactoriesTest = DeviceTest;

TEST_F(LibraryFactoriesTest, ALibraryCompiledInTheBackgroundCanBeShippedAsTheDefaultOne) {
    Ref<NYQLibrary> compiled;
    device->newLibraryWithSource(R"({functions: [{name: "main", type: Kernel}]})",
                                 [&](Ref<NYQLibrary> library, Ref<NYQError>) { compiled = library; });
    // The callback writes `compiled` through a reference, so the test must wait here before it
    // reads it.
    sys::waitUntilIdle();
    ASSERT_TRUE(compiled);
    EXPECT_TRUE(core.telemetry.usage().has(Usage::SourceCompile));

    // The process number keeps parallel runs out of each other's folder. The same string becomes
    // the main bundle's path, from which newDefaultLibrary is to find the file.
    const std::string folder = sys::host().mainBundle.path = testing::TempDir() + "program" + std::to_string(getpid());
    const std::string path = folder + "/default.nyxellib";
    Ref<NYQError> error;
    EXPECT_FALSE(device->newLibraryWithFile(path, &error));
    EXPECT_EQ(error->code(), toUnderlying(NYQLibraryError::FileNotFound));

    std::filesystem::create_directories(folder);
    std::ofstream file(path, std::ios::binary);
    std::ranges::copy(bytesOf(compiled->libraryData()), std::ostreambuf_iterator(file));
    // Closed before it is loaded, since the stream may still hold the last bytes.
    file.close();
    EXPECT_EQ(device->newDefaultLibrary()->functionNames(), compiled->functionNames());
    EXPECT_TRUE(core.telemetry.usage().has(Usage::OfflineCompile));
    std::filesystem::remove_all(folder);
}

TEST_F(LibraryFactoriesTest, FractionsAreReadWhereACommaDividesThem) {
    struct Comma : std::numpunct<char> {
        char do_decimal_point() const override { return ','; }
    };
    test::runInChildProcess([&] {  // The first source decides how defaults are read.
        // The locale owns the facet and deletes it. A parser that followed this locale would stop
        // at the 1 of 1.5.
        std::locale::global(std::locale(std::locale::classic(), new Comma));
        Ref<NYQError> error;
        EXPECT_TRUE(device->newLibraryWithSource(
            R"({functions: [{name: "main", constant_samplers: [{lod_min_clamp: 1.5}]}]})", &error));
    });
}

TEST_F(LibraryFactoriesTest, ALibraryFromDataCountsAsCompiledOffline) {
    const auto compiled = device->newLibraryWithSource(R"({functions: [{name: "main", type: Kernel}]})", nullptr);
    // Were the flag set already, the check after newLibraryWithData would prove nothing.
    EXPECT_FALSE(core.telemetry.usage().has(Usage::OfflineCompile));
    EXPECT_EQ(device->newLibraryWithData(compiled->libraryData(), nullptr)->functionNames(), compiled->functionNames());
    EXPECT_TRUE(core.telemetry.usage().has(Usage::OfflineCompile));

    Ref<NYQError> error;
    EXPECT_FALSE(device->newLibraryWithData(makeData({1, 2, 3}), &error));
    EXPECT_TRUE(error);
}

TEST_F(LibraryFactoriesTest, ADynamicLibraryIsCompiledWithTheOptionsOfItsDescriptor) {
    const CompilerProbe probe;
    const auto library =
        device->newLibraryWithSource(R"({install_name: "f", functions: [{name: "f", type: Visible}]})", nullptr);
    // With two different values, a fixed one in the compiler's request would fail in one of the
    // rounds.
    for (const NYQPipelineOptions options : {NYQPipelineOptions(0), NYQPipelineOption::kDebugInstrumentation}) {
        EXPECT_TRUE(device->newDynamicLibraryWithDescriptor({.library = library, .options = options}, nullptr));
        EXPECT_EQ(probe.requests().back().options, options);
    }
}

}  // namespace
}  // namespace ZQV
