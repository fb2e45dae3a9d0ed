/*
 * Checks how launches recorded on separate lanes are merged into one stream of command words. A
 * test adds launches, barriers, lane changes and waits to the section that the fixture has begun,
 * then closes it and compares the words. Closing ends the section, so a test that goes on calls
 * begin again.
 */
#include "compute/pass/zqvs_virtual_substreams.h"

#include <gtest/gtest.h>

#include <random>

namespace ZQV {
namespace {

using Words = std::vector<uint32_t>;

constexpr uint32_t A[] = {0xA}, B[] = {0xB}, C[] = {0xC}, D[] = {0xD};
constexpr uint32_t kBarrier = 0x60000160;

class LaneScheduler : public testing::Test {
protected:
    LaneScheduler() { section.begin(); }

    // The schedule without its jump back.
    Words close(SubstreamProgress* progress = nullptr) {
        Words words(section.reservationBytes() / 4);
        const uint32_t* end = section.close(words.data(), progress, 0x1200000040);
        // The return address 0x1200000040 is split: 0x12 goes into the low bits of the first word
        // and 0x40 into the second.
        EXPECT_EQ(Words(end - 2, end), (Words{0x20000012, 0x40}));
        // as_const gives both iterators the same const pointer type, which the range constructor
        // needs.
        return {std::as_const(words).data(), end - 2};
    }

    VirtualSubstreamSection section;
};

TEST_F(LaneScheduler, InterleavesLanesInRounds) {
    section.addLaunch(A, /*needsFlush=*/true);
    section.addBarrier();
    section.addLaunch(B);
    EXPECT_EQ(section.nextLane(), 1u);
    section.addLaunch(C);
    section.nextLane();
    section.waitForLane(0);
    section.addLaunch(D);
    // Lanes 0 and 1 share the first round (A, C). The barrier after it has extra bits because A
    // needs a flush, and D comes after B's barrier because lane 2 waits for lane 0.
    EXPECT_EQ(close(), (Words{0xA, 0xC, 0x60001560, 0xB, kBarrier, 0xD, kBarrier}));
    EXPECT_FALSE(section.isOpen());
}

TEST_F(LaneScheduler, WaitsAcrossHardwareSubstreams) {
    section.addLaunch(A);
    section.nextLane();
    section.setHardwareSubstream(1);
    section.waitForLane(0);
    section.addLaunch(B);
    SubstreamProgress progress{.current = CDM::kNoSubstream};
    EXPECT_EQ(close(&progress), (Words{0xA0000001, 0xA, 0xA0000001, 0x60200160, 0xA0000002, kBarrier, 0x60240200, 0xB,
                                       0xA0000001, kBarrier, 0xA0000002, 0x60200160, 0xA0000000, 0x60000300}));
}

TEST_F(LaneScheduler, TheLastSignalOfAnEpochNeedsNoWait) {
    section.nextLane();
    section.setHardwareSubstream(1);
    section.waitForLane(0);
    SubstreamProgress progress{.signals = {254, 0}};
    // The count goes from 254 to 255, the stream resets, and the next signal carries 1.
    EXPECT_EQ(close(&progress), (Words{0xA0000001, 0x7FE00160, 0xA0000002, kBarrier, 0xA0000000, 0x60000300, 0xA0000001,
                                       kBarrier, 0xA0000002, 0x60200160, 0xA0000000, 0x60000300}));
}

TEST_F(LaneScheduler, LaneNumbersSurviveARestartButNotTheSection) {
    section.nextLane();
    section.keepLane();
    close();
    section.begin();
    section.addLaunch(A);
    EXPECT_EQ(section.nextLane(), 2u);
    // Lane 0 belongs to the closed section, 2 is the current lane and 9 has not begun, so no
    // barrier may appear between A and B.
    for (const uint32_t finishedOrNotEarlier : {0u, 2u, 9u}) {
        section.waitForLane(finishedOrNotEarlier);
    }
    section.addLaunch(B);
    EXPECT_EQ(close(), (Words{0xA, 0xB, kBarrier}));
    section.begin();
    EXPECT_EQ(section.currentLane(), 0u);
}

TEST_F(LaneScheduler, TheReservationCoversOneMoreStep) {
    constexpr uint32_t kLaunch[10] = {};
    std::mt19937 random(7);
    for (int step = 0; step < 300; ++step) {
        // Read before the step, because the space must already cover the step and a close after
        // it.
        const size_t reserved = section.reservationBytes();
        if (const auto choice = random() % 8; choice == 0) {
            section.setHardwareSubstream(section.nextLane());
        } else if (choice == 1) {
            section.waitForLane(section.currentLane() - 1);
        } else {
            section.addLaunch(kLaunch);
            section.addBarrier();
        }
        VirtualSubstreamSection copy = section;
        SubstreamProgress progress;
        Words words(8192);
        ASSERT_LE(static_cast<size_t>(copy.close(words.data(), &progress, 0) - words.data()) * 4, reserved);
    }
}

}  // namespace
}  // namespace ZQV
