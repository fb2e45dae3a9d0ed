// Finds members of a descriptor that a test doesn't cover, so that none is forgotten when it is added later.
#pragma once

#include <array>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace nyxel::test {

/// Finds members of `Struct`, including inherited ones, that a test has not passed to note().
template <class Struct>
class MemberCoverage {
public:
    explicit MemberCoverage(const Struct& object) : start_(reinterpret_cast<uintptr_t>(&object)) {}

    /// Ignores anything that is not a member of the object.
    void note(const auto& member) {
        const uintptr_t offset = reinterpret_cast<uintptr_t>(std::addressof(member)) - start_;
        if (offset < sizeof(Struct)) {
            std::memset(&noted_[offset], 1, sizeof member);
        }
    }

    /// Describes the first member that has not been noted, or returns an empty string.
    std::string missing() const {
        const auto isMember = memberBytes();
        for (size_t offset = std::is_polymorphic_v<Struct> ? sizeof(void*) : 0; offset < sizeof(Struct); ++offset) {
            if (isMember[offset] && !noted_[offset]) {
                return "the member at byte " + std::to_string(offset);
            }
        }
        return "";
    }

private:
    using Bytes = std::array<unsigned char, sizeof(Struct)>;

    /// Raw bytes for a Struct. Without the union, GCC 12's __builtin_clear_padding() clears the wrong ones.
    union Storage {
        Storage() {}
        ~Storage() {}

        Struct object;
    };

    /// Marks the bytes that are not padding. All are 0 if the compiler doesn't support this.
    static Bytes memberBytes() {
        Bytes marks{};
#if __has_builtin(__builtin_clear_padding)
        Storage storage;
        std::memset(static_cast<void*>(&storage), 0xFF, sizeof storage);
        __builtin_clear_padding(&storage);
        std::memcpy(marks.data(), &storage, sizeof storage);
#endif
        return marks;
    }

    const uintptr_t start_;
    Bytes noted_{};
};

}  // namespace nyxel::test
