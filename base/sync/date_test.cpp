/*
 * Checks that milliseconds since 1970 turn into calendar text and fields, and that the date of an
 * HTTP answer turns back into milliseconds.
 */
#include "base/sync/date.h"

#include <gtest/gtest.h>
#include <time.h>

#include "tests/temp_folder.h"

namespace zelk {
namespace {

TEST(Date, WritesMomentsInUtc) {
    EXPECT_EQ(rfc3339(0), "1970-01-01T00:00:00Z");
    EXPECT_EQ(rfc3339(1709210096789, true), "2024-02-29T12:34:56.789Z");
    // The last millisecond of the year 9999: the fraction is cut, not rounded up, and one
    // millisecond more gives an empty text.
    EXPECT_EQ(rfc3339(253402300799999), "9999-12-31T23:59:59Z");
    EXPECT_EQ(rfc3339(253402300800000), "");
    EXPECT_EQ(rfc3339(-1), "");
    EXPECT_EQ(utc_date(1709210096789), "2024-02-29");
}

TEST(Date, KnowsTheLocalZone) {
    // The sign in TZ counts westwards, so CET-1 is one hour ahead of UTC and 23:54:56 on 29
    // February becomes 0:54:56 on 1 March.
    test::TempEnvironment zone("TZ", "CET-1");
    ::tzset();
    auto time = local_time(1709250896000);  // 23:54:56 in UTC
    ASSERT_TRUE(time);
    EXPECT_EQ(time->month, 3);
    EXPECT_EQ(time->day, 1);
    EXPECT_EQ(time->hour, 0);
    EXPECT_EQ(time->zone, "CET");
}

TEST(Date, ReadsTheDateOfHttpAnswersStrictly) {
    EXPECT_EQ(from_http_date("Thu, 29 Feb 2024 12:34:56 GMT"), 1709210096000);
    for (std::string_view bad : {"Thu, 29 Feb 2023 12:34:56 GMT", "thu, 29 Feb 2024 12:34:56 GMT",
                                 "Thu, 29 Feb 2024 12:34:60 GMT", "Thu, 29 Feb 2024 12:34:56 UTC",
                                 "Thu, 29 Foo 2024 12:34:56 GMT", "Thu, -9 Feb 2024 12:34:56 GMT", ""})
        EXPECT_FALSE(from_http_date(bad)) << bad;
}

}  // namespace
}  // namespace zelk
