// Decodes all that a submission would make the GPU read, and holds it against what the application encoded.
#pragma once

#include "platform/system/callable.h"
#include "platform/system/log.h"
#include "tests/support/compute_order.h"
#include "tests/support/device_fixture.h"
#include "tests/support/promised_memory.h"
#include "tests/support/submission_decoder.h"

#include <map>
#include <set>

namespace nyxel::test {

/// What one of a function's buffer arguments must be.
struct ExpectedBuffer {
    uint64_t address = 0;    ///< 0 where the driver chooses it.
    uint32_t firstWord = 0;  ///< Of bytes that the driver has copied; 0 for any other argument.
};

/// A draw or a dispatch that is known by its mark: its first vertex, or the width of its grid.
struct ExpectedWork {
    static constexpr uint32_t kFirstMark = ComputeCalls::kFirstKey;

    std::vector<ExpectedBuffer> buffers{};  ///< Of the kernel, or of the vertex function.
    std::vector<ExpectedBuffer> fragmentBuffers{};
    std::set<uint32_t> resourceIDs{};
    uint64_t indices = 0;  ///< Their address, for a draw that has any.
    bool conditional = false;
    uint32_t timesSeen = 0;
};

/// Copies, fills and clears whose outcome is compared with what they promise.
struct ExpectedBlits {
    void add(std::initializer_list<const NYQResource*> touched, std::function<void(ZQV::PromisedMemory&)> call);

    std::vector<std::function<void(ZQV::PromisedMemory&)>> calls;
    std::vector<Ref<const NYQResource>> held;
    /// False once one of them touches pages that nobody has mapped, or pixels that may change.
    bool areComparable = true;
};

/// The label of the compute encoders whose calls are noted.
inline constexpr char kComputeLabel[] = "compute";

/// What the submissions of one commit must hold between them.
struct Expectations {
    std::map<uint32_t, ExpectedWork> work;
    /// What some command must list or find resident, with the place in the walk that used it.
    std::map<uint32_t, std::string> resourceIDs;
    ComputeCalls computeCalls;
    ExpectedBlits blits;
    /// A pass that cannot be split is skipped when it has to be.
    bool maySkip = false;
};

/// From now until the test ends, every submission is decoded.
void checkEverySubmission();
/// The same for a device that one thread alone uses: blits and compute work must also wait for what they depend on.
void checkEverySubmission(ZQV::ZQVDeviceBase& device);

/// Runs `commit`, and holds what this thread submits in it against the expectations, if submissions are decoded.
void commitExpecting(Expectations& expected, sys::FunctionRef<void()> commit);

}  // namespace nyxel::test
