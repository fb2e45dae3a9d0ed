#include "platform/compiler_service/program_store.h"

#include "platform/compiler_service/program_store_generated.h"
#include "platform/nyxel/file.h"
#include "platform/system/digest.h"

namespace nyxel {
namespace {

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
        if (error || kind_ != Kind::BinaryArchive) {  // Don't log a missing archive: a first run has none.
            setError(error, NYQLibraryError::FileNotFound, "Cannot read " + path);
        }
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

    if (!writeFile(path, std::array<std::span<const uint8_t>, 2>{checksum, builder.GetBufferSpan()})) {
        setError(error, NYQLibraryError::CannotWrite, "Cannot write " + path);
        return false;
    }
    return true;
}

}  // namespace nyxel
