#include <unistd.h>

#include <cstdio>
#include <cstdlib>

TEST(Passes, WithHalfALineWritten) {
    std::printf("half a line");
}

TEST(Passes, WhenSkipped) {
    GTEST_SKIP();
}

TEST(Fails, AnExpectation) {
    EXPECT_EQ(1, 2);
}

TEST(Fails, ByACrash) {
    std::abort();
}

TEST(Fails, ByTheEndOfItsProgram) {
    std::exit(EXIT_SUCCESS);
}

TEST(Fails, ByHanging) {
    for (;;)
        pause();
}

// A process looks for leaks when it ends, so one in which a test crashes tells of none.
TEST(Fails, ByALeak) {
    EXPECT_TRUE(new int);
}

class FailsBehindIt : public testing::Test {
protected:
    static void TearDownTestSuite() { std::abort(); }
};

TEST_F(FailsBehindIt, ItsSuite) {}
