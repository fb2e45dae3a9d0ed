/*
 * Checks the text that a BVH debug log is turned into once an assertion has been recorded in it.
 * The tests fill a log by hand, with the assertion from fail(), entries from put() and then the
 * two entry counters, and compare what print() captures from standard error. put() replaces a
 * whole entry, so a change to one of its fields has to come after it.
 */
#include "raytracing/log/zqvs_bvh_debug_log.h"

#include "platform/system/recorder.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

#include <random>

namespace ZQV {
namespace {

using testing::HasSubstr;
using testing::Not;

class BuilderDebugLog : public testing::Test {
protected:
    std::string print(const char* label = nullptr) {
        return test::captureStandardError([&] { bvhPrintDebugBufferContents(log.get(), label); });
    }

    /// Records an assertion in dispatch 2, threadgroup (3, 4, 5).
    void fail() {
        log->assertLine0 = 17;
        log->assertDispatch = 2;
        log->assertThreadgroup = {3, 4, 5};
    }

    // The threadgroup shares only its first component, 3, with the one in fail(), and the golden
    // text still lists such entries. It leaves out slot 17, changed to 4 there, and slot 16 with
    // dispatch 1.
    void put(size_t slot, uint32_t logID, uint32_t mask = 0, uint64_t laneZero = 0) {
        log->entries[slot] = {.dispatch = 2, .threadgroup = {3, 0, 9}, .wave = 1, .logID = logID, .mask = mask};
        log->entries[slot].values[0] = laneZero;
    }

