#include "platform/compiler_service/program_store.h"

#include "platform/compiler_service/program_store_generated.h"
#include "platform/nyxel/file.h"
#include "platform/system/digest.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <random>

namespace nyxel {
namespace {

namespace fs = std::filesystem;

const stored::Store* verifiedStore(std::span<const uint8_t> file) {
    if (file.size() < sizeof(NYQHash) || file.size() >= FLATBUFFERS_MAX_BUFFER_SIZE) {
        return nullptr;
    }
    const auto contents = file.subspan(sizeof(NYQHash));
    flatbuffers::Verifier verifier(contents.data(), contents.size());
    const bool intact =
        std::ranges::equal(file.first(sizeof(NYQHash)), sys::Sha256::of(contents.data(), contents.size()));
    return intact && stored::VerifyStoreBuffer(verifier) ? stored::GetStore(contents.data()) : nullptr;
}

std::vector<uint8_t> bytesIn(const flatbuffers::Vector<uint8_t>* bytes) {
    return bytes ? std::vector<uint8_t>(bytes->begin(), bytes->end()) : std::vector<uint8_t>();
}

bool writeFile(const fs::path& path, std::span<const uint8_t> checksum, std::span<const uint8_t> contents) {
    std::ofstream file(path, std::ios::binary);
    for (const auto part : {checksum, contents}) {
        file.write(reinterpret_cast<const char*>(part.data()), static_cast<std::streamsize>(part.size()));
    }
    file.close();
    return file.good();
}

/// The file behind the path's links, or nothing where no other file can take its place: a device, a pipe, a file that
/// is named by its descriptor, or one in a folder that takes no new files.
std::optional<fs::path> replaceableFile(const std::string& path) {
    std::error_code failure;
    const fs::file_status status = fs::status(path, failure);
    if (!fs::status_known(status) || (fs::exists(status) && !fs::is_regular_file(status))) {
        return std::nullopt;
    }
    fs::path file = path;
    while (fs::is_symlink(fs::symlink_status(file, failure))) {
        if (file.string().starts_with("/dev/fd/") || file.string().starts_with("/proc/")) {
            return std::nullopt;
        }
        file = file.parent_path() / fs::read_symlink(file, failure);
    }
    const fs::path folder = file.has_parent_path() ? file.parent_path() : ".";
    return access(folder.c_str(), W_OK) == 0 ? std::optional(file) : std::nullopt;
}

/// Until all has been written, the path holds what it did.
bool replaceFile(const std::string& path, std::span<const uint8_t> checksum, std::span<const uint8_t> contents) {
    const std::optional<fs::path> file = replaceableFile(path);
    if (!file) {
        return writeFile(path, checksum, contents);
    }
    std::random_device random;
    const fs::path fresh = file->string() + "." + std::to_string(random()) + std::to_string(random());
    std::error_code failure;
    bool written = writeFile(fresh, checksum, contents);
    if (written) {
        if (const fs::file_status earlier = fs::status(*file, failure); fs::exists(earlier)) {
            fs::permissions(fresh, earlier.permissions(), failure);
        }
        fs::rename(fresh, *file, failure);
        written = !failure;
    }
    if (!written) {
        fs::remove(fresh, failure);
    }
    return written;
}

}  // namespace

std::optional<ProgramStore::Program> ProgramStore::find(const Key& key) const {
    const std::lock_guard guard(mutex_);
    const auto entry = programs_.find(key);
    return entry == programs_.end() ? std::nullopt : std::optional(entry->second);
}

void ProgramStore::add(Key key, Program program) {
    const std::lock_guard guard(mutex_);
    programs_.insert_or_assign(std::move(key), std::move(program));
}

std::map<ProgramStore::Key, ProgramStore::Program> ProgramStore::programs() const {
    const std::lock_guard guard(mutex_);
    return programs_;
}

bool ProgramStore::read(const std::string& path, Ref<NYQError>* error) {
    const auto file = readFile(path);
    if (!file) {
        setError(error, NYQLibraryError::FileNotFound, "Cannot read " + path);
        return false;
    }
    const stored::Store* store = verifiedStore(*file);
    if (!store || Kind{store->kind()} != kind_ || store->target() != target_) {
        setError(error, NYQLibraryError::InvalidData, path + " is damaged, or was made for something else");
        return false;
    }
    for (const stored::Program* program : *store->programs()) {
        add({bytesIn(program->key()), bytesIn(program->driver_key())},
            {makeData(program->image()->data(), program->image()->size()), NYQFunctionType{program->type()}});
    }
    return true;
}

bool ProgramStore::write(const std::string& path, Ref<NYQError>* error) const {
    flatbuffers::FlatBufferBuilder builder;
    std::vector<flatbuffers::Offset<stored::Program>> offsets;
    for (const auto& [key, program] : programs()) {
        offsets.push_back(stored::CreateProgramDirect(builder, &key.identifier, static_cast<uint32_t>(program.type),
                                                      program.image.get(),
                                                      key.driverKey.empty() ? nullptr : &key.driverKey));
    }
    builder.Finish(stored::CreateStoreDirect(builder, static_cast<uint8_t>(kind_), target_, &offsets));
    const NYQHash checksum = sys::Sha256::of(builder.GetBufferPointer(), builder.GetSize());

    if (!replaceFile(path, checksum, {builder.GetBufferPointer(), builder.GetSize()})) {
        setError(error, NYQLibraryError::CannotWrite, "Cannot write " + path);
        return false;
    }
    return true;
}

}  // namespace nyxel
