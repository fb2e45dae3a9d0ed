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
    /// False if bytes that seemed to be written have been lost.
    bool close() { return descriptor_ < 0 || ::close(std::exchange(descriptor_, -1)) == 0; }

private:
    int descriptor_;
};

/// Calls `move` with what is left until all bytes have been moved, or one call moves none.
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

bool writeParts(OpenFile& file, std::span<const std::span<const uint8_t>> parts) {
    for (const std::span<const uint8_t> part : parts) {
        if (!moveAll(part, [&](auto... rest) { return write(file.descriptor(), rest...); })) {
            return false;
        }
    }
    return file.close();
}

fs::path folderOf(const fs::path& file) {
    return file.has_parent_path() ? file.parent_path() : ".";
}

/// Nothing if one of the links is the system's name for an open file: its owner waits for the bytes in that very file.
std::optional<fs::path> behindLinks(fs::path file) {
    std::error_code failure;
    for (fs::path target; !(target = fs::read_symlink(file, failure)).empty();) {
        if (fs::canonical(folderOf(file), failure).string().starts_with("/proc/")) {
            return std::nullopt;
        }
        file = folderOf(file) / target;
    }
    return file;
}

/// Nothing if no other file can take the place. `old` is null where there is none yet.
std::optional<bool> replaceFile(const std::string& path, const struct stat* old,
                                std::span<const std::span<const uint8_t>> parts) {
    const std::optional<fs::path> target = behindLinks(path);
    if (!target) {
        return std::nullopt;
    }
    std::random_device random;
    const fs::path fresh = folderOf(*target) / sys::format(".nyxel-%08x%08x", random(), random());
    OpenFile file(fresh, O_WRONLY | O_CREAT | O_EXCL, old ? old->st_mode & ACCESSPERMS : DEFFILEMODE);
    if (!file) {
        const bool forbidden = errno == EACCES || errno == EPERM || errno == EROFS;
        return forbidden ? std::nullopt : std::optional(false);
    }
    const bool alike = !old || (fchown(file.descriptor(), old->st_uid, old->st_gid) == 0 &&
                                fchmod(file.descriptor(), old->st_mode & ALLPERMS) == 0);
    const bool written = alike && writeParts(file, parts);
    if (written && rename(fresh.c_str(), target->c_str()) == 0) {
        return true;
    }
    unlink(fresh.c_str());
    return alike && !written ? std::optional(false) : std::nullopt;
}

}  // namespace

std::optional<std::vector<uint8_t>> readFile(const std::string& path) {
    const OpenFile file(path, O_RDONLY | O_NONBLOCK);  // A pipe without a writer must not hold the caller up.
    struct stat status;
    if (!file || fstat(file.descriptor(), &status) != 0 || !S_ISREG(status.st_mode)) {
        return std::nullopt;
    }
    std::vector<uint8_t> bytes(static_cast<size_t>(status.st_size));
    const bool complete = moveAll(std::span(bytes), [&](auto... rest) { return read(file.descriptor(), rest...); });
    return complete ? std::optional(std::move(bytes)) : std::nullopt;
}

bool writeFile(const std::string& path, std::span<const std::span<const uint8_t>> parts) {
    OpenFile old(path, O_WRONLY);
    if (!old && errno != ENOENT) {
        return false;
    }
    struct stat status;
    const bool isRegular = old && fstat(old.descriptor(), &status) == 0 && S_ISREG(status.st_mode);
    if (!old || isRegular) {
        if (const std::optional<bool> replaced = replaceFile(path, old ? &status : nullptr, parts)) {
            return *replaced;
        }
    }
    return old && (!isRegular || ftruncate(old.descriptor(), 0) == 0) && writeParts(old, parts);
}

}  // namespace nyxel
