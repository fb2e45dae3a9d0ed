#include <gmock/gmock.h>

int main(int argc, char** argv) {
    // The platform's work queues own threads, so a child process must start afresh rather than fork.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
