/*
 * Checks read_draft against replies with headings, bold text, too many marks, and no usable title
 * or body.
 */
#include "engine/cli/draft_command.h"

#include <gtest/gtest.h>

namespace zelk::cli {
namespace {

TEST(Draft, HasAPlainTitle) {
    struct Case {
        std::string_view reply, title, body;
    };
    for (const Case& c :
         {Case{" ## Mend it \n\n## Summary\nx\n", "Mend it", "## Summary\nx"},
          Case{"**Mend it**\nbody", "Mend it", "body"}, Case{"**a** and **b**\nx", "**a** and **b**", "x"},
          Case{"####### seven\nx", "####### seven", "x"}, Case{"only one line", "", ""}, Case{"#\nx", "", ""},
          Case{"", "", ""}}) {
        // A missing draft is compared as empty strings, so cases with an empty title and body
        // expect no draft.
        const auto draft = read_draft(c.reply);
        EXPECT_EQ(draft ? draft->title : "", c.title) << c.reply;
        EXPECT_EQ(draft ? draft->body : "", c.body) << c.reply;
    }
}

}  // namespace
}  // namespace zelk::cli
