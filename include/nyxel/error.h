// Why a call failed to compile, load or read something. Calls that create plain objects, such as buffers, give no
// reason, but only an empty Ref. For textures and texture views, the driver prints the reason to standard error.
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

/// Stores `error`, which may be empty, in `destination`. If `destination` is null, prints `error` to standard error.
void storeError(Ref<NYQError>* destination, Ref<NYQError> error);

inline void setError(Ref<NYQError>* error, std::string domain, int64_t code, std::string description) {
    storeError(error, makeRef<NYQError>(std::move(domain), code, std::move(description)));
}

}  // namespace nyxel
