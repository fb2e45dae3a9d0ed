#include "platform/nyxel/file.h"

#include "platform/system/log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <random>
#include <utility>

namespace nyxel {
namespace {

namespace fs = std::filesystem;

class OpenFile {
public:
    OpenFile(const fs::path& path, int flags, mode_t mode = 0)
        : descriptor_(open(path.c_str(), flags | O_CLOEXEC, mode)) {}
    ~OpenFile() { close(); }
    OpenFile(const OpenFile&) = delete;

    explicit operator bool() const { return descriptor_ >= 0; }
    int descriptor() const { return descriptor_; }
    /// Returns false if bytes that seemed to be written are lost.
    bool close() { return descriptor_ < 0 || ::close(std::exchange(descriptor_, -1)) == 0; }

private:
    int descriptor_;
};

template <class Byte, class Move>
bool moveAll(std::span<Byte> bytes, Move move) {
    while (!bytes.empty()) {
        const ssize_t count = move(bytes.data(), bytes.size());
        if (count > 0) {
            bytes = bytes.subspan(static_cast<size_t>(count));
        } else if (count == 0 || errno != EINTR) {
            return false;
        }
    }
    return true;
}

bool writeParts(OpenFile file, std::span<const std::span<const uint8_t>> parts) {
    for (const std::span<const uint8_t> part : parts) {
        if (!moveAll(part, [&](auto... rest) { return write(file.descriptor(), rest...); })) {
            return false;
        }
    }
    return file && file.close();
}

}  // namespace

std::optional<std::vector<uint8_t>> readFile(const std::string& path) {
    const OpenFile file(path, O_RDONLY | O_NONBLOCK);  // Without O_NONBLOCK, this would wait for the writer of a pipe.
    struct stat status;
    if (!file || fstat(file.descriptor(), &status) != 0 || !S_ISREG(status.st_mode)) {
        return std::nullopt;
    }
    std::vector<uint8_t> bytes(static_cast<size_t>(status.st_size));
    const bool complete = moveAll(std::span(bytes), [&](auto... rest) { return read(file.descriptor(), rest...); });
    return complete ? std::optional(std::move(bytes)) : std::nullopt;
}

bool writeFile(const std::string& path, std::span<const std::span<const uint8_t>> parts) {
    std::error_code failure;
    const fs::file_status old = fs::status(path, failure);
    if (fs::exists(old) && !fs::is_regular_file(old)) {
        return writeParts(OpenFile(path, O_WRONLY), parts);
    }
    const fs::path target = fs::weakly_canonical(path, failure);  // Replaces a symbolic link's target, not the link.
    std::random_device random;
    const fs::path fresh = target.string() + sys::format(".%08x%08x", random(), random());
    const auto mode = fs::exists(old) ? static_cast<mode_t>(old.permissions()) & ACCESSPERMS : DEFFILEMODE;
    if (writeParts(OpenFile(fresh, O_WRONLY | O_CREAT | O_EXCL, mode), parts)) {
        if (fs::exists(old)) {
            chmod(fresh.c_str(), mode);  // Restores permissions that the process's umask has removed.
        }
        if (rename(fresh.c_str(), target.c_str()) == 0) {
            return true;
        }
    }
    unlink(fresh.c_str());
    return false;
}

}  // namespace nyxel
