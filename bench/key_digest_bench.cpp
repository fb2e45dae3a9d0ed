/*
 * Times the SHA-256 digest of one fragment program key. The blend, colour mask and output state
 * are filled in once before the loop, so every iteration hashes the same key into a new digest.
 */
#include "bench/yardstick.h"
#include "compiler/keys/zqvs_user_keys.h"

namespace ZQV {
namespace {

void digestFragmentKey(benchmark::State& state) {
    FragmentProgramKey key;
    key.cs.blendState.fill({1, 5, 6, 2, 1, 3, 3});
    key.cs.colorMaskState = {0xFF, 0xFF, 0xFF, 0xFF};
    key.ds.encoded.fill({.pbeSourceFormat = toUnderlying(DrawBufferFormat::Unorm8), .numWrittenComponents = 4});
    key.ds.state.enabledBits = 0xFF;
    for (auto _ : state) {
        sys::Sha256 digest;
        key.addToDigest(digest);
        benchmark::DoNotOptimize(digest.finish());
    }
    bench::reportCostInMemcpyBytes(state);
}
BENCHMARK(digestFragmentKey)->Name("compiler/key_digest");

}  // namespace
}  // namespace ZQV
