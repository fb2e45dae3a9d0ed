/*
 * Does for bit fields what reportCutValue does for integer types: prints place, value and field
 * width, then aborts the process.
 */
#include "support/zqvs_bits.h"

#include <cinttypes>
#include <cstdio>
#include <cstdlib>

namespace ZQV {

void reportCutField(uint64_t value, unsigned width, const std::source_location& place) {
    std::fprintf(stderr, "%s:%u: %s: 0x%" PRIx64 " does not fit a field of %u bits\n", place.file_name(),
                 static_cast<unsigned>(place.line()), place.function_name(), value, width);
    std::abort();
}

}  // namespace ZQV
