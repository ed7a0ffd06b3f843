/*
 * Checks suggestions for typing errors, and that far or overlong words get none.
 */
#include "base/text/nearest_name.h"

#include <gtest/gtest.h>

#include <string>

namespace zelk {
namespace {

TEST(NearestName, SuggestsWhatWasMeant) {
    constexpr std::string_view kNames[] = {"list", "add", "approve", "model", "models", "login"};
    // "models" is two changes away as well; "model" wins because it comes first.
    EXPECT_EQ(nearest_name("modle", kNames), "model");
    EXPECT_EQ(nearest_name("aprove", kNames), "approve");
    EXPECT_EQ(nearest_name("lst", kNames), "list");
    EXPECT_EQ(nearest_name("rm", kNames), "");
    EXPECT_EQ(nearest_name(std::string(65, 'x'), kNames), "");
}

}  // namespace
}  // namespace zelk
