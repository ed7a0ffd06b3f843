/*
 * Checks that mentions are found at the cursor, that what mention_text writes is read back to its
 * last byte by read_mention, and that skill names after a dollar sign end where they should.
 */
#include "engine/tui/composer/mention.h"

#include <gtest/gtest.h>

#include "engine/tui/composer/skill_mention.h"

using namespace zelk::tui;

// The cursor is at |; the answer is what is looked for.
TEST(Mention, IsFoundAtTheCursor) {
    struct Case {
        std::string_view text, query;
    };
    for (const Case& c : {
             // A query of - stands for no mention, which differs from the empty path that a lone @
             // gives.
             Case{"see @src/ma|", "src/ma"},
             Case{"see @src|/main.cpp it", "src"},
             Case{"(@a|", "a"},
             Case{"mail me@home|", "-"},   // not within a word
             Case{"@a b|", "-"},           // it ended
             Case{"@\"my no|", "my no"},   // with quotes it may hold blanks
             Case{"@\"a\\\"b|", "a\"b"},   // and quotes of its own
             Case{"@\"my notes\"|", "-"},  // closed
             Case{"@a\\ b|", "a\\ b"},
             Case{"@one and @two|", "two"},
             Case{"|@a", "-"},
             Case{"@|", ""},
         }) {
        // The bar is taken out and its index becomes the cursor: "@a b|" turns into "@a b" with
        // the cursor at 4, behind the mention's end at 2.
        std::string text(c.text);
        const size_t cursor = text.find('|');
        text.erase(cursor, 1);
        auto query = mention_at(text, cursor);
        EXPECT_EQ(query ? query->path : "-", c.query) << c.text;
    }
}

TEST(Mention, IsWrittenSoThatItIsReadAgain) {
    for (auto [path, text] :
         {std::pair{"src/a.cpp", "@src/a.cpp"}, std::pair{"my notes.txt", "@\"my notes.txt\""},
          std::pair{"odd \"one\"\\", "@\"odd \\\"one\\\"\\\\\""}, std::pair{"etc.", "@\"etc.\""}}) {
        EXPECT_EQ(mention_text(path), text);
        auto mention = read_mention(text, 0);
        ASSERT_TRUE(mention);
        EXPECT_EQ(mention->end, std::string_view(text).size());
    }
    EXPECT_EQ(mention_text("my folder/", true), "@\"my folder/");
}

TEST(Mention, OfASkillEndsWhereItsNameDoes) {
    // Offset 4 is where the dollar sign stands in the first three texts, and a plain letter in the
    // last.
    for (auto [text, query] : {std::pair{"use $mod:review, please", "mod:review"}, std::pair{"use $", ""},
                               std::pair{"use $größe!", "größe"}, std::pair{"use it", "-"}})
        EXPECT_EQ(skill_query(text, 4).value_or("-"), query) << text;
}
