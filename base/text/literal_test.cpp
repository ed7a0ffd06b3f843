/*
 * Compares `Literal` with the search of std::string, for each wanted text at every place where it
 * fits, both exactly and with the case ignored. A few edge cases follow.
 */
#include "base/text/literal.h"

#include <gtest/gtest.h>

#include "base/text/cut.h"

namespace zelk {
namespace {

// Every place in texts around the width of a vector, against the plain search.
TEST(Literal, IsFoundWhereverItIs) {
    for (std::string wanted : {"x", "xy", "aXb", "the needle", "-@-"}) {
        Literal exact(wanted), either(wanted, true);
        std::string other_case = lower_ascii(wanted);
        // A one-letter text has 31 places to begin in 31 bytes and 32 in 32, so these sizes lie on
        // both sides of the switch from single bytes to vectors.
        for (size_t size : {1, 31, 32, 33, 64, 100}) {
            for (size_t place = 0; place + wanted.size() <= size; ++place) {
                std::string text(size, 'a');
                text.replace(place, wanted.size(), wanted);
                EXPECT_EQ(exact.find_in(text), text.find(wanted))
                    << wanted << " at " << place << " of " << size;
                // The text stands there once. Where it stands at the very end, `from` is already
                // past the last possible place.
                EXPECT_EQ(exact.find_in(text, place + 1), text.npos);
                text.replace(place, wanted.size(), other_case);
                EXPECT_EQ(either.find_in(text), text.find(other_case)) << wanted << " at " << place;
            }
        }
    }
    EXPECT_EQ(Literal("`", true).find_in("@@@@"), std::string_view::npos);  // they differ in the case bit
    EXPECT_EQ(Literal("").find_in("", 0), 0u);
    EXPECT_EQ(Literal("long").find_in("lon"), std::string_view::npos);
}

}  // namespace
}  // namespace zelk
