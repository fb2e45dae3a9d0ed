// Archives, dynamic libraries and pipeline caches are one kind of file, which programs share by its path.
#include "platform/compiler_service/program_store.h"
#include "platform/nyxel/file.h"
#include "tests/support/process.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <csignal>
#include <filesystem>

namespace nyxel {
namespace {

namespace fs = std::filesystem;

// Gives each test a folder of its own. `save` and `sizeIn` use the same program identifier, so the
// size alone tells whose archive a reader has found.
class StoredFiles : public testing::Test {
protected:
    StoredFiles() { fs::create_directories(folder); }
    ~StoredFiles() override { fs::remove_all(folder); }

    /// Saves an archive with one program of `size` bytes.
    static bool save(const fs::path& path, size_t size) {
        ProgramStore store(ProgramStore::Kind::BinaryArchive);
        store.add({.identifier = {1}}, {makeData(std::vector<uint8_t>(size, 7))});
        return store.write(path, nullptr);
    }
    /// 0 if the file is refused.
    static size_t sizeIn(const fs::path& path) {
        ProgramStore store(ProgramStore::Kind::BinaryArchive);
        return store.read(path, nullptr) ? store.find({.identifier = {1}})->image->size() : 0;
    }
    // Counts all entries, so that a temporary file left behind by a save shows up.
    size_t filesInFolder() const { return std::distance(fs::directory_iterator(folder), fs::directory_iterator()); }
    /// The child has a folder of its own, and leaves the test without its destructor.
    void runInChildWithFolder(const std::function<void()>& testCase) {
        test::runInChildProcess([&] {
            testCase();
            fs::remove_all(folder);
        });
    }

    const fs::path folder = fs::temp_directory_path() /
                            (testing::UnitTest::GetInstance()->current_test_info()->name() + std::to_string(getpid()));
    // Must be declared after `folder`, from which it is made, since members are initialised in the
    // order of their declaration.
    const fs::path path = folder / "archive";
};

TEST_F(StoredFiles, AreAlwaysWholeWhileThreadsSaveThemConcurrently) {
    // A file caught half written would be refused and give 0, or give some other size. Neither is
    // in this list.
    constexpr size_t kSizes[] = {100, 300'000};
    // The readers need a file from their first round on, or they would get 0 before anything was
    // saved.
    ASSERT_TRUE(save(path, kSizes[0]));
    test::runOnThreads(4, [&](unsigned thread) {
        for (int round = 0; round < 100; ++round) {
            if (thread < 2) {
                EXPECT_TRUE(save(path, kSizes[thread]));
            } else {
                EXPECT_NE(std::ranges::find(kSizes, sizeIn(path)), std::end(kSizes));
            }
        }
    });
    EXPECT_EQ(filesInFolder(), 1u);
}

TEST_F(StoredFiles, StayAsTheyWereWhenAWriteFails) {
    ASSERT_TRUE(save(path, 100));
    runInChildWithFolder([&] {
        // Exceeding the limit would otherwise end the process by this signal. Ignored, it makes
        // the write fail with an error that `save` can report.
        std::signal(SIGXFSZ, SIG_IGN);
        // An archive with 100 bytes fits into this limit and one with 300,000 does not. The limit
        // applies to the whole process, hence the child.
        const rlimit limit{.rlim_cur = 4096, .rlim_max = 4096};
        ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
        EXPECT_FALSE(save(path, 300'000));
        // There is no earlier file at this path, so a failed save must leave nothing at all. The
        // count below still finds only the first archive.
        EXPECT_FALSE(save(folder / "other", 300'000));
        EXPECT_EQ(sizeIn(path), 100u);
        EXPECT_EQ(filesInFolder(), 1u);
    });
}

TEST_F(StoredFiles, KeepTheirModeAndTheLinksToThem) {
    const fs::path file = folder / "file";
    ASSERT_TRUE(save(file, 100));
    fs::create_symlink("file", path);
    fs::permissions(file, fs::perms{0666});
    // Saving through the link has to reach the file behind it. If the link itself were replaced,
    // `file` would keep its 100 bytes and `path` would no longer be a link.
    ASSERT_TRUE(save(path, 200));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms{0666});
    EXPECT_TRUE(fs::is_symlink(path));
    EXPECT_EQ(sizeIn(file), 200u);
}

TEST_F(StoredFiles, GoIntoAPipeOrADevice) {
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    // Nobody reads from the pipe yet, so this relies on an archive small enough for the pipe's
    // buffer. A larger one would block here.
    EXPECT_TRUE(save("/dev/fd/" + std::to_string(pipe[1]), 100));
    EXPECT_FALSE(readFile("/dev/fd/" + std::to_string(pipe[0]))) << "a pipe has no size, and is no archive";
    close(pipe[0]);
    close(pipe[1]);
    EXPECT_TRUE(save("/dev/null", 100));
}

}  // namespace
}  // namespace nyxel
