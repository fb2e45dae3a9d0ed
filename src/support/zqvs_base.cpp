/*
 * Prints the place, the value in hexadecimal and the width that was too small to standard error,
 * then aborts.
 */
#include "support/zqvs_base.h"

#include <cinttypes>
#include <cstdio>
#include <cstdlib>

namespace ZQV {

void reportCutValue(uint64_t value, unsigned width, const std::source_location& place) {
    std::fprintf(stderr, "%s:%u: %s: 0x%" PRIx64 " does not fit %u bits\n", place.file_name(),
                 static_cast<unsigned>(place.line()), place.function_name(), value, width);
    std::abort();
}

}  // namespace ZQV
