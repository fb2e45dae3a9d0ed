/*
 * Runs one mistake in a child process and compares what it leaves behind with the table: the
 * failures reported, word for word and in order, and the dispatches and draws found in the
 * recorded submissions.
 */
#include "tests/bundle/mistakes.h"

namespace ZQV {

void Mistakes::makeAndCheck(const Mistake& mistake) {
    const sys::Recorder log;
    const test::SubmissionRecorder kernel;
    {
        // The application ends with this block, while both recorders still listen, so what its
        // objects report or submit as they go counts too.
        Application app;
        mistake.make(app);
    }
    EXPECT_EQ(log.failures(), mistake.reports);

    size_t dispatches = 0;
    size_t draws = 0;
    for (const TravikSubmission& submission : kernel.all()) {
        for (const test::KernelCommand& command : test::segmentsOf(submission)) {
            const SegmentKind kind = command.head().skip ? SegmentKind{} : command.head().kind;
            dispatches += kind == SegmentKind::Compute ? launchesOf(test::decodeComputeStream(command)).size() : 0;
            draws += kind == SegmentKind::Render ? drawsOf(command).size() : 0;
        }
    }
    EXPECT_EQ(dispatches, mistake.dispatches);
    EXPECT_EQ(draws, mistake.draws);
}

TEST_P(Mistakes, AreReportedAndHarmNothingElse) {
    test::runInChildProcess([&] { makeAndCheck(GetParam()); });
}

}  // namespace ZQV
