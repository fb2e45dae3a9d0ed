/*
 * Finds return addresses with backtrace(), and the name of the image around an address with
 * dladdr1().
 */
#include "platform/system/backtrace.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <link.h>

namespace nyxel::sys {

size_t captureBacktrace(std::span<void*> frames) {
    return static_cast<size_t>(backtrace(frames.data(), static_cast<int>(frames.size())));
}

std::optional<ImageInfo> imageContaining(const void* address) {
    Dl_info info;
    link_map* image = nullptr;
    if (!dladdr1(address, &info, reinterpret_cast<void**>(&image), RTLD_DL_LINKMAP)) {
        return std::nullopt;
    }
    // Without a slash, rfind() returns npos, and npos + 1 is 0, so the whole path is kept.
    const std::string path = info.dli_fname;
    // The loader lists the program itself under an empty name.
    return ImageInfo{path.substr(path.rfind('/') + 1), image->l_name[0] == '\0'};
}

}  // namespace nyxel::sys
