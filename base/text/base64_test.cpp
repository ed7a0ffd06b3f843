/*
 * Encodes short byte strings and reads them back in both alphabets, then checks known texts and
 * ones the readers must refuse.
 */
#include "base/text/base64.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(Base64, ReadsOnlyWhatItWrites) {
    for (std::string_view bytes : {"", "f", "fo", "foo", "foob", "\xfb\xff\xfe"}) {
        EXPECT_EQ(from_base64(base64(bytes)), bytes);
        EXPECT_EQ(from_base64url(base64url(bytes)), bytes);
    }
    EXPECT_EQ(base64("\xfb\xff\xfe!"), "+//+IQ==");
    EXPECT_EQ(base64url("\xfb\xff\xfe!"), "-__-IQ");
    // In "Zh==" the "h" is 33, so its four spare bits are 0001 and not zero.
    for (std::string_view bad : {"Zg", "Zg=", "Zh==", "Zm9=", "Zg==Zg==", "Zm9v\n", "Zm-v", "=", "===="})
        EXPECT_FALSE(from_base64(bad)) << bad;
    for (std::string_view bad : {"Zg==", "Z", "Zh", "Zm+v"}) EXPECT_FALSE(from_base64url(bad)) << bad;
}

}  // namespace
}  // namespace zelk
