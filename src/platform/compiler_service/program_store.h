// Compiled programs by key, in the file format of pipeline caches, binary archives and dynamic libraries.
#pragma once

#include <nyxel/library.h>

#include <mutex>
#include <optional>

namespace nyxel {

/// Thread-safe.
class ProgramStore {
public:
    enum class Kind : uint8_t { PipelineCache = 1, BinaryArchive, DynamicLibrary };
    struct Key {
        std::vector<uint8_t> identifier;
        /// The driver's compile settings that change the program's code.
        std::vector<uint8_t> driverKey{};

        auto operator<=>(const Key&) const = default;
    };
    struct Program {
        NYQData image;
        NYQFunctionType type{};
    };

    explicit ProgramStore(Kind kind, uint32_t target = 0) : kind_(kind), target_(target) {}

    std::optional<Program> find(const Key& key) const;
    void add(Key key, Program program);
    std::map<Key, Program> programs() const;

    /// Returns false, with nothing changed, if the file is damaged, for another GPU, or of another Kind.
    bool read(const std::string& path, Ref<NYQError>* error);
    /// Equal contents give identical files.
    bool write(const std::string& path, Ref<NYQError>* error) const;

private:
    const Kind kind_;
    const uint32_t target_;
    mutable std::mutex mutex_;
    std::map<Key, Program> programs_;
};

inline void setError(Ref<NYQError>* error, NYQLibraryError code, std::string description) {
    setError(error, kNYQLibraryErrorDomain, static_cast<int64_t>(code), std::move(description));
}

}  // namespace nyxel
