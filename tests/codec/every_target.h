// A test fixture that runs each test once for every processor that the codec is compiled for and the machine runs.
#pragma once

#include "tests/support/codec_fixture.h"
#include "tests/support/codec_targets.h"
#include "tests/support/hex_bytes.h"

#include <gtest/gtest.h>

namespace ZQV::VantorCompressionGen2 {

class OnEveryTarget : public testing::TestWithParam<int64_t> {
protected:
    const CodecTarget target_{GetParam()};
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
