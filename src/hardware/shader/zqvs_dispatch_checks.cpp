/*
 * Tests sizes against hardware limits before work is encoded; on failure it reports the message
 * under the name in `call`, by default the calling function's, and returns false, leaving the
 * caller to drop the command.
 */
#include "hardware/shader/zqvs_dispatch_checks.h"

#include "hardware/isa/zqvs_state_instructions.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "platform/system/log.h"

namespace ZQV {

bool checkThreadgroup(const NYQSize& threads, const char* call) {
    const auto& [width, height, depth] = threads;
    // Three extents within the limit cannot overflow when multiplied.
    const bool fits = std::max({width, height, depth}) <= kMaxThreadsPerThreadgroup &&
                      width * height * depth <= kMaxThreadsPerThreadgroup;
    if (!fits) {
        sys::reportFailure("%s has no effect: a threadgroup has up to %u threads", call, kMaxThreadsPerThreadgroup);
    }
    return fits;
}

bool checkGrid(const NYQSize& threadgroups, const NYQSize& threadsPerThreadgroup, const char* call) {
    const auto& [x, y, z] = threadgroups;
    const auto& [width, height, depth] = threadsPerThreadgroup;
    // The first test keeps each factor below 2^32, so the 64-bit products in the second cannot
    // wrap. 65535 * 65537 = 4294967295 passes, while 65536 * 65536 sets bit 32 and fails. Zero
    // sizes pass.
    const bool fits =
        (x | y | z | width | height | depth) >> 32 == 0 && ((x * width) | (y * height) | (z * depth)) >> 32 == 0;
    if (!fits) {
        sys::reportFailure("%s of more than 4294967295 threads along an axis has no effect", call);
    }
    return fits;
}

bool checkImageblock(uint32_t width, uint32_t height, const char* call) {
    const bool fits = SpecLM::canDescribe(width, height);
    if (!fits) {
        sys::reportFailure("%s to %u x %u has no effect: an image block has up to %u pixels", call, width, height,
                           SpecLM::kMaxImageBlockPixels);
    }
    return fits;
}

}  // namespace ZQV
