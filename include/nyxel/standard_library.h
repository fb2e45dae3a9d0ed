// The application and the driver exchange strings, vectors and maps, so both must lay them out alike. If the
// application's build settings prevent that, this header stops the compiler with a clear message.
#pragma once

#include <cstddef>

#if !defined __GLIBCXX__
#error "Nyxel's driver uses libstdc++: build without -stdlib=libc++"
#elif defined _GLIBCXX_DEBUG
#error "_GLIBCXX_DEBUG gives containers another layout than Nyxel's driver uses: define _GLIBCXX_ASSERTIONS instead"
#elif !_GLIBCXX_USE_CXX11_ABI
#error "Nyxel's driver uses the newer layout of std::string: build without _GLIBCXX_USE_CXX11_ABI=0"
#endif

namespace nyxel::detail {

struct PackingProbe {
    char first;
    void* second;
};
static_assert(sizeof(PackingProbe) == 2 * sizeof(void*),
              "Nyxel's driver packs no structs: build without -fpack-struct, and end each #pragma pack");

}  // namespace nyxel::detail
