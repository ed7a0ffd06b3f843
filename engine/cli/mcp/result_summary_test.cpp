/*
 * Compares whole summary lines for JSON, empty and plain text bodies, so a change of wording or
 * notation has to be made here too.
 */
#include "engine/cli/mcp/result_summary.h"

#include <gtest/gtest.h>

namespace zelk::cli::mcp {
namespace {

TEST(McpResultSummary, TellsSizeAndShape) {
    EXPECT_EQ(result_summary(R"({"items":[{"id":1,"state":"open"},{"id":2,"state":"open"}],"total":2})"),
              R"(wrote 69 bytes of JSON: {items: [2 × {id, state: "open"}], total: number})");
    EXPECT_EQ(result_summary(""), "wrote 0 bytes");
    EXPECT_EQ(result_summary("hello"), "wrote 5 bytes of text in 1 lines");
    EXPECT_EQ(result_summary("a\nb\n"), "wrote 4 bytes of text in 2 lines");
    EXPECT_EQ(result_summary("[]"), "wrote 2 bytes of JSON: []");
    // The first element alone names the type of a mixed list.
    EXPECT_EQ(result_summary("[1,true,null]"), "wrote 13 bytes of JSON: [3 × number]");
}

}  // namespace
}  // namespace zelk::cli::mcp
