/*
 * Builds throwaway bundle folders on disk and checks what NYQBundle reads from them and which
 * error each incomplete bundle gives. The fixture makes the folder before a test and removes it
 * afterwards; tests fill it through `write` and look at failures through `errorCode`. The error
 * test completes the bundle step by step, so that each attempt gets one stage further than the one
 * before.
 */
#include "platform/nyxel/bundle.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace nyxel {
namespace {

class BundleTest : public testing::Test {
protected:
    BundleTest() { std::filesystem::create_directories(path + "/Resources"); }
    ~BundleTest() override { std::filesystem::remove_all(path); }

    void write(const std::string& name, const std::string& text) { std::ofstream(path + "/" + name) << text; }
    // Call this only after a failure has filled `error`, since it is dereferenced unchecked.
    NYQBundleError errorCode() const { return static_cast<NYQBundleError>(error->code()); }

    // The process id keeps test programs that run at the same time out of each other's folder.
    const std::string path = testing::TempDir() + testing::UnitTest::GetInstance()->current_test_info()->name() +
                             std::to_string(getpid()) + ".bundle";
    Ref<NYQError> error;
};

TEST_F(BundleTest, FindsInfoValuesAndResources) {
    write("Info", "# A = comment\nBundleIdentifier = org.example\nBundleExecutable=x.so\nOuter.Inner =  1 \n");
    write("Resources/ds.code", "");
    const NYQBundle* bundle = NYQBundle::open(path);
    ASSERT_TRUE(bundle);
    EXPECT_EQ(bundle, NYQBundle::open(path));
    EXPECT_EQ(bundle->bundleIdentifier(), "org.example");
    EXPECT_EQ(bundle->infoValue("Outer.Inner"), "1");
    // The line is skipped as a whole and does not become a key "# A".
    EXPECT_FALSE(bundle->infoValue("# A"));
    EXPECT_EQ(bundle->pathForResource("ds", "code"), path + "/Resources/ds.code");
    EXPECT_FALSE(bundle->pathForResource("ds", "other"));
}

TEST_F(BundleTest, SaysWhatIsWrongWithABundle) {
    EXPECT_FALSE(NYQBundle::open(path, &error));
    EXPECT_EQ(errorCode(), NYQBundleError::NotFound);

    write("Info", "BundleIdentifier = org.example\n");
    EXPECT_FALSE(NYQBundle::open(path, &error));
    EXPECT_EQ(errorCode(), NYQBundleError::BadInfo);

    write("Info", "BundleIdentifier = org.example\nBundleExecutable = x.so\n");
    EXPECT_FALSE(NYQBundle::open(path)->newDevice(0, &error));
    EXPECT_EQ(errorCode(), NYQBundleError::CannotLoad);

    // The link leads to a library that does load, so the failure moves on from loading to the
    // search for the entry point.
    const auto platformLibrary = std::filesystem::path(NYQBundle::systemDriverPath()).replace_filename("libnyxel.so");
    std::filesystem::create_symlink(platformLibrary, path + "/x.so");
    EXPECT_FALSE(NYQBundle::open(path)->newDevice(0, &error));
    EXPECT_EQ(errorCode(), NYQBundleError::NoEntryPoint);
}

}  // namespace
}  // namespace nyxel