    // make_unique value-initializes the log, and the golden text counts on it: context words that
    // are not set print as 0.
    std::unique_ptr<BVHDebugLog> log = std::make_unique<BVHDebugLog>();
};

/// The four lines of lanes, with only lane 0 filled.
std::string lanes(std::string first) {
    // std::min keeps the unsigned subtraction from wrapping: four times -32768 with commas is 27
    // characters, which gets no padding.
    std::string text = std::string(23 - std::min<size_t>(23, first.size()), ' ') + first + "; ";
    for (int lane = 1; lane < 32; ++lane) {
        text += std::string(23, ' ') + (lane % 8 == 7 ? "; \n" : "; ");
    }
    return text + "\n";
}

TEST_F(BuilderDebugLog, PrintsNothingWithoutAnAssertion) {
    put(0, 0x0101);
    log->entryCount = 1;
    EXPECT_EQ(print(), "");
    log.reset();
    EXPECT_EQ(print(), "*** BVH Build Debug Log == nil ***\n");
}

TEST_F(BuilderDebugLog, GoldenText) {
    // Packed values print from the top bits down: 0xFFFFFFFF00000005 gives -1, then 5.
    // fullPositionFP0 takes only the low 32 bits, 0x3FC00000, as 1.5.
    const struct {
        uint32_t logID;
        const char* label;
        uint64_t value;
        const char* text;
    } rows[] = {
        {0x0101, "WriteNullHeader", 5, ""},
        {0x0103, "WideTreeDepth", ~0ull, "-1"},
        {0xFF77, "size", ~0ull, "18446744073709551615"},
        {0x0110, "BVHOutPtr", 0x1234, "0x0000000000001234"},
        {0x0D08, "NextPartitionValue", 0x1000000AB, "0x000000ab"},
        {0x0303, "Candidate,NodeCounts", 0xFFFFFFFF00000005, "      -1,       5"},
        {0x0324, "NodeIndex,Records", 0xFFFFFFFF0000002A, "4294967295,0x0000002a"},
        {0x0316, "MutualMatch: NodeIdx,Left,Right", 0xFFFF000200030004, "65535,   2,   3,   4"},
        {0x0862, "NodeID,ChildOffset,ChildSize,QtbCount", 0x8000800080008000, "-32768,-32768,-32768,-32768"},
        {0x4F25, "quantizedPosition", 0xFFFF000200030004, "0x(ffff,0002,0003,0004)"},
        {0x4F19, "fullPositionFP0", 0x13FC00000, "     1.5"},
        {0x0322, "LeafIndex,LowerX,LowerY,LowerZ", 0x00073C00C0003555, "   7,       1,      -2,0.333252"},
        {0x0323, "LeafIndex,UpperX,UpperY,UpperZ", 0x0000FE00FC000001, "   0,     nan,    -inf,5.96046e-08"},
    };
    fail();
    // The %s must come out unchanged, so the name has to be printed as data and not used as a
    // format.
    std::ranges::copy(std::string_view("a%s.cpp"), log->assertFile.begin());
    log->assertThreadInThreadgroup = {6, 7, 8};
    // One word is printed four ways: hex, unsigned, signed, and its low 32 bits as the float 1.5.
    log->assertContext[0] = 0xFFFFFFFF3FC00000;
    std::string expected =
        "**** BVH ASSERTION FAILED FOR \"build\" ON FILE a%s.cpp LINE 17 or -1 *** \n"
        "Dispatch 2, TG {3, 4, 5}, Thread In TG {6, 7, 8}, Simd In TG 0\n"
        "ctx 0: 0xffffffff3fc00000, 18446744070484131840, -3225419776, 1.500000\n";
    for (int word = 1; word < 10; ++word) {
        expected += sys::format("ctx %d: 0x               0, 0, 0, 0.000000\n", word);
    }
    expected += "*** Debug Log ***\n18 entries (18 nontemporal)\n";

    int slot = 0;
    for (const auto& row : rows) {
        put(slot, row.logID, 1, row.value);
        expected += sys::format("%s, logID 0x%08x, logSlot %d, Dispatch[2], TG[3,0,9], Wave1, Mask0x00000001\n",
                                row.label, row.logID, slot++) +
                    lanes(row.text);
    }
    // Lane 0 holds 7, but its mask bit is clear, so it stays blank. Slots 14 to 17 get no line and
    // together add just one to the unlabeled count.
    put(13, 0x0103, 0, 7);
    put(14, 1);
    put(15, 0x00010100);
    put(16, 0x0103);
    log->entries[16].dispatch = 1;
    put(17, 0x0301);
    log->entries[17].threadgroup[0] = 4;
    log->entryCount = log->nontemporalCount = 18;
    expected += "WideTreeDepth, logID 0x00000103, logSlot 13, Dispatch[2], TG[3,0,9], Wave1, Mask0000000000\n" +
                lanes("") +
                "**** 1 UNLABELED LOG MESSAGES SKIPPED \n"
                "**** BVH ASSERTION FAILED ON FILE a%s.cpp LINE 17 or -1 *** \n";

    const sys::Recorder recorder;
    EXPECT_EQ(print("build"), expected);
    EXPECT_THAT(recorder.messages(sys::LogLevel::Info), testing::Contains("ZQV: *** Debug Log ***\n"));
}

TEST_F(BuilderDebugLog, CountersThatDisagreeAddFourSlotsWithinTheBuffer) {
    fail();
    for (size_t slot = 0; slot < BVHDebugLog::kSlotCount; ++slot) {
        put(slot, 0x0E00);
    }
    // The larger counter, 5, plus four gives 9.
    log->entryCount = 3;
    log->nontemporalCount = 5;
    EXPECT_THAT(print(), HasSubstr("**** 9 UNLABELED"));
    log->entryCount = 0;
    // In 32 bits, 0xFFFFFFFE + 4 would wrap to 2; the count has to stop at 16384 instead.
    log->nontemporalCount = 0xFFFFFFFE;
    EXPECT_THAT(print(), HasSubstr("**** 16384 UNLABELED"));
    // Equal counters add no slots, so at 0 the filled entries go unreported.
    log->nontemporalCount = 0;
    EXPECT_THAT(print(), Not(HasSubstr("UNLABELED")));
}

TEST_F(BuilderDebugLog, StaysInsideALogOfRandomBytes) {
    std::mt19937_64 random(1);
    std::ranges::generate(std::span(reinterpret_cast<uint64_t*>(log.get()), sizeof *log / 8), std::ref(random));
    // No terminator is left, so the printer has to stop after 256 characters by itself.
    log->assertFile.fill('x');
    EXPECT_THAT(print(), HasSubstr("FILE " + std::string(256, 'x') + " LINE"));
}

}  // namespace
}  // namespace ZQV
