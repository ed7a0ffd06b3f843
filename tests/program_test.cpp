#include <gtest/gtest.h>

#include <cstdlib>

TEST(Program, Starts) {
    const char* program = std::getenv("ZELK_PROGRAM");
    ASSERT_TRUE(program);
    EXPECT_EQ(std::system((std::string(program) + " --version >/dev/null").c_str()), 0);
}
