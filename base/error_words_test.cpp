/*
 * Runs a table of error names through both functions, with the words expected from each beside the
 * name.
 */
#include "base/error_words.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(ErrorWords, TurnNamesIntoWords) {
    struct Case {
        std::string_view name, notice, reason;
    };
    // Bad_Value tells the two apart: the notice gives it back untouched, while the reason takes it
    // apart at the underscore. An empty name stays empty in both.
    for (const Case& c : {
             Case{"ConnectionRefused", "connection refused", "the connection was refused"},
             Case{"FileNotFound", "file not found", "the file was not found"},
             Case{"NoSpaceLeft", "the disk is full", "no space left"},
             Case{"InvalidDnsAAAARecord", "invalid dns aaaa record", "invalid dns aaaa record"},
             Case{"Utf8InvalidStartByte", "utf8 invalid start byte", "utf8 invalid start byte"},
             Case{"connectionrefused", "connectionrefused", "connectionrefused"},
             Case{"Bad_Value", "Bad_Value", "bad value"},
             Case{"", "", ""},
         }) {
        EXPECT_EQ(error_notice(c.name), c.notice);
        EXPECT_EQ(error_reason(c.name), c.reason);
    }
}

}  // namespace
}  // namespace zelk
