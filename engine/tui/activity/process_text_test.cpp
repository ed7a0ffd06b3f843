/*
 * Checks that an answer is taken only if its whole text fits the old form. The cases cover both
 * streams, one alone and none, then a missing number, a missing final line feed, an unclosed tag,
 * text behind the last tag and a lone end line.
 */
#include "engine/tui/activity/process_text.h"

#include <gtest/gtest.h>

namespace zelk::tui {
namespace {

TEST(ProcessText, IsReadWholeOrNotAtAll) {
    struct Case {
        std::string_view text, output, errors;
        bool reads = true;
    };
    for (const Case& c : {
             Case{"process finished\n<stdout>\na\nb\n</stdout>\n<stderr>\nc\n</stderr>\n", "a\nb", "c"},
             Case{"exit_code=-1\n<stderr>\nc\n</stderr>\n", "", "c"},
             Case{"signal=9\n(no output)\n", "", ""},
             Case{"exit_code=\n(no output)\n", "", "", false},
             Case{"exit_code=0\n(no output)", "", "", false},
             Case{"exit_code=0\n<stdout>\na", "", "", false},
             Case{"exit_code=0\n<stdout>\na\n</stdout>\nmore", "", "", false},  // a file that looks like it
             Case{"exit_code=0", "", "", false},
         }) {
        const auto read = read_process_text(c.text);
        ASSERT_EQ(read.has_value(), c.reads) << c.text;
        // Refused texts have no views to compare.
        if (!read) continue;
        EXPECT_EQ(read->output, c.output) << c.text;
        EXPECT_EQ(read->errors, c.errors) << c.text;
    }
}

}  // namespace
}  // namespace zelk::tui
