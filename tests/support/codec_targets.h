// Lets tests run the codec with each instruction set for which it is compiled and which the machine supports.
#pragma once

#include "codec/single/zqvs_vector_targets.h"
#include "support/zqvs_bits.h"

#include <hwy/targets.h>

#include <string>
#include <vector>

namespace ZQV::VantorCompressionGen2 {

inline std::vector<int64_t> codecTargets() {
    std::vector<int64_t> targets;
    for (unsigned target : SetBits((hwy::SupportedTargets() & HWY_TARGETS) | HWY_EMU128)) {
        targets.push_back(static_cast<int64_t>(bit(target)));
    }
    // The codec's code for rare cases isn't compiled for AVX3_DL, so AVX2 must be enabled as well.
    if (hwy::SupportedTargets() & HWY_AVX3_DL) {
        targets.push_back(HWY_AVX3_DL | HWY_AVX2);
    }
    return targets;
}

inline std::string nameOfTarget(int64_t target) {
    return hwy::TargetName(target & -target);
}

/// While this object lives, the codec uses its code for the instruction set `target`.
class CodecTarget {
public:
    explicit CodecTarget(int64_t target) { hwy::SetSupportedTargetsForTest(target); }
    ~CodecTarget() { hwy::SetSupportedTargetsForTest(0); }
    CodecTarget(const CodecTarget&) = delete;
};

}  // namespace ZQV::VantorCompressionGen2
