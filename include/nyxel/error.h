// Why a creation failed. The calls that compile, load or read something take an optional `Ref<NYQError>*` and fill it
// on failure. Those that make textures, buffers, heaps and other plain objects give no reason: their Ref is empty. What
// is wrong with a texture's descriptor, or with a view, stands on standard error.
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

/// Stores the error, or nothing, where the caller asked for that. Otherwise an error goes to standard error, as the
/// caller may go on without what has failed.
void storeError(Ref<NYQError>* destination, Ref<NYQError> error);

inline void setError(Ref<NYQError>* error, std::string domain, int64_t code, std::string description) {
    storeError(error, makeRef<NYQError>(std::move(domain), code, std::move(description)));
}

}  // namespace nyxel
