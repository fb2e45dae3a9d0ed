// Chooses vector code for this processor. This replaces Highway's own library. On loading, that library runs an
// instruction that some processors lack, and the application may have loaded another version of the library.
#include "platform/system/log.h"

#include <hwy/targets.h>

namespace hwy {
namespace {

constinit int64_t targetsForTest = 0;

int64_t detectTargets() {
    int64_t targets = HWY_STATIC_TARGET;
#if HWY_ARCH_X86
    if (__builtin_cpu_supports("ssse3")) {
        targets |= HWY_SSSE3;
    }
    if (__builtin_cpu_supports("sse4.2") && __builtin_cpu_supports("aes") && __builtin_cpu_supports("pclmul")) {
        targets |= HWY_SSE4;
    }
    if ((targets & HWY_SSE4) && __builtin_cpu_supports("x86-64-v3")) {
        targets |= HWY_AVX2;
    }
    if ((targets & HWY_AVX2) && __builtin_cpu_supports("x86-64-v4")) {
        targets |= HWY_AVX3;
    }
    if ((targets & HWY_AVX3) && __builtin_cpu_supports("vaes") && __builtin_cpu_supports("vpclmulqdq") &&
        __builtin_cpu_supports("gfni") && __builtin_cpu_supports("avx512vnni") &&
        __builtin_cpu_supports("avx512vbmi") && __builtin_cpu_supports("avx512vbmi2") &&
        __builtin_cpu_supports("avx512vpopcntdq") && __builtin_cpu_supports("avx512bitalg")) {
        targets |= HWY_AVX3_DL;
    }
#endif
    return targets;
}

}  // namespace

int64_t SupportedTargets() {
    return targetsForTest ? targetsForTest : detectTargets();
}

void SetSupportedTargetsForTest(int64_t targets) {
    targetsForTest = targets;
    GetChosenTarget().DeInit();
}

ChosenTarget& GetChosenTarget() {
    static constinit ChosenTarget chosen;
    return chosen;
}

void Abort(const char* file, int line, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    nyxel::sys::crash("%s:%d: %s", file, line, nyxel::sys::formatList(format, arguments).c_str());
}

}  // namespace hwy
