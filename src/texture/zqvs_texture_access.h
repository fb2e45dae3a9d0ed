// What every CPU access to a texture's memory has in common: how it refuses, and how it locks shared surfaces.
#pragma once

#include "platform/paneo/paneo.h"
#include "texture/zqvs_texture.h"

namespace ZQV {

/// Reports the text of a failed condition on standard error and in the log.
[[gnu::cold]] void reportAccessAssertion(const char* text);

/// The condition, reported when it fails.
inline bool checkAccess(bool condition, const char* text) {
    if (!condition) {
        reportAccessAssertion(text);
    }
    return condition;
}

/// Whether the CPU can reach the texture's pixels at all.
inline bool checkCPUAccessible(const Texture& texture) {
    return checkAccess(!texture.isSparse(), "!isSparse() && \"A sparse texture has no CPU access\"") &&
           checkAccess(texture.cpuAddress(), "getCPUPtr() && \"The texture has no CPU mapping\"");
}

/// Holds the surfaces behind a texture locked for one copy.
class SurfaceLock {
public:
    SurfaceLock(const Texture& texture, CopyDirection direction);
    SurfaceLock(const SurfaceLock&) = delete;
    SurfaceLock& operator=(const SurfaceLock&) = delete;
    ~SurfaceLock();

private:
    const Texture& texture_;
    PaneoLockOptions options_;
};

}  // namespace ZQV
