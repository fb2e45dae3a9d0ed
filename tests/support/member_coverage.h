// Tells which members of a descriptor a test has dealt with, so that one that is added later cannot be forgotten.
#pragma once

#include <array>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace nyxel::test {

/// For a test that passes each member of `Struct` to `note`, bases' members included.
template <class Struct>
class MemberCoverage {
public:
    explicit MemberCoverage(const Struct& object) : start_(reinterpret_cast<uintptr_t>(&object)) {}

    /// Takes members of the object only; others it passes over.
    void note(const auto& member) {
        const uintptr_t offset = reinterpret_cast<uintptr_t>(std::addressof(member)) - start_;
        if (offset < sizeof(Struct)) {
            std::memset(&noted_[offset], 1, sizeof member);
        }
    }

    /// The first byte of a member that is still to be noted, as a message; empty if there is none.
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

    /// Its object is never constructed. Outside a union, GCC 12 misplaces what follows a large array.
    union Storage {
        Storage() {}
        ~Storage() {}

        Struct object;
    };

    /// 0 for padding, and for everything where the compiler cannot tell.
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
