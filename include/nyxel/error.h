// Why a call failed to compile, load or read something. Calls that create plain objects, such as buffers, only return
// an empty Ref, but for textures and texture views they print the reason to standard error.
#pragma once

#include <nyxel/ref.h>

#include <string>

namespace nyxel {

class NYQError final : public NYQObject {
public:
    NYQError(std::string domain, int64_t code, std::string description)
        : domain_(std::move(domain)), code_(code), description_(std::move(description)) {}

    const std::string& domain() const { return domain_; }
    int64_t code() const { return code_; }
    const std::string& localizedDescription() const { return description_; }

private:
    std::string domain_;
    int64_t code_;
    std::string description_;
};

/// Stores `error`, which may be empty, in `destination` or, if that is null, prints it to standard error.
void storeError(Ref<NYQError>* destination, Ref<NYQError> error);

inline void setError(Ref<NYQError>* error, std::string domain, int64_t code, std::string description) {
    storeError(error, makeRef<NYQError>(std::move(domain), code, std::move(description)));
}

}  // namespace nyxel
