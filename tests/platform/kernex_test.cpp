/*
 * Calls selectors on a Kernex connection and checks the codes they return, the exclusion between
 * connections and the end of notifications. Each test starts with a new connection from the
 * fixture. `callInPlace` sends a record and receives the answer in the same memory, and `listen`
 * registers a port whose callback adds to a sum that must outlive the port.
 */
#include "platform/kernex/kernel.h"
#include "platform/system/work_queue.h"

#include <gtest/gtest.h>

#include <thread>

namespace nyxel {
namespace {

using namespace ZQV;

class KernexTest : public testing::Test {
protected:
    template <class Record>
    KernexReturn callInPlace(uint32_t selector, Record& record, KernexConnect connect = nullptr) {
        return KernexConnectCallStructMethod(connect ? connect : connection.get(), selector, KernexBytes(record),
                                             KernexBytes(record));
    }

    std::unique_ptr<KernexNotificationPort> listen(std::atomic<uint64_t>& sum) {
        auto port = KernexNotificationPort::create(sys::WorkQueue::global());
        // It captures nothing, so that it can become a plain function pointer; the sum travels as
        // the untyped argument instead.
        const auto add = [](void* to, int32_t, uint64_t, uint64_t value) {
            *static_cast<std::atomic<uint64_t>*>(to) += value;
        };
        EXPECT_EQ(KernexConnectCallAsyncScalarMethod(connection.get(), 263, port.get(), {0, add, &sum}), 0u);
        return port;
    }

    std::unique_ptr<KernexConnection> connection = KernexServiceOpen(kKernexAcceleratorPort);
};

TEST_F(KernexTest, RefusesWhatARealKernelWould) {
    const kernel::CallRecorder recorder;
    // One byte more than the selector's 152, so that the same array also serves as output that is
    // too large.
    std::array<std::byte, 153> bytes{};
    const auto room = std::span(bytes).first(152);
    EXPECT_EQ(KernexConnectCallStructMethod(connection.get(), 256, {}, room), kKernexSuccess);
    EXPECT_EQ(bytes[0], std::byte{0xFF});
    EXPECT_EQ(KernexConnectCallStructMethod(connection.get(), 256, {}, bytes), kKernexBadArgument);
    EXPECT_EQ(KernexConnectCallStructMethod(connection.get(), 256, room, room), kKernexBadArgument);
    EXPECT_EQ(KernexConnectCallStructMethod(connection.get(), 257, {}, room), kKernexUnsupported);
    EXPECT_EQ(KernexConnectCallStructMethod(nullptr, 256, {}, room), kKernexNoDevice);
    kernel::failSelector(256, kKernexError);
    EXPECT_EQ(KernexConnectCallStructMethod(connection.get(), 256, {}, room), kKernexError);
    // Refused calls are recorded too: one success, two bad arguments, one call without a
    // connection and one forced failure make five.
    EXPECT_EQ(recorder.calls(256).size(), 5u);
    EXPECT_FALSE(KernexServiceOpen(kKernexAcceleratorPort + 1));
}

TEST_F(KernexTest, AnAssertionExcludesOtherLevelsUntilItsConnectionCloses) {
    auto other = KernexServiceOpen(kKernexAcceleratorPort);
    KernelPerformanceAssertion low{.level = 0};
    KernelPerformanceAssertion high{.level = 2};
    EXPECT_EQ(callInPlace(269, low, other.get()), kKernexSuccess);
    EXPECT_EQ(callInPlace(269, high), kKernexExclusiveAccess);
    other.reset();
    EXPECT_EQ(callInPlace(269, high), kKernexSuccess);
}

TEST_F(KernexTest, NotificationsEndWithTheirPortEvenInARace) {
    std::atomic<uint64_t> sum = 0;
    auto port = listen(sum);
    kernel::postNotification(0, 0, 5);
    // There is no wait before this, so the callback must have run by the time the post returns.
    EXPECT_EQ(sum, 5u);

    std::thread poster([] {
        for (int i = 0; i < 50; ++i) {
            kernel::postNotification(0, 0, 1);
        }
    });
    // The poster may be anywhere in its loop. The reset has to wait for a callback that is
    // running, or the sum could still grow after it is read below.
    port.reset();
    const uint64_t atDestruction = sum;
    poster.join();
    EXPECT_EQ(sum, atDestruction);
}

}  // namespace
}  // namespace nyxel
