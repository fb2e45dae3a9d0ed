#include "support/zqvs_base.h"

#include <cinttypes>
#include <cstdio>
#include <cstdlib>

namespace ZQV {

void reportCutValue(uint64_t value, unsigned width, const std::source_location& place) {
    std::fprintf(stderr, "%s:%u: %s: 0x%" PRIx64 " does not fit %u bits\n", place.file_name(),
                 static_cast<unsigned>(place.line()), place.function_name(), value, width);
    if (const char* path = std::getenv("ZQV_TRACE_CUTS")) {
        if (FILE* out = std::fopen(path, "a")) {
            std::fprintf(out, "%s:%u: 0x%" PRIx64 " in %u: %s\n", place.file_name(),
                         static_cast<unsigned>(place.line()), value, width, place.function_name());
            std::fclose(out);
        }
        return;
    }
    std::abort();
}

}  // namespace ZQV
