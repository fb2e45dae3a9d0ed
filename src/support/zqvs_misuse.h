// Checks of an application's arguments. Each check reports a wrong argument, and returns whether the call can go on.
#pragma once

#include "support/zqvs_base.h"
#include "support/zqvs_math.h"

namespace ZQV {

[[gnu::cold]] void reportNullObject(const char* call, const char* role);
[[gnu::cold]] void reportOutside(const char* call, uint64_t first, uint64_t length, uint64_t count, const char* things);
[[gnu::cold]] void reportTooManyBytes(const char* call, uint64_t bytes, uint64_t limit);
[[gnu::cold]] void reportWideNumber(const char* call);
[[gnu::cold]] void reportNoEffect(const char* call, const char* reason);

/// `role` names the argument in the report.
inline bool checkObject(const void* object, const char* role, const char* call = __builtin_FUNCTION()) {
    if (!object) [[unlikely]] {
        reportNullObject(call, role);
        return false;
    }
    return true;
}

/// The report says "there are `count` `things`", for example "there are 8 colour attachments".
inline bool checkIndex(uint64_t index, uint64_t count, const char* things, const char* call = __builtin_FUNCTION()) {
    if (index >= count) [[unlikely]] {
        reportOutside(call, index, 1, count, things);
        return false;
    }
    return true;
}

inline bool checkRange(uint64_t first, uint64_t length, uint64_t count, const char* things,
                       const char* call = __builtin_FUNCTION()) {
    if (!rangeFits(first, length, count)) [[unlikely]] {
        reportOutside(call, first, length, count, things);
        return false;
    }
    return true;
}

/// Checks that a number fits in 32 bits. To check several at once, join them with `|`.
inline bool checkNumbers(uint64_t joined, const char* call = __builtin_FUNCTION()) {
    if (joined > UINT32_MAX) [[unlikely]] {
        reportWideNumber(call);
        return false;
    }
    return true;
}

/// Accepts 32-bit strides, and UINT64_MAX for a buffer without a stride of its own.
inline bool checkStride(uint64_t stride, const char* call = __builtin_FUNCTION()) {
    return stride == UINT64_MAX || checkNumbers(stride, call);
}

inline bool checkByteCount(uint64_t bytes, uint64_t limit, const char* call = __builtin_FUNCTION()) {
    if (bytes > limit) [[unlikely]] {
        reportTooManyBytes(call, bytes, limit);
        return false;
    }
    return true;
}

/// `reason` says why the call has no effect if it is not allowed.
inline bool checkAllowed(bool allowed, const char* reason, const char* call = __builtin_FUNCTION()) {
    if (!allowed) [[unlikely]] {
        reportNoEffect(call, reason);
    }
    return allowed;
}

/// Checks that indirect commands can use a pipeline.
inline bool checkIndirectSupport(const auto& pipeline, const char* call = __builtin_FUNCTION()) {
    return checkAllowed(pipeline.supportIndirectCommandBuffers(),
                        "the pipeline was created without supportIndirectCommandBuffers", call);
}

}  // namespace ZQV
