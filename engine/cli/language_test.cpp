/*
 * Checks how tags and locales are read, and which source wins when several ask for a language. The
 * second test takes the sources away or adds them one at a time, so its order matters.
 */
#include "engine/cli/language.h"

#include <gtest/gtest.h>

#include "tests/temp_folder.h"

namespace zelk::cli {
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
    // LC_ALL is empty and must be passed over; fr_FR must not be reached once LC_MESSAGES has
    // decided.
    test::TempEnvironment all("LC_ALL", ""), messages("LC_MESSAGES", "xx_YY"), lang("LANG", "fr_FR");
    EXPECT_EQ(choose_language("de"), Language::de);
    EXPECT_EQ(choose_language("xx"), Language::ja);
    test::TempEnvironment none("ZELK_LANG", nullptr);
    EXPECT_EQ(choose_language({}), Language::en);  // LC_MESSAGES decides, unknown as it is
    // Written after an earlier choice: the setting must be read afresh and outrank the locale.
    home.write("settings.json", R"({"language": "ko"})");
    EXPECT_EQ(choose_language({}), Language::ko);
}

}  // namespace
}  // namespace zelk::cli
