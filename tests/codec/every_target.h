// A test fixture that runs each test once for every processor that the codec is compiled for and the machine runs.
#pragma once

#include "codec/zqvs_vector_targets.h"
#include "tests/support/codec_fixture.h"
#include "tests/support/hex_bytes.h"

#include <gtest/gtest.h>
#include <hwy/targets.h>

namespace ZQV::VantorCompressionGen2 {

inline std::vector<int64_t> codecTargets() {
    std::vector<int64_t> targets;
    for (unsigned target : SetBits((hwy::SupportedTargets() & HWY_TARGETS) | HWY_EMU128)) {
        targets.push_back(static_cast<int64_t>(bit(target)));
    }
    // The wide coder leaves what is rare to the other.
    if (hwy::SupportedTargets() & HWY_AVX3_DL) {
        targets.push_back(HWY_AVX3_DL | HWY_AVX2);
    }
    return targets;
}

inline std::string nameOfTarget(int64_t target) {
    return hwy::TargetName(target & -target);
}

class OnEveryTarget : public testing::TestWithParam<int64_t> {
protected:
    OnEveryTarget() { hwy::SetSupportedTargetsForTest(GetParam()); }
    ~OnEveryTarget() override { hwy::SetSupportedTargetsForTest(0); }
};

#define ON_EVERY_TARGET(Suite)                                           \
    using Suite = OnEveryTarget;                                         \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::ValuesIn(codecTargets()), \
                             [](const auto& target) { return nameOfTarget(target.param); })

using test::fromHex;

inline Extent subblockOf(const CompressorConfig& config) {
    return SubblockShape::sizeInPixels(config.samples);
}

/// The bytes of one subblock in which every sample is `sample`.
inline Bytes repeated(const Bytes& sample) {
    Bytes bytes;
    for (unsigned i = 0; i < kSubblockSamples; ++i) {
        bytes.insert(bytes.end(), sample.begin(), sample.end());
    }
    return bytes;
}

}  // namespace ZQV::VantorCompressionGen2
