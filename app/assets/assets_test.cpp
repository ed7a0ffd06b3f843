#include "app/assets/assets.h"

#include <gtest/gtest.h>

namespace zelk::app {
namespace {

TEST(Assets, AreFoundByTheirExactPath) {
    EXPECT_TRUE(asset("icons/close.svg").starts_with("<svg"));
    EXPECT_EQ(asset("icons\\close.svg"), asset("icons/close.svg"));
    EXPECT_FALSE(asset("fonts/Inter-Bold.otf").empty());                  // the first
    EXPECT_TRUE(asset("licenses/simple-icons-CC0.txt").contains("CC0"));  // the last
    for (const char* none :
         {"", "/icons/close.svg", "./icons/close.svg", "Icons/close.svg", "icons/clos", "zzz"})
        EXPECT_TRUE(asset(none).empty()) << none;
}

}  // namespace
}  // namespace zelk::app
