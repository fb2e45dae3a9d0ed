// The processors that the codec is compiled for, and the choice among those that this machine can stand in for.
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
    // The abreast coder leaves what is rare to the other one, which is not compiled for such vectors.
    if (hwy::SupportedTargets() & HWY_AVX3_DL) {
        targets.push_back(HWY_AVX3_DL | HWY_AVX2);
    }
    return targets;
}

inline std::string nameOfTarget(int64_t target) {
    return hwy::TargetName(target & -target);
}

/// The codec takes the machine for another one while this lives.
class CodecTarget {
public:
    explicit CodecTarget(int64_t target) { hwy::SetSupportedTargetsForTest(target); }
    ~CodecTarget() { hwy::SetSupportedTargetsForTest(0); }
    CodecTarget(const CodecTarget&) = delete;
};

}  // namespace ZQV::VantorCompressionGen2
