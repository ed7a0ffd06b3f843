/*
 * Checks how wishes become a language and whether the translation tables keep the form that
 * translated relies on. The table test reads each language's text as pairs of lines, English above
 * its translation, and holds the English lines against the German ones, so a text added to one
 * language alone fails. The other tests cover tags, the order of the sources and the lookup
 * itself.
 */
#include "engine/config/language/language.h"

#include <gtest/gtest.h>

#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::config {
namespace {

TEST(Language, IsKnownByTagOrLocale) {
    struct Case {
        std::string_view tag;
        std::optional<Language> language;
    };
    for (const Case& c :
         {Case{"zh_TW.UTF-8", Language::zh_tw}, Case{"zh-Hant-CN", Language::zh_tw},
          Case{"zh_CN", Language::zh}, Case{"pt_PT", Language::pt_br}, Case{"iw_IL", Language::he},
          Case{"C.UTF-8", Language::en}, Case{" ja\t", Language::ja}, Case{"sv_SE", std::nullopt},
          Case{"-en", std::nullopt}, Case{"", std::nullopt}}) {
        EXPECT_EQ(parse_language(c.tag), c.language) << c.tag;
    }
}

TEST(Language, TheFirstKnownWishWins) {
    test::TempFolder home;
    test::TempEnvironment state("ZELK_HOME", home.path().c_str()), wish("ZELK_LANG", "ja");
    // LC_ALL is set but empty, so it is skipped and LC_MESSAGES decides before LANG has a say.
    test::TempEnvironment all("LC_ALL", ""), messages("LC_MESSAGES", "xx_YY"), lang("LANG", "fr_FR");
    EXPECT_EQ(choose_language("de"), Language::de);
    EXPECT_EQ(choose_language("xx"), Language::ja);
    test::TempEnvironment none("ZELK_LANG", nullptr);
    EXPECT_EQ(choose_language({}), Language::en);  // LC_MESSAGES decides, unknown as it is
    home.write("settings.json", R"({"language": "ko"})");
    EXPECT_EQ(choose_language({}), Language::ko);
}

// What a person types, and what is filled in, is the same in every language.
bool stays(std::string_view word) {
    return word.starts_with("--") || word.starts_with('/') || word.find_first_of("`{=") != word.npos;
}

TEST(Language, EachHasAllTextsWithWhatMustStayAsItIs) {
    auto texts = [](Language language) {
        std::vector<std::string_view> lines = split(translations(language), '\n');
        // The text starts and ends with a line break, which gives an empty first and last part.
        // With n pairs between them there are 2n + 2 parts, an even number.
        EXPECT_TRUE(lines.front().empty() && lines.back().empty() && lines.size() % 2 == 0) << int(language);
        return std::vector(lines.begin() + 1, lines.end() - 1);
    };
    const auto german = texts(Language::de);
    // Starts behind English, which has no table, and counts on vi being the last of the enum.
    for (int i = 1; i <= int(Language::vi); ++i) {
        const auto lines = texts(static_cast<Language>(i));
        ASSERT_EQ(lines.size(), german.size()) << i;
        for (size_t line = 0; line < lines.size(); line += 2) {
            EXPECT_EQ(lines[line], german[line]) << i;
            // Strictly ascending, which also rules out the same text twice.
            EXPECT_TRUE(line == 0 || lines[line - 2] < lines[line]) << "out of order: " << lines[line];
            EXPECT_TRUE(lines[line + 1].starts_with("  ") && lines[line + 1].size() > 3) << lines[line];
            for (std::string_view word : split(lines[line], ' '))
                EXPECT_TRUE(!stays(word) || lines[line + 1].contains(trim(word, ".,;:()")))
                    << i << ": " << word;
        }
    }
}

TEST(Language, AnswersWhatItKnowsAndLeavesTheRest) {
    set_language(Language::ja);
    EXPECT_EQ(translated("Usage:"), "使い方:");
    EXPECT_EQ(translated("Usage"), "Usage");
    EXPECT_EQ(translated("  使い方:"), "  使い方:");
    // The language belongs to the whole process, so it is put back for the tests that follow.
    set_language(Language::en);
    EXPECT_EQ(translated("Usage:"), "Usage:");
}

}  // namespace
}  // namespace zelk::config
