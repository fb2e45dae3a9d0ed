// Why a call failed. Calls that compile, load or read something take an optional `Ref<NYQError>*` and fill it on
// failure. Calls that create textures, buffers, heaps and other plain objects just return an empty Ref. For textures
// and texture views, the reason is printed to standard error.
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

/// Stores `error`, which may be empty, in `destination`. If that is null, prints the error to standard error, since the
/// caller may not notice the failure.
void storeError(Ref<NYQError>* destination, Ref<NYQError> error);

inline void setError(Ref<NYQError>* error, std::string domain, int64_t code, std::string description) {
    storeError(error, makeRef<NYQError>(std::move(domain), code, std::move(description)));
}

}  // namespace nyxel
