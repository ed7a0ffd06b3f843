/*
 * Checks the hashes against known values, and random ids for their length and first character.
 */
#include "base/crypto/hash.h"

#include <gtest/gtest.h>

#include "base/crypto/random.h"

namespace zelk {
namespace {

TEST(Hash, GivesTheKnownSums) {
    EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    Sha256 pieces;
    pieces.add("a");
    pieces.add("bc");
    EXPECT_EQ(pieces.finish(), sha256("abc"));
    // Nine bytes run both the eight-byte loop and the tail; the 32 below run only the loop.
    EXPECT_EQ(crc32c("123456789"), 0xe3069283u);
    EXPECT_EQ(crc32c(std::string(32, '\0')), 0x8a9136aau);
    EXPECT_EQ(stable_hash("a"), 0xaf63dc4c8601ec8cu);
}

TEST(Random, MakesIdsThatAreNoOptions) {
    // About one draw in 64 begins with "-" before random_id filters it, so 300 draws would show
    // some five.
    for (int i = 0; i < 300; ++i) {
        std::string id = random_id();
        ASSERT_EQ(id.size(), 12u);
        ASSERT_NE(id.front(), '-');
    }
    EXPECT_EQ(random_hex(16).size(), 32u);
    EXPECT_NE(random_hex(16), random_hex(16));
}

}  // namespace
}  // namespace zelk
