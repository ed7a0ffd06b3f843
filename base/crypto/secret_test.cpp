/*
 * Checks that moving a secret wipes its source, and that comparing works.
 */
#include "base/crypto/secret.h"

#include <gtest/gtest.h>

#include <utility>

namespace zelk {
namespace {

TEST(Secret, LeavesNothingBehind) {
    std::string text = "a token that is long enough for the heap";
    // The 40 characters don't fit inside the string object, so they are on the heap. Wiping keeps
    // that buffer allocated, which is why it can still be read through this pointer.
    const char* memory = text.data();
    size_t size = text.size();
    Secret secret = Secret::take(std::move(text));
    EXPECT_EQ(std::string(memory, size), std::string(size, '\0'));
    EXPECT_TRUE(text.empty());
    Secret moved = std::move(secret);
    EXPECT_TRUE(secret.empty());
    EXPECT_EQ(moved.reveal(), "a token that is long enough for the heap");
    EXPECT_TRUE(moved == Secret("a token that is long enough for the heap"));
    EXPECT_FALSE(moved == Secret("a token"));
}

}  // namespace
}  // namespace zelk
