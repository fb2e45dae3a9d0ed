// What all CPU accesses to a texture's memory share: the reports of refusals, and the locking of shared surfaces.
#pragma once

#include "platform/paneo/paneo.h"
#include "texture/zqvs_texture.h"

namespace ZQV {

/// Reports the text of a failed condition on standard error and in the log.
[[gnu::cold]] void reportAccessAssertion(const char* text);

/// Returns the condition, and reports it if it is false.
inline bool checkAccess(bool condition, const char* text) {
    if (!condition) {
        reportAccessAssertion(text);
    }
    return condition;
}

inline bool checkCPUAccessible(const Texture& texture) {
    return checkAccess(!texture.isSparse(), "!isSparse() && \"A sparse texture has no CPU access\"") &&
           checkAccess(texture.cpuAddress(), "getCPUPtr() && \"The texture has no CPU mapping\"");
}

/// Keeps the shared surfaces behind a texture locked during a copy.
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
