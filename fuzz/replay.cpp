// Replaces libFuzzer's main program: runs a fuzz target once for each input in the given folders.
#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <vector>

/// Optional. Writes the target's own seeds to the first folder in `argv`.
extern "C" [[gnu::weak]] int LLVMFuzzerInitialize(int* argc, char*** argv);
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

namespace {

namespace fs = std::filesystem;

size_t replay(const fs::path& folder) {
    size_t count = 0;
    std::error_code absent;
    // A folder that cannot be opened sets `absent` and yields no files, so it adds 0 instead of
    // ending the program with an exception.
    for (const fs::path& path : fs::directory_iterator(folder, absent)) {
        // Printed before the run, so if the target aborts, the last name in the log is the input
        // that caused it.
        std::cerr << path.filename().string() << '\n';
        std::vector<char> input(fs::file_size(path));
        std::ifstream(path, std::ios::binary).read(input.data(), std::ssize(input));
        LLVMFuzzerTestOneInput(reinterpret_cast<const uint8_t*>(input.data()), input.size());
        ++count;
    }
    return count;
}

size_t replayOwnSeeds(char* program) {
    // mkdtemp() replaces the X's in place, so the path must be a modifiable string.
    std::string folder = fs::temp_directory_path() / "nyxel-seeds-XXXXXX";
    // The weak function's address is null if the target defines none.
    if (!LLVMFuzzerInitialize || !mkdtemp(folder.data())) {
        return 0;
    }
    char* arguments[] = {program, folder.data(), nullptr};
    char** argv = arguments;
    int argc = 2;
    LLVMFuzzerInitialize(&argc, &argv);
    const size_t count = replay(folder);
    fs::remove_all(folder);
    return count;
}

}  // namespace

int main(int argc, char** argv) {
    size_t count = replayOwnSeeds(argv[0]);
    for (int i = 1; i < argc; ++i) {
        count += replay(argv[i]);
    }
    std::cout << "Replayed " << count << " inputs\n";
    // Fails without inputs, so that a mistyped folder does not look like success.
    return count != 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}
