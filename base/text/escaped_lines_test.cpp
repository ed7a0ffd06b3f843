/*
 * Writes one text in pieces whose edges split characters, and compares the whole output.
 */
#include "base/text/escaped_lines.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(EscapedLines, JoinCharactersOfSeveralPieces) {
    EscapedLines lines("| ", ";");
    std::string out;
    // "\xe6\x97" and "\xa5" join, the lone "\xe6" is broken by a line feed, and the last three
    // bytes wait until close().
    for (std::string_view piece : {"\ta\xe6\x97", "\xa5\n\n\xe6", "\nb\x1b\r\xf0\x9f", "\x98"})
        lines.write(out, piece);
    lines.close(out);
    EXPECT_EQ(out, "|     a日;\n| ;\n| \\xe6;\n| b\\x1b\\x0d\\xf0\\x9f\\x98;");
}

}  // namespace
}  // namespace zelk
